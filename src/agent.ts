/** Starts every service of the agent in order, and stops them. */
import { fileURLToPath } from 'node:url';
import { config } from './config.js';
import type { QuitTask } from './quit.js';
import { installQuit, isQuitting } from './quit.js';
import {
  backendDns01Hook,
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
import { cleanUpWebRtc } from './services/away/p2pServer/webRtc.js';
import { setState, updateTray } from './services/core/agentState.js';
import { refreshLibraryFoldersWithRetry } from './services/core/libraryFolders.js';
import { getLogFilePath, startFileLogging } from './services/core/log.js';
import { decideRecordingsDirAtBoot, promptChangeRecordingsDir } from './services/core/recordingsFolder.js';
import {
  noteResume,
  noteSuspend,
  startSleepJournal,
  stopSleepJournal,
} from './services/core/sleepJournal.js';
import { getAgentId } from './services/core/userConfig.js';
import { createTray } from './services/desktop/tray.js';
import { guidePushSignedIn, startHdhrGuidePush, stopHdhrGuidePush } from './services/guide/hdhrGuidePush.js';
import { startPsipSampler, stopPsipSampler } from './services/guide/psipSampler.js';
import { startSignalPoller, stopSignalPoller } from './services/guide/signalPoller.js';
import { agentCredentialHeaders, beatNow, startHeartbeat, stopHeartbeat } from './services/link/heartbeat.js';
import { startRelayLink, stopRelayLink } from './services/link/relayLink.js';
import {
  followSignedInAccount,
  resumeTunnelAfterAuth,
  startTunnel,
  stopTunnel,
} from './services/link/tunnel.js';
import { cleanupStaleStreamDirs, stopAllStreams } from './services/live/streamer.js';
import { detectBestEncoder } from './services/media/ffmpegCaps.js';
import { detectHardwarePipeline } from './services/media/hwPipeline.js';
import { flushNotifications, initNotifier } from './services/notifications/notifier.js';
import { notifyRecordingsPathProblem, notifySignInRequired } from './services/notifications/raisers.js';
import { startAlertResurfacing } from './services/notifications/resurfacing.js';
import { startNotificationWiring } from './services/recording/notifyWiring.js';
import { sweepOrphanFfmpeg } from './services/recording/orphanSweep.js';
import { startArtworkRefresh, stopArtworkRefresh } from './services/recording/posters.js';
import { startPurgeWorker, stopPurgeWorker } from './services/recording/purgeWorker.js';
import { startRecentRecordings } from './services/recording/recentRecordings.js';
import { getActiveRecordings, on, onOutcome, salvageForShutdown } from './services/recording/recorder.js';
import { cleanupStaleRecordings } from './services/recording/recordingReconciliation.js';
import {
  pollScheduleNow,
  setTveWarmUp,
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
import { getBuildIdentity, warnIfStale } from './services/update/buildIdentity.js';
import {
  describeAppEntry,
  describeAutostart,
  ensureLinuxAppEntry,
  ensureLinuxAutostart,
} from './services/update/linuxAutostart.js';
import { describeWakeCapability } from './services/update/wakeCapability.js';
import { settledWithin } from './services/util/settledWithin.js';
import type { AccountListeners } from './session/account.js';
import { checkSession, setAccountListeners, signIn } from './session/account.js';
import { getApiClient } from './session/api.js';
import { setAgentIdReader } from './session/signIn.js';
import { shell } from './shell/index.js';

interface Step {
  /** Why it stands at this place. */
  why: string;
  /** A step whose promise is returned is awaited; nothing here waits for a person. */
  run(): void | Promise<void>;
  /**
   * The step waits for the backend's answers. Such steps run one after the other, and once the start has waited for
   * them for long enough, they go on in the background.
   */
  asksBackend?: true;
}

/** All steps together may hold the start for so long, or a silent backend would keep the household from its channels. */
const BACKEND_PATIENCE_MS = 5000;

const READY: Step[] = [
  { why: 'every later line should reach the file', run: logToFile },
  { why: 'an idle computer must not fall asleep while the agent starts', run: keepComputerRunning },
  { why: 'a time of absence must be known before anything judges a missed recording', run: watchSleep },
  { why: 'the log says whether this computer can wake for a recording', run: logWakeCapability },
  { why: 'the log says which code is running', run: logBuildIdentity },
  { why: 'everything that records or streams needs its folder', run: settleRecordingsFolder },
  { why: 'from here on the agent can be seen, and what follows repaints it', run: showTray },
  { why: 'trials take seconds; the first live stream wants their result', run: findEncoder },
  { why: 'the listeners must hear of the session that the next step finds', run: watchAccount },
  { why: 'whatever follows speaks to the backend', run: checkSession, asksBackend: true },
  { why: 'what follows can take a while, and the tray would say "Starting" all along', run: showOnline },
  { why: 'no file may be judged while a left-over ffmpeg still writes it', run: sweepOrphans },
  {
    why: 'recordings that a crash cut off are settled before new ones begin',
    run: cleanupStaleRecordings,
    asksBackend: true,
  },
  { why: 'live buffers of a run that crashed belong to nobody', run: cleanupStaleStreamDirs },
  { why: 'channels and recordings need a tuner', run: findTuners },
  {
    why: 'the backend schedules recordings on the channels that it knows',
    run: () => tunersReported,
    asksBackend: true,
  },
  { why: 'it reports problems of what starts from here on', run: startNotifications },
  { why: 'players at home, and every request that a link forwards, end here', run: startLocalServer },
  { why: 'viewers away from home and the backend reach the agent through it', run: startTunnel },
  { why: 'it only waits: the heartbeat brings its ticket', run: startRelayLink },
  {
    why: 'it closes what a crash left open in the router, before a heartbeat opens it anew',
    run: openDirectAccess,
  },
  { why: 'it takes the tickets of direct access', run: openPeerToPeer },
  {
    why: 'the backend learns of the agent, and answers who may record from which tuner',
    run: startHeartbeat,
  },
  { why: 'apps show how well a channel comes in while it is watched', run: startSignalPoller },
  { why: 'the tray shows a recording from its first moment', run: showRecordingState },
  { why: 'a recording that is due may come from one of its networks', run: startProviderChannels },
  { why: 'all that a recording needs is there by now', run: startScheduler },
  { why: 'it deletes only what the household has given up', run: startPurgeWorker },
  { why: 'posters are for the list of recent recordings', run: startArtworkRefresh },
  { why: 'it reads the tuner that discovery found, and waits for one if need be', run: startHdhrGuidePush },
  { why: 'it runs at night, and after a missed night ten minutes from now', run: startPsipSampler },
  { why: 'the list follows what the recorder reports', run: followRecordings },
];

/** A router that does not answer closes the port by itself when the lease ends. */
const ROUTER_LIMIT_MS = 3000;

/** Run together, each under its own cap, while the quit is held. */
const QUIT_FIRST: QuitTask[] = [
  {
    name: 'finalizeActiveRecordingsBeforeQuit',
    run: () => finalizeActiveRecordingsBeforeQuit({ getActiveRecordings, salvageForShutdown }),
  },
  { name: 'releaseDeviceClaimsBeforeQuit', run: () => releaseDeviceClaimsBeforeQuit() },
  { name: 'stopDirectAccess', run: () => settledWithin(stopDirectAccess(), ROUTER_LIMIT_MS) },
  { name: 'stopP2pAccess', run: async () => stopP2pAccess() },
];

/** Run one after the other, without waiting. */
const QUIT_THEN: (() => void)[] = [
  () => letComputerSleep(),
  stopSleepJournal,
  stopDiscoveryRetry,
  stopTunnel,
  stopRelayLink,
  () => stopAllStreams(),
  stopLocalServer,
  stopScheduler,
  stopHeartbeat,
  stopSignalPoller,
  stopPurgeWorker,
  stopArtworkRefresh,
  stopHdhrGuidePush,
  () => void stopTve(),
  stopPsipSampler,
  flushNotifications, // whatever the others raised while stopping is still told
  cleanUpWebRtc, // last: it can halt the event loop for seconds
];

/** What the services do when an account signs in, is lost or comes back. */
const ACCOUNT: AccountListeners = {
  signedIn: [
    // First: another account has a new LAN token, which the players at home need from the backend.
    { name: 'heartbeat', run: beatNow },
    { name: 'guide for the account', run: guidePushSignedIn },
    { name: 'tunnel account follow', run: followSignedInAccount },
    { name: 'TV provider channels', run: startTve },
  ],
  sessionRestored: [
    { name: 'library folder fetch', run: refreshLibraryFoldersWithRetry },
    { name: 'tunnel resume', run: resumeTunnelAfterAuth },
    { name: 'schedule poll', run: pollScheduleNow },
    // A tuner that was found while signed out is still unknown to the backend.
    { name: 're-discovery after auth recovery', run: rediscoverNow },
  ],
  sessionChanged(isSignedIn, isFirstTime) {
    notifySignInRequired(!isSignedIn, isFirstTime);
    updateTray();
  },
};

let letComputerSleep = () => {};
let tunersReported = Promise.resolve();

export async function startAgent(mediaEnvNote: string | null): Promise<void> {
  const { lifecycle } = shell();
  if (process.platform === 'linux') registerWithDesktop(mediaEnvNote);
  installQuit(QUIT_FIRST, QUIT_THEN);
  lifecycle.onSecondLaunch(() => {
    console.log('[main] Second launch — this agent is already running');
    showDetails();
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
  if (isQuitting()) return; // what starts now would miss its stop
  try {
    await run();
  } catch (error) {
    console.error(`[main] ${run.name} failed`, error);
  }
}

function registerWithDesktop(mediaEnvNote: string | null): void {
  const icon = fileURLToPath(new URL('../assets/icon.png', import.meta.url));
  console.log(describeAutostart(ensureLinuxAutostart()));
  console.log(describeAppEntry(ensureLinuxAppEntry(icon)));
  if (mediaEnvNote !== null) console.log(mediaEnvNote);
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

function settleRecordingsFolder(): void {
  decideRecordingsDirAtBoot(notifyRecordingsPathProblem);
}

function showTray(): void {
  createTray({ showDetails, signIn: () => signIn() });
}

function findEncoder(): void {
  void Promise.all([detectBestEncoder(), detectHardwarePipeline()]).then(updateTray);
}

function watchAccount(): void {
  setAgentIdReader(getAgentId);
  setAccountListeners(ACCOUNT);
}

function showOnline(): void {
  setState('online');
}

function sweepOrphans(): void {
  try {
    sweepOrphanFfmpeg();
  } catch (error) {
    console.warn('[main] orphan ffmpeg sweep failed', error);
  }
}

/** Resolves as soon as the tuners can be used; `tunersReported` when the backend knows of them as well. */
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
    showDetails,
    openDashboard: () => void shell().opener.openExternal(config.dashboardUrl),
    signIn: () => signIn(),
    chooseDrive: () =>
      void promptChangeRecordingsDir(updateTray).catch((error: unknown) =>
        console.error('[main] the recordings folder could not be changed', error),
      ),
  });
  startNotificationWiring(onOutcome);
  startAlertResurfacing();
}

function openDirectAccess(): void {
  setDirectChangeListener(() => {
    updateTray();
    notifyP2pReadiness(); // both ways are armed together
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

function startProviderChannels(): void {
  setTveWarmUp(warmTveForSchedule);
  setTveChangeListener(updateTray);
  void startTve().then(pollScheduleNow); // what could not begin while the relay started begins now
}

function followRecordings(): void {
  startRecentRecordings(onOutcome);
}

function showRecordingState(): void {
  const show = () => setState(getActiveRecordings().length > 0 ? 'recording' : 'online');
  on('start', show);
  on('stop', show);
}

function showDetails(): void {
  console.log('[main] The details window was asked for');
}
