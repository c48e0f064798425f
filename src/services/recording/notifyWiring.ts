/**
 * Tells the household how recordings have ended, and keeps what it reads about each programme true. The recorder and the
 * notifier need not know each other.
 */
import { isQuitting } from '../../quit.js';
import { isSignedInAs } from '../../session/auth.js';
import { awakeMs, missReasonCodeFor } from '../core/sleepJournal.js';
import type { LossAlert } from '../notifications/raisers.js';
import {
  notifyMissed,
  notifyRecordingCompleted,
  notifyRecordingCutShort,
  notifyRecordingFailed,
  notifyTunerConflict,
  withdrawChannelUnavailable,
  withdrawLoss,
} from '../notifications/raisers.js';
import type { Facts, Loss } from './losses.js';
import { alertFor, newsOf, obstaclesUntilNow } from './losses.js';
import type { Programme } from './nextStep.js';
import type { RecordingOutcome } from './outcome.js';
import { allProgrammes, findProgramme, saveProgrammes } from './programmes.js';
import { getActiveRecordings, isProgrammeActive, on } from './recorder.js';
import { effectiveWindow } from './schedule.js';

let listening = false;
/** When the last account signed out; 0 when that was before the agent's start. */
let signedOutAtMs = 0;

export function startNotificationWiring(): void {
  if (listening) return;
  listening = true;
  on('received', tellOfLosses);
  on('outcome', tellOfOutcome);
  console.log('[notifyWiring] Listening for recording outcomes');
}

/**
 * Compares the record of each programme with what the household has read about it, and tells, corrects or withdraws. Called
 * whenever a record may have changed: at every poll, when something is received, and when a recording has ended.
 */
export function tellOfLosses(): void {
  for (const programme of allProgrammes()) {
    try {
      tellOfLoss(programme);
    } catch (error) {
      console.error('[notifyWiring] failed to notify of a loss', error);
    }
  }
  saveProgrammes();
}

/** Notes what has kept the programme from being recorded. Called at every poll, and before the next attempt forgets the reason. */
export function noteObstacles(programme: Programme, facts = factsOf(programme)): void {
  programme.obstacles = obstaclesUntilNow(programme, facts);
}

export function noteSignOut(): void {
  signedOutAtMs = Date.now();
}

function tellOfOutcome(outcome: RecordingOutcome): void {
  try {
    if (outcome.result === 'completed') notifyRecordingCompleted(outcome);
  } catch (error) {
    console.error('[notifyWiring] failed to notify for an outcome', error);
  }
  tellOfLosses();
}

function tellOfLoss(programme: Programme): void {
  const facts = factsOf(programme);
  if (facts.receivedUntilMs !== null) withdrawChannelUnavailable(programme.schedule);
  noteObstacles(programme, facts);
  const news = newsOf(programme, facts);
  if (news === 'asBefore') return;
  const { schedule, toldLoss, wish, attempts } = programme;
  const kind = news === 'nothing' ? null : alertFor(news, programme);
  if (toldLoss !== null && toldLoss.kind !== kind) {
    withdrawLoss(toldLoss, schedule.title);
    programme.toldLoss = null;
  }
  const isOver = effectiveWindow(schedule).effEndMs <= facts.nowMs;
  programme.isMissed = kind !== null && kind !== 'cutShort' && isOver && wish !== 'stopped';
  if (news === 'nothing' || kind === null) return;
  const ofRecording = kind === 'failed' || kind === 'cutShort';
  const id = (ofRecording && attempts.at(-1)?.recordingId) || schedule.id;
  programme.toldLoss ??= { kind, id };
  notify(programme.toldLoss, programme, news);
}

/** Tells of a loss, or corrects the alert that has already told of it. */
function notify(
  { kind, id }: LossAlert,
  { schedule }: Programme,
  { savedSec, expectedSec, code }: Loss,
): void {
  const { title, channelNumber } = schedule;
  const airedAtMs = effectiveWindow(schedule).startMs;
  if (kind === 'missed') notifyMissed({ scheduleId: id, title, channelNumber, reasonCode: code, airedAtMs });
  if (kind === 'noTuner') notifyTunerConflict({ scheduleId: id, title });
  if (kind === 'failed') notifyRecordingFailed({ recordingId: id, title, code });
  if (kind === 'cutShort')
    notifyRecordingCutShort({ recordingId: id, title, capturedSec: savedSec, expectedSec, code });
}

function factsOf(programme: Programme): Facts {
  const { id } = programme.schedule;
  const nowMs = Date.now();
  const isReceiving = getActiveRecordings().some(
    ({ scheduleId, isFileMade }) => scheduleId === id && isFileMade,
  );
  return {
    nowMs,
    isActive: isProgrammeActive(programme),
    receivedUntilMs: isReceiving ? nowMs : null,
    isQuitting: isQuitting(),
    signedOutSinceMs: isSignedInAs(programme.account) ? null : signedOutAtMs,
    isMoved: findProgramme(id) !== programme,
    awakeMs: awakeMs(),
    whyAway: missReasonCodeFor,
  };
}
