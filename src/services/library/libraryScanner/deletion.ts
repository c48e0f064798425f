/** Removes the items of deleted files from the household's library, but not those of files on an unplugged drive. */
import { dirname, resolve } from 'node:path';
import { getApiClient } from '../../../session/api.js';
import { failedStatus, failureMessage } from '../../../session/http.js';
import { isInside } from '../../../util/isInside.js';
import { forEachLimited } from '../../../util/limit.js';
import { isDriveThere } from '../../core/driveState.js';
import { loadImportedRecordings } from '../importedRecordings.js';
import type { LibraryFolder } from '../libraryFolders.js';
import type { LibraryItemRow } from '../libraryItems.js';
import { isReportedHere } from '../libraryItems.js';
import { forgetMountPoint, isDeleted } from './mountPoints.js';
import { sendWithBackoff } from './requests.js';
import type { ScanAccount } from './skips.js';
import { createProgress, isScanStopped, setScanState } from './state.js';

/** How an operating system compares paths. */
export interface PathSemantics {
  caseInsensitive: boolean;
  separatorAgnostic: boolean;
}

export const WINDOWS_PATH_SEMANTICS: PathSemantics = { caseInsensitive: true, separatorAgnostic: true };
export const POSIX_PATH_SEMANTICS: PathSemantics = { caseInsensitive: false, separatorAgnostic: false };

const DELETE_CONCURRENCY = 4;
const PROGRESS_INTERVAL_MS = 250;

/**
 * Returns the items whose files were deleted: the walk did not find them although it could read their folder. `moved` are the paths
 * of recordings that it has found in another folder.
 */
export async function findDeleted(
  existing: ReadonlyMap<string, LibraryItemRow>,
  discovered: ReadonlySet<string>,
  moved: ReadonlySet<string>,
  folders: readonly LibraryFolder[],
  { unread, inUse }: ScanAccount,
): Promise<LibraryItemRow[]> {
  const isMissing = ([path, row]: [string, LibraryItemRow]) =>
    !discovered.has(path) &&
    !inUse.has(path) &&
    (moved.has(path) || pathFallsUnderEnabledFolder(path, folders)) &&
    !isAtOrBelow(path, unread) &&
    isReportedHere(row);
  const missing = [...existing].filter(isMissing);
  const present = new Set<string>();
  for (const folder of new Set(missing.map(([path]) => dirname(path))))
    if (!isScanStopped() && (await isDriveThere(folder))) present.add(folder);
  const isRecordingElsewhere = createMoveFinder();
  const deleted: LibraryItemRow[] = [];
  for (const [path, row] of missing)
    if (present.has(dirname(path)) && !(await isRecordingElsewhere(path))) deleted.push(row);
  return deleted;
}

/**
 * Returns a function that tells whether a path is the former one of a recording that the household has moved, for example to a new
 * drive that is not in the library. Its item still plays.
 */
function createMoveFinder(): (path: string) => Promise<boolean> {
  const places = new Map(loadImportedRecordings().map((record) => [record.source_path, record.real_path]));
  return async (path) => {
    const place = places.get(path) ?? path;
    if (place === path) return false;
    return !(await isDriveThere(place)) || !(await isDeleted(place).catch(() => false));
  };
}

/**
 * Finds the former mount points to which the user has copied every film of the drive. From the next scan on, films that are
 * deleted there leave the library.
 */
export async function acceptReplacedDrives(
  existing: ReadonlyMap<string, LibraryItemRow>,
  discovered: ReadonlySet<string>,
  { doubtful }: ScanAccount,
): Promise<void> {
  for (const folder of doubtful) {
    const listed = [...existing.keys()].filter((path) => isInside(folder, path));
    if (listed.length > 0 && listed.every((path) => discovered.has(path))) await forgetMountPoint(folder);
  }
}

/** Deletes the items from the library. Returns how many were deleted. */
export async function deleteAll(items: readonly LibraryItemRow[]): Promise<number> {
  const total = items.length;
  setScanState({ phase: 'deleting', removed: 0, total });
  const showProgress = createProgress(PROGRESS_INTERVAL_MS);
  let removed = 0;
  await forEachLimited(items, DELETE_CONCURRENCY, async ({ id }) => {
    if (!(await deleteRow(`/library/items/${encodeURIComponent(id)}`, '?reason=missing'))) return;
    removed += 1;
    showProgress({ phase: 'deleting', removed, total });
  });
  return removed;
}

/** Deletes a row. Returns true if it no longer exists afterwards. After a failure the next scan tries again. */
export async function deleteRow(path: string, query = ''): Promise<boolean> {
  try {
    return (await sendWithBackoff(() => getApiClient().delete(`/api${path}${query}`))) !== null;
  } catch (error) {
    if (failedStatus(error) === 404) return true;
    console.error(`[libraryScanner] DELETE ${path} failed`, failureMessage(error));
    return false;
  }
}

/** Returns true if the path is below an enabled folder. Compares only the texts and does not read the disk. */
export function pathFallsUnderEnabledFolder(
  path: string,
  folders: readonly LibraryFolder[],
  semantics = hostPathSemantics(),
): boolean {
  const candidate = normalizeForCompare(path, semantics);
  return folders.some((folder) => {
    const root = normalizeForCompare(folder.path, semantics);
    return folder.enabled && candidate.startsWith(root.endsWith('/') ? root : `${root}/`);
  });
}

function hostPathSemantics(): PathSemantics {
  return process.platform === 'win32' ? WINDOWS_PATH_SEMANTICS : POSIX_PATH_SEMANTICS;
}

function normalizeForCompare(path: string, { caseInsensitive, separatorAgnostic }: PathSemantics): string {
  const text = separatorAgnostic ? path.replace(/[\\/]+/g, '/') : path;
  return caseInsensitive ? text.toLowerCase() : text;
}

function isAtOrBelow(path: string, places: ReadonlySet<string>): boolean {
  for (let at = resolve(path); ; at = dirname(at)) {
    if (places.has(at)) return true;
    if (at === dirname(at)) return false;
  }
}
