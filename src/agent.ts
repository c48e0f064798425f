/** Starts every service of the agent in order, and stops them. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { config, isPackaged } from './config.js';
import type { QuitTask } from './quit.js';
import { installQuit, isQuitting } from './quit.js';
import {
  startSkipDetectionBackfill,
  stopSkipDetectionBackfill,
} from './services/analysis/commercialDetector.js';
import { startFrameSweeps, stopFrameSweeps } from './services/analysis/episodeFrames.js';
import { startLiveBreaks, stopLiveBreaks } from './services/analysis/liveBreaks.js';
import { startSegmentDetection, stopSegmentDetection } from './services/analysis/segmentDetector.js';
import {
  backendDns01Hook,
  forgetDirectKey,
  setDirectChangeListener,
  setDirectDns01Hook,
  startDirectAccess,
  stopDirectAccess,
} from './services/away/directAccess.js';
import {
  notifyP2pReadiness,
  setP2pTrayListener,
  startP2pAccess,
  stopP2pAccess,
} from './services/away/p2pAccess.js';
import { cleanUpWebRtc } from './services/away/webRtc.js';
import { setState, updateTray } from './services/core/agentState.js';
import { readJournals } from './services/core/journal.js';
import { getLogFilePath, startFileLogging } from './services/core/log.js';
import { decideRecordingsDirAtBoot, promptChangeRecordingsDir } from './services/core/recordingsFolder.js';
import {
  noteResume,
  noteSuspend,
  startSleepJournal,
  stopSleepJournal,
} from './services/core/sleepJournal.js';
import { getAgentId, rotateLocalStreamTokenForSignOut } from './services/core/userConfig.js';
import { showDetailsWindow } from './services/desktop/details.js';
import { showGlance } from './services/desktop/glance.js';
import { startAnsweringPages } from './services/desktop/pageAnswers.js';
import { installRecorderControlHost } from './services/desktop/recorderControlHost.js';
import { createTray } from './services/desktop/tray.js';
import { maybeShowTrayPinPrompt } from './services/desktop/trayPinPrompt.js';
import { guidePushSignedIn, startHdhrGuidePush, stopHdhrGuidePush } from './services/guide/hdhrGuidePush.js';
import { startPsipSampler, stopPsipSampler } from './services/guide/psipSampler.js';
import { startSignalPoller, stopSignalPoller } from './services/guide/signalPoller.js';
import { recallLibraryFolders, refreshLibraryFoldersWithRetry } from './services/library/libraryFolders.js';
import { startRecordingImport, stopRecordingImport } from './services/library/libraryImporter.js';
import { cancelScan, onScanStateChange } from './services/library/libraryScanner.js';
import { startArtworkRefresh, stopArtworkRefresh } from './services/library/posters.js';
import { startPurgeWorker, stopPurgeWorker } from './services/library/purgeWorker.js';
import { startRecentRecordings } from './services/library/recentRecordings.js';
import {
  agentCredentialHeaders,
  beatNow,
  readClaims,
  startHeartbeat,
  stopHeartbeat,
} from './services/link/heartbeat.js';
import { setRelayTicket, startRelayLink, stopRelayLink } from './services/link/relayLink.js';
import {
  disconnectAccount,
  followSignedInAccount,
  resumeTunnelAfterAuth,
  startTunnel,
  stopTunnel,
} from './services/link/tunnel.js';
import { cleanupStaleStreamDirs, stopAllStreams } from './services/live/streamer.js';
import { detectBestEncoder } from './services/media/ffmpegCaps.js';
import { detectHardwarePipeline } from './services/media/hwPipeline.js';
import { learnFfmpegOptions } from './services/media/mediaProcess.js';
import { sweepOrphanFfmpeg } from './services/media/orphanSweep.js';
import { stopComposite } from './services/multiview/compositor.js';
import { getInbox, markInboxRead } from './services/notifications/inbox.js';
import { flushNotifications, initNotifier } from './services/notifications/notifier.js';
import { notifyRecordingsPathProblem, notifySignInRequired } from './services/notifications/raisers.js';
import { startAlertResurfacing } from './services/notifications/resurfacing.js';
import { setClaimReader } from './services/recording/deviceClaim.js';
import { startNotificationWiring } from './services/recording/notifyWiring.js';
import { setTveWarmUp } from './services/recording/preFlight.js';
import { getActiveRecordings, on } from './services/recording/recorder.js';
import { cleanupStaleRecordings } from './services/recording/recordingReconciliation.js';
import {
  forgetSchedules,
  pollScheduleNow,
  readSchedules,
  startScheduler,
  stopScheduler,
} from './services/recording/scheduler.js';
import {
  finalizeActiveRecordingsBeforeQuit,
  releaseDeviceClaimsBeforeQuit,
} from './services/recording/shutdown.js';
import { startLocalServer, stopLocalServer } from './services/server/localServer.js';
import {
  rediscoverNow,
  runDiscovery,
  startDiscoveryRetry,
  stopDiscoveryRetry,
} from './services/tuners/discovery.js';
import { setTveChangeListener, startTve, stopTve } from './services/tve/tveControl.js';
import { warmTveForSchedule } from './services/tve/warmSchedule.js';
import { startAutoInstall, stopAutoInstall } from './services/update/autoInstall.js';
import { startSecurityDownload } from './services/update/securityDownload.js';
import { startUpdateCheck, stopUpdateCheck } from './services/update/updater.js';
import { getBuildIdentity, warnIfStale } from './services/uptime/buildIdentity.js';
import { ensureLaunchdSupervision } from './services/uptime/launchdAgent.js';
import { describeWakeCapability } from './services/uptime/wakeCapability.js';
import { startWatchdog, stopWatchdog } from './services/uptime/watchdog.js';
import type { AccountListeners } from './session/account.js';
import { checkSession, setAccountListeners, signIn } from './session/account.js';
import { getApiClient } from './session/api.js';
import { setAgentIdReader } from './session/signIn.js';
import { shell } from './shell/index.js';
import { settledWithin } from './util/settledWithin.js';

interface Step {
  /** Why the step runs, and why at this place. */
  why: string;
  /** A returned promise is awaited. It must not wait for the user. */
  run(): void | Promise<void>;
  /**
   * The step waits for answers of the backend. Such steps run one after the other. When the start has waited for them
   * for `BACKEND_PATIENCE_MS`, they continue in the background.
   */
  asksBackend?: true;
}

