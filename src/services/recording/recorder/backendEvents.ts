/**
 * Tells the backend when recordings start or fail. Finished captures are reported through `pendingCompletions`.
 *
 * A recording does not wait long for the backend: without an answer it begins under an id made from its schedule's id,
 * and the backend is asked again until it answers. Its id then replaces the first one.
 */
import type { RequestOptions } from '../../../session/api.js';
import { getApiClient } from '../../../session/api.js';
import { isSessionUncertain, isSignedInAs } from '../../../session/auth.js';
import { failedBody, failedStatus, failureMessage, isWorthRepeating } from '../../../session/http.js';
import type { JsonRecord } from '../../../util/records.js';
import { asRecord, textOrNull } from '../../../util/records.js';
import { within } from '../../../util/within.js';
import { isDriveThere } from '../../core/driveState.js';
import { exists } from '../../core/drives.js';
import { getRecordingsDir } from '../../core/recordingsDir.js';
import { ensureFlatSymlink, flatLinkPathOf, isWorthKeeping, removeFlatSymlink } from '../captureFile.js';
import type { Attempt, Programme } from '../nextStep.js';
import { isLeftOut, isOnlyPaddingLeft, isProbablyCancelled, isWanted, mayBeCancelled } from '../nextStep.js';
import {
  accountOf,
  allFound,
  beginAttempt,
  closeRow,
  dropAttempt,
  findAttempt,
  isUnanswered,
  programmesOnAir,
  saveProgrammes,
} from '../programmes.js';
import { markCommercialDetectionOff, readStartOptions } from '../recordingOptions.js';
import { emit, getActiveRecordings } from './state.js';

/** A recording that the backend lists as running. */
export interface RunningRow {
  id: string;
  title: string;
  /** Missing when the backend does not say to which schedule the recording belongs. */
  scheduleId?: string;
}

/** How much of a programme a silent backend may cost. */
const PATIENCE_MS = 10_000;
/**
 * Longer than for other requests, because a slow backend would add a recording with every repetition. The rest of a programme
 * that has left the list waits as long, because it may have been cancelled.
 */
const START_TIMEOUT_MS = 30_000;

/** A little less than the time between two polls. */
const BETWEEN_REFUSALS_MS = 50_000;

/** The start calls that are not answered yet. */
const calls = new Map<Attempt, Promise<void>>();
/** The attempts for which this run of the agent has asked. */
const askedNow = new WeakSet<Attempt>();
/** The attempts for which the backend may list a new recording whose id has not arrived here yet. */
const unnamed = new Set<Attempt>();

/** Starts a recording at the backend. Returns null when the backend refuses it; the next poll tries again. */
export async function reportStart(programme: Programme): Promise<Attempt | null> {
  const { title, id } = programme.schedule;
  if (!isWanted(programme)) return null; // cancelled while its start was prepared
  const isRepeated = isLeftOut(programme);
  const needsAnswer = isProbablyCancelled(programme);
  const attempt = beginAttempt(programme);
  // If the rest of the padding cannot be received, the backend must not list a failed recording beside the complete one.
  const isPadding = isOnlyPaddingLeft(programme, Date.now());
  const isUnheard = programme.isStartAnswered || (isPadding && !mayBeCancelled(programme));
  if (attempt.row === 'open' || (attempt.row === 'unasked' && isUnheard)) return attempt;
  const patienceMs = programme.wish === 'unlisted' ? START_TIMEOUT_MS : PATIENCE_MS;
  try {
    await within(patienceMs, askToStart(programme, attempt), 'the backend takes too long');
  } catch (error) {
    const status = failedStatus(error); // `postRecordingEvent` has logged it
    if (isRefusal(status, isRepeated)) {
      if (status === 401) programme.problem = 'SIGNED_OUT';
      dropAttempt(programme, attempt);
      return null;
    }
    if (needsAnswer) return null; // the next poll asks whether the backend has begun the recording
    console.warn(`[recorder] The backend has not started "${title}" — recording it all the same`);
  }
  const folder = JSON.stringify(chosenFolder(programme));
  console.log(
    `[recorder] Using recording_id="${attempt.recordingId}" (scheduleId="${id}", folder=${folder})`,
  );
  return attempt;
}

/** Returns true when the backend does not want the recording. Without an answer, it is recorded all the same. */
function isRefusal(status: number | null, isRepeated: boolean): boolean {
  if (status === null || status === 429 || status >= 500) return false;
  if (status === 401) return !isSessionUncertain();
  // The backend may count a programme as recorded although the agent has only saved a part of it.
  return status !== 409 || !isRepeated;
}

/** Returns the folder that the user has chosen for the programme, or null. */
export function chosenFolder({ startReply }: Programme): string | null {
  return textOrNull(startReply.save_folder ?? startReply.saveFolder);
}

