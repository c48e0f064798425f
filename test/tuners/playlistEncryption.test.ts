/*
 * Checks how the encryption of a stream is judged from its HLS playlist, both over HTTP and
 * directly from playlist text. A local server offers fixed pages, redirects and answers that never
 * finish, and it notes the path of every request. The tests compare the verdicts and then use
 * these notes to see which addresses were read and how often. The notes are not cleared between
 * tests, so the order of the rows matters for the counts.
 */
import { once } from 'node:events';
import type { Server } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { playlistEncryption, probeStreamEncryption } from '../../src/services/tuners/playlistEncryption.js';

const AES = '#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI="key"\nsegment.ts\n';
const CLEAR = '#EXTM3U\n#EXTINF:4,\nsegment.ts\n';
/**
 * Builds a master playlist with CRLF line ends and a blank line between each variant's tag and its
 * address, so a reader that takes the very next line as the address gets an empty one.
 */
const master = (...variants: string[]) =>
  `#EXTM3U\r\n${variants.map((variant) => `#EXT-X-STREAM-INF:BANDWIDTH=1\r\n\r\n${variant}\r\n`).join('')}`;

/**
 * The same relative address, low/aes.m3u8, leads to a page only below /cdn. /clear.m3u8 starts
 * with a byte order mark, which must not hide the #EXTM3U behind it. /clearMaster.m3u8 lists a
 * clear variant before an encrypted one, and the expected verdict follows the first.
 */
const pages: Record<string, string> = {
  '/aes.m3u8': AES,
  '/clear.m3u8': `\uFEFF${CLEAR}`,
  '/master.m3u8': master('low/aes.m3u8', 'never.m3u8'),
  '/clearMaster.m3u8': master('/clear.m3u8', '/aes.m3u8'),
  '/lost.m3u8': master('missing.m3u8'),
  '/local.m3u8': master('file:///etc/passwd'),
  '/cdn/low/aes.m3u8': AES,
  '/cdn/master.m3u8': master('low/aes.m3u8', '/never.m3u8'),
};
const asked: string[] = [];
let server: Server;
let origin: string;

beforeAll(async () => {
  server = createServer((request, response) => {
    const path = request.url ?? '';
    asked.push(path);
    const loops = /^\/loop/.test(path);
    if (path === '/moved.m3u8' || loops) {
      // Every hop of a loop adds an x to the path, so no address comes twice and a check for
      // repeated addresses would not end it. Only a limit on the number of redirects does.
      response.writeHead(302, { location: loops ? `${path}x` : '/cdn/master.m3u8' }).end();
    } else if (path === '/endless.ts') {
      const send = () =>
        void (response.write(Buffer.alloc(65_536, 'G')) ? setImmediate(send) : response.once('drain', send));
      send();
    } else if (path === '/slow.m3u8') {
      response.write(AES); // the response never ends
    } else if (path === '/silent.m3u8') {
      // This path is never answered.
    } else {
      // An unknown path gets status 404 and an empty body, since its entry in `pages` is
      // undefined.
      response.writeHead(path in pages ? 200 : 404).end(pages[path]);
    }
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterAll(() => {
  // Some answers are left open on purpose. Without cutting them off, `close` would go on waiting
  // for their connections.
  server.closeAllConnections();
  server.close();
});

const byMethod = { state: 'encrypted', reason: 'playlist declares EXT-X-KEY METHOD=AES-128' };

// /missing.m3u8 must come before /lost.m3u8, whose only variant is that same page. In the other
// order, the reads made for /lost.m3u8 would add to the count for /missing.m3u8.
test.each([
  ['/aes.m3u8', byMethod],
  ['/clear.m3u8', { state: 'clear' }],
  ['/clearMaster.m3u8', { state: 'clear' }],
  ['/moved.m3u8', byMethod], // the address of its first variant is relative to the address after the redirect
  ['/endless.ts', { state: 'unknown', reason: 'not an HLS playlist' }],
  ['/missing.m3u8', { state: 'unknown', reason: expect.stringContaining('404') }],
  ['/lost.m3u8', { state: 'unknown', reason: expect.stringContaining('404') }],
  ['/local.m3u8', { state: 'unknown', reason: 'not a web address' }],
  ['/loop.m3u8', { state: 'unknown', reason: expect.stringContaining('redirects') }],
])('finds out whether the stream at %s is encrypted', async (path, verdict) => {
  expect(await probeStreamEncryption(origin + path)).toEqual(verdict);
  // The second probe shows what is remembered. A verdict of encrypted or clear is reused, so the
  // path was read once in total; an unknown one is looked up again, which makes two reads.
  await probeStreamEncryption(origin + path);
  const reads = asked.filter((other) => other === path).length;
  if (path === '/endless.ts')
    expect(reads).toBe(0); // it may be the household's only connection to the provider
  else expect(reads).toBe(verdict.state === 'unknown' ? 2 : 1);
  // This address is the second variant behind the redirect, so a request for it would mean that
  // more than the first variant was read.
  expect(asked).not.toContain('/never.m3u8');
});

test('waits at most four seconds for a slow server, and checks what has arrived by then', async () => {
  // Both probes run at the same time, so the test takes about four seconds instead of eight, which
  // would exceed Vitest's default limit of five. The slow server has sent its key line by then and
  // gets a real verdict, the silent one has sent nothing.
  const probes = ['/slow.m3u8', '/silent.m3u8'].map((path) => probeStreamEncryption(origin + path));
  const silent = { state: 'unknown', reason: 'no answer within 4000 ms' };
  expect(await Promise.all(probes)).toEqual([byMethod, silent]);
});

// The rows cover tags and methods in lower case, a session key after METHOD=NONE, and a quoted
// address that contains a comma and a false METHOD. A key format other than "identity" is named in
// the reason instead of the method.
test.each([
  ['#EXT-X-KEY:METHOD=NONE', null],
  ['#ext-x-key:METHOD=AES-128,KEYFORMAT="identity"', 'KEY METHOD=AES-128'],
  ['#EXT-X-KEY:METHOD=NONE\r\n#EXT-X-SESSION-KEY:METHOD=sample-aes', 'SESSION-KEY METHOD=SAMPLE-AES'],
  ['#EXT-X-KEY:URI="skd://a,METHOD=NONE",METHOD=SAMPLE-AES', 'KEY METHOD=SAMPLE-AES'],
  ['#EXT-X-KEY:METHOD=SAMPLE-AES,KEYFORMAT="com.widevine"', 'KEY KEYFORMAT=com.widevine'],
])('the encryption that %j declares is %j', (text, reason) => {
  // A null reason passes through `&&` unchanged, so a text without encryption must give null and
  // not an empty text.
  expect(playlistEncryption(text)).toBe(reason && `playlist declares EXT-X-${reason}`);
});