/** How long the steps that ask the backend may delay the start in total, so that TV works without the backend. */
const BACKEND_PATIENCE_MS = 5000;

const READY: Step[] = [
  { why: 'all later log lines should be in the log file', run: logToFile },
  { why: 'an idle computer must not fall asleep while the agent starts', run: keepComputerRunning },
  { why: 'a missed recording is explained by the times when the computer slept', run: watchSleep },
  { why: 'the log says whether this computer can wake for a recording', run: logWakeCapability },
  { why: 'the log says which code is running', run: logBuildIdentity },
  { why: 'it can take 20 s, because the drive may be mounted some time after the login', run: findFolder },
  { why: 'the user can sign in or out as soon as there is a tray icon', run: watchAccount },
  { why: 'the tray icon shows the state of the agent from here on', run: showTray },
  { why: 'recordings and live streams need their folder', run: () => folderFound },
  { why: 'testing the encoders takes seconds, and the first live stream needs the result', run: findEncoder },
  { why: 'the later steps send requests to the backend', run: checkAccount, asksBackend: true },
  { why: 'films play also while the backend does not answer', run: recallLibraryFolders },
  {
    why: 'the next steps can take a while, and the tray should not say "Starting" until then',
    run: showOnline,
  },
  {
    why: 'an ffmpeg that a crash left running must not write to files that the next steps check',
    run: sweepOrphans,
  },
  {
    why: 'the next steps use the journals, whose drive may have to wake first',
    run: () => void readJournals(),
  },
  { why: 'finished recordings are added to the library from here on', run: startRecordingImport },
  {
    why: 'the next step may take programmes off the list that are still on, and must be recorded to their end',
    run: readSchedules,
    asksBackend: true,
  },
  {
    why: 'recordings that a crash cut off are reported before new ones start',
    run: cleanupStaleRecordings,
    asksBackend: true,
  },
  { why: 'live streams of a run that crashed left their files behind', run: cleanupStaleStreamDirs },
  { why: 'channels and recordings need a tuner', run: findTuners },
  {
    why: 'the backend schedules recordings on the channels that it knows',
    run: () => tunersReported,
    asksBackend: true,
  },
  { why: 'the user is notified of problems in the services that start after this', run: startNotifications },
  {
    why: 'it answers the players at home, and the requests that the tunnel and the relay forward',
    run: startLocalServer,
  },
  {
    why: 'the first message through the tunnel may be a command of the dashboard',
    run: installRecorderControlHost,
  },
  { why: 'the backend and viewers away from home reach the agent through the tunnel', run: startTunnel },
  { why: 'it connects when the first heartbeat brings a ticket', run: startRelayLink },
  {
    why: 'it closes router ports that a crash left open, before the first heartbeat opens one again',
    run: openDirectAccess,
  },
  { why: 'it accepts the same tickets as direct access', run: openPeerToPeer },
  {
    why: 'the backend answers which agent may record from which tuner',
    run: startHeartbeats,
  },
  { why: 'apps show the signal of a channel while it is watched', run: startSignalPoller },
  { why: 'the tray must show the first recording that the scheduler starts', run: showRecordingState },
  { why: 'the tray shows the progress of a library scan', run: showScanState },
  { why: 'a scheduled recording may come from a channel of the TV provider', run: startProviderChannels },
  { why: 'everything that a recording needs has started', run: startScheduler },
  { why: 'it deletes the recordings that the user has removed', run: startPurgeWorker },
  { why: 'it reports the commercial breaks of recordings', run: startSkipDetectionBackfill },
  { why: 'it compares episodes whose commercial breaks are known', run: startSegmentDetection },
  { why: 'the pictures of recordings must not fill the drive', run: startFrameSweeps },
  { why: 'players show when a live channel has commercials', run: startLiveBreaks },
  { why: 'the list of recent recordings shows posters', run: startArtworkRefresh },
  { why: 'the tray menu offers a new version', run: startUpdateCheck },
  { why: 'it installs new versions on macOS', run: startAutoInstall },
  { why: 'a security update for macOS is downloaded when nobody is busy', run: startSecurityDownload },
  { why: 'it restarts the local server when that stops answering', run: watchLocalServer },
  { why: 'it needs a tuner, and waits if none has been found yet', run: startHdhrGuidePush },
  {
    why: 'it reads the station schedules at night, or in ten minutes after a missed night',
    run: startPsipSampler,
  },
  { why: 'the list of recent recordings is updated by the recorder', run: startRecentRecordings },
  { why: 'it only gives advice, so everything else goes first', run: showPinPrompt },
];

