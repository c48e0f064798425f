/** Keeps the agent's credentials in the keychain and its backend session alive without a user. */
import { config } from '../config.js';
import type { JsonRecord } from '../services/util/records.js';
import { asRecord, errorText, textOrNull } from '../services/util/records.js';
import { forgetSecret, registerSecret } from '../services/util/redact.js';
import { createTaskQueue } from '../services/util/taskQueue.js';
import { shell } from '../shell/index.js';
import { askBackend } from './http.js';

/** What a sign-in brings: the recorder credential outlives a sign-out on another device. */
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
/** Start-up found no session. It may have been the network or a locked keyring: the first sign of a good one takes it back. */
let signedOutAtStart = false;
/** The account of the last session this process knew; it outlives a sign-out. */
let lastAccount: string | null = null;

let onAuthDead = (_dead: boolean) => {};
let onSignedIn = () => {};
let onTokenChange = () => {};
const accountListeners: (() => void)[] = [];

/** Whatever changes the stored session does so in turn. */
const enqueue = createTaskQueue();
/** Rises when a sign-out or the storing of a new sign-in begins and when it ends; a refresh that sees it move has been overtaken. */
let era = 0;

/** Called with true when refreshing has given up and with false when the session is good again. */
export function setAuthDeadListener(listener: (dead: boolean) => void): void {
  onAuthDead = listener;
}

/** Called after every interactive sign-in, which may have brought another account. */
export function setSignedInListener(listener: () => void): void {
  onSignedIn = listener;
}

/** Called after every change of the access token; the backend client registers itself here. */
export function setTokenChangeListener(listener: () => void): void {
  onTokenChange = listener;
}

/** For modules that remember things of an account: called when another one has signed in, before anybody acts on it. */
export function onAccountChange(listener: () => void): void {
  accountListeners.push(listener);
}

export function isAuthDead(): boolean {
  return refreshFailures >= AUTH_DEAD_THRESHOLD;
}

export function getConsecutiveRefreshFailures(): number {
  return refreshFailures;
}

/** False once a refresh has found nothing at all to refresh with: nobody ever signed in here. */
export function hasStoredSignIn(): boolean {
  return refreshHadSomething;
}

/** False while the last refresh got no usable answer, which says nothing about the session. */
export function wasRefreshAnswered(): boolean {
  return refreshWasAnswered;
}

export async function getToken(): Promise<string | null> {
  try {
    const token = await readSecret(ACCESS_TOKEN);
    keychainFails = false;
    return token;
  } catch (error) {
    // Every request asks; a computer without a keychain need not say so every time.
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
 * The backend has refused this credential: the next connection is a plain session, the next sign-in brings a new one.
 * When that sign-in is what ended the old credential, the new one is stored by now and stays.
 */
export function forgetRejectedAgentCredential(rejected: string | null): Promise<void> {
  return enqueue(async () => {
    if ((await getAgentCredential()) === rejected) await deleteSecret(AGENT_CREDENTIAL);
  });
}

export function getStoredDirectKey(): Promise<string | null> {
  return readSecret(DIRECT_KEY).catch(() => null);
}

/** Without a value the entry is deleted. Never fails: every heartbeat brings the key anew. */
export async function storeDirectKey(value?: string | null): Promise<void> {
  try {
    await (value ? writeSecret(DIRECT_KEY, value) : deleteSecret(DIRECT_KEY));
  } catch (error) {
    console.warn('[auth] direct key store failed', errorText(error));
  }
}

/** Start-up's question; it never opens a window. */
export async function validateOrRefresh(): Promise<boolean> {
  const signedIn = (await validateToken()) || (await refreshToken());
  signedOutAtStart = !signedIn && refreshWasAnswered;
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
 * True when new tokens are stored. The backend takes each refresh token once and ends the
 * whole session on a second use, so all callers share the one attempt under way.
 */
export function refreshToken(): Promise<boolean> {
  if (refreshUnderWay !== null) return refreshUnderWay;
  const attempt = refreshSession().finally(() => {
    if (refreshUnderWay === attempt) refreshUnderWay = null;
  });
  refreshUnderWay = attempt;
  return attempt;
}

/** A keyring that was locked at start-up has opened: the session it holds is good, however often refreshing failed. */
export async function recheckSession(): Promise<void> {
  if (await validateToken()) noteGoodSession();
  else await refreshToken();
}

/** A request with the access token went through, so nobody is signed out. */
export function noteTokenAccepted(): void {
  if (signedOutAtStart) reportRecovery();
}

/** Takes over what an interactive sign-in brought. */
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
    console.log('[auth] Tokens stored via authorization-code exchange.');
  });
  const account = jwtSub(session.accessToken);
  if (account !== lastAccount) for (const listener of accountListeners) listener();
  lastAccount = account;
  reportRecovery();
  onSignedIn();
}

