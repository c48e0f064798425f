/** Tests the peer-to-peer server with real data channels. Each test chooses how the local server responds. */
import { execFile, fork } from 'node:child_process';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import { setTimeout } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { P2pPlayer, P2pPlayerOptions } from '../../household/away/p2pPlayer.js';
import { connectP2pPlayer, offerP2p } from '../../household/away/p2pPlayer.js';
import { createDirect, mintTicket } from '../../household/backend/direct.js';
import type { HomeNetwork } from '../../household/router/homeNetwork.js';
import { startHomeNetwork } from '../../household/router/homeNetwork.js';
import { resolveStunServers } from '../../src/services/away/p2pServer/stunServers.js';
import type { P2pServer, P2pServerOptions } from '../../src/services/away/p2pServer.js';
import { createP2pServer } from '../../src/services/away/p2pServer.js';

/**
 * Exercises a real peer-to-peer server over real data channels, while an HTTP server in this
 * process plays the local service that it forwards requests to. A test calls start() to create the
 * server, then connect(), which hands the player's offer straight to server.answer() without a
 * backend in between, and it assigns serve to choose the local response. server and serve are
 * shared by the whole module, so the tests must run one after another; afterEach closes the server
 * and puts echo back. The home network has to be up before the first connection, because no
 * candidates are found on loopback alone.
 */
const PLAYLIST = '/stream/5.1/playlist.m3u8';
const SEGMENT = '/recording/abc/seg_1.ts';
/** A STUN server that does not answer, and whose name needs no lookup. */
const STUN = ['stun:127.0.0.1:9'];
const backend = createDirect();
const ticket = backend.ticket();
/**
 * The server must count this ticket under bad_signature, unlike the expired and wrong-device
 * tickets that backend issues.
 */
const forged = mintTicket(Buffer.alloc(32), { u: 'stranger' });

type Serve = (req: IncomingMessage, res: ServerResponse) => void;
const echo: Serve = (req, res) => res.end(req.url);
let serve = echo;
/**
 * The wrapper reads serve again for each request, so a test can change the response while the
 * server keeps listening. Passing serve itself would fix the handler to echo.
 */
const localServer = createServer((req, res) => serve(req, res));
let home: HomeNetwork;
let server: P2pServer;

beforeAll(async () => {
  home = await startHomeNetwork(); // the library finds no candidates on loopback
  // Waiting for "listening" keeps the first forwarded request from arriving before the port is
  // bound. If the variable is unset, Number() gives NaN and listen() throws.
  await once(localServer.listen(Number(process.env.TREVIK_LOCAL_PORT), '127.0.0.1'), 'listening');
});
afterAll(async () => {
  localServer.close();
  await home.close();
});
afterEach(() => {
  // Some tests never call start(), and one closes the server itself, so this can meet an undefined
  // server or one that is already closed. close() therefore has to accept a second call.
  server?.close();
  serve = echo;
});

function start(options: Partial<P2pServerOptions> = {}): void {
  // The options come last, so a test can replace the two defaults too, as the test of refused
  // offers does with getCredentials.
  server = createP2pServer({ getCredentials: () => backend, gatherTimeoutMs: 100, ...options });
}

/**
 * Reads server only when the offer is ready, so start() must have run before. A refusal becomes an
 * exception with the error code as its message, which lets a test expect a rejection with "busy".
 * The group identifies the viewer for the limits per viewer and in the x-trevik-viewer header.
 */
function connect(group?: string, options?: P2pPlayerOptions): Promise<P2pPlayer> {
  return connectP2pPlayer(async (offer) => {
    const answer = await server.answer(offer, STUN, group);
    if (!answer.ok) throw new Error(answer.error);
    return answer.sdp;
  }, options);
}

/** Sends the offer of a player that does not connect afterwards. */
async function offerOnly(group: string): Promise<void> {
  // The answer is dropped, so the server keeps a peer that never connects but still takes up a
  // place.
  await server.answer((await offerP2p()).sdp, STUN, group);
}

