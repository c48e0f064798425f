/*
 * Checks whom the local server answers, by the caller's address, credential, origin, host name and
 * path header. The server runs in this process, and extra addresses on the loopback interface let
 * a request come from the home network or from outside without a second computer. The token is the
 * one in the user configuration, while tickets are minted here with the same key that the gate is
 * given before the server starts. The tests share one server, and the last one restarts it.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { mintTicket } from '../../household/backend/direct.js';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { getRecordingsDir } from '../../src/services/core/recordingsDir.js';
import { getLocalStreamToken } from '../../src/services/core/userConfig.js';
import { startLocalServer, stopLocalServer } from '../../src/services/server/localServer.js';
import { setDirectCredentials } from '../../src/services/viewers/callerGate.js';
import type { Question } from './client.js';
import { ask, open } from './client.js';

const SELF = '127.0.0.1';
/**
 * Linux answers for the whole loopback block, so this address needs no setup. It differs from the
 * address SELF and is treated like a caller in the home network.
 */
const NEIGHBOUR = '127.0.0.2';
const HOME = '192.168.77.5';
/**
 * Belongs to a block reserved for documentation, so no real host has it.
 */
const FOREIGN = '203.0.113.9';
const DASHBOARD = 'https://dashboard.trevik.invalid';
const KEY = randomBytes(32);
const TOKEN = getLocalStreamToken();

beforeAll(async () => {
  // A socket can only be bound to an address that an interface has. Adding them needs the right to
  // configure the network.
  for (const address of [HOME, FOREIGN]) execFileSync('ip', ['addr', 'add', `${address}/32`, 'dev', 'lo']);
  setDirectCredentials(() => ({ deviceKey: KEY, deviceId: 'me' }));
  startLocalServer();
  await vi.waitFor(() => ask('/health'));
});
afterAll(stopLocalServer);

const ticket = () => mintTicket(KEY, { u: 'v', d: 'me', s: 'direct', e: Date.now() / 1000 + 60, a: FOREIGN });

const bearer = (credential: string): Question => ({ headers: { authorization: `Bearer ${credential}` } });
const status = async (path: string, question?: Question) => (await ask(path, question)).status;

// Token and ticket do not replace each other: a foreign caller is refused even with the correct
// token, and a ticket does not help at home. The computer itself passes even with a ticket, which
// its neighbour address does not.
test.each([
  { from: SELF, none: 200, token: 200, ticket: 200 },
  { from: NEIGHBOUR, none: 401, token: 200, ticket: 401 },
  { from: HOME, none: 401, token: 200, ticket: 401 },
  { from: FOREIGN, none: 403, token: 403, ticket: 200 },
])('checks the credentials of a caller at $from', async ({ from, ...expected }) => {
  expect({
    none: await status('/health', { from }),
    token: await status('/health', { from, ...bearer(TOKEN) }),
    ticket: await status('/health', { from, ...bearer(ticket()) }),
  }).toEqual(expected);
  // A credential may also be in the query. The routes must never see it.
  const rightful = from === FOREIGN ? ticket() : TOKEN;
  // Without the token nothing is left of the query, so the route sees plain `/health`.
  expect(await status(`/health?token=${rightful}`, { from })).toBe(200);
  // Here `x=1` remains and matches no route. The 404 instead of 401 or 403 shows that the
  // credential was still accepted.
  expect(await status(`/health?token=${rightful}&x=1`, { from })).toBe(404);
});

test('uses the bearer token instead of the token in the query when both are sent', async () => {
  // A wrong bearer token is not rescued by the correct one in the query.
  expect(await status(`/health?token=${TOKEN}`, { from: HOME, ...bearer('wrong') })).toBe(401);
  // An empty bearer token counts as none, so the query decides.
  expect(await status(`/health?token=${TOKEN}`, { from: HOME, ...bearer('') })).toBe(200);
});

/**
 * All of these are sent with a valid token, so only the listed headers can cause a refusal. Where
 * a header is sent twice, its first value decides.
 */
const requests = [
  { what: 'a foreign page', headers: { origin: 'https://evil.example' }, expected: 403 },
  { what: 'a sandboxed page', headers: { origin: 'null' }, expected: 403 },
  { what: 'the dashboard', headers: { origin: DASHBOARD }, expected: 200 },
  {
    what: 'two origins, the first foreign',
    headers: { origin: ['https://evil.example', DASHBOARD] },
    expected: 403,
  },
  {
    what: 'two origins, the first allowed',
    headers: { origin: [DASHBOARD, 'https://evil.example'] },
    expected: 200,
  },
  { what: 'a foreign host name', headers: { host: `evil.example:${LOCAL_PORT}` }, expected: 421 },
  {
    what: 'a forwarder with a foreign origin',
    headers: { origin: 'x', 'x-trevik-path': 'relay' },
    expected: 200,
  },
  { what: 'a word that is no path', headers: { origin: 'x', 'x-trevik-path': 'lan' }, expected: 403 },
  {
    what: 'two paths, the first known',
    headers: { origin: 'x', 'x-trevik-path': ['relay', 'lan'] },
    expected: 200,
  },
];
test.each(requests.map((request) => [request.what, request.expected, request] as const))(
  'on this computer with a token, answers %s with %i',
  async (_what, _status, { headers, expected }) => {
    const answer = await ask(`/health?token=${TOKEN}`, { headers });
    expect(answer.status).toBe(expected);
    // The header is expected only on an accepted request that has an origin and did not come
    // through a forwarder. With two origins it names the dashboard alone, not the list that was
    // sent.
    const allowed = expected === 200 && 'origin' in headers && !('x-trevik-path' in headers);
    expect(answer.headers['access-control-allow-origin']).toBe(allowed ? DASHBOARD : undefined);
  },
);