/** Signs out. Rejects when a credential is left on this machine. */
export function clearToken(): Promise<void> {
  return changeAccount(async () => {
    signedOutAtStart = false; // from here on it is the user's wish
    const credential = await getAgentCredential();
    // Side by side: when the backend takes its time and the user quits meanwhile, nothing may be left here either.
    const revoked = credential === null ? null : revokeCredential(credential);
    const deletions = await Promise.allSettled(
      [AGENT_CREDENTIAL, ACCESS_TOKEN, REFRESH_TOKEN].map((account) => deleteSecret(account)),
    );
    onTokenChange();
    await revoked;
    for (const deletion of deletions) if (deletion.status === 'rejected') throw deletion.reason;
  });
}

/** What an access token says of itself. Read, not verified: the backend checks the token on every request. */
export function jwtClaims(token: string | null | undefined): JsonRecord {
  try {
    return asRecord(JSON.parse(Buffer.from(token?.split('.')[1] ?? '', 'base64').toString('utf8')));
  } catch {
    return {};
  }
}

/** The account id of an access token. */
export function jwtSub(token: string | null | undefined): string | null {
  return textOrNull(jwtClaims(token).sub);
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
  refreshFailures = 0; // the listener may ask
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
  /** The backend refused what was sent, or there was nothing to send. */
  | { kind: 'refused' }
  | { kind: 'credentialRefused' }
  /** No answer, or one that says nothing about the session, such as an error of the server. */
  | { kind: 'unanswered' };

async function refreshSession(): Promise<boolean> {
  const startedIn = era;
  const held = await enqueue(async () => ({
    accessToken: await getToken(),
    refreshToken: await readSecret(REFRESH_TOKEN).catch(() => null),
    agentCredential: await getAgentCredential(),
  }));
  if (startedIn !== era) return false;
  refreshHadSomething = Boolean(held.accessToken ?? held.refreshToken ?? held.agentCredential);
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

/** A busy server (429) and the page of a hotel's network (200, without a token) say nothing about the session. */
function isRefusal(status: number): boolean {
  return status >= 400 && status < 500 && status !== 429;
}

async function keepRenewal(renewal: Renewal, held: Held): Promise<boolean> {
  if (renewal.kind === 'renewed') {
    await storeTokens(renewal.accessToken, renewal.refreshToken);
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

/** The refresh token comes first: a stop between the two leaves an old access token, which the next 401 renews. */
async function storeTokens(accessToken: string, refreshToken: string | null): Promise<void> {
  if (refreshToken !== null) await writeSecret(REFRESH_TOKEN, refreshToken);
  await storeToken(accessToken);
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

/** Access tokens come and go all day, and every log line knows them by their looks. */
function hideFromLogs(account: string, secret: string | null): void {
  if (account !== ACCESS_TOKEN) registerSecret(secret);
}

function deleteSecret(account: string): Promise<void> {
  return shell().keychain.delete(config.keychainService, account);
}
