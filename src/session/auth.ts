/** Stores the agent's credentials in the keychain, and renews the backend session without the user. */
import { config } from '../config.js';
import { shell } from '../shell/index.js';
import type { JsonRecord } from '../util/records.js';
import { asRecord, errorText, textOrNull } from '../util/records.js';
import { forgetSecret, registerSecret } from '../util/redact.js';
import { createTaskQueue } from '../util/taskQueue.js';
import { askBackend } from './http.js';

/** The result of a sign-in. The recorder credential stays valid when the user signs out on another device. */
export interface NewSession {
  accessToken: string;
  refreshToken: string;
  agentCredential: string | null;
}

const AUTH_DEAD_THRESHOLD = 3;
const SESSION_TIMEOUT_MS = 8000;
const REVOKE_TIMEOUT_MS = 5000;

const ACCESS_TOKEN = config.keychainAccount;
const REFRESH_TOKEN = 'refresh_token';
const AGENT_CREDENTIAL = 'agent_credential';
const DIRECT_KEY = 'direct_device_key';

let refreshFailures = 0;
let refreshHadSomething = true;
let refreshWasAnswered = true;
let keychainFails = false;
let refreshUnderWay: Promise<boolean> | null = null;
/**
 * True after a start without a usable session. A locked keyring or the network may be the reason, so a success resets
 * it.
 */
let signedOutAtStart = false;
/** The account of the last session in this process. It is kept after a sign-out. */
let lastAccount: string | null = null;
/** The account that is signed in; null when nobody is, and undefined until the keychain has answered. */
let account: string | null | undefined;

let onAuthDead = (_dead: boolean) => {};
let onSignedIn = () => {};
let onTokenChange = () => {};
const accountListeners: (() => void)[] = [];

/** Runs all changes of the stored session one after the other. */
const enqueue = createTaskQueue();
/** Counts the starts and ends of sign-ins and sign-outs. If it changes during a refresh, the refresh is discarded. */
let era = 0;

/** The listener gets true when refreshing has failed for good, and false when the session works again. */
export function setAuthDeadListener(listener: (dead: boolean) => void): void {
  onAuthDead = listener;
}

/** The listener is called after every sign-in of the user, who may have chosen another account. */
export function setSignedInListener(listener: () => void): void {
  onSignedIn = listener;
}

/** The listener is called after every change of the access token. The backend client uses it. */
export function setTokenChangeListener(listener: () => void): void {
  onTokenChange = listener;
}

/**
 * Adds a listener that is called when another account has signed in, before the signed-in listener. Modules forget
 * the old account's data then.
 */
export function onAccountChange(listener: () => void): void {
  accountListeners.push(listener);
}

export function isAuthDead(): boolean {
  return refreshFailures >= AUTH_DEAD_THRESHOLD;
}

export function getConsecutiveRefreshFailures(): number {
  return refreshFailures;
}

/** False after a refresh that found no stored credentials in an open keyring, which means that nobody has signed in here. */
export function hasStoredSignIn(): boolean {
  return refreshHadSomething;
}

/** False when the last refresh got no usable answer. The session may then still be valid. */
export function wasRefreshAnswered(): boolean {
  return refreshWasAnswered;
}

/** True while the session may be valid although requests are refused: the keychain is locked, or a refresh got no answer. */
export function isSessionUncertain(): boolean {
  return keychainFails || !refreshWasAnswered;
}

/** True while the stored session cannot be read because the keyring is locked. */
export function isKeyringLocked(): boolean {
  return keychainFails && shell().keychain.state !== 'open';
}

export async function getToken(): Promise<string | null> {
  const startedIn = era;
  try {
    const token = await readSecret(ACCESS_TOKEN);
    keychainFails = false;
    if (startedIn === era) account = jwtSub(token);
    return token;
  } catch (error) {
    // Log this once: on a computer without a keychain every request ends here.
    if (!keychainFails) console.error('[auth] The keychain cannot be read:', errorText(error));
    keychainFails = true;
    return null;
  }
}

export async function storeToken(token: string): Promise<void> {
  await writeSecret(ACCESS_TOKEN, token);
  onTokenChange();
}

export function getAgentCredential(): Promise<string | null> {
  return readSecret(AGENT_CREDENTIAL).catch(() => null);
}

