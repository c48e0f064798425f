/*
 * Sends stream requests through the backend's tunnel to a small local server and compares what
 * arrives at the far end. The path of a request selects how the local server behaves: a large
 * film, a redirect, a broken or endless body, or no answer at all. Most tests use version 2, where
 * a body comes in frames and the sender pauses until the far end acknowledges them; the last one
 * uses version 1 with a single message. The list of requests seen by the local server shows what
 * was really passed on and which connections were closed.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

const MIB = 1_048_576;
/**
 * Larger than the window of 1 MiB, so sending it requires acknowledgements. The 7 extra bytes make
 * the last chunk a short one.
 */
const film = randomBytes(5 * MIB + 7);

let home: Household;
let farEnd: FarEnd;
let requests: IncomingMessage[];
let playlistMisses: number;

beforeEach(async () => {
  requests = [];
  playlistMisses = 1;
  home = await startHousehold({ localServer: serve });
  farEnd = await home.connectTunnel();
});

afterEach(() => home.close());

/**
 * /silent matches no branch that answers, so its request stays open. /broken announces 9 bytes,
 * sends 4 and closes. The count of playlist misses goes down only for playlist paths, because the
 * path is tested first.
 */
function serve(request: IncomingMessage, response: ServerResponse): void {
  requests.push(request);
  const { pathname } = new URL(request.url ?? '', 'http://local');
  if (pathname === '/film') response.setHeader('Set-Cookie', ['a=1', 'b=2']).end(film);
  else if (pathname === '/range') response.writeHead(416, { 'Content-Range': 'bytes */9' }).end('no');
  else if (pathname === '/moved') response.writeHead(302, { Location: 'http://evil.example/' }).end();
  else if (pathname === '/broken')
    response.writeHead(200, { 'Content-Length': 9 }).write('half', () => response.destroy());
  else if (pathname === '/endless') Readable.from(endless()).pipe(response);
  else if (pathname.endsWith('.m3u8') && playlistMisses-- > 0) response.writeHead(404).end('not yet');
  else if (pathname.endsWith('.m3u8')) response.end('#EXTM3U');
  else if (pathname !== '/silent') response.writeHead(404).end('nothing here');
}

function* endless() {
  for (;;) yield film;
}

/**
 * The local server sees its socket destroyed once the agent has given up the request or the
 * response has been broken off.
 */
const closed = (request: IncomingMessage | undefined) => until(() => request?.socket.destroyed);
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

test('forwards a large response unchanged, in chunks of the requested size', async () => {
  const first = await farEnd.request('/film').answer;
  expect(first.status).toBe(200);
  expect(first.headers).toMatchObject({ 'content-length': String(film.length), 'set-cookie': 'a=1, b=2' });
  expect(first.body.equals(film)).toBe(true);

  // A new hello_ack in the middle of a connection changes the chunk size for requests that come
  // after it.
  farEnd.send({ type: 'hello_ack', tunnelVersion: 2, serverChunkSize: 1000, serverWindow: 50 });
  const second = farEnd.request('/film');
  expect((await second.answer).body.equals(film)).toBe(true);
  // The largest frame is exactly 1000 bytes, so the requested size is both respected and used in
  // full.
  expect(Math.max(...second.frames)).toBe(1000);
});

test('forwards responses of any status, and sends requests only to the local server', async () => {
  const head = farEnd.request('/film', { method: 'HEAD' });
  expect(await head.answer).toMatchObject({ status: 200, body: Buffer.alloc(0) });
  // A HEAD response has the length of the film in its headers but no body, so no frame may be sent
  // for it.
  expect(head.frames).toEqual([]);
  expect(await farEnd.request('/range').answer).toMatchObject({ status: 416, body: Buffer.from('no') });
  // The redirect goes back to the viewer as it is. Following it would make the agent contact
  // another host.
  expect(await farEnd.request('/moved').answer).toMatchObject({ status: 302 });
  // The two slashes could be read as the start of another host. The 404 is the local server's own
  // answer to /x, so the request stayed at home.
  expect(await farEnd.request('//evil.example/x').answer).toMatchObject({ status: 404 });
});

test("replaces a path header in the viewer's request", async () => {
  const headers = { 'X-Trevik-Path': 'lan', HOST: 'evil.example', Range: 'bytes=0-1' };
  await farEnd.request('/x', { headers }).answer;
  const [request] = requests;
  // headersDistinct lists every value that arrived for a name, so this shows that the viewer's
  // header was replaced and not merely joined by a second one.
  expect(request?.headersDistinct).toMatchObject({ 'x-trevik-path': ['cloud'], range: ['bytes=0-1'] });
  expect(request?.headers.host).toBe(`127.0.0.1:${process.env.TREVIK_LOCAL_PORT}`);
});

test('pauses a response that is not acknowledged, without delaying others', async () => {
  const stuck = farEnd.request('/film', { acknowledges: false });
  await until(() => sum(stuck.frames) >= MIB);
  expect((await farEnd.request('/film').answer).body.length).toBe(film.length);
  const held = sum(stuck.frames);
  // The window is checked before a chunk is sent, so the total may exceed 1 MiB by at most one
  // chunk of 65536 bytes.
  expect(held).toBeLessThanOrEqual(MIB + 65_536);

  // Leaves exactly 1 MiB unacknowledged, which still blocks. One byte more, acknowledged below,
  // lets the next chunk go.
  stuck.ack(held - MIB); // the window is still full
  // A full exchange for another request gives a wrongly sent chunk time to arrive before the count
  // is compared.
  await farEnd.request('/x').answer;
  expect(sum(stuck.frames)).toBe(held);
  stuck.ack(1);
  await until(() => sum(stuck.frames) > held);
  stuck.ack(Number.MAX_SAFE_INTEGER); // acknowledges only what was sent, not later chunks
  await until(() => sum(stuck.frames) >= held + MIB);
  await farEnd.request('/film').answer;
  // The resumed sender may already have sent one chunk beyond held when the large acknowledgement
  // comes. A full window and its last chunk can follow, which gives 1 MiB plus two chunks.
  expect(sum(stuck.frames)).toBeLessThanOrEqual(held + MIB + 2 * 65_536);
});

