/**
 * Signs the user in through the dashboard: the authorization-code flow with PKCE (RFC 7636) and a redirect to a
 * loopback port. The code is useless without the verifier, which is only ever sent to the backend.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { config } from '../config.js';
import { shell } from '../shell/index.js';
import type { ShellWindow } from '../shell/types.js';
import { NoDisplayError } from '../shell/types.js';
import type { JsonRecord } from '../util/records.js';
import { errorText, textOrNull } from '../util/records.js';
import { registerSecret } from '../util/redact.js';
import type { NewSession } from './auth.js';
import { storeSession } from './auth.js';
import type { HttpAnswer } from './http.js';
import { askBackend } from './http.js';

export interface AuthAttempt {
  verifier: string;
  challenge: string;
  state: string;
  redirectUri: string;
}

export type CallbackReading =
  | { ok: true; code: string }
  | { ok: false; reason: 'not_callback' | 'provider_error' | 'bad_state' | 'no_code' };

export interface LoopbackListener {
  redirectUri: string;
  /** Resolves to null on a timeout, or when the listener was closed. */
  code: Promise<string | null>;
  close(): void;
}

const AUTH_TIMEOUT_MS = 180_000;
const EXCHANGE_TIMEOUT_MS = 15_000;
const IDLE_SOCKET_MS = 5000;

let attemptUnderWay: Promise<boolean> | null = null;
let openWindow: ShellWindow | null = null;
let endWait = () => {};
let getAgentId = () => '';

/** Sets the function that returns this agent's id. The backend files a new session under it. */
export function setAgentIdReader(reader: () => string): void {
  getAgentId = reader;
}

/** Returns true when new tokens were stored. Callers during an attempt get the result of that attempt. */
export function openLoginWindow(): Promise<boolean> {
  if (attemptUnderWay === null) {
    attemptUnderWay = signIn().finally(() => {
      attemptUnderWay = null;
    });
  } else if (openWindow !== null) {
    console.log('[auth] Login window already open — focusing it');
    openWindow.focus().catch(() => {}); // the window may have closed in this moment
  }
  return attemptUnderWay;
}

/** Closes the sign-in window, for a session that works again without a sign-in. */
export function closeLoginWindow(): void {
  endWait();
}

export function newAuthAttempt(redirectUri: string): AuthAttempt {
  const verifier = randomBytes(32).toString('base64url');
  return {
    verifier,
    challenge: createHash('sha256').update(verifier).digest('base64url'),
    state: randomBytes(16).toString('base64url'),
    redirectUri,
  };
}

export function buildSignInUrl(dashboardUrl: string, attempt: AuthAttempt): string {
  const query = new URLSearchParams({
    agent: 'true',
    redirect_uri: attempt.redirectUri,
    code_challenge: attempt.challenge,
    code_challenge_method: 'S256',
    state: attempt.state,
  });
  return `${withoutTrailingSlashes(dashboardUrl)}/signin?${query}`;
}

/**
 * Waits on 127.0.0.1 for the browser's redirect. A request that does not belong to this attempt is refused, and the
 * wait continues.
 */
export async function startLoopbackListener(
  expectedState: string,
  timeoutMs = AUTH_TIMEOUT_MS,
): Promise<LoopbackListener> {
  let settle = (_code: string | null) => {};
  const code = new Promise<string | null>((resolve) => {
    settle = resolve;
  });
  const server = createServer((request, response) => {
    const reading = readCallback(request.url, expectedState);
    response.setHeader('Connection', 'close');
    if (!reading.ok && reading.reason === 'not_callback') {
      response.writeHead(404).end();
      return;
    }
    response.writeHead(reading.ok ? 200 : 400, { 'Content-Type': 'text/html; charset=utf-8' });
    response.end(resultPage(reading.ok));
    if (reading.ok) settle(reading.code);
    else console.error(`[auth] loopback callback rejected: ${reading.reason}`);
  });
  server.setTimeout(IDLE_SOCKET_MS); // closes connections that send nothing, which would keep the server open
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const timer = setTimeout(() => settle(null), timeoutMs).unref();
  return {
    redirectUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    code,
    close() {
      clearTimeout(timer);
      settle(null);
      server.close();
    },
  };
}

export function readCallback(requestUrl: string | undefined, expectedState: string): CallbackReading {
  const refuse = (reason: Extract<CallbackReading, { ok: false }>['reason']): CallbackReading => ({
    ok: false,
    reason,
  });
  if (!requestUrl || !URL.canParse(requestUrl, 'http://127.0.0.1')) return refuse('not_callback');
  const { pathname, searchParams } = new URL(requestUrl, 'http://127.0.0.1');
  if (pathname !== '/callback') return refuse('not_callback');
  if (searchParams.get('error')) return refuse('provider_error');
  if (!statesMatch(searchParams.get('state') ?? '', expectedState)) return refuse('bad_state');
  const code = searchParams.get('code');
  return code ? { ok: true, code } : refuse('no_code');
}

