/** Converts videos with ffmpeg for the HLS cache and the download cache. */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { MediaResult } from '../media/mediaProcess.js';
import { REPEAT_PICTURES, runMediaProcess, startMediaProcess } from '../media/mediaProcess.js';
import { identityOf } from '../recording/captureFile.js';
import { isCacheDriveFull } from './cacheSpace.js';
import { fileVersion } from './fileVersion.js';
import type { MediaStream } from './mediaProbe.js';

export interface Conversion {
  source: string;
  /** ffmpeg's arguments before the source. */
  inputArgs: readonly string[];
  /** ffmpeg's arguments after the source, of which only the first video stream has been selected. */
  outputArgs: readonly string[];
  signal: AbortSignal;
  /** While this returns true, ffmpeg is halted, so that other conversions get its computing time. */
  shouldWait?: () => boolean;
  logTag?: string;
  niceness?: number;
  onErrorLine?: (line: string) => void;
  /** Called with what ffmpeg writes to its standard output. */
  onOutput?: (text: string) => void;
}

/** Thrown when the result does not fit on the drive of the caches. */
export class DriveFullError extends Error {}

/** Thrown when a new conversion would not come further: the source was replaced, or a damaged disk cannot read the rest of it. */
export class SourceEndedError extends Error {}

const MAX_ERROR_CHARS = 300;
const FULL_DRIVE_CHECK_MS = 1000;
const WAIT_CHECK_MS = 1000;
/** Until ffmpeg has read the first sound, which can start late, it keeps the video in memory: up to this many frames. */
const MAX_EARLY_FRAMES = 10_000;
/** ffmpeg's messages when a drive is unplugged or a network share stops answering. It then still exits with status 0. */
const READ_FAILURE = /(?:Input\/output error|Host is down|timed out)$/;
/** ffmpeg can report success after these messages, too. */
const WRITE_FAILURE = /(?:No space left on device|Disk quota exceeded)$/;

let zscaleHelp: Promise<MediaResult> | null = null;

/**
 * Rejects when ffmpeg fails, when it is stopped, or when it has not read the whole source. Also stops it and rejects when
 * the drive of the caches is full, because other programs need the rest of the space.
 */
export async function convertVideo(conversion: Conversion): Promise<void> {
  const full = new AbortController();
  const timer = setInterval(async () => {
    if (await isCacheDriveFull()) full.abort(new DriveFullError('the drive is full'));
  }, FULL_DRIVE_CHECK_MS).unref();
  try {
    await runConversion({ ...conversion, signal: AbortSignal.any([conversion.signal, full.signal]) });
  } finally {
    clearInterval(timer);
  }
}

async function runConversion(conversion: Conversion): Promise<void> {
  const { source, inputArgs, outputArgs, signal, shouldWait, logTag, niceness, onErrorLine, onOutput } =
    conversion;
  const [version, identity] = await Promise.all([fileVersion(source), identityOf(source)]);
  const base = ['-nostdin', '-y', '-hide_banner', '-loglevel', 'error'];
  // The capital V leaves out cover pictures, which some films list before their video.
  const input = [...inputArgs, '-i', source, '-map', '0:V:0', '-dn', '-sn'];
  const queue = ['-max_muxing_queue_size', String(MAX_EARLY_FRAMES)];
  let errors = '';
  let isReadWhole = true;
  let isWrittenWhole = true;
  const child = startMediaProcess('ffmpeg', [...base, ...input, ...queue, ...outputArgs], {
    stdio: ['ignore', onOutput ? 'pipe' : 'ignore', 'pipe'],
    signal,
    logTag,
    niceness,
    onErrorLine(line) {
      if (errors.length < MAX_ERROR_CHARS) errors += `${line}\n`;
      if (READ_FAILURE.test(line)) isReadWhole = false;
      if (WRITE_FAILURE.test(line)) isWrittenWhole = false;
      onErrorLine?.(line);
    },
  });
  if (onOutput) child.stdout?.setEncoding('utf8').on('data', onOutput);
  const stopHalting = shouldWait && haltWhile(shouldWait, child);
  const [code, killedBy] = await once(child, 'close')
    .catch((error: unknown) => {
      signal.throwIfAborted(); // throws the reason of the abort, which says more
      throw error;
    })
    .finally(stopHalting);
  if (!isWrittenWhole) throw new DriveFullError('the drive is full');
  if (code !== 0) {
    const details = errors.trim().slice(0, MAX_ERROR_CHARS);
    throw new Error(`ffmpeg exit code=${code} signal=${killedBy}: ${details}`);
  }
  const versionNow = await fileVersion(source);
  if (versionNow === version) {
    if (isReadWhole) return;
    throw new SourceEndedError('the rest of the source cannot be read');
  }
  if (isReadWhole && versionNow !== null && (await identityOf(source)) !== identity)
    throw new SourceEndedError('the source was replaced while it was read');
  throw new Error('the source went away or changed while it was read');
}

/** Halts the process whenever `shouldWait` returns true. Returns the function to call when the process has ended. */
function haltWhile(shouldWait: () => boolean, child: ChildProcess): () => void {
  let isHalted = false;
  const timer = setInterval(() => {
    if (process.platform === 'win32' || shouldWait() === isHalted) return;
    isHalted = !isHalted;
    child.kill(isHalted ? 'SIGSTOP' : 'SIGCONT');
  }, WAIT_CHECK_MS).unref();
  return () => clearInterval(timer);
}

/**
 * Returns arguments for H.264 that every player decodes. The encoder needs a `scale` to an even width and height. Each frame
 * reaches the encoder exactly once, because a repeated frame would repeat the letters of its closed captions, too.
 */
export async function encodeVideoArgs(
  video: MediaStream | undefined,
  scale: string,
  crf: number,
): Promise<string[]> {
  // With 24 pictures a second where 30 are announced, as in films on television, `bwdif` of ffmpeg 6.1 and later loses captions.
  const pictures = video?.codec === 'mpeg2video' ? [REPEAT_PICTURES] : [];
  const deinterlace = 'bwdif=mode=send_frame:deint=interlaced';
  const filters = [...pictures, deinterlace, scale, ...(await hdrFilters(video?.transfer))];
  return [
    ...['-vf', filters.join(), '-pix_fmt', 'yuv420p'],
    ...['-fps_mode', 'passthrough'],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-crf', String(crf), '-profile:v', 'high', '-level', '4.1'],
  ];
}

/**
 * Returns the filters that convert the colours of an HDR film for normal screens, or no filters for other films. Without them, the
 * film looks grey in many players. HDR10 is converted to the brightness curve of HLG, which also looks right on normal screens when
 * it is declared as their usual curve.
 */
async function hdrFilters(transfer: string | null = null): Promise<string[]> {
  if (transfer !== 'smpte2084' && transfer !== 'arib-std-b67') return [];
  // Some builds of ffmpeg do not have the zscale filter.
  zscaleHelp ??= runMediaProcess('ffmpeg', ['-hide_banner', '-h', 'filter=zscale']);
  if (!(await zscaleHelp).output.includes('transferin')) return [];
  const input = `tin=${transfer}:pin=bt2020:min=bt2020nc:rin=tv`;
  return [`zscale=${input}:t=arib-std-b67:p=bt709:m=bt709:r=tv`, 'setparams=color_trc=bt709'];
}
