/** Prepares a channel of the simulated TV provider, which takes a while unless it has just played. */
import { setTimeout as delay } from 'node:timers/promises';
import { allFound } from '../../../../../../src/services/recording/programmes.js';
import type { Schedule } from '../../../../../../src/services/recording/schedule.js';

const STAYS_READY_MS = 300_000;
const begunMs = Date.now();
let preparedMs = Number.NEGATIVE_INFINITY;
let preparing: Promise<void> | null = null;

export async function warmTveForSchedule({ sourceType }: Schedule): Promise<null> {
  const takesMs = Number(process.env.TVE_PREPARES_MS ?? 0);
  if (sourceType !== 'tve' || takesMs === 0) return null;
  const played = allFound()
    .filter(
      ({ programme, attempt }) =>
        programme.schedule.sourceType === 'tve' && attempt.file !== null && attempt.begunAtMs > begunMs,
    )
    .map(({ attempt }) => attempt.endedAtMs ?? Date.now());
  if (Date.now() - Math.max(preparedMs, ...played) < STAYS_READY_MS) return null;
  preparing ??= delay(takesMs).then(() => {
    preparedMs = Date.now();
    preparing = null;
  });
  await preparing;
  return null;
}
