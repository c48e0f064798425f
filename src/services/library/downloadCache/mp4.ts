/** Converts a video into one MP4 file that every player understands and that plays while it is still being fetched. */
import { statSync } from 'node:fs';
import { buildAudioArgs } from '../../media/audioArgs.js';
import { convertVideo, encodeVideoArgs } from '../conversion.js';
import { codecOf, probeMedia } from '../mediaProbe.js';

export const DOWNLOAD_QUALITIES = ['source', '720', '480'] as const;
export type DownloadQuality = (typeof DOWNLOAD_QUALITIES)[number];

export interface Mp4Request {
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

/** Rejects when the source cannot be converted, or when it delivers nothing for two minutes. The target may exist then. */
export async function convertToMp4({
  source,
  quality,
  target,
  signal,
  onProgress,
}: Mp4Request): Promise<void> {
  const facts = await probeMedia(source, signal);
  const stall = new AbortController();
  let writtenUs = 0;
  let lastSeen = '';
  let idleChecks = 0;
  const watchdog = setInterval(() => {
    // At the end ffmpeg writes the whole file once more, which takes minutes and is not reported.
    const seen = `${writtenUs} ${statSync(target, { throwIfNoEntry: false })?.mtimeMs}`;
    idleChecks = seen === lastSeen ? idleChecks + 1 : 0;
    lastSeen = seen;
    if (idleChecks === STALL_CHECKS) stall.abort(new Error('stalled: no progress for 120 s'));
  }, STALL_CHECK_MS).unref();
  try {
    await convertVideo({
      source,
      inputArgs: ['-progress', 'pipe:1'],
      outputArgs: [
        ...[
          '-map',
          '0:a:0?',
          ...downloadCodecArgs(quality, codecOf(facts, 'video'), codecOf(facts, 'audio')),
        ],
        ...['-movflags', '+faststart', '-f', 'mp4', target],
      ],
      signal: AbortSignal.any([signal, stall.signal]),
      niceness: NICENESS,
      onOutput(report) {
        writtenUs = Math.max(writtenUs, Number(/out_time_us=(\d+)/.exec(report)?.[1] ?? 0));
        if (facts.durationSec) onProgress(Math.min(0.99, writtenUs / 1e6 / facts.durationSec));
      },
    });
  } finally {
    clearInterval(watchdog);
  }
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
      : encodeVideoArgs(`scale=w=-2:h='trunc(min(${lines},ih)/2)*2'`, isSmall ? 24 : 23);
  const audio =
    audioCodec === 'aac'
      ? ['-c:a', 'copy']
      : buildAudioArgs({ channels: 2, stereoBitrate: isSmall ? '96k' : '128k' });
  return [...video, ...audio];
}
