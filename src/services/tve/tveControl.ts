/**
 * Runs TV provider channels while the backend has a list of networks for the signed-in account, and carries out what the
 * tray, the glance and the dashboard ask of them.
 */
import { getToken, jwtSub } from '../../session/auth.js';
import { shell } from '../../shell/index.js';
import type { JsonRecord } from '../../util/records.js';
import { textOrNull } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { pollScheduleNow } from '../recording/scheduler.js';
import { invalidateChannelSourceMap } from '../tuners/channelSourceMap.js';
import { harvest } from './harvester.js';
import type { TveVerdict } from './networks.js';
import {
  bindTveAccount,
  forgetTveAccountState,
  initTveState,
  isProbing,
  isSettledRefusal,
  isTveEnabled,
  markAllSignedOut,
  noteHarvest,
  probeNetworks,
  pushStatus,
  refreshCatalog,
  targetFor,
  turnTveOff,
  tveCatalog,
  tveStoredAccount,
  tveVerdicts,
} from './networks.js';
import {
  harvestNetwork,
  resetRelayState,
  startPlaylistRelay,
  startTveRelay,
  stopPlaylistRelay,
  stopTveRelay,
} from './relay.js';
import { isSignInWindowOpen, openSignInWindow } from './signInWindow.js';
import { sessionUpstreamFetch } from './tveSession.js';
import { warnRecordingsOfSignIn } from './warmSchedule.js';

/** The state that the desktop shows, and that is part of every command result. */
export interface TveState {
  enabled: boolean;
  signInOpen: boolean;
  checking: boolean;
  /** One for each network, in the catalog's order. */
  networks: TveVerdict[];
}

type TveError = 'bad_command' | 'not_enabled' | 'nothing_to_sign_in' | 'sign_in_open';

interface TveCommandResult {
  type: 'tve:command_result';
  requestId: string;
  ok: boolean;
  error: TveError | null;
  state: TveState;
}

const CATALOG_REFRESH_MS = 6 * 60 * 60 * 1000;

const catalogRefresh = createRepeatedTask(syncEnrolment, {
  everyMs: CATALOG_REFRESH_MS,
  failure: '[tve] refresh failed',
});
let isRelayUp = false;
let onChange = () => {};
let isStarted = false;
let syncing: Promise<void> | null = null;
let syncAgain = false;

/** Starts the feature. Call it again when another account signs in. Resolves after the first sync and never rejects. */
export async function startTve(): Promise<void> {
  isStarted = true;
  catalogRefresh.start();
  try {
    await startPlaylistRelay();
    await syncEnrolment();
  } catch (error) {
    console.warn('[tve] start failed', error);
  }
}

/** Resolves when everything has stopped, or after `startTve` was called again. */
export async function stopTve(): Promise<void> {
  isStarted = false;
  catalogRefresh.stop();
  await stopPlaylistRelay();
  await syncEnrolment().catch(() => {});
}

export function tveState(): TveState {
  const enabled = isTveEnabled();
  return {
    enabled,
    signInOpen: isSignInWindowOpen(),
    checking: isProbing(),
    networks: enabled ? tveVerdicts() : [],
  };
}

/** The listener is called when the state that the tray shows may have changed. */
export function setTveChangeListener(listener: () => void): void {
  onChange = listener;
}

/**
 * Opens the sign-in window for the networks that do not play yet, or for all networks if all play. Returns false if the
 * window cannot be opened.
 */
export async function openTveSignIn(): Promise<boolean> {
  if (!isTveEnabled()) return false;
  const verdicts = new Map(tveVerdicts().map((verdict) => [verdict.id, verdict]));
  const missing = tveCatalog().filter(({ id }) => {
    const verdict = verdicts.get(id);
    return verdict?.status !== 'available' && !isSettledRefusal(verdict, Date.now());
  });
  const opened = await openSignInWindow(missing.length > 0 ? missing : tveCatalog(), {
    onStreamSeen: (id) => console.log(`[tve] sign-in walk: ${id} played`),
    onClosed(played) {
      console.log(`[tve] sign-in walk closed (${played.length} network(s) played) — checking every network`);
      resetRelayState({ keepPlaying: true });
      pollScheduleNow(); // a programme may be waiting for the sign-in
      void checkAfterSignIn();
    },
  });
  onChange();
  return opened;
}

/** Starts a check. Returns false if the feature is off or the sign-in window is open. */
export function checkTveNetworks(): boolean {
  if (!isTveEnabled() || isSignInWindowOpen()) return false;
  void checkAll();
  return true;
}

