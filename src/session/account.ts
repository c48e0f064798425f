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
  /** Names the step in the log line about its failure. */
  name: string;
  /** Called without being awaited. */
  run(): unknown;
}

export interface AccountListeners {
  /** Called in this order after every sign-in. The account may be another one than before. */
  signedIn: readonly AccountStep[];
  /** Called in this order when a lost session works again. */
  sessionRestored: readonly AccountStep[];
  /** `isFirstTime` is true when nobody has ever signed in on this computer. */
  sessionChanged(isSignedIn: boolean, isFirstTime: boolean): void;
}

let signedIn = true;
let isFirstTime = false;

/** False while there is no usable session. */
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

/** Checks the stored session, and opens the sign-in window when there is none. Does not wait for the user. */
export async function checkSession(): Promise<void> {
  console.log('[main] Checking authentication…');
  try {
    if (await validateOrRefresh()) {
      console.log('[main] Authenticated.');
      return;
    }
  } catch (error) {
    console.error('[main] Auth check error', error); // the keychain did not store the new token; the next refresh tries again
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
    // A step that fails must not keep the next one from starting.
    (async () => run())().catch((error: unknown) => console.error(`[main] ${name} failed`, error));
  }
}

function noteSignedOut(): void {
  isFirstTime = !hasStoredSignIn();
  if (isFirstTime) console.warn('[main] Not signed in yet — tray set to "Sign in required"');
  else console.error('[main] Auth is dead — tray set to "Sign in required"');
}
