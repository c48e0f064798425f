/** Adds every finished recording to the household's library. */
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { getAccount } from '../../session/auth.js';
import { failedStatus, failureMessage, isWorthRepeating } from '../../session/http.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, errorCode, errorText, textOrNull } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { isDriveThere } from '../core/driveState.js';
import { realpath, stat } from '../core/drives.js';
import { readJournals } from '../core/journal.js';
import { isStartUnanswered } from '../recording/programmes.js';
import type { ImportContext } from '../recording/recorder.js';
import { getActiveRecordings, on, onOutcome, setRecordingImporter } from '../recording/recorder.js';
import {
  isCommercialDetectionOff,
  markCommercialDetectionOff,
  shouldDetectCommercials,
} from '../recording/recordingOptions.js';
import { setImportedFiles } from '../recording/recordingReconciliation.js';
import { fileNumber, fileVersion } from './fileVersion.js';
import type { ImportRecord } from './importedRecordings.js';
import {
  followMovedRecordings,
  loadImportedRecordings,
  readImportedRecordings,
  saveImportRecord,
} from './importedRecordings.js';
import { resolveAgentId } from './libraryFolders.js';
import { registerLocalItem } from './libraryMaps.js';
import {
  forgetImport,
  noteRecordingEnd,
  noteRecordingStart,
  pendingImports,
  renameImport,
} from './pendingImports.js';
import { itemPayload, plausibleDurationSec, probeVideoFile, titleFromPath } from './videoProbe.js';

/**
 * Some refusals leave the recording's note in place, so that `retryPendingImports` tries again,
 * and others drop it with `forgetImport`. 'no-agent-id' and 'unknown-recording' keep it,
 * 'already-imported' drops it, and for the rest it depends on the error behind them.
 */
type Refusal =
  | 'already-imported'
  | 'file-missing'
  | 'no-agent-id'
  | 'library-disabled'
  | 'post-failed'
  | 'unknown-recording';

export type ImportResult =
  /** `created` is false when the backend already had an item for the file. */
  { ok: true; itemId: string; created: boolean } | { ok: false; reason: Refusal };

type SkipDetection = (
  itemId: string,
  filePath: string,
  durationSec: number | null,
  channelNumber: string,
) => unknown;

/**
 * 600,000 ms are ten minutes.
 */
const RETRY_INTERVAL_MS = 600_000;

/** The backend can refuse an import for a moment while the tunnel stays connected. */
const retries = createRepeatedTask(retryPendingImports, {
  everyMs: RETRY_INTERVAL_MS,
  failure: '[libraryImporter] retry unexpected throw',
});
/** The running imports, by recording id. The recorder and a retry after reconnecting can request the same import. */
const running = new Map<string, Promise<ImportResult>>();
/**
 * While this is null, `findCommercials` queues nothing and the import still succeeds.
 */
let enqueueSkipDetection: SkipDetection | null = null;

/** Sets the function that is called for every imported recording whose commercials the user wants detected. */
export function setSkipDetection(enqueue: SkipDetection): void {
  enqueueSkipDetection = enqueue;
}

/** From now on, imports every finished recording into the library. */
export function startRecordingImport(): void {
  setRecordingImporter(importRecording);
  on('start', (recordingId) => void noteStart(recordingId));
  // An import that was waiting under the old id is started at once under the new one, without
  // waiting for the next retry.
  on('renamed', ({ from, to }) => {
    const waiting = renameImport(from, to);
    if (waiting !== undefined) void importRecording(waiting);
  });
  // Nothing remains to be imported after these two outcomes, so the note made at the start is
  // dropped.
  onOutcome(({ recordingId, result }) => {
    if (result === 'failed' || result === 'prevented') forgetImport(recordingId);
  });
  // Unreadable records cause an error instead of an empty list, which would look as if nothing had
  // ever been imported.
  setImportedFiles(async () => {
    if (!(await readImportedRecordings())) throw new Error('the records of the imports cannot be read');
    return loadImportedRecordings().map(({ recording_id, real_path }) => [recording_id, real_path]);
  });
  void followMovedRecordings(); // the household may have renamed some while the agent was off
  retries.start();
}

export function stopRecordingImport(): void {
  retries.stop();
}

