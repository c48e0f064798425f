/** Collects the state for the glance's controls, and runs the actions that its page asks for. */
import { signOutNow } from '../../session/account.js';
import { shell } from '../../shell/index.js';
import { getDirectTrayState, setDirectModeFromTray } from '../away/directAccess.js';
import {
  isP2pSwitchOn,
  p2pTrayWords,
  p2pUnavailableReason,
  setP2pEnabledFromControls,
} from '../away/p2pAccess.js';
import { updateTray } from '../core/agentState.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { addConfirmedDevice, getHardwareEncoding, getSurroundSound } from '../core/userConfig.js';
import type { LibraryFolder } from '../library/libraryFolders.js';
import { getCachedLibraryFolders, isLibraryFeatureEnabled } from '../library/libraryFolders.js';
import { cancelScan, getScanState, startScan } from '../library/libraryScanner.js';
import {
  hardwareEncoderFound,
  hardwareEncodingIsAChoice,
  hardwareEncodingLabel,
} from '../media/ffmpegCaps.js';
import { applyHardwareEncoding } from '../media/hwPipeline.js';
import { checkTveNetworks, openTveSignIn, signOutTve, tveState } from '../tve/tveControl.js';
import { currentUpdateAdvice } from '../update/currentUpdateAdvice.js';
import {
  applySurroundSound,
  changeRecordingsFolder,
  inBackground,
  openRecordingsFolder,
  rescanTuners,
} from './actions.js';
import { showDirectPortWindow } from './directPort.js';
import { hideGlance } from './glance.js';
import type { GlanceActionRequest, GlanceControlsInput } from './glanceControls.js';
import { parseGlanceAction } from './glanceControls.js';
import {
  handleAddFolder,
  handleDeleteFolder,
  handleToggleFolder,
  libraryFolderProblem,
  refreshFolders,
  scanProgressLabel,
  scanResultLabel,
  showIgnoredFiles,
} from './libraryMenu.js';
import { openOfferedUpdate } from './updateMenu.js';

/**
 * Reads every value afresh on each call and keeps nothing between calls. The provider and library
 * parts are null when their feature is off.
 */
export function glanceControlsInput(): GlanceControlsInput {
  const { updateAvailable, pageUrl, headline, busyReason, safeNow, security } = currentUpdateAdvice();
  // An update counts as available only if it also has a page to open.
  return {
    update: { available: updateAvailable && Boolean(pageUrl), headline, busyReason, safeNow, security },
    hardware: {
      choice: hardwareEncodingIsAChoice(),
      enabled: getHardwareEncoding(),
      noneFound: hardwareEncoderFound() === false,
      label: hardwareEncodingLabel(),
    },
    surround: { enabled: getSurroundSound() },
    direct: getDirectTrayState(),
    p2p: p2pTrayWords(),
    p2pSwitch: { on: isP2pSwitchOn(), available: p2pUnavailableReason() === null },
    recordingsDir: resolveRecordingsDir(),
    tve: providerState(),
    library: libraryState(),
  };
}

/** Answers the page. `ok` is false when the action is unknown or has failed. */
export async function answerGlanceAction(action: unknown, arg: unknown): Promise<{ ok: boolean }> {
  // Both values come from the page unchecked, so nothing may run before the parser has accepted
  // them.
  const request = parseGlanceAction(action, arg);
  if (request === null) return { ok: false };
  try {
    // The await is needed: without it, a rejected action would escape this try block and the page
    // would be told that it worked.
    await runGlanceAction(request);
    return { ok: true };
  } catch (error) {
    console.error(`[glance] ${request.action} failed`, error);
    return { ok: false };
  }
}

/**
 * Does nothing when the action has become impossible since the page was drawn. Does not wait for the user's answer to a
 * dialog, because the page runs one action at a time.
 */
