/*
 * Runs the HTTPS listener in front of a small local HTTP server and calls it from several source
 * addresses. A request passes the listener's checks of address, path and ticket before it reaches
 * the local server, whose handler a test may replace. Each test starts its own listener with the
 * options it needs, and the hook after it closes that listener and checks that no fatal error was
 * reported. The setup changes network interfaces, so it needs the ip command and the right to use
 * it.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import { Agent, request } from 'node:https';
import { connect } from 'node:net';
import { networkInterfaces } from 'node:os';
import type { TLSSocket } from 'node:tls';
import { connect as connectTls } from 'node:tls';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { mintTicket } from '../../household/backend/direct.js';
import { certFacts, generateP256, keyToPem, makeSelfSignedCert } from '../../src/services/away/directCert.js';
import type { DirectListener, DirectServerOptions } from '../../src/services/away/directServer.js';
import { startDirectServer } from '../../src/services/away/directServer.js';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { PROD_ORIGINS } from '../../src/services/viewers/browserOrigins.js';
import { probeAnswer } from '../../src/services/viewers/directTickets.js';

/**
 * Setup puts this address and the next on the loopback interface, so that a client can bind to
 * them and appear to the listener as a remote peer.
 */
const VIEWER = '198.51.100.7';
const STRANGER = '198.51.101.66';
const AT_HOME = '127.0.0.1';
const AT_HOME_V6 = '2a00:1:2:3::11';
const KEY = randomBytes(32);
const [DASHBOARD = ''] = PROD_ORIGINS;
const MEDIA = '/stream/45.1/playlist.m3u8';

const now = () => Math.floor(Date.now() / 1000);
/**
 * By default the ticket is valid for 60 seconds and only from VIEWER. A test overrides single
 * claims, or passes another key to get a signature that does not fit.
 */
const ticket = (claims = {}, key = KEY) =>
  mintTicket(key, { u: 'viewer', d: 'me', s: 'direct', e: now() + 60, a: VIEWER, ...claims });
const bearer = (value: string) => ({ authorization: `Bearer ${value}` });

let local: Server;
/** Handles the requests to the local server. Tests can replace it. */
let serve: (req: IncomingMessage, res: ServerResponse) => void;
let listener: DirectListener;
/**
 * Read each time the listener asks for credentials, so a test can withdraw them while it runs.
 */
let armed: boolean;
const onFatal = vi.fn();
const onBlocked = vi.fn();
const onActivity = vi.fn();

async function newPair(): Promise<{ keyPem: string; certPem: string }> {
  const key = generateP256();
  return { keyPem: keyToPem(key), certPem: await makeSelfSignedCert(key, ['recorder.invalid']) };
}

/**
 * Port 0 lets the system choose a free port, which the helpers read from listener.port. The
 * options are spread last, so they can replace any default.
 */
async function start(options: Partial<DirectServerOptions> = {}): Promise<void> {
  listener = await startDirectServer({
    port: 0,
    ...(await newPair()),
    getCredentials: () => (armed ? { deviceKey: KEY, deviceId: 'me' } : { deviceKey: null, deviceId: null }),
    onFatal,
    onBlocked,
    onActivity,
    ...options,
  });
}

interface Question {
  from?: string;
  method?: string;
  headers?: Record<string, string>;
  agent?: Agent;
}

/**
 * Sends one request and reads the whole body. Without an agent each call gets a connection of its
 * own. If the listener drops the connection, once rejects, or the loop over the body throws when
 * that happens midway, so tests can expect a rejection.
 */
async function ask(path: string, { from = VIEWER, agent, ...options }: Question = {}) {
  // The target must have the address family of the source, because a socket bound to an IPv6
  // address cannot reach an IPv4 one.
  const to = { host: from.includes(':') ? '::1' : '127.0.0.1', port: listener.port, path };
  const asked = request({
    ...to,
    ...options,
    agent: agent ?? false,
    localAddress: from,
    rejectUnauthorized: false,
  });
  const [answer]: IncomingMessage[] = await once(asked.end(), 'response');
  const body: Buffer[] = [];
  for await (const chunk of answer ?? []) body.push(chunk);
  return { status: answer?.statusCode, headers: answer?.headers ?? {}, body: Buffer.concat(body).toString() };
}

const status = async (path: string, question?: Question) => (await ask(path, question)).status;

/**
 * Opens a TLS connection that sends nothing by itself, for tests of idle, silent or hand-written
 * traffic.
 */
async function openTls(from = VIEWER): Promise<TLSSocket> {
  const raw = connect({ host: '127.0.0.1', port: listener.port, localAddress: from });
  const socket = connectTls({ socket: raw, rejectUnauthorized: false });
  // Without a permanent handler, a reset after the handshake would be thrown as an uncaught
  // exception. A failure during the handshake still rejects through once.
  socket.on('error', () => {});
  await once(socket, 'secureConnect');
  return socket;
}

