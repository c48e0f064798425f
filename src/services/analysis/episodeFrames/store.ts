/** Keeps the pictures on disk: for each item a folder with the picture in several widths, and a note about it. */
import { join } from 'node:path';
import { isQuitting } from '../../../quit.js';
import { isSafeMediaId } from '../../../util/mediaId.js';
import { orNull } from '../../../util/orNull.js';
import { asRecord, errorCode } from '../../../util/records.js';
import { createTaskQueue } from '../../../util/taskQueue.js';
import { exists, readdir, rename, rm, stat } from '../../core/drives.js';
import { readCacheFile, writeCacheFile } from '../../core/journal.js';
import { getMediaCacheDir } from '../../core/paths.js';
import { createOnDrive } from '../../core/recordingsDir.js';
import { chooseFrame, GRAB_PREFIX } from '../frameChoice.js';
import type { ItemFacts } from '../itemFacts.js';
import type { CropRect, LumaStats } from '../pictures.js';
import { MASTER_W, runQuietly } from '../pictures.js';

/** The state of a video file when its picture was made. */
export interface SourceStats {
  size: number;
  mtimeMs: number;
}

/** What decides whether a picture is still good. */
export interface FrameState {
  sourceSize: number;
  sourceMtimeMs: number;
  /** Whether the commercial breaks were known. */
  markersKnown: boolean;
  /** ISO 8601. */
  madeAt: string;
  /** "none": no good picture was found. */
  result: 'ok' | 'none';
  bug: string;
  rule: number;
}

interface FrameMeta extends FrameState {
  atSec: number | null;
  stats: LumaStats | null;
  crop: CropRect | null;
  cpuSec: number;
  refusedAsBreak: number;
}

interface StoredFolder {
  itemId: string;
  bytes: number;
  /** When the newest file was written. */
  newestMs: number;
}

/** Increase it when pictures are chosen differently. */
export const FRAME_RULE = 2;
export const CACHE_CAP_BYTES = 512 * 1024 * 1024;
const DERIVED_QUALITY = '4'; // from 2, the best, to 31

/** The widths that are being made, by path. */
const deriving = new Map<string, Promise<boolean>>();
/** Puts finished pictures in their place, one after the other: a small picture must never belong to an older large one. */
const inTurn = createTaskQueue();

const isGrab = (name: string) => name.startsWith(GRAB_PREFIX);
const root = () => join(getMediaCacheDir(), 'thumbs');

function folderOf(itemId: string): string {
  if (!isSafeMediaId(itemId)) throw new Error('the id of the library item is no folder name');
  return join(root(), itemId);
}

/** Rejects when the drive of the pictures does not answer. */
export async function readFrameState(itemId: string): Promise<FrameState | null> {
  const text = (await readCacheFile(join(folderOf(itemId), 'meta.json'))) ?? '';
  const meta = asRecord(orNull(() => JSON.parse(text)));
  if (typeof meta.madeAt !== 'string') return null;
  return {
    sourceSize: Number(meta.sourceSize),
    sourceMtimeMs: Number(meta.sourceMtimeMs),
    markersKnown: meta.markersKnown === true,
    madeAt: meta.madeAt,
    result: meta.result === 'ok' ? 'ok' : 'none',
    bug: String(meta.bug),
    rule: Number(meta.rule ?? 1),
  };
}

/** Chooses the picture of an item and stores it in place of an older one. */
export async function makeMaster(
  itemId: string,
  file: string,
  { size, mtimeMs }: SourceStats,
  facts: ItemFacts,
): Promise<FrameState> {
  const startedAt = performance.now();
  const folder = folderOf(itemId);
  await createOnDrive(folder);
  await deleteFiles(folder, isGrab); // the agent may have ended during the last search
  const { chosen, bug, refusedAsBreak, cpuSec } = await chooseFrame(file, folder, facts);
  // At the end of a login session ffmpeg is told to end as well. The next run of the agent must search again.
  if (!chosen && isQuitting()) throw new Error('the agent is quitting');
  // Rejects when the file's drive has gone. Otherwise the file would get no picture for a day.
  if (!chosen) await stat(file);
  const meta: FrameMeta = {
    sourceSize: size,
    sourceMtimeMs: mtimeMs,
    markersKnown: facts.markersKnown,
    madeAt: new Date().toISOString(),
    result: chosen ? 'ok' : 'none',
    atSec: chosen?.at ?? null,
    stats: chosen?.stats ?? null,
    crop: chosen?.crop ?? null,
    cpuSec,
    bug,
    refusedAsBreak,
    rule: FRAME_RULE,
  };
  await inTurn(async () => {
    await deleteFiles(folder, (name) => /^w\d+\.jpg$/.test(name));
    const master = join(folder, 'master.jpg');
    if (chosen) await rename(chosen.path, master);
    else await rm(master, { force: true });
    await deleteFiles(folder, isGrab);
    await writeCacheFile(join(folder, 'meta.json'), JSON.stringify(meta));
  });
  logMade(itemId, meta, facts, Math.round(performance.now() - startedAt));
  return meta;
}

