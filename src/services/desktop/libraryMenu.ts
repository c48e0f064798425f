/** Builds the tray's submenu for the library folders, and runs its actions. No action changes a file of the user. */
import { appHome } from '../../config.js';
import { shell } from '../../shell/index.js';
import type { MenuItem } from '../../shell/types.js';
import { errorCode } from '../../util/records.js';
import { updateTray } from '../core/agentState.js';
import { checkVolumePresence } from '../core/driveState.js';
import { DriveSilentError, stat } from '../core/drives.js';
import type { FolderOpResult, LibraryFolder } from '../library/libraryFolders.js';
import {
  addLibraryFolder,
  deleteLibraryFolder,
  getCachedLibraryFolders,
  isLibraryFeatureEnabled,
  refreshLibraryFolders,
  setLibraryFolderEnabled,
} from '../library/libraryFolders.js';
import type { ScanResult, ScanState, SkipReason } from '../library/libraryScanner.js';
import { cancelScan, describeSkips, getScanState, startScan } from '../library/libraryScanner.js';
import { inBackground } from './actions.js';
import { ignoredFilesLabel } from './glanceControls.js';
import { shortenPath } from './shortPath.js';

/** The errors of a folder that is missing or forbidden. All others mean that its drive does not work. */
const ERRORS_OF_WORKING_DRIVES = ['ENOENT', 'ENOTDIR', 'EACCES'];
/**
 * Applies to each reason separately, not to the whole message.
 */
const IGNORED_PATHS_SHOWN = 40;
/**
 * The `Record` type demands a text for every `SkipReason`, so a new reason does not compile until
 * it is explained here.
 */
const IGNORED_BECAUSE: Record<SkipReason, string> = {
  unsupported_extension:
    'Unsupported file type — KORVA scans .mp4 .mkv .m4v .avi .mov .ts .webm. Convert or rename these to include them.',
  too_small: 'Under 100 KB — too small to be a video.',
  partial_download: 'Still downloading (.partial/.part/.tmp) — rescan when the download finishes.',
  outside_folder: 'A link that points outside the library folder — add that location as its own folder.',
  being_recorded: 'Being recorded right now — it will be picked up when the recording ends.',
  already_imported: 'Already in the library under another path.',
  unreadable: 'Could not be read — check permissions.',
};

/** The last known problem of each folder's drive, by path. */
const driveProblems = new Map<string, string | null>();
/**
 * Holds a path from the start of its drive check until the answer is in, so that `checkDrive` runs
 * one check per path at a time.
 */
const foldersBeingChecked = new Set<string>();

/** Returns null while the library is switched off for the account, or not known yet. */
export function buildLibrarySubmenu(): MenuItem[] | null {
  if (isLibraryFeatureEnabled() !== true) return null;
  const folders = getCachedLibraryFolders();
  return [
    ...(folders.length === 0
      ? [
          { label: 'No library folders yet', enabled: false },
          { label: "Click 'Add Folder…' to point KORVA at your video collection", enabled: false },
        ]
      : folders.map(folderRow)),
    { type: 'separator' },
    { label: 'Add Folder…', click: () => inBackground(handleAddFolder()) },
    { label: 'Refresh', click: () => inBackground(refreshFolders()) },
    ...(folders.length === 0 ? [] : scanRows(getScanState())),
  ];
}

/**
 * The handlers get the folder as it was when the menu was built. A row that reads "Disable"
 * therefore sends `enabled: false`, even if the state has changed since.
 */
export function folderActionsSubmenu(folder: LibraryFolder): MenuItem[] {
  return [
    { label: folder.enabled ? 'Disable' : 'Enable', click: () => inBackground(handleToggleFolder(folder)) },
    { type: 'separator' },
    { label: 'Delete…', click: () => inBackground(handleDeleteFolder(folder)) },
  ];
}

/**
 * Returns why the folder cannot be scanned, or null. Between scans, this is what the last scan found. During a scan, and for
 * a folder that was not scanned yet, only the drive is checked.
 */
export function libraryFolderProblem({ path }: Pick<LibraryFolder, 'path'>): string | null {
  const state = getScanState();
  // False during a scan, and undefined without a last result or without an entry for exactly this
  // path. All these cases fall through to the drive check.
  const report = state.phase === 'idle' && state.lastResult?.folders?.find((folder) => folder.path === path);
  if (report) return report.healthy ? null : report.problem;
  // This only starts the check, so the next line returns the answer of an earlier one. For a path
  // without a stored answer that is null: the folder first appears without a problem, and the tray
  // is updated if one turns up.
  checkDrive(path);
  return driveProblems.get(path) ?? null;
}

