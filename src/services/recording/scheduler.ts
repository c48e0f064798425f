/**
 * Starts the household's scheduled recordings on time. It polls the backend's list and sets a timer for each
 * entry.
 */

import { config } from '../../config.js';
import { isQuitting } from '../../quit.js';
import { getApiClient } from '../../session/api.js';
import { failureMessage } from '../../session/http.js';
import { asRecord, isRecord } from '../../util/records.js';
import { missReasonCodeFor } from '../core/sleepJournal.js';
import { resolveStreamUrl } from '../live/streamSource.js';
import { notifyDeviceUnreachable, notifyMissed } from '../notifications/raisers.js';
import { acceptsStreams, getPrimaryDevice } from '../tuners/deviceClient.js';
import { retryDiscoveryNow } from '../tuners/discovery.js';
import { onTunerFreed } from '../tuners/tunerUse.js';
import { isPartlyRecorded, notedCaptures } from './captureNotes.js';
import { forgetPreflightFailures, storedPreflightFailure, warmTveForSchedule } from './preFlight.js';
import {
  drainPendingCompletions,
  getActiveRecordings,
  isStartingOrRecording,
  on,
  onOutcome,
  repeatUnansweredStarts,
  startRecording,
  updateRecordingDeadline,
  wasLeftToAnotherAgent,
} from './recorder.js';
import { repeatFailedReconciliation } from './recordingReconciliation.js';
import type { Schedule, ScheduleWindow } from './schedule.js';
import { effectiveWindow, normalizeSchedule } from './schedule.js';
import { nextStep } from './scheduler/nextStep.js';
import { forgetProgress, isAnyResuming, isCompleted, progressOf } from './scheduler/progress.js';
import {
  cancelStartTimers,
  countStartTimers,
  hasStartTimers,
  setStartTimers,
} from './scheduler/startTimers.js';
import { loadSchedules, storeSchedules } from './scheduler/storedSchedules.js';

export { setTveWarmUp } from './preFlight.js';
export type { Schedule } from './schedule.js';
export { effectiveWindow, normalizeSchedule } from './schedule.js';

/** A scheduled recording for other parts of the agent. */
export interface UpcomingSchedule extends ScheduleWindow {
  id: string;
  title: string;
  episodeTitle: string | undefined;
  channelNumber: string;
}

export interface MissedSchedule extends UpcomingSchedule {
  /** Missing when the reason is unknown. */
  reasonCode?: string;
}

const MISSED_LOOKBACK_MS = 7 * 24 * 60 * 60 * 1000;
/** How long a silent backend may delay the programmes that are on when the agent starts. */
const FIRST_POLL_PATIENCE_MS = 3000;
/** How soon after a failure the rest of a programme is recorded. The device needs a moment to free the tuner. */
const RESUME_DELAY_MS = 2000;
/** How often a tuner device that does not answer is asked again while recordings wait for it. */
const DEVICE_CHECK_MS = 5000;
/** A schedule that the backend did not find this often is cancelled. Once may be an error, such as during an update. */
const CANCELLED_AFTER = 2;
/**
 * A recording that fails again within this time waits for the next poll, so that a bad source does not add many files. The
 * time is longer than the pause between two polls.
 */
const REPEATED_FAILURE_MS = 1.5 * config.schedulerPollIntervalMs;

const missedSchedules = new Map<string, Schedule>();
/** The last list from the backend. Null until it has answered, or `listedSchedules` has read the stored list. */
let lastPolledSchedules: Schedule[] | null = null;
let lastPollAt: number | null = null;
let pollTimer: NodeJS.Timeout | null = null;
/** Runs while recordings wait for a tuner device that does not answer. */
let deviceTimer: NodeJS.Timeout | null = null;

