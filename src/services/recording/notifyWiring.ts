/**
 * Turns the recorder's outcomes into notifications, so that recorder and notifier need not know each other.
 */

import {
  notifyRecordingCompleted,
  notifyRecordingCutShort,
  notifyRecordingFailed,
  notifyTunerConflict,
} from '../notifications/raisers.js';
import type { OutcomeSource, RecordingOutcome } from './outcome.js';

let listening = false;
/** The schedules of which a part was saved. */
const partlySaved = new Set<string>();
/** The schedules of which an attempt failed. */
const failedBefore = new Set<string>();

export function startNotificationWiring(onOutcome: OutcomeSource): void {
  if (listening) return;
  listening = true;
  onOutcome((outcome) => {
    try {
      notifyOf(outcome);
    } catch (error) {
      console.error('[notifyWiring] failed to notify for an outcome', error);
    }
  });
  console.log('[notifyWiring] Listening for recording outcomes');
}

function notifyOf(outcome: RecordingOutcome): void {
  const { scheduleId, willBeRetried } = outcome;
  // A recording that is retried every minute causes only one notification.
  const recordingId = willBeRetried ? scheduleId : outcome.recordingId;
  switch (outcome.result) {
    case 'completed':
      notifyRecordingCompleted(outcome);
      break;
    case 'partial':
      partlySaved.add(scheduleId);
      notifyRecordingCutShort({ ...outcome, recordingId, capturedSec: outcome.durationSec });
      break;
    case 'failed':
    case 'prevented':
      if (outcome.code === 'NO_TUNER_AVAILABLE') notifyTunerConflict(outcome);
      else if (!partlySaved.has(scheduleId) && !isFirstOfSeveral(outcome))
        notifyRecordingFailed({ ...outcome, recordingId });
      break;
  }
}

/** Returns true for the first failure of a capture if there will be another attempt, which often succeeds seconds later. */
function isFirstOfSeveral({ scheduleId, result, willBeRetried }: RecordingOutcome): boolean {
  const isFirst = !failedBefore.has(scheduleId);
  failedBefore.add(scheduleId);
  return isFirst && willBeRetried && result === 'failed';
}
