/** Updates the household's library from the videos in its folders. A scan runs only on request. */
import { basename } from 'node:path';
import { onAccountChange } from '../../session/auth.js';
import { errorText } from '../../util/records.js';
import { readJournals } from '../core/journal.js';
import { standbyLabel } from '../recording/deviceClaim.js';
import { findRecordingsAmong, followMovedRecordings, loadImportedRecordings } from './importedRecordings.js';
import {
  getCachedLibraryFolders,
  isLibraryFeatureEnabled,
  refreshLibraryFolders,
  resolveAgentId,
} from './libraryFolders.js';
import type { LibraryItemRow } from './libraryItems.js';
import { fetchItemPages, isReportedHere } from './libraryItems.js';
import { registerLocalItem } from './libraryMaps.js';
import { acceptReplacedDrives, deleteAll, findDeleted } from './libraryScanner/deletion.js';
import {
  buildImportedRealPathIndex,
  reportSilentFolders,
  walkFolders,
} from './libraryScanner/libraryWalk.js';
import { notify } from './libraryScanner/notify.js';
import { postInBatches, probeAll } from './libraryScanner/posting.js';
import type { ScanAccount } from './libraryScanner/skips.js';
import { describeSkips, emptySkips } from './libraryScanner/skips.js';
import type { ScanResult } from './libraryScanner/state.js';
import {
  allowScan,
  isScanStopped,
  ScanCancelled,
  scanSignal,
  setScanState,
  stopScan,
} from './libraryScanner/state.js';
import { runSubtitlePass } from './libraryScanner/subtitles.js';
import { purgeNow } from './purgeWorker.js';
import type { DiscoveredFile } from './videoProbe.js';

export type { FolderReport, SkipReason, SkipSummary } from './libraryScanner/skips.js';
export { describeSkips } from './libraryScanner/skips.js';
export type { ScanResult, ScanState } from './libraryScanner/state.js';
export { getScanState, onScanStateChange } from './libraryScanner/state.js';
export { registerSidecar } from './libraryScanner/subtitles.js';

/** The items that the backend already has for this device, by their `source_path`. */
type ExistingItems = Map<string, LibraryItemRow>;

export interface ScanPartition {
  toCreate: DiscoveredFile[];
  /** Videos whose size has changed, and films to take over from another computer. */
  toUpdate: DiscoveredFile[];
  /** Videos without a known duration, for example because their drive was unplugged during an earlier scan. */
  toRetry: DiscoveredFile[];
  /** The number of videos that need no update. */
  unchanged: number;
}

let running: Promise<ScanResult> | null = null;
/** The scan requested to run after the current one. */
let queued: Promise<ScanResult> | null = null;

onAccountChange(cancelScan); // otherwise the remaining items would be added to the new account's library

/** Starts a scan, or joins the running one. Never rejects: a failed scan has an `error` in its result. */
export function startScan(): Promise<ScanResult> {
  running ??= runScan().finally(() => {
    const isNextAskedFor = queued !== null;
    running = null;
    queued = null;
    if (isNextAskedFor) void startScan();
  });
  return running;
}

/** Like `startScan`, but does not join a running scan, which may already have passed the changed files. */
export function requestRescan(): Promise<ScanResult> {
  if (running === null) return startScan();
  queued ??= running.then(startScan); // `startScan` joins the next scan, which has already started then
  return queued;
}

export function cancelScan(): void {
  if (running !== null) stopScan(new ScanCancelled());
}

async function runScan(): Promise<ScanResult> {
  const startedAt = Date.now();
  const result: ScanResult = {
    scanned: 0,
    created: 0,
    updated: 0,
    removed: 0,
    probe_failed: 0,
    skipped_batches: 0,
    subtitles_added: 0,
    subtitles_removed: 0,
    duration_ms: 0,
    cancelled: false,
  };
  allowScan();
  try {
    await scanInto(result, startedAt);
  } catch (error) {
    if (error instanceof ScanCancelled) {
      result.cancelled = true;
    } else {
      console.error('[libraryScanner] scan failed', error);
      result.error = errorText(error);
      notify(`Scan failed: ${result.error}`);
    }
  }
  result.duration_ms = Date.now() - startedAt;
  setScanState({ phase: 'idle', lastResult: result });
  if (!result.cancelled && result.error === undefined) notify(describeResult(result));
  return result;
}

