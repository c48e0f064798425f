/** What the live room and its neighbours ask of the account of tuners. */
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { TunerClaimant } from '../../tuners/tunerUse.js';
import { freeTuner, getMaxConcurrentStreams, tunersInUse, tunerUses } from '../../tuners/tunerUse.js';

/** A watch that nobody looks at may start only where this many tuners are free: one stays for a viewer. */
const FREE_FOR_BREAK_WATCH = 2;

/** The cap less the tuners of live streams alone; recordings can make the real number smaller. */
export function getAvailableTunerCount(): number {
  return getMaxConcurrentStreams() - tunerUses('live').length;
}

/** A stream and a recording of one channel hold two tuners, and both count. */
export function getAtsc3InUseCount(claimant?: TunerClaimant): number {
  return tunersInUse(claimant, ({ user }) => isAtsc3Channel(user.channel));
}

export function canStartBreakWatchStream(): boolean {
  return getMaxConcurrentStreams() - tunersInUse() >= FREE_FOR_BREAK_WATCH;
}

/** Ends up to so many streams that nobody watches, and returns how many it were. */
export function reclaimWarmTuners(needed: number): number {
  let freed = 0;
  while (freed < needed && freeTuner() !== null) freed += 1;
  return freed;
}
