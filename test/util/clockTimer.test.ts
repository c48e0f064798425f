/*
 * Moves the fake system clock while two timers wait for the same time, one without and one with an
 * action for a clock that is set back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setClockTimer } from '../../src/util/clockTimer.js';

const HOUR_MS = 3_600_000;
const START = 1_800_000_000_000;

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: START }));
afterEach(() => void vi.useRealTimers());

test.each<[string, number, string[]]>([
  ['sleeps past the time', 2 * HOUR_MS, ['due', 'due']],
  ['corrects its clock by seconds', -30_000, []],
  ['sets its clock back by hours', -2 * HOUR_MS, ['set back']],
])('when the computer %s, calls the right action of a timer within 5 s', (_, stepMs, expected) => {
  const calls: string[] = [];
  setClockTimer(START + HOUR_MS, () => calls.push('due'));
  setClockTimer(
    START + HOUR_MS,
    () => calls.push('due'),
    () => calls.push('set back'),
  );
  vi.advanceTimersByTime(60_000);
  vi.setSystemTime(Date.now() + stepMs);
  vi.advanceTimersByTime(5000);
  expect(calls).toEqual(expected);
  vi.advanceTimersByTime(4 * HOUR_MS);
  // Each timer has called one action by now. After the step of -2 hours, the timer without a
  // set-back action waits until its time comes round and calls due.
  expect(calls.sort()).toEqual(stepMs === -2 * HOUR_MS ? ['due', 'set back'] : ['due', 'due']);
});