on('stop', (recordingId) => {
  const note = notedCaptures().get(recordingId);
  if (note === undefined) return;
  const { scheduleId, endMs } = note;
  progressOf(scheduleId).completedUntil = endMs || Infinity;
  cancelStartTimers((set) => set === scheduleId); // the user may have recorded it before its start
  storeList();
  console.log(`[scheduler] Schedule ${scheduleId} marked completed — won't re-record`);
});
on('cutOff', (scheduleId) => {
  const progress = progressOf(scheduleId);
  const sinceLastMs = Date.now() - progress.cutOffAt;
  progress.cutOffAt = Date.now();
  progress.completedUntil = -Infinity;
  storeList();
  console.warn(`[scheduler] The recording of schedule ${scheduleId} was cut off — the rest will be recorded`);
  if (sinceLastMs < REPEATED_FAILURE_MS) return;
  progress.isResuming = true;
  setTimeout(() => void resume(scheduleId), RESUME_DELAY_MS).unref();
});
on('notFound', (scheduleId) => {
  progressOf(scheduleId).notFoundCount += 1;
});
onOutcome(({ scheduleId, result, code, willBeRetried }) => {
  if (!willBeRetried) return;
  if (code !== undefined) progressOf(scheduleId).refusal = code;
  if (result !== 'partial') return;
  lastPolledSchedules = listedSchedules().map((schedule) =>
    schedule.id === scheduleId ? { ...schedule, isCutOff: true } : schedule,
  );
  storeList();
});
on('refused', ({ schedule, code }) => {
  const progress = progressOf(schedule.id);
  progress.completedUntil = -Infinity;
  progress.refusal = code;
  storeList();
  if (code === 'DEVICE_UNREACHABLE') reportMissingDevice();
});
onTunerFreed(startWaiting);

/**
 * Called before the recordings that a crash cut off are reported. The backend may not list them any more after that, and
 * the rest of their programmes would be lost.
 */
export async function readSchedules(): Promise<void> {
  // Stored before these recordings are reported: after another crash only this list shows that their rest is missing.
  lastPolledSchedules = listedSchedules().map((schedule) => ({
    ...schedule,
    isCutOff: isPartlyRecorded(schedule),
  }));
  storeSchedules(lastPolledSchedules);
  const schedules = await fetchSchedules();
  // A slow answer may come after the first poll.
  if (schedules !== null && lastPollAt === null) lastPolledSchedules = withUnlisted(schedules);
}

/**
 * Called when the user asks for a recording that begins now. It is then tried again like a listed one, even if the
 * backend does not list it.
 */
export function addSchedule(schedule: Schedule): void {
  const listed = listedSchedules();
  const progress = progressOf(schedule.id);
  progress.completedUntil = -Infinity; // the user may have stopped it before
  if (!listed.some(({ id }) => id === schedule.id)) {
    progress.isInstant = true;
    listed.push(schedule);
  }
  storeList();
}

export function startScheduler(): void {
  if (pollTimer !== null) return;
  pollTimer = setInterval(() => void poll(), config.schedulerPollIntervalMs).unref();
  void poll();
  setTimeout(() => {
    // The stored list counts until the backend answers.
    if (lastPollAt === null) for (const schedule of listedSchedules()) void scheduleItem(schedule);
  }, FIRST_POLL_PATIENCE_MS).unref();
  console.log(`[scheduler] Started (polling every ${config.schedulerPollIntervalMs / 1000} s)`);
}

/** Polls immediately. Called when the backend can be reached again, because a programme may be running. */
export function pollScheduleNow(): void {
  if (pollTimer !== null) void poll();
}

/** Stops polling. Recordings in progress continue. */
export function stopScheduler(): void {
  if (pollTimer !== null) clearInterval(pollTimer);
  pollTimer = null;
  stopDeviceChecks();
  cancelStartTimers(() => true);
  forgetProgress();
  missedSchedules.clear();
  forgetPreflightFailures();
  lastPolledSchedules = [];
  lastPollAt = null;
  console.log('[scheduler] Stopped');
}

/** Called after a sign-out. Otherwise the old account's programmes would be recorded while the backend is away. */
export function forgetSchedules(): void {
  cancelStartTimers(() => true);
  lastPolledSchedules = [];
  lastPollAt = null;
  storeList();
}

/** Returns the schedules whose recording has not started yet, soonest first. */
export function getUpcomingSchedules(limit = 5): UpcomingSchedule[] {
  const now = Date.now();
  return listedSchedules()
    .map(viewOf)
    .filter(({ effStartMs }) => effStartMs > now)
    .sort((a, b) => a.effStartMs - b.effStartMs)
    .slice(0, limit);
}

/** Returns the schedules that were missed, latest first. */
export function getMissedSchedules(sinceMs = MISSED_LOOKBACK_MS): MissedSchedule[] {
  const after = Date.now() - sinceMs;
  return [...missedSchedules.values()]
    .map((schedule) => ({ ...viewOf(schedule), reasonCode: missCauseFor(schedule) }))
    .filter(({ effEndMs }) => effEndMs > after)
    .sort((a, b) => b.effEndMs - a.effEndMs);
}

/** Returns the number of recordings that have a timer. */
export function getScheduledCount(): number {
  return countStartTimers();
}

