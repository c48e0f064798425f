/**
 * Completes or fails recordings that the backend still lists as recording although no agent records them any
 * more.
 */
import { config } from '../../config.js';
import { failureMessage } from '../../session/http.js';
import { errorText } from '../../util/records.js';
import { isDriveThere } from '../core/driveState.js';
import { exists, ifThere, stat } from '../core/drives.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import { asleepMs } from '../core/sleepJournal.js';
import { ensureFlatSymlink, flatLinkPathOf, identityOf } from './captureFile.js';
import { missingAtStartSec } from './losses.js';
import type { Attempt } from './nextStep.js';
import type { Found as Known } from './programmes.js';
import {
  allAttempts,
  areRecordsComplete,
  attemptsLeftOpen,
  findAttempt,
  isLeftOpen,
  saveProgrammes,
} from './programmes.js';
import type { RunningRow } from './recorder.js';
import {
  completeWithRetry,
  completionReport,
  describeLateStart,
  isCompletionPending,
  isShort,
  isStartInFlight,
  postFailure,
  reportFailure,
  sizeInMib,
  syncRunningRows,
} from './recorder.js';
import { effectiveWindow } from './schedule.js';
import { findStaleFile, listAliases, walkRecordings } from './staleFileLookup.js';

interface Found {
  path: string;
  bytes: number;
  lastWriteMs: number;
  /** The last write, minus the time that the computer slept during the recording. */
  keptUntilMs: number;
  partialReason?: string;
}

interface Loss {
  /** What is wrong with the file. */
  loss: string;
  /** The size of a file that is too small. */
  bytes?: number;
}

const DEBOUNCE_MS = 60_000;
/** A recording whose file was last written longer ago has ended. */
const STILL_WRITTEN_MS = 600_000;

let lastRunAt = 0;
let listImportedFiles: () => Promise<[recordingId: string, path: string][]> = async () => [];

/** Sets the function that lists the files of the recordings in the library. It rejects when they are unknown. */
export function setImportedFiles(list: typeof listImportedFiles): void {
  listImportedFiles = list;
}

/** Runs at start, before anything is recorded. The polls repeat what fails here. */
export async function cleanupStaleRecordings(): Promise<void> {
  try {
    const { count, recovered, failed } = await settleStuckRecordings(true);
    if (count > 0)
      console.log(
        `[cleanup] Processed ${count} stale recording(s): ${recovered} recovered, ${failed} failed`,
      );
  } catch (error) {
    console.error('[cleanup] Failed to clean up stale recordings:', error);
  } finally {
    // Done even without an answer: a new computer has no session yet, and no recordings of an older version.
    if (!areRecordsComplete()) saveProgrammes();
  }
}

/** Called at every poll, because the tunnel may have stayed connected since the last pass. */
export async function repeatFailedReconciliation(): Promise<void> {
  if (attemptsLeftOpen().length > 0) await reconcileActiveRecordings();
}

/** Runs after every connection to the backend, at most once a minute. Never rejects. */
export async function reconcileActiveRecordings(): Promise<void> {
  const sinceLastMs = Date.now() - lastRunAt; // negative after the clock was set back
  if (sinceLastMs >= 0 && sinceLastMs < DEBOUNCE_MS) {
    console.log(`[reconciliation] skipped — last run ${Math.round(sinceLastMs / 1000)}s ago`);
    return;
  }
  lastRunAt = Date.now();
  try {
    const { count, recovered, failed } = await settleStuckRecordings(false);
    const skipped = count - recovered - failed;
    console.log(
      count === 0
        ? '[reconciliation] no stuck recordings'
        : `[reconciliation] processed ${count} row(s): ${recovered} recovered, ${failed} failed, ${skipped} skipped`,
    );
  } catch (error) {
    console.warn(`[reconciliation] GET failed — ${failureMessage(error)}`);
  }
}

/**
 * Settles the recordings one after another, each by the facts at that moment. Rejects when the backend does not list them; at
 * the start also when it does not hear of a failure.
 */
async function settleStuckRecordings(
  isAtStart: boolean,
): Promise<{ count: number; recovered: number; failed: number }> {
  const rows = await syncRunningRows();
  const stuck = [...rows, ...unlistedRecordings(rows)];
  const count = { count: stuck.length, recovered: 0, failed: 0 };
  let files: Promise<string[]> | undefined; // the walk is slow, and most files are found without it
  for (const row of stuck) {
    const verdict = await judge(row, (recordingsDir) => (files ??= walkRecordings(recordingsDir)));
    if (verdict === null) continue;
    if ('path' in verdict) {
      await recover(row, verdict, isAtStart);
      count.recovered += 1;
    } else {
      await fail(row, verdict, isAtStart);
      count.failed += 1;
    }
  }
  return count;
}

/**
 * Returns the recordings that the backend does not list as running, although their end has not been settled. They began while it
 * did not answer, or its answer to their report was lost.
 */
function unlistedRecordings(rows: RunningRow[]): RunningRow[] {
  const isUnlisted = ({ attempt }: Known) =>
    attempt.row !== 'asked' && // the list does not say yet which row is meant
    rows.every(({ id }) => id !== attempt.recordingId);
  return attemptsLeftOpen()
    .filter(isUnlisted)
    .map(({ programme, attempt }) => ({ id: attempt.recordingId, title: programme.schedule.title }));
}

