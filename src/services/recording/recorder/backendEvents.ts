/**
 * Tells the backend when recordings start or fail. Finished captures are reported through
 * `pendingCompletions`.
 */
import { getApiClient } from '../../../session/api.js';
import { failedBody, failedStatus, failureMessage } from '../../../session/http.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord } from '../../util/records.js';
import { noteEnd } from '../captureNotes.js';

/** Returns the response's body. Rejects when there was no response or an error status. */
export async function postRecordingEvent(endpoint: string, body: JsonRecord): Promise<JsonRecord> {
  const sent = JSON.stringify(body);
  console.log(`[recorder] → POST ${endpoint}: ${sent}`);
  try {
    const { status, data } = await getApiClient().post(endpoint, body);
    console.log(`[recorder] ← ${endpoint} OK status=${status} data=${JSON.stringify(data)}`);
    return asRecord(data);
  } catch (error) {
    const answer = JSON.stringify(failedBody(error));
    console.error(
      `[recorder] ← ${endpoint} FAILED status=${failedStatus(error)} data=${answer} message=${failureMessage(error)} sent=${sent}`,
    );
    throw error;
  }
}

/**
 * Reports a failure. Never rejects: if the backend does not hear of it, the next reconciliation settles the
 * row.
 */
export async function reportFailure(recordingId: string, error: string, errorCode?: string): Promise<void> {
  try {
    await postRecordingEvent('/api/recordings/fail', {
      recording_id: recordingId,
      error,
      ...(errorCode !== undefined && { errorCode }),
    });
    noteEnd(recordingId);
  } catch (failure) {
    const isOver = [404, 409].includes(failedStatus(failure) ?? 0);
    if (isOver) noteEnd(recordingId);
  }
}
