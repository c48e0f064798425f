/** Downloads a security update as soon as the household is idle. The user installs it. */
import { isPackaged } from '../../config.js';
import { currentUpdateAdvice } from './currentUpdateAdvice.js';
import { shouldAutoDownloadSecurityUpdate } from './updateAdvice.js';
import { canDownloadInApp, getDownloadStatus, startUpdateDownload } from './updateDownload.js';
import { getUpdateState, onSecurityUpdateState } from './updater.js';

/**
 * Lives in memory for this run. A version whose download failed is not fetched again at the next
 * heartbeat, but a later version gets its own attempt.
 */
let alreadyStartedFor: string | null = null;

export function startSecurityDownload(): void {
  // A busy household needs no timer: the next heartbeat with security fields asks again.
  onSecurityUpdateState((required) => {
    if (required && isPackaged()) downloadIfIdle();
  });
}

function downloadIfIdle(): void {
  const state = getUpdateState();
  const { latest } = state;
  // With a newer build already on this computer, `safeNow` is still true and `state` still holds
  // the offer, so only `updateAvailable` prevents a needless download.
  const { updateAvailable, safeNow } = currentUpdateAdvice();
  const isDue = shouldAutoDownloadSecurityUpdate({
    state,
    safeNow: updateAvailable && safeNow,
    canDownloadInApp: canDownloadInApp(latest),
    downloadPhase: getDownloadStatus().phase,
    alreadyStartedFor,
  });
  if (!isDue || latest === null) return;
  alreadyStartedFor = latest.version;
  console.log(`[updater] security update: fetching ${latest.version} for verification`);
  // Not awaited: it never rejects, and failures show in the download status.
  void startUpdateDownload(latest);
}
