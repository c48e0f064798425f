/**
 * Deletes cached media when a recording needs the disk space: while a recording runs or is about to start, on a nearly
 * full drive that also holds the caches. At other times a full drive does not limit the caches.
 */
import { config } from '../../config.js';
import { setSpaceMaker } from '../core/diskCheck.js';
import { getMediaCacheDir, getRecordingsDir } from '../core/paths.js';
import { areOnSameDrive, readVolumeSpace } from '../core/volumes.js';
import { getActiveRecordings } from '../recording/recorder.js';
import { getUpcomingSchedules } from '../recording/scheduler.js';

/** In the order in which their entries are deleted. */
const STATES = ['idle', 'running', 'inUse'] as const;

/** Something that a cache can delete. */
export interface CacheEntry {
  /** For the log. */
  name: string;
  state: (typeof STATES)[number];
  lastUsedMs: number;
  /** Stops the conversion that writes it, if there is one, and deletes it. */
  discard(): Promise<void>;
}

type Cache = () => Promise<CacheEntry[]>;

/** Short, because a conversion that only copies writes gigabytes in a few seconds. */
const LOOK_INTERVAL_MS = 1000;

const caches: Cache[] = [];
let timer: NodeJS.Timeout | null = null;
let isSpaceNeeded = false;
let spaceBeingMade: Promise<void> | null = null;

/** `list` returns everything that the cache holds. */
export function registerCache(list: Cache): void {
  caches.push(list);
}

/** While this returns true, no conversion may start. */
export function isSpaceNeededToRecord(): boolean {
  return isSpaceNeeded;
}

export function startSpaceWatch(): void {
  if (timer !== null) return;
  timer = setInterval(() => void look(), LOOK_INTERVAL_MS).unref();
  setSpaceMaker(makeSpace);
}

export function stopSpaceWatch(): void {
  if (timer !== null) clearInterval(timer);
  timer = null;
  isSpaceNeeded = false;
}

async function look(): Promise<void> {
  isSpaceNeeded = isRecordingNear() && (await isSpaceShort());
  if (isSpaceNeeded) await makeSpace();
}

function isRecordingNear(): boolean {
  const [next] = getUpcomingSchedules(1);
  const isDue = next !== undefined && next.effStartMs - Date.now() <= config.preFlightWindowMs;
  return isDue || getActiveRecordings().length > 0;
}

/** Returns true when recordings lack space on a drive that holds the caches as well. */
async function isSpaceShort(): Promise<boolean> {
  const recordingsDir = getRecordingsDir();
  const { volumePresent, unverified, availGb } = await readVolumeSpace(recordingsDir);
  if (!volumePresent || unverified || availGb >= config.minDiskPreflightGb) return false;
  return areOnSameDrive(recordingsDir, getMediaCacheDir());
}

/** Deletes entries until a recording has enough space. Never rejects; simultaneous calls share one run. */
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
    if (!(await isSpaceShort())) return;
    const entries = (await Promise.all(caches.map((list) => list()))).flat();
    const oldestFirst = entries
      .filter((entry) => entry.state === state)
      .sort((a, b) => a.lastUsedMs - b.lastUsedMs);
    for (const { name, discard } of oldestFirst) {
      await discard();
      console.log(`[cacheSpace] deleted ${name}: a recording needs the space`);
      if (!(await isSpaceShort())) return;
    }
  }
}
