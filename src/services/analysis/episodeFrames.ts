/** Makes and serves one picture for each recording and film, without disturbing recordings and live streams. */
import { availableParallelism, loadavg } from 'node:os';
import { config } from '../../config.js';
import { isSafeMediaId } from '../../util/mediaId.js';
import { errorText, numberOrNull } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { settledWithin } from '../../util/settledWithin.js';
import { createTaskQueue } from '../../util/taskQueue.js';
import { DriveSilentError, stat } from '../core/drives.js';
import type { FrameState, SourceStats } from './episodeFrames/store.js';
import {
  CACHE_CAP_BYTES,
  deriveWidth,
  FRAME_RULE,
  makeMaster,
  readFrameState,
  trimFrames,
} from './episodeFrames/store.js';
import { isFileBeingRecorded, isHouseBusy } from './houseBusy.js';
import { itemFacts } from './itemFacts.js';
import { MASTER_W } from './pictures.js';

export type FrameAnswer =
  /** `etag` changes with the picture and with its width. */
  | { kind: 'file'; path: string; etag: string }
  /** "busy": a later request may succeed. "recording": there is no picture before the recording has ended. */
  | { kind: 'busy' | 'none' | 'recording' };

const THUMB_WIDTHS = [320, 480, 640, 960];
const DEFAULT_THUMB_WIDTH = 480;
const MAX_QUEUE = 40;
const LOAD_CEILING_PER_CORE = 0.6;
const NONE_RETRY_MS = 24 * 3_600_000;
const WARM_TICK_MS = 5000;
const FACTS_PATIENCE_MS = 500;
const SWEEP_INTERVAL_MS = 6 * 3_600_000;
/** The rest is for the pictures of new recordings, and for those that players request. */
const MAX_LISTED_BYTES = 0.9 * CACHE_CAP_BYTES;

const enqueueJob = createTaskQueue();
/** The jobs that wait or run, by item id. Their result is null when the computer was too busy. */
const inflight = new Map<string, Promise<FrameState | null>>();
/** The files whose pictures will be checked, and made if necessary, in the background, by item id. */
const warmQueue = new Map<string, { file: string; onlyWithRoom: boolean }>();
/** The size of all stored pictures; null until they have been measured. */
let storedBytes: number | null = null;
const warming = createRepeatedTask(warmStep, {
  everyMs: WARM_TICK_MS,
  failure: '[episodeFrames] warm step failed',
});
const sweeps = createRepeatedTask(sweepFrames, {
  everyMs: SWEEP_INTERVAL_MS,
  firstAfterMs: 0,
  failure: '[episodeFrames] sweep failed',
});

/** Keeps the stored pictures below their size limit. */
export function startFrameSweeps(): void {
  sweeps.start();
}

/** Also stops making pictures in the background. */
export function stopFrameSweeps(): void {
  sweeps.stop();
  warming.stop();
}

export async function sweepFrames(): Promise<{ removed: number; bytes: number }> {
  const result = await trimFrames((itemId) => inflight.has(itemId));
  storedBytes = result.bytes;
  return result;
}

/** Returns the smallest width that is served and large enough. */
export function snapThumbWidth(asked: unknown): number {
  const width = numberOrNull(asked) ?? 0;
  if (width <= 0) return DEFAULT_THUMB_WIDTH;
  return THUMB_WIDTHS.find((served) => served >= width) ?? Math.max(...THUMB_WIDTHS);
}

/** `resolve` returns the path of an item's file, or null. */
export async function frameFor(
  itemId: string,
  width: unknown,
  resolve: (itemId: string) => Promise<string | null>,
): Promise<FrameAnswer> {
  const file = isSafeMediaId(itemId) ? await resolve(itemId) : null;
  if (file === null) return { kind: 'none' };
  if (isFileBeingRecorded(file)) return { kind: 'recording' };
  const source = await stat(file).catch(() => null);
  if (source === null) return { kind: 'none' };
  let meta = await readFrameState(itemId);
  const markersKnown = meta !== null && (meta.markersKnown || (await markersKnownInTime(itemId)));
  if (!isFresh(meta, source, markersKnown)) {
    if (encoderTooBusy() || (inflight.size >= MAX_QUEUE && !inflight.has(itemId))) return { kind: 'busy' };
    meta = await enqueue(itemId, async () => (encoderTooBusy() ? null : make(itemId, file, source)));
  }
  if (meta === null) return { kind: 'busy' };
  if (meta.result !== 'ok') return { kind: 'none' };
  const served = snapThumbWidth(width);
  const path = await deriveWidth(itemId, served);
  if (path === null)
    return { kind: (await readFrameState(itemId))?.madeAt === meta.madeAt ? 'none' : 'busy' };
  return { kind: 'file', path, etag: `"${Math.round(source.mtimeMs)}-${Date.parse(meta.madeAt)}-${served}"` };
}

