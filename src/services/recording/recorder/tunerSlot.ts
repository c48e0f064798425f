/** Reserves a tuner for each capture. Recordings have priority over live viewers. */
import { setTimeout as delay } from 'node:timers/promises';
import { yieldBackgroundTuners } from '../../tuners/backgroundTuners.js';
import { getPrimaryDevice, isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { Occupancy, TuneChoice, TunerNeed } from '../../tuners/tunerChoice.js';
import {
  describeTune,
  freeTunerFor,
  getReceivedChannels,
  HANDOVER_WAITS_MS,
  makeIdleTunerGiveWay,
  planTune,
  readTunerOccupancy,
  STATUS_LAG_MS,
} from '../../tuners/tunerChoice.js';
import { withTuner } from '../../tuners/tunerUrl.js';
import type { TunerUser } from '../../tuners/tunerUse.js';
import {
  getMaxConcurrentStreams,
  isTunerChangingHands,
  TunerUse,
  tunersInUse,
  tunerUses,
} from '../../tuners/tunerUse.js';
import type { Programme } from '../nextStep.js';
import { isInEndPadding, isOnAir, mayInterruptViewer } from '../nextStep.js';
import type { Schedule } from '../schedule.js';
import { scheduleConsumesTuner } from '../streamSource.js';
import type { ActiveRecording } from './state.js';
import { activeRecordings, findByProgramme, getActiveRecordings, resuming } from './state.js';

/**
 * The player of a stopped stream asks for it again immediately. For this time new streams are refused, so
 * that the recording gets the tuner.
 */
const GIVE_WAY_MS = 5000;
/** How long new streams are refused when another agent needs the tuner. It may not ask again before its next poll. */
const GIVE_WAY_TO_OTHERS_MS = 65_000;
/** How often the status page is read until it shows a tuner that has just been given back. */
const HANDOVER_LOOKS = 3;
/** A viewer keeps the tuner when a recording ends within this time. */
const ENDING_SOON_MS = 2000;
/** If a running recording ends so soon after the next programme has begun, the household is not told of a lack of tuners yet. */
const OVERLAP_MS = 600_000;

/** Reserves a tuner for the recording. Returns null when none is free and nobody gives way. */
export function reserveTuner(programme: Programme): TunerUse | null {
  const { schedule } = programme;
  resuming.delete(programme); // from here on, its own use counts
  const awaited = [...resuming].filter((one) => scheduleConsumesTuner(one.schedule)).length;
  if (awaited > 0 && tunersInUse(tunerUserOf(programme)) + awaited >= getMaxConcurrentStreams()) return null;
  yieldBackgroundTuners(`recording "${schedule.title}"`);
  const free = reserveFreeTuner(programme);
  if (free !== null || isRecordingOverBy(Date.now() + ENDING_SOON_MS)) return free;
  return makeOthersGiveWay(programme) ? reserveFreeTuner(programme) : null;
}

/**
 * Returns true when a running recording gives its tuner back by the time the programme begins, or soon after. One that the
 * device has refused may fail in a moment.
 */
export function isTunerExpected({ startTime }: Pick<Schedule, 'startTime'>): boolean {
  return (
    isRecordingOverBy(Date.parse(startTime) + OVERLAP_MS) ||
    getActiveRecordings().some(({ isRefused }) => isRefused)
  );
}

function isRecordingOverBy(timeMs: number): boolean {
  return getActiveRecordings().some(({ tunerUse, deadlineAt }) => tunerUse !== null && deadlineAt <= timeMs);
}

export function describeBusyTuners(): string {
  const recordings = tunerUses('recording');
  const reserving = recordings.filter(({ state }) => state === 'askedFor').length;
  const streaming = tunerUses('live', 'raw', 'multiview').length;
  return `All tuners in use (pre-spawn) (${streaming} streaming, ${recordings.length - reserving} recording, ${reserving} reserving)`;
}

/** Counts and reserves without awaiting anything, so that simultaneous starts never share the last tuner. */
function reserveFreeTuner(programme: Programme): TunerUse | null {
  const user = tunerUserOf(programme);
  return tunersInUse(user) < getMaxConcurrentStreams() ? new TunerUse(user) : null;
}

function makeOthersGiveWay(programme: Programme): boolean {
  const { schedule } = programme;
  const nowMs = Date.now();
  if (yieldBackgroundTuners(`recording "${schedule.title}"`) > 0) return true; // a scan may have begun since the reservation
  if (!mayInterruptViewer(programme, nowMs)) return false;
  const running = activeRecordings.size;
  const claimant = { ...tunerUserOf(programme), isOnAir: isOnAir(programme, nowMs) };
  const channel = freeTunerFor(needOf(schedule.channelNumber), claimant);
  if (channel === null) return false;
  if (activeRecordings.size < running) return true; // a recording in its end padding gave way, and no viewer
  programme.interruptedAtMs = nowMs;
  console.log(
    `[recorder] Preempted live stream on channel ${channel} to free a tuner for "${schedule.title}"`,
  );
  return true;
}

/**
 * Called for a programme that another agent of the household records. If that agent gets no tuner, one user of this agent gives
 * way as for a recording here.
 */
export async function giveWayToOtherAgent(programme: Programme): Promise<void> {
  const { channelNumber } = programme.schedule;
  const viewers = tunerUses('live', 'raw', 'multiview');
  if (viewers.length === 0 || !(await isDeviceFull(channelNumber))) return;
  const received = getReceivedChannels(needOf(channelNumber).ip).filter((one) => one === channelNumber);
  const isRecorded = received.length > viewers.filter(({ user }) => user.channel === channelNumber).length;
  if (!isRecorded && makeOthersGiveWay(programme)) closeToViewers(programme, GIVE_WAY_TO_OTHERS_MS);
}

/** A recording gives way only in its end padding. */
function tunerUserOf(programme: Programme): TunerUser {
  const { title, channelNumber } = programme.schedule;
  return {
    purpose: 'recording',
    channel: channelNumber,
    label: `recording "${title}"`,
    demand: () => (isInEndPadding(programme, Date.now()) ? { by: 'endPadding', since: 0 } : undefined),
    giveUp: () => {
      console.log(`[recorder] "${title}" is over — its end padding gives its tuner to another programme`);
      findByProgramme(programme)?.end();
    },
  };
}

/**
 * Refuses new streams for a short time, by reserving all tuners that count as free. Other programs at home
 * use them, so the device is full although our own count is not.
 */
function closeToViewers(programme: Programme, forMs = GIVE_WAY_MS): void {
  const seats: TunerUse[] = [];
  for (let seat = reserveFreeTuner(programme); seat !== null; seat = reserveFreeTuner(programme))
    seats.push(seat);
  setTimeout(() => {
    for (const seat of seats) seat.leave();
  }, forMs).unref();
}

/**
 * Returns the address of the channel on a free tuner, so that simultaneous starts do not ask for the same one; otherwise the
 * device chooses.
 */
export function planCaptureTune(schedule: Schedule, streamUrl: string, deviceBusy: Occupancy): string {
  const { title, channelNumber } = schedule;
  const choice = planFor(channelNumber, deviceBusy);
  if (choice.kind === 'none') makeIdleTunerGiveWay(needOf(channelNumber));
  const index = choice.kind === 'tuner' ? choice.index : null;
  console.log(`[recorder] "${title}" tuning ${describeTune(index)} — ${choice.reason}`);
  return index === null ? streamUrl : (withTuner(streamUrl, index) ?? streamUrl);
}

/** Returns true when no tuner of the device is free for the channel, whichever programs use them. */
export async function isDeviceFull(channel: string): Promise<boolean> {
  return planFor(channel, await readDeviceBusy()).kind === 'none';
}

/** Returns the tuners that the device reports as busy; null when it does not answer in time. */
export function readDeviceBusy(): Promise<Occupancy> {
  return readTunerOccupancy(getPrimaryDevice()?.ip ?? '');
}

function planFor(channel: string, deviceBusy: Occupancy): TuneChoice {
  return planTune({ ...needOf(channel), deviceBusy });
}

function needOf(channel: string): TunerNeed {
  return { ip: getPrimaryDevice()?.ip ?? '', needsAtsc3: isAtsc3Channel(channel) };
}

/**
 * Called when the device has refused a capture. Yields when it is time for another attempt, with its reason for the log. After
 * the last one, returns whether the device has no free tuner.
 */
export async function* tuneAgain(recording: ActiveRecording): AsyncGenerator<string, { isFull: boolean }> {
  const { programme, title, channelNumber, tunerUse } = recording;
  const tuner = tunerUse?.tuner ?? null;
  if (tuner !== null) yield `tuner${tuner} refused "${title}" — retrying on /auto so the device can place it`;
  yield* waitForHandover(title);
  if (await staysFull(channelNumber)) {
    // Other programs at home may use tuners that the agent does not count.
    if (!activeRecordings.has(recording) || !makeOthersGiveWay(programme)) return { isFull: true };
    closeToViewers(programme);
    yield `a live stream or end padding gives its tuner to "${title}"`;
    yield* waitForHandover(title);
    if (await staysFull(channelNumber)) return { isFull: true };
  }
  yield `the device reports a free tuner for "${title}" — trying once more`;
  const hasFreeTuner = planFor(channelNumber, await readDeviceBusy()).kind === 'tuner';
  if (hasFreeTuner) programme.warning ??= 'NO_SIGNAL'; // otherwise, the device would not have refused again
  return { isFull: false };
}

/** Returns true when the device has no free tuner. If this agent has just given one back, waits until the device shows it. */
async function staysFull(channel: string): Promise<boolean> {
  for (let look = 1; ; look += 1) {
    await delay(STATUS_LAG_MS, undefined, { ref: false });
    if (!(await isDeviceFull(channel))) return false;
    if (!isTunerChangingHands() || look === HANDOVER_LOOKS) return true;
  }
}

async function* waitForHandover(title: string): AsyncGenerator<string, void> {
  for (const waitMs of HANDOVER_WAITS_MS) {
    await delay(waitMs, undefined, { ref: false });
    yield `the device refused "${title}" — trying again`;
  }
}
