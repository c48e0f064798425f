/*
 * Tests the journal of the times in which the agent was not running or the machine slept, and the
 * reason for a missed recording that is derived from it. `start` plays a restart: it stores what
 * an earlier run left, loads the module anew and starts it. Each test has to call it, because
 * `afterEach` stops the journal it sets.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

const NOW = Date.parse('2026-03-01T12:00:00Z');
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
let journal: typeof import('../../src/services/core/sleepJournal.js');
let desktop: FakeShell;

beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  desktop = createFakeShell();
});
afterEach(() => journal.stopSleepJournal());

/** Starts the journal, after an earlier run has stored this content. */
async function start(content?: unknown) {
  if (content !== undefined)
    writeFileSync(join(desktop.lifecycle.userDataDir, 'sleep-journal.json'), JSON.stringify(content));
  // A new module instance has no memory of the previous run, so all it knows comes from the file
  // written above.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  journal = await import('../../src/services/core/sleepJournal.js');
  journal.startSleepJournal();
}

test('records a gap when the agent was off for more than 90 s', async () => {
  // 60 s without a sign of life are within the limit, 100 s are beyond it.
  for (const [lastAliveMs, count] of [
    [NOW - MINUTE, 0],
    [NOW - 100_000, 1],
  ] as const) {
    await start({ lastAliveMs, intervals: [] });
    expect(journal.getBlindIntervals()).toHaveLength(count);
  }
  await start({ lastAliveMs: NOW, intervals: 'damaged' });
  expect(journal.getBlindIntervals()).toEqual([]);
});

test('records a sleep, also when its beginning was not seen', async () => {
  await start();
  journal.noteSuspend();
  // Moves the clock without running timers, as a sleep does.
  vi.setSystemTime(NOW + 10 * MINUTE);
  expect(journal.missReasonCodeFor(NOW, NOW + MINUTE)).toBe('MACHINE_ASLEEP'); // timers can run before the next call
  journal.noteResume();
  expect(journal.getBlindIntervals()).toEqual([{ fromMs: NOW, toMs: NOW + 10 * MINUTE, kind: 'suspend' }]);
  vi.setSystemTime(NOW + 20 * MINUTE);
  journal.noteResume(); // no suspend was seen, so the sleep began when the agent was last known to run
  expect(journal.getBlindIntervals()[1]).toMatchObject({ fromMs: NOW + 10 * MINUTE });
});

test('names the cause with the longest overlap, prefers sleep on a tie, and forgets intervals after two weeks', async () => {
  const at = (from: number, to: number, kind: string) => ({
    fromMs: NOW + from * MINUTE,
    toMs: NOW + to * MINUTE,
    kind,
  });
  await start({
    lastAliveMs: NOW,
    intervals: [
      { fromMs: NOW - 16 * DAY, toMs: NOW - 15 * DAY, kind: 'gap' },
      { fromMs: NOW - 15 * DAY, toMs: NOW - 13 * DAY, kind: 'gap' },
      at(-100, -90, 'suspend'),
      at(-90, -70, 'gap'),
    ],
  });
  const reason = (from: number, to: number) =>
    journal.missReasonCodeFor(NOW + from * MINUTE, NOW + to * MINUTE);
  expect(journal.getBlindIntervals()).toHaveLength(3);
  // This span holds 10 minutes of sleep and 20 of the gap, so the gap wins. The next holds 10 of
  // each, a tie. The last only touches the end of the gap, which is no overlap.
  expect(reason(-100, -70)).toBe('AGENT_NOT_RUNNING');
  expect(reason(-100, -80)).toBe('MACHINE_ASLEEP');
  expect(reason(-70, -60)).toBeNull();
});
