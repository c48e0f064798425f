/** Runs the scheduler of a simulated household for the tests of a file, on a clock that they move. */
import { afterEach, beforeEach, expect, vi } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { AHEAD_MS, watchable } from './files.js';

export const MIN = 60_000;

export let home: Household;
export let recorder: typeof import('../../src/services/recording/recorder.js');
export let scheduler: typeof import('../../src/services/recording/scheduler.js');
export let records: typeof import('../../src/services/recording/programmes.js');
beforeEach(async () => {
  // For the agent, hours pass in a moment of real time. So it must not wait because it has only just started.
  vi.doMock('../../src/services/core/sleepJournal.js', async (load) => ({
    ...(await load<object>()),
    awakeMs: () => Number.POSITIVE_INFINITY,
  }));
  home = await startHousehold({ tuners: 3, ownTuners: 2 });
  home.box.faults.startDelayMs = AHEAD_MS;
  await loadModules();
  fakeClock();
});
afterEach(async () => {
  vi.useRealTimers();
  await home.close();
});

export function fakeClock(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
}

/** Lets time pass until then. In contrast, `vi.setSystemTime` sets the clock of the computer, or lets it sleep. */
export function passUntil(ms: number): void {
  letRecordingsRun(ms - Date.now());
  vi.setSystemTime(ms);
}

function letRecordingsRun(ms: number): void {
  for (const recording of recorder.getActiveRecordings()) recording.startedAtMonotonicMs -= ms;
}

/** Waits until the recorder knows that a running capture receives something. Call this before letting much time pass. */
export async function receiving(title?: string) {
  const recording = await watchable(title);
  await vi.waitFor(() => expect(recording.isFileMade).toBe(true));
  return recording;
}

/** Call this after a restart of the household. */
export async function loadModules(): Promise<void> {
  recorder = await import('../../src/services/recording/recorder.js');
  scheduler = await import('../../src/services/recording/scheduler.js');
  records = await import('../../src/services/recording/programmes.js');
}

/** Advances the clock by a minute and waits for the poll. */
export async function nextPoll(): Promise<void> {
  const polls = home.backend.received('GET /api/recordings/pending').length;
  letRecordingsRun(MIN);
  vi.advanceTimersByTime(MIN);
  await vi.waitFor(() => {
    expect(home.backend.received('GET /api/recordings/pending').length).toBeGreaterThan(polls);
    expect(scheduler.getLastPollAt()).toBeGreaterThan(Date.now() - MIN / 2);
  });
}

/** Returns the states of the recordings at the backend, oldest first. */
export const rows = () => [...home.backend.recordings.rows.values()].map(({ status }) => status);

/** Waits until a programme could not be recorded. Returns the id of its schedule. */
export async function hasProblem(): Promise<string> {
  const { schedule } = await until(() => records.allProgrammes().find(({ problem }) => problem !== null));
  return schedule.id;
}

/** Starts the scheduler and waits for its first poll. */
export async function start(): Promise<void> {
  scheduler.startScheduler();
  await vi.waitFor(() => expect(scheduler.getLastPollAt()).not.toBeNull());
}