/** Retries the imports that an outage, a quit or a crash prevented. */
export async function retryPendingImports(): Promise<void> {
  await readJournals();
  // The recordings are imported one after the other, since each import is awaited before the next
  // begins.
  for (const recording of pendingImports(await getAccount())) {
    // A failed `stat` gives null, which does not count as too small. The recording then goes to
    // `importRecording`, which decides by the error code whether the file is really gone.
    const stats = await stat(recording.filePath).catch(() => null);
    // The recorder has reported recordings below this size as failed.
    const isTooSmall = stats !== null && stats.size < config.minRecordingSizeBytes;
    if (isTooSmall) forgetImport(recording.recordingId);
    else await importRecording(recording);
  }
}

async function noteStart(id: string): Promise<void> {
  // The capture is looked up before the first await, while it still has the id from the event. Its
  // fields are read only after the await, so that the note gets the current id.
  const capture = getActiveRecordings().find(({ recordingId }) => recordingId === id);
  if (capture === undefined) return;
  const account = await getAccount();
  const { scheduleId, recordingId, title: programTitle, channelNumber, filePath } = capture; // the id may have changed
  noteRecordingStart({ scheduleId, recordingId, programTitle, channelNumber, filePath, account });
}

/** Imports a finished recording into the library. Never rejects. */
export function importRecording(context: ImportContext): Promise<ImportResult> {
  // A second request for the same recording gets the promise of the first, and its own context is
  // not used. The entry is removed when the import settles, so a later retry starts afresh. That
  // removal runs in a promise callback and therefore always after the `set` below, even when the
  // import ends quickly.
  const { scheduleId, recordingId, programTitle } = context;
  const attempt =
    running.get(recordingId) ??
    runImport(context)
      .catch((error: unknown): ImportResult => {
        const text = errorText(error);
        console.error(`[libraryImporter] import failed for schedule ${scheduleId} ("${programTitle}")`, text);
        return { ok: false, reason: 'post-failed' };
      })
      .finally(() => running.delete(recordingId));
  running.set(recordingId, attempt);
  return attempt;
}

async function runImport(context: ImportContext): Promise<ImportResult> {
  const { scheduleId, recordingId, filePath } = context;
  // This comes before all checks, so that a refusal that does not call `forgetImport` leaves the
  // recording waiting for a retry.
  const note = noteRecordingEnd(context);
  const refuse = (reason: Refusal, problem: string): ImportResult => {
    console.warn(`[libraryImporter] ${problem}`);
    return { ok: false, reason };
  };
  if (isStartUnanswered(recordingId))
    return refuse(
      'unknown-recording',
      `the backend does not know "${context.programTitle}" yet — it is imported later`,
    );
  await readImportedRecordings();
  // Both ids must match, so another recording of the same schedule is still imported.
  const isImported = loadImportedRecordings().some(
    (record) => record.schedule_id === scheduleId && record.recording_id === recordingId,
  );
  if (isImported) {
    forgetImport(recordingId);
    return refuse('already-imported', `schedule ${scheduleId} already imported — skipping`);
  }
  // On failure `stats` holds the error code instead, so a string or null below means that the file
  // could not be examined.
  const stats = await stat(filePath).catch((error: unknown) => errorCode(error));
  if (stats === null || typeof stats === 'string') {
    // After any other error, such as that of a lost network drive, the recording is imported later.
    if (stats === 'ENOENT' && (await isDriveThere(filePath))) forgetImport(recordingId);
    return refuse('file-missing', `file missing, cannot import: ${filePath}`);
  }
  // The agent id belongs to the account that is signed in now. A recording noted under another
  // account must not end up in this one's library, so it is refused as 'no-agent-id' and its note
  // stays. Without a note there is nothing to compare, and the current account is used.
  const isSameAccount = note === undefined || note.account === (await getAccount());
  const agentId = isSameAccount ? await resolveAgentId() : null;
  if (agentId === null) return refuse('no-agent-id', 'could not resolve agent_id — skipping import');

  const item = await describeRecording(context, stats.size);
  // If the real path cannot be determined, the record keeps the path that the recorder gave.
  const realPath = await realpath(filePath).catch(() => filePath);
  const file = {
    real_path: realPath,
    file_version: (await fileVersion(realPath)) ?? undefined,
    file_number: (await fileNumber(realPath)) ?? undefined,
  };
  let reply: unknown;
  try {
    const body = { agent_id: agentId, items: [item] };
    reply = (await getApiClient().post('/api/library/items', body)).data;
  } catch (error) {
    const status = failedStatus(error);
    // This runs before the 404 is singled out, so `isWorthRepeating` alone decides for every
    // status whether the import is tried again.
    if (!isWorthRepeating(status)) forgetImport(recordingId);
    if (status === 404)
      return refuse('library-disabled', 'library endpoints unavailable (404) — skipping import');
    const said = `${status ?? 'ERR'} ${failureMessage(error)}`;
    return refuse('post-failed', `POST /api/library/items failed for "${context.programTitle}": ${said}`);
  }
  // The note is dropped only after the answer is handled: if `settleImport` throws, the recording
  // stays pending. An answer without an item id does not throw, so a recording that the backend
  // rejects in this way is not sent again.
  const result = settleImport(context, file, item.duration_seconds, asRecord(reply));
  forgetImport(recordingId);
  return result;
}

