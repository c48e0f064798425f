/** Answers common questions about tuners for live streams. The facts come from `tunerUse`. */
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { TunerClaimant } from '../../tuners/tunerUse.js';
import { freeTuner, getMaxConcurrentStreams, tunersInUse, tunerUses } from '../../tuners/tunerUse.js';

/**
 * A stream that only serves break detection may start when this many tuners are free, so that one is left for
 * a viewer.
 */
const FREE_FOR_BREAK_WATCH = 2;

/** Returns the number of tuners without those of live streams. Recordings are not subtracted. */
export function getAvailableTunerCount(): number {
  return getMaxConcurrentStreams() - tunerUses('live').length;
}

/**
 * Returns how many tuners receive ATSC 3.0. A stream and a recording of one channel use two tuners, so both
 * count.
 */
export function getAtsc3InUseCount(claimant?: TunerClaimant): number {
  return tunersInUse(claimant, ({ user }) => isAtsc3Channel(user.channel));
}

export function canStartBreakWatchStream(): boolean {
  return getMaxConcurrentStreams() - tunersInUse() >= FREE_FOR_BREAK_WATCH;
}

/** Stops up to `needed` streams that nobody watches, and returns how many it stopped. */
export function reclaimWarmTuners(needed: number): number {
  let freed = 0;
  while (freed < needed && freeTuner() !== null) freed += 1;
  return freed;
}
