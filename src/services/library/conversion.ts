/** Converts videos with ffmpeg, for the caches of this folder. */
import { once } from 'node:events';
import { startMediaProcess } from '../media/mediaProcess.js';
import { fileVersion } from '../util/fileVersion.js';

export interface Conversion {
  source: string;
  /** ffmpeg's arguments before and after the source and its first video stream. */
  inputArgs: readonly string[];
  outputArgs: readonly string[];
  signal: AbortSignal;
  logTag?: string;
  niceness?: number;
  onErrorLine?: (line: string) => void;
  /** Called with what ffmpeg writes to its standard output. */
  onOutput?: (text: string) => void;
}

const MAX_ERROR_CHARS = 300;
/** What ffmpeg says when a drive goes away or a network share stops answering. It then ends as if the film were over. */
const READ_FAILURE = /(?:Input\/output error|Host is down|timed out)$/;

/** Rejects when ffmpeg fails, when it is stopped, or when it has not read the whole source. */
export async function convertVideo(conversion: Conversion): Promise<void> {
  const { source, inputArgs, outputArgs, signal, logTag, niceness, onErrorLine, onOutput } = conversion;
  const version = await fileVersion(source);
  const base = ['-nostdin', '-y', '-hide_banner', '-loglevel', 'error'];
  const input = [...inputArgs, '-i', source, '-map', '0:v:0', '-dn', '-sn'];
  let errors = '';
  let isReadWhole = true;
  const child = startMediaProcess('ffmpeg', [...base, ...input, ...outputArgs], {
    stdio: ['ignore', onOutput ? 'pipe' : 'ignore', 'pipe'],
    ...{ signal, logTag, niceness },
    onErrorLine(line) {
      if (errors.length < MAX_ERROR_CHARS) errors += `${line}\n`;
      if (READ_FAILURE.test(line)) isReadWhole = false;
      onErrorLine?.(line);
    },
  });
  if (onOutput) child.stdout?.setEncoding('utf8').on('data', onOutput);
  const [code, killedBy] = await once(child, 'close').catch((error: unknown) => {
    signal.throwIfAborted(); // its reason says more
    throw error;
  });
  if (code !== 0) {
    const details = errors.trim().slice(0, MAX_ERROR_CHARS);
    throw new Error(`ffmpeg exit code=${code} signal=${killedBy}: ${details}`);
  }
  if (!isReadWhole || (await fileVersion(source)) !== version)
    throw new Error('the source went away or changed while it was read');
}

/** Arguments for H.264 that every player decodes. `scale` must lead to an even width and height: the encoder needs that. */
export function encodeVideoArgs(scale: string, crf: number): string[] {
  return [
    ...['-vf', `bwdif=deint=interlaced,${scale}`, '-pix_fmt', 'yuv420p'],
    // For progressive video the deinterlacer announces twice the real frame rate. Without this, each frame is doubled.
    ...['-fps_mode', 'passthrough'],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-crf', String(crf), '-profile:v', 'high', '-level', '4.1'],
  ];
}