/** Asks the backend for the ids of the running recordings that have none. Called at every poll. */
export async function repeatUnansweredStarts(): Promise<void> {
  for (const { attempt, filePath } of getActiveRecordings())
    if (isUnanswered(attempt) && (await isWorthKeeping(filePath))) void settleStart(attempt.recordingId);
}

/**
 * Returns the id by which the backend knows a recording, and asks for it if necessary. Returns null when there is
 * still no answer.
 */
export async function settleStart(recordingId: string): Promise<string | null> {
  const found = findAttempt(recordingId);
  if (found === undefined) return recordingId;
  const { programme, attempt } = found;
  if (isUnanswered(attempt)) await askToStart(programme, attempt).catch(() => {});
  return isUnanswered(attempt) ? null : attempt.recordingId;
}

/**
 * Reports that nothing was saved. Returns false when the backend does not hear of it. The next reconciliation then settles the
 * row.
 */
export async function reportFailure(attempt: Attempt, error: string, errorCode?: string): Promise<boolean> {
  attempt.failure = error;
  saveProgrammes();
  await calls.get(attempt)?.catch(() => {});
  if (attempt.row === 'asked') return false;
  const isSettled = attempt.row === 'unasked' || (await postFailure(attempt.recordingId, error, errorCode));
  if (isSettled) closeRow(attempt.recordingId);
  return isSettled;
}

/** Returns true when the backend needs to hear no more of the recording. */
export async function postFailure(recordingId: string, error: string, errorCode?: string): Promise<boolean> {
  try {
    const body = { recording_id: recordingId, error, ...(errorCode !== undefined && { errorCode }) };
    await postRecordingEvent('/api/recordings/fail', body, { account: accountOf(recordingId) });
    return true;
  } catch (failure) {
    return !isWorthRepeating(failedStatus(failure));
  }
}

/** Returns true while the backend may list a new recording whose id has not arrived here yet. */
export function isStartInFlight(): boolean {
  return unnamed.size > 0;
}

/**
 * Returns the recordings that the backend lists as running. Recordings for which the answer to the start was lost get their
 * ids from this list. Rejects when the backend does not answer.
 */
export async function syncRunningRows(): Promise<RunningRow[]> {
  const asked = allFound().filter(({ attempt }) => isAsked(attempt));
  const { data } = await getApiClient().get('/api/recordings?status=recording');
  const rows = parseRows(data);
  for (const { programme, attempt } of asked) {
    if (!isAsked(attempt)) continue; // the answer has arrived after all
    if (!isSignedInAs(programme.account)) continue; // the list does not have its row
    const row = rows.find((one) => findAttempt(one.id) === undefined && isRowOf(one, programme));
    if (row === undefined) {
      if (!unnamed.has(attempt)) attempt.row = 'unasked';
      continue;
    }
    // The row may also belong to a recording that is being started. Then the answer to that start will say so.
    const rivals = asked.filter((one) => isAsked(one.attempt) && isRowOf(row, one.programme));
    if (rivals.length === 1 || !rivals.some((one) => unnamed.has(one.attempt)))
      adopt(programme, attempt, row.id);
  }
  return rows;
}

/**
 * Returns the programme of a recording whose id is not known here, because the answer to its start has not arrived yet or because
 * another agent records it.
 */
export async function findRunningProgramme(recordingId: string): Promise<Programme | undefined> {
  const rows = await syncRunningRows().catch(() => []);
  const own = findAttempt(recordingId)?.programme;
  const row = rows.find(({ id }) => id === recordingId);
  if (own !== undefined || row === undefined) return own;
  const [programme, namesake] = programmesOnAir().filter((one) => isRowOf(row, one));
  return namesake === undefined ? programme : undefined;
}

function parseRows(data: unknown): RunningRow[] {
  const { recordings, data: listed } = asRecord(data);
  const rows = [data, recordings, listed].find((value) => Array.isArray(value)) ?? [];
  return rows.flatMap((raw) => {
    const row = asRecord(raw);
    const id = textOrNull(row.id ?? row.recording_id);
    const title = row.title ?? row.program_title;
    const scheduleId = textOrNull(row.schedule_id ?? row.scheduleId) ?? undefined;
    if (id !== null) return [{ id, title: typeof title === 'string' ? title : 'Untitled', scheduleId }];
    console.warn('[reconciliation] row missing id — skipping', raw);
    return [];
  });
}

/** Where the backend's list has no schedule ids, the titles are compared. */
function isRowOf({ scheduleId, title }: RunningRow, { schedule }: Programme): boolean {
  return scheduleId === undefined ? title === schedule.title : scheduleId === schedule.id;
}

/** Returns true while the backend may have a row for the attempt, but its id has not arrived here. */
function isAsked({ row }: Attempt): boolean {
  return row === 'asked';
}