beforeAll(async () => {
  const ip = (command: string) => execFileSync('ip', command.split(' '));
  for (const address of [VIEWER, STRANGER]) ip(`address add ${address}/32 dev lo`);
  // A veth interface gets a carrier only when both of its ends are up, so home1 exists just as the
  // other end.
  ip('link add home0 type veth peer name home1');
  // nodad skips the check for duplicate addresses, which would otherwise delay the use of a new
  // IPv6 address. Both addresses lie in the same /64, so the second looks like a neighbour in the
  // home network.
  for (const address of ['2a00:1:2:3::10', AT_HOME_V6]) ip(`address add ${address}/64 dev home0 nodad`);
  for (const name of ['home0', 'home1']) ip(`link set ${name} up`);
  await vi.waitUntil(() => networkInterfaces().home0);
  // Looks up serve for each request, so a replacement takes effect without a restart of this
  // server.
  local = createServer((req, res) => serve(req, res));
  await once(local.listen(LOCAL_PORT, '127.0.0.1'), 'listening');
});
afterAll(() => void local.close());
beforeEach(() => {
  armed = true;
  // Echoes the URL and headers that arrived, so a test can see what the listener passed on.
  serve = (req, res) =>
    void res
      .writeHead(200, { 'access-control-allow-origin': '*', 'x-from': 'local' })
      .end(JSON.stringify({ url: req.url, headers: req.headers }));
});
// Closing comes first so that errors during it are seen too, and the counts are cleared last
// because the check needs them. A test may have closed the listener already, so close must
// tolerate a second call.
afterEach(async () => {
  await listener.close();
  expect(onFatal).not.toHaveBeenCalled();
  vi.clearAllMocks();
});

test('forwards a request with a valid ticket, with the allowed headers and parameters only', async () => {
  await start();
  const headers = {
    ...bearer(ticket()),
    range: 'bytes=5-9',
    cookie: 'a=b',
    'x-trevik-path': 'cloud',
    origin: DASHBOARD,
  };
  const answer = await ask(`${MEDIA}?quality=720p&x=1`, { headers });
  // The local server answers with a wildcard origin, and the listener must replace it with the one
  // origin that asked.
  expect(answer).toMatchObject({
    status: 200,
    headers: { 'x-from': 'local', 'access-control-allow-origin': DASHBOARD, vary: 'Origin' },
  });
  // toEqual makes any extra header fail: the ticket, the cookie, the origin and x=1 are gone, and
  // the claimed path "cloud" has become "direct".
  expect(JSON.parse(answer.body)).toEqual({
    url: `${MEDIA}?quality=720p`,
    headers: {
      range: 'bytes=5-9',
      'x-trevik-path': 'direct',
      host: `127.0.0.1:${LOCAL_PORT}`,
      connection: 'close',
    },
  });
  // With a scheme other than Bearer the ticket is taken from dt. An unknown origin does not stop
  // the request, it only gets no permission header, so a browser keeps the answer from the page.
  const other = await ask(`${MEDIA}?dt=${ticket()}`, {
    headers: { authorization: 'Basic x', origin: 'https://evil.example' },
  });
  expect(other.status).toBe(200);
  expect(other.headers).not.toHaveProperty('access-control-allow-origin');
});

test('answers every invalid ticket with the same empty 401', async () => {
  await start();
  const answers = [];
  // Each key is the name under which the listener counts that refusal. The reason appears in the
  // statistics only, not in the answer.
  for (const [reason, headers] of Object.entries({
    missing: {},
    bad_signature: bearer(ticket({}, randomBytes(32))),
    expired: bearer(ticket({ e: now() - 60 })),
    wrong_device: bearer(ticket({ d: 'other' })),
    wrong_address: bearer(ticket({ a: STRANGER })),
  })) {
    // The date is left out because it may change between two requests.
    const { date: _, ...answer } = (await ask(`${MEDIA}?x=1`, { headers })).headers;
    answers.push(answer);
    expect(listener.stats().rejected, reason).toMatchObject({ [reason]: 1 });
  }
  // An empty Bearer value is still taken as the ticket and refused. There is no second try with
  // the valid one in dt.
  expect(await status(`${MEDIA}?dt=${ticket()}`, { headers: { authorization: 'Bearer ' } })).toBe(401);
  expect(new Set(answers.map((answer) => JSON.stringify(answer)))).toHaveLength(1);
  armed = false;
  expect(await status(MEDIA, { headers: bearer(ticket()) })).toBe(401);
  expect(onActivity).not.toHaveBeenCalled();
});

