/** Grants each capture a tuner of the household, or says why it gets none. Recordings outrank live viewing. */
import {
  getAvailableTunerCount,
  getMaxConcurrentStreams,
  reclaimWarmTuners,
  stopIdlestStream,
} from '../../live/streamer.js';
import { yieldBackgroundTuners } from '../../tuners/backgroundTuners.js';
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { Occupancy } from '../../tuners/tunerChoice.js';
import { describeTune, HANDOVER_WAITS_MS, planTune, readTunerOccupancy } from '../../tuners/tunerChoice.js';
import { withTuner } from '../../tuners/tunerUrl.js';
import type { Schedule } from '../schedule.js';
import { tunerRecordingCount, tunerReservations } from './state.js';

/** Where a capture tunes, and what it tries next while the device refuses for want of a tuner. */
export interface TunePlan {
  url: string;
  retries: TuneRetry[];
}

interface TuneRetry {
  url: string;
  waitMs: number;
  why: string;
  /** Asked after the wait; false ends the attempts. */
  makeRoom?: () => Promise<boolean>;
}

/** A device's status page tells of a change about a second late: before that nobody's stream is ended on its word. */
const STATUS_LAG_MS = 1000;
/** The player of a stream that gave way asks for it again at once; by then the recording must have the tuner. */
const GIVE_WAY_MS = 5000;

/** Reserves a tuner until the capture runs and is counted itself; else answers why there is none. */
export function reserveTuner({ id, title }: Schedule): string | null {
  yieldBackgroundTuners(`recording "${title}"`);
  if (reserveTunerSlot(id)) return null;
  if (tunersInUse().live > 0 && preemptLiveStream(title) && reserveTunerSlot(id)) return null;
  const { live, recording, reserving } = tunersInUse();
  return `All tuners in use (pre-spawn) (${live} streaming, ${recording} recording, ${reserving} reserving)`;
}

/** Counts and claims in one step: schedules that start together never share the last tuner. */
function reserveTunerSlot(scheduleId: string): boolean {
  const { live, recording, reserving } = tunersInUse();
  if (live + recording + reserving >= getMaxConcurrentStreams()) return false;
  tunerReservations.add(scheduleId);
  return true;
}

function preemptLiveStream(title: string): boolean {
  const preempted = stopIdlestStream();
  if (preempted === null) return false;
  console.log(`[recorder] Preempted live stream on channel ${preempted} to free a tuner for "${title}"`);
  return true;
}

/** The device is full although the agent's own count is not: for a while the count is made to say so too. */
function closeToViewers(scheduleId: string): void {
  const seats: string[] = [];
  for (let seat = `${scheduleId}+`; reserveTunerSlot(seat); seat += '+') seats.push(seat);
  setTimeout(() => {
    for (const seat of seats) tunerReservations.delete(seat);
  }, GIVE_WAY_MS).unref();
}

function tunersInUse(): { live: number; recording: number; reserving: number } {
  return {
    live: getMaxConcurrentStreams() - getAvailableTunerCount(),
    recording: tunerRecordingCount(),
    reserving: tunerReservations.size,
  };
}

/** Names a tuner that is free, so that tunes started together do not meet at one; else the device chooses. */
export function planCaptureTune(
  { id, title, channelNumber }: Schedule,
  autoUrl: string,
  ip: string,
  deviceBusy: Occupancy,
): TunePlan {
  const needsAtsc3 = isAtsc3Channel(channelNumber);
  const choice = planTune({ ip, needsAtsc3, deviceBusy });
  if (choice.kind === 'none') reclaimWarmTuners(1);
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
    // Other programs at home take tuners that the agent does not count.
    async makeRoom() {
      const nowBusy = await readTunerOccupancy(ip);
      if (planTune({ ip, needsAtsc3, deviceBusy: nowBusy }).kind !== 'none') return false;
      if (!preemptLiveStream(title)) return false;
      closeToViewers(id);
      return true;
    },
  };
  const named = index === null ? null : withTuner(autoUrl, index);
  if (named === null) return { url: autoUrl, retries: [...handover, preempt, ...handover] };
  const why = `tuner${index} refused "${title}" (busy) — retrying on /auto so the device can place it`;
  return { url: named, retries: [{ url: autoUrl, waitMs: 0, why }, preempt, ...handover] };
}
