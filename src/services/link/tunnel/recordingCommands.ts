/** Handles the backend's commands to record the current programme of a channel, and to stop a recording. */
import type { JsonRecord } from '../../../util/records.js';
import { isRecord, textOrNull } from '../../../util/records.js';
import { warmTveForSchedule } from '../../recording/preFlight.js';
import { noteInstant } from '../../recording/programmes.js';
import { startRecording, stopRecording } from '../../recording/recorder.js';
import type { Schedule } from '../../recording/schedule.js';
import { effectiveWindow, normalizeSchedule } from '../../recording/schedule.js';
import { pollScheduleNow } from '../../recording/scheduler.js';
import { resolveStreamUrl } from '../../recording/streamSource.js';

const DEFAULT_START_PADDING_MIN = 2;
const DEFAULT_END_PADDING_MIN = 5;
const UNKNOWN_END_DURATION_MS = 3_600_000;
const MIN_DURATION_MS = 60_000;

export async function handleRecordingStart({ schedule: row }: JsonRecord): Promise<void> {
  if (!isRecord(row)) {
    console.warn('[tunnel] recording:start missing schedule data');
    return;
  }
  const schedule = instantSchedule(row, Date.now());
  const { title } = schedule;
  console.log(`[tunnel] Received instant recording request: "${title}"`);
  if (schedule.channelNumber === '') {
    console.error('[tunnel] recording:start missing channel number');
    return;
  }
  noteInstant(schedule); // so that the rest is recorded if the recording fails or cannot begin yet
  const source = resolveStreamUrl(schedule);
  if (!source.ok) {
    console.error(`[tunnel] Cannot instant-record "${title}" (${source.code}): ${source.message}`);
    pollScheduleNow(); // the scheduler searches for a missing tuner, and tells the user
    return;
  }
  try {
    await warmTveForSchedule(schedule);
    await startRecording(schedule, source.url, instantDurationMs(schedule, Date.now()));
  } catch (error) {
    console.error(`[tunnel] Recording failed for "${title}"`, error);
  }
}

export async function handleRecordingStop(message: JsonRecord): Promise<void> {
  const recordingId = textOrNull(message.recording_id ?? message.recordingId);
  if (recordingId === null) {
    console.warn('[tunnel] recording:stop missing recording_id');
    return;
  }
  console.log(`[tunnel] Received stop request for recording ${recordingId}`);
  try {
    await stopRecording(recordingId);
  } catch (error) {
    console.error(`[tunnel] recording:stop failed for ${recordingId}`, error);
  }
}

/**
 * Returns the schedule in the command, without the episode: the backend sends that when the recording starts. If the guide
 * has no times for the channel, an hour is recorded.
 */
export function instantSchedule(row: JsonRecord, now: number): Schedule {
  const schedule = normalizeSchedule({
    ...row,
    start_padding_min: row.start_padding_min ?? DEFAULT_START_PADDING_MIN,
    end_padding_min: row.end_padding_min ?? DEFAULT_END_PADDING_MIN,
  });
  const { startMs, endMs } = effectiveWindow(schedule);
  const endWithoutGuide = now + UNKNOWN_END_DURATION_MS - schedule.endPaddingSec * 1000;
  return {
    ...schedule,
    startTime: Number.isNaN(startMs) ? new Date(now).toISOString() : schedule.startTime,
    endTime: Number.isNaN(endMs) ? new Date(endWithoutGuide).toISOString() : schedule.endTime,
    episodeTitle: undefined,
    seasonNumber: undefined,
    episodeNumber: undefined,
  };
}

/** Returns the time until the programme and its padding end. */
export function instantDurationMs(schedule: Schedule, now: number): number {
  return Math.max(effectiveWindow(schedule).effEndMs - now, MIN_DURATION_MS);
}
