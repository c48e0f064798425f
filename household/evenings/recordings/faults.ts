/** Compares what was recorded and told on an evening with what the household would expect. */
import type { Fault } from '../evening.js';
import { MIN } from '../evening.js';
import type { Programme, Row } from '../home/backend.js';
import type { Home, Obstacle } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';

interface SavedFile {
  path: string;
  fromMs: number;
  toMs: number;
}

/** A programme, and everything that has come of it. */
interface Result {
  programme: Programme;
  /** When it could begin at the earliest, because nobody had asked for it before. */
  startMs: number;
  /** The files that are worth keeping, in the order in which they began. */
  files: SavedFile[];
  rows: Row[];
  /** The kinds of the alerts about it. */
  alerts: string[];
  missingMs: number;
  /** How wrong the agent may be about the end of a file, because it notices some troubles late. */
  unnoticedMs: number;
  /** Something went wrong near its end, so that a complete recording may look cut short. */
  isEndDisturbed: boolean;
}

type Complain = (what: string, detail: string) => void;

const SEC = 1000;
const SMALLEST_KEPT_BYTES = 1_048_576;
const STEP_MS = 5 * SEC;
/** After a trouble is over, the recording may need the next poll, a silent backend's patience and a tuner. */
const RECOVERY_MS = 100 * SEC;
/** What may be missing of a programme that nothing disturbed. For its rest, the agent waits 30 s for a silent backend. */
const TOLERANCE_MS = 30 * SEC + STEP_MS;
/** One refusal of the backend may be an error, so the agent can wait for the second one. */
const REFUSAL_MS = 3 * MIN;
/** A recording can go on without them. */
const HARMLESS = ['backend', 'neighbour', 'cancel', 'mute'];
/** A channel from the web can also be recorded without the tuner box. */
const HARMLESS_FOR_WEB = [...HARMLESS, 'boxOff', 'anotherRecorder'];

export function findFaults(home: Home): Fault[] {
  const faults: Fault[] = [];
  for (const programme of home.backend.programmes) {
    const complain: Complain = (what, detail) =>
      faults.push({ what, detail: `${programme.title}: ${detail}` });
    const result = resultOf(home, programme);
    checkRows(home, result, complain);
    // With a wrong clock, nobody can expect the right minutes. With another agent, its files are elsewhere.
    if (isClockWrong(home, programme) || result.rows.some(({ by }) => by === 'another')) continue;
    checkMinutes(home, result, complain);
    checkUnwanted(home, result, complain);
    checkTruth(home, result, complain);
    checkAlerts(home, result, complain);
  }
  checkInterruptions(home, (what, detail) => faults.push({ what, detail }));
  return faults;
}

function resultOf(home: Home, programme: Programme): Result {
  const { disk, clock, backend, obstacles } = home;
  const { title, endMs, paddingMs, askedMs } = programme;
  const files = disk
    .recordings()
    .filter(([path, media]) => path.includes(`/${title}/`) && disk.sizeOf(media) >= SMALLEST_KEPT_BYTES)
    .map(([path, { fromMs, toMs }]) => ({ path, fromMs, toMs: toMs ?? clock.now }))
    .sort((a, b) => a.fromMs - b.fromMs);
  const startMs = Math.max(programme.startMs, askedMs + 10 * SEC);
  // The user may have asked for it again after an alert.
  const alerts = (home.agent?.getInbox() ?? []).filter(
    (alert) => alert.title.includes(title) && alert.atMs >= askedMs,
  );
  // A stream from the web can stand still for two minutes. For a silent drive, ffmpeg first keeps its output in memory.
  const silences = obstacles.filter(
    ({ what, toMs }) => what === 'silentDrive' && toMs > programme.firstStartMs - paddingMs,
  );
  // If somebody also pulls out the silent drive, the agent can no longer see that nothing is written there.
  const pulls = obstacles.filter(
    ({ what, fromMs }) =>
      what === 'pullDrive' && silences.some((silence) => fromMs > silence.fromMs && fromMs < silence.toMs),
  );
  const unnoticedMs =
    (WEB_CHANNELS.includes(programme.channel) ? 2 * MIN : 0) +
    (silences.length > 0 ? MIN : 0) +
    pulls.reduce((sum, { fromMs, toMs }) => sum + toMs - fromMs, 0);
  return {
    programme,
    startMs,
    files,
    rows: backend.rows.filter((row) => row.programme === programme),
    alerts: alerts.map((alert) => kindOf(alert.title)),
    missingMs: missingMoments(startMs, endMs, files).length * STEP_MS,
    unnoticedMs,
    isEndDisturbed: obstacles.some(({ fromMs }) => Math.abs(fromMs - endMs - paddingMs) < 10 * SEC),
  };
}

