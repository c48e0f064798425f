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
import { describeTune, planTune, withTuner } from '../../tuners/tunerChoice.js';
import type { Schedule } from '../schedule.js';
import { tunerRecordingCount, tunerReservations } from './state.js';

/** Where a capture tunes, and what it tries next while the device refuses for want of a tuner. */
export interface TunePlan {
  url: string;
  retries: { url: string; waitMs: number; why: string }[];
}

/** A device lets a tuner go only some 300 ms after its last viewer has left. */
const HANDOVER_WAITS_MS = [400, 800];

/** Reserves a tuner until the capture runs and is counted itself; else answers why there is none. */
export function reserveTuner({ id, title }: Schedule): string | null {
  yieldBackgroundTuners(`recording "${title}"`);
  if (reserveTunerSlot(id)) return null;
  const preempted = tunersInUse().live > 0 ? stopIdlestStream() : null;
  if (preempted !== null) {
    console.log(`[recorder] Preempted live stream on channel ${preempted} to free a tuner for "${title}"`);
    if (reserveTunerSlot(id)) return null;
  }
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

function tunersInUse(): { live: number; recording: number; reserving: number } {
  return {
    live: getMaxConcurrentStreams() - getAvailableTunerCount(),
    recording: tunerRecordingCount(),
    reserving: tunerReservations.size,
  };
}

/** Names a tuner that is free, so that tunes started together do not meet at one; else the device chooses. */
export function planCaptureTune(
  { title, channelNumber }: Schedule,
  autoUrl: string,
  ip: string,
  deviceBusy: Occupancy,
): TunePlan {
  const choice = planTune({ ip, needsAtsc3: isAtsc3Channel(channelNumber), deviceBusy });
  if (choice.kind === 'none') reclaimWarmTuners(1);
  const index = choice.kind === 'tuner' ? choice.index : null;
  console.log(`[recorder] "${title}" tuning ${describeTune(index)} — ${choice.reason}`);
  const named = index === null ? null : withTuner(autoUrl, index);
  if (named !== null) {
    const why = `tuner${index} refused "${title}" (busy) — retrying on /auto so the device can place it`;
    return { url: named, retries: [{ url: autoUrl, waitMs: 0, why }] };
  }
  const why = `no tuner was free yet for "${title}" — trying again`;
  return { url: autoUrl, retries: HANDOVER_WAITS_MS.map((waitMs) => ({ url: autoUrl, waitMs, why })) };
}
