/**
 * Completes or fails recordings that the backend still lists as recording although no agent records them any
 * more.
 */
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { failedStatus, failureMessage, isWorthRepeating } from '../../session/http.js';
import { errorText } from '../../util/records.js';
import { isDriveThere } from '../core/driveState.js';
import { exists, ifThere, stat } from '../core/drives.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import { ensureFlatSymlink, flatLinkPathOf } from './captureFile.js';
import type { Attempt } from './nextStep.js';
import { missingAtStartSec } from './nextStep.js';
import type { Found as Known } from './programmes.js';
import {
  allAttempts,
  areRecordsComplete,
  attemptsLeftOpen,
  closeRow,
  findAttempt,
  isLeftOpen,
  isUnanswered,
  noteSaved,
  saveProgrammes,
} from './programmes.js';
import {
  adoptLostStart,
  completeWithRetry,
  completionReport,
  describeLateStart,
  isCompletionPending,
  isShort,
  isStartInFlight,
  sizeInMib,
} from './recorder.js';
import type { RunningRow } from './runningRows.js';
import { fetchRunningRows } from './runningRows.js';
import { effectiveWindow } from './schedule.js';
import { findStaleFile, listAliases, walkRecordings } from './staleFileLookup.js';

type Found = { kind: 'found'; path: string; bytes: number; lastWriteMs: number; partialReason?: string };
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
/** True when the last pass has left something to do. */
let isIncomplete = false;
let listImportedFiles: () => Iterable<[recordingId: string, path: string]> = () => [];

/** Sets the function that lists the files of the recordings in the library. */
export function setImportedFiles(list: typeof listImportedFiles): void {
  listImportedFiles = list;
}

/** Runs at start, before anything is recorded. A later pass repeats what fails here. */
export async function cleanupStaleRecordings(): Promise<void> {
  try {
    const startedAt = Date.now();
    const rows = await fetchRunningRows();
    await reportUnknownCaptures(rows, startedAt);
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
    if (!areRecordsComplete()) saveProgrammes();
  }
}

