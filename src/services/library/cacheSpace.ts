/**
 * Deletes cached media when a recording needs the disk space: while a recording runs or is about to start, on a nearly
 * full drive that also holds the caches. At other times, a nearly full drive costs only idle entries.
 */
import { config } from '../../config.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { readRecordingsSpace, setSpaceMaker } from '../core/diskCheck.js';
import { areOnSameDrive, readVolumeSpace } from '../core/driveState.js';
import { getMediaCacheDir } from '../core/paths.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import { BYTES_PER_GB } from '../core/units.js';
import { getActiveRecordings } from '../recording/recorder.js';
import { getUpcomingSchedules } from '../recording/scheduler.js';

/** In the order in which their entries are deleted. */
const STATES = ['idle', 'running', 'inUse'] as const;

/** Something that a cache can delete. */
export interface CacheEntry {
  /** For the log. */
  name: string;
  state: (typeof STATES)[number];
  bytes: number;
  lastUsedMs: number;
  /** Stops the conversion that writes it, if there is one, and deletes it. */
  discard(): Promise<void>;
}

type Cache = () => Promise<CacheEntry[]>;

/** Short, because a conversion that only copies writes gigabytes in a few seconds. */
const LOOK_INTERVAL_MS = 1000;
/** Idle entries are deleted when the caches' drive has less free space. */
const LOW_GB = 1;
/** With less free space, nothing more may be written to the caches. Other programs need the rest. */
const FULL_GB = 0.1;

const caches: Cache[] = [];
const watch = createRepeatedTask(look, { everyMs: LOOK_INTERVAL_MS, failure: '[cacheSpace] look failed' });
let isSpaceNeeded = false;
let spaceBeingMade: Promise<void> | null = null;
let isTidying = false;

/** `list` returns everything that the cache holds. */
export function registerCache(list: Cache): void {
  caches.push(list);
}

/** While this returns true, no conversion may start. */
export function isSpaceNeededToRecord(): boolean {
  return isSpaceNeeded;
}

export async function isCacheDriveFull(): Promise<boolean> {
  return (await freeCacheGb()) < FULL_GB;
}

/** Deletes idle entries until a new one of this size fits on the caches' drive. Resolves to false when it never will. */
export async function makeRoomFor(bytes: number): Promise<boolean> {
  const isShort = async () => (await freeCacheBytes()) < bytes;
  await discardWhile(isShort, ['idle'], 'a film needs the space');
  return !(await isShort());
}

/**
 * Returns how many bytes fit on the caches' drive; Infinity when that is unknown. While a recording needs the drive, a larger film
 * would be deleted as soon as it was converted, and then converted again.
 */
export async function freeCacheBytes(): Promise<number> {
  const isShared = isRecordingNear() && (await areBesideRecordings());
  const reservedGb = isShared ? config.minDiskPreflightGb : FULL_GB;
  return Math.max(0, (await freeCacheGb()) - reservedGb) * BYTES_PER_GB;
}

/** Returns how much space on the drive of the recordings the caches use, in GB. They give it back when a recording needs it. */
export async function cachesBesideRecordingsGb(): Promise<number> {
  if (!(await areBesideRecordings())) return 0;
  return (await listAll()).reduce((sum, { bytes }) => sum + bytes, 0) / BYTES_PER_GB;
}

export function startSpaceWatch(): void {
  watch.start();
  setSpaceMaker(makeSpace);
}

export function stopSpaceWatch(): void {
  watch.stop();
  isSpaceNeeded = false;
}

/** Does not wait for the deletions, because a recording may need the space while idle entries are being deleted. */
async function look(): Promise<void> {
  isSpaceNeeded = isRecordingNear() && (await isSpaceShort());
  void (isSpaceNeeded ? makeSpace() : tidyUp());
}

/** Deletes idle entries when the caches' drive is nearly full. Never rejects. */
async function tidyUp(): Promise<void> {
  if (isTidying) return;
  isTidying = true;
  try {
    await discardWhile(async () => (await freeCacheGb()) < LOW_GB, ['idle'], 'the drive is nearly full');
  } catch (error) {
    console.warn('[cacheSpace] idle entries could not be deleted', error);
  }
  isTidying = false;
}

async function freeCacheGb(): Promise<number> {
  const { volumePresent, unverified, availGb } = await readVolumeSpace(getMediaCacheDir());
  return volumePresent && !unverified ? availGb : Infinity;
}

function isRecordingNear(): boolean {
  const [next] = getUpcomingSchedules(1);
  const isDue = next !== undefined && next.effStartMs - Date.now() <= config.preFlightWindowMs;
  return isDue || getActiveRecordings().length > 0;
}

/** Returns true when recordings lack space on a drive that holds the caches as well. */
async function isSpaceShort(): Promise<boolean> {
  const { volumePresent, unverified, availGb } = await readRecordingsSpace();
  if (!volumePresent || unverified || availGb >= config.minDiskPreflightGb) return false;
  return areBesideRecordings();
}

/** Returns true when the caches are on the drive of the recordings. */
async function areBesideRecordings(): Promise<boolean> {
  return areOnSameDrive(await getRecordingsDir(), getMediaCacheDir());
}

/** Deletes entries until a recording has enough space. Never rejects; simultaneous calls share one run. */
function makeSpace(): Promise<void> {
  spaceBeingMade ??= discardWhile(isSpaceShort, STATES, 'a recording needs the space')
    .catch((error: unknown) => console.warn('[cacheSpace] space could not be made', error))
    .finally(() => {
      spaceBeingMade = null;
    });
  return spaceBeingMade;
}

/** Deletes the entries in these states, the least recently used first, until there is enough space. */
async function discardWhile(
  isShort: () => Promise<boolean>,
  states: readonly CacheEntry['state'][],
  reason: string,
): Promise<void> {
  for (const state of states) {
    if (!(await isShort())) return;
    const oldestFirst = (await listAll())
      .filter((entry) => entry.state === state)
      .sort((a, b) => a.lastUsedMs - b.lastUsedMs);
    for (const entry of oldestFirst) {
      if (entry.state !== state) continue; // a viewer has just opened it
      await entry.discard();
      console.log(`[cacheSpace] deleted ${entry.name}: ${reason}`);
      if (!(await isShort())) return;
    }
  }
}

async function listAll(): Promise<CacheEntry[]> {
  return (await Promise.all(caches.map((list) => list()))).flat();
}