async function deleteFiles(folder: string, isUnneeded: (name: string) => boolean): Promise<void> {
  for (const name of await readdir(folder)) if (isUnneeded(name)) await rm(join(folder, name));
}

/** Returns the path of the picture in this width; null when it cannot be made. */
export async function deriveWidth(itemId: string, width: number): Promise<string | null> {
  const folder = folderOf(itemId);
  const master = join(folder, 'master.jpg');
  const path = width === MASTER_W ? master : join(folder, `w${width}.jpg`);
  if (await exists(path)) return path;
  if (width === MASTER_W) return null;
  const work =
    deriving.get(path) ??
    scaleDown(itemId, master, width, path).finally(() => {
      deriving.delete(path);
    });
  deriving.set(path, work);
  return (await work) ? path : null;
}

async function scaleDown(itemId: string, master: string, width: number, path: string): Promise<boolean> {
  const madeAt = (await readFrameState(itemId))?.madeAt;
  const temporary = join(folderOf(itemId), `.w${width}.tmp.jpg`);
  const height = 2 * Math.round((width * 9) / 16 / 2);
  const { code } = await runQuietly('ffmpeg', [
    ...['-nostdin', '-hide_banner', '-v', 'error', '-threads', '1', '-i', master],
    ...['-vf', `scale=${width}:${height}:flags=lanczos`, '-q:v', DERIVED_QUALITY, '-y', temporary],
  ]);
  return inTurn(async () => {
    const isCurrent = (await readFrameState(itemId))?.madeAt === madeAt; // else another picture has been chosen in the meantime
    const isMade = code === 0 && isCurrent && (await exists(temporary));
    await (isMade ? rename(temporary, path) : rm(temporary, { force: true }));
    return isMade;
  });
}

/** Deletes the oldest pictures when all together are too large. Those for which `isInUse` is true are kept. */
export async function trimFrames(
  isInUse: (itemId: string) => boolean,
): Promise<{ removed: number; bytes: number }> {
  const names = await readdir(root()).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  const known: StoredFolder[] = [];
  // One after the other: all at once, thousands of reads would delay those of the viewers.
  for (const name of names.filter(isSafeMediaId)) known.push(...(await measure(name)));
  known.sort((a, b) => a.newestMs - b.newestMs);
  let bytes = known.reduce((sum, folder) => sum + folder.bytes, 0);
  let removed = 0;
  for (const folder of known) {
    if (bytes <= CACHE_CAP_BYTES) break;
    if (isInUse(folder.itemId)) continue;
    await rm(folderOf(folder.itemId), { recursive: true });
    bytes -= folder.bytes;
    removed += 1;
  }
  return { removed, bytes };
}

/** Returns nothing for a folder that cannot be read. */
async function measure(itemId: string): Promise<StoredFolder[]> {
  const folder = folderOf(itemId);
  try {
    const files = await Promise.all((await readdir(folder)).map((name) => stat(join(folder, name))));
    const bytes = files.reduce((sum, file) => sum + file.size, 0);
    return [{ itemId, bytes, newestMs: Math.max(0, ...files.map((file) => file.mtimeMs)) }];
  } catch {
    return [];
  }
}

function logMade(itemId: string, meta: FrameMeta, facts: ItemFacts, tookMs: number): void {
  const { result, atSec, stats, crop, bug, refusedAsBreak, cpuSec } = meta;
  const details = [
    `yavg ${stats?.yavg.toFixed(1) ?? '-'}`,
    `crop ${crop ? `${crop.w}x${crop.h}` : 'none'}`,
    `markers ${facts.markersKnown ? facts.markers.length : 'unknown'}`,
    `bug ${bug}`,
    ...(refusedAsBreak > 0 ? [`${refusedAsBreak} refused as a break`] : []),
  ];
  console.log(
    `[episodeFrames] ${itemId}: ${result} at ${atSec ?? '-'}s (${details.join(', ')}) cpu ${cpuSec}s wall ${tookMs}ms`,
  );
}