// The ticket is valid in each row, so only method and path decide. A wrong method on a listed path
// gives 404 like an unlisted path, and the probe needs its parameter n.
test.each([
  ['GET', '/stream/45.1/raw.ts', 404],
  ['GET', '/health', 404],
  ['POST', MEDIA, 404],
  ['OPTIONS', MEDIA, 204],
  ['OPTIONS', '/health', 404],
  ['GET', '/direct/probe', 400],
  ['GET', `/direct/probe?n=${'a'.repeat(16)}`, 200],
])('%s %s with a ticket is answered with %i', async (method, path, expected) => {
  await start();
  expect(await status(path, { method, headers: bearer(ticket()) })).toBe(expected);
});

test('answers the check of the backend while direct access is allowed', async () => {
  await start();
  const path = `/direct/probe?n=${'a'.repeat(16)}`;
  // No ticket is sent. The answer depends on the device key and on n, so the backend can tell that
  // the right device replied.
  expect((await ask(path)).body).toBe(probeAnswer(KEY, 'a'.repeat(16)));
  armed = false;
  expect(await status(path)).toBe(404);
});

test('blocks an address after ten forged tickets, but never one in the home network', async () => {
  await start({ extraExemptAddresses: () => [null, VIEWER] });
  // STRANGER keeps one connection open through all its attempts, which later shows the difference
  // between an existing connection and a new one.
  const agent = new Agent({ keepAlive: true });
  for (const from of [AT_HOME, AT_HOME_V6, VIEWER, STRANGER])
    for (let n = 0; n < 10; n++)
      expect(
        await status(MEDIA, {
          from,
          headers: bearer(`v1.${n}.x`),
          agent: from === STRANGER ? agent : undefined,
        }),
      ).toBe(401);
  expect(onBlocked).toHaveBeenCalledOnce();
  // The connection from before the block still gets an answer with the waiting time, while a new
  // one is cut off without any.
  const blocked = await ask(MEDIA, { from: STRANGER, agent });
  expect(blocked.status).toBe(429);
  expect(Number(blocked.headers['retry-after'])).toBeGreaterThan(3500);
  agent.destroy();
  await expect(ask(MEDIA, { from: STRANGER })).rejects.toThrow(/ECONNRESET|socket hang up|disconnected/);
  for (const from of [AT_HOME, AT_HOME_V6, VIEWER])
    expect(await status(MEDIA, { from, headers: bearer(ticket()) })).toBe(200);
  // The 12 attempts are the ten forged tickets of STRANGER, the request answered with 429 and the
  // refused connection. The thirty from exempt addresses are not counted.
  expect(listener.stats()).toMatchObject({
    blockedAttemptsToday: 12,
    blockedSources: 1,
    refusedConnections: 1,
  });
});

test('limits one address to 8 connections and 60 requests at once', async () => {
  await start();
  const open = await Promise.all(Array.from({ length: 8 }, () => openTls()));
  await expect(openTls()).rejects.toThrow();
  // Another address still gets through to the ticket check, so the limit holds for each address
  // separately.
  expect(await status(MEDIA, { from: STRANGER })).toBe(401);
  open[0]?.destroy();
  // The listener notices a closed connection a little later, so opening a new one is retried until
  // it succeeds.
  await vi.waitFor(() => openTls());
  for (const socket of open) socket.destroy();

  // One socket sends the 90 requests one after another, so the limit on connections plays no part.
  // The home address is exempt from blocking but not from this limit.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const answers = await Promise.all(
    Array.from({ length: 90 }, () => status(MEDIA, { from: AT_HOME, agent })),
  );
  expect(answers.at(0)).toBe(401);
  expect(answers).toContain(429);
  agent.destroy();
});

// Both browsers use the address VIEWER and may open 12 connections together, more than the 8
// allowed to an address without a ticket. Their valid tickets must lift that limit.
test('serves two browsers behind one router, which open six connections each', async () => {
  await start();
  // The delay keeps connections busy, so that the agents really open several.
  serve = (_, res) => void setTimeout(() => res.end('picture'), 20);
  const browser = async () => {
    const agent = new Agent({ keepAlive: true, maxSockets: 6 });
    const headers = bearer(ticket());
    const first = await status(MEDIA, { headers, agent });
    const pictures = Array.from({ length: 20 }, () => status('/library/film/thumb.jpg', { headers, agent }));
    const answers = await Promise.all(pictures);
    agent.destroy();
    return [first, ...answers];
  };
  const answers = await Promise.all([browser(), browser()]);
  expect(answers.flat().filter((answer) => answer !== 200)).toEqual([]);
});