test('requires the token from a media element of another website, even on this computer', async () => {
  const headers = { 'sec-fetch-site': 'cross-site' };
  // Browsers send no Origin when a media element loads without CORS, so this header is what
  // reveals the other website.
  expect(await status('/health', { headers })).toBe(401);
  expect(await status(`/health?token=${TOKEN}`, { headers })).toBe(200);
  expect(await status('/health', { headers: { 'sec-fetch-site': 'same-origin' } })).toBe(200);
  // For these host names browsers do not report the requesting website.
  for (const host of [`0.0.0.0:${LOCAL_PORT}`, '[::ffff:7f00:1]', hostname()]) {
    // Browsers send the Sec-Fetch headers only to addresses they regard as trustworthy, so their
    // absence proves nothing here and the token is required.
    expect(await status('/health', { headers: { host } }), host).toBe(401);
    expect(await status(`/health?token=${TOKEN}`, { headers: { host } })).toBe(200);
  }
  // A trailing dot, another loopback address and IPv6 still name this computer, so no token is
  // needed.
  for (const host of ['localhost.', '127.0.1.1', `[::1]:${LOCAL_PORT}`])
    expect(await status('/health', { headers: { host } }), host).toBe(200);
});

test('answers preflight requests without a credential, and allows more methods for one route', async () => {
  // Any other request from this address would need the token, so the 204 shows that preflight
  // requests are exempt.
  const preflight = { method: 'OPTIONS', from: HOME, headers: { origin: DASHBOARD } };
  const watch = await ask('/stream/5.1/breaks/watch?ttlSec=60', preflight);
  expect(watch).toMatchObject({
    status: 204,
    headers: {
      vary: 'Origin',
      'access-control-allow-origin': DASHBOARD,
      'access-control-allow-methods': 'GET, POST, DELETE, OPTIONS',
    },
  });
  const scan = await ask('/signal/scan', preflight);
  expect(scan.headers['access-control-allow-methods']).toBe('GET, OPTIONS');
  expect(await status('/signal/scan', { ...preflight, headers: { origin: 'https://evil.example' } })).toBe(
    403,
  );
});

test('answers malformed requests with 400 or 404 and keeps serving', async () => {
  const raw = (text: string) =>
    new Promise<string>((resolve, reject) => {
      // Writes the bytes directly, because an HTTP client would reject or correct such requests.
      // `end` closes only the sending side, so the answer can still arrive.
      const socket = connect(LOCAL_PORT, SELF, () => socket.end(text));
      let answer = '';
      socket.on('data', (chunk) => {
        answer += chunk;
      });
      // In `HTTP/1.1 404 Not Found` the characters 9 to 11 are the status.
      socket.on('close', () => resolve(answer.slice(9, 12))).on('error', reject);
    });
  const line = (target: string, rest = '') => `GET ${target} HTTP/1.1\r\nHost: localhost\r\n${rest}\r\n`;
  // `%E0%A4` is an incomplete UTF-8 sequence and a lone `%` is no escape, so decodeURIComponent
  // throws on both. `%2E%2E%2F` decodes to `../`. The header of 20,000 characters exceeds Node's
  // default limit of 16 KiB, and HTTP/1.0 requires no Host.
  for (const [text, expected] of [
    [line('//[::1/x'), '400'],
    [line('http://a:99999/'), '400'],
    [line('/stream/%E0%A4/stop'), '404'],
    [line('/stream/5.1/%2E%2E%2F%2E%2E%2Fx.ts'), '404'],
    [line('/library/%/thumb.jpg'), '404'],
    [line('*'), '404'],
    [line('/health', 'Bad Header\r\n'), '400'],
    [line('/health', `X: ${'x'.repeat(20_000)}\r\n`), '431'],
    ['GET /health HTTP/1.0\r\n\r\n', '200'],
    ['\0\0\0\r\n\r\n', '400'],
  ]) {
    expect(await raw(text ?? ''), text?.slice(0, 60)).toBe(expected);
  }
  expect(await status('/health')).toBe(200);
});

test('serves again after an immediate restart and finishes the responses in progress', async () => {
  // More than a connection buffers, so the response is unfinished when the server stops.
  const bytes = 64 * 1024 * 1024;
  writeFileSync(join(await getRecordingsDir(), 'one.ts'), Buffer.alloc(bytes));
  const recording = await open('/recording/one/one.ts');
  // Nothing waits for the port to be released, so starting must cope with a stop that is still
  // under way. The second start must do no harm either.
  stopLocalServer();
  startLocalServer();
  startLocalServer();
  await vi.waitFor(async () => expect(await status('/health')).toBe(200));
  expect(Buffer.concat(await recording.toArray()).length).toBe(bytes);
});
