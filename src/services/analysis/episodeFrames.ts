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
import { deriveWidth, FRAME_RULE, makeMaster, readFrameState, trimFrames } from './episodeFrames/store.js';
import { isBeingRecorded, isHouseBusy } from './houseBusy.js';
import { itemFacts } from './itemFacts.js';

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

const enqueueJob = createTaskQueue();
/** The jobs that wait or run, by item id. Their result is null when the computer was too busy. */
const inflight = new Map<string, Promise<FrameState | null>>();
/** The files whose pictures will be made in the background, by item id. */
const warmQueue = new Map<string, string>();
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

export function sweepFrames(): Promise<{ removed: number; bytes: number }> {
  return trimFrames((itemId) => inflight.has(itemId));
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
  if (isBeingRecorded(file)) return { kind: 'recording' };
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

/** Makes the picture of an item in the background, when the house is quiet. */
export function warmFrame(itemId: string, file: string): void {
  if (!isSafeMediaId(itemId) || warmQueue.has(itemId)) return;
  warmQueue.set(itemId, file);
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

async function warmStep(): Promise<void> {
  if (isHouseBusy() || inflight.size > 0) return;
  const [next] = warmQueue;
  if (next === undefined) {
    warming.stop();
    return;
  }
  const [itemId, file] = next;
  warmQueue.delete(itemId);
  if (isBeingRecorded(file)) return;
  try {
    const source = await stat(file);
    const { markersKnown } = await itemFacts(itemId);
    if (!isFresh(await readFrameState(itemId), source, markersKnown))
      await enqueue(itemId, () => make(itemId, file, source));
  } catch (error) {
    if (error instanceof DriveSilentError) return; // the next listing of the recordings brings the item back
    console.warn(`[episodeFrames] warm ${itemId} failed: ${errorText(error)}`);
  }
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

async function make(itemId: string, file: string, source: SourceStats): Promise<FrameState> {
  return makeMaster(itemId, file, source, await itemFacts(itemId));
}

/** A picture that somebody waits for may be made beside a recording, unless the computer is near its limit. */
function encoderTooBusy(): boolean {
  const [load = 0] = loadavg();
  return isHouseBusy() && load > LOAD_CEILING_PER_CORE * availableParallelism();
}
