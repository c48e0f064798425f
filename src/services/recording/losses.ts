/**
 * Says what of a programme is lost, and what the household should read about that. Both follow from the programme's record.
 *
 * While the rest can still be recorded, the household only hears of a lack of tuners, of the drive or of space, because it can
 * do something about that. It hears of everything else when nothing more can follow. What it has read before is then corrected
 * or withdrawn.
 */
import type { LossAlert } from '../notifications/raisers.js';
import type { Attempt, Obstacle, Programme } from './nextStep.js';
import { hasSaved, isPartlyRecorded, isWanted, SLACK_MS } from './nextStep.js';
import { OUTCOME_CODES } from './outcome.js';
import { effectiveWindow } from './schedule.js';

/** What is lost of a programme. The times leave out its padding. */
export interface Loss {
  savedSec: number;
  expectedSec: number;
  /** What has cost the most; undefined when that is unknown. */
  code: string | undefined;
}

/** What the record does not say. */
export interface Facts {
  nowMs: number;
  /** True while the programme is being recorded, or its recording is being started. */
  isActive: boolean;
  /** The time up to which a running recording of the schedule has received something; null when there is none. */
  receivedUntilMs: number | null;
  isQuitting: boolean;
  /** Since when the programme's account is signed out, so that nothing more is recorded for it; null while it is signed in. */
  signedOutSinceMs: number | null;
  /** True when the guide has moved the programme, and its new time has a record of its own. */
  isMoved: boolean;
  /** How long the agent has been running since its start or the last sleep. */
  awakeMs: number;
  /** Returns why the agent was off or asleep in that time; null when it was not. */
  whyAway(fromMs: number, toMs: number): string | null;
}

interface Span {
  fromMs: number;
  toMs: number;
}

/** How long it may take until a programme is recorded that was on when this agent heard of it. */
const LATE_START_MS = 30_000;
/** Until somebody has seen its file, a shorter recording counts as nothing, because ffmpeg waits 30 s for a channel to send. */
export const SHORTEST_UNSEEN_SEC = 35;
/** After so long, the household hears of a problem. This is a little less than the time between two polls. */
const LASTING_PROBLEM_MS = 50_000;
const NO_ROOM = ['RECORDINGS_VOLUME_ABSENT', 'INSUFFICIENT_DISK_SPACE', 'DISK_FULL_RUNTIME'];
/** These reasons only say that nothing was saved. */
const VAGUE = ['FFMPEG_FAILED', 'SPAWN_FAILED', 'NO_OUTPUT_FILE'];

/**
 * Returns what the household should read about the programme from now on: of a loss, of `nothing`, or the same `asBefore`.
 */
export function newsOf(programme: Programme, facts: Facts): Loss | 'nothing' | 'asBefore' {
  const { schedule, toldLoss, waiting } = programme;
  const { nowMs, isActive, receivedUntilMs, isMoved } = facts;
  const isOn = isMoved || nowMs < effectiveWindow(schedule).endMs; // otherwise, only padding is recorded
  if (receivedUntilMs !== null && isOn && toldLoss !== null && toldLoss.kind !== 'cutShort') return 'nothing';
  if (isMoved || isGivenUp(programme) || isUnsettled(programme, isActive)) return 'asBefore';
  const loss = lossOf(programme, receivedUntilMs);
  const problem = problemOf(programme, facts);
  // Nothing new is told right after a start or a sleep. The clock may be hours ahead until it is set from the network, and a problem
  // may be over, which the next attempt shows.
  const isJustAwake = facts.awakeMs < LASTING_PROBLEM_MS && !facts.isQuitting;
  if (isJustAwake && loss !== null && toldLoss === null) return 'asBefore';
  if (isLast(programme, facts)) return loss ?? 'nothing';
  if (!isOn || loss === null || problem === null || toldLoss !== null || isActive) return 'asBefore';
  const isStuck =
    (problem === 'NO_TUNER_AVAILABLE' && waiting?.isTold) ||
    (NO_ROOM.includes(problem) && isLasting(programme, savedUntilMs(programme), nowMs));
  return isStuck ? { ...loss, code: problem } : 'asBefore';
}

/** Returns which alert tells of a loss. One that says that nothing was saved stays until more than a minute is saved. */
export function alertFor({ savedSec, code }: Loss, { toldLoss }: Programme): LossAlert['kind'] {
  const told = toldLoss?.kind ?? 'cutShort';
  if (told !== 'cutShort' && savedSec * 1000 <= SLACK_MS) return told;
  if (savedSec > 0) return 'cutShort';
  if (code === 'NO_TUNER_AVAILABLE') return 'noTuner';
  return OUTCOME_CODES.some((known) => known === code) ? 'failed' : 'missed';
}

/**
 * Returns what is lost of the programme if nothing more is recorded; null when hardly a minute is missing. What another agent of
 * the household could record is not lost. `receivedUntilMs` is for a recording that is running.
 */
