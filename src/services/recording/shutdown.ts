/** What a quit owes the backend: the end of every capture, and the tuner devices for another agent to take over. */
import { getApiClient } from '../../session/api.js';
import { failureMessage } from '../../session/http.js';
import { getAgentId } from '../core/userConfig.js';
import { settledWithin } from '../util/settledWithin.js';
import { ownedDeviceIds } from './deviceClaim.js';

/** The recorder, as far as a quit needs it. */
export interface CapturesInFlight {
  getActiveRecordings(): { recordingId: string }[];
  salvageForShutdown(recordingId: string): Promise<void>;
}

/** A backend that does not answer delays the quit by this much and no more; what was cut off is in the journal. */
const DEFAULT_TIMEOUT_MS = 2000;

export async function finalizeActiveRecordingsBeforeQuit(
  recorder: CapturesInFlight,
  capMs = DEFAULT_TIMEOUT_MS,
): Promise<void> {
  const captures = recorder.getActiveRecordings();
  if (captures.length === 0) return;
  console.log(`[shutdown] salvaging ${captures.length} in-flight recording(s)`);
  const salvage = async ({ recordingId }: { recordingId: string }) => {
    try {
      await recorder.salvageForShutdown(recordingId);
      console.log(`[shutdown] salvage done for ${recordingId}`);
    } catch (error) {
      console.warn(`[shutdown] salvage for ${recordingId} threw — ${failureMessage(error)}`);
    }
  };
  await settledWithin(Promise.all(captures.map(salvage)), capMs);
}

export async function releaseDeviceClaimsBeforeQuit(capMs = DEFAULT_TIMEOUT_MS): Promise<void> {
  const deviceIds = ownedDeviceIds();
  if (deviceIds.length === 0) return;
  console.log(`[shutdown] releasing ${deviceIds.length} device claim(s)`);
  const release = async () => {
    try {
      // Nothing else of a heartbeat may be in it, or the backend takes it for one and renews the claims.
      await getApiClient().post('/system/heartbeat', { agentId: getAgentId(), releasing: true, deviceIds });
      console.log('[shutdown] device claims released');
    } catch (error) {
      console.warn(`[shutdown] claim release threw — ${failureMessage(error)}`);
    }
  };
  await settledWithin(release(), capMs);
}
