/**
 * Reports every capture worth keeping to the backend. A journal on disk keeps the reports across crashes and outages.
 * Without its drive, the recordings are found again by `recordingReconciliation.ts`. A recording whose start the backend has
 * not answered either is started there first.
 */
import { basename } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { getApiClient } from '../../../session/api.js';
import { isSignedInAs } from '../../../session/auth.js';
import { failedBody, failedStatus, failureMessage, isWorthRepeating } from '../../../session/http.js';
import { asRecord, errorText } from '../../../util/records.js';
import { settledWithin } from '../../../util/settledWithin.js';
import { createJournalFolder } from '../../core/journal.js';
import { accountOf, noteSaved } from '../programmes.js';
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
/** How long the reconciliation of recordings waits for the journal, whose drive may be asleep. */
const JOURNAL_PATIENCE_MS = 1000;

/** The reports by file name; null for a malformed file. */
const journal = createJournalFolder({
  folder: 'pending-completions',
  parse: (content) => (isPending(content) ? content : null),
  onWriteError: (error, name) =>
    console.warn(
      `[pendingCompletions] could not write pending file for ${basename(name, '.json')} — falling back to in-memory retry`,
      errorText(error),
    ),
});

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
  await journal.read();
  const due = [...journal.entries].filter(([, report]) => report === null || canBeSent(report));
  const names = due.map(([name]) => name);
  if (names.length === 0) return;
  console.log(`[pendingCompletions] draining ${names.length} pending completion(s)`);
  let resolved = 0;
  for (const [index, name] of names.entries()) {
    if (index > 0) await delay(REPLAY_PACE_MS, undefined, { ref: false });
    const report = takeFromJournal(name);
    if (report !== null && !sending.has(report.recording_id) && (await deliver(report)).ok) resolved += 1;
  }
  console.log(`[pendingCompletions] drain complete — ${resolved}/${names.length} resolved`);
}

/** Resolves with true when a recording has ended and its report has not reached the backend yet. */
export async function isCompletionPending(recordingId: string): Promise<boolean> {
  await settledWithin(journal.read(), JOURNAL_PATIENCE_MS);
  return sending.has(recordingId) || journal.entries.has(fileNameOf(recordingId));
}

/** Returns false while the recording's account is not signed in. The report is sent when it signs in again. */
function canBeSent({ recording_id }: CompletionReport): boolean {
  return isSignedInAs(accountOf(recording_id));
}

/** Sends a report, after the start of its recording if the backend has not answered that. */
async function deliver(report: CompletionReport): Promise<CompletionResult> {
  const id = report.recording_id;
  if (!canBeSent(report)) return { ok: false, response: null };
  sending.add(id);
  try {
    const knownId = await settleStart(id);
    if (knownId === null) return { ok: false, response: null }; // the next poll asks again
    if (knownId === id) return await send(report);
    const renamed = { ...report, recording_id: knownId };
    addToJournal(renamed);
    journal.delete(fileNameOf(id));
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
      const options = { account: accountOf(id) };
      const response = await getApiClient().post('/api/recordings/complete', report, options);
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
  journal.delete(fileNameOf(recordingId));
  noteSaved(recordingId);
}

function addToJournal(report: CompletionReport): void {
  const firstAttemptAt = new Date().toISOString();
  journal.set(fileNameOf(report.recording_id), { version: 1, ...report, firstAttemptAt });
}

/** Returns a report in the journal. Deletes its file when that is malformed or too old. */
function takeFromJournal(name: string): CompletionReport | null {
  const pending = journal.entries.get(name);
  if (pending === undefined) return null; // another attempt has delivered this report in the meantime
  if (pending === null) {
    console.warn(`[pendingCompletions] malformed pending file ${name} — deleting`);
    journal.delete(name);
    return null;
  }
  const { version: _, firstAttemptAt, ...report } = pending;
  const ageDays = (Date.now() - Date.parse(firstAttemptAt)) / MS_PER_DAY;
  if (ageDays <= EXPIRY_DAYS) return report;
  console.warn(
    `[pendingCompletions] giving up on ${report.recording_id} after ${EXPIRY_DAYS} days, deleting`,
  );
  journal.delete(name);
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

function fileNameOf(recordingId: string): string {
  return `${recordingId.replace(/[^A-Za-z0-9_-]/g, '_')}.json`;
}
