/**
 * Stores the records of the programmes, one for each, so that a restart or a crash loses nothing of what has happened to them.
 * `nextStep.ts` explains the records and decides from them.
 */
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { isSignedInAs, knownAccount } from '../../session/auth.js';
import { asRecord, isRecord, numberOrNull, textOrNull } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';
import { awakeMs, blindDuring, getBlindIntervals, lastAwaySinceMs } from '../core/sleepJournal.js';
import type { LossAlert } from '../notifications/raisers.js';
import { isLossTold, withdrawLoss } from '../notifications/raisers.js';
import { getPrimaryDevice } from '../tuners/deviceClient.js';
import { lastGrantedMs, mayRecordFrom, standbyLabel } from './deviceClaim.js';
import type { Attempt, Obstacle, Programme } from './nextStep.js';
import { attemptWithoutFile, hasSaved, isAnotherProgramme, isLeftOut, isWanted } from './nextStep.js';
import type { Schedule } from './schedule.js';
import { effectiveWindow, normalizeSchedule } from './schedule.js';
import { scheduleConsumesTuner } from './streamSource.js';

interface Records {
  programmes: Programme[];
  /** True once the file exists and can be read. From then on it has every recording of this computer. */
  isComplete: boolean;
  /** When the first list was asked for that was received after the agent had last been off or asleep. */
  listedAtMs: number;
}

export interface Found {
  programme: Programme;
  attempt: Attempt;
}

/** How long the record of a programme is kept after its end. The list of missed recordings goes back as far. */
const KEPT_MS = 7 * 24 * 60 * 60 * 1000;
const LAST_MINUTE_MS = 60_000;
/**
 * A programme that leaves the list so shortly before its start may have begun: by the backend's clock, or because the user has
 * added padding or the guide has moved it. The backend is then asked at the start that is known here.
 */
const LONGEST_ADVANCE_MS = 3_600_000;
/** After a start or a sleep, the agent hears within this time who may use the tuner device. */
const CLAIMS_HEARD_MS = 120_000;

const file = createStateFile<Records>({
  path: () => join(appHome(), '.trevik', 'programmes.json'),
  parse: parseRecords,
  toText,
  secret: true, // the address of a playlist may contain a password
  onWriteError: (error) => console.warn('[programmes] could not store what is recorded', error),
});
const WISHES = ['listed', 'instant', 'unlisted', 'cancelled', 'stopped'] as const;
const LOSSES = ['cutShort', 'noTuner', 'failed', 'missed'] as const;
const ROWS = ['unasked', 'asked', 'open', 'closed'] as const;
/** The text of the file, as this run has written it. */
let written: string | null = null;
const RUNNING_SINCE_MS = Date.now();
/** The attempts of this run that are being started, run or are being reported. */
const tracked = new Set<Attempt>();

export function allProgrammes(): readonly Programme[] {
  return file.load().programmes;
}

export function allAttempts(): Attempt[] {
  return allProgrammes().flatMap(({ attempts }) => attempts);
}

export function allFound(): Found[] {
  return allProgrammes().flatMap((programme) =>
    programme.attempts.map((attempt) => ({ programme, attempt })),
  );
}

/** Returns the programmes whose time, with their padding, is now. */
export function programmesOnAir(): Programme[] {
  return allProgrammes().filter((programme) => hasBegun(programme) && isOn(programme));
}

/** Returns the record of a schedule; the latest one, when the guide has moved a recorded programme to another time. */
export function findProgramme(scheduleId: string): Programme | undefined {
  return allProgrammes().findLast(({ schedule }) => schedule.id === scheduleId);
}

/** Returns the record of a schedule, and adds it when there is none. `unheardSinceMs` is for a new one. */
export function programmeOf(schedule: Schedule, unheardSinceMs: number | null = null): Programme {
  const known = findProgramme(schedule.id);
  if (known !== undefined && !isAnotherProgramme(known, schedule, Date.now())) return known;
  const [account, knownSinceMs] = [knownAccount(), Date.now()];
  const programme = parseProgramme({ schedule, account, wish: 'instant', knownSinceMs, unheardSinceMs });
  if (known && isWanted(known)) programme.knownSinceMs = known.knownSinceMs;
  if (known !== undefined) known.wish = 'cancelled'; // a recording that still runs continues to its planned end
  file.load().programmes.push(programme);
  return programme;
}

