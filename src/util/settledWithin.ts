import { within } from './within.js';

/** Returns true when the work has settled, or false after `limitMs`. The work itself continues. Never rejects. */
export function settledWithin(work: Promise<unknown>, limitMs: number): Promise<boolean> {
  const settled = work.then(
    () => true,
    () => true,
  );
  return within(limitMs, settled, 'late').catch(() => false);
}
