/** Limits the size of the HLS cache, and deletes incomplete and outdated renditions. */
import { join } from 'node:path';
import { config } from '../../../config.js';
import { createRepeatedTask } from '../../../util/repeatedTask.js';
import { exists, readdir, stat, writeFile } from '../../core/drives.js';
import { deleteFolder, discardInBackground, isDiscarded } from '../../core/folderDeletion.js';
import { readCacheFile } from '../../core/journal.js';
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
  isActiveRecording,
  isInUse,
  jobOf,
  mayBePaused,
  VERSION_FILE,
} from './renditions.js';

interface StoredRendition extends Rendition {
  bytes: number;
  /** 0 for an incomplete rendition, so that it is deleted first. */
  lastUsedMs: number;
}

const DEFAULT_CAP_BYTES = 10 * 1024 ** 3;
const SWEEP_INTERVAL_MS = 3_600_000;

const sweeper = createRepeatedTask(sweep, {
  everyMs: SWEEP_INTERVAL_MS,
  failure: '[hlsCache] sweep failed',
});
let migration = Promise.resolve();

registerCache(async () => (await listRenditions()).map(entryOf));

export function startCacheSweeper(): void {
  if (!sweeper.start()) return;
  migration = migrateCacheFormat().catch(() => {}); // the sweep tries again
  void migration.then(sweeper.run);
}

/** Resolves when players can no longer get renditions of an older format. */
export function whenMigrated(): Promise<void> {
  return migration;
}

export function stopCacheSweeper(): void {
  sweeper.stop();
}

/**
 * Deletes incomplete renditions, and the least recently watched ones beyond the size limit. Those that may only be paused stay,
 * however large they are. The most recently watched one also stays over night.
 */
export async function sweepCache(): Promise<void> {
  const renditions = await listRenditions();
  let total = renditions.reduce((sum, { bytes }) => sum + bytes, 0);
  const cap = getCapBytes();
  renditions.sort((a, b) => a.lastUsedMs - b.lastUsedMs);
  for (const rendition of renditions) {
    const { kind, cacheId, dir, bytes } = rendition;
    if (jobOf(rendition) || isInUse(rendition) || mayBePaused(rendition)) continue;
    if (kind === 'rec' && isActiveRecording(cacheId)) continue;
    try {
      const isComplete = await exists(join(dir, COMPLETE_MARKER));
      if (isComplete && (total <= cap || rendition === renditions.at(-1))) continue;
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
    bytes: rendition.bytes,
    lastUsedMs: rendition.lastUsedMs,
    discard: () => discardRendition(rendition),
  };
}

async function sweep(): Promise<void> {
  await migrateCacheFormat();
  await removeLegacyFolders();
  await sweepCache();
}

async function migrateCacheFormat(): Promise<void> {
  const versionFile = join(cacheRoot(), VERSION_FILE);
  if (!(await exists(cacheRoot()))) return;
  const version = (await readCacheFile(versionFile))?.trim() ?? 'v1';
  if (version === CACHE_FORMAT_VERSION) return;
  for (const kind of CACHE_KINDS) await discardInBackground(join(cacheRoot(), kind));
  console.log(`[hlsCache] cache format ${version} → ${CACHE_FORMAT_VERSION}: wiped stale caches`);
  await writeFile(versionFile, CACHE_FORMAT_VERSION); // if it fails, the next sweep deletes again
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