/** How long a quit waits for the router. If the router does not answer, it closes the port when the lease ends. */
const ROUTER_LIMIT_MS = 3000;

/** The quit waits for these tasks. They run at the same time, each with a time limit of its own. */
const QUIT_FIRST: QuitTask[] = [
  { name: 'finalizeActiveRecordingsBeforeQuit', run: () => finalizeActiveRecordingsBeforeQuit() },
  { name: 'releaseDeviceClaimsBeforeQuit', run: () => releaseDeviceClaimsBeforeQuit() },
  { name: 'stopDirectAccess', run: () => settledWithin(stopDirectAccess(), ROUTER_LIMIT_MS) },
  { name: 'stopP2pAccess', run: async () => stopP2pAccess() },
];

/** Called one after the other when the tasks above are done. Nothing is awaited. */
const QUIT_THEN: (() => void)[] = [
  () => letComputerSleep(),
  stopWatchdog,
  stopSleepJournal,
  stopDiscoveryRetry,
  cancelScan,
  stopTunnel,
  stopRelayLink,
  stopLiveBreaks,
  () => stopAllStreams(),
  () => stopComposite('agent shutdown'),
  stopLocalServer,
  stopScheduler,
  stopHeartbeat,
  stopSignalPoller,
  stopPurgeWorker,
  stopRecordingImport,
  stopSkipDetectionBackfill,
  stopSegmentDetection,
  stopFrameSweeps,
  stopArtworkRefresh,
  stopHdhrGuidePush,
  () => void stopTve(),
  stopPsipSampler,
  stopUpdateCheck,
  stopAutoInstall,
  flushNotifications, // after the others: they may have raised notifications while stopping
  cleanUpWebRtc, // last, because it blocks the event loop
];

