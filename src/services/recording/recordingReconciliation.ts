/**
 * Completes or fails recordings that the backend still lists as recording although no agent records them any
 * more.
 */
import { existsSync, statSync } from 'node:fs';
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { failedStatus, failureMessage, isWorthRepeating } from '../../session/http.js';
import { errorText } from '../../util/records.js';
import { getRecordingsDir, resolveRecordingsDir } from '../core/paths.js';
import { checkVolumePresence, isDriveThere } from '../core/volumes.js';
import { ensureFlatSymlink, flatLinkPathOf } from './captureFile.js';
import type { CaptureNote } from './captureNotes.js';
import {
  areNotesComplete,
  isTrackedOrEnded,
  notedCaptures,
  noteEnd,
  noteSaved,
  startNotes,
} from './captureNotes.js';
import {
  completeWithRetry,
  completionReport,
  isCompletionPending,
  isShort,
  on,
  sizeInMib,
} from './recorder.js';
import type { RunningRow } from './runningRows.js';
import { fetchRunningRows } from './runningRows.js';
import { findStaleFile, listAliases, walkRecordings } from './staleFileLookup.js';

type Found = { kind: 'found'; path: string; bytes: number; partialReason?: string };
type Lost = { kind: 'missing' | 'unreadable' } | { kind: 'tooSmall'; path: string; bytes: number };
type Verdict = Found | Lost | { kind: 'leave' };

/** How a pass reports to the backend and the log. A rejection ends the pass. */
interface Report {
  recovered(row: RunningRow, file: Found): Promise<void>;
  lost(row: RunningRow, loss: Lost): Promise<void>;
}

const DEBOUNCE_MS = 60_000;
const LEAVE: Verdict = { kind: 'leave' };

let lastRunAt = 0;
/** True when a pass is due: the last one has left something to do, or the recorder could not settle a recording. */
let isIncomplete = false;
on('unsettled', () => {
  isIncomplete = true;
});
let listImportedFiles: () => Iterable<[recordingId: string, path: string]> = () => [];

/** Sets the function that lists the files of the recordings in the library. */
export function setImportedFiles(list: typeof listImportedFiles): void {
  listImportedFiles = list;
}

/** Runs at start, before anything is recorded. A later pass repeats what fails here. */
export async function cleanupStaleRecordings(): Promise<void> {
  try {
    const rows = await fetchRunningRows();
    await reportUnknownCaptures();
    if (rows.length === 0) return;
    const { recovered, failed } = await settleStuckRows(rows, {
      async recovered({ id, title }, { path, bytes, partialReason }) {
        const { duration_sec: _, ...report } = completionReport(id, path, bytes, 0, partialReason);
        console.log(
          `[cleanup] Recovered "${title}" (${report.file_size_mb} MB) at ${path} — marking complete`,
        );
        await getApiClient().post('/api/recordings/complete', report);
        noteSaved(id);
      },
      async lost({ id, title }, loss) {
        if (loss.kind === 'tooSmall') {
          const size = `${sizeInMib(loss.bytes)} MB`;
          console.log(`[cleanup] File for "${title}" is too small (${size}) — marking failed`);
          await reportFailure(id, 'Recording file too small — likely interrupted');
        } else {
          console.log(`[cleanup] No file found for stale recording "${title}" — marking failed`);
          await reportFailure(id, 'Agent restarted — recording was interrupted');
        }
      },
    });
    console.log(
      `[cleanup] Processed ${rows.length} stale recording(s): ${recovered} recovered, ${failed} failed`,
    );
  } catch (error) {
    isIncomplete = true;
    console.error('[cleanup] Failed to clean up stale recordings:', error);
  } finally {
    // Done even without an answer: a new computer has no session yet, and no recordings of an older version.
    startNotes();
  }
}

/** Called at every poll, because the tunnel may have stayed connected since the last pass. */
export async function repeatFailedReconciliation(): Promise<void> {
  if (isIncomplete) await reconcileActiveRecordings();
}

