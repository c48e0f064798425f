/** Builds the tray's menu from the current state, and runs its actions. */

import { config } from '../../config.js';
import { clearToken } from '../../session/auth.js';
import { shell } from '../../shell/index.js';
import type { MenuItem } from '../../shell/types.js';
import { forgetDirectKey } from '../away/directAccess.js';
import { updateTray } from '../core/agentState.js';
import { getRecordingsDir } from '../core/paths.js';
import { promptChangeRecordingsDir } from '../core/recordingsFolder.js';
import {
  getHardwareEncoding,
  getSurroundSound,
  rotateLocalStreamTokenForSignOut,
  setSurroundSound,
} from '../core/userConfig.js';
import { setRelayTicket } from '../link/relayLink.js';
import { disconnectAccount } from '../link/tunnel.js';
import { SURROUND_LABEL } from '../live/streamer.js';
import {
  hardwareEncoderFound,
  hardwareEncodingIsAChoice,
  hardwareEncodingLabel,
} from '../media/ffmpegCaps.js';
import { applyHardwareEncoding } from '../media/hwPipeline.js';
import { rediscoverNow } from '../tuners/discovery.js';
import { directAccessMenu } from './directAccessMenu.js';
import { providerSubmenu } from './providerMenu.js';
import type { TrayStatusInput } from './trayLabels.js';
import { trayStatusLabel, unreadMenuLabel } from './trayLabels.js';
import { updateRows } from './updateMenu.js';

/** The actions that `agent.ts` provides. */
export interface TrayMenuActions {
  showDetails(): void;
  signIn(): void;
}

/** The surface on which the user started an action, for the log. */
type Who = 'tray' | 'glance' | 'dashboard';

const LINE: MenuItem = { type: 'separator' };

export function buildTrayMenu(status: TrayStatusInput, actions: TrayMenuActions): MenuItem[] {
  const unread = unreadMenuLabel(status.unread);
  return [
    { label: 'KORVA Agent', enabled: false },
    LINE,
    { label: trayStatusLabel(status), enabled: false },
    ...(status.authDead ? [{ label: 'Sign In…', click: actions.signIn }] : []),
    LINE,
    ...(unread === null ? [] : [{ label: unread, click: actions.showDetails }]),
    ...updateRows(actions.showDetails),
    { label: 'Open Dashboard', click: () => inBackground(shell().opener.openExternal(config.dashboardUrl)) },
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
    { label: `Recordings: ${getRecordingsDir()}`, enabled: false },
    { label: 'Change Recording Folder…', click: () => inBackground(promptChangeRecordingsDir(updateTray)) },
    {
      label: 'Open Recording Folder',
      click: () => inBackground(shell().opener.openPath(getRecordingsDir())),
    },
    LINE,
    { label: 'Sign Out', click: () => inBackground(confirmSignOut(actions.signIn)) },
    { label: 'Quit KORVA Agent', click: () => shell().lifecycle.quit() },
  ];
}

export async function rescanTuners(who: Who): Promise<void> {
  try {
    const { devices, status, reason } = await rediscoverNow();
    const why = reason === null ? '' : ` — ${reason}`;
    console.log(`[${who}] manual rescan: ${devices.length} device(s), status=${status}${why}`);
  } catch (error) {
    console.error(`[${who}] manual rescan failed`, error);
    throw error;
  } finally {
    updateTray();
  }
}

export function applySurroundSound(enabled: boolean, who: Who): void {
  setSurroundSound(enabled);
  console.log(
    `[${who}] surround sound ${enabled ? 'on' : 'off'} — live streams started from now for players that ask for it carry 5.1; browsers and recordings stay stereo`,
  );
  updateTray();
}

/** Signs out without asking. Players at home lose their access, because the LAN token changes. */
export async function signOutNow(signIn: () => void): Promise<void> {
  try {
    await clearToken();
  } finally {
    rotateLocalStreamTokenForSignOut();
    setRelayTicket(null); // without an account, no heartbeat would end the relay connection
    disconnectAccount();
    await forgetDirectKey();
  }
  signIn();
}

async function confirmSignOut(signIn: () => void): Promise<void> {
  const answer = await shell().dialogs.showMessage({
    type: 'warning',
    message: 'Sign out of KORVA on this computer?',
    detail: 'Nothing will record until you sign back in.',
    buttons: ['Sign Out', 'Cancel'],
    defaultId: 1,
    cancelId: 1,
  });
  if (answer === 0) await signOutNow(signIn);
}

function hardwareEncodingRows(): MenuItem[] {
  if (!hardwareEncodingIsAChoice()) return [];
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

function inBackground(work: Promise<unknown>): void {
  work.catch((error: unknown) => console.error('[tray] that did not work', error));
}
