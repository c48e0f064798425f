/** Finds the videos in the enabled library folders, and counts the files that it ignores. */
import { once } from 'node:events';
import type { BigIntStats, Dirent } from 'node:fs';
import { basename, extname, join, resolve } from 'node:path';
import { getAccount } from '../../../session/auth.js';
import { errorCode, errorText } from '../../../util/records.js';
import { checkVolumePresence, driveAnswers, isDriveThere } from '../../core/driveState.js';
import { DriveSilentError, readdir, realpath, stat } from '../../core/drives.js';
import { STREAM_FOLDER_PREFIX } from '../../core/paths.js';
import { isFlatLinkName } from '../../core/recordingsOnDisk.js';
import type { ImportRecord } from '../importedRecordings.js';
import { loadImportedRecordings } from '../importedRecordings.js';
import type { LibraryFolder } from '../libraryFolders.js';
import { assertPathUnderFolders } from '../libraryFolders.js';
import { isRecordingToCome } from '../pendingImports.js';
import type { DiscoveredFile } from '../videoProbe.js';
import { driveStateOf } from './mountPoints.js';
import type { FolderReport, ScanAccount, SkipReason } from './skips.js';
import { emptySkipCounts, recordSkip } from './skips.js';
import type { ScanState } from './state.js';
import { createProgress, scanSignal } from './state.js';

/** The records of imported recordings, by the real path of the file. */
export type ImportedRecordingIndex = Map<string, ImportRecord>;

export interface FolderHealth {
  healthy: boolean;
  /** Why the folder cannot be scanned; null when it can. */
  problem: string | null;
}

/** A video that the library may already have as a recording. */
interface Candidate extends DiscoveredFile {
  real_path: string;
  report: FolderReport;
}

interface Walk {
  /** Aborted when the scan is stopped. */
  signal: AbortSignal;
  /** The account whose library is scanned. */
  accountId: string | null;
  folders: readonly LibraryFolder[];
  account: ScanAccount;
  candidates: Candidate[];
  /** The identities of all files found so far, so that a file with several names is added only once. */
  visited: Set<string>;
  /** The links found so far. They are followed last, so that adding or removing a link does not change a film's path. */
  links: { path: string; report: FolderReport }[];
  showProgress: (state: ScanState) => void;
}

const ALLOWED_EXTENSIONS = new Set(['.mp4', '.mkv', '.m4v', '.avi', '.mov', '.ts', '.webm']);
const SKIP_SUFFIXES = ['.partial', '.tmp', '.crdownload', '.part', '.download'];
const SKIP_BASENAMES = new Set([
  'Thumbs.db',
  '.DS_Store',
  '$RECYCLE.BIN',
  ...['#recycle', '@Recycle'], // on network storage, deleted files are moved there
  'lost+found',
  'System Volume Information',
  'node_modules',
]);
const SIZE_FLOOR_BYTES = 100 * 1024;
const PROGRESS_INTERVAL_MS = 250;
const UNANSWERED = 'drive does not answer';

/**
 * Returns the videos, and adds the ignored files and the state of each folder to `account`. Never rejects. When the scan is
 * stopped, it does not wait for a drive that does not answer. `findImported` returns the recordings that the library already has. It
 * is called after the walk, because the household may rename some of them meanwhile.
 */
export async function walkFolders(
  folders: readonly LibraryFolder[],
  findImported: () => Promise<ImportedRecordingIndex>,
  account: ScanAccount,
): Promise<DiscoveredFile[]> {
  const signal = scanSignal();
  const walk: Walk = {
    signal,
    accountId: await getAccount(),
    folders,
    account,
    candidates: [],
    visited: new Set(),
    links: [],
    showProgress: createProgress(PROGRESS_INTERVAL_MS),
  };
  if (signal.aborted) return [];
  const find = async () => {
    await walkAll(walk);
    return leaveOutImported(walk, await findImported());
  };
  return Promise.race([find(), once(signal, 'abort').then(() => [])]);
}

async function walkAll(walk: Walk): Promise<void> {
  const { account, folders, signal } = walk;
  await Promise.all(folders.map(({ path }) => driveAnswers(path))); // so that several silent drives are waited for at once
  for (const { path } of folders) {
    if (signal.aborted) return;
    const { healthy, problem } = await folderHealth(path);
    const report = { path, healthy, problem, discovered: 0, skipped: emptySkipCounts() };
    account.folders.push(report);
    if (healthy) {
      await visit(walk, path, report); // so that links to the folder itself are not followed
      await walkOne(walk, path, report);
    } else {
      console.warn(`[libraryScanner] skipping folder ${path}: ${problem}`);
      account.unread.add(resolve(path));
    }
  }
  for (const { path, report } of walk.links) await followLink(walk, path, report); // this can find more links
}

/** Call this after the scan. Reports the folders whose drive has stopped answering since the walk as not scanned. */
export async function reportSilentFolders({ folders }: ScanAccount): Promise<void> {
  for (const report of folders.filter(({ healthy }) => healthy)) {
    if (await driveAnswers(report.path)) continue;
    report.healthy = false;
    report.problem = UNANSWERED;
  }
}

/**
 * `isInLibrary` returns false for a recording that the library no longer has, because an earlier scan did not find its file. If the
 * file is there again, it is added like a film.
 */
export function buildImportedRealPathIndex(
  isInLibrary: (record: ImportRecord) => boolean,
): ImportedRecordingIndex {
  const records = loadImportedRecordings().filter(isInLibrary);
  return new Map(records.map((record) => [record.real_path, record]));
}

