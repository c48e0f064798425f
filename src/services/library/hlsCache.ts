/**
 * Converts recordings and library videos to HLS, so that every player can start them within seconds and seek in them.
 * Streams that the player decodes are copied unchanged. The result stays on disk for the next time.
 */
import { join } from 'node:path';
import { isSafeMediaId } from '../../util/mediaId.js';
import { exists } from '../core/drives.js';
import { getHlsCachedPlaylistEnabled, isHlsCachedPlaylistRefused } from '../core/hlsCachedPlaylist.js';
import { isSpaceNeededToRecord } from './cacheSpace.js';
import { fileVersion } from './fileVersion.js';
import { isCacheFresh, startGeneration, waitForPlaylistReady } from './hlsCache/generation.js';
import { discardOldOffsets } from './hlsCache/offsets.js';
import type { CacheKind } from './hlsCache/renditions.js';
import {
  cacheIdFor,
  isActiveRecording,
  isInUse,
  jobOf,
  notePlaylistRequest,
  PLAYLIST_FILENAME,
  renditionOf,
  trackJob,
} from './hlsCache/renditions.js';
import { whenMigrated } from './hlsCache/sweep.js';
import { findRecording } from './importedRecordings.js';

export {
  cacheIdFor,
  getSegmentPath,
  isBeingWatched,
  isInUse,
  normalizeCaps,
  PROFILE_FILENAME,
  renditionOf,
  sendToViewer,
} from './hlsCache/renditions.js';
export { startCacheSweeper, stopCacheSweeper, sweepCache } from './hlsCache/sweep.js';

export interface CachedPlaylist {
  playlistPath: string;
  cacheDir: string;
}

/**
 * Resolves when a player can start, while the conversion may still be running. Resolves to null when the cache must not
 * be used, and rejects when the conversion fails. `sourcePath` is for library videos; the caller has checked it. Without one, only
 * players that are already watching the video get its playlist.
 */
export async function ensurePlaylist(
  id: string,
  kind: CacheKind = 'rec',
  sourcePath: string | null = null,
  caps = '',
  offsetSec = 0,
): Promise<CachedPlaylist | null> {
  if (isHlsCachedPlaylistRefused() || !isSafeMediaId(id)) return null;
  if (kind === 'rec' && isActiveRecording(id)) {
    console.log(`[hlsCache] active recording ${id} — bypassing cache`);
    return null;
  }
  await whenMigrated();
  const rendition = renditionOf(kind, cacheIdFor(id, caps, offsetSec));
  const playlist = { playlistPath: join(rendition.dir, PLAYLIST_FILENAME), cacheDir: rendition.dir };
  const path = kind === 'lib' ? sourcePath : await findRecording(id);
  const version = path && (await fileVersion(path));
  if (!path || !version) {
    // ffmpeg still reads a file that has been renamed or deleted, so that its viewers see it to its end.
    if (!isInUse(rendition) || !(await exists(playlist.playlistPath))) return null;
    notePlaylistRequest(rendition);
    return playlist;
  }

  let job = jobOf(rendition);
  const isReady = !job && (await isCacheFresh(rendition, version));
  // No `await` from here to `trackJob`, or two simultaneous requests would start two conversions.
  job ??= jobOf(rendition);
  // Before the tunnel is connected, the switch is unknown. Then only videos that are being watched continue.
  if (!getHlsCachedPlaylistEnabled() && !job && !(isReady && isInUse(rendition))) return null;
  if (!job && !isReady) {
    if (isSpaceNeededToRecord()) return null;
    job = startGeneration(rendition, { path, version, caps, offsetSec });
    trackJob(rendition, job);
    if (offsetSec > 0) void discardOldOffsets(id, rendition);
  }
  notePlaylistRequest(rendition);
  try {
    if (job) await waitForPlaylistReady(rendition, job);
  } catch (error) {
    if (job?.stopper.signal.aborted) return null; // the player has moved on, or a recording needs the space
    throw error;
  }
  return playlist;
}
