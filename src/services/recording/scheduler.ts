/** Begins the household's scheduled recordings on time: it polls the backend's list and keeps a timer for each. */

import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { failureMessage } from '../../session/http.js';
import { missReasonCodeFor } from '../core/sleepJournal.js';
import { resolveStreamUrl } from '../live/streamSource.js';
import { notifyMissed } from '../notifications/raisers.js';
import type { ClockTimer } from '../util/clockTimer.js';
import { setClockTimer } from '../util/clockTimer.js';
import { asRecord } from '../util/records.js';
import { hasUnreportedEnd } from './captureNotes.js';
import type { OutcomeCode } from './outcome.js';
import { willBeRetried } from './outcome.js';
import {
  getActiveRecordings,
  isStartingOrRecording,
  on,
  onOutcome,
  startRecording,
  updateRecordingDeadline,
  wasLeftToAnotherAgent,
} from './recorder.js';
import type { Schedule, ScheduleWindow } from './schedule.js';
import { effectiveWindow, normalizeSchedule } from './schedule.js';
import { nextStep } from './scheduler/nextStep.js';
import {
  forgetPreflightFailures,
  runPreFlight,
  storedPreflightFailure,
  warmTveForSchedule,
} from './scheduler/preFlight.js';

export type { Schedule } from './schedule.js';
export { effectiveWindow, normalizeSchedule } from './schedule.js';
export { setTveWarmUp } from './scheduler/preFlight.js';

/** A polled schedule as the rest of the agent sees it. */
export interface UpcomingSchedule extends ScheduleWindow {
  id: string;
  title: string;
  episodeTitle: string | undefined;
  channelNumber: string;
}

export interface MissedSchedule extends UpcomingSchedule {
  /** Absent when no cause is known. */
  reasonCode?: string;
}

type Timers = Map<string, ClockTimer>;

const MISSED_LOOKBACK_MS = 7 * 24 * 60 * 60 * 1000;

const preFlightTimers: Timers = new Map();
const recordingTimers: Timers = new Map();
/** Recorded once in this run, however it ended: these are never begun again. */
const completedScheduleIds = new Set<string>();
const recordingToSchedule = new Map<string, string>();
/** Why the recorder last refused to begin a schedule. */
const refusals = new Map<string, OutcomeCode>();
const missedSchedules = new Map<string, { schedule: Schedule; endedAtMs: number }>();
let lastPolledSchedules: Schedule[] = [];
let lastPollAt: number | null = null;
let pollTimer: NodeJS.Timeout | null = null;

on('start', (recordingId) => {
  const recording = getActiveRecordings().find((active) => active.recordingId === recordingId);
  if (recording) recordingToSchedule.set(recordingId, recording.scheduleId);
});
on('stop', (recordingId) => {
  const scheduleId = recordingToSchedule.get(recordingId);
  if (scheduleId === undefined) return;
  completedScheduleIds.add(scheduleId);
  recordingToSchedule.delete(recordingId);
  console.log(`[scheduler] Schedule ${scheduleId} marked completed — won't re-record`);
});
onOutcome((outcome) => {
  if (!willBeRetried(outcome)) return;
  const { scheduleId, code } = outcome;
  completedScheduleIds.delete(scheduleId);
  if (code !== undefined) refusals.set(scheduleId, code);
});

export function startScheduler(): void {
  if (pollTimer !== null) return;
  pollTimer = setInterval(() => void poll(), config.schedulerPollIntervalMs).unref();
  void poll();
  console.log(`[scheduler] Started (polling every ${config.schedulerPollIntervalMs / 1000} s)`);
}

/** For the moment when the backend can be reached again: a programme may be on, and each minute of it counts. */
export function pollScheduleNow(): void {
  if (pollTimer !== null) void poll();
}

/** What records goes on. */
export function stopScheduler(): void {
  if (pollTimer !== null) clearInterval(pollTimer);
  pollTimer = null;
  for (const timers of [preFlightTimers, recordingTimers]) cancelTimers(timers, () => true);
  completedScheduleIds.clear();
  recordingToSchedule.clear();
  refusals.clear();
  missedSchedules.clear();
  forgetPreflightFailures();
  lastPolledSchedules = [];
  lastPollAt = null;
  console.log('[scheduler] Stopped');
}

/** Those whose recording has yet to begin, soonest first. */
export function getUpcomingSchedules(limit = 5): UpcomingSchedule[] {
  const now = Date.now();
  return lastPolledSchedules
    .map(viewOf)
    .filter(({ effStartMs }) => effStartMs > now)
    .sort((a, b) => a.effStartMs - b.effStartMs)
    .slice(0, limit);
}

/** Those whose time passed without a recording, latest first. */
export function getMissedSchedules(sinceMs = MISSED_LOOKBACK_MS): MissedSchedule[] {
  const after = Date.now() - sinceMs;
  return [...missedSchedules.values()]
    .filter(({ endedAtMs }) => endedAtMs > after)
    .sort((a, b) => b.endedAtMs - a.endedAtMs)
    .map(({ schedule }) => ({ ...viewOf(schedule), reasonCode: missCauseFor(schedule) }));
}

/** How many recordings have a timer that will begin them. */
export function getScheduledCount(): number {
  return recordingTimers.size;
}

/** When the list was last read; null before that. */
export function getLastPollAt(): number | null {
  return lastPollAt;
}

