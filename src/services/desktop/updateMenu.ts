/** Builds the rows of the tray's menu about new versions. */
import { shell } from '../../shell/index.js';
import type { MenuItem } from '../../shell/types.js';
import { updateTray } from '../core/agentState.js';
import { getAutoInstallUpdates, setAutoInstallUpdates } from '../core/userConfig.js';
import { currentUpdateAdvice } from '../update/currentUpdateAdvice.js';
import { canDownloadInApp } from '../update/updateDownload.js';
import { getUpdateState } from '../update/updater.js';

const LINE: MenuItem = { type: 'separator' };

export function updateRows(showDetails: () => void): MenuItem[] {
  return [...offerRows(showDetails), ...(process.platform === 'darwin' ? [autoInstallRow(), LINE] : [])];
}

/** Opens the details window, which downloads the installer, or the release page where that is not possible. */
export function openUpdateDownload(inApp: boolean, url: string, showDetails: () => void): void {
  if (inApp) showDetails();
  else void shell().opener.openExternal(url);
}

function offerRows(showDetails: () => void): MenuItem[] {
  const { updateAvailable, pageUrl, headline, busyReason, safeNow, security } = currentUpdateAdvice();
  if (!updateAvailable || !pageUrl) return [];
  const inApp = canDownloadInApp(getUpdateState().latest);
  const action = !safeNow ? 'Download Update Anyway…' : security ? 'Install Now…' : 'Download Update…';
  return [
    { label: headline, enabled: false },
    ...(busyReason === null ? [] : [{ label: `  ${busyReason}`, enabled: false }]),
    { label: action, click: () => openUpdateDownload(inApp, pageUrl, showDetails) },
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
