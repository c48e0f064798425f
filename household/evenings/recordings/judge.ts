/** Compares what was recorded and told on an evening with what the household would expect. */
import type { Fault } from '../evening.js';
import { MIN } from '../evening.js';
import type { Home } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';
import { checkAlerts, checkConditions, checkWarnings } from './alerts.js';
import type { watchChances } from './chances.js';
import { LOOK_MS } from './chances.js';
import type { Complain, Result, Span } from './results.js';
import { covered, isClockWrong, isGivenUp, RECOVERY_MS, resultOf, savedFiles, timeOf } from './results.js';

const SEC = 1000;
/** What may be missing of a programme that nothing disturbed. For its rest, the agent waits 30 s for a silent backend. */
const TOLERANCE_MS = 30 * SEC + LOOK_MS;
/** When the clock is set, a recording that has begun so recently may begin anew. */
const CLOCK_SET_WITHIN_MS = 5 * MIN;
/** The agent hears after this time that another one may use the tuner box. */
const HEARTBEAT_MS = 65 * SEC;
/** One refusal of the backend may be an error, so the agent can wait for the second one. */
const REFUSAL_MS = 3 * MIN;
const MANY_ROWS = 6;
/** How long a recording may continue after its first end. */
const OVERTIME_MS = 130 * MIN;
/** After these, a recording may soon take a viewer's tuner again. */
const NEW_CHANCES = [
  ...['agent off', 'crash', 'boxOff', 'pullDrive', 'fillDrive', 'lowSpace', 'silentDrive', 'wrongClock'],
];

export function findFaults(home: Home, chances: ReturnType<typeof watchChances>): Fault[] {
  const faults: Fault[] = [];
  for (const programme of home.backend.programmes) {
    const complain: Complain = (what, detail) =>
      faults.push({ what, detail: `${programme.title}: ${detail}` });
    const result = resultOf(home, programme);
    checkRows(home, result, complain);
    checkMinutes(home, result, chances.get(programme)?.moments ?? [], complain);
    if (isClockWrong(home, programme)) continue; // nobody can expect the right times
    checkUnwanted(home, result, complain);
    checkReports(home, result, complain);
    checkAlerts(home, result, complain);
  }
  const complain: Complain = (what, detail) => faults.push({ what, detail });
  checkConditions(home, complain);
  checkWarnings(home, complain);
  checkInterruptions(home, complain);
  return faults;
}

/** Every minute that could be recorded is on a drive, once. */
function checkMinutes(home: Home, result: Result, moments: number[], complain: Complain): void {
  const { files, byAnother } = result;
  const isIn = (ms: number) => (span: Span) => span.fromMs - LOOK_MS <= ms && ms <= span.toMs;
  // When the guide extends a programme again and again, its recording stops at a limit.
  const capMs = result.programme.firstEndMs + OVERTIME_MS;
  const isPastCap = (ms: number) => files.some(({ toMs }) => capMs <= toMs && toMs < ms);
  const missed = moments.filter((ms) => !isPastCap(ms) && ![...files, ...byAnother].some(isIn(ms)));
  const lostMs = missed.length * LOOK_MS;
  const errors = home.obstacles.filter(({ what }) => what === 'wrongClock').length;
  const droppedMs = isClockWrong(home, result.programme) ? errors * CLOCK_SET_WITHIN_MS : 0;
  if (lostMs > TOLERANCE_MS + droppedMs) complain('lost', `${lostMs / SEC} s from ${timeOf(missed[0])}`);
  for (const [index, { fromMs }] of files.entries()) {
    if ((files[index - 1]?.toMs ?? 0) - fromMs > 10 * SEC)
      complain('recorded twice', `from ${timeOf(fromMs)}`);
    // This agent hears of each change within a minute.
    const isTold = home.obstacles.some(
      (one) =>
        one.what === 'anotherRecorder' &&
        one.fromMs <= fromMs - HEARTBEAT_MS &&
        one.toMs >= fromMs + HEARTBEAT_MS,
    );
    // After a start, the agent waits 3 s for the claims. A slow drive or a silent tuner box can delay its question.
    const isUnasked =
      home.had(fromMs - 20 * SEC, fromMs, 'agent off', 'asleep', 'signOut') &&
      (home.disk.isFar || home.had(fromMs - 20 * SEC, fromMs, 'mute'));
    const isOutage = home.had(fromMs - HEARTBEAT_MS, fromMs, 'backend');
    const isWeb = WEB_CHANNELS.includes(result.programme.channel); // needs no tuner, so both agents record it
    if (isTold && byAnother.some(isIn(fromMs)) && !isOutage && !isUnasked && !isWeb)
      complain('recorded by two agents', `from ${timeOf(fromMs)}`);
  }
}

