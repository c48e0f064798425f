/**
 * Limits how many conversions of one video start at an offset. A player that seeks requests another one for every new
 * position, and each of them converts the rest of the video.
 */
import { join } from 'node:path';
import { readdir } from '../../core/drives.js';
import { isDiscarded } from '../../core/folderDeletion.js';
import type { Rendition } from './renditions.js';
import { cacheRoot, discardRendition, requestTimes } from './renditions.js';

/** More than one, because several people can watch the same video. */
const MAX_OFFSETS = 3;
/** After this time, a player is playing from the offset, and not just passing it while its user searches for a scene. */
const WATCHED_AFTER_MS = 10_000;

/** Call this when a conversion from a new offset has started. Keeps it and two others, if possible ones being watched. */
export async function discardOldOffsets(itemId: string, newest: Rendition): Promise<void> {
  const { kind } = newest;
  const names = await readdir(join(cacheRoot(), kind)).catch(() => []);
  const others = names
    .filter((name) => name.startsWith(`${itemId}.t-`) && name !== newest.cacheId && !isDiscarded(name))
    .map((name) => ({ kind, cacheId: name, dir: join(cacheRoot(), kind, name) }))
    .map((rendition) => ({ rendition, ...requestTimes(rendition) }))
    .map((other) => ({ ...other, isWatched: other.lastMs - other.firstMs > WATCHED_AFTER_MS }))
    .sort((a, b) => Number(b.isWatched) - Number(a.isWatched) || b.lastMs - a.lastMs);
  for (const { rendition } of others.slice(MAX_OFFSETS - 1)) {
    console.log(`[hlsCache] discarding ${kind}:${rendition.cacheId}: the video plays from other offsets`);
    discardRendition(rendition).catch(() => {}); // the next sweep deletes the rest
  }
}
