/**
 * Answers the agent's pages. A page never names an address or a program: what is opened comes from the agent's own
 * state.
 */
import { resolve } from 'node:path';
import { isSignedIn, signIn } from '../../session/account.js';
import { shell } from '../../shell/index.js';
import { isInside } from '../../util/isInside.js';
import { textOrNull } from '../../util/records.js';
import { getDirectTrayState } from '../away/directAccess.js';
import { exists } from '../core/drives.js';
import { getLogFilePath } from '../core/log.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import { isCategoryId } from '../notifications/categories.js';
import { acknowledgeMissedRecordings, dismissInbox, markInboxRead } from '../notifications/inbox.js';
import {
  markPermissionExplained,
  sendTestNotification,
  setCategoryEnabled,
} from '../notifications/notifier.js';
import { getNotifierState } from '../notifications/notifierState.js';
import { describeReleaseOutcome, releaseTuner } from '../server/tunerRelease.js';
import { currentUpdateAdvice } from '../update/currentUpdateAdvice.js';
import { openInstaller, resetUpdateDownload, startUpdateDownload } from '../update/updateDownload.js';
import { getUpdateState } from '../update/updater.js';
import { changeRecordingsFolder, inBackground, openDashboard, openRecordingsFolder } from './actions.js';
import type { BridgeHandlers } from './bridge.js';
import { installBridge } from './bridge.js';
import { showDetailsWindow } from './details.js';
import { buildDiagnosticsText } from './diagnostics.js';
import { setDirectPort } from './directPort.js';
import { hideGlance, setGlanceHeight } from './glance.js';
import { answerGlanceAction, glanceControlsInput } from './glanceActions.js';
import { buildGlanceControls } from './glanceControls.js';
import { openPowerSettings } from './powerSettings.js';
import { getDetailsSnapshot, getGlanceSnapshot } from './statusSnapshot.js';

/**
 * Sign-in is read at every call, not once at load, so a snapshot taken after signing in or out
 * shows the new state. The details page and the copied diagnostics share this reader and so
 * describe the same data.
 */
const readDetails = () => getDetailsSnapshot({ signedIn: isSignedIn() });

/**
 * `leavingGlance` is called while this table is being built. That works because function
 * declarations are hoisted; rewritten below as a `const` arrow function, it would throw when the
 * module loads.
 */
const HANDLERS: BridgeHandlers = {
  getGlance: () => getGlanceSnapshot({ signedIn: isSignedIn() }),
  getDetails: readDetails,
  // The clipboard is written only once the snapshot is complete, which includes asking the tuner
  // devices over the network. If the snapshot fails, the clipboard keeps its old content.
  copyDiagnostics: async () => shell().clipboard.writeText(buildDiagnosticsText(await readDetails())),
  revealLogFile,
  openPowerSettings,
  getGlanceControls: () => buildGlanceControls(glanceControlsInput()),
  runGlanceAction: answerGlanceAction,
  getDirectPort: () => getDirectTrayState().port,
  setDirectPort,
  stopTuner,
  testNotification: sendTestNotification,
  // Both values come from a page and may be anything. An unknown category, or a value such as the
  // text "true" in place of a boolean, changes nothing, but the page still gets the current state
  // and can set its switch back.
  setNotificationCategory(category, enabled) {
    if (isCategoryId(category) && typeof enabled === 'boolean') setCategoryEnabled(category, enabled);
    return getNotifierState();
  },
  markAlertsRead(ids) {
    markInboxRead(textsOf(ids));
    return getNotifierState();
  },
  dismissAlerts(ids) {
    dismissInbox(textsOf(ids));
    return getNotifierState();
  },
  acknowledgeMissed: acknowledgeMissedRecordings,

  setGlanceHeight: (height) => inBackground(setGlanceHeight(height)),
  closeGlance: hideGlance,
  openDetails: leavingGlance(showDetailsWindow),
  openDashboard: leavingGlance(openDashboard),
  openReleasePage: leavingGlance(openReleasePage),
  // `void` makes the answer undefined, so the page does not wait for the download. The release
  // comes from the updater's state, and progress reaches the page through `updateDownload` in the
  // details snapshot.
  startUpdateDownload: () => void startUpdateDownload(getUpdateState().latest),
  resetUpdateDownload,
  openInstaller: () => inBackground(openInstaller()),
  signIn: leavingGlance(signIn),
  openRecordingsFolder: () => inBackground(openRecordingsFolder()),
  changeRecordingsFolder: () => inBackground(changeRecordingsFolder()),
  revealRecording: (filePath) => inBackground(revealRecording(filePath)),
  dismissNotificationExplainer: markPermissionExplained,
};

export function startAnsweringPages(): void {
  installBridge(HANDLERS);
}

/** The glance is above all other windows, so it must be hidden before another one opens. */
function leavingGlance(open: () => void): () => void {
  // The returned function takes no parameters, so whatever a page sends along is dropped before
  // `open` runs.
  return () => {
    hideGlance();
    open();
  };
}

async function revealLogFile(): Promise<boolean> {
  const path = getLogFilePath();
  // Without a log file the answer is false and the opener is not called.
  return path !== null && shell().opener.revealFile(path);
}

async function stopTuner(
  hdhomerunId: unknown,
  tunerIndex: unknown,
  recordingId: unknown,
): Promise<{ ok: boolean; message: string }> {
  // `Number.isInteger` also turns away NaN, Infinity and fractions such as 1.5, which `typeof`
  // lets through as numbers. The text "1" fails the check before it.
  if (typeof hdhomerunId !== 'string' || typeof tunerIndex !== 'number' || !Number.isInteger(tunerIndex))
    return { ok: false, message: 'KORVA could not tell which tuner that was.' };
  // A failed release becomes an ordinary answer that the page can show, while the error itself
  // goes to the log.
  try {
    // `releaseTuner` gets undefined, not null, when the page sent no usable recording id.
    const wanted = textOrNull(recordingId) ?? undefined;
    return describeReleaseOutcome(await releaseTuner(hdhomerunId, tunerIndex, wanted));
  } catch (error) {
    console.error('[main] tuner stop failed', error);
    return { ok: false, message: 'Stopping that tuner did not work. Try again in a moment.' };
  }
}

function openReleasePage(): void {
  const { updateAvailable, pageUrl } = currentUpdateAdvice();
  if (updateAvailable && pageUrl) inBackground(shell().opener.openExternal(pageUrl));
}

/** Shows a recording in the file manager, or the recordings folder when the file has been deleted. */
async function revealRecording(filePath: unknown): Promise<void> {
  if (typeof filePath !== 'string') return;
  // Resolving first removes ".." segments, so the folder check sees the real destination:
  // "/rec/../etc/x" becomes "/etc/x", which is not inside "/rec".
  const path = resolve(filePath);
  const folder = await getRecordingsDir();
  // The recordings folder itself is accepted by its own comparison, so the result does not depend
  // on how `isInside` treats equal paths. This check comes before `exists`, so a path outside the
  // folder is not even looked up.
  if (path !== folder && !isInside(folder, path)) {
    console.warn('[main] refusing to reveal a path outside the recordings folder');
    return;
  }
  const { opener } = shell();
  await ((await exists(path)) ? opener.revealFile(path) : opener.openPath(folder));
}

/** Returns undefined, which stands for all entries, when the page sent no list. */
function textsOf(ids: unknown): string[] | undefined {
  // A list without usable ids stays an empty list: ["a", 3] gives ["a"], and [3] gives []. It must
  // not become undefined, or a malformed request would act on all entries.
  return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : undefined;
}