/** Runs after every connection to the backend, at most once a minute. Never rejects. */
export async function reconcileActiveRecordings(): Promise<void> {
  const sinceLastMs = Date.now() - lastRunAt;
  if (lastRunAt !== 0 && sinceLastMs < DEBOUNCE_MS) {
    console.log(`[reconciliation] skipped — last run ${Math.round(sinceLastMs / 1000)}s ago`);
    return;
  }
  lastRunAt = Date.now();
  isIncomplete = false; // before the request, because a recording may end during it
  let rows: RunningRow[];
  try {
    rows = await fetchRunningRows();
  } catch (error) {
    isIncomplete = true;
    console.warn(`[reconciliation] GET failed — ${failureMessage(error)}`);
    return;
  }
  await reportUnknownCaptures();
  if (rows.length === 0) {
    console.log('[reconciliation] no stuck recordings');
    return;
  }
  const { recovered, failed, skipped } = await settleStuckRows(rows, {
    async recovered({ id, title }, { path, bytes, partialReason }) {
      const report = completionReport(id, path, bytes, 0, partialReason);
      const { ok } = await completeWithRetry(report);
      console.log(
        ok
          ? `[reconciliation] recovered "${title}" (${report.file_size_mb} MB) at ${path}`
          : `[reconciliation] "${title}" handed to pending queue for retry`,
      );
    },
    lost: ({ id }, loss) => postFail(id, `agent crashed mid-recording: file ${describeLoss(loss)}`),
  });
  console.log(
    `[reconciliation] processed ${rows.length} row(s): ${recovered} recovered, ${failed} failed, ${skipped} skipped`,
  );
}

/**
 * Reports the recordings that an earlier run began while the backend did not answer, and did not report itself. The
 * backend has no rows for them.
 */
async function reportUnknownCaptures(): Promise<void> {
  for (const [id, { isStartUnanswered, scheduleId }] of [...notedCaptures()]) {
    const verdict = isStartUnanswered ? await judge({ id, title: '' }, () => []) : LEAVE;
    if (verdict.kind === 'leave') continue;
    if (verdict.kind === 'found') {
      console.log(`[reconciliation] reporting ${verdict.path}, which the backend does not know yet`);
      await completeWithRetry(completionReport(id, verdict.path, verdict.bytes, 0, verdict.partialReason));
    } else {
      console.log(`[reconciliation] nothing was saved of schedule ${scheduleId} during an outage`);
      noteEnd(id);
    }
  }
}

/** Handles the rows one after another, each by the facts at that moment. */
async function settleStuckRows(
  rows: RunningRow[],
  report: Report,
): Promise<{ recovered: number; failed: number; skipped: number }> {
  const count = { recovered: 0, failed: 0, skipped: 0 };
  let files: string[] | undefined; // the walk is slow, and most files are found without it
  for (const row of rows) {
    const verdict = await judge(row, (recordingsDir) => (files ??= walkRecordings(recordingsDir)));
    if (verdict.kind === 'leave') {
      count.skipped += 1;
    } else if (verdict.kind === 'found') {
      // The crash may have come before the second name was created, and players ask for a recording by its
      // id.
      const alias = flatLinkPathOf(getRecordingsDir(), row.id);
      if (alias !== null && !existsSync(alias)) ensureFlatSymlink(verdict.path, alias);
      await report.recovered(row, verdict);
      count.recovered += 1;
    } else {
      await report.lost(row, verdict);
      count.failed += 1;
    }
  }
  return count;
}

async function judge(row: RunningRow, listFiles: (recordingsDir: string) => string[]): Promise<Verdict> {
  const drives = [resolveRecordingsDir(), notedCaptures().get(row.id)?.file ?? resolveRecordingsDir()];
  for (const drive of drives) if (!(await isDriveThere(drive))) return leaveForLater();
  if (isTrackedOrEnded(row.id) || isCompletionPending(row.id)) return LEAVE;
  const recordingsDir = getRecordingsDir();
  const note = notedCaptures().get(row.id);
  const path = findFile(row, note, () => listFiles(recordingsDir), recordingsDir);
  const isBegunElsewhere = path === null && note === undefined && areNotesComplete();
  if (isBegunElsewhere) return LEAVE; // another agent of the household may be recording this
  const verdict: Verdict = path === null ? { kind: 'missing' } : measure(path, note);
  // Checked again, because a drive may be disconnected during the search, and its recordings are not lost.
  return drives.every((drive) => checkVolumePresence(drive).present) ? verdict : leaveForLater();
}