/** Called at every poll, because the tunnel may have stayed connected since the last pass. */
export async function repeatFailedReconciliation(): Promise<void> {
  if (isIncomplete || attemptsLeftOpen().length > 0) await reconcileActiveRecordings();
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
  await reportUnknownCaptures(rows, lastRunAt);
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
 * Settles the recordings that began while the backend did not answer, and that were not reported. The backend has no rows for
 * them, unless its answer was lost.
 */
async function reportUnknownCaptures(rows: RunningRow[], listedAtMs: number): Promise<void> {
  if (isStartInFlight()) return; // an unknown row may belong to the recording that is being started
  const isInList = ({ attempt }: Known) => (attempt.endedAtMs ?? 0) < listedAtMs;
  for (const known of attemptsLeftOpen().filter(isInList)) {
    adoptLostStart(known, rows);
    const { programme, attempt } = known;
    const { recordingId: id } = attempt;
    const verdict = isUnanswered(attempt) ? await judge({ id, title: '' }, async () => []) : LEAVE;
    if (verdict.kind === 'leave') continue;
    if (verdict.kind === 'found') {
      console.log(`[reconciliation] reporting ${verdict.path}, which the backend does not know yet`);
      noteLeftBehind(known, verdict);
      await completeWithRetry(completionReport(id, verdict.path, verdict.bytes, 0, verdict.partialReason));
    } else {
      console.log(`[reconciliation] nothing was saved of schedule ${programme.schedule.id} during an outage`);
      closeRow(id);
    }
  }
}

/** Notes which part of a programme a crash has left. When the programme is over, the household hears what is missing. */
function noteLeftBehind({ attempt }: Known, { lastWriteMs }: Found): void {
  attempt.end = 'cutOff';
  attempt.endedAtMs = lastWriteMs;
  attempt.keptUntilMs = lastWriteMs;
  saveProgrammes();
}

/** Handles the rows one after another, each by the facts at that moment. */
async function settleStuckRows(
  rows: RunningRow[],
  report: Report,
): Promise<{ recovered: number; failed: number; skipped: number }> {
  const count = { recovered: 0, failed: 0, skipped: 0 };
  let files: Promise<string[]> | undefined; // the walk is slow, and most files are found without it
  for (const row of rows) {
    const verdict = await judge(row, (recordingsDir) => (files ??= walkRecordings(recordingsDir)));
    if (verdict.kind === 'leave') {
      count.skipped += 1;
    } else if (verdict.kind === 'found') {
      // The crash may have come before the second name was created, and players ask for a recording by its
      // id.
      const alias = flatLinkPathOf(await getRecordingsDir(), row.id);
      if (alias !== null && !(await exists(alias))) await ensureFlatSymlink(verdict.path, alias);
      const known = findAttempt(row.id);
      if (known !== undefined) noteLeftBehind(known, verdict);
      await report.recovered(row, verdict);
      count.recovered += 1;
    } else {
      await report.lost(row, verdict);
      count.failed += 1;
    }
  }
  return count;
}

async function judge(
  row: RunningRow,
  listFiles: (recordingsDir: string) => Promise<string[]>,
): Promise<Verdict> {
  const known = findAttempt(row.id);
  const drives = [resolveRecordingsDir(), known?.attempt.file ?? resolveRecordingsDir()];
  const areDrivesThere = async () => (await Promise.all(drives.map(isDriveThere))).every(Boolean);
  if (!(await areDrivesThere())) return leaveForLater();
  const isInHand = known === undefined ? isStartInFlight() : !isLeftOpen(known);
  if (isInHand || isCompletionPending(row.id)) return LEAVE;
  try {
    const recordingsDir = await getRecordingsDir();
    const path = await findFile(row, known?.attempt, () => listFiles(recordingsDir), recordingsDir);
    const isBegunElsewhere = path === null && known === undefined && areRecordsComplete();
    if (isBegunElsewhere) return LEAVE; // another agent of the household may be recording this
    const verdict: Verdict = path === null ? { kind: 'missing' } : await measure(path, known);
    // Checked again, because a drive may be disconnected during the search, and its recordings are not lost.
    return (await areDrivesThere()) ? verdict : leaveForLater();
  } catch (error) {
    console.warn(`[reconciliation] ${row.id} is left for later — ${errorText(error)}`);
    return leaveForLater();
  }
}

/** Leaves a recording until its drive is back. */
function leaveForLater(): Verdict {
  isIncomplete = true;
  return LEAVE;
}

async function measure(path: string, known: Known | undefined): Promise<Verdict> {
  try {
    const { size: bytes, mtimeMs } = await stat(path);
    if (bytes < config.minRecordingSizeBytes) return { kind: 'tooSmall', path, bytes };
    const partialReason = known && whyPartial(known, mtimeMs);
    return { kind: 'found', path, bytes, lastWriteMs: mtimeMs, partialReason };
  } catch (error) {
    console.warn(`[reconciliation] stat failed for ${path} — ${errorText(error)}`);
    return { kind: 'unreadable' };
  }
}

/**
 * Returns why a recording is partial, judged by the last write to its file; undefined when it is complete or
 * nothing is known.
 */
function whyPartial({ programme, attempt }: Known, lastWriteMs: number): string | undefined {
  const { begunAtMs } = attempt;
  if (attempt.endMs === null) return undefined;
  const listedEndMs = effectiveWindow(programme.schedule).endMs || attempt.endMs; // may have moved since the crash
  const endMs = Math.max(attempt.endMs, listedEndMs);
  const secondsTo = (ms: number) => Math.round((ms - begunAtMs) / 1000);
  const [capturedSec, expectedSec] = [secondsTo(lastWriteMs), secondsTo(endMs)];
  const missingSec = missingAtStartSec(programme, attempt);
  const reason = isShort(capturedSec, expectedSec)
    ? `Agent crashed mid-recording — captured ~${capturedSec}s of ${expectedSec}s`
    : undefined;
  return missingSec > 0 ? describeLateStart(missingSec, reason) : reason;
}

async function findFile(
  { id, title }: RunningRow,
  attempt: Attempt | undefined,
  listFiles: () => Promise<string[]>,
  recordingsDir: string,
): Promise<string | null> {
  if (attempt?.file && (await exists(attempt.file))) return attempt.file;
  // Some drives cannot hold second names, so a file of the same show may seem to have no owner. It can only
  // belong to this recording if the recording had a file here and started before the file was last written.
  const hadFile = attempt ? attempt.file !== null : !areRecordsComplete();
  let others: Promise<Set<string>> | undefined;
  return findStaleFile(id, hadFile ? title : '', await listFiles(), recordingsDir, async (path) => {
    others ??= filesOfOthers(id, recordingsDir);
    const { mtimeMs = 0 } = (await ifThere(stat(path))) ?? {};
    return mtimeMs < (attempt?.begunAtMs ?? 0) || (await others).has((await identityOf(path)) ?? path);
  });
}

/**
 * Returns the files that belong to other recordings, according to the second names, the library and the
 * records.
 */
async function filesOfOthers(recordingId: string, recordingsDir: string): Promise<Set<string>> {
  const noted = allAttempts().map((attempt) => [attempt.recordingId, attempt.file] as const);
  const taken = [...noted, ...listImportedFiles()].flatMap(([id, path]) =>
    id === recordingId || path === null ? [] : [path],
  );
  const identities = [...(await listAliases(recordingsDir)), ...taken].map(identityOf);
  return new Set((await Promise.all(identities)).filter((identity) => identity !== null));
}

/** Returns a file's identity, which is the same for all its names; null when it does not exist. */
async function identityOf(path: string): Promise<string | null> {
  const stats = await stat(path, { bigint: true }).catch(() => null);
  return stats && `${stats.dev}:${stats.ino}`;
}

function describeLoss(loss: Lost): string {
  if (loss.kind === 'tooSmall') return `too small (${sizeInMib(loss.bytes)} MB)`;
  return loss.kind === 'missing' ? 'not found' : 'unreadable';
}

async function reportFailure(recordingId: string, reason: string): Promise<void> {
  const error = findAttempt(recordingId)?.attempt.failure ?? reason; // known when only the report was lost
  await getApiClient().post('/api/recordings/fail', { recording_id: recordingId, error });
  closeRow(recordingId);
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