/**
 * Deletes a credential that the backend has refused. The tunnel then connects without one until the next sign-in.
 * If a new sign-in has replaced the credential meanwhile, the new one stays.
 */
export function forgetRejectedAgentCredential(rejected: string | null): Promise<void> {
  return enqueue(async () => {
    if ((await getAgentCredential()) === rejected) await deleteSecret(AGENT_CREDENTIAL);
  });
}

export function getStoredDirectKey(): Promise<string | null> {
  return readSecret(DIRECT_KEY).catch(() => null);
}

/**
 * Stores the key of direct access, or deletes it when called without a value. Never fails, since every heartbeat
 * brings the key again.
 */
export async function storeDirectKey(value?: string | null): Promise<void> {
  try {
    await (value ? writeSecret(DIRECT_KEY, value) : deleteSecret(DIRECT_KEY));
  } catch (error) {
    console.warn('[auth] direct key store failed', errorText(error));
  }
}

/**
 * Returns whether there is a usable session. Called at start-up, and again when a locked keyring has been opened: its session may
 * be valid although refreshing failed before.
 */
export async function validateOrRefresh(): Promise<boolean> {
  const isValid = await validateToken();
  if (isValid) noteGoodSession();
  const signedIn = isValid || (await refreshToken());
  signedOutAtStart = !signedIn && (refreshWasAnswered || keychainFails);
  return signedIn;
}

export async function validateToken(): Promise<boolean> {
  const token = await getToken();
  if (token === null) return false;
  try {
    const { status } = await askBackend('GET', `${config.backendUrl}/auth/me`, {
      headers: { Authorization: `Bearer ${token}` },
      timeoutMs: SESSION_TIMEOUT_MS,
    });
    return status >= 200 && status < 300;
  } catch {
    return false;
  }
}

/**
 * Returns true when new tokens are stored. The backend accepts each refresh token once and ends the session when it is
 * used again, so concurrent callers share one attempt.
 */
export function refreshToken(): Promise<boolean> {
  if (refreshUnderWay !== null) return refreshUnderWay;
  const attempt = refreshSession().finally(() => {
    if (refreshUnderWay === attempt) refreshUnderWay = null;
  });
  refreshUnderWay = attempt;
  return attempt;
}

/** Called when the backend has accepted the access token, which proves that the session works. */
export function noteTokenAccepted(): void {
  if (signedOutAtStart) reportRecovery();
  // The backend may have refused every session for some minutes. A refresh shows whether it still does.
  else if (isAuthDead() && account) void refreshToken();
}

/** Stores the result of a sign-in. */
export async function storeSession(session: NewSession): Promise<void> {
  await changeAccount(async () => {
    if (session.agentCredential !== null) {
      await writeSecret(AGENT_CREDENTIAL, session.agentCredential);
      console.log(
        "[auth] Recorder credential stored — this install can now outlive any other device's sign-out.",
      );
    } else {
      await deleteSecret(AGENT_CREDENTIAL); // it may belong to another account
      console.warn(
        '[auth] The backend issued no recorder credential; a global sign-out elsewhere will still need a sign-in here.',
      );
    }
    await storeTokens(session.accessToken, session.refreshToken);
    refreshHadSomething = true;
    console.log('[auth] Tokens stored via authorization-code exchange.');
  });
  account = jwtSub(session.accessToken);
  if (account !== lastAccount) for (const listener of accountListeners) listener();
  lastAccount = account;
  reportRecovery();
  onSignedIn();
}

/** Signs out. Rejects when a credential could not be deleted from this computer. */
export function clearToken(): Promise<void> {
  return changeAccount(async () => {
    signedOutAtStart = false; // the user wants to be signed out
    const credential = await getAgentCredential();
    // Revoke and delete at the same time: if the user quits while the backend is slow, no credential may stay here.
    const revoked = credential === null ? null : revokeCredential(credential);
    const deletions = await Promise.allSettled(
      [AGENT_CREDENTIAL, ACCESS_TOKEN, REFRESH_TOKEN].map((account) => deleteSecret(account)),
    );
    onTokenChange();
    const failure = deletions.find((deletion) => deletion.status === 'rejected');
    if (failure === undefined) {
      account = null;
      refreshFailures = AUTH_DEAD_THRESHOLD; // nothing is left to refresh with
      onAuthDead(true);
    }
    await revoked;
    if (failure !== undefined) throw failure.reason;
  });
}

