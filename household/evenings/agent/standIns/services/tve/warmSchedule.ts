/** Prepares a channel of the simulated TV provider, which takes a while unless it was used a short time ago. */
import { setTimeout as delay } from 'node:timers/promises';
import type { Schedule } from '../../../../../../src/services/recording/schedule.js';

const PREPARES_MS = 45_000;
const STAYS_READY_MS = 600_000;
let readyUntilMs = 0;
let preparing: Promise<void> | null = null;

export async function warmTveForSchedule({ sourceType }: Schedule): Promise<null> {
  if (sourceType !== 'tve') return null;
  if (Date.now() > readyUntilMs) {
    preparing ??= delay(PREPARES_MS);
    await preparing;
    preparing = null;
  }
  readyUntilMs = Date.now() + STAYS_READY_MS;
  return null;
}
