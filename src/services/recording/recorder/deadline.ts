/** Stops each capture at its deadline. The deadline moves when the programme runs longer. */
import { setClockTimer } from '../../../util/clockTimer.js';
import { asleepMs } from '../../core/sleepJournal.js';
import type { Programme } from '../nextStep.js';
import { saveProgrammes } from '../programmes.js';
import type { ScheduleWindow } from '../schedule.js';
import { effectiveWindow } from '../schedule.js';
import { dropCapture } from './ending.js';
import type { ActiveRecording } from './state.js';
import { getActiveRecordings } from './state.js';

/** How long after the beginning of a recording a clock that is set is believed. */
const CLOCK_SET_WITHIN_MS = 300_000;

export function armDeadline(recording: ActiveRecording): void {
  const { programme, attempt, title, recordingId, deadlineAt } = recording;
  recording.deadlineTimer?.cancel();
  // Without a battery, or after another operating system, the clock can be hours off until it is set from the network. That happens
  // soon after the start of the computer. Later, the new time may be the wrong one, and no recording may be lost.
  const ranMs = () => performance.now() - recording.startedAtMonotonicMs;
  const begunAtMs = () => Date.now() - ranMs() - asleepMs(attempt.begunAtMs, Date.now());
  const end = () => {
    if (ranMs() < CLOCK_SET_WITHIN_MS && begunAtMs() > deadlineAt)
      return void dropCapture(recording, 'The clock was behind, and the programme is over');
    console.log(`[recorder] Scheduled end reached for "${title}" — stopping ${recordingId}`);
    recording.end();
  };
  const checkStart = () => {
    if (ranMs() < CLOCK_SET_WITHIN_MS) {
      if (effectiveWindow(programme.schedule).effStartMs > Date.now())
        return void dropCapture(recording, 'The clock was ahead, and the programme has not begun yet');
      const plannedMs = deadlineAt - attempt.begunAtMs;
      attempt.begunAtMs = begunAtMs(); // otherwise, the recording would seem to be shorter than it is
      recording.startedAt = new Date(attempt.begunAtMs);
      recording.deadlineAt = deadlineOf(programme, attempt.begunAtMs + plannedMs);
    }
    armDeadline(recording);
  };
  recording.deadlineTimer = setClockTimer(deadlineAt, end, checkStart);
}

/** Returns when a recording ends: at the planned time, or at the end of its programme's padding if that is later. */
export function deadlineOf({ schedule }: Programme, plannedMs: number): number {
  return Math.max(plannedMs, effectiveWindow(schedule).effEndMs || 0);
}

/** Extends a capture to the programme's new padded end. Returns false when that is not later, or when the limit is reached. */
export function updateRecordingDeadline(scheduleId: string, { endMs, effEndMs }: ScheduleWindow): boolean {
  const recording = getActiveRecordings().find((one) => one.scheduleId === scheduleId);
  if (recording === undefined) return false;
  const { title, attempt, deadlineAt } = recording;
  if (endMs > (attempt.endMs ?? 0)) {
    attempt.endMs = endMs; // at its end, also after a crash, the recording is compared with it
    saveProgrammes();
  }
  if (!(effEndMs > deadlineAt)) return false;
  const proposed = Math.min(effEndMs, attempt.hardCapAt);
  if (proposed <= deadlineAt) {
    console.warn(`[recorder] Overtime extension for "${title}" ignored — hard cap reached`);
    return false;
  }
  recording.deadlineAt = proposed;
  armDeadline(recording);
  const until = new Date(proposed).toISOString();
  console.log(
    `[recorder] Overtime: deadline for "${title}" extended by ${Math.round((effEndMs - deadlineAt) / 60_000)} min → ${until}`,
  );
  return true;
}
