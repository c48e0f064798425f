/** Stops each capture at its deadline. The deadline moves when the programme runs longer. */
import { setClockTimer } from '../../util/clockTimer.js';
import { noteOvertime } from '../captureNotes.js';
import { stopRecording } from './ending.js';
import type { ActiveRecording } from './state.js';
import { findBySchedule } from './state.js';

export function armDeadline(recording: ActiveRecording): void {
  const { title, recordingId, deadlineAt } = recording;
  recording.deadlineTimer?.cancel();
  recording.deadlineTimer = setClockTimer(deadlineAt, () => {
    console.log(`[recorder] Scheduled end reached for "${title}" — stopping ${recordingId}`);
    void stopRecording(recordingId);
  });
}

/** Sets a programme's new end. Returns true when the capture is extended. An earlier end changes nothing. */
export function updateRecordingDeadline(scheduleId: string, newEndMs: number): boolean {
  const recording = findBySchedule(scheduleId);
  if (recording === undefined) return false;
  const { title, deadlineAt, hardCapAt } = recording;
  const shiftMs = newEndMs - recording.scheduleEndMs;
  if (!Number.isFinite(shiftMs) || shiftMs <= 0) return false;
  const proposed = Math.min(deadlineAt + shiftMs, hardCapAt);
  if (proposed <= deadlineAt) {
    console.warn(`[recorder] Overtime extension for "${title}" ignored — hard cap reached`);
    return false;
  }
  recording.scheduleEndMs = newEndMs;
  recording.deadlineAt = proposed;
  armDeadline(recording);
  noteOvertime(recording.recordingId, newEndMs);
  const until = new Date(proposed).toISOString();
  console.log(
    `[recorder] Overtime: deadline for "${title}" extended by ${Math.round(shiftMs / 60_000)} min → ${until}`,
  );
  return true;
}