/** Nothing is recorded outside the programme's time, or once the agent can know that nobody wants it. */
function checkUnwanted(home: Home, { programme, files, rows }: Result, complain: Complain): void {
  const { unwantedMs, refusedMs, cancelledMs, startMs, paddingMs, earliestMs, latestMs, sentMs, account } =
    programme;
  // Somebody stopped the recording at the programme's old time, and may still want to have it at the new time.
  const isStopOfOldTime = earliestMs < startMs - paddingMs && (unwantedMs ?? startMs) < startMs - paddingMs;
  // Once the agent knows of a change, it records nothing at the old time.
  const isOldTimePast = earliestMs < (sentMs ?? latestMs);
  const dueMs = isOldTimePast ? earliestMs : startMs - paddingMs;
  for (const { fromMs, toMs } of files) {
    const times = `recorded from ${timeOf(fromMs)} to ${timeOf(toMs)}`;
    // If the user asks at the very end, a minute is recorded. If the computer is away then, a recording ends late.
    const isLate =
      toMs > latestMs + 1.5 * MIN && !home.had(latestMs, toMs, 'agent off', 'asleep', 'silentDrive');
    if (isLate || fromMs < dueMs - 10 * SEC) complain('recorded outside its time', times);
    const isSignedOut = home.obstacles.some(
      (one) => one.what === 'signOut' && one.fromMs + 10 * SEC < fromMs && fromMs < one.toMs,
    );
    if (account === 'user' && isSignedOut) complain('recorded while signed out', times);
    if (isStopOfOldTime && cancelledMs === null) continue;
    const isTold = toMs > (unwantedMs ?? toMs) + 20 * SEC;
    // If a programme leaves the list after it has begun, only the answer to a start says whether it is cancelled.
    const isAnswerLost =
      rows.length === 0 && (unwantedMs ?? 0) > startMs - paddingMs && home.had(fromMs, fromMs, 'backend');
    // The agent needs two refusals to stop a recording. Time in which it could not ask does not count.
    const outages = home.obstacles.filter(({ what }) => ['backend', 'agent off', 'signOut'].includes(what));
    const refusedForMs = toMs - (refusedMs ?? toMs) - covered(outages, refusedMs ?? toMs, toMs);
    // After each start, the agent asks the backend before it takes a tuner for what may be cancelled.
    const startedMs =
      home.obstacles.findLast((one) => one.what === 'agent off' && one.toMs < fromMs)?.toMs ?? 0;
    const isUnasked =
      startedMs > (cancelledMs ?? startedMs) && !home.had(startedMs - 10 * SEC, fromMs, 'backend');
    if ((isTold && !isAnswerLost) || isUnasked || refusedForMs > REFUSAL_MS) complain('unwanted', times);
  }
}

/** The backend has one row for every recording. */
function checkRows(home: Home, { programme, files, rows }: Result, complain: Complain): void {
  const own = rows.filter(({ by }) => by === 'this');
  // The backend doesn't say whose row it is. After an outage, the agent can take that of another one for its own, also when that one
  // has crashed.
  const isMistaken = rows.some(
    ({ by, startedMs }) =>
      by === 'another' &&
      home.had(Math.min(startedMs - RECOVERY_MS, programme.earliestMs), programme.latestMs, 'backend'),
  );
  if (isMistaken) return;
  for (const { id, status, report, by } of rows) {
    if (by === 'another' && report.recording_id !== undefined) complain('ended for another agent', id);
    if (by === 'this' && status === 'recording') complain('open row', id);
    const isSaved = status === 'completed' || status === 'partial';
    if (by === 'this' && isSaved && !files.some(({ path }) => path === report.file_path))
      complain('row without file', `${id} ${report.file_path}`);
  }
  // The household's players list each of them. After each start, the agent asks again.
  const failed = own.filter(({ status }) => status === 'failed').length;
  const starts = home.obstacles.filter(({ what }) => what === 'agent off').length;
  if (failed > MANY_ROWS + starts) complain('many failed rows', `${failed}`);
  for (const file of files) {
    const { path, fromMs, toMs } = file;
    const count = rows.filter(({ report }) => report.file_path === path).length;
    // There is no row for a recording that began during an outage, if the programme was cancelled before its end.
    // After a crash during a quit, ffmpeg goes on for some seconds, when the recording has already been reported.
    const isLeftByQuit = toMs - fromMs < 20 * SEC && home.had(toMs - 20 * SEC, toMs + 20 * SEC, 'quit');
    if (count === 0 && programme.cancelledMs === null && !isLeftByQuit && !isGivenUp(home, programme, file))
      complain('file without row', path);
    if (count > 1) complain('file with several rows', path);
  }
}

