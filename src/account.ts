/** What the agent does when its account signs in, is lost and comes back. */
import {
  hasStoredSignIn,
  recheckSession,
  setAuthDeadListener,
  setSignedInListener,
  validateOrRefresh,
} from './auth.js';
import { setSignedOut, updateTray } from './services/core/agentState.js';
import { refreshLibraryFolders } from './services/core/libraryFolders.js';
import { beatNow } from './services/link/heartbeat.js';
import { followSignedInAccount, resumeTunnelAfterAuth } from './services/link/tunnel.js';
import { notifySignInRequired } from './services/notifications/raisers.js';
import { pollScheduleNow } from './services/recording/scheduler.js';
import { rediscoverNow } from './services/tuners/discovery.js';
import { shell } from './shell/index.js';
import { openLoginWindow, withdrawLoginWindow } from './signIn.js';

const FOLDER_RETRY_DELAYS_MS = [15_000, 60_000, 180_000, 600_000];

/** This time of being signed out began with nobody ever having signed in here: then "again" would be wrong. */
let firstTime = false;

export function followAccount(): void {
  setSignedInListener(() => {
    beatNow(); // first: players at home need the LAN token that another account's sign-in has changed
    followSignedInAccount().catch((error: unknown) =>
      console.error('[main] tunnel account follow failed', error),
    );
  });
  setAuthDeadListener((dead) => {
    setSignedOut(dead);
    if (dead) noteSignedOut();
    else pickUpAgain();
    notifySignInRequired(dead, firstTime);
    updateTray();
  });
  shell().keychain.onOpened(() => {
    recheckSession().catch((error: unknown) => console.error('[main] session check failed', error));
  });
}

/** Opens the sign-in window when there is no session; start-up goes on meanwhile. */
export async function checkSession(): Promise<void> {
  console.log('[main] Checking authentication…');
  try {
    if (await validateOrRefresh()) {
      console.log('[main] Authenticated.');
      return;
    }
  } catch (error) {
    console.error('[main] Auth check error', error); // the keychain took no new token; the next refresh tries again
    return;
  }
  console.warn('[main] Not authenticated — opening login window; startup continues.');
  setSignedOut(true);
  signIn('[main] Login window closed without signing in.');
}

/** For the tray, a notification's click and start-up; nobody waits for the person in front of the window. */
export function signIn(whenNotCompleted = '[main] Sign-in was not completed.'): void {
  openLoginWindow().then(
    (completed) => (completed ? console.log('[main] Login completed.') : console.warn(whenNotCompleted)),
    (error: unknown) => console.error('[main] Login window error', error),
  );
}

/** Asks until the backend has given a real answer: until then library requests are denied. */
export async function refreshLibraryFoldersWithRetry(): Promise<void> {
  for (const [index, delay] of [...FOLDER_RETRY_DELAYS_MS, null].entries()) {
    const answer = await refreshLibraryFolders();
    if (answer.kind !== 'error') {
      if (index > 0) console.log(`[main] library folder refresh succeeded on attempt ${index + 1}`);
      break;
    }
    if (delay === null) {
      console.error(
        '[main] library folder refresh failed on every startup attempt — library playback will retry per-request until one succeeds',
      );
    } else {
      await new Promise<void>((resolve) => setTimeout(resolve, delay).unref());
    }
  }
  updateTray();
}

function noteSignedOut(): void {
  firstTime = !hasStoredSignIn();
  if (firstTime) console.warn('[main] Not signed in yet — tray set to "Sign in required"');
  else console.error('[main] Auth is dead — tray set to "Sign in required"');
}

/** A tuner found while signed out is still unknown to the backend. */
function pickUpAgain(): void {
  console.log('[main] Auth recovered.');
  withdrawLoginWindow();
  void refreshLibraryFoldersWithRetry();
  resumeTunnelAfterAuth();
  pollScheduleNow();
  rediscoverNow().catch((error: unknown) =>
    console.error('[main] re-discovery after auth recovery failed', error),
  );
}
