/** What has come of a programme at the end of an evening. */
import { MIN } from '../evening.js';
import type { Programme, Row } from '../home/backend.js';
import type { Home } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';

export interface Span {
  fromMs: number;
  toMs: number;
}

export interface SavedFile extends Span {
  path: string;
  isRunning: boolean;
}

export interface Result {
  programme: Programme;
  /** When its recording could begin at the earliest, because nobody had asked for it before. */
  fromMs: number;
  /** The earliest time from which the agent may believe that somebody wanted it. */
  supposedFromMs: number;
  /** The files that are worth keeping, in the order in which they began. */
  files: SavedFile[];
  /** What another agent of the household has recorded. */
  byAnother: Span[];
  rows: Row[];
  /** How much of the programme is in files of this agent, and how much is in no file that it can know of; without padding. */
  savedMs: number;
  lostMs: number;
  /** The part of that which this agent must know. */
  ownLostMs: number;
  /** How wrong the agent may be about the end of a file, because it notices some troubles late. */
  unnoticedMs: number;
}

/** Returns true when the agent has heard of a change too late to record the programme as if it had never been changed. */
export function isChangedLate({ changeDueMs, sentMs }: Programme): boolean {
  return changeDueMs < (sentMs ?? Number.POSITIVE_INFINITY);
}

export type Complain = (what: string, detail: string) => void;

/** After a trouble is over, the recording may need the next poll, a silent backend's patience and a tuner. */
export const RECOVERY_MS = 100_000;
/** A programme that nobody receives takes a viewer's tuner only every ten minutes. */
export const INTERRUPTION_PAUSE_MS = 10 * MIN;
/** Between two lists of the backend. */
const POLL_MS = MIN;
const SMALLEST_KEPT_BYTES = 1_048_576;
const ASKED_LATE_MS = 10_000;
/** How long it may take until a programme is recorded that was on when the agent heard of it. */
const HEARD_LATE_MS = 30_000;

export function resultOf(home: Home, programme: Programme): Result {
  const { backend, clock, obstacles } = home;
  const { startMs, endMs, askedMs, heardMs } = programme;
  const fromMs = Math.max(startMs, askedMs + ASKED_LATE_MS);
  const nextListMs = Math.min(askedMs + POLL_MS, heardMs ?? Number.POSITIVE_INFINITY);
  const isUnheard = home.had(askedMs - POLL_MS, nextListMs, 'agent off', 'asleep', 'signOut', 'backend');
  const files = savedFiles(home, programme);
  const rows = backend.rows.filter((row) => row.programme === programme);
  const byAnother = rows
    .filter(({ by }) => by === 'another')
    .map(({ startedMs, endedMs }) => ({ fromMs: startedMs, toMs: endedMs ?? clock.now }));
  const heard = rows
    .filter(({ by, heardMs }) => by === 'another' && heardMs !== null)
    .map(({ startedMs, heardMs, endedMs }) => ({
      fromMs: Math.max(startedMs, awayBefore(home, heardMs ?? 0)),
      toMs: endedMs ?? clock.now,
    }));
  // The agent can't tell what another one has missed, and learns only with a heartbeat that it may record again. The household
  // already knows when the agent can't hear of new programmes, or is signed out.
  const excused = obstacles
    .filter(({ what }) => what === 'anotherRecorder')
    .map((one) => ({ fromMs: awayBefore(home, one.fromMs), toMs: one.toMs + RECOVERY_MS }));
  const isSignedOut = home.had(fromMs, fromMs, 'signOut');
  const absence = absences(home).find((one) => one.fromMs <= fromMs && one.toMs >= fromMs);
  excused.push({ fromMs: isSignedOut ? 0 : (absence?.toMs ?? 0), toMs: (heardMs ?? endMs) + HEARD_LATE_MS });
  const lostMs = (...spans: Span[]) => Math.max(0, endMs - fromMs) - covered(spans, fromMs, endMs);
  return {
    programme,
    fromMs,
    files,
    byAnother,
    rows,
    // If the agent could not hear of the programme, it doesn't know when the household asked.
    supposedFromMs: isUnheard ? startMs : fromMs,
    savedMs: covered(files, fromMs, endMs),
    lostMs: lostMs(...files, ...heard),
    ownLostMs: lostMs(...files, ...byAnother, ...excused),
    unnoticedMs: unnoticedTime(home, programme),
  };
}

