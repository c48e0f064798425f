/**
 * Continues a network's stream in a lower quality when the internet connection is too slow for the present one. A recording
 * would otherwise have gaps.
 */
import type { Readable } from 'node:stream';
import { firstSegmentNumber } from '../../../util/firstSegmentNumber.js';
import { pickVariant } from '../hlsPlaylist.js';
import type { RelayEntry } from './entries.js';
import { isPlaying } from './entries.js';
import type { RelayDeps } from './state.js';

/** A stream that has fallen behind this far loses segments soon, because some playlists name only those of half a minute. */
const LONGEST_DELAY_MS = 20_000;

/** Follows how long a video segment takes to load. `path` is its address in the playlist, and `askedAt` when it was requested. */
export function followLoad(
  deps: RelayDeps,
  entry: RelayEntry,
  path: string,
  segment: Readable,
  askedAt: number,
): void {
  const playlist = entry.lastPlaylists.video ?? '';
  const at = playlist.indexOf(path);
  if (at < 0) return;
  const before = playlist.slice(0, at).split('#EXTINF:');
  const number = firstSegmentNumber(playlist) + before.length - 2;
  const playMs = Number.parseFloat(before.at(-1) ?? '') * 1000;
  let pausedAt = 0;
  let pausedMs = 0; // while ffmpeg is busy; some read only as fast as the stream plays
  segment.on('pause', () => {
    pausedAt = deps.now();
  });
  segment.on('resume', () => {
    if (pausedAt > 0) pausedMs += deps.now() - pausedAt;
    pausedAt = 0;
  });
  segment.once('end', () => {
    if (number <= entry.lastMeasured) return; // another recording or viewer has already loaded it
    entry.lastMeasured = number;
    // One segment that takes very long is no sign of a slow connection.
    const loadMs = Math.min(deps.now() - askedAt - pausedMs, 2 * playMs);
    entry.delayMs = Math.max(0, entry.delayMs + loadMs - playMs);
    if (entry.delayMs >= LONGEST_DELAY_MS) lowerQuality(entry);
  });
}

/** Called when ffmpeg opens the stream. Returns to the best quality, unless a recording or viewer is already using a lower one. */
export function restoreQuality(entry: RelayEntry, now: number): void {
  if (!isPlaying(entry, now)) entry.renditions.video = pickVariant(entry.variants) ?? entry.renditions.video;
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