export async function runGlanceAction(request: GlanceActionRequest): Promise<void> {
  switch (request.action) {
    case 'sign-out':
      hideGlance();
      return signOutNow();
    case 'quit':
      return shell().lifecycle.quit();
    case 'download-update':
      return openOfferedUpdate();
    case 'rescan-tuners':
      // rescanTuners has already logged the error and updated the tray, so swallowing it here
      // avoids a second log entry. The page is still answered with `ok` true.
      return rescanTuners('glance').catch(() => {});
    case 'confirm-device':
      addConfirmedDevice(request.deviceId);
      return updateTray();
    case 'set-hardware-encoding':
      // Checked again at this point, because the page may have been drawn while there still was a
      // choice.
      if (hardwareEncodingIsAChoice()) applyHardwareEncoding(request.enabled, 'glance');
      return;
    case 'set-surround-sound':
      return applySurroundSound(request.enabled, 'glance');
    case 'set-p2p':
      if (p2pUnavailableReason() !== null) return;
      setP2pEnabledFromControls(request.enabled);
      return updateTray();
    case 'set-direct-mode':
      // Waits for the new mode before updating the tray. A failure skips the update and reaches
      // the page as `ok` false.
      await setDirectModeFromTray(request.mode);
      return updateTray();
    case 'change-direct-port':
      hideGlance();
      return showDirectPortWindow();
    case 'open-recordings-folder':
      hideGlance();
      return openRecordingsFolder();
    case 'change-recordings-folder':
      hideGlance();
      // The page gets its answer while the dialog may still be open, so a later failure appears
      // only in the log.
      return inBackground(changeRecordingsFolder());
    case 'library-toggle-folder':
      // Unlike deleting, toggling is awaited, so its failure does reach the page.
      return withFolder(request.folderId, handleToggleFolder);
    case 'library-delete-folder':
      // This callback ends as soon as the deletion has started. The glance is hidden only if the
      // folder was found.
      return withFolder(request.folderId, async (folder) => {
        hideGlance();
        inBackground(handleDeleteFolder(folder));
      });
    case 'library-add-folder':
      hideGlance();
      return inBackground(handleAddFolder());
    case 'library-refresh':
      return refreshFolders();
    case 'library-scan':
      // The page is not kept waiting for the scan. Its progress shows up through libraryState
      // instead.
      return inBackground(startScan());
    case 'library-cancel-scan':
      return cancelScan();
    case 'library-show-ignored':
      return showIgnoredOfLastScan();
    case 'tve-sign-in':
      hideGlance();
      await openTveSignIn();
      return;
    case 'tve-check':
      checkTveNetworks();
      return;
    case 'tve-sign-out':
      return signOutTve();
  }
}

/** The page only names a folder. Its path comes from the backend's list. */
async function withFolder(id: string, act: (folder: LibraryFolder) => Promise<void>): Promise<void> {
  // An id that is no longer in the list, such as that of a folder removed meanwhile, is ignored
  // without an error.
  const folder = getCachedLibraryFolders().find((known) => known.id === id);
  if (folder) await act(folder);
}

function showIgnoredOfLastScan(): void {
  const state = getScanState();
  // Ignored files can be shown only between scans and after at least one result. Otherwise the
  // glance stays open and nothing happens.
  if (state.phase !== 'idle' || state.lastResult === null) return;
  hideGlance();
  showIgnoredFiles(state.lastResult);
}

function providerState(): GlanceControlsInput['tve'] {
  const { enabled, signInOpen, checking, networks } = tveState();
  if (!enabled) return null;
  // Of five networks with three marked available, the page gets working 3 and total 5.
  const working = networks.filter(({ status }) => status === 'available').length;
  return { signInOpen, checking, working, total: networks.length };
}

function libraryState(): GlanceControlsInput['library'] {
  // Anything other than true hides the library controls.
  if (isLibraryFeatureEnabled() !== true) return null;
  const state = getScanState();
  // During a scan the previous result is set aside, so `line` carries the progress and `ignored`
  // is 0. When idle, `line` describes the last result, or is null if there is none.
  const lastResult = state.phase === 'idle' ? state.lastResult : null;
  return {
    folders: getCachedLibraryFolders().map((folder) => ({
      id: folder.id,
      path: folder.path,
      enabled: folder.enabled,
      problem: libraryFolderProblem(folder),
    })),
    scan: {
      busy: state.phase !== 'idle',
      line: state.phase !== 'idle' ? scanProgressLabel(state) : lastResult && scanResultLabel(lastResult),
      ignored: lastResult?.skipped?.total ?? 0,
    },
  };
}
