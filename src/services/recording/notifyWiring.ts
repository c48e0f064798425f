/**
 * Turns the recorder's outcomes into notifications, so that recorder and notifier need not know each other.
 */
import {
  notifyRecordingCompleted,
  notifyRecordingCutShort,
  notifyRecordingFailed,
  notifyTunerConflict,
} from '../notifications/raisers.js';
import { newsOf } from './losses.js';
import type { RecordingOutcome } from './outcome.js';
import { findAttempt, findProgramme, saveProgrammes } from './programmes.js';
import { onOutcome } from './recorder.js';

let listening = false;

export function startNotificationWiring(): void {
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
  const programme = findAttempt(outcome.recordingId)?.programme ?? findProgramme(outcome.scheduleId);
  if (programme === undefined) return;
  const news = newsOf(programme, outcome, Date.now());
  if (news === 'completed') notifyRecordingCompleted(outcome);
  if (news === 'cutShort') notifyRecordingCutShort({ ...outcome, capturedSec: outcome.durationSec });
  if (news === 'noTuner') notifyTunerConflict(outcome);
  if (news === 'failed') notifyRecordingFailed(outcome);
  if (news === null || news === 'completed') return;
  programme.toldLoss = news;
  saveProgrammes();
}
