/** Builds the rows of the tray's menu about new versions. */
import { shell } from '../../shell/index.js';
import type { MenuItem } from '../../shell/types.js';
import { updateTray } from '../core/agentState.js';
import { getAutoInstallUpdates, setAutoInstallUpdates } from '../core/userConfig.js';
import { currentUpdateAdvice } from '../update/currentUpdateAdvice.js';
import { canDownloadInApp } from '../update/updateDownload.js';
import { getUpdateState } from '../update/updater.js';
import { showDetailsWindow } from './details.js';
import { hideGlance } from './glance.js';
import { updateActionLabel } from './glanceControls.js';

const LINE: MenuItem = { type: 'separator' };

export function updateRows(): MenuItem[] {
  return [...offerRows(), ...(process.platform === 'darwin' ? [autoInstallRow(), LINE] : [])];
}

/** Opens the details window, which downloads the installer, or the release page where that is not possible. */
export function openUpdateDownload(inApp: boolean, url: string): void {
  if (inApp) showDetailsWindow();
  else void shell().opener.openExternal(url);
}

/** Opens the update for the glance. Does nothing when no update is offered any more. */
export function openOfferedUpdate(): void {
  const { updateAvailable, pageUrl } = currentUpdateAdvice();
  if (!updateAvailable || !pageUrl) return;
  hideGlance();
  openUpdateDownload(canDownloadInApp(getUpdateState().latest), pageUrl);
}

function offerRows(): MenuItem[] {
  const { updateAvailable, pageUrl, headline, busyReason, safeNow, security } = currentUpdateAdvice();
  if (!updateAvailable || !pageUrl) return [];
  const inApp = canDownloadInApp(getUpdateState().latest);
  return [
    { label: headline, enabled: false },
    ...(busyReason === null ? [] : [{ label: `  ${busyReason}`, enabled: false }]),
    {
      label: updateActionLabel({ safeNow, security }),
      click: () => openUpdateDownload(inApp, pageUrl),
    },
    LINE,
  ];
}

function autoInstallRow(): MenuItem {
  return {
    type: 'checkbox',
    label: 'Install Updates Automatically',
    checked: getAutoInstallUpdates(),
    click(on) {
      setAutoInstallUpdates(on);
      console.log(`[autoInstall] tray: automatic install ${on ? 'on' : 'off'}`);
      updateTray();
    },
  };
}