/** Returns true when the computer's clock was wrong while the programme was on, or while it was on according to that clock. */
function isClockWrong({ obstacles }: Home, { firstStartMs, endMs, paddingMs }: Programme): boolean {
  // If the computer sleeps past the programme's end, the recording ends only when it wakes.
  const sleeps = obstacles.filter(({ what, fromMs }) => what === 'asleep' && fromMs < endMs + paddingMs);
  const overMs = Math.max(endMs + paddingMs, ...sleeps.map(({ toMs }) => toMs));
  return obstacles.some(({ what, fromMs, toMs, errorMs = 0 }) => {
    const marginMs = Math.abs(errorMs) + RECOVERY_MS;
    const isBefore = toMs + marginMs < firstStartMs - paddingMs;
    return what === 'wrongClock' && !isBefore && fromMs - marginMs < overMs;
  });
}

function missingMoments(startMs: number, endMs: number, files: SavedFile[]): number[] {
  const missing: number[] = [];
  for (let ms = startMs; ms < endMs; ms += STEP_MS)
    if (!files.some(({ fromMs, toMs }) => fromMs <= ms && ms <= toMs)) missing.push(ms);
  return missing;
}

/** Every minute that could be recorded is on the drive, once. */
function checkMinutes(home: Home, { programme, startMs, files }: Result, complain: Complain): void {
  const { endMs, isCancelled, unwantedMs } = programme;
  const wantedUntilMs = (unwantedMs ?? Number.POSITIVE_INFINITY) - STEP_MS;
  const avoidable = isCancelled
    ? []
    : missingMoments(startMs, endMs, files).filter(
        (ms) => ms <= wantedUntilMs && couldRecord(home, programme, ms),
      );
  const lostMs = avoidable.length * STEP_MS;
  if (lostMs > TOLERANCE_MS) complain('lost', `${lostMs / SEC} s from ${timeOf(avoidable[0])}`);
  for (const [index, { fromMs }] of files.entries()) {
    const before = files[index - 1];
    if (before && before.toMs - fromMs > 10 * SEC) complain('recorded twice', `from ${timeOf(fromMs)}`);
  }
}

function couldRecord(home: Home, programme: Programme, ms: number): boolean {
  const { channel, sentMs } = programme;
  if (sentMs === null || ms < sentMs + RECOVERY_MS) return false;
  const inTheWay = home.obstacles.filter(
    ({ what, fromMs, toMs }) => fromMs < ms + STEP_MS && ms < toMs + recoveryMs(home, what),
  );
  const neighbours = inTheWay.filter(({ what }) => what === 'neighbour').length;
  const isWeb = WEB_CHANNELS.includes(channel);
  const others = home.backend.programmes.filter(
    (other) =>
      other !== programme &&
      !WEB_CHANNELS.includes(other.channel) &&
      other.firstStartMs - other.paddingMs < ms + STEP_MS &&
      ms < other.endMs + other.paddingMs + RECOVERY_MS,
  );
  if (!isWeb && others.length + neighbours >= home.tuners) return false;
  const harmless = isWeb ? HARMLESS_FOR_WEB : HARMLESS;
  return !inTheWay.some(
    (one) =>
      (one.channel ?? channel) === channel &&
      (!harmless.includes(one.what) || (one.what === 'mute' && !isWeb && isBoxUnknown(home, one))),
  );
}