test('forwards a request with its labels and without its ticket, and returns head, body and end in order', async () => {
  start();
  const player = await connect('group-of-one');
  let seen: IncomingMessage | undefined;
  serve = (req, res) => {
    seen = req;
    // Of these three headers only content-range may reach the player. The cookie and the CORS
    // header must be dropped on the way.
    res.writeHead(206, {
      'content-range': 'bytes 0-9/10',
      'set-cookie': 'a=b',
      'access-control-allow-origin': '*',
    });
    res.end('0123456789');
  };
  // The query holds two parameters that are passed on and two that are not: dt, which carries the
  // ticket, and the unknown x. The server also puts them in a fixed order, so position comes
  // before quality in the forwarded URL.
  const path = `${PLAYLIST}?quality=720p&dt=${ticket}&position=12.5&x=1`;
  const headers = { Range: 'bytes=0-9', 'X-Trevik-Path': 'lan' };
  expect(await player.request(path, { ticket, headers })).toEqual({
    status: 206,
    headers: { 'content-range': 'bytes 0-9/10' },
    body: Buffer.from('0123456789'),
    error: null,
  });
  expect(seen?.url).toBe(`${PLAYLIST}?position=12.5&quality=720p`);
  // Compares the complete set of headers, so one extra forwarded header fails the test. The player
  // sent "lan" as its path, and the server has to overwrite it with "p2p".
  expect(seen?.headers).toEqual({
    range: 'bytes=0-9',
    'x-trevik-path': 'p2p',
    'x-trevik-viewer': 'group-of-one',
    host: expect.any(String),
    connection: 'close',
  });
  // Node sends no body in response to HEAD, even though serve still passes ten bytes to end(). The
  // end message therefore follows the head directly with n = 0, and bytesSent stays at the 10 of
  // the first request.
  await player.request(SEGMENT, { ticket, method: 'HEAD' });
  expect(player.received.slice(-2)).toMatchObject([{ t: 'head' }, { t: 'end', n: 0 }]);
  expect(server.stats()).toMatchObject({ served: 2, peersNow: 1, viewersNow: 1, bytesSent: 10 });
});

test('answers 404 before it checks a ticket, 401 for every refused ticket, and 429 above the rate', async () => {
  // Without a refill, the burst of 8 is the whole allowance: five wrong paths and three refused
  // tickets use it up, so the ninth request gets 429 although its ticket is valid. Requests
  // answered with 404 therefore count towards the rate.
  start({ rateBurst: 8, ratePerSec: 0 });
  const player = await connect();
  // Besides unknown routes, these are spellings that another parser could turn into an allowed or
  // a different path: a double slash at the start, a backslash, and dot segments that lead to
  // /status.
  const paths = [
    '/direct/probe?n=1',
    '/stream/5.1/raw.ts',
    `/${PLAYLIST}`,
    '/stream\\5.1',
    '/stream/5.1/../../status',
  ];
  for (const path of paths)
    expect(await player.request(path, { ticket })).toMatchObject({ status: 404, error: 'not found' });
  expect(server.stats().ticketChecks).toBe(0);
  // The player gets the same 401 for all three tickets. Only the statistics tell the reasons
  // apart.
  for (const bad of [forged, backend.ticket({ e: 1 }), backend.ticket({ d: 'another recorder' })])
    expect(await player.request(PLAYLIST, { ticket: bad })).toMatchObject({
      status: 401,
      error: 'unauthorized',
    });
  expect(await player.request(PLAYLIST, { ticket })).toMatchObject({
    status: 429,
    error: 'too many requests',
  });
  expect(server.stats()).toMatchObject({
    ticketChecks: 3,
    rejected: { bad_signature: 1, expired: 1, wrong_device: 1 },
    rateLimited: 1,
  });
});

test('sends nothing more for a cancelled request, even when its id is used again at once', async () => {
  start();
  const player = await connect();
  // Writes without ending the response, so the request stays in progress and its id stays taken.
  serve = (_, res) => void res.write(Buffer.alloc(500_000));
  const request = { ticket, id: 7 };
  // This promise may reject once the request is cancelled or the connection closes. Without the
  // catch, that would be an unhandled rejection and fail the run.
  void player.request(SEGMENT, request).catch(() => {});
  await vi.waitFor(() => expect(player.received.length).toBeGreaterThan(3));
  expect(await player.request(SEGMENT, request)).toMatchObject({ status: 400, error: 'duplicate id' });

  serve = (_, res) => res.end('new');
  const before = player.received.length;
  // Nothing is awaited between the cancel message and the new request with the same id, so data
  // left over from the old response has every chance to be mixed into the new one.
  player.channel.sendMessage('{"t":"cancel","id":7}');
  expect((await player.request(SEGMENT, request)).status).toBe(200);
  const after = player.received.slice(before);
  // Chunks of the old response may still arrive after the cancel message was sent, but only before
  // the new head. From the last head onwards there must be just the three bytes of "new".
  const head = after.findLastIndex(({ t }) => t === 'head');
  expect(after.slice(head)).toMatchObject([{ t: 'head' }, { t: 'chunk', bytes: 3 }, { t: 'end', n: 3 }]);
});