export function lossOf(programme: Programme, receivedUntilMs: number | null = null): Loss | null {
  const saved = savedParts(programme, receivedUntilMs);
  const due = { fromMs: dueSinceMs(programme, saved), toMs: effectiveWindow(programme.schedule).endMs };
  const unsaved = saved.reduce(without, [due]);
  const savedMs = lengthOf([due]) - lengthOf(unsaved);
  const missing = programme.byAnother
    .map(({ fromMs, toMs }) => ({ fromMs, toMs: toMs ?? Number.POSITIVE_INFINITY }))
    .reduce(without, savedMs > 0 ? unsaved : missingUntilStop(programme, unsaved));
  const costs = costsOf(programme, missing);
  const lostMs = [...costs.values()].reduce((sum, ms) => sum + ms, 0);
  const isAllLost = lostMs > 0 && lostMs === lengthOf([due]);
  if (!isAllLost && !(lostMs > SLACK_MS)) return null; // also without valid times
  const [worst] = [...costs].sort(([, a], [, b]) => b - a);
  return {
    savedSec: Math.round(savedMs / 1000),
    expectedSec: Math.round((savedMs + lostMs) / 1000),
    code: reasonOf(programme, worst?.[0] ?? null, savedMs > 0),
  };
}

/**
 * Returns the programme's obstacles up to now. Called at every poll and at the end of every recording, while the reasons are
 * known.
 */
export function obstaclesUntilNow(programme: Programme, facts: Facts): Obstacle[] {
  const { nowMs, signedOutSinceMs } = facts;
  const problem = problemOf(programme, facts);
  if (signedOutSinceMs === null || signedOutSinceMs >= nowMs) return explain(programme, facts, problem);
  // A sign-out explains only what was missed after it.
  const obstacles = explain(programme, { ...facts, nowMs: signedOutSinceMs }, programme.problem);
  return explain({ ...programme, obstacles }, facts, problem);
}

/** Adds the obstacle that explains the time since the last one. */
function explain(programme: Programme, facts: Facts, problem: string | null): Obstacle[] {
  const { schedule, attempts, obstacles } = programme;
  const { nowMs, isActive, receivedUntilMs } = facts;
  const { startMs, endMs } = effectiveWindow(schedule);
  const last = obstacles.at(-1);
  const before = obstacles.slice(0, -1);
  const fromMs = Math.max(startMs, last?.untilMs ?? 0);
  const toMs = Math.min(endMs, nowMs);
  if (!(fromMs < toMs) || lossOf(programme, receivedUntilMs) === null) return obstacles;
  const whyAway = problem === 'AGENT_SHUTDOWN' ? null : facts.whyAway(fromMs, toMs);
  if (isActive && whyAway === null) {
    if (last === undefined || receivedUntilMs === null) return obstacles;
    const begunAtMs = attempts.at(-1)?.begunAtMs ?? 0; // the last obstacle has lasted until then
    return [...before, { ...last, untilMs: Math.max(last.untilMs, begunAtMs) }];
  }
  const now = { code: whyAway ?? problem, untilMs: nowMs };
  if (now.code === null && isUnsettled(programme, isActive)) return obstacles; // the end of the recording will explain it
  return last?.code === now.code ? [...before, now] : [...obstacles, now];
}

/**
 * Returns how many seconds of the programme's beginning are in no file; 0 when it is less than a minute. The time before this
 * agent knew the programme does not count. The loss belongs to the first file.
 */
export function missingAtStartSec({ schedule, knownSinceMs, attempts }: Programme, attempt: Attempt): number {
  const before = attempts.slice(0, attempts.indexOf(attempt));
  const isFirst = before.every(({ keptUntilMs }) => keptUntilMs === null);
  const dueMs = Math.max(effectiveWindow(schedule).startMs, knownSinceMs + LATE_START_MS);
  const missingMs = attempt.begunAtMs - dueMs;
  return isFirst && missingMs > SLACK_MS ? Math.round(missingMs / 1000) : 0;
}

/**
 * Returns true when a problem has lasted so long that the household should hear of it. A shorter one is often over at the next
 * attempt, and nothing is lost before the programme begins.
 */
export function isLasting({ schedule, knownSinceMs }: Programme, sinceMs: number, nowMs: number): boolean {
  const { startMs } = effectiveWindow(schedule);
  return nowMs - Math.max(sinceMs, startMs || sinceMs, knownSinceMs) >= LASTING_PROBLEM_MS;
}

/** Returns why the programme is not being recorded; null when that is unknown. */
function problemOf({ problem, wish }: Programme, { signedOutSinceMs }: Facts): string | null {
  if (signedOutSinceMs !== null) return 'SIGNED_OUT';
  return wish === 'cancelled' ? null : problem; // after the next sign-in, nobody tries before the backend's list arrives
}

