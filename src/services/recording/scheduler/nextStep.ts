/** Decides what the scheduler does with a schedule after a poll. */
import type { ScheduleWindow } from '../schedule.js';

export interface ScheduleFacts {
  /** True when it was recorded in this run and has ended. */
  isCompleted: boolean;
  /** True when it is being recorded or started. */
  isActive: boolean;
  /** The time past which the running recording cannot be extended. Only used with `isActive`. */
  hardCapAt: number;
  /** True when it was recorded here, at least partly, also in an earlier run. */
  isPartlyRecorded: boolean;
  /** True when another agent of the household records it. */
  isLeftToAnother: boolean;
  /** True when a timer will start it as it is listed now. */
  isArmed: boolean;
}

export type ScheduleStep = 'reject' | 'leave' | 'miss' | 'extend' | 'catchUp' | 'arm';

/** Timers are set at most this far ahead. A later start waits for a later poll, which may bring new times. */
const ARMED_AHEAD_MS = 24 * 24 * 60 * 60 * 1000;

export function nextStep(window: ScheduleWindow, now: number, facts: ScheduleFacts): ScheduleStep {
  const { effStartMs, effEndMs } = window;
  const { isCompleted, isActive, hardCapAt, isPartlyRecorded, isLeftToAnother, isArmed } = facts;
  if (Number.isNaN(effStartMs) || Number.isNaN(effEndMs)) return 'reject';
  if (effEndMs <= now) {
    return isCompleted || isActive || isPartlyRecorded || isLeftToAnother ? 'leave' : 'miss';
  }
  if (isCompleted) return 'leave';
  if (isPartlyRecorded && !isActive && window.endMs <= now) return 'leave'; // only padding is left
  // The guide may have moved the programme to a later time while it is being recorded.
  if (isActive && effStartMs < hardCapAt) return 'extend';
  if (effStartMs <= now) return 'catchUp'; // a timer may be late because the computer has just been asleep
  return isArmed || effStartMs - now > ARMED_AHEAD_MS ? 'leave' : 'arm';
}