/** Signs out of the TV provider. Rejects if the browser's data could not be deleted. */
export async function signOutTve(): Promise<void> {
  resetRelayState({ keepPlaying: false }); // first, so that a running harvest is repeated without the old sign-in
  await shell().providerBrowser.clear();
  markAllSignedOut();
  onChange();
}

/** Runs a command of the backend and returns the result, or null if the command has no request id. */
export async function answerTveCommand(message: JsonRecord): Promise<TveCommandResult | null> {
  const requestId = textOrNull(message.requestId);
  if (requestId === null) return null;
  const error = await runCommand(message.command);
  return { type: 'tve:command_result', requestId, ok: error === null, error, state: tveState() };
}

const COMMANDS: Record<string, () => Promise<TveError | null>> = {
  status: async () => null,
  sign_in: async () => ((await openTveSignIn()) ? null : 'nothing_to_sign_in'),
  check: async () => (checkTveNetworks() ? null : 'sign_in_open'),
  async sign_out() {
    await signOutTve();
    return null;
  },
};

async function runCommand(command: unknown): Promise<TveError | null> {
  if (typeof command !== 'string' || !Object.hasOwn(COMMANDS, command)) return 'bad_command';
  if (command !== 'status' && !isTveEnabled()) {
    await syncEnrolment().catch(() => {}); // the backend may have begun to supply networks
    if (!isTveEnabled()) return 'not_enabled';
  }
  return COMMANDS[command]?.() ?? 'bad_command';
}

/** If a sync is already running, it makes one more pass, because the account may have changed since it began. */
function syncEnrolment(): Promise<void> {
  if (syncing === null) syncing = syncInPasses();
  else syncAgain = true;
  return syncing;
}

async function syncInPasses(): Promise<void> {
  try {
    do {
      syncAgain = false;
      await syncOnce().catch((error: unknown) => {
        if (!syncAgain) throw error;
      });
    } while (syncAgain);
  } finally {
    syncing = null;
  }
}

async function syncOnce(): Promise<void> {
  if (!isStarted) return bringRelayDown();
  if (!(await followTveAccount())) return;
  const wasEnabled = isTveEnabled();
  const enabled = await refreshCatalog();
  if (!isStarted) return; // the stop has requested another pass, which stops the relay
  if (enabled && !isRelayUp) {
    initTveState();
    await startTveRelay({
      harvest,
      fetch: sessionUpstreamFetch,
      target: targetFor,
      onVerdict(id, result) {
        noteHarvest(id, result);
        if (!result.ok && result.reason === 'needs_sign_in') warnRecordingsOfSignIn(id);
      },
      now: Date.now,
    });
    isRelayUp = true;
    if (!isStarted) return;
    invalidateChannelSourceMap('tv provider relay started');
    console.log(`[tve] TV provider channels (Beta) on — ${tveCatalog().length} network(s) in the list`);
    void pushStatus();
  } else if (!enabled && isRelayUp) {
    await bringRelayDown();
    console.log('[tve] TV provider channels (Beta) off for this account');
  }
  if (enabled !== wasEnabled) onChange();
}

/**
 * Deletes the provider sign-in if it was made under another account. Returns false if that fails. The feature then stays
 * off, and the next sync tries again.
 */
async function followTveAccount(): Promise<boolean> {
  const account = jwtSub(await getToken());
  if (account === null) return true;
  const stored = tveStoredAccount();
  if (stored !== null && stored !== account) {
    console.log(
      '[tve] signed in as a different account — clearing the TV provider sign-in and network status',
    );
    turnTveOff();
    await bringRelayDown();
    try {
      await shell().providerBrowser.clear();
    } catch (error) {
      console.warn('[tve] could not clear the TV provider session', error);
      onChange();
      return false;
    }
    forgetTveAccountState();
    onChange();
  }
  bindTveAccount(account);
  return true;
}

async function bringRelayDown(): Promise<void> {
  if (!isRelayUp) return;
  isRelayUp = false;
  await stopTveRelay();
}

/** Checks all networks, or waits for the check that is already running. */
async function checkAll(): Promise<void> {
  const check = probeNetworks((id) => harvestNetwork(id, 'check'));
  onChange();
  try {
    await check;
  } catch (error) {
    console.warn('[tve] network check failed', error);
  }
  onChange();
}

/** A running check has judged some networks before the sign-in, so run another one afterwards. */
async function checkAfterSignIn(): Promise<void> {
  if (isProbing()) await checkAll();
  await checkAll();
}
