/** Manages the folders of live streams and the numbers of their segments, which only increase. */
import {
  accessSync,
  constants,
  mkdirSync,
  readdirSync,
  renameSync,
  statfsSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { config } from '../../../config.js';
import { errorText } from '../../../util/records.js';
import { resolveLiveBufferDir, STREAM_FOLDER_PREFIX } from '../../core/paths.js';
import { BYTES_PER_GB } from '../../core/units.js';
import { checkVolumePresence, isDriveSilent } from '../../core/volumes.js';
import type { SegmentList } from './playlists.js';
import { isStreamFolderSilent, mediaPlaylists, readSegmentList } from './playlists.js';
import { getPendingRetry } from './startFailures.js';
import type { LiveStreamEntry } from './state.js';
import { activeStreams } from './state.js';

interface StreamBase {
  dir: string;
  /** True when the preferred folder cannot be used, and this is the system's temporary folder. */
  fallback: boolean;
}

/** The space that live streams leave free on a drive without recordings. */
const RESERVE_GB = 0.5;
/** How long the folder of a crashed encoder is kept for viewers who return. */
export const ORPHAN_FOLDER_MS = 60_000;
/** An encoder may read the beginning of a playlist channel faster than it was broadcast. */
const SPARE_SEGMENTS = 30;
/** Matches the segments of a single rendition and of a ladder. */
const SEGMENT_NAME = /^stream(?:_\d)?(\d+)\.ts$/;

let base: StreamBase | null = null;
let discarded = 0;
/**
 * The next segment number of each channel. It is kept after a stream stops, so that a viewer's position never
 * moves backwards.
 */
const nextStartNumber = new Map<string, number>();
/** Where and when the last stream of each channel ended. */
const lastStreams = new Map<string, { hlsDir: string; endedAt: number }>();

/** Chooses the folder at each start, because a drive may have been connected or removed. */
export function resolveStreamBase(): StreamBase {
  const dir = resolveLiveBufferDir();
  try {
    if (isDriveSilent(dir)) throw new Error('drive does not answer');
    const volume = checkVolumePresence(dir);
    if (!volume.present) throw new Error(volume.reason ?? 'drive not mounted');
    mkdirSync(dir, { recursive: true });
    accessSync(dir, constants.W_OK);
    if (base === null || base.fallback) console.log(`[streamer] Live buffer dir: ${dir}`);
    base = { dir, fallback: false };
  } catch (error) {
    if (!base?.fallback) {
      console.warn(
        `[streamer] Live buffer dir ${dir} unusable (${errorText(error)}) — falling back to ${tmpdir()} with a 10-min timeshift window`,
      );
    }
    base = { dir: tmpdir(), fallback: true };
  }
  return base;
}

/** Returns true when live streams must not take more of the drive, because recordings or other programs need it. */
export function isNearlyFull(dir: string): boolean {
  // Without a folder of their own, live streams are on the drive of the recordings.
  const neededGb = config.liveBufferDir === null ? config.minDiskPreflightGb : RESERVE_GB;
  const { bavail, bsize } = statfsSync(dir);
  return bavail * bsize < neededGb * BYTES_PER_GB;
}

/** Returns the folder of a channel's stream. A running stream keeps its folder. */
export function getStreamOutputDir(channel: string): string {
  const running = activeStreams.get(channel);
  if (running) return running.hlsDir;
  const { dir } = base ?? resolveStreamBase();
  return join(dir, `${STREAM_FOLDER_PREFIX}${channel.replaceAll('.', '_')}`);
}

/** Deletes the folders that an earlier run left behind. */
export function cleanupStaleStreamDirs(): void {
  for (const dir of new Set([resolveStreamBase().dir, tmpdir()])) {
    for (const name of listFolder(dir)) {
      const folder = join(dir, name);
      if (!name.startsWith(STREAM_FOLDER_PREFIX) || isInUse(folder)) continue;
      void removeAside(folder).then(
        () => console.log(`[streamer] Removed stale stream dir ${folder}`),
        (error) => console.error(`[streamer] Stale stream dir cleanup failed for ${folder}`, error),
      );
    }
  }
}

/** Deletes a channel's folder, unless a stream uses it or is about to. */
export function discardStreamFolder(channel: string, hlsDir: string): void {
  if (isInUse(hlsDir) || getPendingRetry(channel) !== null) return;
  reserveStartNumber(channel, hlsDir);
  removeFolder(hlsDir);
}

/** Returns the number of the newest segment; -1 when there is none. */
export function highestSegmentOnDisk(hlsDir: string): number {
  if (isStreamFolderSilent(hlsDir)) return -1;
  return listFolder(hlsDir).reduce(
    (highest, name) => Math.max(highest, Number(SEGMENT_NAME.exec(name)?.[1] ?? -1)),
    -1,
  );
}

/** Returns the first segment number for a folder without a playlist. */
export function reserveStartNumber(channel: string, hlsDir: string): number {
  const next = Math.max(highestSegmentOnDisk(hlsDir) + 1, nextStartNumber.get(channel) ?? 0);
  nextStartNumber.set(channel, next);
  return next;
}

/** Call this when a stream ends, before its folder is deleted. */
export function rememberStream(channel: string, entry: LiveStreamEntry): void {
  const { hlsDir, firstSegment, segmentSec, createdAt, lastProgressAt } = entry;
  const now = Date.now();
  lastStreams.set(channel, { hlsDir, endedAt: now });
  if (highestSegmentOnDisk(hlsDir) >= 0 || lastProgressAt === null) {
    reserveStartNumber(channel, hlsDir);
    return;
  }
  // The drive has gone. Viewers may have reached the last segment that was on it.
  const written = Math.ceil((now - createdAt) / 1000 / segmentSec) + SPARE_SEGMENTS;
  nextStartNumber.set(channel, Math.max(nextStartNumber.get(channel) ?? 0, firstSegment + written));
}

/**
 * Returns the segments in a folder that a new encoder continues; null when it starts with an empty folder. ffmpeg needs the
 * number of the first one, and adds the number of listed segments itself. With the next free number, ffmpeg would renumber
 * the whole list and send every viewer back to the start.
 */
export function continueFolder(
  channel: string,
  hlsDir: string,
  rungCount: number | null,
): SegmentList | null {
  const last = lastStreams.get(channel);
  if (last?.hlsDir === hlsDir && Date.now() - last.endedAt <= ORPHAN_FOLDER_MS)
    return alignRungs(hlsDir, rungCount);
  // The segments are from before the drive was away, or from an earlier run of the agent.
  reserveStartNumber(channel, hlsDir);
  removeFolder(hlsDir);
  return null;
}

/**
 * Aligns the renditions of a ladder: one that is missing or behind continues from the segments of the first
 * one.
 */
export function alignRungs(hlsDir: string, rungCount: number | null): SegmentList | null {
  const [lead, ...others] = mediaPlaylists(hlsDir, rungCount).map((file) => ({
    file,
    list: readSegmentList(file),
  }));
  if (!lead?.list) return null;
  const { text, first, next } = lead.list;
  for (const { file, list } of others) {
    if (list?.first !== first || list.next !== next) writeFileSync(file, text);
  }
  return lead.list;
}

function isInUse(folder: string): boolean {
  return [...activeStreams.values()].some((entry) => entry.hlsDir === folder);
}

function removeFolder(folder: string): void {
  removeAside(folder).catch((error) => console.warn(`[streamer] Failed to clean up ${folder}`, error));
}

/**
 * Renames the folder before deleting it, because the channel may restart while thousands of segments are
 * still being deleted.
 */
async function removeAside(folder: string): Promise<void> {
  if (isStreamFolderSilent(folder)) return; // the next start of the agent deletes it
  discarded += 1;
  // The folder of a channel never has a dot in its name.
  const aside = `${folder}.${process.pid}-${discarded}`;
  try {
    renameSync(folder, aside);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
    throw error;
  }
  await rm(aside, { recursive: true, force: true });
}

function listFolder(dir: string): string[] {
  try {
    return readdirSync(dir);
  } catch {
    return [];
  }
}