test('closes a silent connection for a new one when there are too many, but never that of a viewer', async () => {
  await start({ maxSockets: 4 });
  const viewer = { headers: bearer(ticket()), agent: new Agent({ keepAlive: true, maxSockets: 1 }) };
  expect(await status(MEDIA, viewer)).toBe(200);
  // Together with the viewer's connection these three fill all 4 places, so the next request needs
  // one of them.
  const silent = await Promise.all([STRANGER, STRANGER, AT_HOME].map((from) => openTls(from)));
  // The wait begins before the request that causes the closing, otherwise the event could be
  // missed.
  const closed = once(silent[0] ?? viewer.agent, 'close');
  const other = { from: AT_HOME, headers: viewer.headers, agent: new Agent({ keepAlive: true }) };
  expect(await status(MEDIA, other)).toBe(200);
  await closed;
  await openTls(AT_HOME); // now all connections belong to viewers
  // Protection goes by address: the silent connections from AT_HOME count as a viewer's because a
  // valid ticket came from there, so no place can be freed for STRANGER.
  await expect(openTls(STRANGER)).rejects.toThrow();
  expect(await status(MEDIA, viewer)).toBe(200);
  expect(Object.values(viewer.agent.freeSockets)).toHaveLength(1);
  for (const { agent } of [viewer, other]) agent.destroy();
});

test('closes a connection with an incomplete request without an answer', async () => {
  // Node's HTTP server by itself answers a header timeout with status 408, but here not a single
  // byte may be sent.
  await start({ headersTimeoutMs: 100 });
  const half = await openTls();
  const received = vi.fn();
  half.on('data', received).write('GET /stream/45.1/pl');
  await once(half, 'close');
  expect(received).not.toHaveBeenCalled();
});

test('closes at once even with idle connections', async () => {
  // With a handshake limit of one hour, only close can end the connection that never starts TLS
  // within the test.
  await start({ handshakeTimeoutMs: 3_600_000 });
  const silent = connect({ host: '127.0.0.1', port: listener.port });
  await once(silent, 'connect');
  await openTls();
  await listener.close();
  await once(silent, 'close');
});

test('uses a new certificate for new connections, continues running transfers and counts them as activity', async () => {
  await start();
  let film: ServerResponse | undefined;
  // Keeps the response open, so the test decides when each piece is sent and when the transfer
  // ends.
  serve = (_, res) => {
    film = res;
    res.write('first ');
  };
  // Not awaited, because the transfer must still be running when the certificate changes.
  const transfer = ask(MEDIA, { headers: bearer(ticket()) });
  await vi.waitFor(() => expect(onActivity).toHaveBeenCalledTimes(2)); // for the request and for the first piece
  film?.write('second ');
  await vi.waitFor(() => expect(onActivity).toHaveBeenCalledTimes(3));
  const { keyPem, certPem } = await newPair();
  listener.setCertificate(keyPem, certPem);
  const socket = await openTls();
  expect(socket.getPeerCertificate().fingerprint256).toBe(certFacts(certPem).fingerprint256);
  film?.end('last');
  expect((await transfer).body).toBe('first second last');
});

test('cancels the local requests when the viewer disconnects, and answers 502 when the local server fails', async () => {
  await start();
  const cancelled = vi.fn();
  serve = (_, res) => void res.on('close', cancelled).write('endless');
  const viewer = await openTls();
  viewer.write(`GET ${MEDIA}?dt=${ticket()} HTTP/1.1\r\n\r\n`.repeat(2)); // the second waits for the first
  await vi.waitFor(() => expect(listener.stats().served).toBe(2));
  viewer.destroy();
  // Both local requests must end, also the second, whose answer was still waiting its turn.
  await vi.waitFor(() => expect(cancelled).toHaveBeenCalledTimes(2));

  // The local server fails before any header is sent, so the listener can still choose the status
  // 502.
  serve = (_, res) => void res.destroy();
  expect(await status(MEDIA, { headers: bearer(ticket()) })).toBe(502);
  // Destroying in the callback of write lets the first piece leave. The status is then already
  // sent, so the failure can only show as an aborted transfer.
  serve = (_, res) => void res.write('half', () => res.destroy());
  await expect(ask(MEDIA, { headers: bearer(ticket()) })).rejects.toThrow('aborted');
  // Served are the two cancelled requests and the half answer, but not the 502. The two errors are
  // the local failures. A viewer who leaves does not count as one.
  await vi.waitFor(() => expect(listener.stats()).toMatchObject({ served: 3, upstreamErrors: 2 }));
});

test('rejects when the port is in use', async () => {
  await start();
  await expect(
    startDirectServer({ port: listener.port, ...(await newPair()), getCredentials: vi.fn() }),
  ).rejects.toMatchObject({
    code: 'EADDRINUSE',
  });
});
