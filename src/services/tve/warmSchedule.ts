/** Prepares a network before a recording opens it, so that the user hears in time that a sign-in is needed. */
import type { PreflightFailure } from '../recording/preFlight.js';
import { getActiveRecordings } from '../recording/recorder.js';
import type { Schedule } from '../recording/schedule.js';
import { isTveSourceType, tveNetworkIdOf } from '../tuners/channelSourceMap.js';
import { prepareNetwork } from './relay.js';

const SIGN_IN_REQUIRED = 'TVE_SIGN_IN_REQUIRED';

/** Returns null if the network is ready, and for schedules of other sources. Never rejects. */
export async function warmTveForSchedule(schedule: Schedule): Promise<PreflightFailure | null> {
  const { title, channelNumber } = schedule;
  const id = networkOf(schedule);
  if (id === null) return null;
  const prepared = await prepareNetwork(id);
  if (prepared.ok) return null;
  const { reason, detail } = prepared;
  console.warn(`[tve] "${title}" from ${id}: ${reason} — ${detail}`);
  if (reason === 'needs_sign_in') {
    const message = `Channel ${channelNumber} needs your TV provider sign-in again. Open TV provider (Beta) on the recorder.`;
    return { code: SIGN_IN_REQUIRED, message };
  }
  const message = `Channel ${channelNumber} from your TV provider isn't playing: ${detail}`;
  return { code: 'TVE_UNAVAILABLE', message };
}

/** Called when a network asks for a sign-in. Its running recordings get nothing more, and the household should read why. */
export function warnRecordingsOfSignIn(id: string): void {
  for (const { programme } of getActiveRecordings())
    if (networkOf(programme.schedule) === id) programme.warning = SIGN_IN_REQUIRED;
}

function networkOf({ sourceType, streamUrl }: Schedule): string | null {
  return isTveSourceType(sourceType) ? tveNetworkIdOf(streamUrl) : null;
}