/** Checks that the backend's rows describe the files on the drive. */
function checkReports(home: Home, result: Result, complain: Complain): void {
  const { programme, fromMs, files, rows, unnoticedMs } = result;
  const { startMs, endMs, paddingMs, heardMs, sentMs } = programme;
  // If the user asks in the programme's last minute, the agent records a minute, and most of that comes after the programme.
  const isAskedAtEnd = fromMs >= endMs - MIN;
  // Something went wrong near its end, so that a complete recording may look cut short. One that begins in the programme's last
  // minute lasts a minute.
  const isEndDisturbed = home.obstacles.some(
    ({ fromMs }) => fromMs > programme.latestMs - HEARTBEAT_MS && fromMs < programme.latestMs + MIN,
  );
  for (const { id, status, startedMs, report } of rows) {
    // An attempt can truly fail, and the next one still save the whole programme. But what is saved cannot fail.
    // After each start and each sign-in, the agent has to ask the backend whether it still wants the rest of a long padding.
    const isSaved = files.some(
      (one) =>
        one.toMs > endMs - 5 * SEC &&
        one.toMs < startedMs &&
        !home.had(one.toMs, startedMs, 'agent off') &&
        !home.had(one.fromMs, startedMs, 'signOut'),
    );
    // The guide may have shortened the programme only after this attempt.
    const isEndKnown = sentMs !== null && sentMs < startedMs;
    if (status === 'failed' && isSaved && isEndKnown && !isAskedAtEnd)
      complain('falsely failed row', `${id}: ${report.error}`);
    const file = files.find(({ path }) => path === report.file_path);
    if (file === undefined) continue;
    const seconds = (file.toMs - file.fromMs) / SEC;
    // After a crash, the agent doesn't know the length.
    // If the agent crashes while it quits, it has already reported the recording, but ffmpeg goes on until the next start.
    const isLeftByQuit = home.had(file.fromMs, file.toMs, 'quit');
    const isWrong = Math.abs(Number(report.duration_sec) - seconds) > 20 + unnoticedMs / SEC;
    if (report.duration_sec && isWrong && !isLeftByQuit)
      complain('wrong length', `${id}: ${report.duration_sec} s instead of ${seconds} s`);
    const isWhole = !isAskedAtEnd && file.fromMs < fromMs + MIN && file.toMs > endMs - MIN;
    // The agent may not have heard yet that the guide has moved the programme.
    const isTimeKnown = sentMs !== null && sentMs < file.toMs - 5 * SEC;
    // If the guide moves a programme by hours while it is being recorded, that recording is complete at the programme's old end.
    const isOfOldTime = file.toMs < startMs - paddingMs + 5 * SEC;
    if (status === 'completed' && isTimeKnown && !isOfOldTime && file.toMs < endMs - 1.5 * MIN - unnoticedMs)
      complain('falsely complete row', `${id} ends at ${timeOf(file.toMs)}`);
    const isBeginningKnown = isTimeKnown && heardMs !== null && heardMs <= startMs && file === files[0];
    if (status === 'completed' && isBeginningKnown && file.fromMs > startMs + 1.5 * MIN)
      complain('complete without its beginning', `${id} begins at ${timeOf(file.fromMs)}`);
    const isCalledCut = status === 'partial' && !isLeftByQuit;
    if (isCalledCut && isWhole && file.toMs > programme.latestMs && !isEndDisturbed)
      complain('falsely partial row', `${id}: ${report.partial_reason}`);
  }
}

/** Nobody loses the picture for nothing, except once in ten minutes to each recording that can't succeed. */
function checkInterruptions(home: Home, complain: Complain): void {
  const begun = home.backend.programmes.flatMap((programme) => savedFiles(home, programme));
  const vain = home.interruptions.filter(({ atMs, freeTuners }) => {
    const isNear = (ms: number) => ms > atMs - 5 * SEC && ms < atMs + 30 * SEC;
    return begun.filter(({ fromMs }) => isNear(fromMs)).length <= freeTuners;
  });
  for (const { atMs, freeTuners } of vain) {
    // The agent may not have heard yet that the guide has moved a programme.
    const due = home.backend.programmes.filter(
      ({ earliestMs, latestMs }) => earliestMs < atMs + MIN && latestMs > atMs - 10 * MIN,
    );
    // If the clock is set back, the agent deletes what seems to come before the programme.
    if (due.some((programme) => isClockWrong(home, programme))) continue;
    // After an outage, the agent hears only at the next poll that a programme was cancelled.
    const isDisturbed = home.obstacles.some(
      ({ what, channel, fromMs, toMs }) =>
        (channel === undefined || due.some((one) => one.channel === channel)) &&
        fromMs < atMs + 30 * SEC &&
        toMs > atMs - (what === 'backend' ? 70 : 10) * SEC,
    );
    const mayComeSooner = home.had(atMs - 10 * MIN, atMs, ...NEW_CHANCES);
    const recent = vain.filter((one) => one.atMs <= atMs && one.atMs > atMs - 9.5 * MIN);
    if (!isDisturbed) complain('interrupted for nothing', `${timeOf(atMs)}, ${freeTuners} tuners free`);
    else if (!mayComeSooner && recent.length > due.length)
      complain('interrupted too often', `${recent.length} times in ten minutes before ${timeOf(atMs)}`);
  }
}