/** Compares digests in constant time, so that the response time reveals nothing about the expected state. */
export function statesMatch(a: string, b: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest();
  return timingSafeEqual(digest(a), digest(b));
}

export function resultPage(ok: boolean): string {
  const [heading, line] = ok
    ? ['Signed in', 'You can close this tab and return to KORVA.']
    : ["Sign-in didn't complete", 'Return to KORVA and try signing in again.'];
  return `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>KORVA</title>
<style>body { background: #000; color: #fff; font-family: sans-serif; text-align: center; margin-top: 30vh }</style>
<h1>${heading}</h1><p>${line}</p></html>
`;
}

/** Exchanges the code for a session. Returns null when the backend returns no complete one. */
export async function exchangeCode(
  backendUrl: string,
  code: string,
  attempt: AuthAttempt,
  post: (url: string, body: JsonRecord) => Promise<HttpAnswer>,
  agentId?: string,
): Promise<NewSession | null> {
  const url = `${withoutTrailingSlashes(backendUrl)}/api/auth/agent-code/exchange`;
  const request: JsonRecord = {
    code,
    code_verifier: attempt.verifier,
    redirect_uri: attempt.redirectUri,
    ...(agentId && { agent_id: agentId }),
  };
  const answer = await post(url, request).catch(() => null);
  if (answer?.status !== 200) {
    console.error(`[auth] code exchange failed: ${answer?.status ?? 'network'}`);
    return null;
  }
  const accessToken = textOrNull(answer.body.access_token);
  const refreshToken = textOrNull(answer.body.refresh_token);
  if (accessToken === null || refreshToken === null) {
    console.error('[auth] code exchange returned an incomplete session');
    return null;
  }
  return { accessToken, refreshToken, agentCredential: textOrNull(answer.body.agent_token) };
}

async function signIn(): Promise<boolean> {
  const draft = newAuthAttempt('');
  registerSecret(draft.verifier);
  let listener: LoopbackListener;
  try {
    listener = await startLoopbackListener(draft.state);
  } catch (error) {
    console.error(`[auth] could not bind a loopback port for sign-in: ${errorText(error)}`);
    return false;
  }
  endWait = listener.close;
  const attempt = { ...draft, redirectUri: listener.redirectUri };
  try {
    const code = await askForCode(attempt, listener);
    if (code === null) {
      console.log('[auth] Sign-in did not complete — closing the login window.');
      return false;
    }
    registerSecret(code);
    const post = (url: string, body: JsonRecord) =>
      askBackend('POST', url, { body, timeoutMs: EXCHANGE_TIMEOUT_MS });
    const session = await exchangeCode(config.backendUrl, code, attempt, post, getAgentId());
    await closeWindow();
    if (session === null) {
      void explainLostSignIn(
        'Your sign-in could not be completed',
        'The KORVA service did not confirm it. Check your internet connection and sign in again.',
      );
      return false;
    }
    try {
      await shell().keychain.unlock(); // otherwise the user would have only 5 s to type its password
      await storeSession(session);
    } catch (error) {
      void explainLostSignIn(
        'Your sign-in could not be stored',
        `Reason: ${errorText(error)}.\n\nKORVA keeps the sign-in in the keyring of this desktop. Unlock the keyring, or install one such as gnome-keyring, and sign in again.`,
      );
      throw error;
    }
    return true;
  } catch (error) {
    if (!(error instanceof NoDisplayError)) throw error;
    console.warn('[auth] There is no display to sign in on.');
    return false;
  } finally {
    listener.close();
    await closeWindow();
  }
}

/** Shows the dashboard's sign-in page. Returns the code, or null when the user closes the window or the time is up. */
async function askForCode(attempt: AuthAttempt, listener: LoopbackListener): Promise<string | null> {
  console.log(`[auth] Opening login window on ${attempt.redirectUri}`);
  const window = await shell().windows.open({
    title: 'KORVA — Sign In',
    width: 480,
    height: 660,
    resizable: false,
    content: { url: buildSignInUrl(config.dashboardUrl, attempt) },
  });
  openWindow = window;
  window.onClosed(() => {
    if (openWindow === window) openWindow = null;
    listener.close();
  });
  const code = await listener.code;
  listener.close();
  return code;
}

/** Closes the window. If it stayed open, the next sign-in would show this old form again. */
async function closeWindow(): Promise<void> {
  await openWindow?.close().catch((error: unknown) => {
    console.warn('[auth] Could not close the login window', errorText(error));
  });
  openWindow = null;
}

/** The browser has just told the user that the sign-in succeeded. */
async function explainLostSignIn(message: string, detail: string): Promise<void> {
  await shell().dialogs.showMessage({ type: 'error', title: 'KORVA', message, detail, buttons: ['OK'] });
}

function withoutTrailingSlashes(origin: string): string {
  return origin.replace(/\/+$/, '');
}
