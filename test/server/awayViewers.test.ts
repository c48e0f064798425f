/*
 * Runs the real local server and sends it requests with and without the header that marks a viewer
 * as coming through the relay. The tests cover the count of bytes sent, the limit on simultaneous
 * viewers, the refusal of other paths, and what happens when another program holds the port. They
 * share one server and its counters, so the byte totals rely on the first test running before
 * other relay traffic.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { getRecordingsDir } from '../../src/services/core/recordingsDir.js';
import { startLocalServer, stopLocalServer } from '../../src/services/server/localServer.js';
import { askLocalServer } from '../../src/services/viewers/localRequest.js';
import {
  getRemoteSessionsInfo,
  getRemoteUsage,
  setRemoteLimitsEnabled,
} from '../../src/services/viewers/remoteSessions.js';
import { ask, open } from './client.js';

const MIB = 1024 * 1024;
const relay = { headers: { 'x-trevik-path': 'relay' } };

beforeAll(async () => {
  // The files are large so that a download aborted at its start cannot have been sent in full.
  for (const id of ['one', 'two', 'three'])
    writeFileSync(join(await getRecordingsDir(), `${id}.ts`), Buffer.alloc(64 * MIB));
  setRemoteLimitsEnabled(true);
  startLocalServer();
  // The server may not be listening yet when the start call returns, so this retries until it
  // answers.
  await vi.waitFor(() => ask('/health'));
});
afterAll(stopLocalServer);

const relayBytes = () => getRemoteUsage()[0]?.relayBytes ?? 0;
const watched = () => getRemoteSessionsInfo().map(({ target }) => target);

test('counts the bytes that were sent to viewers away from home exactly once', async () => {
  // Both ends of a range are inclusive, so 0 to MIB - 1 is exactly 1 MiB.
  await ask('/recording/one/one.ts', { headers: { ...relay.headers, range: `bytes=0-${MIB - 1}` } });
  await vi.waitFor(() => expect(relayBytes()).toBe(MIB));
  // None of the next three requests may add to the count: a HEAD has no body, the progress report
  // is not video, and the last one lacks the relay header.
  await ask('/recording/one/one.ts', { ...relay, method: 'HEAD' });
  await ask('/stream/5.1/progress?position=3', relay);
  await ask('/recording/one/one.ts');
  expect(relayBytes()).toBe(MIB);
  // `open` resolves at the response's head, so this drops the connection early. The count must
  // grow by what was sent, not by the 64 MiB of the file.
  (await open('/recording/one/one.ts', relay)).destroy();
  await vi.waitFor(() => expect(relayBytes()).toBeGreaterThan(MIB));
  expect(relayBytes()).toBeLessThan(60 * MIB);
});

test('only a response with a playlist counts towards the limit of viewers', async () => {
  expect((await ask('/recording/none/stream.m3u8', relay)).status).toBe(404);
  await vi.waitFor(() => expect(watched()).toEqual([]));
  // The repeated `one` takes no second place, so two viewers are counted and `three` is the first
  // to exceed the limit of 2.
  for (const id of ['one', 'two', 'one'])
    expect((await ask(`/recording/${id}/stream.m3u8`, relay)).status).toBe(200);
  const refused = await ask('/recording/three/stream.m3u8', relay);
  expect(refused).toMatchObject({ status: 503, headers: { 'retry-after': '15' } });
  expect(JSON.parse(refused.body.toString())).toMatchObject({ code: 'remote_stream_limit', limit: 2 });
  // Without the relay header the same playlist is served, and it does not appear among the watched
  // targets.
  expect((await ask('/recording/three/stream.m3u8')).status).toBe(200);
  expect(watched()).toEqual(['one', 'two']);
});

test('sends no request of a viewer to another program that has the port', async () => {
  const request = () =>
    askLocalServer('relay', { method: 'GET', path: '/health', headers: {} }, AbortSignal.timeout(5000));
  // `resume` discards the unread body so that the response can finish.
  expect((await request()).resume().statusCode).toBe(200);
  stopLocalServer();
  const other = createServer((_, res) => res.end()).listen(LOCAL_PORT);
  await once(other, 'listening');
  startLocalServer();
  // The foreign server would answer any request with 200, so a rejection shows that the request
  // was withheld from it.
  await vi.waitFor(() => expect(request()).rejects.toThrow(`another program has port ${LOCAL_PORT}`));
  // `close` needs its server as `this`, hence the `bind`. Waiting for it frees the port before the
  // local server starts again.
  await promisify(other.close.bind(other))();
  stopLocalServer();
  startLocalServer();
  await vi.waitFor(async () => expect((await request()).resume().statusCode).toBe(200));
});

test('refuses everything except video over the relay', async () => {
  for (const path of [
    '/storage/summary',
    '/recording-folders',
    '/exit-journal',
    '/hdhomerun/status',
    '/signal/scan',
  ])
    expect((await ask(path, relay)).status, path).toBe(404);
  // The same path answers without the header, so the 404 above comes from the relay rule and not
  // from a missing route.
  expect((await ask('/exit-journal')).status).toBe(200);
  expect((await ask('/exit-journal', { method: 'POST' })).headers.allow).toBe('GET, HEAD, OPTIONS');
});
