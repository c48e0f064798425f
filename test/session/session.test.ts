/*
 * Checks how the agent keeps, renews and gives up its session while the backend, the keychain or
 * the user gets in the way. Each test has its own backend, fake shell and freshly loaded session
 * modules. Most tests let the backend place a session directly in the fake keychain, so no window
 * is involved, and then set faults or replace keychain functions. They judge the result by the
 * returned values, the stored secrets, the requests that the backend received and the calls of the
 * listeners. BACKEND_URL and the shell must be in place before the session modules are loaded.
 */
import { format } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { FakeShell } from '../../src/shell/fake.js';
import { createFakeShell } from '../../src/shell/fake.js';

let backend: Backend;
let desktop: FakeShell;
let auth: typeof import('../../src/session/auth.js');
let api: typeof import('../../src/session/api.js');
let deadCalls: boolean[];

beforeEach(async () => {
  backend = await startBackend();
  // The answer repeats the account and the id, so a test can see as whom a request was accepted
  // and that answers are not mixed up.
  backend.route('GET /things/:id', ({ account, params }) => ({ body: { account, id: params.id } }));
  process.env.BACKEND_URL = backend.url;
  desktop = createFakeShell();
  await restart();
});

afterEach(() => backend.close());

/** Starts the agent anew on the same keychain. */
async function restart() {
  // Clearing the module cache gives the session modules empty state, as in a new process, while
  // the keychain in desktop survives. The shell has to be set again because its module is new too.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  auth = await import('../../src/session/auth.js');
  api = await import('../../src/session/api.js');
  deadCalls = [];
  auth.setAuthDeadListener((dead) => deadCalls.push(dead));
}

const refreshes = () => backend.received('POST /auth/refresh').length;
/**
 * Gives undefined when the keychain has no such entry.
 */
const stored = (account: string) => desktop.secrets.get(`Trevik Agent/${account}`);

test('50 concurrent requests with an expired token share one refresh, even when a 401 arrives late', async () => {
  await backend.session.signIn(desktop.keychain);
  backend.session.expireAccessTokens();
  // The first call carries an expired token, so the account is null. Its 401 is held back until
  // the other 49 requests have been refused and repeated, which makes 98. By then the refresh is
  // over, and a second one at this point would be the error that the test looks for. The repeated
  // call has an account and succeeds.
  const refuseLate = async ({ account }: { account: string | null }) => {
    if (account !== null) return {};
    await vi.waitFor(() => expect(backend.received('GET /things/:id')).toHaveLength(98));
    return { status: 401 };
  };
  backend.route('GET /late', refuseLate, { open: true });
  const paths = Array.from({ length: 49 }, (_, id) => `/things/${id}`);
  const answers = await Promise.all([...paths, '/late'].map((path) => api.getApiClient().get(path)));
  expect(answers.map(({ status }) => status)).toEqual(Array(50).fill(200));
  expect(answers[7]?.data).toEqual({ account: 'ann', id: '7' });
  expect(refreshes()).toBe(1);
  expect(backend.received('GET /things/:id')).toHaveLength(98);
});

test('repeats a request with its body once after a 401, and reports other failures immediately', async () => {
  await backend.session.signIn(desktop.keychain);
  backend.route('POST /things', ({ body }) => ({ body }));
  backend.session.expireAccessTokens();
  // The letter outside ASCII shows that the body survives the repetition unchanged.
  expect((await api.getApiClient().post('/things', { a: 'ö' })).data).toEqual({ a: 'ö' });

  backend.setFault('POST /things', { status: 401 });
  await expect(api.getApiClient().post('/things', {})).rejects.toThrow('401');
  // Two requests come from the expired token, one refused and one repeated. The lasting 401 adds
  // another two, so a second refusal is not followed by a third attempt.
  expect(backend.received('POST /things')).toHaveLength(4);

  const before = refreshes();
  for (const fault of [{ status: 404 }, { status: 500 }, 'down'] as const) {
    backend.setFault('POST /things', fault);
    await expect(api.getApiClient().post('/things', {})).rejects.toThrow();
  }
  // Only a 401 leads to a refresh; a missing page, a server error or a lost connection must not
  // cost one.
  expect(refreshes()).toBe(before);
});

