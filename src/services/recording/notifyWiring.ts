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
import { willBeRetried } from './outcome.js';

let listening = false;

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
  switch (outcome.result) {
    case 'completed':
      notifyRecordingCompleted(outcome);
      break;
    case 'partial':
      notifyRecordingCutShort({ ...outcome, capturedSec: outcome.durationSec });
      break;
    case 'failed':
    case 'prevented': {
      // A recording that is retried every minute causes only one notification.
      const recordingId = willBeRetried(outcome) ? outcome.scheduleId : outcome.recordingId;
      if (outcome.code === 'NO_TUNER_AVAILABLE') notifyTunerConflict(outcome);
      else notifyRecordingFailed({ ...outcome, recordingId });
      break;
    }
  }
}
