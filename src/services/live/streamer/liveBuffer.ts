/** The folders that live streams are written into, and the numbers of their segments, which only ever rise. */
import { accessSync, constants, mkdirSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { resolveLiveBufferDir } from '../../core/paths.js';
import { checkVolumePresence } from '../../core/volumes.js';
import { errorText } from '../../util/records.js';
import type { SegmentList } from './playlists.js';
import { mediaPlaylists, readSegmentList } from './playlists.js';
import { getPendingRetry } from './startFailures.js';
import { activeStreams } from './state.js';

interface StreamBase {
  dir: string;
  /** The preferred folder cannot be used; this is the system's temporary one. */
  fallback: boolean;
}

const FOLDER_PREFIX = 'trevik-stream-';
/** Of one rendition, or of a ladder's rung. */
const SEGMENT_NAME = /^stream(?:_\d)?(\d+)\.ts$/;

let base: StreamBase | null = null;
let discarded = 0;
/** By channel; kept when a stream stops, so that a viewer's clock never runs backwards. */
const nextStartNumber = new Map<string, number>();

/** Decides anew at each start: a drive may have come or gone. */
export function resolveStreamBase(): StreamBase {
  const dir = resolveLiveBufferDir();
  try {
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

/** The folder where a channel's stream writes or would write. One that runs stays where it began. */
export function getStreamOutputDir(channel: string): string {
  const running = activeStreams.get(channel);
  if (running) return running.hlsDir;
  const { dir } = base ?? resolveStreamBase();
  return join(dir, `${FOLDER_PREFIX}${channel.replaceAll('.', '_')}`);
}

/** Removes what an earlier run left behind. */
export function cleanupStaleStreamDirs(): void {
  for (const dir of new Set([resolveStreamBase().dir, tmpdir()])) {
    for (const name of listFolder(dir)) {
      const folder = join(dir, name);
      if (!name.startsWith(FOLDER_PREFIX) || isInUse(folder)) continue;
      void removeAside(folder).then(
        () => console.log(`[streamer] Removed stale stream dir ${folder}`),
        (error) => console.error(`[streamer] Stale stream dir cleanup failed for ${folder}`, error),
      );
    }
  }
}

/** Removes a channel's folder, unless a stream writes into it or is about to. */
export function discardStreamFolder(channel: string, hlsDir: string): void {
  if (isInUse(hlsDir) || getPendingRetry(channel) !== null) return;
  saveSegmentNumbers(channel, hlsDir);
  removeAside(hlsDir).catch((error) => console.warn(`[streamer] Failed to clean up ${hlsDir}`, error));
}

/** -1 when there is none. */
export function highestSegmentOnDisk(hlsDir: string): number {
  return listFolder(hlsDir).reduce(
    (highest, name) => Math.max(highest, Number(SEGMENT_NAME.exec(name)?.[1] ?? -1)),
    -1,
  );
}

/** The number that an encoder begins with in a folder without a playlist. */
export function reserveStartNumber(channel: string, hlsDir: string): number {
  const next = Math.max(highestSegmentOnDisk(hlsDir) + 1, nextStartNumber.get(channel) ?? 0);
  nextStartNumber.set(channel, next);
  return next;
}

/** Remembers how far a channel has come, before its folder can go. */
export function saveSegmentNumbers(channel: string, hlsDir: string): void {
  reserveStartNumber(channel, hlsDir);
}

/**
 * The start number for a folder that holds a playlist, or null when it holds none. ffmpeg counts the listed
 * segments on from this number by itself; given the next free one, it would renumber the whole list and throw
 * every viewer back to its start.
 */
export function continuedStartNumber(hlsDir: string, rungCount: number | null): number | null {
  return alignRungs(hlsDir, rungCount)?.first ?? null;
}

/** Keeps the rungs of a ladder in step: one that is new, or fell behind, goes on from the first one's segments. */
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

/** First out of the way, then away: the channel may start again while thousands of segments are still being removed. */
async function removeAside(folder: string): Promise<void> {
  discarded += 1;
  const aside = `${folder}.${process.pid}-${discarded}`; // no channel's folder has a dot in its name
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