/**
 * With 'idle' excluded, the switch covers every phase and needs no default. A new phase then shows
 * up as a compile error instead of an undefined label.
 */
export function scanProgressLabel(state: Exclude<ScanState, { phase: 'idle' }>): string {
  switch (state.phase) {
    case 'listing':
      return 'Scanning… (listing existing items)';
    case 'walking':
      return `Scanning… ${state.discovered} discovered`;
    case 'probing':
      return `Scanning… ${state.scanned}/${state.total} probed`;
    case 'posting':
      return `Scanning… uploading batch ${state.sentBatches}/${state.totalBatches}`;
    case 'subtitling':
      return `Scanning… ${state.processed}/${state.total} subtitles`;
    case 'deleting':
      return `Scanning… ${state.removed}/${state.total} removed`;
  }
}

export function scanResultLabel({
  error,
  cancelled,
  created,
  updated,
  removed,
  skipped,
}: ScanResult): string {
  // An error takes precedence over a cancellation, and both hide the counts.
  if (error) return `Last scan failed: ${error}`;
  if (cancelled) return 'Last scan: cancelled';
  // Left out when nothing was ignored. For 3 created, 1 updated, 0 removed and 5 ignored the label
  // is "Last scan: 3 new, 1 updated, 0 removed, 5 ignored".
  const ignored = skipped?.total ? `, ${skipped.total} ignored` : '';
  return `Last scan: ${created} new, ${updated} updated, ${removed} removed${ignored}`;
}

/** Lists the files that the scan ignored, by reason, with what the user can do about each. */
export function showIgnoredFiles({ skipped }: ScanResult): void {
  if (!skipped?.total) return;
  const byReason = new Map<SkipReason, string[]>();
  // The map keeps its insertion order, so the reasons appear in the order in which the sample
  // first mentions them.
  for (const { reason, source_path: path } of skipped.sample) {
    byReason.set(reason, [...(byReason.get(reason) ?? []), `  ${path}`]);
  }
  const lines = [...byReason].flatMap(([reason, paths]) => {
    // With 45 paths for one reason, 40 are listed, followed by "… and 5 more".
    const more = paths.length - IGNORED_PATHS_SHOWN;
    return [
      IGNORED_BECAUSE[reason],
      ...paths.slice(0, IGNORED_PATHS_SHOWN),
      ...(more > 0 ? [`  … and ${more} more`] : []),
      '',
    ];
  });
  // Counts the files that are missing from the sample itself, unlike the "more" lines above, which
  // count sampled paths that were cut. A total of 120 with a sample of 100 gives "(20 more not
  // listed)".
  const unlisted = skipped.total - skipped.sample.length;
  if (unlisted > 0) lines.push(`(${unlisted} more not listed)`);
  inBackground(
    shell().dialogs.showMessage({
      type: 'info',
      title: 'Files the last scan ignored',
      message: describeSkips(skipped) ?? `${skipped.total} files ignored`,
      detail: lines.join('\n'),
      buttons: ['OK'],
    }),
  );
}

export async function handleAddFolder(): Promise<void> {
  const path = await shell().dialogs.pickFolder({ title: 'Add Library Folder', startIn: appHome() });
  // Null means that no folder was picked, so this ends without a message.
  if (path === null) return;
  const result = await addLibraryFolder(path);
  switch (result.kind) {
    case 'duplicate':
      return showBox(
        'info',
        'That folder is already in your library',
        `KORVA already tracks ${path} for this agent.`,
      );
    case 'no_agent':
      return showBox(
        'error',
        'Could not identify this agent',
        'KORVA could not reach the backend to register this device. Check your internet connection and try again.',
      );
    case 'error':
      return showBox('error', 'Could not add library folder', errorDetail(result));
    // Any other result counts as added: no dialog, the new row in the menu is the confirmation.
    default:
      updateTray();
  }
}

export async function handleToggleFolder({ id, enabled }: LibraryFolder): Promise<void> {
  await showOutcome('Could not update library folder', await setLibraryFolderEnabled(id, !enabled));
}

