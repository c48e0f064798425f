/**
 * Tells the backend when recordings start or fail. Finished captures are reported through `pendingCompletions`.
 *
 * A recording does not wait long for the backend: without an answer it begins under an id made from its schedule's id,
 * and the backend is asked again until it answers. Its id then replaces the first one. The same happens when nothing was
 * saved of an earlier recording of the programme: the backend hears of the next one only when that receives something.
 */
import { existsSync } from 'node:fs';
import { getApiClient } from '../../../session/api.js';
import { isSessionUncertain } from '../../../session/auth.js';
import { failedBody, failedStatus, failureMessage, isWorthRepeating } from '../../../session/http.js';
import type { JsonRecord } from '../../../util/records.js';
import { asRecord, textOrNull } from '../../../util/records.js';
import { within } from '../../../util/within.js';
import { getRecordingsDir, requireRecordingsDrive } from '../../core/paths.js';
import {
  captureDriveAnswers,
  ensureFlatSymlink,
  flatLinkPathOf,
  isWorthKeeping,
  removeFlatSymlink,
} from '../captureFile.js';
import {
  isPartlyRecorded,
  isStartInFlight,
  isStartUnanswered,
  isTrackedOrEnded,
  notedCaptures,
  noteEnd,
  noteStartAnswer,
  noteStartCall,
  presentId,
  trackCapture,
  trackUnanswered,
} from '../captureNotes.js';
import { markCommercialDetectionOff, readStartOptions } from '../recordingOptions.js';
import { fetchRunningRows } from '../runningRows.js';
import type { Schedule } from '../schedule.js';
import type { Begun } from './state.js';
import { emit, getActiveRecordings, on, renameRecording, unreported } from './state.js';

type StartAnswer = Omit<Begun, 'recordingId'> & { recordingId: string | null };

/** How much of a programme a silent backend may cost. */
const PATIENCE_MS = 10_000;
/** Longer than for other requests, because a slow backend would add a recording with every repetition. */
const START_TIMEOUT_MS = 30_000;

/** The start calls that are not answered yet, of recordings that run without the answer. */
const calls = new Map<string, Promise<void>>();
/** The answers to the starts of recordings of which nothing has been saved yet, by schedule id. */
const answers = new Map<string, StartAnswer>();
on('outcome', ({ scheduleId, willBeRetried }) => {
  if (!willBeRetried) forgetStartAnswer(scheduleId);
});

/** Called when a part of a programme has been saved. The backend is asked before the rest is recorded. */
export function forgetStartAnswer(scheduleId: string): void {
  answers.delete(scheduleId);
}

/** Starts a recording at the backend. Returns null when the backend refuses it; the next poll tries again. */
export async function reportStart(schedule: Schedule): Promise<Begun | null> {
  const { id, title } = schedule;
  const earlier = answers.get(id);
  if (earlier !== undefined) return { ...earlier, recordingId: trackUnanswered(id, null) };
  const call = callStart(id);
  let answer: StartAnswer | null = null;
  try {
    answer = await within(PATIENCE_MS, call, 'the backend takes too long');
  } catch (error) {
    const status = failedStatus(error); // `postRecordingEvent` has logged it
    if (status === 404) emit('notFound', id);
    if (isRefusal(status, schedule)) {
      if (status === 401) emit('refused', { schedule, code: 'SIGNED_OUT' });
      return null;
    }
    console.warn(`[recorder] The backend has not started "${title}" — recording it all the same`);
  }
  const recordingId = answer?.recordingId ?? trackUnanswered(id, title);
  if (answer === null) void settle(recordingId, call);
  else answers.set(id, answer);
  if (answer?.recordingId === null) noteAnswerWithoutId(recordingId);
  const { saveFolder = null, options = readStartOptions() } = answer ?? {};
  console.log(
    `[recorder] Using recording_id="${recordingId}" (scheduleId="${id}", folder=${JSON.stringify(saveFolder)})`,
  );
  return { recordingId, saveFolder, options };
}

/** Returns true when the backend does not want the recording. Without an answer, it is recorded all the same. */
function isRefusal(status: number | null, schedule: Schedule): boolean {
  if (status === null || status === 429 || status >= 500) return false;
  if (status === 401) return !isSessionUncertain();
  // The backend may count a programme as recorded although the agent has only saved a part of it.
  return status !== 409 || !isPartlyRecorded(schedule);
}

/** Asks the backend for the ids of the running recordings that have none. Called at every poll. */
export async function repeatUnansweredStarts(): Promise<void> {
  for (const { recordingId, filePath } of getActiveRecordings())
    if (isStartUnanswered(recordingId) && (await captureDriveAnswers(filePath)) && isWorthKeeping(filePath))
      void settleStart(recordingId);
}

/**
 * Returns the id by which the backend knows a recording, and asks for it if necessary. Returns null when there is
 * still no answer. With `onlyWait` a running call is awaited, but none is made.
 */
