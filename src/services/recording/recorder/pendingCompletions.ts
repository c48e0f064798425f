/**
 * Reports every capture worth keeping to the backend. A journal on disk keeps the reports across crashes and
 * outages. A recording whose start the backend has not answered either is started there first.
 */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { appHome } from '../../../config.js';
import { getApiClient } from '../../../session/api.js';
import { failedBody, failedStatus, failureMessage, isWorthRepeating } from '../../../session/http.js';
import { writeJsonAtomic } from '../../../util/atomicFile.js';
import { orNull } from '../../../util/orNull.js';
import { asRecord, errorCode, errorText } from '../../../util/records.js';
import { noteSaved } from '../programmes.js';
import { settleStart } from './backendEvents.js';

interface CompletionReport {
  recording_id: string;
  /** The size in MiB, with two decimals. */
  file_size_mb: number;
  /** 0 when unknown. */
  duration_sec: number;
  storage_url: string;
  storage_type: 'local';
  file_path: string;
  partial?: true;
  partial_reason?: string;
}

interface CompletionResult {
  /**
   * True when nothing more needs to be done. With false the report stays in the journal for the next replay.
   */
  ok: boolean;
  /** The backend's response when it accepted the report. */
  response: unknown;
}

interface PendingCompletion extends CompletionReport {
  version: 1;
  firstAttemptAt: string;
}

const WAITS_BEFORE_ATTEMPTS_MS = [0, 1000, 2000, 4000, 8000];
const REPLAY_PACE_MS = 500;
const EXPIRY_DAYS = 7;
const MS_PER_DAY = 86_400_000;

/** The reports that are being sent. A replay must not send them again. */
const sending = new Set<string>();
let replay: Promise<void> | null = null;

/** Returns a size in the backend's unit. */
export function sizeInMib(bytes: number): number {
  return Math.round((bytes / 1_048_576) * 100) / 100;
}

/** Builds a report. With a reason it marks the capture as partial. */
export function completionReport(
  recordingId: string,
  filePath: string,
  bytes: number,
  durationSec: number,
  partialReason?: string,
): CompletionReport {
  return {
    recording_id: recordingId,
    file_size_mb: sizeInMib(bytes),
    duration_sec: durationSec,
    storage_url: filePath,
    storage_type: 'local',
    file_path: filePath,
    ...(partialReason !== undefined && { partial: true, partial_reason: partialReason }),
  };
}

/** Writes the report to the journal and sends it. Never rejects. */
export async function completeWithRetry(report: CompletionReport): Promise<CompletionResult> {
  addToJournal(report);
  return deliver(report);
}

/**
 * Sends the reports that the backend has not accepted yet. Called at every poll and after every connection. A call during
 * a replay waits for that one. Never rejects.
 */
export function drainPendingCompletions(): Promise<void> {
  replay ??= replayJournal().finally(() => {
    replay = null;
  });
  return replay;
}

async function replayJournal(): Promise<void> {
  const paths = journalPaths();
  if (paths.length === 0) return;
  console.log(`[pendingCompletions] draining ${paths.length} pending completion(s)`);
  let resolved = 0;
  for (const [index, path] of paths.entries()) {
    if (index > 0) await delay(REPLAY_PACE_MS, undefined, { ref: false });
    const report = takeFromJournal(path);
    if (report !== null && !sending.has(report.recording_id) && (await deliver(report)).ok) resolved += 1;
  }
  console.log(`[pendingCompletions] drain complete — ${resolved}/${paths.length} resolved`);
}

/** Returns true when a recording has ended and its report has not reached the backend yet. */
export function isCompletionPending(recordingId: string): boolean {
  return sending.has(recordingId) || existsSync(journalPath(recordingId));
}

/** Sends a report, after the start of its recording if the backend has not answered that. */
async function deliver(report: CompletionReport): Promise<CompletionResult> {
  const id = report.recording_id;
  sending.add(id);
  try {
    const knownId = await settleStart(id);
    if (knownId === null) return { ok: false, response: null }; // the next poll asks again
    if (knownId === id) return await send(report);
    const renamed = { ...report, recording_id: knownId };
    addToJournal(renamed);
    removeFromJournal(journalPath(id));
    return await deliver(renamed);
  } finally {
    sending.delete(id);
  }
}