test('closes the connection to the local server after a cancel, and sends nothing more', async () => {
  const waiting = farEnd.request('/silent');
  const streaming = farEnd.request('/film', { acknowledges: false });
  // Both requests must have reached the local server before the cancel, one still without an
  // answer and one in the middle of its body.
  await until(() => requests.length === 2 && streaming.frames.length > 0);
  const said = farEnd.messages.length;
  waiting.cancel();
  streaming.cancel();
  await Promise.all(requests.map(closed));
  // This request is answered after the cancels, so its head and end must be the only new messages;
  // anything from the cancelled ones would show up among them.
  await farEnd.request('/x').answer;
  expect(farEnd.messages.slice(said).map(({ type }) => type)).toEqual([
    'stream_response_head',
    'stream_response_end',
  ]);
});

test('reports failures with their code, and drops invalid requests', async () => {
  await expect(farEnd.request('/a b').answer).rejects.toThrow('internal: ');
  await expect(farEnd.request('/x', { headers: { a: 'ü\n' } }).answer).rejects.toThrow('internal: ');
  await expect(farEnd.request('/broken').answer).rejects.toThrow('internal: ');
  // Neither the POST nor the invalid requests below may reach the local server, so this count must
  // still hold at the end.
  const asked = requests.length;
  const valid = { type: 'stream_request_v2', requestId: crypto.randomUUID(), method: 'GET', path: '/x' };
  farEnd.send({ ...valid, method: 'POST' });
  const refusal = await until(() => farEnd.messages.find(({ code }) => code === 'unsupported_method'));
  expect(refusal).toMatchObject({ type: 'stream_response_error', requestId: valid.requestId });
  // The next three requests get no answer, not even an error. The one message added by the end is
  // the failure of the last request, made after the local server has stopped.
  const said = farEnd.messages.length;
  farEnd.send({ ...valid, path: 'http://evil.example/x' });
  farEnd.send({ ...valid, requestId: 'no-uuid' });
  farEnd.send({ type: 'stream_request', requestId: 'r', path: '@evil.example/x' });
  await home.stopLocalServer();
  await expect(farEnd.request('/x').answer).rejects.toThrow('agent_local_unreachable: ');
  expect(farEnd.messages).toHaveLength(said + 1);
  expect(requests).toHaveLength(asked);
});

test('cancels only the requests of a closed socket', async () => {
  const old = farEnd.request('/film', { acknowledges: false });
  await until(() => old.frames.length > 0);
  home.backend.session.account = 'ben'; // the next sign-in; the backend keeps both connections open
  await home.backend.session.signIn(home.desktop.keychain);
  const { followSignedInAccount, getTunnelState } = await import('../../src/services/link/tunnel.js');
  await followSignedInAccount();
  const newer = await until(() => home.backend.tunnel.sockets[1]);
  // Both sockets now have an unfinished film, so a cancel that did not look at the socket would
  // end this one too.
  const fresh = newer.request('/film', { acknowledges: false });
  await until(() => fresh.frames.length > 0);
  await closed(requests[0]);
  // Only a request that is still alive can send more frames after this acknowledgement.
  fresh.ack(Number.MAX_SAFE_INTEGER);
  const count = fresh.frames.length;
  await until(() => fresh.frames.length > count);
  expect(getTunnelState().phase).toBe('connected');
});

test('version 1 waits until a live playlist exists, and sends the response in one message', async () => {
  const answerOf = (requestId: string) =>
    until(() => farEnd.messages.find((message) => message.requestId === requestId));
  const ask = (requestId: string, path: string) =>
    farEnd.send({ type: 'stream_request', requestId, path, quality: '720p' });
  ask('live', '/stream/5.1/playlist.m3u8?a=1');
  expect(await answerOf('live')).toEqual({
    type: 'stream_response',
    requestId: 'live',
    status: 200,
    contentType: 'application/vnd.apple.mpegurl',
    body: Buffer.from('#EXTM3U').toString('base64'),
  });
  // The single miss was used up by the live playlist, so this one succeeds at its first attempt.
  ask('recorded', '/recording/7/playlist.m3u8');
  ask('missing', '/stream/5.1/x.ts');
  expect(await answerOf('recorded')).toMatchObject({ status: 200 });
  const body = Buffer.from('nothing here').toString('base64');
  expect(await answerOf('missing')).toMatchObject({
    status: 404,
    contentType: 'application/octet-stream',
    body,
  });
  const live = '/stream/5.1/playlist.m3u8?a=1&quality=720p';
  // The live playlist appears twice, once for the 404 and once for the repeat. The quality is
  // added only to its address, although each request carried one.
  expect(requests.map(({ url }) => url)).toEqual([
    live,
    live,
    '/recording/7/playlist.m3u8',
    '/stream/5.1/x.ts',
  ]);

  ask('endless', '/endless'); // stops at a limit instead of filling the memory
  expect(await answerOf('endless')).toMatchObject({ status: 502 });
  // Reaching the limit must also end the local request, as its source would go on producing data.
  await closed(requests.at(-1));

  await home.stopLocalServer();
  ask('down', '/stream/5.1/x.ts');
  expect(await answerOf('down')).toMatchObject({
    status: 502,
    contentType: 'application/json',
    body: Buffer.from('{"error":"Local server unreachable"}').toString('base64'),
  });
});
