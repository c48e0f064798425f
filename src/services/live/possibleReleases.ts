/**
 * Tracks what may become free in a moment: a channel that others may still watch after a viewer has left, or the tuner
 * that a new encoder takes over from the old one. A start that finds no free tuner waits for that before it is refused.
 */

import type { TunerNeed } from '../tuners/tunerChoice.js';
import { makeIdleTunerGiveWay } from '../tuners/tunerChoice.js';
import type { TunerClaimant } from '../tuners/tunerUse.js';

const CHECK_INTERVAL_MS = 100;

const pending = new Set<Promise<void>>();

/** Calls `settle` until it returns true. Something may become free until then. */
export function trackPossibleRelease(settle: () => boolean): void {
  if (settle()) return;
  const release = new Promise<void>((resolve) => {
    const timer = setInterval(() => {
      if (!settle()) return;
      clearInterval(timer);
      pending.delete(release);
      resolve();
    }, CHECK_INTERVAL_MS).unref();
  });
  pending.add(release);
}

/** Resolves when the next release has happened or will not happen. Returns null when none is possible. */
export function nextPossibleRelease(): Promise<void> | null {
  return pending.size > 0 ? Promise.race(pending) : null;
}

/**
 * Like `makeIdleTunerGiveWay`, but while something may become free, waits for that before it gives up. Returns false when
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
