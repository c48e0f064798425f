/**
 * What can happen to a programme, and every decision about it.
 *
 * A programme has one record. The backend's list and the user say whether it is wanted, and each attempt to record it is
 * noted there with its file, its end and its row at the backend. The functions below decide from the record alone what to do
 * next. The scheduler does it after every poll, and when a recording has ended or a tuner has become free.
 *
 *   before it       its start is timed (`arm`)
 *   it begins       it is recorded (`record`). Without a tuner, the tuner device or the drive, it is tried again until its end
 *   it is recorded  its end moves with the guide (`extend`). It ends when the user has cancelled it (`stop`)
 *   a failure       the rest is recorded into another file (`record`), also after a crash, a quit or a sleep
 *                   Of long padding, which is chosen for programmes that run longer, the rest is recorded if nobody else needs the
 *                   tuner (`recordPadding`)
 *   it has ended    nothing more happens (`leave`). If the backend still expects a recording that never began, it hears that
 *                   there is none (`giveUp`)
 *
 * `losses.ts` decides what the household hears.
 */
import type { JsonRecord } from '../../util/records.js';
import type { LossAlert } from '../notifications/raisers.js';
import type { Schedule } from './schedule.js';
import { effectiveWindow } from './schedule.js';

/** A programme that this agent records, has recorded or will record. */
export interface Programme {
  /** The backend's schedule as it was last listed. */
  schedule: Schedule;
  /**
   * The account that has scheduled it. Only its session can report the recordings. Null when the agent could not tell who was
   * signed in.
   */
  account: string | null;
  /** When this agent first heard of the programme, or when the user asked for it again after a stop; in epoch ms. */
  knownSinceMs: number;
  /**
   * `instant`: the user started the recording at once, and the backend may never list it. `unlisted`: it has left the
   * backend's list. It is still wanted if `isLeftOut` returns true, until the backend refuses to start it.
   */
  wish: 'listed' | 'instant' | 'unlisted' | 'cancelled' | 'stopped';
  /** When the user last stopped it; null when nobody has. */
  stoppedAtMs: number | null;
  /**
   * True when the programme may leave the list although nobody has cancelled it and this agent has not tried to record it:
   * it had begun when it left, or was to begin so soon that it may have begun for the backend. Or the guide has moved it after it
   * was recorded, and the backend did not know of that recording yet when it last listed the programme.
   */
  mayLeaveList: boolean;
  /** True once the backend has accepted a start of the programme. Forgotten when the agent ends or the user signs out. */
  isAccepted: boolean;
  /**
   * How often in a row the backend did not find the schedule when a recording was to start. Counted at most once a minute. Leaving
   * the list before the start counts once.
   */
  notFoundCount: number;
  /** When the backend last did not find it; in epoch ms, or 0. */
  notFoundAtMs: number;
  /** Oldest first. Of those that saved nothing, only the last two are kept. */
  attempts: Attempt[];
  /** Why the programme could not be recorded the last time; null when it could. */
  problem: string | null;
  /**
   * What the check before its start has found, the preparation of its TV provider channel, the lineup or a refusal of the tuner
   * device; null when all was well.
   */
  warning: string | null;
  /** Set while the programme waits for a tuner. `isTold` is true when the household knows. */
  waiting: { sinceMs: number; isTold: boolean } | null;
  /** When a viewer last lost the tuner to this programme, in epoch ms; null when it may take one again at once. */
  interruptedAtMs: number | null;
  /** What the backend last answered to a start. It says which folder and which episode the user has chosen. */
  startReply: JsonRecord;
  /**
   * True while nothing has been saved since the backend answered a start. The next attempt then begins without asking, and
   * the backend hears of it only when it receives something. Otherwise a channel without reception would add a row a minute.
   */
  isStartAnswered: boolean;
  /** When another agent of the household could record the programme, oldest first. It may still do so if `toMs` is null. */
  byAnother: { fromMs: number; toMs: number | null }[];
  /** Since when the agent was off or asleep, if it heard of the programme right after that; else null. */
  unheardSinceMs: number | null;
  /** What has kept this agent from recording, oldest first. Each explains the time since the one before it. */
  obstacles: Obstacle[];
  /** The alert that the household has about a loss of the programme or of a part of it; null when it has none. */
  toldLoss: LossAlert | null;
  /** True when the programme is over and nothing of it was recorded. */
  isMissed: boolean;
}

export interface Obstacle {
  /** Null when the reason is unknown. */
  code: string | null;
  untilMs: number;
}

