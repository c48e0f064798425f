/**
 * Keeps the media caches from costing a recording: while one runs or is about to, and their common drive is nearly
 * full, they give their space back, first what is needed least. At other times a full drive keeps nobody from watching.
 */
import { config } from '../../config.js';
import { setSpaceMaker } from '../core/diskCheck.js';
import { getMediaCacheDir, getRecordingsDir } from '../core/paths.js';
import { areOnSameDrive, readVolumeSpace } from '../core/volumes.js';
import { getActiveRecordings } from '../recording/recorder.js';
import { getUpcomingSchedules } from '../recording/scheduler.js';

/** In the order in which they are given up. */
const STATES = ['idle', 'inWork', 'inUse'] as const;

/** Something that a cache can give up. */
export interface CacheEntry {
  /** For the log. */
  name: string;
  state: (typeof STATES)[number];
  lastUsedMs: number;
  /** Ends what is writing it, if anything is, and deletes it. */
  discard(): Promise<void>;
}

type Cache = () => Promise<CacheEntry[]>;

/** Short, because a conversion that only copies writes as fast as the drive can: gigabytes in a few seconds. */
const LOOK_INTERVAL_MS = 1000;

const caches: Cache[] = [];
let timer: NodeJS.Timeout | null = null;
let isGivingWay = false;
let spaceBeingMade: Promise<void> | null = null;

/** `list` returns all that the cache holds. */
export function registerCache(list: Cache): void {
  caches.push(list);
}

/** While this is true, no conversion may begin. */
export function areCachesGivingWay(): boolean {
  return isGivingWay;
}

export function startSpaceWatch(): void {
  if (timer !== null) return;
  timer = setInterval(() => void look(), LOOK_INTERVAL_MS).unref();
  setSpaceMaker(makeSpace);
}

export function stopSpaceWatch(): void {
  if (timer !== null) clearInterval(timer);
  timer = null;
  isGivingWay = false;
}

async function look(): Promise<void> {
  isGivingWay = isRecordingNear() && (await isSpaceShort());
  if (isGivingWay) await makeSpace();
}

function isRecordingNear(): boolean {
  const [next] = getUpcomingSchedules(1);
  const isDue = next !== undefined && next.effStartMs - Date.now() <= config.preFlightWindowMs;
  return isDue || getActiveRecordings().length > 0;
}

/** True when recordings lack space on a drive that holds the caches as well. */
async function isSpaceShort(): Promise<boolean> {
  const recordingsDir = getRecordingsDir();
  const { volumePresent, unverified, availGb } = await readVolumeSpace(recordingsDir);
  if (!volumePresent || unverified || availGb >= config.minDiskPreflightGb) return false;
  return areOnSameDrive(recordingsDir, getMediaCacheDir());
}

/** Never rejects. Callers at the same time share one pass. */
function makeSpace(): Promise<void> {
  spaceBeingMade ??= discardUntilEnough()
    .catch((error: unknown) => console.warn('[cacheSpace] space could not be made', error))
    .finally(() => {
      spaceBeingMade = null;
    });
  return spaceBeingMade;
}

async function discardUntilEnough(): Promise<void> {
  for (const state of STATES) {
    const entries = (await Promise.all(caches.map((list) => list()))).flat();
    const oldestFirst = entries
      .filter((entry) => entry.state === state)
      .sort((a, b) => a.lastUsedMs - b.lastUsedMs);
    for (const { name, discard } of oldestFirst) {
      if (!(await isSpaceShort())) return;
      await discard();
      console.log(`[cacheSpace] gave up ${name}: a recording needs the space`);
    }
  }
}
