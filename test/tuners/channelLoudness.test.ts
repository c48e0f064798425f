/*
 * Checks how loudness measurements become a volume filter and are stored. Each start() imports a
 * fresh copy of the module, which simulates a restart with just the JSON file carried over.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

const start = () => {
  vi.resetModules();
  return import('../../src/services/tuners/channelLoudness.js');
};

const stored = () => JSON.parse(readFileSync(join(homedir(), 'Trevik/.cache/channel-loudness.json'), 'utf8'));

test('levels a channel by the median of its last nine measurements, also after a restart', async () => {
  const first = await start();
  expect(first.liveAudioFilter('7.1')).toBe(first.UNLEARNED_LIVE_FILTER);
  for (const lufs of [Number.NaN, Number.POSITIVE_INFINITY, -45.1, 0.1])
    first.recordChannelLoudness('7.1', lufs);
  expect(first.learnedLufs('7.1')).toBeNull();
  // Values are rounded to tenths, so the median is -24.1 and the gain -16 + 24.1 = 8.1 dB.
  for (const lufs of [-45, -24.14, -24.06]) first.recordChannelLoudness('7.1', lufs);
  expect(first.liveAudioFilter('7.1')).toBe(
    'volume=8.1dB,alimiter=limit=0.84:attack=2:release=50:level=disabled',
  );
  await vi.waitFor(() => expect(stored()).toEqual({ '7.1': [-45, -24.1, -24.1] }));
  const next = await start();
  for (let count = 0; count < 9; count++) next.recordChannelLoudness('7.1', count % 2 === 0 ? -20 : -22);
  expect(next.learnedLufs('7.1')).toBe(-20);
  next.recordChannelLoudness('5.1', -20);
  next.recordChannelLoudness('5.1', -22);
  // An even number of measurements gives the mean of the middle two.
  expect(next.learnedLufs('5.1')).toBe(-21);
  await vi.waitFor(() =>
    expect(stored()).toEqual({ '7.1': [-20, -22, -20, -22, -20, -22, -20, -22, -20], '5.1': [-20, -22] }),
  );
  // The gain is -16 minus the loudness, held between -6 and 15: -40 would need 24 and gets 15.
  expect([-40, -5, -16].map(next.gainFor)).toEqual([15, -6, 0]);
});