test.each<[string, Serve, object]>([
  ['does not respond', () => {}, { status: 504, error: 'timeout' }],
  ['closes the connection', (req) => req.socket.destroy(), { status: 502, error: 'upstream error' }],
  [
    'closes the connection during the response',
    (_, res) => res.write('half', () => res.destroy()),
    { status: 502, error: 'aborted' },
  ],
])('keeps the connection when the local server %s', async (_what, failing, failure) => {
  // Half a second is the time that the case without a response takes to reach its 504.
  start({ upstreamTimeoutMs: 500 });
  const player = await connect();
  serve = failing;
  expect(await player.request(SEGMENT, { ticket })).toMatchObject(failure);
  serve = echo;
  // Uses the same player again, which shows that the failure ended one request and not the data
  // channel.
  expect(await player.request(SEGMENT, { ticket })).toMatchObject({ status: 200 });
});

// The bytes of the binary message spell a valid cancel message, so only its type is wrong.
// Array.from calls its function once per character of "12345", that is five times. The broken
// frames "1" to "5" are valid JSON, but numbers instead of objects.
test.each<[string, (player: P2pPlayer) => void]>([
  ['a binary message', ({ channel }) => channel.sendMessageBinary(Buffer.from('{"t":"cancel","id":1}'))],
  [
    'a flood of messages',
    ({ channel }) => {
      // Each message is well formed, and cancelling an id that is not in use does no harm once. It
      // is the number of messages that must close the connection.
      for (let n = 0; n < 2000; n++) channel.sendMessage('{"t":"cancel","id":1}');
    },
  ],
  ['five broken frames', ({ channel }) => Array.from('12345', (text) => channel.sendMessage(text))],
  [
    'five forged tickets',
    (player) => Array.from('12345', () => player.request(PLAYLIST, { ticket: forged }).catch(() => {})),
  ],
])('%s: closes that connection and keeps the others', async (_what, misbehave) => {
  start();
  const [good, bad] = await Promise.all([connect(), connect()]);
  misbehave(bad);
  await bad.closed;
  expect(await good.request(PLAYLIST, { ticket })).toMatchObject({ status: 200 });
  // connected counts both connections that were ever made, while peersNow drops to the one that is
  // left.
  expect(server.stats()).toMatchObject({ peersNow: 1, connected: 2 });
});

test('closes a connection whose channel has another label or protocol', async () => {
  start();
  // connect() still succeeds here, because the server sees the label and protocol only when the
  // channel opens. The refusal shows as the closing of the channel.
  for (const options of [{ label: 'other' }, { protocol: 'p2p/2' }])
    await (await connect('', options)).closed;
  expect(server.stats()).toMatchObject({ peersNow: 0, protocolViolations: 2 });
});

test('replaces idle connections when the server or the viewer has too many, and never one in use', async () => {
  // With a quiet time of 0, a connection can be replaced as soon as it has nothing in progress, so
  // the test needs no delays.
  start({ maxPeers: 4, maxPeersPerViewer: 2, evictQuietMs: 0 });
  const endless: Serve = (_, res) => void res.write('x');
  // Starts a response that never ends and waits for two messages, its head and the chunk "x". Only
  // then is it certain that the server counts the connection as in use.
  const watch = async (player: P2pPlayer) => {
    void player.request(SEGMENT, { ticket }).catch(() => {});
    await vi.waitFor(() => expect(player.received).toHaveLength(2));
  };
  serve = endless;
  const [first, second] = [await connect('viewer-a'), await connect('viewer-a')];
  await watch(second);
  const third = await connect('viewer-a');
  await first.closed; // it had nothing in progress
  await watch(third);
  // Both connections of viewer-a, second and third, now have a response in progress, so there is
  // nothing to replace.
  await expect(connect('viewer-a')).rejects.toThrow('busy');

  // With second and third, the unanswered offer of viewer-b and the idle connection of viewer-c
  // fill all four places.
  await offerOnly('viewer-b');
  const quiet = await connect('viewer-c');
  const fourth = await connect('viewer-d');
  // Four connected peers mean that viewer-d took the place of viewer-b, which never connected, and
  // that the idle but connected viewer-c was spared.
  await vi.waitFor(() => expect(server.stats()).toMatchObject({ peersNow: 4, peersConnectedNow: 4 }));
  await watch(fourth);
  const fifth = await connect('viewer-e');
  await quiet.closed;
  await watch(fifth);
  await expect(connect('viewer-f')).rejects.toThrow('busy');
  // The four peers belong to three viewers: two to viewer-a, one each to viewer-d and viewer-e.
  // The two refusals are those of viewer-a and viewer-f.
  expect(server.stats()).toMatchObject({ peersNow: 4, viewersNow: 3, refused: { busy: 2 } });
});

