/** Tests when a repeated task runs. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createRepeatedTask } from '../../src/util/repeatedTask.js';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

// The middle row shows that later runs are counted from the start and not from the first run: 30,
// 100, 200 instead of 30, 130, 230.
test.each([
  ['at once, when the first delay is 0', 0, [0, 100, 200]],
  ['after its first delay and then at each interval from the start', 30, [30, 100, 200]],
  ['after one interval, when it has no first delay', undefined, [100, 200]],
])('a started task runs %s', async (_when, firstAfterMs, expected) => {
  const startedAt = Date.now();
  const runs: number[] = [];
  const task = createRepeatedTask(() => runs.push(Date.now() - startedAt), {
    everyMs: 100,
    firstAfterMs,
    failure: 'failed',
  });
  expect([task.start(), task.start()]).toEqual([true, false]);
  await vi.advanceTimersByTimeAsync(250);
  expect([task.stop(), task.stop(), task.isStarted()]).toEqual([true, false, false]);
  // Time goes on after the stop, so a timer left behind would add runs at 300, 400 and 500 ms.
  await vi.advanceTimersByTimeAsync(250);
  expect(runs).toEqual(expected);
});

test('skips runs while the last one is in progress, and continues after a failed one', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const failure = new Error('no answer');
  // A run takes 150 ms, longer than the interval, so the one begun at 0 is still busy at 100 and
  // the one begun at 200 is still busy at 300.
  const work = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, 150));
    throw failure;
  });
  const onSkip = vi.fn();
  const task = createRepeatedTask(work, { everyMs: 100, firstAfterMs: 0, failure: '[test] failed', onSkip });
  task.start();
  await vi.advanceTimersByTimeAsync(310); // runs at 0 and 200 ms, skipped at 100 and 300 ms
  task.stop();
  expect([work.mock.calls.length, onSkip.mock.calls.length]).toEqual([2, 2]);
  // The second run would fail at 350 ms, but the clock stops at 310, so one warning is expected.
  expect(warn.mock.calls).toEqual([['[test] failed', failure]]);
});
