/** Manages the folders of live streams and the numbers of their segments, which only increase. */
import { constants } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { config } from '../../../config.js';
import { errorText } from '../../../util/records.js';
import { createTaskQueue } from '../../../util/taskQueue.js';
import { access, DriveSilentError, mkdir, readdir, stat, statfs, writeFile } from '../../core/drives.js';
import { discardInBackground } from '../../core/folderDeletion.js';
import { resolveLiveBufferDir, STREAM_FOLDER_PREFIX } from '../../core/paths.js';
import { createOnDrive } from '../../core/recordingsDir.js';
import { BYTES_PER_GB } from '../../core/units.js';
import { getAgentId } from '../../core/userConfig.js';
import type { SegmentList } from './playlists.js';
import { mediaPlaylists, readSegmentList } from './playlists.js';
import { getPendingRetry } from './startFailures.js';
import type { LiveStreamEntry } from './state.js';
import { activeStreams } from './state.js';

interface StreamBase {
  dir: string;
  /** True when the preferred folder cannot be used, and this is the system's temporary folder. */
  fallback: boolean;
}

/** The folder in which a new encoder will write. */
export interface PreparedFolder {
  hlsDir: string;
  /** True when the drive has little space for live streams. */
  isTight: boolean;
  /**
   * The segments that the encoder continues; null when the folder is empty. ffmpeg needs the number of the first one, and
   * adds the number of listed segments itself. With the next free number, ffmpeg would renumber the whole list and send every
   * viewer back to the start.
   */
  continued: SegmentList | null;
}

/** The space that live streams leave free on a drive without recordings. */
const RESERVE_GB = 0.5;
/** How long the folder of a crashed encoder is kept for viewers who return. */
export const ORPHAN_FOLDER_MS = 60_000;
/** When the folder of another agent counts as left behind. This is long because the clock of a server may be wrong. */
const ABANDONED_MS = 24 * 3_600_000;
/** Covers the short segments at the start of some streams, and the last one of an encoder that is ending. */
const SPARE_SEGMENTS = 10;
/** Matches the segments of a single rendition and of a ladder. */
const SEGMENT_NAME = /^stream(?:_\d)?(\d+)\.ts$/;

let base: StreamBase | null = null;
/**
 * The next segment number of each channel. It is kept after a stream stops, so that a viewer's position never
 * moves backwards.
 */
const nextSegments = new Map<string, number>();
/** Where and when the last stream of each channel ended. */
const lastStreams = new Map<string, { hlsDir: string; endedAt: number }>();
/** Each channel's work on its folder, one task at a time. */
const turns = new Map<string, ReturnType<typeof createTaskQueue>>();

/** Runs a task while nothing else prepares or removes the channel's folder. */
export function inTurn<T>(channel: string, task: () => Promise<T>): Promise<T> {
  const queue = turns.get(channel) ?? createTaskQueue();
  turns.set(channel, queue);
  return queue(task);
}

/** Prepares the channel's folder for a new encoder. Call this in turn, and start the encoder in the same turn. */
export async function prepareFolder(channel: string, rungCount: number | null): Promise<PreparedFolder> {
  const chosen = await resolveStreamBase();
  try {
    return await prepareFolderIn(chosen, channel, rungCount);
  } catch (error) {
    if (chosen.fallback || !(error instanceof DriveSilentError)) throw error;
    return prepareFolder(channel, rungCount); // the drive has fallen silent since it was chosen
  }
}

async function prepareFolderIn(
  { dir, fallback }: StreamBase,
  channel: string,
  rungCount: number | null,
): Promise<PreparedFolder> {
  const hlsDir = folderIn(dir, channel);
  const last = lastStreams.get(channel);
  const running = activeStreams.get(channel);
  const isCurrent = running
    ? running.hlsDir === hlsDir
    : last?.hlsDir === hlsDir && Date.now() - last.endedAt <= ORPHAN_FOLDER_MS;
  const continued = isCurrent ? await alignRungs(hlsDir, rungCount) : null;
  if (!isCurrent) {
    // The segments are from before the drive was away, or from an earlier run of the agent.
    const unused = (await highestSegmentOnDisk(hlsDir)) + 1;
    nextSegments.set(channel, Math.max(unused, nextSegmentOf(channel)));
    await discardInBackground(hlsDir);
  }
  await mkdir(hlsDir, { recursive: true });
  const isTight = fallback || (await isNearlyFull(dir));
  return { hlsDir, isTight, continued };
}

