/** Tells the backend at quit how the running captures ended and which tuner devices another agent may use. */
import { failureMessage } from '../../session/http.js';
import { settledWithin } from '../../util/settledWithin.js';
import { ownedDeviceIds, releaseDevices } from './deviceClaim.js';
import { getActiveRecordings, salvageForShutdown } from './recorder.js';

/**
 * The longest time that an unresponsive backend can delay the quit. Reports that were not sent are in the
 * journal.
 */
const DEFAULT_TIMEOUT_MS = 2000;

export async function finalizeActiveRecordingsBeforeQuit(capMs = DEFAULT_TIMEOUT_MS): Promise<void> {
  const captures = getActiveRecordings();
  if (captures.length === 0) return;
  console.log(`[shutdown] salvaging ${captures.length} in-flight recording(s)`);
  const salvage = async ({ recordingId }: { recordingId: string }) => {
    try {
      await salvageForShutdown(recordingId);
      console.log(`[shutdown] salvage done for ${recordingId}`);
    } catch (error) {
      console.warn(`[shutdown] salvage for ${recordingId} threw — ${failureMessage(error)}`);
    }
  };
  await settledWithin(Promise.all(captures.map(salvage)), capMs);
}

export async function releaseDeviceClaimsBeforeQuit(capMs = DEFAULT_TIMEOUT_MS): Promise<void> {
  const { length } = ownedDeviceIds();
  if (length === 0) return;
  console.log(`[shutdown] releasing ${length} device claim(s)`);
  const release = async () => {
    try {
      await releaseDevices();
      console.log('[shutdown] device claims released');
    } catch (error) {
      console.warn(`[shutdown] claim release threw — ${failureMessage(error)}`);
    }
  };
  await settledWithin(release(), capMs);
}
