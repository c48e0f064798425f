/** Prepares a network before a recording opens it, so that a lapsed sign-in is told while somebody can still act on it. */
import type { Schedule } from '../recording/schedule.js';
import type { PreflightFailure } from '../recording/scheduler/preFlight.js';
import { isTveSourceType, tveNetworkIdOf } from '../tuners/channelSourceMap.js';
import { prepareNetwork } from './relay.js';

/** Null when the network is ready, or when the schedule is not of the TV provider. Never rejects. */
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
