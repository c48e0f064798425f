/** Knows whether an account is signed in, and tells the services when that changes. */
import { shell } from '../shell/index.js';
import {
  clearToken,
  hasStoredSignIn,
  isKeyringLocked,
  setAuthDeadListener,
  setSignedInListener,
  validateOrRefresh,
  wasRefreshAnswered,
} from './auth.js';
import { closeLoginWindow, openLoginWindow } from './signIn.js';

export interface AccountStep {
  /** Names the step in the log line about its failure. */
  name: string;
  /** The next step does not wait for a returned promise. */
  run(): unknown;
}

export interface AccountListeners {
  /** Called in this order after every sign-in. The account may be another one than before. */
  signedIn: readonly AccountStep[];
  /** Called in this order when a lost session works again. */
  sessionRestored: readonly AccountStep[];
  /**
   * Called in this order when the user has signed out, even if a credential could not be deleted. Not called when a session
   * was lost. The sign-in window opens after them.
   */
  signedOut: readonly AccountStep[];
  /** `isFirstTime` is true when nobody has ever signed in on this computer. */
  sessionChanged(isSignedIn: boolean, isFirstTime: boolean): void;
}

let signedIn = true;
let isFirstTime = false;
let signedOutSteps: readonly AccountStep[] = [];
let tellSessionChange = () => {};

/** False while there is no usable session. */
export function isSignedIn(): boolean {
  return signedIn;
}

export function setAccountListeners(listeners: AccountListeners): void {
  signedOutSteps = listeners.signedOut;
  tellSessionChange = () => listeners.sessionChanged(signedIn, isFirstTime);
  setSignedInListener(() => void runSteps(listeners.signedIn));
  setAuthDeadListener((dead) => {
    signedIn = !dead;
    if (dead) noteSignedOut();
    else {
      console.log('[main] Auth recovered.');
      closeLoginWindow();
      void runSteps(listeners.sessionRestored);
    }
    tellSessionChange();
  });
  const { keychain } = shell();
  keychain.onOpened(() => void checkSession());
  keychain.onLocked(() => {
    if (keychain.state === 'locked') void checkSession();
  });
}

/**
 * Checks the stored session, and opens the sign-in window when there is none. While the keyring is locked, nobody knows whether
 * there is one. Does not wait for the user.
 */
export async function checkSession(): Promise<void> {
  console.log('[main] Checking authentication…');
  if (await validateOrRefresh()) {
    console.log('[main] Authenticated.');
    return;
  }
  if (!wasRefreshAnswered()) {
    const who = isKeyringLocked() ? 'keyring waits for its password' : 'backend does not answer';
    console.warn(`[main] The ${who} — startup continues with the stored session.`);
    return;
  }
  const isNews = signedIn;
  signedIn = false;
  if (isKeyringLocked()) {
    console.warn('[main] The keyring stays locked, so the stored session cannot be read.');
    tellSessionChange();
  } else if (isNews) {
    console.warn('[main] Not authenticated — opening login window; startup continues.');
    signIn('[main] Login window closed without signing in.');
  }
}

/**
 * Signs out without asking, and then opens the sign-in window. Rejects when a credential could not be deleted from this
 * computer.
 */
export async function signOutNow(): Promise<void> {
  try {
    await clearToken();
  } finally {
    await runSteps(signedOutSteps);
  }
  signIn();
}

/** Opens the sign-in window and returns at once. If the keyring is locked, asks for its password first: it may hold a session. */
export function signIn(whenNotCompleted = '[main] Sign-in was not completed.'): void {
  const completion = isKeyringLocked() ? unlockSession() : openLoginWindow();
  completion.then(
    (completed) => (completed ? console.log('[main] Login completed.') : console.warn(whenNotCompleted)),
    (error: unknown) => console.error('[main] Login window error', error),
  );
}

async function unlockSession(): Promise<boolean> {
  await shell()
    .keychain.unlock()
    .catch(() => {}); // the sign-in asks again
  return (await validateOrRefresh()) || openLoginWindow();
}

/** Resolves when all steps have ended. A step that fails does not keep the next one from starting. */
async function runSteps(steps: readonly AccountStep[]): Promise<void> {
  await Promise.all(
    steps.map(async ({ name, run }) => {
      try {
        await run();
      } catch (error) {
        console.error(`[main] ${name} failed`, error);
      }
    }),
  );
}

function noteSignedOut(): void {
  isFirstTime = !hasStoredSignIn();
  if (isFirstTime) console.warn('[main] Not signed in yet — tray set to "Sign in required"');
  else console.error('[main] Auth is dead — tray set to "Sign in required"');
}