async function recover({ id, title }: RunningRow, file: Found, isAtStart: boolean): Promise<void> {
  const { path, bytes, lastWriteMs, keptUntilMs, partialReason } = file;
  const attempt = findAttempt(id)?.attempt;
  if (attempt !== undefined) {
    attempt.end = 'cutOff';
    attempt.endedAtMs = lastWriteMs;
    attempt.keptUntilMs = keptUntilMs;
    saveProgrammes();
  }
  const report = completionReport(id, path, bytes, 0, partialReason);
  const what = `"${title}" (${report.file_size_mb} MB) at ${path}`;
  if (isAtStart) console.log(`[cleanup] Recovered ${what} — marking complete`);
  const { ok } = await completeWithRetry(report);
  if (!ok) console.log(`[reconciliation] "${title}" handed to pending queue for retry`);
  else if (!isAtStart) console.log(`[reconciliation] recovered ${what}`);
}

/** Reports that nothing was saved. If the backend does not hear of it, the next pass finds the recording again. */
async function fail({ id, title }: RunningRow, { loss, bytes }: Loss, isAtStart: boolean): Promise<void> {
  let reason = `agent crashed mid-recording: file ${loss}`;
  if (isAtStart && bytes === undefined) {
    console.log(`[cleanup] No file found for stale recording "${title}" — marking failed`);
    reason = 'Agent restarted — recording was interrupted';
  } else if (isAtStart) {
    console.log(`[cleanup] File for "${title}" is ${loss} — marking failed`);
    reason = 'Recording file too small — likely interrupted';
  }
  const attempt = findAttempt(id)?.attempt;
  const error = attempt?.failure ?? reason; // known when only the report was lost
  const isHeard = await (attempt ? reportFailure(attempt, error) : postFailure(id, error));
  if (isHeard) return console.log(`[reconciliation] failed ${id}: ${error}`);
  console.warn(`[reconciliation] /fail for ${id} threw — will retry on next reconnect`);
  if (isAtStart) throw new Error('the backend did not accept a report');
}

/** Looks for what a recording has saved. Returns null when it is not stuck, or when nothing can be said yet. */
async function judge(
  row: RunningRow,
  listFiles: (recordingsDir: string) => Promise<string[]>,
): Promise<Found | Loss | null> {
  if (await isCompletionPending(row.id)) return null;
  const known = findAttempt(row.id);
  const drives = [resolveRecordingsDir(), known?.attempt.file ?? resolveRecordingsDir()];
  const areDrivesThere = async () => (await Promise.all(drives.map(isDriveThere))).every(Boolean);
  const isInHand = known === undefined ? isStartInFlight() : !isLeftOpen(known);
  if (isInHand) return null;
  try {
    if (await areDrivesThere()) {
      const recordingsDir = await getRecordingsDir();
      const path = await findFile(row, known?.attempt, () => listFiles(recordingsDir), recordingsDir);
      const isBegunElsewhere = known === undefined && areRecordsComplete();
      // Another agent of the household may be recording this, perhaps into the same folder of a server.
      if (isBegunElsewhere && (path === null || (await isStillWritten(path)))) return null;
      const verdict = path === null ? { loss: 'not found' } : await measure(path, known);
      // The crash may have come before the second name was created, and players ask for a recording by its id.
      const alias = flatLinkPathOf(recordingsDir, row.id);
      if ('path' in verdict && alias !== null && !(await exists(alias)))
        await ensureFlatSymlink(verdict.path, alias);
      // Checked again, because a drive may be disconnected during the search, and its recordings are not lost.
      if (await areDrivesThere()) return verdict;
    }
  } catch (error) {
    console.warn(`[reconciliation] ${row.id} is left for later — ${errorText(error)}`);
  }
  return null;
}

async function isStillWritten(path: string): Promise<boolean> {
  return Date.now() - (await stat(path)).mtimeMs < STILL_WRITTEN_MS;
}

async function measure(path: string, known: Known | undefined): Promise<Found | Loss> {
  try {
    const { size: bytes, mtimeMs } = await stat(path);
    if (bytes < config.minRecordingSizeBytes) return { loss: `too small (${sizeInMib(bytes)} MB)`, bytes };
    const keptUntilMs = mtimeMs - asleepMs(known?.attempt.begunAtMs ?? mtimeMs, mtimeMs);
    const partialReason = known && whyPartial(known, keptUntilMs);
    return { path, bytes, lastWriteMs: mtimeMs, keptUntilMs, partialReason };
  } catch (error) {
    console.warn(`[reconciliation] stat failed for ${path} — ${errorText(error)}`);
    return { loss: 'unreadable' };
  }
}

/**
 * Returns why a recording is partial, judged by the last write to its file; undefined when it is complete or
 * nothing is known.
 */
function whyPartial({ programme, attempt }: Known, keptUntilMs: number): string | undefined {
  const { begunAtMs } = attempt;
  if (attempt.endMs === null) return undefined;
  const listedEndMs = effectiveWindow(programme.schedule).endMs || attempt.endMs; // may have moved since the crash
  const endMs = Math.max(attempt.endMs, listedEndMs);
  const secondsTo = (ms: number) => Math.round((ms - begunAtMs) / 1000);
  const [capturedSec, expectedSec] = [secondsTo(keptUntilMs), secondsTo(endMs)];
  const missingSec = missingAtStartSec(programme, attempt);
  const reason = isShort(capturedSec, expectedSec)
    ? `Agent crashed mid-recording — captured ~${capturedSec}s of ${expectedSec}s`
    : undefined;
  return describeLateStart(missingSec, reason);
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
  const taken = [...noted, ...(await listImportedFiles())].flatMap(([id, path]) =>
    id === recordingId || path === null ? [] : [path],
  );
  const identities = [...(await listAliases(recordingsDir)), ...taken].map(identityOf);
  return new Set((await Promise.all(identities)).filter((identity) => identity !== null));
}
