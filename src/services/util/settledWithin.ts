import { within } from './within.js';

/** Waits until the work has settled or the time is over, whichever comes first. The work itself goes on; never rejects. */
export async function settledWithin(work: Promise<unknown>, limitMs: number): Promise<void> {
  await within(limitMs, work, 'late').catch(() => {});
}