/** Leaves a recording until its drive is back. */
function leaveForLater(): Verdict {
  isIncomplete = true;
  return LEAVE;
}

function measure(path: string, note: CaptureNote | undefined): Verdict {
  try {
    const { size: bytes, mtimeMs } = statSync(path);
    if (bytes < config.minRecordingSizeBytes) return { kind: 'tooSmall', path, bytes };
    return { kind: 'found', path, bytes, partialReason: note && whyPartial(note, mtimeMs) };
  } catch (error) {
    console.warn(`[reconciliation] stat failed for ${path} — ${errorText(error)}`);
    return { kind: 'unreadable' };
  }
}

/**
 * Returns why a recording is partial, judged by the last write to its file; undefined when it is complete or
 * nothing is known.
 */
function whyPartial({ begunAtMs, endMs }: CaptureNote, lastWriteMs: number): string | undefined {
  if (endMs === null) return undefined;
  const secondsTo = (ms: number) => Math.round((ms - begunAtMs) / 1000);
  const [capturedSec, expectedSec] = [secondsTo(lastWriteMs), secondsTo(endMs)];
  if (!isShort(capturedSec, expectedSec)) return undefined;
  return `Agent crashed mid-recording — captured ~${capturedSec}s of ${expectedSec}s`;
}

function findFile(
  { id, title }: RunningRow,
  note: CaptureNote | undefined,
  listFiles: () => string[],
  recordingsDir: string,
): string | null {
  if (note?.file && existsSync(note.file)) return note.file;
  // Some drives cannot hold second names, so a file of the same show may seem to have no owner. It can only
  // belong to this recording if the recording had a file here and started before the file was last written.
  const hadFile = note ? note.file !== null : !areNotesComplete();
  let others: Set<string> | undefined;
  return findStaleFile(id, hadFile ? title : '', listFiles(), recordingsDir, (path) => {
    others ??= filesOfOthers(id, recordingsDir);
    const { mtimeMs = 0 } = statSync(path, { throwIfNoEntry: false }) ?? {};
    return mtimeMs < (note?.begunAtMs ?? 0) || others.has(identityOf(path) ?? path);
  });
}

/**
 * Returns the files that belong to other recordings, according to the second names, the library and the
 * notes.
 */
function filesOfOthers(recordingId: string, recordingsDir: string): Set<string> {
  const noted = [...notedCaptures()].map(([id, { file }]) => [id, file] as const);
  const taken = [...noted, ...listImportedFiles()].filter(([id]) => id !== recordingId);
  const paths = [...listAliases(recordingsDir), ...taken.map(([, path]) => path)];
  return new Set(paths.map(identityOf).filter((identity) => identity !== null));
}

/** Returns a file's identity, which is the same for all its names; null when it does not exist. */
function identityOf(path: string | null): string | null {
  try {
    const stats = path === null ? null : statSync(path, { bigint: true });
    return stats && `${stats.dev}:${stats.ino}`;
  } catch {
    return null;
  }
}

function describeLoss(loss: Lost): string {
  if (loss.kind === 'tooSmall') return `too small (${sizeInMib(loss.bytes)} MB)`;
  return loss.kind === 'missing' ? 'not found' : 'unreadable';
}

async function reportFailure(recordingId: string, error: string): Promise<void> {
  await getApiClient().post('/api/recordings/fail', { recording_id: recordingId, error });
  noteEnd(recordingId);
}

/** Reports a failure. If that does not succeed, the next pass finds the recording again. */
async function postFail(recordingId: string, reason: string): Promise<void> {
  try {
    await reportFailure(recordingId, reason);
    console.log(`[reconciliation] failed ${recordingId}: ${reason}`);
  } catch (error) {
    isIncomplete ||= isWorthRepeating(failedStatus(error));
    console.warn(`[reconciliation] /fail for ${recordingId} threw — will retry on next reconnect`);
  }
}
