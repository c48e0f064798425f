/**
 * Remembers the recordings that got no tuner. The scheduler tries them again at each poll, and as soon as this agent
 * gives a tuner back. Only when the next poll finds no tuner either, the household is told.
 */
import { config } from '../../../config.js';
import { presentId, stopTracking } from '../captureNotes.js';
import type { RecordingOutcome } from '../outcome.js';
import type { Schedule } from '../schedule.js';
import { forgetStartAnswer, reportFailure } from './backendEvents.js';
import type { Begun } from './state.js';
import { emit } from './state.js';
import { isTunerExpected } from './tunerSlot.js';

interface Refusal {
  /** When the recording first got no tuner, in epoch ms. */
  sinceMs: number;
  /** The recording that the backend has been told of. The next attempt continues it. */
  begun: Begun | null;
  isTold: boolean;
  /** Runs when there were no more attempts, because the programme is over or no longer scheduled. */
  expiry: NodeJS.Timeout;
}

const EXPIRY_MS = 2 * config.schedulerPollIntervalMs;
/** Nobody is told of a shorter wait, because a poll can follow the first attempt within seconds. */
const SHORT_WAIT_MS = config.schedulerPollIntervalMs / 2;

/** By schedule id. */
const refusals = new Map<string, Refusal>();

/** Called when a recording gets no tuner. `isPoll` is true when a poll has started this attempt. */
export async function refuse(
  schedule: Schedule,
  { begun = null, isPoll, reason }: { begun?: Begun | null; isPoll: boolean; reason: string },
): Promise<void> {
  const { id, title } = schedule;
  const wasTold = isRefusalTold(id);
  const sinceMs = refusals.get(id)?.sinceMs ?? Date.now();
  const hasWaited = Date.now() - sinceMs >= SHORT_WAIT_MS;
  const isTold = wasTold || (isPoll && hasWaited && !isTunerExpected(schedule));
  const known = begun ?? takeRefused(id);
  console.warn(`[recorder] ${reason} — "${title}" is tried again when a tuner becomes free`);
  remember(id, { sinceMs, begun: isTold ? null : known, isTold });
  emit('refused', { schedule, code: 'NO_TUNER_AVAILABLE' });
  if (!isTold) return;
  forgetStartAnswer(id); // the user may cancel the programme while it waits
  const told = { result: 'prevented', code: 'NO_TUNER_AVAILABLE', reason } as const;
  if (!wasTold) announceNoStart(schedule, known?.recordingId ?? id, told);
  if (known !== null) await endRefused(known, reason);
  else if (!wasTold) await reportFailure(id, reason);
}

/** Returns true when the household knows that the recording got no tuner. */
export function isRefusalTold(scheduleId: string): boolean {
  return refusals.get(scheduleId)?.isTold ?? false;
}

/** Returns the recording that a refused attempt left at the backend, for the next attempt. */
export function takeRefused(scheduleId: string): Begun | null {
  const refusal = refusals.get(scheduleId);
  const begun = refusal?.begun ?? null;
  if (refusal) refusal.begun = null;
  return begun;
}

/** Stops a recording that waits for a tuner. Returns false when it does not. */
export function cancelRefused(recordingId: string): boolean {
  for (const [scheduleId, { begun }] of refusals) {
    if (begun === null || presentId(begun.recordingId) !== presentId(recordingId)) continue;
    forgetRefusal(scheduleId);
    emit('stop', presentId(recordingId));
    void endRefused(begun, 'Stopped before a tuner was free');
    return true;
  }
  return false;
}

/** Called when the device has accepted a recording. */
export function forgetRefusal(scheduleId: string): void {
  clearTimeout(refusals.get(scheduleId)?.expiry);
  refusals.delete(scheduleId);
}

/** Tells the listeners that nothing was captured. */
export function announceNoStart(
  { id: scheduleId, title, channelNumber }: Schedule,
  recordingId: string,
  how: Pick<RecordingOutcome, 'result' | 'code' | 'reason'>,
  durationMs?: number,
): void {
  emit('outcome', {
    ...{ recordingId, scheduleId, title, channelNumber, ...how },
    startedAtMs: Date.now(),
    filePath: '',
    durationSec: 0,
    expectedSec: durationMs === undefined ? undefined : Math.ceil(durationMs / 1000),
    sizeBytes: 0,
    willBeRetried: true,
  });
}

function remember(scheduleId: string, refusal: Omit<Refusal, 'expiry'>): void {
  forgetRefusal(scheduleId);
  const expiry = setTimeout(() => {
    const begun = takeRefused(scheduleId);
    refusals.delete(scheduleId);
    if (begun !== null) void endRefused(begun, 'No tuner became free');
  }, EXPIRY_MS).unref();
  refusals.set(scheduleId, { ...refusal, expiry });
}

async function endRefused({ recordingId }: Begun, reason: string): Promise<void> {
  await reportFailure(recordingId, reason);
  stopTracking(recordingId);
}
