/*
 * Follows a sign-in from the opened window to the stored session, with the test in the place of
 * the browser. The address in the fake window carries the state and the callback of the agent;
 * fetching it makes the backend redirect to that callback with a code, which the agent exchanges
 * for a session. Each test loads the modules anew, after the environment and the shell have been
 * set. The listeners write to one shared list, so their order can be compared as well.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

let backend: Backend;
let desktop: FakeShell;
let auth: typeof import('../../src/session/auth.js');
let signIn: typeof import('../../src/session/signIn.js');
let heard: string[];

beforeEach(async () => {
  backend = await startBackend();
  // With this, fetching the sign-in address is enough, and no button has to be pressed.
  backend.session.signsInByItself = true;
  process.env.BACKEND_URL = backend.url;
  process.env.DASHBOARD_URL = `${backend.url}/`;
  desktop = createFakeShell();
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  auth = await import('../../src/session/auth.js');
  signIn = await import('../../src/session/signIn.js');
  heard = [];
  auth.setAuthDeadListener((dead) => heard.push(`dead ${dead}`));
  auth.setSignedInListener(() => heard.push('signed in'));
  auth.onAccountChange(() => heard.push('another account'));
});

afterEach(() => backend.close());

/** Returns the address that the sign-in window shows. */
async function windowAddress(): Promise<URL> {
  // Opening the window takes a moment, so this waits for it. Exactly one is expected, which also
  // fails when two calls open a window each.
  const window = await vi.waitFor(() => {
    expect(desktop.openWindows).toHaveLength(1);
    return desktop.openWindows[0];
  });
  const content = window?.options.content;
  if (!content || !('url' in content)) throw new Error('the window shows no address');
  return new URL(content.url);
}

/** Acts as the user who signs in at the dashboard, which then redirects the browser to the agent. */
const signInAtDashboard = async () => fetch(await windowAddress());

test('stores the session of a sign-in, and tells all callers and listeners about it', async () => {
  // All three calls join the same attempt: two before the browser has answered and one after it.
  const asked = [signIn.openLoginWindow(), signIn.openLoginWindow()];
  const page = await signInAtDashboard();
  asked.push(signIn.openLoginWindow()); // while the code is being exchanged
  expect(await page.text()).toContain('Signed in');
  expect(await Promise.all(asked)).toEqual([true, true, true]);
  expect(await auth.validateToken()).toBe(true);
  expect(backend.session.credentials.has((await auth.getAgentCredential()) ?? '')).toBe(true);
  // The order counts: the change of account is announced before the session is reported as alive,
  // and the sign-in comes last.
  expect(heard).toEqual(['another account', 'dead false', 'signed in']);
  expect(desktop.openWindows).toEqual([]);

  backend.session.issuesCredentials = false; // the stored credential must then go: it may belong to another account
  await auth.clearToken();
  // The sign-in above was for ann, so signing in as ann again is no change, even after a sign-out.
  // Only bob is announced as another account.
  for (const account of ['ann', 'bob']) {
    heard = [];
    backend.session.account = account;
    const again = signIn.openLoginWindow();
    await signInAtDashboard();
    expect(await again).toBe(true);
    expect(heard.includes('another account')).toBe(account === 'bob');
  }
  expect(await auth.getAgentCredential()).toBeNull();
});

test('prints and logs no secret during a sign-in and a sign-out', async () => {
  const printed = (['log', 'warn', 'error'] as const).map((name) => vi.spyOn(console, name));
  const { installLogCapture, getLogTail } = await import('../../src/services/core/log.js');
  installLogCapture();
  // The failing revocation makes the sign-out take its error path, where a message could reveal
  // the credential.
  backend.setFault('POST /api/auth/agent-session/revoke', 'down');
  const asked = signIn.openLoginWindow();
  const page = await signInAtDashboard();
  await asked;
  // Prints the secrets on purpose, including the final address with the code, so that the check
  // below covers their removal from the log and not just careful messages.
  console.log('everything at once', [...desktop.secrets], page.url, backend.requests);
  await auth.clearToken();

  const exchange = backend.received('POST /api/auth/agent-code/exchange')[0]?.body ?? {};
  const revoked = backend.received('POST /api/auth/agent-session/revoke')[0]?.body ?? {};
  const said = [...getLogTail(), ...printed.map((spy) => spy.mock.calls)].map((part) => JSON.stringify(part));
  // If nothing had been captured, the search for secrets would pass without meaning.
  expect(said.join()).toContain('everything at once');
  for (const secret of [exchange.code, exchange.code_verifier, revoked.agent_token])
    expect(said.join()).not.toContain(secret);
});

