/** Builds the tray's menu from the current state. */
import { signIn, signOutNow } from '../../session/account.js';
import { shell } from '../../shell/index.js';
import type { MenuItem } from '../../shell/types.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { getHardwareEncoding, getSurroundSound } from '../core/userConfig.js';
import { SURROUND_LABEL } from '../live/streamer.js';
import {
  hardwareEncoderFound,
  hardwareEncodingIsAChoice,
  hardwareEncodingLabel,
} from '../media/ffmpegCaps.js';
import { applyHardwareEncoding } from '../media/hwPipeline.js';
import {
  applySurroundSound,
  changeRecordingsFolder,
  inBackground,
  openDashboard,
  openRecordingsFolder,
  rescanTuners,
} from './actions.js';
import { showDetailsWindow } from './details.js';
import { directAccessMenu } from './directAccessMenu.js';
import { SIGN_OUT_CONFIRM } from './glanceControls.js';
import { buildLibrarySubmenu } from './libraryMenu.js';
import { providerSubmenu } from './providerMenu.js';
import type { TrayStatusInput } from './trayLabels.js';
import { trayStatusLabel, unreadMenuLabel } from './trayLabels.js';
import { updateRows } from './updateMenu.js';

/**
 * This one object stands at several places in the same menu, so it must not be changed in place.
 */
const LINE: MenuItem = { type: 'separator' };

/**
 * Labels, check marks and the choice of rows are fixed when this runs, so a later change of state
 * shows only after the menu is built again. Rows that don't apply are spread in as empty arrays
 * and leave no gap.
 */
export function buildTrayMenu(status: TrayStatusInput): MenuItem[] {
  // With no unread alerts this is null and the row is left out; with 3 it reads "3 unread
  // alerts…".
  const unread = unreadMenuLabel(status.unread);
  // Without library rows, the submenu is dropped together with its separator, so that two
  // separators never meet there.
  const libraryRows = buildLibrarySubmenu();
  return [
    { label: 'KORVA Agent', enabled: false },
    LINE,
    { label: trayStatusLabel(status), enabled: false },
    ...(status.authDead ? [{ label: 'Sign In…', click: () => signIn() }] : []),
    LINE,
    ...(unread === null ? [] : [{ label: unread, click: showDetailsWindow }]),
    ...updateRows(),
    { label: 'Open Dashboard', click: openDashboard },
    { label: 'Agent Status…', click: showDetailsWindow },
    { label: 'Rescan for Tuners', click: () => void rescanTuners('tray').catch(() => {}) },
    ...providerSubmenu(),
    LINE,
    ...hardwareEncodingRows(),
    {
      type: 'checkbox',
      label: SURROUND_LABEL,
      checked: getSurroundSound(),
      click: (on) => applySurroundSound(on, 'tray'),
    },
    LINE,
    directAccessMenu(),
    LINE,
    { label: `Recordings: ${resolveRecordingsDir()}`, enabled: false },
    { label: 'Change Recording Folder…', click: () => inBackground(changeRecordingsFolder()) },
    { label: 'Open Recording Folder', click: () => inBackground(openRecordingsFolder()) },
    ...(libraryRows
      ? [LINE, { type: 'submenu', label: 'Library Folders', items: libraryRows } as const]
      : []),
    LINE,
    { label: 'Sign Out', click: () => inBackground(confirmSignOut()) },
    { label: 'Quit KORVA Agent', click: () => shell().lifecycle.quit() },
  ];
}

async function confirmSignOut(): Promise<void> {
  const { message, detail, confirmLabel } = SIGN_OUT_CONFIRM;
  // The answer is the index of a button: 0 confirms, 1 cancels. The default and the cancel button
  // are both 1, so dismissing the dialog keeps the user signed in. Reordering the buttons means
  // changing these ids and the check below.
  const answer = await shell().dialogs.showMessage({
    type: 'warning',
    message,
    detail,
    buttons: [confirmLabel, 'Cancel'],
    defaultId: 1,
    cancelId: 1,
  });
  if (answer === 0) await signOutNow();
}

/**
 * The rows bring their own closing separator, so an empty result leaves the surround checkbox
 * directly below the previous separator.
 */
function hardwareEncodingRows(): MenuItem[] {
  if (!hardwareEncodingIsAChoice()) return [];
  // Only an explicit false counts as none found. Any other answer still offers the checkbox.
  if (hardwareEncoderFound() === false) {
    return [{ label: 'Hardware encoding: none found on this computer', enabled: false }, LINE];
  }
  return [
    {
      type: 'checkbox',
      label: hardwareEncodingLabel(),
      checked: getHardwareEncoding(),
      click: (on) => applyHardwareEncoding(on, 'tray'),
    },
    LINE,
  ];
}