export async function handleDeleteFolder({ id, path }: LibraryFolder): Promise<void> {
  // The answer is the index of the button, so 'Remove' is 1 below, and the order of `buttons` must
  // not change without it. `defaultId` and `cancelId` both point at 'Cancel', so confirming by
  // reflex or closing the dialog removes nothing.
  const answer = await shell().dialogs.showMessage({
    type: 'warning',
    title: 'KORVA',
    message: 'Remove this library folder?',
    detail: `${path}\n\nKORVA will stop tracking this folder. The files themselves are not deleted.`,
    buttons: ['Cancel', 'Remove'],
    defaultId: 0,
    cancelId: 0,
  });
  if (answer === 1) await showOutcome('Could not remove library folder', await deleteLibraryFolder(id));
}

export async function refreshFolders(): Promise<void> {
  // Awaited first, because the menu is built from the cached folders; updating the tray earlier
  // would show the old list.
  await refreshLibraryFolders();
  updateTray();
}

function folderRow(folder: LibraryFolder): MenuItem {
  // Asking for the problem can start a drive check in the background, so building a row is not
  // free of side effects.
  const problem = libraryFolderProblem(folder);
  const mark = folder.enabled ? '✓ ' : '   ';
  return {
    type: 'submenu',
    label: `${mark}${shortenPath(folder.path)}${problem === null ? '' : `  ⚠ ${problem}`}`,
    items: folderActionsSubmenu(folder),
  };
}

function scanRows(state: ScanState): MenuItem[] {
  // While a scan runs, its progress and the way to cancel it replace the last result and "Scan
  // Now".
  if (state.phase !== 'idle') {
    return [
      { type: 'separator' },
      { label: scanProgressLabel(state), enabled: false },
      { label: 'Cancel Scan', click: cancelScan },
    ];
  }
  // The click handler below keeps this very result, so the dialog lists the files that the label
  // counted, even if another scan has ended since.
  const { lastResult } = state;
  const ignored = lastResult?.skipped?.total ?? 0;
  return [
    { type: 'separator' },
    { label: 'Scan Now', click: () => inBackground(startScan()) },
    ...(lastResult ? [{ label: scanResultLabel(lastResult), enabled: false }] : []),
    ...(lastResult && ignored > 0
      ? [{ label: ignoredFilesLabel(ignored), click: () => showIgnoredFiles(lastResult) }]
      : []),
  ];
}

/** Updates the menu, or says why the folder could not be changed. */
async function showOutcome(failure: string, result: FolderOpResult): Promise<void> {
  // On an error the tray is left as it is. Any result that is neither 'error' nor 'ok' means the
  // cached list is outdated, so it is fetched again before the tray is updated.
  if (result.kind === 'error') return showBox('error', failure, errorDetail(result));
  // Another device has removed the folder, or the library was switched off for the account.
  if (result.kind !== 'ok') await refreshLibraryFolders();
  updateTray();
}

/** Checks whether the folder's drive is connected, and updates the menu when that has changed. The menu does not wait. */
function checkDrive(path: string): void {
  // The menu may be built again while a slow drive has not answered yet; without this line each
  // build would add another pending check.
  if (foldersBeingChecked.has(path)) return;
  foldersBeingChecked.add(path);
  const check = async () => {
    const problem = await readDriveProblem(path);
    foldersBeingChecked.delete(path);
    // A path without an entry counts as having no problem, so the first good answer changes
    // nothing. Stopping here also prevents a loop in which a check updates the tray, the tray
    // builds its rows and the rows start the next check.
    if (problem === (driveProblems.get(path) ?? null)) return;
    driveProblems.set(path, problem);
    updateTray();
  };
  inBackground(check());
}

async function readDriveProblem(path: string): Promise<string | null> {
  try {
    // Only a failure matters here; the result itself is not used.
    await stat(path);
  } catch (error) {
    if (error instanceof DriveSilentError) return 'drive does not answer';
    const code = errorCode(error) ?? '';
    // A code such as EIO is reported as "cannot read folder (EIO)". The listed codes go on to the
    // volume check, since a folder can also seem missing because its drive is not connected.
    if (!ERRORS_OF_WORKING_DRIVES.includes(code)) return `cannot read folder (${code})`;
  }
  // Reached after a successful `stat` as well. The volume alone decides from here on, so a folder
  // that was deleted from a connected drive gives null.
  const { present, reason } = await checkVolumePresence(path);
  return present ? null : reason;
}

async function showBox(type: 'info' | 'error', message: string, detail: string): Promise<void> {
  await shell().dialogs.showMessage({ type, title: 'KORVA', message, detail, buttons: ['OK'] });
}

/**
 * With status 404 and the message "Not found" the text is "(404) Not found"; without a status it
 * is the message alone.
 */
function errorDetail({ status, message }: { status: number | null; message: string }): string {
  return status === null ? message : `(${status}) ${message}`;
}
