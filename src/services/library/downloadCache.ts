/** Prepares library videos as MP4 files for download, one at a time in the order of the requests. */
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isSafeMediaId } from '../../util/mediaId.js';
import { errorText } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { settledWithin } from '../../util/settledWithin.js';
import { readdir, rename, rm, stat, utimes } from '../core/drives.js';
import { getMediaCacheDir } from '../core/paths.js';
import { createOnDrive } from '../core/recordingsDir.js';
import type { CacheEntry } from './cacheSpace.js';
import { isSpaceNeededToRecord, registerCache } from './cacheSpace.js';
import type { DownloadQuality } from './downloadCache/mp4.js';
import { convertToMp4, DOWNLOAD_QUALITIES } from './downloadCache/mp4.js';

/** The state of a download, as players receive it. */
export type DownloadState =
  | { state: 'ready'; bytes: number }
  | { state: 'queued' }
  /** From 0 to 0.99. */
  | { state: 'preparing'; progress: number }
  | { state: 'failed'; error: 'prepare_failed' };

interface DownloadJob {
  source: string;
  quality: DownloadQuality;
  /** Null while the job waits for its turn. */
  progress: number | null;
  hasFailed: boolean;
}

interface StoredDownload {
  path: string;
  bytes: number;
  lastUsedMs: number;
}

const CAP_BYTES = 20 * 1024 ** 3;
const MAX_IDLE_MS = 7 * 24 * 3_600_000;
const IN_USE_MS = 10 * 60_000;
/** The precision of modification times on FAT drives. */
const MTIME_STEP_MS = 2000;
const SWEEP_INTERVAL_MS = 3_600_000;
const SPACE_POLL_MS = 1000;
const STOP_LIMIT_MS = 5000;

/** By the path of the finished file, in the order of the requests. A failed job stays until its failure was reported. */
const jobs = new Map<string, DownloadJob>();
let current: { partPath: string; stopper: AbortController; work: Promise<void> } | null = null;
let isWorking = false;

const sweeper = createRepeatedTask(sweepDownloads, {
  everyMs: SWEEP_INTERVAL_MS,
  firstAfterMs: 0,
  failure: '[downloadCache] sweep failed',
});

registerCache(listEntries);

export function isDownloadQuality(text: string): text is DownloadQuality {
  return DOWNLOAD_QUALITIES.some((quality) => quality === text);
}

/** Throws for an id that must not name a file. */
export function downloadPath(itemId: string, quality: DownloadQuality): string {
  if (!isSafeMediaId(itemId))
    throw new Error(`[downloadCache] refused unsafe item id ${JSON.stringify(itemId)}`);
  return join(downloadsDir(), `${itemId}.${quality}.mp4`);
}

/** Returns the state of a download, and queues it when it does not exist. The caller has checked the source's path. */
export async function requestDownload(
  itemId: string,
  quality: DownloadQuality,
  source: string,
): Promise<DownloadState> {
  const path = downloadPath(itemId, quality);
  const job = jobs.get(path);
  if (job) {
    const { hasFailed, progress } = job;
    if (hasFailed) jobs.delete(path);
    if (hasFailed) return { state: 'failed', error: 'prepare_failed' };
    if (progress === null) return { state: 'queued' };
    return { state: 'preparing', progress: Math.round(progress * 100) / 100 };
  }
  const bytes = await useFinishedFile(path, source);
  if (bytes !== null) return { state: 'ready', bytes };
  if (!jobs.has(path)) {
    jobs.set(path, { source, quality, progress: null, hasFailed: false });
    void workThroughQueue();
  }
  return { state: 'queued' };
}

export function startDownloadSweeper(): void {
  sweeper.start();
}

export function stopDownloadSweeper(): void {
  sweeper.stop();
}

/**
 * Deletes partial files of a crash, downloads unused for a week, and the least recently used ones beyond the cap. The cap
 * does not apply to the most recently used one, because a phone may continue to download it after a pause.
 */
