/*
 * Exercises file serving over real connections, with one server on LOCAL_PORT that joins the
 * request path to a temporary folder. The tests share that folder and depend on their order: the
 * huge file made for the HEAD request is requested again by the test with aborted requests. Open
 * files are counted through /proc, so the tests need Linux. The playlist test uses no connection
 * but a fake response. The last test closes the shared server to take over its port, so tests that
 * need that server must come before it.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { appendFileSync, mkdtempSync, readdirSync, truncateSync, writeFileSync } from 'node:fs';
import type { Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import {
  serveFileWithHeaders,
  serveFileWithRange,
  servePlaylistOnce,
} from '../../src/services/server/localServer/files.js';
import { ask, open } from './client.js';

const MIB = 1024 * 1024;
const folder = mkdtempSync(join(homedir(), 'files-'));
const inFolder = (name: string) => join(folder, name);
const small = randomBytes(1000);
/**
 * The extra 123 bytes keep the size off a whole number of MiB, so a reader that handles only full
 * blocks would fail the comparison.
 */
const large = randomBytes(5 * MIB + 123);
let server: Server;

beforeAll(async () => {
  writeFileSync(inFolder('small.ts'), small);
  writeFileSync(inFolder('large.ts'), large);
  writeFileSync(inFolder('empty.ts'), '');
  server = createServer(
    (req, res) => void serveFileWithRange(req, res, inFolder(req.url ?? ''), 'video/MP2T'),
  );
  await once(server.listen(LOCAL_PORT, '127.0.0.1'), 'listening');
});
afterAll(() => server.close());

