/** Knows whether an account is signed in, and tells the services when that changes. */
import { shell } from '../shell/index.js';
import {
  hasStoredSignIn,
  recheckSession,
  setAuthDeadListener,
  setSignedInListener,
  validateOrRefresh,
  wasRefreshAnswered,
} from './auth.js';
import { closeLoginWindow, openLoginWindow } from './signIn.js';

export interface AccountStep {
  /** For the log line about a failure. */
  name: string;
  /** Started without being awaited. */
  run(): unknown;
}

export interface AccountListeners {
  /** Run in this order after every sign-in, which may have brought another account. */
  signedIn: readonly AccountStep[];
  /** Run in this order when a session that was lost works again. */
  sessionRestored: readonly AccountStep[];
  /** `isFirstTime`: nobody has ever signed in on this computer. */
  sessionChanged(isSignedIn: boolean, isFirstTime: boolean): void;
}

let signedIn = true;
let isFirstTime = false;

/** False once there is no usable session, until there is one again. */
export function isSignedIn(): boolean {
  return signedIn;
}

export function setAccountListeners(listeners: AccountListeners): void {
  setSignedInListener(() => runSteps(listeners.signedIn));
  setAuthDeadListener((dead) => {
    signedIn = !dead;
    if (dead) noteSignedOut();
    else {
      console.log('[main] Auth recovered.');
      closeLoginWindow();
      runSteps(listeners.sessionRestored);
    }
    listeners.sessionChanged(signedIn, isFirstTime);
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
  if (!wasRefreshAnswered()) {
    console.warn('[main] The backend does not answer — startup continues with the stored session.');
    return;
  }
  console.warn('[main] Not authenticated — opening login window; startup continues.');
  signedIn = false;
  signIn('[main] Login window closed without signing in.');
}

/** Opens the sign-in window and returns at once. */
export function signIn(whenNotCompleted = '[main] Sign-in was not completed.'): void {
  openLoginWindow().then(
    (completed) => (completed ? console.log('[main] Login completed.') : console.warn(whenNotCompleted)),
    (error: unknown) => console.error('[main] Login window error', error),
  );
}

function runSteps(steps: readonly AccountStep[]): void {
  for (const { name, run } of steps) {
    // Each step starts in this turn, whatever becomes of the one before it.
    (async () => run())().catch((error: unknown) => console.error(`[main] ${name} failed`, error));
  }
}

function noteSignedOut(): void {
  isFirstTime = !hasStoredSignIn();
  if (isFirstTime) console.warn('[main] Not signed in yet — tray set to "Sign in required"');
  else console.error('[main] Auth is dead — tray set to "Sign in required"');
}