async function poll(): Promise<void> {
  let rows: unknown[];
  try {
    const { data } = await getApiClient().get('/api/recordings/pending');
    const { schedules, data: listed } = asRecord(data);
    rows = [data, schedules, listed].find((value) => Array.isArray(value)) ?? [];
  } catch (error) {
    console.error(`[scheduler] Poll failed — ${failureMessage(error)}`);
    return;
  }
  if (pollTimer === null) return; // stopped while the answer was on its way
  const schedules = rows.map(normalizeSchedule);
  lastPolledSchedules = schedules;
  lastPollAt = Date.now();
  console.log(`[scheduler] Poll: ${schedules.length} schedule(s)`);
  const listed = new Set(schedules.map(({ id }) => id));
  for (const timers of [preFlightTimers, recordingTimers]) cancelTimers(timers, (id) => !listed.has(id));
  for (const schedule of schedules) scheduleItem(schedule);
}

function scheduleItem(schedule: Schedule): void {
  const { id, title, startTime, endTime } = schedule;
  const window = effectiveWindow(schedule);
  const now = Date.now();
  const step = nextStep(window, now, {
    isCompleted: completedScheduleIds.has(id),
    isInHand: isStartingOrRecording(id),
    hasUnreportedEnd: hasUnreportedEnd(id),
    isLeftToAnother: wasLeftToAnotherAgent(id),
    isArmed: recordingTimers.has(id),
  });
  switch (step) {
    case 'reject':
      console.error(
        `[scheduler] Invalid timestamps for "${title}" (${id}) — startTime=${startTime} endTime=${endTime}, skipping`,
      );
      break;
    case 'leave':
      break;
    case 'miss':
      noteMissed(schedule, window);
      break;
    case 'extend':
      updateRecordingDeadline(id, window.endMs);
      break;
    case 'catchUp': {
      cancelTimers(recordingTimers, (armed) => armed === id); // the poll has come before it
      const leftSec = Math.round((window.effEndMs - now) / 1000);
      console.log(
        `[scheduler] Catch-up: "${title}" should be recording — starting now with ${leftSec}s remaining`,
      );
      void record(schedule, { verb: 'catch up', label: 'Catch-up recording' });
      break;
    }
    case 'arm':
      arm(schedule, window.effStartMs, now);
      break;
  }
}

function noteMissed(schedule: Schedule, { startMs, effEndMs }: ScheduleWindow): void {
  const { id, title, channelNumber } = schedule;
  const isNew = !missedSchedules.has(id);
  missedSchedules.set(id, { schedule, endedAtMs: effEndMs });
  if (!isNew) return;
  const reasonCode = missCauseFor(schedule);
  notifyMissed({ scheduleId: id, title, channelNumber, reasonCode, airedAtMs: startMs });
}

function missCauseFor(schedule: Schedule): string | undefined {
  const { effStartMs, effEndMs } = effectiveWindow(schedule);
  const cause = storedPreflightFailure(schedule.id)?.code ?? refusals.get(schedule.id);
  return cause ?? missReasonCodeFor(effStartMs, effEndMs) ?? undefined;
}

function arm(schedule: Schedule, effStartMs: number, now: number): void {
  const { id, title } = schedule;
  const untilStartMs = effStartMs - now;
  const untilPreFlightMs = untilStartMs - config.preFlightWindowMs;
  const preFlight = () => {
    if (Date.now() >= effStartMs) return; // after a sleep its findings would be told as the cause of a miss
    runPreFlight(schedule).catch((error: unknown) =>
      console.error(`[scheduler] Pre-flight error for "${title}"`, error),
    );
  };
  if (untilPreFlightMs > 0) {
    setTimer(preFlightTimers, id, now + untilPreFlightMs, preFlight);
    console.log(`[scheduler] Pre-flight in ${minutes(untilPreFlightMs)} min for "${title}"`);
  } else {
    preFlight();
  }
  setTimer(recordingTimers, id, effStartMs, () => {
    void record(schedule, { verb: 'record', label: 'Recording' });
  });
  console.log(`[scheduler] Recording scheduled in ${minutes(untilStartMs)} min: "${title}"`);
}

/** Never rejects: the recorder reports what becomes of the capture. */
async function record(schedule: Schedule, { verb, label }: { verb: string; label: string }): Promise<void> {
  const { title } = schedule;
  try {
    const source = resolveStreamUrl(schedule);
    if (!source.ok) {
      console.error(`[scheduler] Cannot ${verb} "${title}" (${source.code}): ${source.message}`);
      return;
    }
    await warmTveForSchedule(schedule);
    const leftMs = effectiveWindow(schedule).effEndMs - Date.now(); // the computer may have slept, the warm-up taken long
    if (leftMs > 0) await startRecording(schedule, source.url, leftMs);
  } catch (error) {
    console.error(`[scheduler] ${label} error for "${title}"`, error);
  }
}

function setTimer(timers: Timers, id: string, atMs: number, action: () => void): void {
  const fire = () => {
    timers.delete(id);
    action();
  };
  timers.set(id, setClockTimer(atMs, fire));
}

function cancelTimers(timers: Timers, isMeant: (id: string) => boolean): void {
  for (const [id, timer] of timers) {
    if (!isMeant(id)) continue;
    timer.cancel();
    timers.delete(id);
  }
}

function viewOf(schedule: Schedule): UpcomingSchedule {
  const { id, title, episodeTitle, channelNumber } = schedule;
  return { id, title, episodeTitle, channelNumber, ...effectiveWindow(schedule) };
}

const minutes = (ms: number): number => Math.round(ms / 60_000);
