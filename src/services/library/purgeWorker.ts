/** Deletes files that the household has removed from its library, but only in this agent's folders. */
import type { BigIntStats, Stats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { getApiClient } from '../../session/api.js';
import { failedStatus } from '../../session/http.js';
import { isInside } from '../../util/isInside.js';
import { forEachLimited } from '../../util/limit.js';
import { asRecord } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { isDriveThere } from '../core/driveState.js';
import { ifThere, lstat, readdir, realpath, stat, unlink } from '../core/drives.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import { noteRecordingFile } from '../core/recordingsOnDisk.js';
import { getAgentId } from '../core/userConfig.js';
import { flatLinkPathOf } from '../recording/captureFile.js';
import { isBeingWatched } from './hlsCache.js';
import {
  findMovedRecording,
  forgetImportedRecording,
  readImportedRecordings,
  recordsOf,
} from './importedRecordings.js';
import type { LibraryFolder } from './libraryFolders.js';
import { assertPathUnderFolders, getCachedLibraryFolders, resolveAgentId } from './libraryFolders.js';
import { itemListedAtMs } from './libraryMaps.js';

interface QueuedItem {
  id: string | number;
  path: string;
  /** The backend's device row and the installation that owns the file, if the backend sends them. */
  agentId: unknown;
  originAgent: unknown;
}

/** Returns the paths in the recordings folder that lead to a file. */
type FindNames = (file: BigIntStats) => Promise<readonly string[]>;
type Verdict = 'confirmed' | 'refused' | 'skipped' | 'failed';
export type PurgeCounts = Record<Verdict, number>;

const PURGE_INTERVAL_MS = 300_000;
const READS_AT_ONCE = 4;

const worker = createRepeatedTask(runPurgeOnce, {
  everyMs: PURGE_INTERVAL_MS,
  firstAfterMs: 0,
  failure: '[purgeWorker] tick failed',
});
/**
 * Files that were deleted but could not be confirmed to the backend. A new recording may have the same name
 * by now.
 */
const unconfirmed = new Set<QueuedItem['id']>();
/** What the queue contained at the last pass, with each item's `lastInLibraryMs`; null before the first pass. */
let lastQueue: { items: Map<QueuedItem['id'], number>; atMs: number } | null = null;
/** The files of this agent that are still to be deleted, for example because somebody is watching them or their drive is absent. */
let postponed = new Set<string>();

export function startPurgeWorker(): void {
  if (worker.start()) console.log(`[purgeWorker] started (every ${PURGE_INTERVAL_MS} ms)`);
}

export function stopPurgeWorker(): void {
  if (worker.stop()) console.log('[purgeWorker] stopped');
}

/** Deletes what the household has removed from its library. Returns the paths of the files that will be deleted later. */
export async function purgeNow(): Promise<ReadonlySet<string>> {
  await worker.run();
  return postponed;
}

export async function runPurgeOnce(): Promise<PurgeCounts> {
  const counts: PurgeCounts = { confirmed: 0, refused: 0, skipped: 0, failed: 0 };
  const atMs = Date.now();
  const queue = await fetchQueue();
  if (queue === null) return counts;
  const earlier = lastQueue;
  const items = new Map(queue.map(({ id }) => [id, lastInLibraryMs(id, earlier)]));
  lastQueue = { items, atMs };
  postponed = new Set();
  if (queue.length === 0) return counts;

  const agentId = await resolveAgentId();
  const installId = getAgentId();
  const folders = [folderAt(resolveRecordingsDir()), ...getCachedLibraryFolders()];
  const confirmed: QueuedItem['id'][] = [];
  const findNames = createNameFinder();
  for (const item of queue) {
    const isOurs = (owner: unknown, own: string | null) => !owner || owner === own;
    const ours = isOurs(item.agentId, agentId) && isOurs(item.originAgent, installId);
    const isDone = unconfirmed.has(item.id);
    const purgeItem = () => purge(item, folders, findNames, items.get(item.id) ?? Infinity);
    const verdict = isDone ? 'confirmed' : ours ? await purgeItem() : 'skipped';
    counts[verdict] += 1;
    if (verdict === 'confirmed') confirmed.push(item.id);
    if (ours && verdict !== 'confirmed') postponed.add(item.path);
    if (verdict === 'failed') items.set(item.id, Date.now() + 1); // the attempt can have just changed the file's time
  }
  if (confirmed.length > 0) {
    try {
      await getApiClient().post('/api/library/purge-confirm', { ids: confirmed });
      unconfirmed.clear();
    } catch (error) {
      for (const id of confirmed) unconfirmed.add(id);
      console.warn('[purgeWorker] purge-confirm failed (will retry next pass)', error);
    }
  }
  if (counts.confirmed + counts.refused + counts.failed > 0) {
    const numbers = Object.entries(counts).map(([verdict, count]) => `${verdict}=${count}`);
    console.log(`[purgeWorker] pass done — ${numbers.join(' ')}`);
  }
  return counts;
}

/** Returns null when the queue is unknown. */
async function fetchQueue(): Promise<QueuedItem[] | null> {
  try {
    const { items } = asRecord((await getApiClient().get('/api/library/purge-pending')).data);
    return Array.isArray(items) ? items.map(asRecord).flatMap(parseItem) : [];
  } catch (error) {
    // 404 means that the account has no library.
    if (failedStatus(error) !== 404) console.warn('[purgeWorker] purge-pending fetch failed', error);
    return null;
  }
}

function parseItem({ id, source_path: path, agent_id, origin_agent }: Record<string, unknown>): QueuedItem[] {
  if ((typeof id !== 'string' && typeof id !== 'number') || typeof path !== 'string' || !id || !path)
    return [];
  return [{ id, path, agentId: agent_id, originAgent: origin_agent }];
}

/**
 * Returns when the item was last known to be in the library, in epoch ms. A file that has changed since then may be another one
 * with the same name, such as a better copy. Returns infinity when the time is unknown.
 */
function lastInLibraryMs(id: QueuedItem['id'], earlier: typeof lastQueue): number {
  if (earlier === null) return Number.POSITIVE_INFINITY;
  return earlier.items.get(id) ?? Math.max(earlier.atMs, itemListedAtMs(String(id)));
}

async function purge(
  { id, path }: QueuedItem,
  folders: LibraryFolder[],
  findNames: FindNames,
  inLibraryMs: number,
): Promise<Verdict> {
  if (!(await readImportedRecordings())) return 'skipped'; // the recording could not be forgotten
  const records = recordsOf(path);
  /** Where the file was last found. */
  const place = records.at(-1)?.real_path ?? path;
  if (!(await isDriveThere(place))) return 'skipped'; // the file may still exist, so the entry stays in the queue
  // Without the file, the picture would stop. A later pass deletes it.
  if ([String(id), ...records.map((record) => record.recording_id)].some(isBeingWatched)) return 'skipped';
  const moved = await findMovedRecording(path);
  const file = moved ?? path;
  let stats: Stats | null;
  try {
    stats = await ifThere(lstat(file));
  } catch (error) {
    console.warn(`[purgeWorker] lstat failed for ${path}`, error);
    return 'failed';
  }
  if (stats?.isDirectory()) {
    console.warn(`[purgeWorker] REFUSED purge of ${path} — is a directory; leaving row queued`);
    return 'refused';
  }
  if (stats !== null && moved === null && stats.ctimeMs > inLibraryMs) {
    console.log(`[purgeWorker] kept ${path} — it has been replaced since the item was removed`);
    return 'confirmed';
  }
  if (stats === null) {
    // A drive can be mounted anywhere, such as a network share in the user's home. The file may still be on it.
    if (!(await hasFolderContent(place, folders))) return 'skipped';
    forgetImportedRecording(path);
    return 'confirmed';
  }
  // A recording of this agent can also be in an earlier recordings folder, for example on a disk that has become too small.
  const own = records.length > 0 ? [folderAt(dirname(file))] : [];
  const target = await assertPathUnderFolders(file, [...folders, ...own]);
  if (target === null) {
    console.warn(
      `[purgeWorker] REFUSED purge of ${path} — outside recordings dir and enabled library folders; leaving row queued`,
    );
    return 'refused';
  }
  const names = records.map((record) => flatLinkPathOf(dirname(dirname(target)), record.recording_id));
  const siblings = await unlinkFlatSiblings(target, findNames, names);
  try {
    await ifThere(unlink(target));
  } catch (error) {
    console.warn(`[purgeWorker] delete failed for ${path}`, error);
    return 'failed';
  }
  forgetImportedRecording(path);
  await noteRecordingFile(target);
  const links = siblings.length > 0 ? ` (+${siblings.length} flat link(s): ${siblings.join(', ')})` : '';
  console.log(`[purgeWorker] deleted ${target}${links}`);
  return 'confirmed';
}

/** Returns a folder of recordings in the form of a library folder. */
function folderAt(path: string): LibraryFolder {
  return { id: 'recordings', agent_id: '', path, enabled: true };
}

/** Returns false if the library folder of a file is missing or empty. */
async function hasFolderContent(path: string, folders: readonly LibraryFolder[]): Promise<boolean> {
  const folder = folders.find((candidate) => isInside(candidate.path, path));
  return folder === undefined || (await readdir(folder.path).catch(() => [])).length > 0;
}

/**
 * Only the first call of the returned function reads the recordings folder: after some years it has thousands of names, and a
 * series has many episodes.
 */
function createNameFinder(): FindNames {
  let known: Promise<Map<string, string[]>> | null = null;
  const keyOf = ({ dev, ino }: BigIntStats) => `${dev}:${ino}`; // not unique on drives that do not number their files
  const readNames = async () => {
    const folder = await getRecordingsDir();
    const names = new Map<string, string[]>();
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    await forEachLimited(entries, READS_AT_ONCE, async (entry) => {
      const path = join(folder, entry.name);
      const file = entry.isDirectory() ? null : await stat(path, { bigint: true }).catch(() => null);
      if (file === null) return;
      const others = names.get(keyOf(file));
      if (others) others.push(path);
      else names.set(keyOf(file), [path]);
    });
    return names;
  };
  return async (file) => {
    known ??= readNames();
    return (await known).get(keyOf(file)) ?? [];
  };
}

/**
 * Deletes the other names of a recording, `<recordingId>.ts` in the recordings folder, and returns them. On
 * Windows these are hard links, which would keep the disk space in use. `names` are those in an earlier recordings folder.
 */
async function unlinkFlatSiblings(
  target: string,
  findNames: FindNames,
  names: readonly (string | null)[],
): Promise<string[]> {
  const stats = await lstat(target, { bigint: true }).catch(() => null);
  if (stats === null) return [];
  const removed: string[] = [];
  for (const path of new Set([...(await findNames(stats)), ...names]))
    if (path && path !== target && (await unlinkSibling(path, target, stats))) removed.push(basename(path));
  return removed;
}

async function unlinkSibling(path: string, target: string, targetStats: BigIntStats): Promise<boolean> {
  try {
    const stats = await lstat(path, { bigint: true });
    const { dev, ino, nlink } = targetStats;
    const isHardLink = stats.isFile() && nlink > 1n && ino !== 0n && stats.dev === dev && stats.ino === ino;
    const isSibling = stats.isSymbolicLink() ? (await realpath(path)) === target : isHardLink;
    if (isSibling) await unlink(path);
    return isSibling;
  } catch {
    return false; // a file that cannot be read or deleted is skipped
  }
}