/** Asks the backend once for each attempt. Rejects when the backend refuses, fails or does not answer. */
function askToStart(programme: Programme, attempt: Attempt): Promise<void> {
  const call = calls.get(attempt) ?? ask(programme, attempt).finally(() => calls.delete(attempt));
  calls.set(attempt, call);
  return call;
}

async function ask(programme: Programme, attempt: Attempt): Promise<void> {
  if (!isSignedInAs(programme.account)) throw new Error('its account is not signed in');
  // The answer changes the name under which the file is played.
  if (attempt.file !== null && !(await isDriveThere(attempt.file))) throw new Error('its drive is not there');
  if (isAsked(attempt)) await syncRunningRows().catch(() => {});
  if (!isUnanswered(attempt)) return;
  if (isAsked(attempt)) throw new Error('the backend does not say whether it has a row for it');
  attempt.row = 'asked';
  saveProgrammes(); // before the call, because the agent may end before the answer
  askedNow.add(attempt);
  unnamed.add(attempt);
  try {
    const body = { schedule_id: programme.schedule.id };
    const options = { account: programme.account, timeout: START_TIMEOUT_MS };
    const reply = await postRecordingEvent('/api/recordings/start', body, options);
    programme.startReply = reply;
    adopt(programme, attempt, textOrNull(reply.recording_id) ?? textOrNull(reply.recordingId));
  } catch (error) {
    noteRefusal(programme, attempt, failedStatus(error));
    throw error;
  } finally {
    unnamed.delete(attempt);
  }
}

/**
 * After a final refusal the recording keeps its id, and the backend is not asked again. But when the backend does not find
 * the schedule of a recording that runs or is starting, the user may have cancelled that: the next poll asks again.
 */
function noteRefusal(programme: Programme, attempt: Attempt, status: number | null): void {
  // Several requests may follow within seconds, for example when the agent starts.
  if (status === 404 && Math.abs(Date.now() - programme.notFoundAtMs) >= BETWEEN_REFUSALS_MS) {
    programme.notFoundCount += 1;
    programme.notFoundAtMs = Date.now();
  }
  if (status === 404 && attempt.end === null) attempt.row = 'unasked';
  else if (!isWorthRepeating(status)) attempt.row = 'open';
  saveProgrammes();
}

/**
 * Gives a recording the backend's id. The recording may be running or ending at this moment. If an earlier run of the agent asked
 * for it, the user may have cancelled it since.
 */
function adopt(programme: Programme, attempt: Attempt, recordingId: string | null): void {
  const from = attempt.recordingId;
  attempt.row = 'open';
  attempt.recordingId = recordingId ?? from;
  // After a sign-out, the user may cancel the programme without this agent's hearing of it.
  programme.isStartAnswered = askedNow.has(attempt) && isSignedInAs(programme.account);
  programme.isAccepted = programme.isStartAnswered;
  programme.notFoundCount = 0;
  saveProgrammes();
  if (!readStartOptions(programme.startReply).commercialDetection) {
    markCommercialDetectionOff(attempt.recordingId);
    console.log(
      `[recorder] "Find commercials" is off for "${programme.schedule.title}" (${attempt.recordingId})`,
    );
  }
  if (recordingId === null) {
    console.warn(
      '[recorder] /start did not return a recording_id — falling back to scheduleId. Backend complete/fail callbacks will likely 404.',
    );
    return;
  }
  if (recordingId === from) return; // the list has already said it
  if (attempt.file !== null) void renameCapture(attempt.file, from, recordingId);
  emit('renamed', { from, to: recordingId });
}

/** Gives a capture the second name that belongs to its new id. */
async function renameCapture(file: string, from: string, to: string): Promise<void> {
  console.log(`[recorder] The backend has answered: recording ${from} is ${to} from now on`);
  const recordingsDir = await getRecordingsDir();
  if (await exists(file).catch(() => false)) await ensureFlatSymlink(file, flatLinkPathOf(recordingsDir, to));
  await removeFlatSymlink(flatLinkPathOf(recordingsDir, from));
}

/** Returns the response's body. Rejects when there was no response or an error status. */
async function postRecordingEvent(
  endpoint: string,
  body: JsonRecord,
  options: RequestOptions,
): Promise<JsonRecord> {
  const sent = JSON.stringify(body);
  console.log(`[recorder] → POST ${endpoint}: ${sent}`);
  try {
    const { status, data } = await getApiClient().post(endpoint, body, options);
    console.log(`[recorder] ← ${endpoint} OK status=${status} data=${JSON.stringify(data)}`);
    return asRecord(data);
  } catch (error) {
    const answer = JSON.stringify(failedBody(error));
    console.error(
      `[recorder] ← ${endpoint} FAILED status=${failedStatus(error)} data=${answer} message=${failureMessage(error)} sent=${sent}`,
    );
    throw error;
  }
}
