/*
 * Tests with a simulated clock when a drive counts as silent, while calls to it are waiting.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { askDrive, driveAnswers } from '../../src/services/core/volumes.js';

test('a slow drive counts as answering however many calls wait, and as silent 20 s after its last answer', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const read = (ms: number) => () => new Promise<void>((resolve) => setTimeout(resolve, ms));
  // One after the other, these calls take 50 s, far more than 20 s, but an answer arrives every
  // 0.5 s.
  for (let call = 0; call < 100; call += 1) void askDrive('//nas', read(500));
  const answers = driveAnswers('/films', '//nas', read(500));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await answers).toBe(true);

  void askDrive('//nas', read(100));
  const last = askDrive('//nas', read(60_000)).catch((error: Error) => error.message);
  const silent = driveAnswers('/films', '//nas', read(0));
  // The last answer came after 0.1 s, so the limit is passed at 20.1 s.
  await vi.advanceTimersByTimeAsync(20_200);
  expect(await Promise.race([last, 'waits'])).toBe('//nas does not answer');
  expect(await Promise.race([silent, 'waits'])).toBe(false);
  expect(await Promise.race([driveAnswers('/films', '//nas'), vi.advanceTimersByTimeAsync(1)])).toBe(false);
});