/** Returns since when the agent has been off or asleep without receiving a list after that; null if it has received one. */
function awaySince(): number | null {
  const { listedAtMs } = file.load();
  return getBlindIntervals().find(({ toMs }) => toMs >= listedAtMs)?.fromMs ?? null;
}

/**
 * Writes the records if they have changed. `tellOfLosses` calls this at every poll and when a recording has ended. Call it
 * yourself right after a change that a crash must not undo until then.
 */
export function saveProgrammes(): void {
  const records = file.load();
  const text = toText(records);
  if (text === written) return;
  records.isComplete = true;
  written = file.save(records) ? text : null;
}

/** Returns true once the records have all recordings of this computer. Another one then belongs to another agent. */
export function areRecordsComplete(): boolean {
  return file.load().isComplete;
}

/**
 * Returns the programmes that have a recording whose end the backend does not know yet. Call this before asking the backend for
 * its list: while the list is on its way, the end may be reported.
 */
export function unreportedProgrammes(): Programme[] {
  return allProgrammes().filter(({ attempts }) => !attempts.every(isClosed));
}

/**
 * Takes over the backend's list, which says nothing about the programmes of other accounts. It was asked for at `askedAtMs`,
 * perhaps before a sleep.
 */
export function noteList(
  schedules: Schedule[],
  unreported = unreportedProgrammes(),
  askedAtMs = Date.now(),
): void {
  const listed = new Set(schedules.map(({ id }) => id));
  for (const programme of allProgrammes()) {
    const { wish, schedule, account } = programme;
    if (!isSignedInAs(account)) continue;
    // After a sign-out and a new sign-in, or after another agent had it, the rest of a programme is recorded if the backend
    // agrees.
    const isBack = wish === 'cancelled' && findProgramme(schedule.id) === programme && isOn(programme);
    if (isBack) programme.problem = null; // nobody has tried since
    if ((wish !== 'listed' && !isBack) || listed.has(schedule.id)) continue;
    programme.wish = 'unlisted';
    if (!isLeftOut(programme) && !hasBegun(programme)) programme.notFoundCount = 1; // most likely, the user has cancelled it
    programme.mayLeaveList ||= effectiveWindow(schedule).effStartMs < Date.now() + LONGEST_ADVANCE_MS;
  }
  const unheardSinceMs = awaySince();
  for (const schedule of schedules) {
    const programme = programmeOf(schedule, unheardSinceMs);
    programme.schedule = schedule;
    programme.account = knownAccount();
    programme.notFoundCount = 0;
    programme.mayLeaveList = unreported.some((one) => one !== programme && one.schedule.id === schedule.id);
    if (programme.wish !== 'stopped') programme.wish = 'listed';
  }
  for (const programme of allProgrammes()) noteRecorder(programme);
  const records = file.load();
  // Changed only after an absence, because the file would otherwise be written every minute. A time in the future comes from a
  // clock that was ahead.
  if (unheardSinceMs !== null || records.listedAtMs > askedAtMs) records.listedAtMs = askedAtMs;
  forgetUseless();
}

/**
 * Returns true when another agent of the household records the programme. If that needs no tuner, this agent records it, too, but the
 * household hears of problems only from the other one: perhaps only that one is signed in to the TV provider.
 */
export function isLeftToOtherAgent(schedule: Schedule): boolean {
  const device = scheduleConsumesTuner(schedule) ? getPrimaryDevice() : null;
  // While this agent finds no device, another one may still record from it.
  return device === null ? standbyLabel() !== null : !mayRecordFrom(device.DeviceID).allowed;
}

/**
 * Notes whether this agent or another one records the programme. A change in the last minute is ignored, because it comes too
 * late for the other agent to begin.
 */