/**
 * Returns true when the agent may not be able to use a tuner box that answers no questions. It may have had to look for the box
 * again, or other programs may use tuners without the agent seeing that.
 */
function isBoxUnknown({ obstacles }: Home, mute: Obstacle): boolean {
  return obstacles.some(
    ({ what, fromMs }) =>
      ['agent off', 'signOut', 'backend', 'boxOff', 'neighbour'].includes(what) && fromMs < mute.toMs,
  );
}

/** Without reception, a recording takes the tuner from a viewer only every ten minutes. */
function recoveryMs({ interruptions }: Home, what: string): number {
  return RECOVERY_MS + (['noSignal', 'refuse'].includes(what) && interruptions.length > 0 ? 10 * MIN : 0);
}

/** Nothing is recorded once the agent can know that nobody wants it. */
function checkUnwanted({ obstacles }: Home, { programme, files }: Result, complain: Complain): void {
  const { unwantedMs, refusedMs, isCancelled, startMs, firstStartMs, paddingMs } = programme;
  // Somebody stopped the recording at the programme's old time, and may still want to have it at the new time.
  const isStopOfOldTime = startMs > firstStartMs && (unwantedMs ?? startMs) < startMs - paddingMs;
  if (isStopOfOldTime && !isCancelled) return;
  // The agent needs two refusals to stop a recording. Time in which the backend or the agent was away does not count.
  const outageMs = obstacles
    .filter(
      ({ what, toMs }) =>
        (what === 'backend' || what === 'agent off') && refusedMs !== null && toMs > refusedMs,
    )
    .reduce((sum, { fromMs, toMs }) => sum + toMs - Math.max(fromMs, refusedMs ?? 0), 0);
  const knownMs = (unwantedMs ?? Number.POSITIVE_INFINITY) + 20 * SEC;
  for (const { fromMs, toMs } of files) {
    // The list also leaves out what is saved in part. So it says nothing about a recording that is running.
    const isTold = (isCancelled ? fromMs : toMs) > knownMs;
    const isRefused = refusedMs !== null && toMs > refusedMs + REFUSAL_MS + outageMs;
    if (isTold || isRefused)
      complain(
        'unwanted',
        `recorded to ${timeOf(toMs)}, unwanted since ${timeOf(refusedMs ?? unwantedMs ?? 0)}`,
      );
  }
}

/** The backend has one row for every recording. */
function checkRows(home: Home, { programme, files, rows }: Result, complain: Complain): void {
  const own = rows.filter(({ by }) => by === 'this');
  // The backend doesn't say whose row it is. After an outage, the agent can take that of another one for its own.
  const wasAway = home.obstacles.some(({ what }) => what === 'backend');
  if (own.length < rows.length && (own.length + files.length > 0 || wasAway)) return;
  for (const { id, status, report, by } of rows) {
    if (by === 'another' && report.recording_id !== undefined) complain('ended for another agent', id);
    if (status === 'recording') complain('open row', id);
    const isSaved = status === 'completed' || status === 'partial';
    if (by === 'this' && isSaved && !files.some(({ path }) => path === report.file_path))
      complain('row without file', `${id} ${report.file_path}`);
  }
  for (const { path, fromMs, toMs } of files) {
    const count = rows.filter(({ report }) => report.file_path === path).length;
    // There is no row for a recording that began during an outage, if the programme was cancelled before its end.
    // After a crash during a quit, ffmpeg goes on for some seconds, when the recording has already been reported.
    const isLeftByQuit = home.obstacles.some(
      ({ what, fromMs: quitMs }) =>
        what === 'quit' && toMs - fromMs < 20 * SEC && Math.abs(toMs - quitMs) < 20 * SEC,
    );
    if (count === 0 && !programme.isCancelled && !isLeftByQuit) complain('file without row', path);
    if (count > 1) complain('file with several rows', path);
  }
}