/** Returns the time of the last successful poll; null before the first. */
export function getLastPollAt(): number | null {
  return lastPollAt;
}

async function poll(): Promise<void> {
  const schedules = await fetchSchedules();
  if (pollTimer === null || isQuitting()) return; // the stored list must keep a recording that the quit interrupts
  if (schedules !== null) {
    void drainPendingCompletions();
    void repeatFailedReconciliation();
    console.log(`[scheduler] Poll: ${schedules.length} schedule(s)`);
    const listed = new Set(schedules.map(({ id }) => id));
    cancelStartTimers((id) => !listed.has(id));
    for (const id of listed) {
      progressOf(id).isInstant = false;
      progressOf(id).notFoundCount = 0;
    }
    lastPolledSchedules = withUnlisted(schedules);
    lastPollAt = Date.now();
  }
  void repeatUnansweredStarts();
  // Without an answer the last list counts, so that a recording that could not start is tried again.
  for (const schedule of listedSchedules()) void scheduleItem(schedule, { isPoll: true });
  storeList();
}

/**
 * Adds the programmes that are still on and were recorded in part or started by the user. The backend may not list them,
 * but the rest of them is recorded, too. Should the user have cancelled one of them, the backend does not find it at the
 * next start.
 */
function withUnlisted(schedules: Schedule[]): Schedule[] {
  const listed = new Set(schedules.map(({ id }) => id));
  const unlisted = listedSchedules().filter(
    (schedule) =>
      !listed.has(schedule.id) &&
      progressOf(schedule.id).notFoundCount < CANCELLED_AFTER &&
      effectiveWindow(schedule).effEndMs > Date.now() &&
      (isPartlyRecorded(schedule) || progressOf(schedule.id).isInstant),
  );
  return [
    ...schedules,
    ...unlisted.map((schedule) => ({ ...schedule, isCutOff: isPartlyRecorded(schedule) })),
  ];
}

/** Records the rest of a programme. */
async function resume(scheduleId: string): Promise<void> {
  const schedule = listedSchedules().find(({ id }) => id === scheduleId);
  if (schedule !== undefined && pollTimer !== null && !isQuitting()) await scheduleItem(schedule);
  progressOf(scheduleId).isResuming = false;
  startWaiting(); // another tuner may have become free in the meantime
}

/** Starts the recordings that wait for a tuner, unless the rest of a programme needs it. */
function startWaiting(): void {
  if (pollTimer === null || isAnyResuming()) return;
  for (const schedule of listedSchedules())
    if (progressOf(schedule.id).refusal === 'NO_TUNER_AVAILABLE') void scheduleItem(schedule);
}

/** Stores what the agent's next run has to record. */
function storeList(): void {
  if (pollTimer === null) return;
  storeSchedules(
    listedSchedules().map((schedule) => ({
      ...schedule,
      isCutOff: isPartlyRecorded(schedule),
      isEnded: isCompleted(schedule),
    })),
  );
}

/** Returns the backend's last list. Until it has answered, that is the list of the agent's last run. */
function listedSchedules(): Schedule[] {
  if (lastPolledSchedules === null) {
    lastPolledSchedules = loadSchedules();
    for (const schedule of lastPolledSchedules)
      if (schedule.isEnded) progressOf(schedule.id).completedUntil = effectiveWindow(schedule).endMs;
  }
  return lastPolledSchedules;
}

function reportMissingDevice(): void {
  notifyDeviceUnreachable(true);
  retryDiscoveryNow();
  if (pollTimer !== null) deviceTimer ??= setInterval(() => void checkDevice(), DEVICE_CHECK_MS).unref();
}

/** Starts the recordings that wait for the tuner device as soon as it answers, because it may only have restarted. */
async function checkDevice(): Promise<void> {
  const device = getPrimaryDevice();
  const isBack = device !== null && (await acceptsStreams(device));
  const waiting = listedSchedules().filter(
    (schedule) =>
      progressOf(schedule.id).refusal === 'DEVICE_UNREACHABLE' &&
      effectiveWindow(schedule).effEndMs > Date.now(),
  );
  if (deviceTimer === null || (!isBack && waiting.length > 0)) return;
  stopDeviceChecks();
  for (const schedule of waiting) void scheduleItem(schedule);
}

function stopDeviceChecks(): void {
  if (deviceTimer !== null) clearInterval(deviceTimer);
  deviceTimer = null;
}

