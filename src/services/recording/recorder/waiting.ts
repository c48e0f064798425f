/**
 * Handles the recordings that get no tuner. The scheduler tries them again at each poll, and as soon as this agent gives a
 * tuner back. The household is told only when a later poll finds no tuner either.
 */
import { isLasting } from '../losses.js';
import type { Programme } from '../nextStep.js';
import { attemptWithoutFile } from '../nextStep.js';
import type { OutcomeCode, RecordingOutcome } from '../outcome.js';
import { saveProgrammes, stopTracking } from '../programmes.js';
import { postFailure, reportFailure } from './backendEvents.js';
import { emit } from './state.js';
import { isTunerExpected } from './tunerSlot.js';

let lastPollMs = 0;

/** Called when the scheduler polls. */
export function notePoll(): void {
  lastPollMs = Date.now();
}

/** Called when a programme gets no tuner. */
export async function waitForTuner(programme: Programme, reason: string): Promise<void> {
  const { id, title } = programme.schedule;
  const { sinceMs, isTold: wasTold } = programme.waiting ?? { sinceMs: Date.now(), isTold: false };
  // Only the time up to the last poll counts, because the guide may have moved the programme since.
  const hasWaited = isLasting(programme, sinceMs, lastPollMs);
  const isTold = wasTold || (hasWaited && !isTunerExpected(programme.schedule));
  console.warn(`[recorder] ${reason} — "${title}" is tried again when a tuner becomes free`);
  programme.problem = 'NO_TUNER_AVAILABLE';
  programme.waiting = { sinceMs, isTold };
  saveProgrammes();
  if (!isTold) return;
  if (!wasTold) {
    // The user may now cancel the programme. The next attempt asks the backend, but not each one after it.
    programme.isStartAnswered = false;
    announceNoStart(programme, { result: 'prevented', code: 'NO_TUNER_AVAILABLE', reason });
  }
  if (attemptWithoutFile(programme) !== undefined) await endAttemptWithoutFile(programme, reason);
  else if (!wasTold) await postFailure(id, reason);
}

/** Ends an attempt that has no file. */
export async function endAttemptWithoutFile(
  programme: Programme,
  reason: string,
  code?: OutcomeCode,
): Promise<void> {
  const attempt = attemptWithoutFile(programme);
  if (attempt === undefined) return;
  attempt.end = 'cutOff';
  attempt.endedAtMs = Date.now();
  await reportFailure(attempt, reason, code);
  stopTracking(attempt);
}

/** Tells the listeners that nothing was captured. */
export function announceNoStart(
  programme: Programme,
  how: Pick<RecordingOutcome, 'result' | 'code' | 'reason'>,
  deadlineAt?: number,
): void {
  const { id: scheduleId, title, channelNumber } = programme.schedule;
  programme.problem = how.code ?? null;
  emit('outcome', {
    scheduleId,
    title,
    channelNumber,
    ...how,
    recordingId: attemptWithoutFile(programme)?.recordingId ?? scheduleId,
    startedAtMs: Date.now(),
    filePath: '',
    durationSec: 0,
    expectedSec: deadlineAt && Math.ceil((deadlineAt - Date.now()) / 1000),
    sizeBytes: 0,
    willBeRetried: true,
  });
}