async function describeRecording(context: ImportContext, bytes: number) {
  const { scheduleId, recordingId, programTitle, channelNumber, filePath, wallClockSec } = context;
  const probed = await probeVideoFile({ source_path: filePath, size_bytes: bytes });
  const durationSec = plausibleDurationSec(probed.duration_seconds, wallClockSec);
  if (durationSec !== probed.duration_seconds) {
    console.warn(
      `[libraryImporter] implausible probed duration ${probed.duration_seconds}s for "${programTitle}" (capture ran ${wallClockSec ?? '?'}s wall clock) — storing null`,
    );
  }
  // The fields after the spread replace those of the same name from `itemPayload`, so the checked
  // duration wins over the probed one. A title of only spaces trims to an empty string, and
  // `title_raw` then comes from the file name, while `program_title` stays as it was.
  return {
    ...itemPayload(filePath, probed),
    duration_seconds: durationSec,
    title_raw: programTitle.trim() || titleFromPath(filePath),
    schedule_id: scheduleId,
    recording_id: recordingId,
    program_title: programTitle,
    channel_number: channelNumber,
  };
}

/** Handles the backend's answer to an import. */
function settleImport(
  context: ImportContext,
  file: Pick<ImportRecord, 'real_path' | 'file_version' | 'file_number'>,
  durationSec: number | null,
  { results, failures }: JsonRecord,
): ImportResult {
  const { scheduleId, recordingId, programTitle, channelNumber, filePath } = context;
  // The request carried exactly one item, so only the first result or failure matters.
  const result = asRecord(Array.isArray(results) ? results[0] : null);
  const itemId = textOrNull(result.id);
  if (itemId === null) {
    const failure = asRecord(Array.isArray(failures) ? failures[0] : null);
    const why = textOrNull(failure.error) ?? 'no result returned';
    console.warn(`[libraryImporter] backend rejected import for "${programTitle}": ${why}`);
    return { ok: false, reason: 'post-failed' };
  }
  // From here on, `resolveItemSourcePath` finds the file without asking the backend.
  registerLocalItem(itemId, filePath);
  // `runImport` looks for this record by its schedule and recording ids to recognise a repeated
  // import.
  saveImportRecord({
    version: 1,
    schedule_id: scheduleId,
    recording_id: recordingId,
    source_path: filePath,
    ...file,
    item_id: itemId,
    program_title: programTitle,
    channel_number: channelNumber,
    imported_at: new Date().toISOString(),
  });
  const created = result.created === true;
  console.log(`[libraryImporter] imported "${programTitle}" as library_item ${itemId} (created=${created})`);
  findCommercials(context, itemId, durationSec, result);
  return { ok: true, itemId, created };
}

/** Starts the detection of commercials, unless the user has disabled it for this recording. */
function findCommercials(
  { recordingId, programTitle, filePath, channelNumber }: ImportContext,
  itemId: string,
  durationSec: number | null,
  answer: JsonRecord,
): void {
  // Both the choice stored on this computer and the backend's answer count. The stored one is a
  // "switched off" mark, hence the negation.
  if (!shouldDetectCommercials(!isCommercialDetectionOff(recordingId), answer)) {
    markCommercialDetectionOff(recordingId);
    console.log(`[libraryImporter] "Find commercials" is off for "${programTitle}" — not analysing`);
    return;
  }
  try {
    // The item is already registered and recorded here. An error that escaped would make
    // `importRecording` report 'post-failed' for a successful import and leave its note pending,
    // so it is only logged.
    enqueueSkipDetection?.(itemId, filePath, durationSec, channelNumber);
  } catch (error) {
    console.warn('[libraryImporter] could not enqueue skip detection', errorText(error));
  }
}