test('closes a connection when its player does not open a channel in time', async () => {
  start({ connectTimeoutMs: 100 });
  await offerOnly('viewer-a');
  await vi.waitFor(() => expect(server.stats().peersNow).toBe(0));
  expect(server.stats()).toMatchObject({ connectTimeouts: 1, viewersFailed: 1 });
});

test('closes an idle connection, but not during a response', async () => {
  start({ idleMs: 1500 });
  const [silent, watching] = [await connect(), await connect()];
  serve = (_, res) => void res.write('x');
  void watching.request(SEGMENT, { ticket }).catch(() => {});
  await silent.closed;
  // The watching player has sent nothing since its request either, so only its unfinished response
  // can have kept it open.
  expect(server.stats().peersNow).toBe(1);
});

test('refuses offers without a device key, with a video section, and after close()', async () => {
  const credentials = { deviceKey: null as Buffer | null, deviceId: null as string | null };
  start({ getCredentials: () => credentials });
  const refusal = async (offer: string) => (await server.answer(offer, STUN, null)) as object;
  // The text is no valid offer either, so this result shows that the missing key is checked first.
  expect(await refusal('no offer')).toEqual({ ok: false, error: 'not_armed' });
  // Fills in the same object that getCredentials returns, so the running server must read the
  // credentials again for each offer.
  Object.assign(credentials, backend);
  expect(await refusal('v=0\nm=video 9 UDP/TLS/RTP/SAVPF 96')).toEqual({ ok: false, error: 'bad_offer' });
  expect(await refusal('v=0\nm=application 9 UDP/DTLS/SCTP webrtc-datachannel')).toEqual({
    ok: false,
    error: 'bad_offer',
  });
  server.close();
  expect(await refusal('')).toEqual({ ok: false, error: 'closed' });
});

test('reaches a player on the internet without an open port, and buffers little when it stops reading', async () => {
  start();
  const size = 20_000_000;
  serve = (req, res) => void res.end(req.url === SEGMENT ? Buffer.alloc(size) : 'short');
  // enterInternet is a command with its arguments. fork() starts that command in place of Node,
  // and Node's own path follows as an argument, so the player runs inside the simulated internet.
  const [execPath = '', ...enter] = home.enterInternet;
  const program = fileURLToPath(new URL('./p2pPlayerProgram.ts', import.meta.url));
  const execArgv = [...enter, process.execPath, '--import', 'tsx'];
  const player = fork(program, [ticket, SEGMENT], { execPath, execArgv });
  const received = new Promise<number>((resolve) => {
    player.on('message', async (message) => {
      // The child sends two kinds of message: its offer as a string, which is answered, and at the
      // end the number of bytes it received.
      if (typeof message === 'number') return resolve(message);
      const answer = await server.answer(message, STUN, null);
      if (answer.ok) player.send(answer.sdp);
    });
  });
  // Polls every millisecond, so that the player can be stopped soon after the first bytes and long
  // before all 20 million have been sent.
  await vi.waitFor(() => expect(server.stats().bytesSent).toBeGreaterThan(0), {
    interval: 1,
    timeout: 20_000,
  });

  player.kill('SIGSTOP');
  let sent = -1;
  // Ends when bytesSent has not changed for 500 ms, which means that the server has stopped
  // reading from the local server. It must have taken less than 10 million bytes by then.
  while (sent !== server.stats().bytesSent) {
    sent = server.stats().bytesSent;
    await setTimeout(500);
  }
  expect(sent).toBeLessThan(size / 2);
  // A stalled player must not hold up the others.
  expect(await (await connect()).request(PLAYLIST, { ticket })).toMatchObject({ body: Buffer.from('short') });

  player.kill('SIGCONT');
  expect(await received).toBe(size);
  expect(await home.openPorts()).toEqual([]);
});

test('resolveStunServers returns addresses, and leaves out names that cannot be resolved', async () => {
  // The top-level domain .invalid never resolves, by standard. The two numeric addresses must come
  // back unchanged and in order, with or without a port.
  const servers = ['stun:192.0.2.1:3478', 'stun:stun.invalid:3478', 'stun:192.0.2.2'];
  expect(await resolveStunServers(servers)).toEqual(['stun:192.0.2.1:3478', 'stun:192.0.2.2']);
});

test('the process exits cleanly after refusing a data channel', async () => {
  const program = fileURLToPath(new URL('./p2pQuitProgram.ts', import.meta.url));
  // execFile rejects on a non-zero exit code or a signal, so awaiting it is the whole check.
  // Without --expose-gc the program would skip its garbage collections without a word.
  await promisify(execFile)(process.execPath, ['--expose-gc', '--import', 'tsx', program]);
});