test('a web page with status 200 counts as no answer, but an empty answer is one', async () => {
  await backend.session.signIn(desktop.keychain);
  const { failedStatus } = await import('../../src/session/http.js');
  backend.setFault('GET /things/:id', { body: '\n<!doctype html><h1>Back soon</h1>' });
  const failure = await api
    .getApiClient()
    .get('/things/1')
    .catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  // Null although the status was 200: for the callers this failure looks like a backend that could
  // not be reached.
  expect(failedStatus(failure)).toBeNull();
  backend.setFault('GET /things/:id', { body: '' });
  expect((await api.getApiClient().get('/things/1')).status).toBe(200);
});

test('sends a request that is for an account only while that account is signed in', async () => {
  await backend.session.signIn(desktop.keychain);
  backend.route('POST /report', () => ({}));
  const report = (account: string) => api.getApiClient().post('/report', {}, { account });
  const whoIsIn = () => ['ann', 'bob'].filter(auth.isSignedInAs);
  expect(whoIsIn()).toEqual(['ann', 'bob']); // unknown until the keychain has answered
  await report('ann');
  // The agent itself refuses the request. The count below shows that the backend received only the
  // report for ann.
  await expect(report('bob')).rejects.toThrow('another account');
  expect(backend.received('POST /report')).toHaveLength(1);
  expect(whoIsIn()).toEqual(['ann']);
  await auth.clearToken();
  expect(whoIsIn()).toEqual([]);
});

test('sends no credentials when a request is redirected to another host', async () => {
  await backend.session.signIn(desktop.keychain);
  const elsewhere = await startBackend();
  elsewhere.route('GET /moved', () => ({ body: {} }), { open: true });
  backend.setFault('GET /things/:id', { status: 302, headers: { location: `${elsewhere.url}/moved` } });
  await api.getApiClient().get('/things/1', { headers: { 'X-Agent-Credential': 'secret' } });
  // This proves that the header was really sent to the first backend; otherwise its absence at the
  // second would mean nothing.
  expect(backend.requests[0]?.headers).toHaveProperty('x-agent-credential');
  // Node gives header names in lower case, so the pattern needs no other spelling.
  expect(Object.keys(elsewhere.requests[0]?.headers ?? {})).not.toEqual(
    expect.arrayContaining([expect.stringMatching(/authorization|credential/)]),
  );
  await elsewhere.close();
});

test('stays signed in when the agent is killed between storing the two refreshed tokens', async () => {
  await backend.session.signIn(desktop.keychain);
  // Without the recorder credentials, the session can only be saved by the refresh token.
  backend.session.credentials.clear();
  backend.session.expireAccessTokens();
  const write = desktop.keychain.set;
  // Storing the access token never finishes, which leaves the keychain as a killed process would:
  // a new refresh token next to an old access token.
  desktop.keychain.set = (service, account, secret) =>
    account === 'jwt' ? new Promise(() => {}) : write(service, account, secret);
  const old = stored('refresh_token');
  // Not awaited, because this refresh can never end.
  void auth.refreshToken();
  // The new refresh token has to be written although the other write hangs. If the access token
  // were stored first and awaited, this wait would fail.
  await vi.waitFor(() => expect(stored('refresh_token')).not.toBe(old));

  desktop.keychain.set = write;
  await restart();
  // The new instance finds the expired access token and must renew it with the refresh token that
  // was stored last.
  expect(await auth.validateOrRefresh()).toBe(true);
  expect(await auth.validateToken()).toBe(true);
});

