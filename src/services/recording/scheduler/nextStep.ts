/** Decides what a poll does with one schedule. */
import type { ScheduleWindow } from '../schedule.js';

export interface ScheduleFacts {
  /** Its capture ran and ended in this run of the agent. */
  isCompleted: boolean;
  /** It is being recorded or begun. */
  isInHand: boolean;
  /** It was recorded here, if only in part, and the backend has yet to hear how that ended. */
  hasUnreportedEnd: boolean;
  /** Another agent of the household records it. */
  isLeftToAnother: boolean;
  /** A timer will begin it. */
  isArmed: boolean;
}

export type ScheduleStep = 'reject' | 'leave' | 'miss' | 'extend' | 'catchUp' | 'arm';

/** A start that is armed keeps the times it had then: one weeks ahead waits for a later poll, which knows better. */
const ARMED_AHEAD_MS = 24 * 24 * 60 * 60 * 1000;

export function nextStep(window: ScheduleWindow, now: number, facts: ScheduleFacts): ScheduleStep {
  const { effStartMs, effEndMs } = window;
  const { isCompleted, isInHand, hasUnreportedEnd, isLeftToAnother, isArmed } = facts;
  if (Number.isNaN(effStartMs) || Number.isNaN(effEndMs)) return 'reject';
  if (effEndMs <= now) {
    return isCompleted || isInHand || hasUnreportedEnd || isLeftToAnother ? 'leave' : 'miss';
  }
  if (isCompleted) return 'leave';
  // An armed timer whose time has come may be late: the computer has just been asleep.
  if (effStartMs <= now) return isInHand ? 'extend' : 'catchUp';
  return isArmed || effStartMs - now > ARMED_AHEAD_MS ? 'leave' : 'arm';
}