/** Returns since when the agent was away if another one took over then or soon after. That one may have recorded since. */
function awayBefore(home: Home, takenOverMs: number): number {
  const away = absences(home).filter(
    ({ fromMs, toMs }) => fromMs < takenOverMs && toMs > takenOverMs - RECOVERY_MS,
  );
  return Math.min(takenOverMs, ...away.map(({ fromMs }) => fromMs));
}

function absences({ obstacles }: Home): Span[] {
  return obstacles.filter(({ what }) => what === 'agent off' || what === 'asleep');
}

/**
 * Returns how many tuners a new recording could not get, because other recordings, other programs or viewers used them. After one
 * viewer has given way to a recording, the others keep their tuners for a while.
 */
export function busyTuners(home: Home, ms: number): number {
  const { obstacles, recorderConnections, viewerConnections, interruptions } = home;
  const neighbours = obstacles.filter(({ what }) => what === 'neighbour');
  const areViewersSpared = interruptions.some(({ atMs }) => atMs <= ms && atMs > ms - INTERRUPTION_PAUSE_MS);
  const viewers = areViewersSpared ? viewerConnections : [];
  return [...recorderConnections, ...neighbours, ...viewers].filter(
    ({ fromMs, toMs }) => fromMs <= ms && ms < toMs,
  ).length;
}

/** Returns the files of a programme on this agent's drive that are worth keeping. */
export function savedFiles({ disk, clock }: Home, { title }: Programme): SavedFile[] {
  return disk
    .recordings()
    .filter(([path, media]) => path.includes(`/${title}/`) && disk.sizeOf(media) >= SMALLEST_KEPT_BYTES)
    .map(([path, { fromMs, toMs }]) => ({ path, fromMs, toMs: toMs ?? clock.now, isRunning: toMs === null }))
    .sort((a, b) => a.fromMs - b.fromMs);
}

/** Returns how much of a time the spans cover together. */
export function covered(spans: readonly Span[], fromMs: number, toMs: number): number {
  let [sum, atMs] = [0, fromMs];
  for (const span of spans.toSorted((a, b) => a.fromMs - b.fromMs)) {
    const untilMs = Math.min(span.toMs, toMs);
    sum += Math.max(0, untilMs - Math.max(span.fromMs, atMs));
    atMs = Math.max(atMs, untilMs);
  }
  return sum;
}

/** Returns true when the computer's clock was wrong while the programme was on, or while it was on according to that clock. */
export function isClockWrong({ obstacles }: Home, { earliestMs, latestMs }: Programme): boolean {
  // If the computer sleeps past the programme's end, the recording ends only when it wakes.
  const sleeps = obstacles.filter(({ what, fromMs }) => what === 'asleep' && fromMs < latestMs);
  const overMs = Math.max(latestMs, ...sleeps.map(({ toMs }) => toMs));
  return obstacles.some(({ what, fromMs, toMs, errorMs = 0 }) => {
    const marginMs = Math.abs(errorMs) + 7 * MIN; // a provider's channel is prepared 5 min ahead
    return what === 'wrongClock' && fromMs - marginMs < overMs && toMs + marginMs > earliestMs;
  });
}

/**
 * Returns true when the agent has given up the recording in this file, because a wrong clock said that the programme was over. The
 * agent could not delete the file from a silent drive.
 */
export function isGivenUp(home: Home, programme: Programme, { fromMs, toMs }: Span): boolean {
  return isClockWrong(home, programme) && home.had(fromMs, toMs + 5 * MIN, 'silentDrive');
}

function unnoticedTime({ obstacles }: Home, { channel, earliestMs, latestMs }: Programme): number {
  // A stream from the web can stand still for two minutes. For a silent drive, ffmpeg first keeps its output in memory.
  const silences = obstacles.filter(
    ({ what, fromMs, toMs }) => what === 'silentDrive' && fromMs < latestMs && toMs > earliestMs,
  );
  // If somebody also pulls out the silent drive, the agent can no longer see that nothing is written there.
  const pulls = obstacles.filter(
    ({ what, fromMs }) =>
      what === 'pullDrive' && silences.some((silence) => fromMs > silence.fromMs && fromMs < silence.toMs),
  );
  return (
    (WEB_CHANNELS.includes(channel) ? 2 * MIN : 0) +
    (silences.length > 0 ? MIN : 0) +
    pulls.reduce((sum, { fromMs, toMs }) => sum + toMs - fromMs, 0)
  );
}

export function timeOf(ms = 0): string {
  return new Date(ms).toISOString().slice(11, 19);
}