test('stays signed in while the keyring is locked and cannot store the renewed session', async () => {
  await backend.session.signIn(desktop.keychain);
  backend.session.expireAccessTokens();
  const write = desktop.keychain.set;
  desktop.keychain.set = async (...entry) => {
    await write(...entry); // a desktop's keychain remembers the secret as well
    throw new Error('the keyring did not open in time');
  };
  // The backend has already renewed the session, so a failed write must not turn the refresh into
  // a failure.
  expect(await auth.refreshToken()).toBe(true);
  expect(await auth.validateToken()).toBe(true);
  desktop.keychain.set = write;
});

test('gets a new session with the recorder credential when the session was revoked', async () => {
  await backend.session.signIn(desktop.keychain);
  backend.session.revokeSessions();
  // With the session revoked, the agent has to ask for a new one with its credential. A 503 is no
  // verdict on that credential, so it must stay stored for the next attempt.
  backend.setFault('POST /api/auth/agent-session', { status: 503 });
  expect(await auth.refreshToken()).toBe(false);
  expect(stored('agent_credential')).toBeDefined();
  backend.setFault('POST /api/auth/agent-session', null);
  expect(await auth.refreshToken()).toBe(true);
  expect(await auth.validateToken()).toBe(true);

  backend.session.revokeSessions();
  // Now the backend no longer knows the credential. This is a real refusal, after which the stored
  // copy is deleted.
  backend.session.credentials.clear();
  expect(await auth.refreshToken()).toBe(false);
  expect(stored('agent_credential')).toBeUndefined();
});

test('deletes a refused recorder credential, but not a newer one', async () => {
  await backend.session.signIn(desktop.keychain);
  const credential = stored('agent_credential') ?? '';
  // The caller passes the credential that was refused. Only an equal stored value is deleted, so a
  // credential stored in the meantime survives a late refusal.
  await auth.forgetRejectedAgentCredential('the one before');
  expect(stored('agent_credential')).toBe(credential);
  await auth.forgetRejectedAgentCredential(credential);
  expect(stored('agent_credential')).toBeUndefined();
});

test('reports a dead session once after three refusals in a row, and its recovery after the next success', async () => {
  await backend.session.signIn(desktop.keychain);
  // An unreachable backend, a gateway error, an answer without tokens and a rate limit all fail
  // the refresh, but say nothing about the session. The counter therefore stays at 0.
  for (const fault of ['down', { status: 502 }, { status: 200, body: {} }, { status: 429 }] as const) {
    backend.setFault('*', fault); // these answers do not count as refusals
    expect(await auth.refreshToken()).toBe(false);
  }
  expect(auth.getConsecutiveRefreshFailures()).toBe(0);
  backend.setFault('*', { status: 403 });
  // The third refusal reports the dead session. The fourth shows that the listener is not called
  // again while the state is the same.
  for (let i = 0; i < 4; i += 1) expect(await auth.refreshToken()).toBe(false);
  expect(deadCalls).toEqual([true]);
  expect(auth.isAuthDead()).toBe(true);
  backend.setFault('*', null);
  // Older backends return only an access token, under another name.
  backend.setFault('POST /auth/refresh', { body: { token: 'eyJnew.token.x' } });
  const kept = stored('refresh_token');
  expect(await auth.refreshToken()).toBe(true);
  // When the answer has no refresh token, the stored one must be kept, or the next refresh would
  // have nothing to send.
  expect([stored('jwt'), stored('refresh_token')]).toEqual(['eyJnew.token.x', kept]);
  expect(deadCalls).toEqual([true, false]);
  expect(auth.getConsecutiveRefreshFailures()).toBe(0);
});

test('a session that the backend refused for some time works again after the next accepted request', async () => {
  await backend.session.signIn(desktop.keychain);
  backend.setFault('*', { status: 401 });
  // Three requests are enough, since each refused one also tries a refresh that is refused.
  for (let attempt = 0; attempt < 3; attempt += 1)
    await expect(api.getApiClient().get('/things/1')).rejects.toThrow();
  backend.setFault('*', null);
  await api.getApiClient().get('/things/2');
  await vi.waitFor(() => expect(deadCalls).toEqual([true, false]));
});