/**
 * Makes the picture of an item in the background, when the house is quiet. Call `noteItemMarkers` first, so that the backend need
 * not be asked. With `onlyWithRoom`, no picture is made while the stored ones fill their limit.
 */
export function warmFrame(itemId: string, file: string, { onlyWithRoom = false } = {}): void {
  if (!isSafeMediaId(itemId) || (onlyWithRoom && warmQueue.has(itemId))) return;
  warmQueue.set(itemId, { file, onlyWithRoom });
  if (config.makesFramesInBackground) warming.start();
}

export function isFresh(
  meta: FrameState | null,
  { size, mtimeMs }: SourceStats,
  markersKnown: boolean,
  now = Date.now(),
): meta is FrameState {
  if (meta === null || meta.sourceSize !== size || Math.abs(meta.sourceMtimeMs - mtimeMs) > 1) return false;
  if (meta.result === 'none') return now - Date.parse(meta.madeAt) < NONE_RETRY_MS;
  // A picture that was chosen before the breaks were known may show a commercial.
  if (markersKnown && !meta.markersKnown) return false;
  return meta.bug !== 'off' || meta.rule >= FRAME_RULE;
}

/** Makes the next picture that is missing or outdated. */
async function warmStep(): Promise<void> {
  for (const [itemId, { file, onlyWithRoom }] of warmQueue) {
    if (!warming.isStarted() || isHouseBusy() || inflight.size > 0) return;
    warmQueue.delete(itemId);
    if (isFileBeingRecorded(file) || (onlyWithRoom && !(await hasRoom()))) continue;
    try {
      const source = await stat(file);
      const { markersKnown } = await itemFacts(itemId, Infinity);
      if (isFresh(await readFrameState(itemId), source, markersKnown)) continue;
      await enqueue(itemId, () => make(itemId, file, source, Infinity));
    } catch (error) {
      // Otherwise, the next listing of the recordings brings the item back.
      if (!(error instanceof DriveSilentError))
        console.warn(`[episodeFrames] warm ${itemId} failed: ${errorText(error)}`);
    }
    return;
  }
  warming.stop();
}

/** Without room, the next sweep would delete some pictures, and the next listing would have them made again. */
async function hasRoom(): Promise<boolean> {
  return (storedBytes ?? (await sweepFrames()).bytes) < MAX_LISTED_BYTES;
}

/** Runs one job at a time. An item has at most one, whose result all requests get. */
function enqueue(itemId: string, job: () => Promise<FrameState | null>): Promise<FrameState | null> {
  const known = inflight.get(itemId);
  if (known !== undefined) return known;
  const result = enqueueJob(job).finally(() => inflight.delete(itemId));
  inflight.set(itemId, result);
  return result;
}

/**
 * Returns false when the backend does not answer within a moment: the stored picture is then good enough. A later answer is
 * remembered for the next request.
 */
async function markersKnownInTime(itemId: string): Promise<boolean> {
  const facts = itemFacts(itemId);
  return (await settledWithin(facts, FACTS_PATIENCE_MS)) && (await facts).markersKnown;
}

async function make(
  itemId: string,
  file: string,
  source: SourceStats,
  maxFactsAgeMs?: number,
): Promise<FrameState> {
  const made = await makeMaster(itemId, file, source, await itemFacts(itemId, maxFactsAgeMs));
  const picture = await deriveWidth(itemId, MASTER_W);
  if (picture !== null && storedBytes !== null) storedBytes += (await stat(picture)).size;
  return made;
}

/** A picture that somebody waits for may be made beside a recording, unless the computer is near its limit. */
function encoderTooBusy(): boolean {
  const [load = 0] = loadavg();
  return isHouseBusy() && load > LOAD_CEILING_PER_CORE * availableParallelism();
}