/** Returns the claims of an access token without verifying it. The backend verifies it on every request. */
export function jwtClaims(token: string | null | undefined): JsonRecord {
  try {
    return asRecord(JSON.parse(Buffer.from(token?.split('.')[1] ?? '', 'base64').toString('utf8')));
  } catch {
    return {};
  }
}

/** Returns the account id of an access token. */
export function jwtSub(token: string | null | undefined): string | null {
  return textOrNull(jwtClaims(token).sub);
}

/** Returns the id of the account that is signed in, else null. */
export async function getAccount(): Promise<string | null> {
  return jwtSub(await getToken());
}

/** Returns the id of the account that is signed in, as far as that is known without asking the keychain; else null. */
export function knownAccount(): string | null {
  return account ?? null;
}

/**
 * Returns false when nobody or another account is signed in. While that is unknown, such as with a locked keyring, the stored
 * session counts.
 */
export function isSignedInAs(wanted: string | null): boolean {
  return wanted === null || account === undefined || account === wanted;
}

function changeAccount(change: () => Promise<void>): Promise<void> {
  return enqueue(async () => {
    overtakeRefresh();
    lastAccount = jwtSub(await getToken()) ?? lastAccount;
    await change().finally(overtakeRefresh);
  });
}

function overtakeRefresh(): void {
  era += 1;
  refreshUnderWay = null;
}

function noteGoodSession(): void {
  if (isAuthDead() || signedOutAtStart) reportRecovery();
  refreshFailures = 0;
}

function reportRecovery(): void {
  refreshFailures = 0; // before the listener is called, which may call `isAuthDead`
  signedOutAtStart = false;
  onAuthDead(false);
}

interface Held {
  accessToken: string | null;
  refreshToken: string | null;
  agentCredential: string | null;
}

type Renewal =
  | { kind: 'renewed'; accessToken: string; refreshToken: string | null; reminted: boolean }
  /** The backend refused the credentials, or there were none to send. */
  | { kind: 'refused' }
  | { kind: 'credentialRefused' }
  /** There was no answer, or it says nothing about the session, such as a server error. */
  | { kind: 'unanswered' };

async function refreshSession(): Promise<boolean> {
  const startedIn = era;
  const held = await enqueue(async () => ({
    accessToken: await getToken(),
    refreshToken: await readSecret(REFRESH_TOKEN).catch(() => null),
    agentCredential: await getAgentCredential(),
  }));
  if (startedIn !== era) return false;
  const holdsNothing = !(held.accessToken ?? held.refreshToken ?? held.agentCredential);
  refreshHadSomething = !holdsNothing || isKeyringLocked();
  if (holdsNothing && shell().keychain.state === 'asking') {
    refreshWasAnswered = false; // the user may be typing the password of the keyring
    return false;
  }
  const byToken = await renewTokens(held);
  const renewal = byToken.kind === 'renewed' ? byToken : await remintSession(held.agentCredential);
  return enqueue(async () => {
    if (startedIn !== era) return false;
    const renewed = await keepRenewal(renewal, held);
    refreshWasAnswered = renewed || ![byToken.kind, renewal.kind].includes('unanswered');
    if (refreshWasAnswered) countRefresh(renewed);
    return renewed;
  });
}

async function renewTokens({ accessToken, refreshToken }: Held): Promise<Renewal> {
  if (accessToken === null && refreshToken === null) return { kind: 'refused' };
  try {
    const { status, body } = await askBackend('POST', `${config.backendUrl}/auth/refresh`, {
      headers: { Authorization: `Bearer ${accessToken ?? ''}` },
      body: refreshToken === null ? {} : { refresh_token: refreshToken },
      timeoutMs: SESSION_TIMEOUT_MS,
    });
    const renewed = textOrNull(body.access_token ?? body.token ?? body.accessToken);
    if (status !== 200 || renewed === null) return { kind: isRefusal(status) ? 'refused' : 'unanswered' };
    return {
      kind: 'renewed',
      accessToken: renewed,
      refreshToken: textOrNull(body.refresh_token),
      reminted: false,
    };
  } catch {
    return { kind: 'unanswered' };
  }
}

