/** Prepares a network before a recording opens it, so that the user hears in time that a sign-in is needed. */
import type { PreflightFailure } from '../recording/preFlight.js';
import type { Schedule } from '../recording/schedule.js';
import { isTveSourceType, tveNetworkIdOf } from '../tuners/channelSourceMap.js';
import { prepareNetwork } from './relay.js';

/** Returns null if the network is ready, and for schedules of other sources. Never rejects. */
export async function warmTveForSchedule(schedule: Schedule): Promise<PreflightFailure | null> {
  const { title, channelNumber, sourceType, streamUrl } = schedule;
  const id = isTveSourceType(sourceType) ? tveNetworkIdOf(streamUrl) : null;
  if (id === null) return null;
  const prepared = await prepareNetwork(id);
  if (prepared.ok) return null;
  const { reason, detail } = prepared;
  console.warn(`[tve] "${title}" from ${id}: ${reason} — ${detail}`);
  if (reason === 'needs_sign_in') {
    const message = `Channel ${channelNumber} needs your TV provider sign-in again. Open TV provider (Beta) on the recorder.`;
    return { code: 'TVE_SIGN_IN_REQUIRED', message };
  }
  const message = `Channel ${channelNumber} from your TV provider isn't playing: ${detail}`;
  return { code: 'TVE_UNAVAILABLE', message };
}
