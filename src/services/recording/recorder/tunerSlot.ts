/** Reserves a tuner for each capture. Recordings have priority over live viewers. */
import { yieldBackgroundTuners } from '../../tuners/backgroundTuners.js';
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { Occupancy } from '../../tuners/tunerChoice.js';
import { describeTune, HANDOVER_WAITS_MS, planTune, readTunerOccupancy } from '../../tuners/tunerChoice.js';
import { withTuner } from '../../tuners/tunerUrl.js';
import type { TunerUser } from '../../tuners/tunerUse.js';
import {
  freeTuner,
  getMaxConcurrentStreams,
  TunerUse,
  tunersInUse,
  tunerUses,
} from '../../tuners/tunerUse.js';
import type { Schedule } from '../schedule.js';

/** The address for a capture, and what to try next while the device refuses because all tuners are busy. */
export interface TunePlan {
  url: string;
  retries: TuneRetry[];
}

interface TuneRetry {
  url: string;
  waitMs: number;
  why: string;
  /** Called after the wait. When it returns false, there are no more attempts. */
  makeRoom?: () => Promise<boolean>;
}

/** A device's status page is about a second late. Viewers are not interrupted because of an older status. */
const STATUS_LAG_MS = 1000;
/**
 * The player of a stopped stream asks for it again immediately. For this time new streams are refused, so
 * that the recording gets the tuner.
 */
const GIVE_WAY_MS = 5000;

/** Reserves a tuner for the recording. Returns null when none is free and nobody gives way. */
export function reserveTuner(schedule: Schedule): TunerUse | null {
  yieldBackgroundTuners(`recording "${schedule.title}"`);
  return reserveFreeTuner(schedule) ?? (makeViewerGiveWay(schedule) ? reserveFreeTuner(schedule) : null);
}

export function describeBusyTuners(): string {
  const recordings = tunerUses('recording');
  const reserving = recordings.filter(({ state }) => state === 'askedFor').length;
  const streaming = tunerUses('live', 'raw', 'multiview').length;
  return `All tuners in use (pre-spawn) (${streaming} streaming, ${recordings.length - reserving} recording, ${reserving} reserving)`;
}

/** Counts and reserves without awaiting anything, so that simultaneous starts never share the last tuner. */
function reserveFreeTuner(schedule: Schedule): TunerUse | null {
  const user = tunerUserOf(schedule);
  return tunersInUse(user) < getMaxConcurrentStreams() ? new TunerUse(user) : null;
}

function makeViewerGiveWay(schedule: Schedule): boolean {
  const channel = freeTuner(tunerUserOf(schedule));
  if (channel === null) return false;
  console.log(
    `[recorder] Preempted live stream on channel ${channel} to free a tuner for "${schedule.title}"`,
  );
  return true;
}

/** A recording never gives way. */
function tunerUserOf({ title, channelNumber }: Schedule): TunerUser {
  return { purpose: 'recording', channel: channelNumber, label: `recording "${title}"` };
}

/**
 * Refuses new streams for a short time, by reserving all tuners that count as free. Other programs at home
 * use them, so the device is full although our own count is not.
 */
function closeToViewers(schedule: Schedule): void {
  const seats: TunerUse[] = [];
  for (let seat = reserveFreeTuner(schedule); seat !== null; seat = reserveFreeTuner(schedule))
    seats.push(seat);
  setTimeout(() => {
    for (const seat of seats) seat.leave();
  }, GIVE_WAY_MS).unref();
}

/**
 * Chooses a free tuner, so that simultaneous starts do not ask for the same one; otherwise the device
 * chooses.
 */
export function planCaptureTune(
  schedule: Schedule,
  autoUrl: string,
  ip: string,
  deviceBusy: Occupancy,
): TunePlan {
  const { title, channelNumber } = schedule;
  const needsAtsc3 = isAtsc3Channel(channelNumber);
  const choice = planTune({ ip, needsAtsc3, deviceBusy });
  if (choice.kind === 'none') freeTuner();
  const index = choice.kind === 'tuner' ? choice.index : null;
  console.log(`[recorder] "${title}" tuning ${describeTune(index)} — ${choice.reason}`);
  const handover = HANDOVER_WAITS_MS.map((waitMs) => ({
    url: autoUrl,
    waitMs,
    why: `no tuner was free yet for "${title}" — trying again`,
  }));
  const preempt = {
    url: autoUrl,
    waitMs: STATUS_LAG_MS,
    why: `the device still refuses "${title}" — looking for a live stream that can give way`,
    // Other programs at home may use tuners that the agent does not count.
    async makeRoom() {
      const nowBusy = await readTunerOccupancy(ip);
      if (planTune({ ip, needsAtsc3, deviceBusy: nowBusy }).kind !== 'none') return false;
      if (!makeViewerGiveWay(schedule)) return false;
      closeToViewers(schedule);
      return true;
    },
  };
  const named = index === null ? null : withTuner(autoUrl, index);
  if (named === null) return { url: autoUrl, retries: [...handover, preempt, ...handover] };
  const why = `tuner${index} refused "${title}" (busy) — retrying on /auto so the device can place it`;
  return { url: named, retries: [{ url: autoUrl, waitMs: 0, why }, preempt, ...handover] };
}
