/** Converts a video into an MP4 file that every player decodes, and that can be played while it is being downloaded. */
import { stat } from '../../core/drives.js';
import { buildAudioArgs, FILL_LOST_SOUND } from '../../media/audioArgs.js';
import { convertVideo, encodeVideoArgs } from '../conversion.js';
import type { MediaFacts } from '../mediaProbe.js';
import { canSoundHaveGaps, copyableVideoOf, probeMedia, soundTracksOf, videoOf } from '../mediaProbe.js';

export const DOWNLOAD_QUALITIES = ['source', '720', '480'] as const;
export type DownloadQuality = (typeof DOWNLOAD_QUALITIES)[number];

export interface Mp4Request {
  source: string;
  quality: DownloadQuality;
  target: string;
  signal: AbortSignal;
  /** Called with a fraction from 0 to 0.99. Never called when the length of the source is unknown. */
  onProgress: (progress: number) => void;
}

const NICENESS = 15;
const STALL_CHECK_MS = 15_000;
/** The source counts as stalled after this many checks without progress, which take two minutes. */
const STALL_CHECKS = 8;

/** Rejects when the source cannot be converted, or delivers nothing for two minutes. May then leave a partial target. */
export async function convertToMp4({
  source,
  quality,
  target,
  signal,
  onProgress,
}: Mp4Request): Promise<void> {
  const facts = await probeMedia(source, signal);
  const [sound] = await soundTracksOf(source, facts, signal);
  const copyableSound = sound && !canSoundHaveGaps(facts) ? sound.codec : null;
  const stall = new AbortController();
  let writtenUs = 0;
  let lastSeen = '';
  let idleChecks = 0;
  const watchdog = setInterval(async () => {
    // At the end ffmpeg rewrites the whole file. That can take minutes, in which it reports no progress.
    const file = await stat(target).catch(() => null);
    const seen = `${writtenUs} ${file?.mtimeMs}`;
    idleChecks = seen === lastSeen ? idleChecks + 1 : 0;
    lastSeen = seen;
    if (idleChecks === STALL_CHECKS) stall.abort(new Error('stalled: no progress for 120 s'));
  }, STALL_CHECK_MS).unref();
  try {
    await convertVideo({
      source,
      inputArgs: ['-progress', 'pipe:1'],
      outputArgs: [
        ...(sound ? ['-map', `0:a:${sound.index}`] : []),
        ...(await downloadCodecArgs(quality, facts, copyableSound)),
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

async function downloadCodecArgs(
  quality: DownloadQuality,
  facts: MediaFacts,
  audioCodec: string | null,
): Promise<string[]> {
  const isSmall = quality === '480';
  const lines = isSmall ? 480 : 720;
  const video =
    quality === 'source' && copyableVideoOf(facts) === 'h264'
      ? ['-c:v', 'copy']
      : await encodeVideoArgs(
          videoOf(facts),
          `scale=w=-2:h='trunc(min(${lines},ih)/2)*2'`,
          isSmall ? 24 : 23,
        );
  const audio =
    audioCodec === 'aac'
      ? ['-c:a', 'copy']
      : ['-af', FILL_LOST_SOUND, ...buildAudioArgs({ channels: 2, stereoBitrate: isSmall ? '96k' : '128k' })];
  return [...video, ...audio];
}
