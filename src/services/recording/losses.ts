/** Decides what the household is told about a recording: how it has ended, and what is missing. */
import type { Attempt, Loss, Programme } from './nextStep.js';
import { dueSinceMs, hasSaved, SLACK_MS } from './nextStep.js';
import type { RecordingOutcome } from './outcome.js';
import { effectiveWindow } from './schedule.js';

/** After so long, the household hears of a problem. This is a little less than the time between two polls. */
const LASTING_PROBLEM_MS = 50_000;

/**
 * Returns how many seconds of the programme's beginning are in no file; 0 when it is less than a minute. The time before this
 * agent knew the programme does not count. The loss belongs to the first file.
 */
export function missingAtStartSec(programme: Programme, attempt: Attempt): number {
  const before = programme.attempts.slice(0, programme.attempts.indexOf(attempt));
  const isFirst = before.every(({ keptUntilMs }) => keptUntilMs === null);
  const missingMs = attempt.begunAtMs - dueSinceMs(programme);
  return isFirst && missingMs > SLACK_MS ? Math.round(missingMs / 1000) : 0;
}

/** Returns what the household is told about the end of an attempt. It hears of each loss once. */
export function newsOf(
  programme: Programme,
  outcome: Pick<RecordingOutcome, 'recordingId' | 'result' | 'code' | 'durationSec' | 'willBeRetried'>,
  nowMs: number,
): Loss | 'completed' | null {
  const { wish, attempts, toldLoss } = programme;
  const { recordingId, result, code, durationSec, willBeRetried } = outcome;
  if (result === 'completed') return 'completed';
  if (toldLoss !== null) return null;
  if (code === 'NO_TUNER_AVAILABLE') return 'noTuner';
  const mayBeOver = willBeRetried && !isLasting(programme, attempts.at(-2)?.begunAtMs ?? nowMs, nowMs);
  if (result === 'partial') {
    // After a quit, nobody knows when the agent runs again.
    const mayGoOnSoon = mayBeOver && code !== 'AGENT_SHUTDOWN';
    return mayGoOnSoon && durationSec < SLACK_MS / 1000 ? null : 'cutShort';
  }
  if (wish === 'stopped' && durationSec < SLACK_MS / 1000) return null; // the user stopped it before there was a file
  // A part is saved if only the rest has failed. At its end, the household hears how much.
  const isPartSaved = attempts.some((one) => one.recordingId !== recordingId && hasSaved(one));
  return mayBeOver || isPartSaved ? null : 'failed';
}

/**
 * Returns true when a problem has lasted so long that the household should hear of it. A shorter one is often over at the next
 * attempt, and nothing is lost before the programme begins.
 */
export function isLasting({ schedule, knownSinceMs }: Programme, sinceMs: number, nowMs: number): boolean {
  const { startMs } = effectiveWindow(schedule);
  return nowMs - Math.max(sinceMs, startMs || sinceMs, knownSinceMs) >= LASTING_PROBLEM_MS;
}