export function noteRecorder({ schedule, wish, byAnother }: Programme): void {
  if (wish === 'stopped') return; // no agent records the rest
  const nowMs = Date.now();
  const isInTime = (ms: number) => ms < effectiveWindow(schedule).endMs - LAST_MINUTE_MS;
  const current = byAnother.find(({ toMs }) => toMs === null);
  if (!isLeftToOtherAgent(schedule)) {
    if (current && isInTime(nowMs)) current.toMs = nowMs;
  } else if (!current) {
    // The other agent may have begun as soon as this one was off or asleep, unless the backend has let this one record since.
    const sinceMs = Math.max(lastAwaySinceMs(), lastGrantedMs());
    const fromMs = awakeMs() < CLAIMS_HEARD_MS ? Math.min(sinceMs, nowMs) : nowMs;
    if (isInTime(fromMs)) byAnother.push({ fromMs, toMs: null });
  }
}

/**
 * Called when the user asks for a recording that begins now. It is then tried again like a listed one, even if the backend does
 * not list it. The user may have stopped it before.
 */
export function noteInstant(schedule: Schedule): void {
  const programme = programmeOf(schedule);
  if (!isWanted(programme)) {
    // What was missed while nobody wanted it is no loss. If the recording fails again, the household hears of it again.
    programme.knownSinceMs = Date.now();
    programme.unheardSinceMs = null;
    programme.obstacles = [];
    programme.isMissed = false;
    if (programme.toldLoss !== null) {
      withdrawLoss(programme.toldLoss, schedule.title);
      programme.toldLoss = null;
    }
  }
  if (programme.wish !== 'listed') {
    programme.wish = 'instant';
    programme.schedule = schedule;
  }
  programme.notFoundCount = 0;
  programme.isStartAnswered = false;
  for (const attempt of programme.attempts) attempt.end &&= 'cutOff';
  saveProgrammes();
}

/** Called after a sign-out, and when another account has signed in: its list decides what is recorded. */
export function cancelProgrammes(): void {
  for (const programme of allProgrammes()) {
    if (programme.wish !== 'stopped') programme.wish = 'cancelled';
    // The user may cancel it without this agent's hearing of that.
    programme.isAccepted = false;
    programme.isStartAnswered = false;
    if (!isOn(programme)) programme.schedule = { ...programme.schedule, streamUrl: null }; // may contain a password
  }
  forgetUseless();
  saveProgrammes();
}

/** Starts an attempt, or continues the one that waits. */
export function beginAttempt(programme: Programme): Attempt {
  const attempt = attemptWithoutFile(programme) ?? addAttempt(programme);
  attempt.begunAtMs = Date.now();
  tracked.add(attempt);
  saveProgrammes();
  return attempt;
}

/** Called when an attempt has been reported or given up. */
export function stopTracking(attempt: Attempt): void {
  tracked.delete(attempt);
}

/** Removes an attempt that the backend has refused. */
export function dropAttempt(programme: Programme, attempt: Attempt): void {
  tracked.delete(attempt);
  programme.attempts = programme.attempts.filter((one) => one !== attempt);
  saveProgrammes();
}

/** Notes a capture's file. Call this before the first byte is written, so that the file can be found after a crash. */
export function noteFile(attempt: Attempt, path: string): void {
  for (const other of allAttempts()) if (other.file === path) other.file = null;
  attempt.file = path;
  saveProgrammes();
}

/** Called when the backend has accepted the end of a recording, or refuses to hear more of it. */
export function closeRow(recordingId: string): void {
  const found = findAttempt(recordingId);
  if (found === undefined) return;
  found.attempt.row = 'closed';
  saveProgrammes();
}

/** Like `closeRow`, for a recording whose file is kept. */
export function noteSaved(recordingId: string): void {
  const found = findAttempt(recordingId);
  if (found !== undefined) found.attempt.keptUntilMs ??= found.attempt.endedAtMs ?? found.attempt.begunAtMs;
  closeRow(recordingId);
}

/** Finds an attempt by its id, or by the id with which it began. */
export function findAttempt(recordingId: string): Found | undefined {
  const all = allFound();
  return (
    all.findLast(({ attempt }) => attempt.recordingId === recordingId) ??
    all.findLast(({ attempt }) => attempt.firstId === recordingId)
  );
}