/** Returns true when nobody wants the programme any more. After a sign-out, the household still wants what was begun. */
function isGivenUp(programme: Programme): boolean {
  const { wish, notFoundCount } = programme;
  if (wish === 'stopped') return false;
  return notFoundCount > 0 || !(wish === 'cancelled' ? isPartlyRecorded(programme) : isWanted(programme));
}

/** Returns true when nothing more of the programme will be recorded. After a quit, nobody knows when the agent runs again. */
function isLast({ schedule, wish, problem }: Programme, { nowMs, isActive, isQuitting }: Facts): boolean {
  const { startMs, effEndMs } = effectiveWindow(schedule);
  if (isActive) return false;
  return (
    wish === 'stopped' ||
    effEndMs <= nowMs ||
    (isQuitting && problem === 'AGENT_SHUTDOWN' && startMs <= nowMs)
  );
}

/** Returns true while nobody knows how much a recording has saved: a crash cut it off, or its file is still being looked at. */
function isUnsettled({ attempts, problem }: Programme, isActive: boolean): boolean {
  const earlier = isActive ? attempts.slice(0, -1) : attempts;
  return earlier.some(
    (attempt) =>
      attempt.keptUntilMs === null && hasSaved(attempt) && (attempt.end === null || problem === null),
  );
}

/** Returns since when the programme should have been recorded. */
function dueSinceMs({ schedule, knownSinceMs, unheardSinceMs }: Programme, saved: Span[]): number {
  const { startMs } = effectiveWindow(schedule);
  // The household may have asked for it at any time since the agent was away. The agent may have run a little longer than it noted.
  if (unheardSinceMs !== null) return Math.max(startMs, unheardSinceMs + LATE_START_MS);
  const firstMs = saved.find(({ toMs }) => toMs > knownSinceMs)?.fromMs ?? Number.POSITIVE_INFINITY;
  return Math.max(startMs, knownSinceMs, Math.min(knownSinceMs + LATE_START_MS, firstMs));
}

/** If the user has stopped a recording that had saved nothing of the programme, only the time until then is lost. */
function missingUntilStop({ wish, stoppedAtMs }: Programme, missing: Span[]): Span[] {
  if (wish !== 'stopped') return missing;
  return without(missing, { fromMs: stoppedAtMs ?? 0, toMs: Number.POSITIVE_INFINITY });
}

function savedUntilMs(programme: Programme): number {
  return Math.max(0, ...savedParts(programme, null).map(({ toMs }) => toMs));
}

function savedParts({ attempts }: Programme, receivedUntilMs: number | null): Span[] {
  return attempts.filter(hasSaved).flatMap(({ begunAtMs, keptUntilMs, endedAtMs }) => {
    const toMs = keptUntilMs ?? endedAtMs ?? receivedUntilMs;
    const isTooShort = keptUntilMs === null && (toMs ?? 0) - begunAtMs < SHORTEST_UNSEEN_SEC * 1000;
    return toMs === null || isTooShort ? [] : [{ fromMs: begunAtMs, toMs }];
  });
}

/** Returns for each obstacle how much of the missing time it has cost. The last one also explains what comes after it. */
function costsOf({ obstacles }: Programme, missing: Span[]): Map<string | null, number> {
  const costs = new Map<string | null, number>();
  let unexplained = missing;
  const rest = { code: obstacles.at(-1)?.code ?? null, untilMs: Number.POSITIVE_INFINITY };
  for (const { code, untilMs } of [...obstacles, rest]) {
    const later = without(unexplained, { fromMs: 0, toMs: untilMs });
    costs.set(code, (costs.get(code) ?? 0) + lengthOf(unexplained) - lengthOf(later));
    unexplained = later;
  }
  return costs;
}

function reasonOf(
  { warning, wish }: Programme,
  obstacle: string | null,
  isPartSaved: boolean,
): string | undefined {
  // If nobody has stopped the recording, it ran until its end, but its source stood still.
  const code = obstacle === 'STOPPED_EARLY' && wish !== 'stopped' ? null : obstacle;
  // With a free tuner, too, a channel that the device lacks could not have been recorded.
  if (warning === 'CHANNEL_UNAVAILABLE' && !isPartSaved) return warning;
  const known = code === null || VAGUE.includes(code) ? null : code;
  // The check before the start may know more. A TV provider's sign-in can also expire while the recording runs.
  const explains = !isPartSaved || warning === 'TVE_SIGN_IN_REQUIRED';
  return known ?? (explains ? (warning ?? code ?? undefined) : undefined);
}

/** Returns what remains of the spans outside another one. */
function without(spans: Span[], { fromMs, toMs }: Span): Span[] {
  return spans
    .flatMap((span) => [
      { ...span, toMs: Math.min(span.toMs, fromMs) },
      { ...span, fromMs: Math.max(span.fromMs, toMs) },
    ])
    .filter((span) => span.fromMs < span.toMs);
}

function lengthOf(spans: Span[]): number {
  return spans.reduce((sum, { fromMs, toMs }) => sum + toMs - fromMs, 0);
}