test('uses the stored session when a locked keyring is opened later', async () => {
  await backend.session.signIn(desktop.keychain);
  const read = desktop.keychain.get;
  desktop.keychain.get = () => Promise.reject(new Error('the keyring is locked'));
  // Failed reads of the keychain do count, unlike a backend that is down: three of them report a
  // dead session.
  for (let attempt = 0; attempt < 3; attempt += 1) expect(await auth.refreshToken()).toBe(false);
  desktop.keychain.get = read;
  expect(await auth.validateOrRefresh()).toBe(true);
  expect(deadCalls).toEqual([true, false]);
  expect(auth.isAuthDead()).toBe(false);
  // The stored access token is still valid, so reading it is enough. The zero also covers the
  // three attempts above, which had no token to send.
  expect(refreshes()).toBe(0);
});

test('sends no request when nobody has ever signed in', async () => {
  expect(await auth.validateOrRefresh()).toBe(false);
  expect(auth.hasStoredSignIn()).toBe(false);
  // Without stored tokens there is nothing to ask the backend, not even for a validation.
  expect(backend.requests).toEqual([]);
});

test.each(['request', 'refresh'] as const)(
  'a start that the backend refused counts as signed out until the first successful %s',
  async (sign) => {
    await backend.session.signIn(desktop.keychain);
    backend.setFault('*', { status: 403 });
    expect(await auth.validateOrRefresh()).toBe(false);
    backend.setFault('*', null);
    if (sign === 'request') await api.getApiClient().get('/things/1');
    else await auth.refreshToken();
    await api.getApiClient().get('/things/2');
    // A single refusal at the start is below the limit of three, so true is never reported. The
    // recovery is reported once, by the first success, and the second request adds nothing.
    expect(deadCalls).toEqual([false]);
  },
);

test('recovers the session at the next request when the keyring is unlocked long after the start', async () => {
  await backend.session.signIn(desktop.keychain);
  const read = desktop.keychain.get;
  desktop.keychain.get = () => Promise.reject(new Error('locked'));
  expect(await auth.validateOrRefresh()).toBe(false);
  // The failed start and these two requests make the three failures after which the session is
  // reported dead.
  for (const id of [1, 2]) await expect(api.getApiClient().get(`/things/${id}`)).rejects.toThrow('401');
  expect(deadCalls).toEqual([true]);
  desktop.keychain.get = read;
  await api.getApiClient().get('/things/3');
  expect(deadCalls).toEqual([true, false]);
  expect(auth.isAuthDead()).toBe(false);
});

test('discards the result of a refresh when the user signs out or in meanwhile', async () => {
  await backend.session.signIn(desktop.keychain);
  // The delay leaves time to sign out, and later to sign in, while the answer is under way. The
  // fault stays set for both halves of the test.
  backend.setFault('POST /auth/refresh', { delayMs: 100 });
  const overtaken = auth.refreshToken();
  await vi.waitFor(() => expect(refreshes()).toBe(1));
  const signOut = auth.clearToken();
  // A refresh that begins during the sign-out must fail as well, or it could bring the session
  // back.
  const during = auth.refreshToken();
  await signOut;
  expect(await Promise.all([overtaken, during])).toEqual([false, false]);
  // The late answer contained new tokens. Nothing of them may reach the keychain after the
  // sign-out.
  expect([...desktop.secrets]).toEqual([]);
  expect(backend.session.credentials.size).toBe(0);

  await backend.session.signIn(desktop.keychain);
  const late = auth.refreshToken();
  // The count is 2 and not 3, so the refresh during the sign-out has sent no request.
  await vi.waitFor(() => expect(refreshes()).toBe(2));
  const fresh = { accessToken: 'eyJbob.new.x', refreshToken: 'refresh-of-bob', agentCredential: null };
  await auth.storeSession(fresh);
  expect(await late).toBe(false);
  // The comparison covers the whole keychain: the tokens of the overtaken refresh are not there,
  // and neither is the recorder credential of the earlier session, as the new one has none.
  expect(Object.fromEntries(desktop.secrets)).toEqual({
    'Trevik Agent/jwt': fresh.accessToken,
    'Trevik Agent/refresh_token': fresh.refreshToken,
  });
  // A discarded result is no refusal and must not bring the session closer to being reported dead.
  expect(auth.getConsecutiveRefreshFailures()).toBe(0);
});