export async function folderHealth(path: string): Promise<FolderHealth> {
  const unhealthy = (problem: string): FolderHealth => ({ healthy: false, problem });
  const { present, reason } = await checkVolumePresence(path);
  try {
    const names = await readdir(path);
    // The folder can also be the parent of the drives, such as "/media/ann".
    if (!present && !(await containsDrive(path, names))) return unhealthy(reason ?? 'drive not mounted');
    if ((await driveStateOf(path, names.length === 0)) === 'absent') return unhealthy('drive not mounted');
    return { healthy: true, problem: null };
  } catch (error) {
    if (error instanceof DriveSilentError) return unhealthy(UNANSWERED);
    if (!present) return unhealthy(reason ?? 'drive not mounted');
    const code = errorCode(error) ?? 'error';
    if (code === 'ENOENT') return unhealthy('folder does not exist');
    const isForbidden = code === 'EACCES' || code === 'EPERM';
    return unhealthy(isForbidden ? 'no permission to read this folder' : `cannot read folder (${code})`);
  }
}

async function containsDrive(folder: string, names: readonly string[]): Promise<boolean> {
  for (const path of names.map((name) => join(folder, name))) {
    // A normal folder always answers.
    if (!(await driveAnswers(path)) || (await isDriveThere(path))) return true;
  }
  return false;
}

async function walkOne(walk: Walk, folder: string, report: FolderReport): Promise<void> {
  if (walk.signal.aborted) return;
  let entries: Dirent[];
  try {
    entries = await readdir(folder, { withFileTypes: true }); // a network drive can be mounted in any folder
    const drive = await driveStateOf(folder, entries.length === 0);
    if (drive === 'absent') throw new Error('drive not mounted');
    if (drive === 'doubtful') {
      walk.account.unread.add(resolve(folder));
      walk.account.doubtful.add(resolve(folder));
    }
  } catch (error) {
    console.warn(`[libraryScanner] readdir failed: ${folder}`, errorText(error));
    recordSkip(walk.account, report, folder, 'unreadable');
    return;
  }
  for (const entry of entries) {
    if (walk.signal.aborted) return;
    const path = join(folder, entry.name);
    if (entry.name.startsWith('.') || SKIP_BASENAMES.has(entry.name)) continue;
    if (entry.name.startsWith(STREAM_FOLDER_PREFIX)) continue; // the segments of live TV are no films
    const isSecondName = isFlatLinkName(entry.name); // every recording also has a link with this kind of name
    if (entry.isDirectory()) await walkOne(walk, path, report);
    else if (entry.isSymbolicLink() && !isSecondName) walk.links.push({ path, report });
    else if (entry.isFile() && !isSecondName) await visitFile(walk, path, report);
  }
}

async function followLink(walk: Walk, path: string, report: FolderReport): Promise<void> {
  if (walk.signal.aborted) return;
  const stats = await visit(walk, path, report);
  if (stats?.isDirectory()) {
    // A link can lead to the whole disk, so only folders in the library are scanned.
    if ((await locate(walk, path, report)) !== null) await walkOne(walk, path, report);
  } else if (stats?.isFile()) await considerFile(walk, path, Number(stats.size), report);
}

async function visitFile(walk: Walk, path: string, report: FolderReport): Promise<void> {
  const stats = await visit(walk, path, report);
  if (stats) await considerFile(walk, path, Number(stats.size), report);
}

/** Returns the `stat` of a file or of a link's target; null when it was already found or cannot be read. */
async function visit(walk: Walk, path: string, report: FolderReport): Promise<BigIntStats | null> {
  try {
    // As plain numbers, two different large inodes can be equal.
    const stats = await stat(path, { bigint: true });
    const identity = stats.ino === 0n ? await realpath(path) : `${stats.dev}:${stats.ino}`;
    if (walk.visited.has(identity)) return null;
    walk.visited.add(identity);
    return stats;
  } catch {
    recordSkip(walk.account, report, path, 'unreadable');
    return null;
  }
}

async function considerFile(walk: Walk, path: string, bytes: number, report: FolderReport): Promise<void> {
  const { account, candidates } = walk;
  const name = basename(path).toLowerCase();
  const ignore = (reason: SkipReason) => recordSkip(account, report, path, reason);
  if (SKIP_SUFFIXES.some((suffix) => name.endsWith(suffix))) return ignore('partial_download');
  if (!ALLOWED_EXTENSIONS.has(extname(name))) return ignore('unsupported_extension');
  if (bytes < SIZE_FLOOR_BYTES) return ignore('too_small');

  const realPath = await locate(walk, path, report);
  if (realPath === null) return;
  if ([path, realPath].some((name) => isRecordingToCome(name, walk.accountId))) {
    account.inUse.add(path);
    return ignore('being_recorded');
  }
  candidates.push({ source_path: path, size_bytes: bytes, real_path: realPath, report });
  walk.showProgress({ phase: 'walking', discovered: candidates.length });
}

/** Leaves out the recordings that the library has under another path. */
function leaveOutImported({ account, candidates }: Walk, imported: ImportedRecordingIndex): DiscoveredFile[] {
  return candidates.flatMap(({ source_path, size_bytes, real_path, report }) => {
    const recording = imported.get(real_path);
    if (recording === undefined || recording.source_path === source_path) {
      report.discovered += 1;
      return { source_path, size_bytes };
    }
    account.inUse.add(recording.source_path);
    recordSkip(account, report, source_path, 'already_imported');
    return [];
  });
}

/** Returns the real path of a file or folder in the library. Otherwise counts it as ignored and returns null. */
async function locate(
  { account, folders }: Walk,
  path: string,
  report: FolderReport,
): Promise<string | null> {
  const realPath = await assertPathUnderFolders(path, folders);
  if (realPath !== null) return realPath;
  // The drive may have been unplugged a moment ago.
  const isThere = await stat(path).catch(() => null);
  recordSkip(account, report, path, isThere ? 'outside_folder' : 'unreadable');
  return null;
}