async function remintSession(credential: string | null): Promise<Renewal> {
  if (credential === null) return { kind: 'refused' };
  try {
    const { status, body } = await askBackend('POST', `${config.backendUrl}/api/auth/agent-session`, {
      body: { agent_token: credential },
      timeoutMs: SESSION_TIMEOUT_MS,
    });
    const accessToken = textOrNull(body.access_token);
    const refreshToken = textOrNull(body.refresh_token);
    if (status === 200 && accessToken !== null && refreshToken !== null)
      return { kind: 'renewed', accessToken, refreshToken, reminted: true };
    if (status === 401) return { kind: 'credentialRefused' };
    console.warn(`[auth] recorder-credential re-mint answered ${status} — will retry on the next refresh`);
    return { kind: isRefusal(status) ? 'refused' : 'unanswered' };
  } catch (error) {
    console.warn(`[auth] recorder-credential re-mint unreachable: ${errorText(error)}`);
    return { kind: 'unanswered' };
  }
}

/** A busy server (429) and the login page of a hotel network (200 without a token) say nothing about the session. */
function isRefusal(status: number): boolean {
  return status >= 400 && status < 500 && status !== 429;
}

async function keepRenewal(renewal: Renewal, held: Held): Promise<boolean> {
  if (renewal.kind === 'renewed') {
    await storeTokens(renewal.accessToken, renewal.refreshToken).catch((error: unknown) =>
      console.warn(`[auth] The keyring has not stored the renewed session yet: ${errorText(error)}`),
    );
    if (renewal.refreshToken !== null) forgetSecret(held.refreshToken);
    if (renewal.reminted)
      console.log('[auth] Session re-minted from the recorder credential — no sign-in needed.');
    return true;
  }
  if (renewal.kind === 'credentialRefused') {
    console.error(
      '[auth] The recorder credential was refused (revoked or unknown) — clearing it; a sign-in is needed.',
    );
    await deleteSecret(AGENT_CREDENTIAL).catch(() => {});
  }
  return false;
}

/**
 * Stores the refresh token first. If the agent is stopped between the two, the old access token is renewed at the
 * next 401. While the keyring is locked or has ended, neither can be stored, but the keychain returns both from memory.
 */
async function storeTokens(accessToken: string, refreshToken: string | null): Promise<void> {
  await Promise.all([refreshToken && writeSecret(REFRESH_TOKEN, refreshToken), storeToken(accessToken)]);
}

function countRefresh(renewed: boolean): void {
  if (renewed) {
    noteGoodSession();
    return;
  }
  refreshFailures += 1;
  if (refreshFailures !== AUTH_DEAD_THRESHOLD) return;
  if (refreshHadSomething)
    console.error(
      `[auth] ${AUTH_DEAD_THRESHOLD} consecutive token refresh failures — auth is dead, re-login required`,
    );
  else console.warn('[auth] not signed in yet (no stored session or recorder credential) — sign-in required');
  onAuthDead(true);
}

async function revokeCredential(credential: string): Promise<void> {
  try {
    const { status } = await askBackend('POST', `${config.backendUrl}/api/auth/agent-session/revoke`, {
      body: { agent_token: credential },
      timeoutMs: REVOKE_TIMEOUT_MS,
    });
    if (status !== 200)
      console.warn(`[auth] credential revoke answered ${status}; deleting the local copy anyway`);
  } catch {
    console.warn('[auth] credential revoke did not reach the backend; deleting the local copy anyway');
  }
}

async function readSecret(account: string): Promise<string | null> {
  const secret = await shell().keychain.get(config.keychainService, account);
  hideFromLogs(account, secret);
  return secret;
}

function writeSecret(account: string, secret: string): Promise<void> {
  hideFromLogs(account, secret);
  return shell().keychain.set(config.keychainService, account, secret);
}

/** Hides a secret from log lines. Access tokens need not be registered, because `redact` recognises their form. */
function hideFromLogs(account: string, secret: string | null): void {
  if (account !== ACCESS_TOKEN) registerSecret(secret);
}

function deleteSecret(account: string): Promise<void> {
  return shell().keychain.delete(config.keychainService, account);
}