test('signing out deletes all credentials while the backend is down, and fails when the keychain keeps one', async () => {
  await backend.session.signIn(desktop.keychain);
  const remove = desktop.keychain.delete;
  desktop.keychain.delete = async (service, account) => {
    if (account === 'refresh_token') throw new Error('locked');
    await remove(service, account);
  };
  backend.setFault('*', 'down');
  // The caller must learn that a secret is still stored. A second sign-out, once the keychain
  // works, removes the rest.
  await expect(auth.clearToken()).rejects.toThrow('locked');
  desktop.keychain.delete = remove;
  await auth.clearToken();
  expect(desktop.secrets.size).toBe(0);
});

test('signing out deletes the credentials and shows it before the backend has answered', async () => {
  await backend.session.signIn(desktop.keychain);
  let answer = () => {};
  // The answer function is replaced only when the backend handles the request. That is why the
  // test waits for the request before it calls answer; an earlier call would do nothing, and the
  // sign-out would hang.
  const held = () => new Promise<object>((resolve) => (answer = () => resolve({})));
  backend.route('POST /api/auth/agent-session/revoke', held, { open: true });
  let over = false;
  const signOut = auth.clearToken().then(() => {
    over = true;
  });
  await vi.waitFor(() => expect(desktop.secrets.size).toBe(0));
  await vi.waitFor(() => expect(deadCalls).toEqual([true]));
  // The secrets are gone and the listener has been told, yet clearToken still waits for the
  // backend.
  expect(over).toBe(false);
  await vi.waitFor(() => expect(backend.received('POST /api/auth/agent-session/revoke')).toHaveLength(1));
  answer();
  await signOut;
});

test('after a sign-out the services forget the account, then the sign-in window opens; a lost session changes nothing', async () => {
  const account = await import('../../src/session/account.js');
  const heard: string[] = [];
  const note = (name: string) => ({
    name,
    // Noting the number of open windows shows whether a listener ran before the sign-in window
    // appeared.
    run: () => heard.push(`${name}, ${desktop.openWindows.length} windows`),
  });
  // Placed between the other two, it shows that a failing listener does not keep the later ones
  // from running.
  const fail = { name: 'failure', run: () => Promise.reject(new Error('no router')) };
  account.setAccountListeners({
    signedIn: [],
    sessionRestored: [],
    signedOut: [note('first'), fail, note('last')],
    sessionChanged: (isSignedIn) => heard.push(`signed in: ${isSignedIn}`),
  });
  await backend.session.signIn(desktop.keychain);
  backend.setFault('*', { status: 403 });
  for (let i = 0; i < 3; i += 1) await auth.refreshToken();
  // Three refusals only report the lost session. The listeners for a sign-out, which make the
  // services forget the account, must not run.
  expect(heard).toEqual(['signed in: false']);
  await account.signOutNow();
  expect(heard.slice(1)).toEqual(['signed in: false', 'first, 0 windows', 'last, 0 windows']);
  await vi.waitFor(() => expect(desktop.openWindows).toHaveLength(1));
});

