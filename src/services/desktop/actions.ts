/** The actions that the tray menu, the glance and the dashboard share. */
import { config } from '../../config.js';
import { shell } from '../../shell/index.js';
import { updateTray } from '../core/agentState.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import { promptChangeRecordingsDir } from '../core/recordingsFolder.js';
import { setSurroundSound } from '../core/userConfig.js';
import { rediscoverNow } from '../tuners/discovery.js';

/** Where the user started an action, for the log. */
export type Who = 'tray' | 'glance' | 'dashboard';

/** Logs the failure of an action that nobody waits for. */
export function inBackground(work: Promise<unknown>): void {
  // Handling the rejection here matters because Node ends the process on an unhandled one by
  // default.
  work.catch((error: unknown) => console.error('[tray] that did not work', error));
}

/**
 * Logs a failure and then throws it again, so each caller still has to handle the rejection.
 */
export async function rescanTuners(who: Who): Promise<void> {
  try {
    const { devices, status, reason } = await rediscoverNow();
    const why = reason === null ? '' : ` — ${reason}`;
    console.log(`[${who}] manual rescan: ${devices.length} device(s), status=${status}${why}`);
  } catch (error) {
    console.error(`[${who}] manual rescan failed`, error);
    throw error;
  } finally {
    // Runs after success and failure alike, before the caller sees the result or the error.
    updateTray();
  }
}

/**
 * The setting is stored before the tray is updated, so the tray is never refreshed ahead of the
 * change.
 */
export function applySurroundSound(enabled: boolean, who: Who): void {
  setSurroundSound(enabled);
  console.log(
    `[${who}] surround sound ${enabled ? 'on' : 'off'} — live streams started from now for players that ask for it carry 5.1; browsers and recordings stay stereo`,
  );
  updateTray();
}

export function openDashboard(): void {
  // Returns at once; if the dashboard cannot be opened, the log is the only place that tells.
  inBackground(shell().opener.openExternal(config.dashboardUrl));
}

export async function openRecordingsFolder(): Promise<void> {
  await shell().opener.openPath(await getRecordingsDir());
}

export async function changeRecordingsFolder(): Promise<void> {
  // Hands updateTray over as a callback instead of calling it here.
  await promptChangeRecordingsDir(updateTray);
}