/** Returns the account to which a recording belongs; null when that is unknown. */
export function accountOf(recordingId: string): string | null {
  return findAttempt(recordingId)?.programme.account ?? null;
}

/** Returns a recording's present id. Code that waits for something must ask again, because the id may change. */
export function presentId(recordingId: string): string {
  return findAttempt(recordingId)?.attempt.recordingId ?? recordingId;
}

/** Returns true while the recording has no id from the backend. */
export function isStartUnanswered(recordingId: string): boolean {
  const found = findAttempt(recordingId);
  return found !== undefined && isUnanswered(found.attempt);
}

export function isUnanswered({ row }: Attempt): boolean {
  return row === 'unasked' || row === 'asked';
}

/**
 * Returns true when an earlier run has left the attempt unreported, or when the backend has not accepted the report of a
 * failure. An attempt that will be continued does not count, nor one whose account is not signed in.
 */
export function isLeftOpen({ programme, attempt }: Found): boolean {
  if (!isSignedInAs(programme.account)) return false;
  const isContinued = attempt === attemptWithoutFile(programme) && isWanted(programme) && isOn(programme);
  return !isClosed(attempt) && !tracked.has(attempt) && !isContinued;
}

/** Returns the attempts for which `isLeftOpen` is true. */
export function attemptsLeftOpen(): Found[] {
  return allFound().filter(isLeftOpen);
}

function toText({ programmes, listedAtMs }: Records): string {
  return JSON.stringify({ version: 1, listedAtMs, programmes });
}

function addAttempt(programme: Programme): Attempt {
  const { id } = programme.schedule;
  const taken = new Set(allAttempts().flatMap(({ recordingId, firstId }) => [recordingId, firstId]));
  let recordingId = id;
  for (let copy = 2; taken.has(recordingId); copy += 1) recordingId = `${id}-${copy}`;
  const fruitless = programme.attempts
    .filter((one) => isClosed(one) && one.keptUntilMs === null)
    .slice(0, -1);
  const last = programme.attempts.at(-1);
  if (last && hasSaved(last)) programme.isStartAnswered = false; // the user may have cancelled the rest
  const attempt = parseAttempt({ recordingId, row: 'unasked' });
  programme.attempts = [...programme.attempts.filter((one) => !fruitless.includes(one)), attempt];
  return attempt;
}

function isClosed({ row }: Attempt): boolean {
  return row === 'closed';
}

function hasBegun({ schedule }: Programme): boolean {
  return effectiveWindow(schedule).effStartMs < Date.now();
}

function isOn({ schedule }: Programme): boolean {
  return effectiveWindow(schedule).effEndMs > Date.now();
}

/** Forgets the programmes that nobody wants any more, and those that ended long ago. */
function forgetUseless(): void {
  const records = file.load();
  records.programmes = records.programmes.filter((programme) => {
    const { wish, attempts, schedule, account } = programme;
    const isUnreported = !attempts.every(isClosed) && isSignedInAs(account); // a guest may never sign in again
    if (wish === 'listed' || isUnreported) return true;
    // The programme may be recorded after the next sign-in, or when a clock that was ahead has been set.
    const mayComeBack = wish === 'cancelled' && hasBegun(programme);
    if (!hasHistory(programme) && !isWanted(programme) && !mayComeBack) return false;
    return effectiveWindow(schedule).effEndMs > Date.now() - KEPT_MS;
  });
}

function hasHistory({ wish, attempts, toldLoss }: Programme): boolean {
  return attempts.length > 0 || wish === 'stopped' || toldLoss !== null;
}

function parseRecords(content: unknown): Records {
  const { version, listedAtMs, programmes } = asRecord(content);
  const parsed = (Array.isArray(programmes) ? programmes : []).map(parseProgramme);
  // Only the backend knows whether another agent has recorded what ended while this one was off. It waits for the first list.
  for (const programme of parsed) {
    const { endMs } = effectiveWindow(programme.schedule);
    const endedWhileOff = !isOn(programme) && blindDuring(endMs - LAST_MINUTE_MS, endMs) !== null;
    const isLeftToAnother =
      scheduleConsumesTuner(programme.schedule) && programme.byAnother.some(({ toMs }) => toMs === null);
    if (!hasHistory(programme) && (endedWhileOff || isLeftToAnother)) programme.wish = 'cancelled';
  }
  return {
    programmes: parsed,
    isComplete: version === 1,
    listedAtMs: numberOrNull(listedAtMs) ?? RUNNING_SINCE_MS,
  };
}