/** What the services do when the user signs in or out, and when a session is lost or works again. */
export const ACCOUNT: AccountListeners = {
  signedIn: [
    // First, because another account gets a new LAN token, which the players at home fetch from the backend.
    { name: 'heartbeat', run: beatNow },
    { name: 'guide for the account', run: guidePushSignedIn },
    { name: 'tunnel account follow', run: followSignedInAccount },
    { name: 'TV provider channels', run: startTve },
  ],
  sessionRestored: [
    { name: 'library folder fetch', run: refreshLibraryFoldersWithRetry },
    { name: 'tunnel resume', run: resumeTunnelAfterAuth },
    { name: 'schedule poll', run: pollScheduleNow },
    // The backend does not know yet about a tuner that was found while signed out.
    { name: 're-discovery after auth recovery', run: rediscoverNow },
  ],
  signedOut: [
    // Players at home lose their access.
    { name: 'LAN token change', run: rotateLocalStreamTokenForSignOut },
    // Without an account, no heartbeat would end the relay connection.
    { name: 'relay disconnect', run: () => setRelayTicket(null) },
    { name: 'tunnel disconnect', run: disconnectAccount },
    { name: 'removal of the schedules', run: forgetSchedules },
    { name: 'removal of the direct access key', run: forgetDirectKey },
  ],
  sessionChanged(isSignedIn, isFirstTime) {
    // Nothing could fail before the first sign-in, so the alert that asked for it must not stay unread.
    if (isSignedIn && isFirstTime) {
      const asked = getInbox().filter(({ category }) => category === 'signInRequired');
      markInboxRead(asked.map(({ id }) => id));
    }
    notifySignInRequired(!isSignedIn, isFirstTime);
    updateTray();
  },
};

let letComputerSleep = () => {};
let folderFound = Promise.resolve();
let tunersReported = Promise.resolve();

export async function startAgent(): Promise<void> {
  const { lifecycle } = shell();
  if (process.platform === 'darwin' && isPackaged()) void ensureLaunchdSupervision(process.execPath);
  installQuit(QUIT_FIRST, QUIT_THEN);
  startAnsweringPages(); // a page that loads earlier could never ask for the state
  lifecycle.onSecondLaunch(() => {
    console.log('[main] Second launch — this agent is already running');
    // Without a tray icon, opening the app again is the only way to the glance and its controls.
    if (shell().tray.isPresent()) showDetailsWindow();
    else void showGlance(null);
  });

  const { missing } = await lifecycle.whenReady();
  if (missing.length > 0)
    console.warn(`[main] This session has no ${missing.join(', no ')} — running without`);
  let backendSteps = Promise.resolve();
  let patienceMs = BACKEND_PATIENCE_MS;
  for (const step of READY) {
    if (!step.asksBackend) {
      await runStep(step);
      continue;
    }
    const startedAt = performance.now();
    backendSteps = backendSteps.then(() => runStep(step));
    await settledWithin(backendSteps, patienceMs);
    patienceMs = Math.max(0, patienceMs - (performance.now() - startedAt));
  }
  if (!isQuitting()) console.log('[main] Trevik Agent running.');
}

async function runStep({ run }: Step): Promise<void> {
  if (isQuitting()) return; // a service that starts now would not be stopped
  try {
    await run();
    await nextTurn(); // the local server listens only then, and the agent must not call itself running before
  } catch (error) {
    console.error(`[main] ${run.name} failed`, error);
  }
}

function logToFile(): void {
  startFileLogging(shell().lifecycle.logDir);
  const path = getLogFilePath();
  console.log(
    path === null
      ? '[main] Log file unavailable — diagnostics are memory-only this run'
      : `[main] Log file: ${path} (2 MB x 2, rotated)`,
  );
}

function keepComputerRunning(): void {
  const release = shell().power.preventSleep('KORVA records and streams television');
  console.log('[main] Asked this computer not to fall asleep by itself');
  letComputerSleep = () => {
    release();
    console.log('[main] This computer may fall asleep again');
  };
}

