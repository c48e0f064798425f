/** Installs updates on macOS without the user, at night and while nobody records or watches. */
import { isPackaged } from '../../config.js';
import { isQuitting } from '../../quit.js';
import { shell } from '../../shell/index.js';
import { bundlePathFor } from '../../util/appBundle.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { updateTray } from '../core/agentState.js';
import { getAutoInstallUpdates } from '../core/userConfig.js';
import { countRecordings } from '../recording/recorder.js';
import { getUpcomingSchedules } from '../recording/scheduler.js';
import { recordExitReason } from '../uptime/exitJournal.js';
import {
  canReplaceBundle,
  installFromDmg,
  relaunchUnsupervised,
  schedulePreviousBundleCleanup,
} from './autoInstall/bundle.js';
import type { HouseholdPlans } from './autoInstall/decision.js';
import { busyReason, decideAutoInstall } from './autoInstall/decision.js';
import { householdActivity } from './currentUpdateAdvice.js';
import type { ReleaseOffer } from './updateAdvice.js';
import { canDownloadInApp, getDownloadStatus, startUpdateDownload } from './updateDownload.js';
import { getUpdateState } from './updater.js';

/** A version, and when something happened to it in ms. */
interface VersionEvent {
  version: string;
  at: number;
}

/** launchd starts the agent again after an exit code that is not 0. */
const RESTART_EXIT_CODE = 75;
/**
 * Five minutes, so the two-hour night window leaves room for about 24 attempts.
 */
const AUTO_INSTALL_TICK_MS = 300_000;

const steps = createRepeatedTask(takeNextStep, {
  everyMs: AUTO_INSTALL_TICK_MS,
  failure: '[autoInstall] tick failed',
});
/**
 * Held in memory only, so the three-day wait for a night window begins again when the agent
 * restarts.
 */
let readySince: VersionEvent | null = null;
let lastFailure: VersionEvent | null = null;
/** The version that has been installed. The agent then quits. */
let restartAfterInstall: string | null = null;

export function startAutoInstall(): void {
  if (process.platform !== 'darwin' || !isPackaged()) return;
  // After an update this already runs in the new version, so the previous app goes only once that
  // version has lasted ten minutes.
  schedulePreviousBundleCleanup(bundlePathFor(process.execPath));
  shell().lifecycle.onWillQuit(() => {
    if (restartAfterInstall === null) return undefined;
    recordExitReason(`restart after installing ${restartAfterInstall}`);
    return RESTART_EXIT_CODE;
  });
  steps.start();
}

export function stopAutoInstall(): void {
  steps.stop();
}

/**
 * Takes at most one step per tick. The download status is read before the decision, so a release
 * fetched in this tick is installed by a later one at the earliest.
 */
async function takeNextStep(): Promise<void> {
  // This process is still the old version until it ends, so the offered release would look new and
  // be installed again.
  if (restartAfterInstall !== null) return;
  const state = getUpdateState();
  const { latest } = state;
  const download = getDownloadStatus();
  const bundle = bundlePathFor(process.execPath);
  const plans = householdPlans();
  // Keeps the first time at which a version was seen ready. Renewing it at each tick would keep
  // the waiting time near zero, and the three-day limit would never be reached.
  if (download.phase !== 'ready' || download.version === null) readySince = null;
  else if (readySince?.version !== download.version)
    readySince = { version: download.version, at: plans.nowMs };

  // A failure counts only against its own version. If 2.0 fails at 3:05, it is held back until
  // 9:05, but a 2.1 offered at 3:10 is not.
  const { action, reason } = decideAutoInstall({
    ...plans,
    enabled: getAutoInstallUpdates(),
    platform: process.platform,
    isPackaged: isPackaged(),
    state,
    canDownloadInApp: canDownloadInApp(latest),
    bundleWritable: canReplaceBundle(bundle),
    download,
    readySinceMs: readySince?.at ?? null,
    lastFailureMs: lastFailure !== null && lastFailure.version === latest?.version ? lastFailure.at : null,
    localHour: new Date(plans.nowMs).getHours(),
  });
  if (latest === null) return;
  if (action === 'download') await fetchRelease(latest, reason);
  if (action === 'install' && bundle !== null && download.installerPath !== null)
    await install(latest.version, reason, download.installerPath, bundle);
}

async function fetchRelease(release: ReleaseOffer, reason: string): Promise<void> {
  console.log(`[autoInstall] ${reason}`);
  await startUpdateDownload(release);
  const { phase, error } = getDownloadStatus();
  if (phase === 'failed') noteFailure(release.version, `download failed: ${error}`);
  updateTray();
}

async function install(version: string, why: string, image: string, bundle: string): Promise<void> {
  console.log(`[autoInstall] installing ${version} (${why})`);
  // Copying and verifying take time, so the plans are read again just before the swap instead of
  // reusing those of the tick.
  const { ok, reason, isPostponed } = await installFromDmg(image, bundle, version, () =>
    isQuitting() ? 'the agent is quitting' : busyReason(householdPlans()),
  );
  // Must come before the test of `ok`, which is false here too. Otherwise a recording that has
  // just begun would count as a failure and block the version for six hours.
  if (isPostponed) return console.log(`[autoInstall] ${version} is not installed now — ${reason}`);
  if (!ok) return noteFailure(version, `install of ${version} failed: ${reason}`);
  console.log(`[autoInstall] ${version} is in place; restarting`);
  // Set before quitting, because the quit handler reads it to choose the exit code.
  restartAfterInstall = version;
  relaunchUnsupervised(bundle);
  shell().lifecycle.quit();
}

function noteFailure(version: string, what: string): void {
  // Takes the present time, not that of the tick, because a download may have run long since then.
  lastFailure = { version, at: Date.now() };
  console.warn(`[autoInstall] ${what}`);
}

function householdPlans(): HouseholdPlans {
  return {
    activeRecordings: countRecordings(),
    viewerCount: householdActivity().viewerCount,
    nextRecordingStartMs: getUpcomingSchedules(1)[0]?.effStartMs ?? null,
    nowMs: Date.now(),
  };
}