async function send(report: CompletionReport): Promise<CompletionResult> {
  const id = report.recording_id;
  for (const [index, waitMs] of WAITS_BEFORE_ATTEMPTS_MS.entries()) {
    if (waitMs > 0) await delay(waitMs, undefined, { ref: false });
    try {
      const response = await getApiClient().post('/api/recordings/complete', report);
      settle(id);
      return { ok: true, response };
    } catch (error) {
      const status = failedStatus(error);
      const said = `${status ?? 'ERR'} ${failureMessage(error)}`;
      if (isWorthRepeating(status)) {
        await waitAsAsked(id, said, error, index + 1);
        continue;
      }
      const isDone = status === 404 || status === 409; // deleted or already reported: nothing more to do
      const end = isDone ? `backend ${status} — treating as complete,` : `non-retryable ${said} —`;
      console.warn(`[pendingCompletions] ${id}: ${end} removing pending file`);
      settle(id);
      return { ok: true, response: null };
    }
  }
  return { ok: false, response: null };
}

async function waitAsAsked(id: string, said: string, error: unknown, attempt: number): Promise<void> {
  const attempts = WAITS_BEFORE_ATTEMPTS_MS.length;
  const asked = failedBody(error).retry_after_seconds;
  const seconds = typeof asked === 'number' ? Math.min(Math.max(asked, 1), 60) : null;
  let next = 'will retry';
  if (attempt === attempts) next = `exhausted ${attempts} attempts, leaving pending file for next drain`;
  else if (seconds !== null) next = `honoring retry_after=${seconds}s`;
  console.warn(`[pendingCompletions] ${id}: ${said} — ${next}`);
  if (attempt < attempts && seconds !== null) await delay(seconds * 1000, undefined, { ref: false });
}

function settle(recordingId: string): void {
  removeFromJournal(journalPath(recordingId));
  noteSaved(recordingId);
}

function addToJournal(report: CompletionReport): void {
  const pending: PendingCompletion = { version: 1, ...report, firstAttemptAt: new Date().toISOString() };
  try {
    writeJsonAtomic(journalPath(report.recording_id), pending);
  } catch (error) {
    console.warn(
      `[pendingCompletions] could not write pending file for ${report.recording_id} — falling back to in-memory retry`,
      errorText(error),
    );
  }
}

/** Reads a report from the journal. Deletes the file when it is malformed or too old. */
function takeFromJournal(path: string): CompletionReport | null {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    // Another attempt has delivered this report in the meantime.
    if (errorCode(error) !== 'ENOENT')
      console.warn(`[pendingCompletions] could not read ${basename(path)}`, errorText(error));
    return null;
  }
  const pending: unknown = orNull(() => JSON.parse(text));
  if (!isPending(pending)) {
    console.warn(`[pendingCompletions] malformed pending file ${basename(path)} — deleting`);
    removeFromJournal(path);
    return null;
  }
  const { version: _, firstAttemptAt, ...report } = pending;
  const ageDays = (Date.now() - Date.parse(firstAttemptAt)) / MS_PER_DAY;
  if (ageDays <= EXPIRY_DAYS) return report;
  console.warn(
    `[pendingCompletions] giving up on ${report.recording_id} after ${EXPIRY_DAYS} days, deleting`,
  );
  removeFromJournal(path);
  return null;
}

function isPending(value: unknown): value is PendingCompletion {
  const record = asRecord(value);
  const all = (type: string, names: string[]) => names.every((name) => typeof record[name] === type);
  return (
    record.version === 1 &&
    record.storage_type === 'local' &&
    all('string', ['recording_id', 'storage_url', 'file_path', 'firstAttemptAt']) &&
    all('number', ['file_size_mb', 'duration_sec'])
  );
}

function removeFromJournal(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    const recordingId = basename(path, '.json');
    console.warn(`[pendingCompletions] could not remove pending file for ${recordingId}`, errorText(error));
  }
}

function journalPaths(): string[] {
  try {
    const names = readdirSync(journalDir()).filter((name) => name.endsWith('.json'));
    return names.map((name) => join(journalDir(), name));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT')
      console.warn(`[pendingCompletions] could not list ${journalDir()}`, errorText(error));
    return [];
  }
}

function journalPath(recordingId: string): string {
  return join(journalDir(), `${recordingId.replace(/[^A-Za-z0-9_-]/g, '_')}.json`);
}

function journalDir(): string {
  return join(appHome(), 'Trevik', '.cache', 'pending-completions');
}