function watchSleep(): void {
  startSleepJournal();
  shell().power.on('suspend', noteSuspend);
  shell().power.on('resume', noteResume);
}

function logWakeCapability(): void {
  const { headline, userAction } = describeWakeCapability();
  console.log(`[wake] ${headline}${userAction ? ` — ${userAction}` : ''}`);
}

function logBuildIdentity(): void {
  const build = getBuildIdentity(config.agentVersion);
  console.log(
    `[build] v${build.version} commit=${build.commit ?? 'unstamped'} built=${build.builtAt ?? 'unknown'} pid=${process.pid}`,
  );
  warnIfStale(build);
}

/** Loads the user's settings at once. `folderFound` resolves when the recordings folder is decided. */
function findFolder(): void {
  folderFound = decideRecordingsDirAtBoot(notifyRecordingsPathProblem).then(
    () => {},
    (error: unknown) => console.error('[main] the recordings folder could not be decided', error),
  );
}

function showTray(): void {
  createTray();
}

function findEncoder(): void {
  void learnFfmpegOptions();
  void Promise.all([detectBestEncoder(), detectHardwarePipeline()]).then(updateTray);
}

function watchAccount(): void {
  setAgentIdReader(getAgentId);
  setAccountListeners(ACCOUNT);
}

async function checkAccount(): Promise<void> {
  await checkSession();
  updateTray(); // a slow backend answers after the tray has said "Online"
}

function showOnline(): void {
  setState('online');
}

async function sweepOrphans(): Promise<void> {
  try {
    await sweepOrphanFfmpeg();
  } catch (error) {
    console.warn('[main] orphan ffmpeg sweep failed', error);
  }
}

/** Resolves as soon as the tuners can be used. `tunersReported` resolves when the backend knows about them, too. */
async function findTuners(): Promise<void> {
  await new Promise<void>((found) => {
    tunersReported = reportTuners(found).finally(found);
  });
}

async function reportTuners(onDevices: () => void): Promise<void> {
  try {
    startDiscoveryRetry((await runDiscovery({ onDevices })).status);
  } catch (error) {
    console.error('[main] Device discovery failed', error);
    setState('error');
    startDiscoveryRetry('blocked');
  }
  void refreshLibraryFoldersWithRetry();
}

function startNotifications(): void {
  initNotifier({
    showDetails: showDetailsWindow,
    openDashboard: () => void shell().opener.openExternal(config.dashboardUrl),
    signIn: () => signIn(),
    chooseDrive: () =>
      void promptChangeRecordingsDir(updateTray).catch((error: unknown) =>
        console.error('[main] the recordings folder could not be changed', error),
      ),
  });
  startNotificationWiring();
  startAlertResurfacing();
}

function watchLocalServer(): void {
  startWatchdog(() => {
    stopLocalServer();
    startLocalServer();
  });
}

function openDirectAccess(): void {
  setDirectChangeListener(() => {
    updateTray();
    notifyP2pReadiness(); // the backend enables direct and peer-to-peer access together
  });
  const headers = agentCredentialHeaders;
  setDirectDns01Hook(
    backendDns01Hook(
      async (route, body) => getApiClient().post(route, body, { headers: await headers() }),
      async (route, body) => getApiClient().delete(route, { data: body, headers: await headers() }),
    ),
  );
  void startDirectAccess();
}

function openPeerToPeer(): void {
  setP2pTrayListener(updateTray);
  startP2pAccess();
}

function startHeartbeats(): void {
  setClaimReader(readClaims);
  startHeartbeat();
}

function startProviderChannels(): void {
  setTveWarmUp(warmTveForSchedule);
  setTveChangeListener(updateTray);
  void startTve().then(pollScheduleNow); // starts the recordings that had to wait for the provider's channels
}

function showPinPrompt(): void {
  if (process.platform !== 'win32') return;
  maybeShowTrayPinPrompt().then(
    (outcome) => console.log(`[trayPin] ${outcome}`),
    (error: unknown) => console.warn('[trayPin] prompt failed', error),
  );
}

function showRecordingState(): void {
  const show = () => setState(getActiveRecordings().length > 0 ? 'recording' : 'online');
  on('start', show);
  on('stop', show);
}

function showScanState(): void {
  onScanStateChange(updateTray);
}
