import { within } from './within.js';

/** Waits until the work has settled, but not longer than `limitMs`. The work itself continues. Never rejects. */
export async function settledWithin(work: Promise<unknown>, limitMs: number): Promise<void> {
  await within(limitMs, work, 'late').catch(() => {});
}