/** Returns null when the backend does not answer. */
async function fetchSchedules(): Promise<Schedule[] | null> {
  try {
    const { data } = await getApiClient().get('/api/recordings/pending');
    // A proxy's error page is not a list. Treated as an empty one, it would cancel all recordings.
    if (!isRecord(data) && !Array.isArray(data)) throw new Error('something other than the backend answered');
    const { schedules, data: listed } = asRecord(data);
    const rows = [data, schedules, listed].find((value) => Array.isArray(value)) ?? [];
    return rows.map(normalizeSchedule);
  } catch (error) {
    console.error(`[scheduler] Poll failed — ${failureMessage(error)}`);
    return null;
  }
}

/** Does the next step for a schedule. Resolves when its recording runs or cannot start, if that was the step. */
async function scheduleItem(schedule: Schedule, { isPoll = false } = {}): Promise<void> {
  const { id, title, startTime, endTime } = schedule;
  const window = effectiveWindow(schedule);
  const now = Date.now();
  const isValid = !Number.isNaN(window.effStartMs + window.effEndMs);
  if (isValid && !hasStartTimers(schedule)) cancelStartTimers((set) => set === id);
  const step = nextStep(window, now, {
    isCompleted: isCompleted(schedule),
    isActive: isStartingOrRecording(id),
    hardCapAt: getActiveRecordings().find(({ scheduleId }) => scheduleId === id)?.hardCapAt ?? Infinity,
    isPartlyRecorded: isPartlyRecorded(schedule),
    isLeftToAnother: wasLeftToAnotherAgent(id),
    isArmed: hasStartTimers(schedule),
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
      updateRecordingDeadline(id, window);
      break;
    case 'catchUp': {
      cancelStartTimers((set) => set === id); // the poll started it first
      const leftSec = Math.round((window.effEndMs - now) / 1000);
      console.log(
        `[scheduler] Catch-up: "${title}" should be recording — starting now with ${leftSec}s remaining`,
      );
      await record(schedule, { verb: 'catch up', label: 'Catch-up recording', isPoll });
      break;
    }
    case 'arm':
      setStartTimers(schedule, window.effStartMs, () => {
        void record(schedule, { verb: 'record', label: 'Recording', isPoll: false });
      });
      break;
  }
}

function noteMissed(schedule: Schedule, { startMs }: ScheduleWindow): void {
  const { id, title, channelNumber } = schedule;
  const isNew = !missedSchedules.has(id);
  missedSchedules.set(id, schedule);
  if (!isNew) return;
  const reasonCode = missCauseFor(schedule);
  notifyMissed({ scheduleId: id, title, channelNumber, reasonCode, airedAtMs: startMs });
}

function missCauseFor(schedule: Schedule): string | undefined {
  const { effStartMs, effEndMs } = effectiveWindow(schedule);
  const last = progressOf(schedule.id).refusal;
  const foundBefore = storedPreflightFailure(schedule.id)?.code;
  // When ffmpeg failed, the check before the start may know more, such as that the device lacks the channel.
  const isVague = last === 'FFMPEG_FAILED' || last === 'SPAWN_FAILED';
  const cause = isVague ? (foundBefore ?? last) : (last ?? foundBefore);
  return cause ?? missReasonCodeFor(effStartMs, effEndMs) ?? undefined;
}

/** Records a schedule. Never rejects, because the recorder reports failures itself. */
async function record(
  schedule: Schedule,
  { verb, label, isPoll }: { verb: string; label: string; isPoll: boolean },
): Promise<void> {
  const { id, title } = schedule;
  try {
    const source = resolveStreamUrl(schedule);
    if (!source.ok) {
      console.error(`[scheduler] Cannot ${verb} "${title}" (${source.code}): ${source.message}`);
      progressOf(id).refusal = source.code;
      if (source.code === 'DEVICE_UNREACHABLE') reportMissingDevice();
      return;
    }
    await warmTveForSchedule(schedule);
    // The computer may have slept, or the warm-up may have taken long.
    const leftMs = effectiveWindow(schedule).effEndMs - Date.now();
    if (leftMs <= 0) return;
    progressOf(id).refusal = null; // otherwise, after a refusal by the backend, the freed tuner would start the next attempt at once
    await startRecording(schedule, source.url, leftMs, { isPoll });
  } catch (error) {
    console.error(`[scheduler] ${label} error for "${title}"`, error);
  }
}

function viewOf(schedule: Schedule): UpcomingSchedule {
  const { id, title, episodeTitle, channelNumber } = schedule;
  return { id, title, episodeTitle, channelNumber, ...effectiveWindow(schedule) };
}
