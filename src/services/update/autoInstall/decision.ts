/** Decides when an update is downloaded and installed without the user. */
import type { UpdateState } from '../updateAdvice.js';
import { isNewerVersion, securityUpdateRequired } from '../updateAdvice.js';
import type { DownloadStatus } from '../updateDownload.js';

export interface AutoInstallInput extends HouseholdPlans {
  /** The user's setting. */
  enabled: boolean;
  platform: NodeJS.Platform;
  isPackaged: boolean;
  state: UpdateState;
  canDownloadInApp: boolean;
  bundleWritable: boolean;
  download: Pick<DownloadStatus, 'phase' | 'version'>;
  /** Since when the downloaded version has been ready, in ms. */
  readySinceMs: number | null;
  /** When the offered version last failed to download or install, in ms. */
  lastFailureMs: number | null;
  /** The local hour of `nowMs`. */
  localHour: number;
}

/** What an install would interrupt now or soon. */
export interface HouseholdPlans {
  activeRecordings: number;
  viewerCount: number;
  nextRecordingStartMs: number | null;
  nowMs: number;
}

export interface AutoInstallDecision {
  action: 'none' | 'download' | 'install';
  /** For the log. */
  reason: string;
}

const QUIET_BEFORE_NEXT_RECORDING_MS = 30 * 60_000;
/** Updates are installed from 3:00 to 4:59 local time. */
const INSTALL_WINDOW_START_HOUR = 3;
const INSTALL_WINDOW_END_HOUR = 5;
/** An update that has been ready for so long is installed at any time, because the computer may sleep every night. */
const WINDOW_GIVE_UP_MS = 3 * 24 * 3_600_000;
const RETRY_AFTER_FAILURE_MS = 6 * 3_600_000;

export function decideAutoInstall(input: AutoInstallInput): AutoInstallDecision {
  const { state, download, readySinceMs, lastFailureMs, nowMs } = input;
  const none = (reason: string): AutoInstallDecision => ({ action: 'none', reason });
  const install = (reason: string): AutoInstallDecision => ({ action: 'install', reason });

  if (!input.enabled) return none('automatic install is off');
  if (input.platform !== 'darwin') return none('only signed macOS builds install themselves');
  if (!input.isPackaged) return none('development build');
  const offered = state.latest?.version;
  if (!isNewerVersion(offered, state.currentVersion)) return none('up to date');
  if (!input.canDownloadInApp) return none('this release has no Mac download');
  if (!input.bundleWritable) return none('this account cannot replace the app');
  if (lastFailureMs !== null && nowMs - lastFailureMs < RETRY_AFTER_FAILURE_MS)
    return none('waiting to retry after a failure');
  if (download.phase === 'downloading' || download.phase === 'verifying') return none('download in progress');
  const busy = busyReason(input);
  if (busy !== null) return none(busy);
  if (download.phase !== 'ready' || download.version !== offered)
    return { action: 'download', reason: `fetching ${offered}` };
  if (securityUpdateRequired(state)) return install('security update');
  if (inInstallWindow(input.localHour)) return install('overnight window');
  if (readySinceMs !== null && nowMs - readySinceMs >= WINDOW_GIVE_UP_MS)
    return install('no overnight window for three days');
  return none('waiting for 3–5 am');
}

/** Returns why a download or an install must wait, or null. */
export function busyReason(plans: HouseholdPlans): string | null {
  const { activeRecordings, viewerCount, nextRecordingStartMs, nowMs } = plans;
  if (activeRecordings > 0) return 'waiting: recording';
  if (viewerCount > 0) return 'waiting: someone is watching';
  if (nextRecordingStartMs !== null && nextRecordingStartMs - nowMs < QUIET_BEFORE_NEXT_RECORDING_MS)
    return 'waiting: a recording starts soon';
  return null;
}

export function inInstallWindow(localHour: number): boolean {
  return localHour >= INSTALL_WINDOW_START_HOUR && localHour < INSTALL_WINDOW_END_HOUR;
}