export async function settleStart(recordingId: string, { onlyWait = false } = {}): Promise<string | null> {
  const id = presentId(recordingId);
  if (!isStartUnanswered(id)) return id;
  await (calls.get(id) ?? (onlyWait ? null : settle(id, callStartLate(id))));
  return isStartUnanswered(id) ? null : presentId(id);
}

/**
 * Reports a failure. Never rejects: if the backend does not hear of it, the next reconciliation settles the
 * row.
 */
export async function reportFailure(recordingId: string, error: string, errorCode?: string): Promise<void> {
  const id = await settleStart(recordingId, { onlyWait: true });
  if (id === null) {
    noteEnd(recordingId); // the backend has never heard of the recording
    return;
  }
  try {
    await postRecordingEvent('/api/recordings/fail', {
      recording_id: id,
      error,
      ...(errorCode !== undefined && { errorCode }),
    });
    noteEnd(id);
  } catch (failure) {
    const isOver = [404, 409].includes(failedStatus(failure) ?? 0);
    if (isOver) noteEnd(id);
    else emit('unsettled', id);
  }
}

/** Rejects when the backend refuses, fails or does not answer. */
function callStart(scheduleId: string): Promise<StartAnswer> {
  return trackCapture(scheduleId, async () => {
    const body = { schedule_id: scheduleId };
    const answer = await postRecordingEvent('/api/recordings/start', body, { timeout: START_TIMEOUT_MS });
    return {
      recordingId: textOrNull(answer.recording_id) ?? textOrNull(answer.recordingId),
      saveFolder: textOrNull(answer.save_folder ?? answer.saveFolder),
      options: readStartOptions(answer),
    };
  });
}

/** Starts a running recording at the backend, unless that lists it already because an earlier answer was lost. */
async function callStartLate(recordingId: string): Promise<StartAnswer> {
  const { scheduleId = recordingId, title = null, file = null } = notedCaptures().get(recordingId) ?? {};
  // The answer changes the name under which the file is played.
  await requireRecordingsDrive();
  if (file !== null && !(await captureDriveAnswers(file))) throw new Error('its drive does not answer');
  const listedId = title === null ? undefined : await findLostStart(scheduleId, title);
  if (listedId !== undefined) return { recordingId: listedId, saveFolder: null, options: readStartOptions() };
  const recording = [...unreported].find((one) => one.recordingId === recordingId);
  noteStartCall(recordingId, title ?? recording?.title ?? null);
  return callStart(scheduleId);
}

/**
 * Returns the id of a recording that the backend lists for the schedule, and that this agent does not know. Where the list
 * has no schedule ids, the titles are compared. Rejects when the backend does not answer, or when the recording may be
 * another one that is being started now.
 */
async function findLostStart(scheduleId: string, title: string): Promise<string | undefined> {
  const rows = await fetchRunningRows().catch((error: unknown) => {
    if (failedStatus(error) === null) throw error; // the list may be there at the next attempt
    return [];
  });
  const unknown = rows.filter(
    (row) =>
      !notedCaptures().has(row.id) &&
      (row.scheduleId === undefined ? row.title === title : row.scheduleId === scheduleId),
  );
  if (unknown.length > 0 && isStartInFlight()) throw new Error('another recording is being started');
  return unknown.find(({ id }) => !isTrackedOrEnded(id))?.id;
}

/** Applies the answer to a recording that runs without it. Never rejects. */
function settle(recordingId: string, call: Promise<StartAnswer>): Promise<void> {
  const settled = (async () => {
    try {
      adopt(recordingId, await call);
    } catch (error) {
      // After a final refusal the recording keeps its id, and the backend is not asked again.
      if (!isWorthRepeating(failedStatus(error))) noteStartAnswer(recordingId, null);
    }
    calls.delete(recordingId);
  })();
  calls.set(recordingId, settled);
  return settled;
}

function adopt(firstId: string, { recordingId, options }: StartAnswer): void {
  if (recordingId === null) {
    noteAnswerWithoutId(firstId);
    return;
  }
  noteStartAnswer(firstId, recordingId);
  console.log(`[recorder] The backend has answered: recording ${firstId} is ${recordingId} from now on`);
  if (!options.commercialDetection) markCommercialDetectionOff(recordingId);
  const recordingsDir = getRecordingsDir();
  const link = flatLinkPathOf(recordingsDir, recordingId);
  const file = notedCaptures().get(recordingId)?.file;
  if (file && existsSync(file)) ensureFlatSymlink(file, link);
  removeFlatSymlink(flatLinkPathOf(recordingsDir, firstId));
  renameRecording(firstId, recordingId, link);
  emit('renamed', { from: firstId, to: recordingId });
}

function noteAnswerWithoutId(recordingId: string): void {
  noteStartAnswer(recordingId, null);
  console.warn(
    '[recorder] /start did not return a recording_id — falling back to scheduleId. Backend complete/fail callbacks will likely 404.',
  );
}

/** Returns the response's body. Rejects when there was no response or an error status. */
async function postRecordingEvent(
  endpoint: string,
  body: JsonRecord,
  options?: { timeout: number },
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
