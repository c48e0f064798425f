/**
 * Continues a network's stream in a lower quality when the internet connection is too slow for the present one. A recording
 * would otherwise have gaps.
 */
import type { Readable } from 'node:stream';
import { PassThrough, pipeline } from 'node:stream';
import { pickVariant } from '../hlsPlaylist.js';
import type { RelayEntry } from './entries.js';
import type { RelayDeps } from './state.js';
import type { Segment } from './timeline.js';

/** A stream that has fallen behind this far loses segments soon, because some playlists name only those of half a minute. */
const LONGEST_DELAY_MS = 20_000;

/** Follows how long a video segment takes to load, and returns its data. It was requested at `askedAt`. */
export function followLoad(
  deps: RelayDeps,
  entry: RelayEntry,
  { number, durationMs }: Segment,
  data: Readable,
  askedAt: number,
): Readable {
  let pausedAt = 0;
  let pausedMs = 0; // while ffmpeg is busy; some read only as fast as the stream plays
  data.on('pause', () => {
    pausedAt = deps.now();
  });
  data.on('resume', () => {
    if (pausedAt > 0) pausedMs += deps.now() - pausedAt;
    pausedAt = 0;
  });
  data.once('end', () => {
    if (number <= entry.lastMeasured) return; // another recording or viewer has already loaded it
    entry.lastMeasured = number;
    // One segment that takes very long is no sign of a slow connection.
    const loadMs = Math.min(deps.now() - askedAt - pausedMs, 2 * durationMs);
    entry.delayMs = Math.max(0, entry.delayMs + loadMs - durationMs);
    if (entry.delayMs >= LONGEST_DELAY_MS) lowerQuality(entry);
  });
  return pipeline(data, new PassThrough(), () => {}); // the events `pause` and `resume` come only with a pipe
}

function lowerQuality(entry: RelayEntry): void {
  const { id, variants, renditions } = entry;
  const limit = renditions.video?.bandwidth ?? 0;
  const lower = pickVariant(variants.filter(({ bandwidth, height }) => height !== null && bandwidth < limit));
  entry.delayMs = 0;
  if (lower === null) return;
  renditions.video = lower;
  console.warn(`[tve] ${id}: the internet connection is too slow — continuing with ${lower.height} lines`);
}