/** One recording of a programme, or of a part of it. */
export interface Attempt {
  /** The backend's id. Until the backend has answered, an id that is made from the schedule's. */
  recordingId: string;
  /** The id with which the attempt began. Requests from outside may still use it. */
  firstId: string;
  /**
   * What the backend knows. `unasked`: nothing. `asked`: perhaps something, because its answer may have been lost. `open`:
   * that the recording runs. `closed`: how it has ended.
   */
  row: 'unasked' | 'asked' | 'open' | 'closed';
  begunAtMs: number;
  /** The programme's end without padding; null when the guide has none. */
  endMs: number | null;
  /** The time past which the capture cannot be extended; infinite before it runs. */
  hardCapAt: number;
  /** Null until the capture has a file, and when a later capture uses the same path, because the file was then deleted. */
  file: string | null;
  /** `finished` at its planned end. Null while the capture runs, and after a crash. */
  end: 'finished' | 'cutOff' | null;
  endedAtMs: number | null;
  /** The time up to which the file has the programme; null when it was not worth keeping. The backend may not know it yet. */
  keptUntilMs: number | null;
  /** Why nothing was kept; null when something was. The backend is told this. */
  failure: string | null;
}

/** What the record does not say. */
export interface Facts {
  nowMs: number;
  /** True while the programme is being recorded, or its recording is being started. */
  isActive: boolean;
  /** True when a timer will start it as it is listed now. */
  isArmed: boolean;
}

export type Step = 'reject' | 'stop' | 'leave' | 'giveUp' | 'extend' | 'record' | 'recordPadding' | 'arm';

/** Timers are set at most this far ahead. A later start waits for a later poll, which may bring new times. */
const ARMED_AHEAD_MS = 24 * 24 * 60 * 60 * 1000;
/** An unlisted schedule that the backend did not find this often is cancelled. Once may be an error, as during an update. */
const CANCELLED_AFTER = 2;
/** What may be missing of a programme without being a loss. */
export const SLACK_MS = 60_000;
const SHORTEST_REST_MS = 30_000;
/** The household chooses so much padding for programmes that may run longer. */
const LONG_PADDING_MS = 600_000;
/**
 * A recording that fails again within this time waits for the next poll, so that a bad source does not add many files. The
 * time is longer than the pause between two polls.
 */
const REPEATED_FAILURE_MS = 90_000;
/** How often a viewer loses the tuner to a programme of which nothing can be received. */
const INTERRUPTION_PAUSE_MS = 600_000;

export function nextStep(programme: Programme, facts: Facts): Step {
  const { nowMs, isActive, isArmed } = facts;
  const { endMs, effStartMs, effEndMs } = effectiveWindow(programme.schedule);
  if (isActive) return programme.wish !== 'listed' && isNotFound(programme) ? 'stop' : 'extend';
  const isOver = effEndMs <= nowMs;
  if ((isOver || !isWanted(programme)) && attemptWithoutFile(programme) !== undefined) return 'giveUp';
  if (isOver || !isWanted(programme) || isDone(programme, nowMs)) return 'leave';
  if (Number.isNaN(effStartMs + effEndMs)) return 'reject';
  if (isOnlyPaddingLeft(programme, nowMs))
    return effEndMs - nowMs >= LONG_PADDING_MS ? 'recordPadding' : 'leave';
  const isLate = nowMs - effStartMs > SHORTEST_REST_MS;
  if (isLate && endMs - nowMs < SHORTEST_REST_MS) return 'leave';
  if (effStartMs <= nowMs) return 'record'; // a timer may be late because the computer has just been asleep
  return isArmed || effStartMs - nowMs > ARMED_AHEAD_MS ? 'leave' : 'arm';
}

/** Returns true when a part of the programme has been saved, and hardly more than padding is left. */
export function isOnlyPaddingLeft(programme: Programme, nowMs: number): boolean {
  return isPartlyRecorded(programme) && effectiveWindow(programme.schedule).endMs - nowMs < SHORTEST_REST_MS;
}

/** Returns true when the programme is on, without its padding. */
export function isOnAir({ schedule }: Programme, nowMs: number): boolean {
  const { startMs, endMs } = effectiveWindow(schedule);
  return startMs <= nowMs && nowMs < endMs;
}

/**
 * Returns true when the recording of a programme only continues for its end padding. It then gives its tuner to a programme
 * that has begun, but not if the padding is long.
 */
export function isInEndPadding({ schedule, attempts }: Programme, nowMs: number): boolean {
  const endMs = attempts.at(-1)?.endMs ?? Number.POSITIVE_INFINITY;
  return endMs <= nowMs && schedule.endPaddingSec * 1000 < LONG_PADDING_MS;
}

export function isWanted(programme: Programme): boolean {
  const { wish } = programme;
  if (wish === 'listed') return true;
  if (isNotFound(programme)) return false;
  return wish === 'instant' || (wish === 'unlisted' && isLeftOut(programme));
}

