/** Records when the computer slept and when the agent was not running, to explain missed recordings. */
import { join } from 'node:path';
import { shell } from '../../shell/index.js';
import { asRecord, isRecord } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { createStateFile } from '../../util/stateFile.js';

export type BlindKind = 'suspend' | 'gap';

export interface BlindInterval {
  fromMs: number;
  toMs: number;
  kind: BlindKind;
}

interface Journal {
  /** When the agent last wrote the journal; null before the first time. */
  lastAliveMs: number | null;
  intervals: BlindInterval[];
}

const HEARTBEAT_INTERVAL_MS = 30_000;
const GAP_THRESHOLD_MS = 3 * HEARTBEAT_INTERVAL_MS;
const RETENTION_MS = 14 * 24 * 60 * 60 * 1000;

const journal = createStateFile({
  path: () => join(shell().lifecycle.userDataDir, 'sleep-journal.json'),
  parse: parseJournal,
  onWriteError: (error) => console.error('[sleepJournal] could not persist', error),
});
let suspendedAt: number | null = null;
/** When the agent started or last woke, by `performance.now()`, which does not change when the clock is set. */
let awakeSince = performance.now();
/** When the agent last ran before that, to about half a minute; in epoch ms. */
let awaySinceMs = Date.now();
const heartbeat = createRepeatedTask(persist, {
  everyMs: HEARTBEAT_INTERVAL_MS,
  failure: '[sleepJournal] could not persist',
});

/** Adds the time since the last run to the journal. Call this before anything asks why a recording was missed. */
export function startSleepJournal(): void {
  const now = Date.now();
  const { lastAliveMs, intervals } = journal.load();
  awaySinceMs = lastAliveMs ?? now;
  if (lastAliveMs !== null && now - lastAliveMs > GAP_THRESHOLD_MS) {
    intervals.push({ fromMs: lastAliveMs, toMs: now, kind: 'gap' });
    console.log(
      `[sleepJournal] agent was not running for ${seconds(now - lastAliveMs)} s (until ${iso(now)}) — recorded as a gap`,
    );
  }
  persist();
  heartbeat.start();
}

export function stopSleepJournal(): void {
  heartbeat.stop();
}

/** Writes the journal immediately, because the process stops running when the computer sleeps. */
export function noteSuspend(): void {
  suspendedAt = Date.now();
  persist();
  console.log(`[sleepJournal] suspend at ${iso(suspendedAt)}`);
}

export function noteResume(): void {
  const now = Date.now();
  const { lastAliveMs, intervals } = journal.load();
  const fromMs = suspendedAt ?? lastAliveMs;
  suspendedAt = null;
  awakeSince = performance.now();
  awaySinceMs = fromMs ?? now;
  if (fromMs === null) {
    console.warn('[sleepJournal] resume with no recorded suspend — cannot attribute the interval');
  } else {
    intervals.push({ fromMs, toMs: now, kind: 'suspend' });
    console.log(
      `[sleepJournal] resumed after ${seconds(now - fromMs)} s asleep (${iso(fromMs)} → ${iso(now)})`,
    );
  }
  persist();
}

/** Returns why the agent could not record during a time window: the longest overlapping interval's kind, or null. */
export function blindDuring(startMs: number, endMs: number): BlindKind | null {
  let longest = 0;
  let kind: BlindKind | null = null;
  for (const interval of getBlindIntervals()) {
    const overlap = Math.min(endMs, interval.toMs) - Math.max(startMs, interval.fromMs);
    if (overlap <= 0 || overlap < longest) continue;
    // Prefer the sleep when both are equally long, because the user can prevent it.
    if (overlap === longest && interval.kind !== 'suspend') continue;
    longest = overlap;
    kind = interval.kind;
  }
  return kind;
}

export function missReasonCodeFor(
  startMs: number,
  endMs: number,
): 'MACHINE_ASLEEP' | 'AGENT_NOT_RUNNING' | null {
  const kind = blindDuring(startMs, endMs);
  if (kind === null) return null;
  return kind === 'suspend' ? 'MACHINE_ASLEEP' : 'AGENT_NOT_RUNNING';
}

/** Returns how long the agent has been running since its start or the last sleep. */
export function awakeMs(): number {
  return suspendedAt === null ? performance.now() - awakeSince : 0;
}

/** Returns since when the agent was off or asleep before it last started or woke, however short that was. */
export function lastAwaySinceMs(): number {
  return suspendedAt ?? awaySinceMs;
}

/** Returns how long the computer slept in that time. */
export function asleepMs(startMs: number, endMs: number): number {
  return getBlindIntervals()
    .filter(({ kind }) => kind === 'suspend')
    .reduce(
      (sum, { fromMs, toMs }) => sum + Math.max(0, Math.min(toMs, endMs) - Math.max(fromMs, startMs)),
      0,
    );
}

/** Includes a sleep whose end has not been reported yet: after waking, timers can run before `noteResume`. */
export function getBlindIntervals(): BlindInterval[] {
  const { intervals } = journal.load();
  if (suspendedAt === null) return [...intervals];
  return [...intervals, { fromMs: suspendedAt, toMs: Date.now(), kind: 'suspend' }];
}

function persist(): void {
  const now = Date.now();
  const { intervals } = journal.load();
  journal.save({
    lastAliveMs: now,
    intervals: intervals.filter((interval) => interval.toMs > now - RETENTION_MS),
  });
}

function parseJournal(content: unknown): Journal {
  const file = asRecord(content);
  return {
    lastAliveMs: typeof file.lastAliveMs === 'number' ? file.lastAliveMs : null,
    intervals: Array.isArray(file.intervals) ? file.intervals.filter(isInterval) : [],
  };
}

function isInterval(value: unknown): value is BlindInterval {
  return (
    isRecord(value) &&
    typeof value.fromMs === 'number' &&
    typeof value.toMs === 'number' &&
    (value.kind === 'suspend' || value.kind === 'gap')
  );
}

const seconds = (ms: number): number => Math.round(ms / 1000);
const iso = (ms: number): string => new Date(ms).toISOString();