/** Fields that are missing get the values of a new record. */
function parseProgramme(content: unknown): Programme {
  const row = asRecord(content);
  const { wish, waiting, attempts, byAnother, obstacles, toldLoss } = row;
  const { sinceMs, isTold } = asRecord(waiting);
  const programme: Programme = {
    schedule: normalizeSchedule(row.schedule),
    account: textOrNull(row.account),
    knownSinceMs: numberOrNull(row.knownSinceMs) ?? Date.now(),
    wish: WISHES.find((known) => known === wish) ?? 'unlisted',
    stoppedAtMs: numberOrNull(row.stoppedAtMs),
    mayLeaveList: row.mayLeaveList === true,
    isAccepted: false,
    notFoundCount: numberOrNull(row.notFoundCount) ?? 0,
    notFoundAtMs: numberOrNull(row.notFoundAtMs) ?? 0,
    attempts: (Array.isArray(attempts) ? attempts : []).map(parseAttempt),
    problem: textOrNull(row.problem),
    warning: textOrNull(row.warning),
    waiting: isRecord(waiting) ? { sinceMs: numberOrNull(sinceMs) ?? 0, isTold: isTold === true } : null,
    interruptedAtMs: null, // a viewer may have given way in vain only because the agent ended
    startReply: asRecord(row.startReply),
    isStartAnswered: false, // the user may have cancelled it while the agent was off
    byAnother: (Array.isArray(byAnother) ? byAnother : []).map(parseSpan),
    unheardSinceMs: numberOrNull(row.unheardSinceMs),
    obstacles: (Array.isArray(obstacles) ? obstacles : []).map(parseObstacle),
    toldLoss: parseAlert(toldLoss),
    isMissed: row.isMissed === true || toldLoss === 'missed',
  };
  if (typeof toldLoss === 'string') programme.toldLoss = findAlert(programme);
  return programme;
}

function parseSpan(content: unknown): Programme['byAnother'][number] {
  const { fromMs, toMs } = asRecord(content);
  return { fromMs: numberOrNull(fromMs) ?? 0, toMs: numberOrNull(toMs) };
}

function parseObstacle(content: unknown): Obstacle {
  const { code, untilMs } = asRecord(content);
  return { code: textOrNull(code), untilMs: numberOrNull(untilMs) ?? 0 };
}

function parseAlert(content: unknown): LossAlert | null {
  const { kind, id } = asRecord(content);
  const known = LOSSES.find((one) => one === kind);
  return known === undefined ? null : { kind: known, id: textOrNull(id) ?? '' };
}

/** Finds the alert about a programme in whose record an earlier version has only noted that there is one. */
function findAlert({ schedule, attempts }: Programme): LossAlert | null {
  const ids = [schedule.id, ...attempts.flatMap(({ recordingId, firstId }) => [recordingId, firstId])];
  return LOSSES.flatMap((kind) => ids.map((id) => ({ kind, id }))).find(isLossTold) ?? null;
}

function parseAttempt(content: unknown): Attempt {
  const row = asRecord(content);
  const recordingId = textOrNull(row.recordingId) ?? '';
  return {
    recordingId,
    firstId: textOrNull(row.firstId) ?? recordingId,
    row: ROWS.find((known) => known === row.row) ?? 'open',
    begunAtMs: numberOrNull(row.begunAtMs) ?? 0,
    endMs: numberOrNull(row.endMs),
    hardCapAt: numberOrNull(row.hardCapAt) ?? Number.POSITIVE_INFINITY,
    file: textOrNull(row.file),
    end: row.end === 'finished' || row.end === 'cutOff' ? row.end : null,
    endedAtMs: numberOrNull(row.endedAtMs),
    keptUntilMs: numberOrNull(row.keptUntilMs),
    failure: textOrNull(row.failure),
  };
}