/** Returns the files of the folder that this process has open. */
const openFiles = async () => {
  const { readlinkSync } = await import('node:fs');
  // Each entry is a link to what the descriptor refers to. Sockets and pipes do not start with the
  // folder's path and are not counted.
  return readdirSync('/proc/self/fd').filter((fd) => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`).startsWith(folder);
    } catch {
      // A descriptor can be closed between the listing and this read, as happens to the one that
      // readdirSync itself opened for the listing.
      return false;
    }
  }).length;
};

// `bytes` excludes its end, while the header includes it: `bytes=100-199` gives [100, 200]. An end
// past the last byte is refused, not shortened: `bytes=0-1000` asks for byte 1000, but the last
// one is 999. The 400 nines exceed what a JavaScript number can hold and would become Infinity.
test.each([
  { range: undefined, status: 200, bytes: [0, 1000] },
  { range: '', status: 200, bytes: [0, 1000] },
  { range: 'bytes=0-', status: 206, bytes: [0, 1000] },
  { range: 'bytes=100-199', status: 206, bytes: [100, 200] },
  { range: 'bytes=999-999', status: 206, bytes: [999, 1000] },
  { range: ['bytes=0-9', 'bytes=20-29'], status: 206, bytes: [0, 10] },
  { range: 'bytes=0-1000', status: 416 },
  { range: 'bytes=1000-', status: 416 },
  { range: 'bytes=-500', status: 416 },
  { range: 'bytes=0-1,5-6', status: 416 },
  { range: 'bytes=200-100', status: 416 },
  { range: 'Bytes=0-1', status: 416 },
  { range: `bytes=${'9'.repeat(400)}-`, status: 416 },
])('answers range $range of 1000 bytes with $status', async ({ range, status, bytes }) => {
  const answer = await ask('/small.ts', { headers: range === undefined ? {} : { range } });
  // A row with status 416 has no bytes, so both become 0 and the body is expected to be empty.
  const [first = 0, end = 0] = bytes ?? [];
  expect(answer.status).toBe(status);
  expect(answer.body).toEqual(small.subarray(first, end));
  // Status 200 has no entry here, so the header must then be absent. For [100, 200] the result is
  // `bytes 100-199/1000`.
  const contentRange = { 206: `bytes ${first}-${end - 1}/1000`, 416: 'bytes */1000' }[status];
  expect(answer.headers['content-range']).toBe(contentRange);
  if (bytes)
    expect(answer.headers).toMatchObject({ 'accept-ranges': 'bytes', 'content-length': `${end - first}` });
});

test('answers 404 for missing files and folders, and sends an empty file but no range of it', async () => {
  expect((await ask('/none.ts')).status).toBe(404);
  // This path leads to the folder itself, which exists but must look like a missing file.
  expect((await ask('/.')).status).toBe(404);
  expect(await ask('/empty.ts')).toMatchObject({ status: 200, body: Buffer.alloc(0) });
  expect((await ask('/empty.ts', { headers: { range: 'bytes=0-' } })).status).toBe(416);
});

test('sends large files completely to many clients at the same time', async () => {
  const answers = await Promise.all(Array.from({ length: 20 }, () => ask('/large.ts')));
  for (const { body } of answers) expect(body.equals(large)).toBe(true);
  // Runs from the last byte of the first MiB to the first byte of the fourth, so 2 MiB + 2 bytes
  // that cross three MiB borders.
  const { body } = await ask('/large.ts', { headers: { range: `bytes=${MIB - 1}-${3 * MIB}` } });
  expect(body.equals(large.subarray(MIB - 1, 3 * MIB + 1))).toBe(true);
});

test('does not read the file for a HEAD request', async () => {
  writeFileSync(inFolder('huge.ts'), '');
  // Makes a sparse file of 4 TiB that takes almost no disk space. Reading it to the end would far
  // outlast the test.
  truncateSync(inFolder('huge.ts'), 2 ** 42);
  const answer = await ask('/huge.ts', { method: 'HEAD' });
  expect(answer).toMatchObject({
    status: 200,
    headers: { 'content-length': `${2 ** 42}` },
    body: Buffer.alloc(0),
  });
});

test('sends a growing recording with the announced length', async () => {
  const path = inFolder('growing.ts');
  writeFileSync(path, large);
  const response = await open('/growing.ts');
  // The file doubles after the response was opened, so reading to the end of the file instead of
  // to the announced length would send too much.
  appendFileSync(path, large);
  const chunks = await response.toArray();
  expect(Buffer.concat(chunks).equals(large)).toBe(true);
});

test('closes the connection when a file is shorter than announced', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(inFolder('shrinking.ts'), '');
  // The size is far beyond what a connection buffers, so the server is still reading when the file
  // is cut to 1 MiB.
  truncateSync(inFolder('shrinking.ts'), 500 * MIB);
  const response = await open('/shrinking.ts');
  truncateSync(inFolder('shrinking.ts'), MIB);
  // Status and length are already sent by then, so a broken connection is the only way left to
  // tell the client that bytes are missing.
  await expect(response.toArray()).rejects.toThrow('aborted');
  await vi.waitFor(async () => expect(await openFiles()).toBe(0));
});

test('leaves no file open after 200 aborted requests', async () => {
  // The 200 requests start at offsets from 0 to 199 MiB; round 3 with n = 4 starts at 34 MiB.
  for (let round = 0; round < 20; round++) {
    const seeks = Array.from({ length: 10 }, (_, n) =>
      open('/huge.ts', { headers: { range: `bytes=${(round * 10 + n) * MIB}-` } }),
    );
    for (const response of await Promise.all(seeks)) response.destroy();
  }
  // Two requests are sent on one connection, and the second response is never started.
  const socket = connect(LOCAL_PORT, '127.0.0.1');
  // Responses on one connection go out in the order of the requests, and the first one is 4 TiB
  // long, so the second has to wait behind it.
  socket.write('GET /huge.ts HTTP/1.1\r\nHost: x\r\n\r\n'.repeat(2));
  await once(socket, 'data');
  // Seeing both files open first gives the later count of 0 its meaning: the waiting response must
  // release its file too.
  await vi.waitFor(async () => expect(await openFiles()).toBe(2));
  socket.destroy();
  await vi.waitFor(async () => expect(await openFiles()).toBe(0));
});

test('checks and sends a playlist from the same read', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const writeHead = vi.fn().mockReturnThis();
  const end = vi.fn();
  const res = { writeHead, end } as unknown as ServerResponse;
  const path = inFolder('stream.m3u8');
  const serve = (content: string) => {
    writeFileSync(path, content);
    return servePlaylistOnce(res, path, (text) => (text.includes('.ts') ? text.toUpperCase() : null));
  };
  expect(await servePlaylistOnce(res, inFolder('none.m3u8'))).toBe('missing');
  for (const torn of ['', '#EXTM', '\uFEFF#EXTM3U\n', '#EXTM3U\n#EXTINF:1.0,\nstream1.t'])
    expect(await serve(torn)).toBe('torn');
  expect(warn).toHaveBeenCalledTimes(4);
  // This text ends with a complete line, but the callback finds no `.ts` in it and returns null.
  expect(await serve('#EXTM3U\n')).toBe('torn');
  expect(writeHead).not.toHaveBeenCalled();
  expect(await serve('#EXTM3U\nä.ts\n')).toBe('served');
  // The length counts bytes of the changed text: 13 characters, of which Ä takes two bytes in
  // UTF-8.
  expect(writeHead).toHaveBeenCalledWith(200, expect.objectContaining({ 'Content-Length': 14 }));
  expect(end).toHaveBeenCalledWith('#EXTM3U\nÄ.TS\n');
});

test('additional headers cannot replace the content length', async () => {
  const other = createServer((_req, res) => {
    void serveFileWithHeaders(res, inFolder('small.ts'), 'image/jpeg', { ETag: '"x"', 'Content-Length': 3 });
  });
  // Closing stops the listening at once, which frees the port for the other server.
  server.close();
  await once(other.listen(LOCAL_PORT, '127.0.0.1'), 'listening');
  const { headers, body } = await ask('/');
  other.close();
  expect(headers).toMatchObject({ etag: '"x"', 'content-type': 'image/jpeg', 'content-length': '1000' });
  expect(body).toEqual(small);
});
