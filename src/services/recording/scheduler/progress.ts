/** Remembers during a run of the agent what has happened to each schedule. */
import type { Schedule } from '../schedule.js';
import { effectiveWindow } from '../schedule.js';

export interface Progress {
  /**
   * The end of the programme whose recording has ended, in epoch ms. That programme is not recorded again, unless a failure
   * cut it off. A schedule that the guide has moved to a later time is another programme.
   */
  completedUntil: number;
  /** When a failure last cut off the recording, in epoch ms. */
  cutOffAt: number;
  /** True for a moment after a failure, before the rest of the programme is recorded. */
  isResuming: boolean;
  /** Why the schedule could not be recorded the last time. */
  refusal: string | null;
  /** How often the backend did not find the schedule when its recording was to start. */
  notFoundCount: number;
  /** True when the user started the recording at once, until the backend lists the schedule. It may never do that. */
  isInstant: boolean;
}

const progress = new Map<string, Progress>();

/** Returns the record of a schedule, which the caller may change. */
export function progressOf(scheduleId: string): Progress {
  const known = progress.get(scheduleId) ?? {
    completedUntil: -Infinity,
    cutOffAt: -Infinity,
    isResuming: false,
    refusal: null,
    notFoundCount: 0,
    isInstant: false,
  };
  progress.set(scheduleId, known);
  return known;
}

export function isCompleted(schedule: Schedule): boolean {
  return effectiveWindow(schedule).startMs < progressOf(schedule.id).completedUntil;
}

export function isAnyResuming(): boolean {
  return [...progress.values()].some(({ isResuming }) => isResuming);
}

export function forgetProgress(): void {
  progress.clear();
}
