/**
 * Keeps open questions about tuners, such as whether a channel is still watched after a viewer has left. A start for which
 * no tuner is free waits for the answers before it is refused.
 */

import type { TunerNeed } from '../tuners/tunerChoice.js';
import { makeIdleTunerGiveWay } from '../tuners/tunerChoice.js';
import type { TunerClaimant } from '../tuners/tunerUse.js';

const CHECK_INTERVAL_MS = 100;

const doubts = new Set<Promise<void>>();

/** Calls `settle` until it returns true. */
export function trackPossibleRelease(settle: () => boolean): void {
  if (settle()) return;
  const doubt = new Promise<void>((resolve) => {
    const timer = setInterval(() => {
      if (!settle()) return;
      clearInterval(timer);
      doubts.delete(doubt);
      resolve();
    }, CHECK_INTERVAL_MS).unref();
  });
  doubts.add(doubt);
}

/** Resolves when the next question is answered. Returns null when there is none. */
export function nextPossibleRelease(): Promise<void> | null {
  return doubts.size > 0 ? Promise.race(doubts) : null;
}

/**
 * Like `makeIdleTunerGiveWay`, but while a question is open, waits for its answer before it gives up. Returns false when
 * `isWanted` does.
 */
export async function awaitIdleTuner(
  need: TunerNeed,
  claimant: TunerClaimant,
  isWanted: () => boolean,
): Promise<boolean> {
  while (isWanted()) {
    if (makeIdleTunerGiveWay(need, claimant)) return true;
    const release = nextPossibleRelease();
    if (release === null) return false;
    await release;
  }
  return false;
}