test('refuses callbacks with a wrong state or without a code, and keeps waiting', async () => {
  const asked = signIn.openLoginWindow();
  const { searchParams } = await windowAddress();
  const callback = searchParams.get('redirect_uri') ?? '';
  const state = searchParams.get('state') ?? '';
  // In order: no state, a wrong state, a refusal with the right state, the right state without a
  // code, and another path on the same port.
  const cases = [
    ['?code=stolen', 400],
    ['?code=stolen&state=guess', 400],
    [`?error=denied&state=${state}`, 400],
    [`?state=${state}`, 400],
    ['/favicon.ico', 404],
  ] as const;
  for (const [rest, status] of cases) expect((await fetch(`${callback}${rest}`)).status).toBe(status);
  // No exchange may have been tried for any of them. The sign-in that follows shows that the
  // listener is still waiting.
  expect(backend.received('POST /api/auth/agent-code/exchange')).toEqual([]);
  await signInAtDashboard();
  expect(await asked).toBe(true);
});

test('closing the window ends the sign-in and frees the port', async () => {
  const asked = signIn.openLoginWindow();
  const callback = (await windowAddress()).searchParams.get('redirect_uri') ?? '';
  desktop.openWindows[0]?.closeByUser();
  expect(await asked).toBe(false);
  // The connection is refused because nobody listens on the port any more.
  await expect(fetch(callback)).rejects.toThrow();
});

test.each([
  ['refuses the code', { status: 400 }],
  ['is down', 'down'],
  ['returns an incomplete session', { body: { access_token: 'eyJa.b.c' } }],
] as const)('a sign-in fails, and the user is told, when the backend %s', async (_case, fault) => {
  // Only the exchange fails. The browser part succeeds, so the user would believe to be signed in
  // if no message appeared.
  backend.setFault('POST /api/auth/agent-code/exchange', fault);
  const asked = signIn.openLoginWindow();
  await signInAtDashboard();
  expect(await asked).toBe(false);
  // The incomplete session has an access token but no refresh token, and not even that one part
  // may be stored.
  expect(desktop.secrets.size).toBe(0);
  expect(desktop.openWindows).toEqual([]);
  expect(desktop.messages).toEqual([expect.stringContaining('Your sign-in could not be completed')]);
});

test('rejects for all callers when the window cannot be opened, and starts anew at the next call', async () => {
  const open = desktop.windows.open;
  desktop.windows.open = () => Promise.reject(new Error('no browser'));
  const asked = [signIn.openLoginWindow(), signIn.openLoginWindow()];
  for (const answer of asked) await expect(answer).rejects.toThrow('no browser');
  desktop.windows.open = open;
  // The failed attempt must not be kept as the running one, or this call would join it and reject
  // too.
  const next = signIn.openLoginWindow();
  await signInAtDashboard();
  expect(await next).toBe(true);
});

test('stores the session after the user has unlocked the keyring, however long that takes', async () => {
  let typePassword = () => {};
  const unlocked = new Promise<void>((resolve) => {
    // A promise runs its function immediately, so typePassword is the real resolve before anything
    // can call it.
    typePassword = resolve;
  });
  desktop.keychain.unlock = vi.fn(() => unlocked);
  const asked = signIn.openLoginWindow();
  await signInAtDashboard();
  await vi.waitFor(() => expect(desktop.keychain.unlock).toHaveBeenCalled());
  // The code has been delivered, but nothing is stored until the password has been entered.
  expect(desktop.secrets.size).toBe(0);
  typePassword();
  expect(await asked).toBe(true);
});

test('tells the user when the session cannot be stored', async () => {
  desktop.keychain.set = () => Promise.reject(new Error('this desktop has no keyring'));
  const asked = signIn.openLoginWindow();
  // The rejection can come while the dashboard step is still awaited, and without a handler Node
  // would treat it as unhandled.
  asked.catch(() => {}); // it is awaited below
  await signInAtDashboard();
  await expect(asked).rejects.toThrow('no keyring');
  expect(desktop.messages).toEqual([expect.stringContaining('Reason: this desktop has no keyring.')]);
});

test('a sign-in without a display returns false', async () => {
  // Loaded here and not at the top, because the modules were reset: an earlier import would give a
  // different class, which instanceof does not recognise.
  const { NoDisplayError } = await import('../../src/shell/types.js');
  desktop.windows.open = () => Promise.reject(new NoDisplayError());
  expect(await signIn.openLoginWindow()).toBe(false);
});

test('waiting for the browser ends with null after the time limit', async () => {
  const listener = await signIn.startLoopbackListener('state', 20);
  // A time limit is an ordinary end and gives null instead of an error. The listener is still
  // closed by the caller.
  expect(await listener.code).toBeNull();
  listener.close();
});