export async function sweepDownloads(now = Date.now()): Promise<void> {
  const names = await readdir(downloadsDir()).catch(() => []);
  for (const path of names.map((name) => join(downloadsDir(), name)))
    if (path.endsWith('.part') && path !== current?.partPath) await rm(path, { force: true }).catch(() => {});

  const files = await listDownloads();
  let total = files.reduce((sum, { bytes }) => sum + bytes, 0);
  files.sort((a, b) => a.lastUsedMs - b.lastUsedMs);
  for (const file of files) {
    const { path, bytes, lastUsedMs } = file;
    const isWithinCap = total <= CAP_BYTES || file === files.at(-1);
    if (isWithinCap && now - lastUsedMs <= MAX_IDLE_MS) continue;
    try {
      await rm(path);
      total -= bytes;
    } catch {
      // Windows does not delete a file that is being served. The next sweep tries again.
    }
  }
}

/** Returns the size of the finished file and marks it as used; null when it is missing or its source was replaced. */
async function useFinishedFile(path: string, source: string): Promise<number | null> {
  const [file, original] = await Promise.all([path, source].map((file) => stat(file).catch(() => null)));
  if (!file || (original && Math.abs(original.mtimeMs - file.mtimeMs) > MTIME_STEP_MS)) return null;
  await stampFile(path, file.mtimeMs).catch(() => {});
  return file.size;
}

/**
 * Sets a download's access time to now, because many drives do not update it when a file is read. The modification time
 * is that of the source, which shows later whether the source was replaced.
 */
function stampFile(path: string, sourceMtimeMs: number): Promise<void> {
  return utimes(path, new Date(), new Date(sourceMtimeMs)); // as a number, a time before 1970 would become the current time
}

async function workThroughQueue(): Promise<void> {
  if (isWorking) return;
  isWorking = true;
  for (;;) {
    while (isSpaceNeededToRecord()) await delay(SPACE_POLL_MS, undefined, { ref: false });
    const next = [...jobs].find(([, { hasFailed }]) => !hasFailed);
    if (next === undefined) break;
    const [path, job] = next;
    const partPath = `${path}.part`;
    const stopper = new AbortController();
    current = { partPath, stopper, work: prepare(path, partPath, job, stopper.signal) };
    await current.work;
    current = null;
  }
  isWorking = false;
}

/** Never rejects. A job that was stopped to make space stays at the head of the queue. */
async function prepare(path: string, partPath: string, job: DownloadJob, signal: AbortSignal): Promise<void> {
  const { source, quality } = job;
  const name = `${basename(path, `.${quality}.mp4`)} (${quality})`;
  job.progress = 0;
  try {
    await createOnDrive(downloadsDir());
    const onProgress = (progress: number) => {
      job.progress = progress;
    };
    await convertToMp4({ source, quality, target: partPath, signal, onProgress });
    await stampFile(partPath, (await stat(source)).mtimeMs);
    await rename(partPath, path);
    jobs.delete(path);
    console.log(`[downloadCache] ready ${name}`);
  } catch (error) {
    await rm(partPath, { force: true }).catch(() => {});
    job.progress = null;
    job.hasFailed = !signal.aborted;
    if (job.hasFailed) console.warn(`[downloadCache] failed ${name}: ${errorText(error)}`);
  }
}

async function listDownloads(): Promise<StoredDownload[]> {
  const names = await readdir(downloadsDir()).catch(() => []);
  const files = names
    .filter((name) => name.endsWith('.mp4'))
    .map(async (name) => {
      const path = join(downloadsDir(), name);
      const stats = await stat(path).catch(() => null);
      return stats && { path, bytes: stats.size, lastUsedMs: stats.atimeMs };
    });
  return (await Promise.all(files)).filter((file) => file !== null);
}

async function listEntries(): Promise<CacheEntry[]> {
  const files = (await listDownloads()).map(({ path, bytes, lastUsedMs }) => ({
    name: `download ${basename(path)}`,
    state: Date.now() - lastUsedMs < IN_USE_MS ? ('inUse' as const) : ('idle' as const),
    bytes,
    lastUsedMs,
    discard: () => rm(path, { force: true }),
  }));
  if (current === null) return files;
  const { partPath, stopper, work } = current;
  const discard = async () => {
    stopper.abort();
    await settledWithin(work, STOP_LIMIT_MS);
  };
  const { size: bytes = 0 } = (await stat(partPath).catch(() => null)) ?? {};
  return [
    ...files,
    { name: `download ${basename(partPath)}`, state: 'running', bytes, lastUsedMs: Date.now(), discard },
  ];
}

function downloadsDir(): string {
  return join(getMediaCacheDir(), 'downloads');
}
