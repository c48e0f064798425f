/** Starts the household's scheduled recordings on time. It polls the backend's list, and does what `nextStep` decides. */
import { isDeepStrictEqual } from 'node:util';
import { config } from '../../config.js';
import { isQuitting } from '../../quit.js';
import { getApiClient } from '../../session/api.js';
import { getAccount, isSignedInAs, onAccountChange } from '../../session/auth.js';
import { failureMessage } from '../../session/http.js';
import type { ClockTimer } from '../../util/clockTimer.js';
import { setClockTimer } from '../../util/clockTimer.js';
import { asRecord, isRecord } from '../../util/records.js';
import { lookupChannelSource } from '../tuners/channelSourceMap.js';
import { getChannelCapability } from '../tuners/deviceClient.js';
import { getMaxConcurrentStreams, onTunerFreed } from '../tuners/tunerUse.js';
import { lossOf } from './losses.js';
import type { Programme } from './nextStep.js';
import { isPartlyRecorded, isProbablyCancelled, isWanted, nextStep, resumesAtOnce } from './nextStep.js';
import { noteObstacles, noteSignOut, tellOfLosses } from './notifyWiring.js';
import { runPreFlight, warmTveForSchedule } from './preFlight.js';
import {
  allProgrammes,
  cancelProgrammes,
  findAttempt,
  findProgramme,
  isLeftToOtherAgent,
  noteList,
  saveProgrammes,
  unreportedProgrammes,
} from './programmes.js';
import {
  drainPendingCompletions,
  endAttemptWithoutFile,
  findByProgramme,
  getActiveRecordings,
  isProgrammeActive,
  notePoll,
  on,
  onDeviceBack,
  repeatUnansweredStarts,
  resuming,
  startRecording,
  stopRecording,
  stopWatchingDevice,
  updateRecordingDeadline,
  watchMissingDevice,
} from './recorder.js';
import { repeatFailedReconciliation } from './recordingReconciliation.js';
import type { Schedule, ScheduleWindow } from './schedule.js';
import { effectiveWindow, normalizeSchedule } from './schedule.js';
import { resolveStreamUrl, scheduleConsumesTuner } from './streamSource.js';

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
/** A recording that starts later than this is logged as late. */
const LATE_MS = 1000;

let lastPollAt: number | null = null;
let pollTimer: NodeJS.Timeout | null = null;
let clockWatch: ClockTimer | null = null;
/** The timers of coming recordings by schedule id, with the schedule for which they were set. */
const startTimers = new Map<string, { schedule: Schedule; timers: ClockTimer[] }>();

on('stop', (recordingId) => {
  const programme = findAttempt(recordingId)?.programme;
  if (programme === undefined) return;
  const { id } = programme.schedule;
  const latest = findProgramme(id);
  if (resumesAtOnce(programme)) {
    console.warn(`[scheduler] The recording of schedule ${id} was cut off — the rest will be recorded`);
    resuming.add(programme);
    setTimeout(() => void resume(programme), RESUME_DELAY_MS).unref();
  } else if (latest !== programme && latest !== undefined) {
    void takeNextStep(latest); // the guide has moved the programme, and its new time may have come
  }
});
onAccountChange(forgetSchedules);
onTunerFreed(startWaiting);
onDeviceBack(startWaiting);

/**
 * Called before the recordings that a crash cut off are reported. The backend may not list them any more after that, and
 * would not say that their programmes run longer.
 */
export async function readSchedules(): Promise<void> {
  const unreported = unreportedProgrammes();
  const askedAtMs = Date.now();
  const schedules = await fetchSchedules();
  // A slow answer may come after the first poll.
  if (schedules === null || lastPollAt !== null) return;
  noteList(schedules, unreported, askedAtMs);
  saveProgrammes();
}

