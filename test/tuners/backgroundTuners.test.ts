/*
 * Registers three holders of background tuners, one that throws and one released early, and checks
 * that a yield reaches the two still held and leaves none behind.
 */
import { expect, test } from 'vitest';
import {
  backgroundTunerCount,
  holdBackgroundTuner,
  yieldBackgroundTuners,
} from '../../src/services/tuners/backgroundTuners.js';

test('makes every holder give its tuner up once, even if one of them throws', () => {
  const calls: string[] = [];
  const release = holdBackgroundTuner({
    label: 'sampler',
    yieldTuner() {
      throw new Error('socket');
    },
  });
  holdBackgroundTuner({ label: 'scan', yieldTuner: (reason) => calls.push(reason) });
  const gone = holdBackgroundTuner({ label: 'finished', yieldTuner: () => calls.push('never') });
  gone();
  expect(backgroundTunerCount()).toBe(2);
  expect(yieldBackgroundTuners('a viewer')).toBe(2);
  expect(calls).toEqual(['a viewer']);
  // Releasing after the yield must change nothing: the count stays 0.
  release();
  expect([yieldBackgroundTuners('again'), backgroundTunerCount()]).toEqual([0, 0]);
});