/** The rows say what is in the files. */
function checkTruth(home: Home, result: Result, complain: Complain): void {
  const { programme, startMs, files, rows, unnoticedMs, isEndDisturbed } = result;
  const { endMs, paddingMs, heardMs, sentMs } = programme;
  // If the user asks in the programme's last minute, the agent records a minute, and most of that comes after the programme.
  const isAskedAtEnd = startMs >= endMs - MIN;
  for (const { id, status, startedMs, report } of rows) {
    // An attempt can truly fail, and the next one still save the whole programme. But what is saved cannot fail.
    const isSaved = files.some(({ toMs }) => toMs > endMs - 5 * SEC && toMs < startedMs);
    if (status === 'failed' && isSaved && !isAskedAtEnd)
      complain('falsely failed row', `${id}: ${report.error}`);
    const file = files.find(({ path }) => path === report.file_path);
    if (file === undefined) continue;
    const seconds = (file.toMs - file.fromMs) / SEC;
    // After a crash, the agent doesn't know the length.
    // If the agent crashes while it quits, it has already reported the recording, but ffmpeg goes on until the next start.
    const isLeftByQuit = home.obstacles.some(
      ({ what, fromMs }) => what === 'quit' && fromMs > file.fromMs && fromMs < file.toMs,
    );
    const isWrong = Math.abs(Number(report.duration_sec) - seconds) > 20 + unnoticedMs / SEC;
    if (report.duration_sec && isWrong && !isLeftByQuit)
      complain('wrong length', `${id}: ${report.duration_sec} s instead of ${seconds} s`);
    const isWhole = !isAskedAtEnd && file.fromMs < startMs + MIN && file.toMs > endMs - MIN;
    // The guide may have moved the end when the recording was already over.
    const isEndKnown = sentMs !== null && sentMs < file.toMs - 5 * SEC;
    // A recording that ran when the guide moved the programme by hours is complete at its old end.
    const isOfOldTime = file.toMs < programme.startMs - paddingMs;
    if (status === 'completed' && isEndKnown && !isOfOldTime && file.toMs < endMs - 1.5 * MIN - unnoticedMs)
      complain('falsely complete row', `${id} ends at ${timeOf(file.toMs)}`);
    const isBeginningKnown = heardMs !== null && heardMs <= programme.startMs && file === files[0];
    if (status === 'completed' && isBeginningKnown && file.fromMs > programme.startMs + 1.5 * MIN)
      complain('complete without its beginning', `${id} begins at ${timeOf(file.fromMs)}`);
    if (status === 'partial' && isWhole && file.toMs > endMs + paddingMs && !isEndDisturbed)
      complain('falsely partial row', `${id}: ${report.partial_reason}`);
  }
}

/** The household hears of every loss once, and of no other. */
function checkAlerts(home: Home, result: Result, complain: Complain): void {
  const { programme, startMs, files, alerts, missingMs, isEndDisturbed } = result;
  const { endMs, paddingMs, heardMs, sentMs, isCancelled, unwantedMs } = programme;
  const isMoved = programme.startMs > programme.firstStartMs;
  // A recording at the programme's old time does not count, although its padding may reach into the new time.
  const savedMs = files
    .filter(({ fromMs }) => !isMoved || fromMs > programme.startMs - paddingMs - MIN)
    .reduce(
      (sum, { fromMs, toMs }) => sum + Math.max(0, Math.min(toMs, endMs) - Math.max(fromMs, startMs)),
      0,
    );
  const isCut = files.length > 1 || (files[0]?.toMs ?? 0) < endMs + paddingMs || isEndDisturbed;
  // During an outage, the agent cannot know that the programme now comes later. It may then report a loss at both times.
  const isMoveUnheard = isMoved && home.obstacles.some(({ what }) => what === 'backend');
  for (const kind of new Set(alerts)) {
    const count = alerts.filter((one) => one === kind).length;
    if (count > Math.max(isMoveUnheard ? 2 : 1, files.length)) complain('told twice', kind);
    // `missingMs` leaves out the first seconds after the user asked for the recording. If only a minute was left, it says nothing.
    if (
      endMs - startMs > MIN &&
      missingMs < MIN - 10 * SEC &&
      !(kind === 'cut short' && isCut) &&
      !isMoveUnheard
    )
      complain('false alarm', kind);
    else if (kind === 'missed' && savedMs > MIN)
      complain('false alarm', `missed, but ${savedMs / SEC} s are there`);
  }
  const isKnown = heardMs !== null && sentMs !== null && home.agent !== null; // without an agent, there is no inbox
  if (!isKnown || isCancelled || unwantedMs !== null || alerts.length > 0) return;
  // The agent that may use the tuner box tells of what it misses.
  const isLeftToAnother = home.obstacles.some(
    ({ what, fromMs, toMs }) => what === 'anotherRecorder' && fromMs < endMs - MIN && toMs > startMs,
  );
  if (isLeftToAnother) return;
  // The agent only tells of what it has lost since it heard of the programme.
  const knownMs = Math.max(startMs, heardMs);
  const lostMs = missingMoments(knownMs, endMs, files).length * STEP_MS;
  if (lostMs <= 3 * MIN) return;
  // Three names, because the first two are frequent and would hide others.
  const isBeginning = (files[0]?.fromMs ?? knownMs) > knownMs + lostMs - MIN;
  const hasCrashed = home.obstacles.some(({ what }) => what === 'kill' || what === 'powerCut');
  complain(
    isBeginning ? 'untold beginning' : hasCrashed ? 'untold after a crash' : 'untold',
    `${lostMs / SEC} s are missing, ${files.length} files`,
  );
}

