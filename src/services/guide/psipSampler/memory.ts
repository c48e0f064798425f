/** Stores each channel's frequency, and when each frequency was last sampled, from one night to the next. */
import { join } from 'node:path';
import { shell } from '../../../shell/index.js';
import { asRecord } from '../../../util/records.js';
import { createStateFile } from '../../../util/stateFile.js';
import type { PsipCaptureOutcome } from './capture.js';

/** Times are in ms since 1970. */
export interface PsipState {
  /** When the last run began. */
  lastRunAt: number | null;
  /** When the last run ended that tried every channel. */
  lastCompleteAt: number | null;
  /** By channel number. `at` is the time of the last attempt; the frequency is null when that attempt did not find it. */
  channels: Map<string, { frequencyHz: number | null; at: number }>;
  frequencies: Map<number, { lastSampledAt: number; status: PsipCaptureOutcome['status'] }>;
}

export const psipState = createStateFile<PsipState>({
  path: () => join(shell().lifecycle.userDataDir, 'psip-state.json'),
  parse(content) {
    const { lastRunAt, lastCompleteAt, channels, frequencies } = asRecord(content);
    return {
      lastRunAt: timeOrNull(lastRunAt),
      lastCompleteAt: timeOrNull(lastCompleteAt),
      channels: new Map(
        Object.entries(asRecord(channels)).map(([channel, value]) => {
          const { frequencyHz, at } = asRecord(value);
          return [channel, { frequencyHz: timeOrNull(frequencyHz), at: timeOrNull(at) ?? 0 }];
        }),
      ),
      frequencies: new Map(
        Object.entries(asRecord(frequencies)).map(([frequencyHz, value]) => {
          const { lastSampledAt, status } = asRecord(value);
          const known = STATUSES.find((one) => one === status) ?? 'error';
          return [Number(frequencyHz), { lastSampledAt: timeOrNull(lastSampledAt) ?? 0, status: known }];
        }),
      ),
    };
  },
  toText: ({ channels, frequencies, ...times }) =>
    JSON.stringify({
      ...times,
      channels: Object.fromEntries(channels),
      frequencies: Object.fromEntries(frequencies),
    }),
  onWriteError: (error) => console.warn('[psipSampler] could not persist state', error),
});

const STATUSES = ['ok', 'no_signal', 'error'] as const;

function timeOrNull(value: unknown): number | null {
  return typeof value === 'number' ? value : null;
}
