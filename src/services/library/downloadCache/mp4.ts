/** Converts a video into one MP4 file that every player understands and that plays while it is still being fetched. */
import { statSync } from 'node:fs';
import { buildAudioArgs } from '../../media/audioArgs.js';
import { startMediaProcess } from '../../media/mediaProcess.js';
import { killProcess } from '../../media/platform.js';
import { codecOf, probeMedia } from '../mediaProbe.js';

export const DOWNLOAD_QUALITIES = ['source', '720', '480'] as const;
export type DownloadQuality = (typeof DOWNLOAD_QUALITIES)[number];

export interface Conversion {
  source: string;
  quality: DownloadQuality;
  target: string;
  signal: AbortSignal;
  /** Called with a fraction from 0 to 0.99 while the length of the source is known. */
  onProgress: (progress: number) => void;
}

const NICENESS = 15;
const STALL_CHECK_MS = 15_000;
/** So many checks in a row without any progress: two minutes. */
const STALL_CHECKS = 8;
const MAX_ERROR_CHARS = 200;

/** Rejects when the source cannot be converted, or stops delivering for two minutes. The target may exist then. */
export async function convertToMp4({
  source,
  quality,
  target,
  signal,
  onProgress,
}: Conversion): Promise<void> {
  const facts = await probeMedia(source, signal);
  const args = [
    ...['-nostdin', '-hide_banner', '-loglevel', 'error', '-progress', 'pipe:1'],
    ...['-i', source, '-map', '0:v:0', '-map', '0:a:0?', '-dn', '-sn'],
    ...downloadCodecArgs(quality, codecOf(facts, 'video'), codecOf(facts, 'audio')),
    ...['-movflags', '+faststart', '-f', 'mp4', '-y', target],
  ];
  let errors = '';
  const child = startMediaProcess('ffmpeg', args, {
    niceness: NICENESS,
    signal,
    onErrorLine: (line) => {
      if (errors.length < MAX_ERROR_CHARS) errors += `${line}\n`;
    },
  });
  let writtenUs = 0;
  child.stdout?.setEncoding('utf8').on('data', (report: string) => {
    writtenUs = Math.max(writtenUs, Number(/out_time_us=(\d+)/.exec(report)?.[1] ?? 0));
    if (facts.durationSec) onProgress(Math.min(0.99, writtenUs / 1e6 / facts.durationSec));
  });

  await new Promise<void>((resolve, reject) => {
    let lastSeen = '';
    let idleChecks = 0;
    const watchdog = setInterval(() => {
      // At the end ffmpeg writes the whole file once more, for minutes and without a report.
      const seen = `${writtenUs} ${statSync(target, { throwIfNoEntry: false })?.mtimeMs}`;
      idleChecks = seen === lastSeen ? idleChecks + 1 : 0;
      lastSeen = seen;
      if (idleChecks < STALL_CHECKS) return;
      killProcess(child, { force: true });
      finish(`stalled: no progress for ${(STALL_CHECKS * STALL_CHECK_MS) / 1000} s`);
    }, STALL_CHECK_MS).unref();
    const finish = (failure: string | null) => {
      clearInterval(watchdog);
      if (failure === null) resolve();
      else reject(new Error(failure));
    };
    child.on('error', (error) => finish(error.message));
    child.on('close', (code) =>
      finish(code === 0 ? null : `ffmpeg exit ${code}: ${errors.trim().slice(0, MAX_ERROR_CHARS)}`),
    );
  });
}

export function downloadCodecArgs(
  quality: DownloadQuality,
  videoCodec: string | null,
  audioCodec: string | null,
): string[] {
  const isSmall = quality === '480';
  const lines = isSmall ? 480 : 720;
  const video =
    quality === 'source' && videoCodec === 'h264'
      ? ['-c:v', 'copy']
      : [
          // The encoder refuses an odd width or height.
          ...[
            '-vf',
            `bwdif=deint=interlaced,scale=w=-2:h='trunc(min(${lines},ih)/2)*2'`,
            '-pix_fmt',
            'yuv420p',
          ],
          // The deinterlacer announces twice the real rate for progressive video: every picture would be there twice.
          ...[
            '-fps_mode',
            'passthrough',
            '-c:v',
            'libx264',
            '-preset',
            'veryfast',
            '-crf',
            isSmall ? '24' : '23',
          ],
          ...['-profile:v', 'high', '-level', '4.1'],
        ];
  const audio =
    audioCodec === 'aac'
      ? ['-c:a', 'copy']
      : buildAudioArgs({ channels: 2, stereoBitrate: isSmall ? '96k' : '128k' });
  return [...video, ...audio];
}