/**
 * Returns true when the backend may leave the programme out of its list although the user has not cancelled it. Some backends
 * only list what has neither begun nor been recorded, not even in part or at an old time.
 */
export function isLeftOut({ mayLeaveList, attempts }: Programme): boolean {
  return mayLeaveList || attempts.length > 0;
}

function isNotFound({ notFoundCount }: Programme): boolean {
  return notFoundCount >= CANCELLED_AFTER;
}

/** Returns true when a part of the programme has been saved, is being recorded, or was left on the drive by a crash. */
export function isPartlyRecorded({ attempts }: Programme): boolean {
  return attempts.some(hasSaved);
}

export function hasSaved({ keptUntilMs, file, row, failure }: Attempt): boolean {
  return keptUntilMs !== null || (file !== null && row !== 'closed' && failure === null);
}

/** Returns true when the recording reached its planned end. That may have moved afterwards, with the guide or the padding. */
function isDone({ schedule, attempts }: Programme, nowMs: number): boolean {
  const last = attempts.at(-1);
  if (last?.end !== 'finished') return false;
  const plannedEndMs = Math.min(effectiveWindow(schedule).effEndMs, last.hardCapAt);
  const endedAtMs = Math.min(last.endedAtMs ?? 0, nowMs); // the clock may have been ahead when the recording ended
  return !(plannedEndMs > endedAtMs + SLACK_MS);
}

/**
 * Returns true when the guide has moved a programme so far that its new time is recorded as a programme of its own: it was
 * already recorded, stopped or missed, or the recording that runs cannot be extended to the new end.
 */
export function isAnotherProgramme(known: Programme, listed: Schedule, nowMs: number): boolean {
  const before = effectiveWindow(known.schedule);
  const { startMs, effStartMs, effEndMs } = effectiveWindow(listed);
  const last = known.attempts.findLast(({ file }) => file !== null);
  if (last?.end === null) return effStartMs > nowMs && effEndMs > last.hardCapAt;
  // A recording that broke off before the programme began contains nothing of it.
  const isBegun = last !== undefined && (last.endedAtMs ?? nowMs) > before.startMs;
  // If the user stopped the recording before the programme began, that also counts for the new time.
  const isStopped = known.wish === 'stopped' && (known.stoppedAtMs ?? nowMs) > before.startMs;
  const isOver = isBegun || isStopped || known.isMissed;
  if (!isBegun) return isOver && startMs >= before.endMs;
  // The padding of the recording may already contain a part of the new time.
  return startMs >= Math.max(last.endMs ?? before.endMs, last.keptUntilMs ?? 0);
}

/** Returns the attempt that has no file yet. The next attempt continues it, so that the backend has one row for both. */
export function attemptWithoutFile({ attempts }: Programme): Attempt | undefined {
  const last = attempts.at(-1);
  return last?.file === null && last.end === null && last.row !== 'closed' ? last : undefined;
}

/**
 * Returns true when the backend is asked before a tuner is taken, because no viewer should give way to a recording that it
 * refuses. It may refuse if the programme is no longer listed, if it did not find the programme the last time, or if the user was
 * signed out.
 */
export function asksFirst(programme: Programme): boolean {
  const { waiting, problem, notFoundCount } = programme;
  return (isLeftOut(programme) && !waiting?.isTold) || problem === 'SIGNED_OUT' || notFoundCount > 0;
}

/** Returns true when the programme has left the list before its start, and the backend has not been asked about it yet. */
export function isProbablyCancelled({ wish, notFoundCount, notFoundAtMs }: Programme): boolean {
  return wish === 'unlisted' && notFoundCount > 0 && notFoundAtMs === 0;
}

/** Returns true when the programme is not in the list, and only the backend knows whether it is still wanted. */
export function mayBeCancelled(programme: Programme): boolean {
  const { wish, isAccepted } = programme;
  return wish !== 'listed' && isLeftOut(programme) && !isAccepted;
}

/** Returns true when the rest of a programme is recorded seconds after a failure, and not only at the next poll. */
export function resumesAtOnce({ attempts }: Programme): boolean {
  const [last, before] = attempts.toReversed();
  if (last?.end !== 'cutOff') return false;
  return (last.endedAtMs ?? 0) - (before?.endedAtMs ?? 0) >= REPEATED_FAILURE_MS;
}

/**
 * Returns false when the programme has recently taken a viewer's tuner for nothing, for example without reception. If the
 * device lacks the channel, one attempt is enough.
 */
export function mayInterruptViewer({ interruptedAtMs, warning }: Programme, nowMs: number): boolean {
  if (interruptedAtMs === null) return true;
  return warning !== 'CHANNEL_UNAVAILABLE' && nowMs - interruptedAtMs >= INTERRUPTION_PAUSE_MS;
}