test.each([
  ['signed in', true],
  ['never signed in', false],
])(
  'waits for the password of the keyring before it asks a user who is %s to sign in',
  async (_, hasSession) => {
    if (hasSession) await backend.session.signIn(desktop.keychain);
    const account = await import('../../src/session/account.js');
    const heard: boolean[] = [];
    const sessionChanged = (isSignedIn: boolean) => void heard.push(isSignedIn);
    account.setAccountListeners({ signedIn: [], sessionRestored: [], signedOut: [], sessionChanged });
    // While the password dialog is open, the session is unknown rather than lost. Even three
    // refreshes then report nothing, the user still counts as signed in, and no window opens.
    desktop.setKeyring('asking');
    await account.checkSession();
    for (let i = 0; i < 3; i += 1) await auth.refreshToken();
    expect([account.isSignedIn(), heard, desktop.openWindows]).toEqual([true, [], []]);

    desktop.setKeyring('locked'); // the user has closed the dialog
    await vi.waitFor(() => expect(heard).toEqual([false]));
    // A closed dialog is reported as signed out, but does not open the sign-in window by itself.
    expect([auth.isKeyringLocked(), desktop.openWindows]).toEqual([true, []]);

    account.signIn(); // asks for the password again, which the user types now
    // Once the keyring is open, a stored session is simply used again and reported with true. Only
    // a user without one gets the sign-in window.
    await vi.waitFor(() => expect(desktop.openWindows).toHaveLength(hasSession ? 0 : 1));
    await vi.waitFor(() => expect(heard).toEqual(hasSession ? [false, true] : [false]));
    expect(auth.isKeyringLocked()).toBe(false);
  },
);

test('a user who signs out is never told that nobody has signed in yet', async () => {
  const account = await import('../../src/session/account.js');
  const firstTimes: boolean[] = [];
  account.setAccountListeners({
    ...{ signedIn: [], sessionRestored: [], signedOut: [] },
    // Records isFirstTime only for reports of being signed out, because the right side runs only
    // when isSignedIn is false.
    sessionChanged: (isSignedIn, isFirstTime) => void (isSignedIn || firstTimes.push(isFirstTime)),
  });
  for (const name of ['ann', 'bob']) {
    await auth.storeSession({ accessToken: `eyJ${name}.x.x`, refreshToken: name, agentCredential: null });
    await account.signOutNow();
    await auth.refreshToken(); // the next request of a service finds nothing to sign in with
  }
  // One report for each of the two sign-outs. The refresh afterwards adds none, and in particular
  // none that claims a first time.
  expect(firstTimes).toEqual([false, false]);
});

test('the error of a failed request contains no secret when it is printed or turned into JSON', async () => {
  await backend.session.signIn(desktop.keychain);
  // The backend repeats the refresh token in its answer, so an error that carried the response
  // body would give it away.
  backend.setFault('GET /things/:id', { status: 500, body: { echo: stored('refresh_token') } });
  const error: unknown = await api
    .getApiClient()
    .get('/things/1?key=hidden')
    .catch((reason) => reason);
  const http = await import('../../src/session/http.js');
  expect(http.failedStatus(error)).toBe(500);
  // Printing and JSON read an object in different ways, and nesting the error reaches it through
  // another object, so each way is tried.
  const texts = [format(error), format({ nested: [error] }), JSON.stringify({ nested: error })].join('\n');
  for (const secret of [stored('jwt'), stored('refresh_token'), 'Bearer', 'hidden'])
    expect(texts).not.toContain(secret);
});

// The account must be a text that is not empty, so a sub of 0 or "" gives null, as does a token
// without a readable middle part. The last row needs both base64url and UTF-8: the bytes C3 B1 3F,
// which are "ñ?", become "w7E_", and plain base64 has no underscore.
test.each([
  [undefined, null],
  ['', null],
  ['one', null],
  [`x.${btoa('{"sub":0}')}.x`, null],
  [`x.${btoa('{"sub":""}')}.x`, null],
  [`x.${Buffer.from('{"sub":"añ?~"}').toString('base64url')}.x`, 'añ?~'],
])('the account of the access token %j is %j', (token, account) => {
  expect(auth.jwtSub(token)).toBe(account);
});