/** Chooses the folder at each start, because a drive may have been connected or removed. */
export async function resolveStreamBase(): Promise<StreamBase> {
  const dir = ownBufferDir();
  try {
    await createOnDrive(dir);
    await access(dir, constants.W_OK);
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
export async function isNearlyFull(dir: string): Promise<boolean> {
  // Without a folder of their own, live streams are on the drive of the recordings.
  const neededGb = config.liveBufferDir === null ? config.minDiskPreflightGb : RESERVE_GB;
  const { bavail, bsize } = await statfs(dir);
  return bavail * bsize < neededGb * BYTES_PER_GB;
}

/** Returns the folder of a channel's stream. A running stream keeps its folder. */
export function getStreamOutputDir(channel: string): string {
  return activeStreams.get(channel)?.hlsDir ?? folderIn(base?.dir ?? ownBufferDir(), channel);
}

/** Deletes the folders that an earlier run left behind, but not at once, because viewers may return to them. */
export function cleanupStaleStreamDirs(): void {
  setTimeout(removeStaleFolders, 2 * ORPHAN_FOLDER_MS).unref();
}

async function removeStaleFolders(): Promise<void> {
  const shared = resolveLiveBufferDir();
  const own = [(await resolveStreamBase()).dir, tmpdir(), shared]; // earlier versions streamed into the shared folder itself
  const others = (await listFolder(shared)).map((name) => join(shared, name));
  for (const dir of new Set([...own, ...others])) {
    const isOldAfterMs = own.includes(dir) ? ORPHAN_FOLDER_MS : ABANDONED_MS;
    for (const name of await listFolder(dir)) {
      const folder = join(dir, name);
      if (!name.startsWith(STREAM_FOLDER_PREFIX) || isInUse(folder)) continue;
      const channel = name.slice(STREAM_FOLDER_PREFIX.length).replaceAll('_', '.');
      try {
        if (Date.now() - (await stat(folder)).mtimeMs < isOldAfterMs) continue;
        await inTurn(channel, async () => {
          if (!isInUse(folder)) await discardInBackground(folder);
        });
        console.log(`[streamer] Removed stale stream dir ${folder}`);
      } catch (error) {
        console.error(`[streamer] Stale stream dir cleanup failed for ${folder}`, error);
      }
    }
  }
}

/** Deletes a channel's folder, unless a stream uses it or is about to. */
export function discardStreamFolder(channel: string, hlsDir: string): void {
  inTurn(channel, async () => {
    if (!isInUse(hlsDir) && getPendingRetry(channel) === null) await discardInBackground(hlsDir);
  }).catch((error) => console.warn(`[streamer] Failed to clean up ${hlsDir}`, error));
}

/** Returns the number of the newest segment; -1 when there is none. */
export async function highestSegmentOnDisk(hlsDir: string): Promise<number> {
  const names = await listFolder(hlsDir);
  return names.reduce((highest, name) => Math.max(highest, Number(SEGMENT_NAME.exec(name)?.[1] ?? -1)), -1);
}

/** Returns the number of the first segment in an empty folder. */
export function nextSegmentOf(channel: string): number {
  return nextSegments.get(channel) ?? 0;
}

/** Call this when a stream ends. Its drive may be gone by then, so the last segment's number is estimated. */
export function rememberStream(channel: string, entry: LiveStreamEntry): void {
  const { hlsDir, firstSegment, segmentSec, lastProgressValue } = entry;
  lastStreams.set(channel, { hlsDir, endedAt: Date.now() });
  if (lastProgressValue < 0) return;
  const written = Math.ceil(lastProgressValue / 1e6 / segmentSec) + SPARE_SEGMENTS;
  nextSegments.set(channel, Math.max(nextSegmentOf(channel), firstSegment + written));
}

/**
 * Aligns the renditions of a ladder: one that is missing or behind continues from the segments of the first
 * one.
 */
export async function alignRungs(hlsDir: string, rungCount: number | null): Promise<SegmentList | null> {
  const files = mediaPlaylists(hlsDir, rungCount);
  const [lead, ...others] = await Promise.all(files.map(readSegmentList));
  if (!lead) return null;
  for (const [index, list] of others.entries()) {
    const file = files[index + 1];
    if (file !== undefined && (list?.first !== lead.first || list.next !== lead.next))
      await writeFile(file, lead.text);
  }
  return lead;
}

/** Each agent has a folder of its own, because several computers can record to the same server. */
function ownBufferDir(): string {
  return join(resolveLiveBufferDir(), getAgentId());
}

function folderIn(dir: string, channel: string): string {
  return join(dir, `${STREAM_FOLDER_PREFIX}${channel.replaceAll('.', '_')}`);
}

function isInUse(folder: string): boolean {
  return [...activeStreams.values()].some((entry) => entry.hlsDir === folder);
}

function listFolder(dir: string): Promise<string[]> {
  return readdir(dir).catch(() => []);
}
