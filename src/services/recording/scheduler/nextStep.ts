/** Decides what a poll does with one schedule. */
import type { ScheduleWindow } from '../schedule.js';

export interface ScheduleFacts {
  /** Its capture ran and ended in this run of the agent. */
  isCompleted: boolean;
  /** It is being recorded or begun. */
  isInHand: boolean;
  /** Another agent of the household records it. */
  isLeftToAnother: boolean;
  /** A timer will begin it. */
  isArmed: boolean;
}

export type ScheduleStep = 'reject' | 'leave' | 'miss' | 'extend' | 'catchUp' | 'arm';

/** A longer timer fires at once; starts further ahead are armed by a later poll. */
const LONGEST_TIMER_MS = 24 * 24 * 60 * 60 * 1000;

export function nextStep(window: ScheduleWindow, now: number, facts: ScheduleFacts): ScheduleStep {
  const { effStartMs, effEndMs } = window;
  const { isCompleted, isInHand, isLeftToAnother, isArmed } = facts;
  if (Number.isNaN(effStartMs) || Number.isNaN(effEndMs)) return 'reject';
  if (effEndMs <= now) return isCompleted || isInHand || isLeftToAnother ? 'leave' : 'miss';
  if (isCompleted) return 'leave';
  // An armed timer whose time has come is late: timers stand still while the computer sleeps.
  if (effStartMs <= now) return isInHand ? 'extend' : 'catchUp';
  return isArmed || effStartMs - now > LONGEST_TIMER_MS ? 'leave' : 'arm';
}