/** Nobody loses the picture for nothing, except once in ten minutes to each recording that can't succeed. */
function checkInterruptions(home: Home, complain: Complain): void {
  const begun = home.disk.recordings().filter(([, media]) => home.disk.sizeOf(media) >= SMALLEST_KEPT_BYTES);
  const vain = home.interruptions.filter(({ atMs, freeTuners }) => {
    const isNear = (ms: number) => ms > atMs - 5 * SEC && ms < atMs + 30 * SEC;
    return begun.filter(([, { fromMs }]) => isNear(fromMs)).length <= freeTuners;
  });
  for (const { atMs, freeTuners } of vain) {
    // After an outage, the agent hears only at the next poll that a programme was cancelled.
    const isDisturbed = home.obstacles.some(
      ({ what, fromMs, toMs }) =>
        fromMs < atMs + 30 * SEC && toMs > atMs - (what === 'backend' ? 70 : 10) * SEC,
    );
    // The agent may not have heard yet that the guide has moved a programme.
    const isDue = ({ firstStartMs, endMs, paddingMs }: Programme) =>
      firstStartMs - paddingMs < atMs + MIN && endMs + paddingMs > atMs - 10 * MIN;
    // The agent need not wait ten minutes after ffmpeg has crashed, or after the agent, the tuner box or a drive was away. The wait is
    // also shorter if somebody sets the clock.
    const mayComeSooner = home.obstacles.some(
      ({ what, fromMs, toMs }) =>
        [
          'agent off',
          'crash',
          'boxOff',
          'pullDrive',
          'fillDrive',
          'lowSpace',
          'silentDrive',
          'wrongClock',
        ].includes(what) &&
        fromMs < atMs &&
        toMs > atMs - 10 * MIN,
    );
    const recent = vain.filter((one) => one.atMs <= atMs && one.atMs > atMs - 9.5 * MIN);
    if (!isDisturbed) complain('interrupted for nothing', `${timeOf(atMs)}, ${freeTuners} tuners free`);
    else if (!mayComeSooner && recent.length > home.backend.programmes.filter(isDue).length)
      complain('interrupted too often', `${recent.length} times in ten minutes before ${timeOf(atMs)}`);
  }
}

function kindOf(title: string): string {
  if (title.startsWith('KORVA missed')) return 'missed';
  if (title.startsWith('Recording failed')) return 'failed';
  if (title.startsWith('Recording cut short')) return 'cut short';
  return title.startsWith('Couldn’t record') ? 'no tuner' : title;
}

function timeOf(ms = 0): string {
  return new Date(ms).toISOString().slice(11, 19);
}
