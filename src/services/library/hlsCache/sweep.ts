/** Limits the size of the HLS cache, and deletes incomplete and outdated renditions. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { config } from '../../../config.js';
import { orNull } from '../../../util/orNull.js';
import { createRepeatedTask } from '../../../util/repeatedTask.js';
import { deleteFolder, discardFolder, isDiscarded } from '../../core/folderDeletion.js';
import { formatFileSize } from '../../core/units.js';
import type { CacheEntry } from '../cacheSpace.js';
import { registerCache } from '../cacheSpace.js';
import type { Rendition } from './renditions.js';
import {
  CACHE_FORMAT_VERSION,
  CACHE_KINDS,
  COMPLETE_MARKER,
  cacheRoot,
  discardRendition,
  isBeingRecorded,
  isInUse,
  jobOf,
  VERSION_FILE,
} from './renditions.js';

interface StoredRendition extends Rendition {
  bytes: number;
  /** 0 for an incomplete rendition, so that it is deleted first. */
  lastUsedMs: number;
}

const DEFAULT_CAP_BYTES = 10 * 1024 ** 3;
const SWEEP_INTERVAL_MS = 3_600_000;

const sweeper = createRepeatedTask(sweepCache, {
  everyMs: SWEEP_INTERVAL_MS,
  failure: '[hlsCache] sweep failed',
});

registerCache(async () => (await listRenditions()).map(entryOf));

export function startCacheSweeper(): void {
  if (!sweeper.start()) return;
  migrateCacheFormat();
  void removeLegacyFolders().then(sweeper.run);
}

export function stopCacheSweeper(): void {
  sweeper.stop();
}

/**
 * Deletes incomplete renditions, and the least recently watched ones beyond the size limit. The most recently watched one
 * stays, however large it is, because its film may only be paused.
 */
export async function sweepCache(): Promise<void> {
  const renditions = await listRenditions();
  let total = renditions.reduce((sum, { bytes }) => sum + bytes, 0);
  const cap = getCapBytes();
  renditions.sort((a, b) => a.lastUsedMs - b.lastUsedMs);
  for (const rendition of renditions) {
    const { kind, cacheId, dir, bytes } = rendition;
    if (jobOf(rendition) || isInUse(rendition) || (kind === 'rec' && isBeingRecorded(cacheId))) continue;
    const isComplete = existsSync(join(dir, COMPLETE_MARKER));
    if (isComplete && (total <= cap || rendition === renditions.at(-1))) continue;
    try {
      await discardRendition(rendition);
      total -= bytes;
      console.log(`[hlsCache] evicted ${nameOf(rendition)} (${formatFileSize(bytes, { zero: '0 B' })})`);
    } catch (error) {
      console.warn(`[hlsCache] failed to evict ${nameOf(rendition)}`, error);
    }
  }
}

function getCapBytes(): number {
  const cap = Number(config.hlsCacheCapBytes);
  return Number.isFinite(cap) && cap > 0 ? cap : DEFAULT_CAP_BYTES;
}

/** Lists the renditions. Also finishes interrupted deletions. */
async function listRenditions(): Promise<StoredRendition[]> {
  const renditions: StoredRendition[] = [];
  for (const kind of CACHE_KINDS) {
    for (const cacheId of await foldersIn(join(cacheRoot(), kind))) {
      const dir = join(cacheRoot(), kind, cacheId);
      if (isDiscarded(cacheId)) await deleteFolder(dir).catch(() => {});
      else renditions.push({ kind, cacheId, dir, ...(await measureFolder(dir)) });
    }
  }
  return renditions;
}

/** Reads one file at a time, so that a large cache does not delay other file access. */
async function measureFolder(dir: string): Promise<{ bytes: number; lastUsedMs: number }> {
  const sum = { bytes: 0, lastUsedMs: 0 };
  const names: string[] = await readdir(dir).catch(() => []);
  const isComplete = names.includes(COMPLETE_MARKER);
  for (const name of names) {
    const stats = await stat(join(dir, name)).catch(() => null);
    if (stats === null) continue; // ffmpeg has renamed its temporary playlist
    sum.bytes += stats.size;
    if (isComplete) sum.lastUsedMs = Math.max(sum.lastUsedMs, stats.atimeMs);
  }
  return sum;
}

function entryOf(rendition: StoredRendition): CacheEntry {
  return {
    name: nameOf(rendition),
    get state() {
      return jobOf(rendition) ? 'running' : isInUse(rendition) ? 'inUse' : 'idle';
    },
    lastUsedMs: rendition.lastUsedMs,
    discard: () => discardRendition(rendition),
  };
}

function migrateCacheFormat(): void {
  const versionFile = join(cacheRoot(), VERSION_FILE);
  if (!existsSync(cacheRoot())) return;
  const version = orNull(() => readFileSync(versionFile, 'utf8').trim()) ?? 'v1';
  if (version === CACHE_FORMAT_VERSION) return;
  for (const kind of CACHE_KINDS) discardFolder(join(cacheRoot(), kind)).catch(() => {});
  console.log(`[hlsCache] cache format ${version} → ${CACHE_FORMAT_VERSION}: wiped stale caches`);
  orNull(() => writeFileSync(versionFile, CACHE_FORMAT_VERSION)); // if it fails, the next start deletes again
}

/** Deletes renditions of the first version, which were directly in the cache's root folder. */
async function removeLegacyFolders(): Promise<void> {
  for (const name of await foldersIn(cacheRoot())) {
    if (CACHE_KINDS.some((kind) => kind === name)) continue;
    await deleteFolder(join(cacheRoot(), name)).catch(() => {});
    if (!isDiscarded(name)) console.log(`[hlsCache] removed legacy flat cache dir ${name}`);
  }
}

async function foldersIn(dir: string): Promise<string[]> {
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

function nameOf({ kind, cacheId }: Rendition): string {
  return `${kind}:${cacheId}`;
}