/** Fills the result step by step. Rejects when the scan fails, or when it was cancelled. */
async function scanInto(result: ScanResult, startedAt: number): Promise<void> {
  const endIfStopped = () => scanSignal().throwIfAborted();
  setScanState({ phase: 'listing' });
  const refresh = await refreshLibraryFolders();
  const isNeverLoaded = isLibraryFeatureEnabled() === null;
  if (refresh.kind === 'error' && isNeverLoaded) throw new Error(refresh.message);
  const agentId = await resolveAgentId();
  endIfStopped();
  if (agentId === null) {
    result.error = 'could not resolve agent_id';
    return;
  }
  const folders = getCachedLibraryFolders().filter((folder) => folder.enabled);
  if (folders.length === 0) return;
  const existing = await fetchExistingItems(agentId);
  endIfStopped();

  setScanState({ phase: 'walking', discovered: 0 });
  const account: ScanAccount = {
    skips: emptySkips(),
    folders: [],
    unread: new Set(),
    doubtful: new Set(),
    inUse: new Set(),
  };
  // Without their records, imported recordings could be added a second time.
  if (!(await readJournals())) throw new Error('the records of the recordings cannot be read');
  const removed = await purgeNow(); // otherwise the scan would add them again
  const findImported = async () => {
    await followMovedRecordings(0); // so that they keep their items
    const imported = importedSince(startedAt);
    return buildImportedRealPathIndex(({ source_path: path }) =>
      [existing, removed, imported].some((known) => known.has(path)),
    );
  };
  const discovered = (await walkFolders(folders, findImported, account)).filter(
    ({ source_path }) => existing.has(source_path) || !removed.has(source_path),
  );
  result.skipped = account.skips;
  result.folders = account.folders;
  result.scanned = discovered.length;
  endIfStopped();

  const { toCreate, toUpdate, toRetry } = partitionByExisting(discovered, existing);
  const imported = importedSince(startedAt);
  const unknown = toCreate.filter(({ source_path }) => !imported.has(source_path));
  const probed = await probeAll([...unknown, ...toUpdate, ...toRetry]);
  endIfStopped();
  result.probe_failed = probed.filter((item) => item.probe_failed).length;
  const retried = new Set(toRetry.map(({ source_path }) => source_path));
  const items = probed.filter((item) => item.duration_seconds !== null || !retried.has(item.source_path));
  const pathToId = new Map([...existing].map(([path, { id }]) => [path, id]));
  const posted = await postInBatches(agentId, items, pathToId);
  result.created = posted.created;
  result.updated = posted.updated;
  result.skipped_batches = posted.skippedBatches;
  endIfStopped();

  const subtitles = await runSubtitlePass(discovered, pathToId, folders);
  result.subtitles_added = subtitles.added;
  result.subtitles_removed = subtitles.removed;
  endIfStopped();

  const paths = new Set(discovered.map(({ source_path }) => source_path));
  const moved = await findRecordingsAmong(discovered);
  result.removed = await deleteAll(await findDeleted(existing, paths, moved, folders, account));
  endIfStopped();

  await acceptReplacedDrives(existing, paths, account);
  await reportSilentFolders(account);
  endIfStopped();
}

async function fetchExistingItems(agentId: string): Promise<ExistingItems> {
  const existing: ExistingItems = new Map();
  for await (const page of fetchItemPages(agentId)) {
    for (const row of page) {
      if (row.source_path === undefined) continue;
      existing.set(row.source_path, row);
      registerLocalItem(row.id, row.source_path);
    }
    if (isScanStopped()) break;
  }
  return existing;
}

export function partitionByExisting(
  discovered: readonly DiscoveredFile[],
  existing: ReadonlyMap<string, LibraryItemRow>,
): ScanPartition {
  const partition: ScanPartition = { toCreate: [], toUpdate: [], toRetry: [], unchanged: 0 };
  for (const file of discovered) {
    const row = existing.get(file.source_path);
    const isFilm = row?.recording_id === undefined;
    if (row === undefined) partition.toCreate.push(file);
    else if (row.size_bytes !== file.size_bytes || (isFilm && isTakenOver(row)))
      partition.toUpdate.push(file);
    else if (isFilm && row.duration_seconds === null) partition.toRetry.push(file);
    else partition.unchanged += 1;
  }
  return partition;
}

/**
 * Returns true if another computer has reported the film, which this one may have replaced. Only the computer that has reported a
 * film deletes its file. Of two computers that share a folder, only the household's recorder takes films over, and not both in turn.
 */
function isTakenOver(row: LibraryItemRow): boolean {
  return !isReportedHere(row) && standbyLabel() === null;
}

/** Returns the paths of recordings imported since the scan started, which must not be added again as new videos. */
function importedSince(startedAt: number): Set<string> {
  const recent = loadImportedRecordings().filter((record) => Date.parse(record.imported_at) >= startedAt);
  return new Set(recent.map((record) => record.source_path));
}

function describeResult(result: ScanResult): string {
  const { created, updated, removed, subtitles_added: added, subtitles_removed: lost } = result;
  const subtitles = [added > 0 && `+${added} subs`, lost > 0 && `-${lost} subs`].filter(Boolean);
  const skips = describeSkips(result.skipped);
  const absent = (result.folders ?? []).filter((folder) => !folder.healthy);
  const reasons = absent.map(({ path, problem }) => `${basename(path)} (${problem})`);
  return [
    `Scan complete: ${created} new, ${updated} updated, ${removed} removed`,
    subtitles.length > 0 && ` (${subtitles.join(', ')})`,
    skips !== null && `. ${skips}`,
    absent.length > 0 &&
      `. ${absent.length} folder${absent.length === 1 ? '' : 's'} not scanned: ${reasons.join('; ')}`,
  ]
    .filter(Boolean)
    .join('');
}