export function startScheduler(): void {
  if (pollTimer !== null) return;
  pollTimer = setInterval(() => void poll(), config.schedulerPollIntervalMs).unref();
  watchClock();
  void poll();
  setTimeout(() => {
    // The stored programmes count until the backend answers.
    if (lastPollAt === null) takeAllSteps();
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
  clockWatch?.cancel();
  stopWatchingDevice();
  cancelAllStartTimers();
  resuming.clear();
  lastPollAt = null;
  console.log('[scheduler] Stopped');
}

/** Called after a sign-out. Otherwise the old account's programmes would be recorded while the backend is away. */
export function forgetSchedules(): void {
  cancelAllStartTimers();
  noteSignOut();
  cancelProgrammes();
  lastPollAt = null;
}

/** Returns the schedules whose recording has not started yet, soonest first. */
export function getUpcomingSchedules(limit = 5): UpcomingSchedule[] {
  const now = Date.now();
  return allProgrammes()
    .filter(isPlanned)
    .map(viewOf)
    .filter(({ effStartMs }) => effStartMs > now)
    .sort((a, b) => a.effStartMs - b.effStartMs)
    .slice(0, limit);
}

/** Returns the schedules that were missed, latest first. */
export function getMissedSchedules(sinceMs = MISSED_LOOKBACK_MS): MissedSchedule[] {
  const after = Date.now() - sinceMs;
  return allProgrammes()
    .filter(({ isMissed }) => isMissed)
    .map((programme) => ({ ...viewOf(programme), reasonCode: lossOf(programme)?.code }))
    .filter(({ effEndMs }) => effEndMs > after)
    .sort((a, b) => b.effEndMs - a.effEndMs);
}

/** Returns the number of recordings that have a timer. */
export function getScheduledCount(): number {
  return allProgrammes().filter((one) => isPlanned(one) && startTimers.has(one.schedule.id)).length;
}

/** Returns the time of the last successful poll; null before the first. */
export function getLastPollAt(): number | null {
  return lastPollAt;
}

/**
 * Tries the waiting recordings again when a programme begins or ends, because end padding then gives its tuner to them. Polls when
 * the clock is set back: while it was ahead, a programme that is on seemed to be over.
 */
function watchClock(): void {
  const begins = allProgrammes().map(({ schedule }) => effectiveWindow(schedule).startMs);
  const ends = getActiveRecordings().map(({ attempt }) => attempt.endMs ?? 0);
  const nowMs = Date.now();
  const nextMs = Math.min(...[...begins, ...ends].filter((ms) => ms > nowMs));
  const goOn = () => {
    watchClock();
    startWaiting();
  };
  const followClock = () => {
    watchClock();
    void poll();
  };
  clockWatch?.cancel();
  clockWatch = setClockTimer(nextMs, goOn, followClock);
}

async function poll(): Promise<void> {
  const unreported = unreportedProgrammes();
  const askedAtMs = Date.now();
  const schedules = await fetchSchedules();
  if (pollTimer === null || isQuitting()) return; // the records must keep a recording that the quit interrupts
  if (schedules !== null) {
    console.log(`[scheduler] Poll: ${schedules.length} schedule(s)`);
    noteList(schedules, unreported, askedAtMs);
    lastPollAt = Date.now();
    void drainPendingCompletions();
    void repeatFailedReconciliation();
  }
  void repeatUnansweredStarts();
  takeAllSteps();
}

/** Without an answer of the backend, the last list counts, so that a recording that could not start is tried again. */
function takeAllSteps(): void {
  notePoll();
  for (const id of startTimers.keys()) {
    const programme = findProgramme(id);
    if (programme === undefined || !isWanted(programme)) cancelStartTimers(id);
  }
  for (const programme of allProgrammes()) void takeNextStep(programme);
  watchClock();
  tellOfLosses();
}

/** Records the rest of a programme. */
async function resume(programme: Programme): Promise<void> {
  await takeNextStep(programme);
  resuming.delete(programme);
  startWaiting(); // another tuner may have become free in the meantime
}

/**
 * Starts the recordings that wait for a tuner, for the tuner device or for the provider of a playlist, unless the rest of a programme
 * needs it.
 */
function startWaiting(): void {
  if (resuming.size > 0) return;
  for (const programme of allProgrammes()) {
    const { problem, schedule } = programme;
    const isWaiting = ['NO_TUNER_AVAILABLE', 'DEVICE_UNREACHABLE'].includes(problem ?? '');
    if (isWaiting || (problem === 'FFMPEG_FAILED' && !scheduleConsumesTuner(schedule)))
      void takeNextStep(programme);
  }
}

/** Returns null when the backend does not answer, or when the list's account has signed out in the meantime. */
async function fetchSchedules(): Promise<Schedule[] | null> {
  try {
    const account = await getAccount();
    const { data } = await getApiClient().get('/api/recordings/pending');
    if (!isSignedInAs(account)) throw new Error('its account has signed out');
    // Treated as an empty list, an empty answer would cancel all recordings.
    if (!isRecord(data) && !Array.isArray(data)) throw new Error('the answer is not a list');
    const { schedules, data: listed } = asRecord(data);
    const rows = [data, schedules, listed].find((value) => Array.isArray(value)) ?? [];
    return rows.map(normalizeSchedule);
  } catch (error) {
    console.error(`[scheduler] Poll failed — ${failureMessage(error)}`);
    return null;
  }
}

/** Does the next step for a programme. Resolves when its recording runs or cannot start, if that was the step. */
async function takeNextStep(programme: Programme): Promise<void> {
  if (pollTimer === null || isQuitting()) return;
  const { schedule } = programme;
  const { id, title, startTime, endTime } = schedule;
  const window = effectiveWindow(schedule);
  const nowMs = Date.now();
  const isActive = isProgrammeActive(programme);
  const isArmed = isDeepStrictEqual(startTimers.get(id)?.schedule, schedule);
  const step = nextStep(programme, { nowMs, isActive, isArmed });
  switch (step) {
    case 'reject':
      console.error(
        `[scheduler] Invalid timestamps for "${title}" (${id}) — startTime=${startTime} endTime=${endTime}, skipping`,
      );
      break;
    case 'leave':
      break;
    case 'giveUp':
      await endAttemptWithoutFile(
        programme,
        programme.waiting ? 'No tuner became free' : 'Nothing was recorded',
      );
      break;
    case 'stop':
      findByProgramme(programme)?.end(); // a recording that is still starting ends itself
      break;
    case 'extend':
      updateRecordingDeadline(id, window);
      break;
    case 'record':
    case 'recordPadding': {
      if (step === 'recordPadding' && scheduleConsumesTuner(schedule) && areTunersNeeded(programme, nowMs))
        break;
      // The guide may have moved the programme into the time of the recording that runs at its old time. When that has stopped,
      // this one begins.
      const earlier = getActiveRecordings().find(
        (one) => one.scheduleId === id && one.programme !== programme,
      );
      if (earlier !== undefined) {
        await stopRecording(earlier.recordingId);
        break;
      }
      const leftSec = Math.round((window.effEndMs - nowMs) / 1000);
      const isCatchUp = nowMs - window.effStartMs > LATE_MS;
      if (isCatchUp)
        console.log(
          `[scheduler] Catch-up: "${title}" should be recording — starting now with ${leftSec}s remaining`,
        );
      await record(programme, isCatchUp);
      break;
    }
    case 'arm':
      setStartTimers(programme);
      break;
  }
}

/**
 * Returns true when other programmes need all tuners: those that are being recorded or should be, and those whose padding is
 * earlier in the list.
 */
function areTunersNeeded(padding: Programme, nowMs: number): boolean {
  const running = getActiveRecordings().map(({ programme }) => programme);
  const all = allProgrammes();
  const needing = all.filter((programme, at) => {
    if (!scheduleConsumesTuner(programme.schedule)) return false;
    const isActive = running.includes(programme);
    const step = nextStep(programme, { nowMs, isActive, isArmed: false });
    return isActive || step === 'record' || (step === 'recordPadding' && at < all.indexOf(padding));
  });
  return needing.length >= getMaxConcurrentStreams();
}

/** Sets two timers: one for the check in advance, and one for the start. */
function setStartTimers(programme: Programme): void {
  const { schedule } = programme;
  const { id, title } = schedule;
  const { effStartMs } = effectiveWindow(schedule);
  const preFlightMs = effStartMs - config.preFlightWindowMs;
  const minutesTo = (ms: number) => Math.round((ms - Date.now()) / 60_000);
  const preFlight = () => {
    // After a sleep the check would come too late, and its result would be reported as the reason for the miss.
    if (Date.now() >= effStartMs || !isPlanned(programme)) return;
    runPreFlight(schedule).catch((error: unknown) =>
      console.error(`[scheduler] Pre-flight error for "${title}"`, error),
    );
  };
  const start = () => {
    startTimers.delete(id);
    void takeNextStep(programme);
  };
  cancelStartTimers(id);
  const timers = [setClockTimer(preFlightMs, preFlight), setClockTimer(effStartMs, start)];
  startTimers.set(id, { schedule, timers });
  if (preFlightMs > Date.now())
    console.log(`[scheduler] Pre-flight in ${minutesTo(preFlightMs)} min for "${title}"`);
  console.log(`[scheduler] Recording scheduled in ${minutesTo(effStartMs)} min: "${title}"`);
}

function cancelStartTimers(scheduleId: string): void {
  for (const timer of startTimers.get(scheduleId)?.timers ?? []) timer.cancel();
  startTimers.delete(scheduleId);
}

function cancelAllStartTimers(): void {
  for (const id of startTimers.keys()) cancelStartTimers(id);
}

/** Records a programme. Never rejects, because the recorder reports failures itself. */
async function record(programme: Programme, isCatchUp: boolean): Promise<void> {
  const { schedule, problem } = programme;
  const { title } = schedule;
  if (problem !== null) noteObstacles(programme);
  try {
    const source = resolveStreamUrl(schedule);
    if (!source.ok) {
      const what = isCatchUp ? 'catch up' : 'record';
      console.error(`[scheduler] Cannot ${what} "${title}" (${source.code}): ${source.message}`);
      programme.problem = source.code;
      if (source.code === 'DEVICE_UNREACHABLE' && !isLeftToOtherAgent(schedule)) watchMissingDevice();
      return;
    }
    const mayBeOld = isPartlyRecorded(programme) && !source.consumesTuner;
    const url = (mayBeOld && (await currentUrl(schedule))) || source.url;
    // ffmpeg can only say that nothing came.
    const failure = await warmTveForSchedule(schedule);
    if (failure !== null) programme.warning = failure.code;
    if (source.consumesTuner && getChannelCapability(schedule.channelNumber)?.drm)
      programme.warning = 'DRM_UNSUPPORTED';
    // The computer may have slept, or the warm-up may have taken long. The user may have signed out since.
    const leftMs = effectiveWindow(schedule).effEndMs - Date.now();
    if (leftMs > 0 && isWanted(programme)) await startRecording(schedule, url, leftMs);
  } catch (error) {
    console.error(
      `[scheduler] ${isCatchUp ? 'Catch-up recording' : 'Recording'} error for "${title}"`,
      error,
    );
  }
}

/**
 * Returns the channel's address in the lineup, or null. The backend no longer lists a programme of which a part was recorded,
 * and the household's playlist may have been replaced since then.
 */
async function currentUrl({ channelNumber, sourceType }: Schedule): Promise<string | null> {
  const lookup = await lookupChannelSource(channelNumber);
  return lookup.found && lookup.source.sourceType === sourceType ? lookup.source.url : null;
}

/** Returns false for a programme that is probably cancelled, although the backend is still asked about it at its start. */
function isPlanned(programme: Programme): boolean {
  return isWanted(programme) && !isProbablyCancelled(programme);
}

function viewOf({ schedule }: Programme): UpcomingSchedule {
  const { id, title, episodeTitle, channelNumber } = schedule;
  return { id, title, episodeTitle, channelNumber, ...effectiveWindow(schedule) };
}
