/*
 * Runs the channel source map against a simulated backend that counts lineup reads, to show which
 * lookups are served from the kept lineup and which ask again. Each test gets a new backend and a
 * fresh copy of the map module, so no lineup carries over. Tests edit `rows` to change the lineup,
 * hold back `sent` to keep an answer under way, and move the clock to let a lineup age.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import { createFakeShell } from '../../src/shell/fake.js';

const LINEUP = 'GET /guide/channels';
const antenna = { guide_number: '7.1', source_type: 'ota' };
const playlist = { guide_number: '901', source_type: 'm3u', url: 'http://tv.example/901.m3u8' };

let backend: Backend;
let rows: unknown;
/** Delays answers whose rows have already been read. */
let sent: Promise<void>;
let map: typeof import('../../src/services/tuners/channelSourceMap.js');

beforeEach(async () => {
  // With just Date faked, the clock stands still until a test moves it, while timers and network
  // traffic run as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  backend = await startBackend();
  rows = [antenna, playlist];
  sent = Promise.resolve();
  const answer = async () => {
    const body = { channels: rows };
    await sent;
    return { body };
  };
  backend.route(LINEUP, answer, { open: true });
  process.env.BACKEND_URL = backend.url;
  // After the reset, both imports below share one new set of modules, so the map meets the shell
  // that is set here.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(createFakeShell());
  map = await import('../../src/services/tuners/channelSourceMap.js');
});

afterEach(async () => {
  vi.useRealTimers();
  await backend.close();
});

const reads = () => backend.received(LINEUP).length;
const later = (ms: number) => vi.setSystemTime(Date.now() + ms);

test('concurrent lookups share one read, and a possibly changed playlist address is read again', async () => {
  // Both lookups start before an answer exists, and a channel may be given as a number.
  const [first, second] = await Promise.all([map.lookupChannelSource('901'), map.lookupChannelSource(7.1)]);
  expect(first).toMatchObject({ found: true, source: { url: playlist.url, consumesTuner: false } });
  expect(second).toEqual({ found: true, source: map.otaFallbackSource('7.1') });
  // At exactly 60 seconds the kept address still counts; one millisecond later it is read again.
  later(60_000);
  await map.lookupChannelSource('901');
  expect(reads()).toBe(1);
  later(1);
  rows = [antenna, { ...playlist, url: 'http://tv.example/new.m3u8' }];
  expect(await map.lookupChannelSource('901')).toMatchObject({
    source: { url: 'http://tv.example/new.m3u8' },
  });
  expect(reads()).toBe(2);
  map.invalidateChannelSourceMap('a new lineup');
  await map.lookupChannelSource('7.1');
  expect(reads()).toBe(3);
});

test('reads the lineup again when it or the account changes during the read', async () => {
  const { storeSession } = await import('../../src/session/auth.js');
  const token = `x.${Buffer.from('{"sub":"bob"}').toString('base64url')}.x`;
  let send = () => {};
  sent = new Promise((settle) => {
    send = settle;
  });
  const lookup = map.lookupChannelSource('901');
  // The rows and the account may change only once the request is under way. The answer held back
  // still lists 901, so finding the channel would mean that the outdated answer was used.
  await vi.waitUntil(() => reads() === 1);
  rows = [antenna];
  await storeSession({ accessToken: token, refreshToken: 'x', agentCredential: null });
  send();
  expect(await lookup).toEqual({ found: false, reason: 'unknown_channel' });
  expect(reads()).toBe(2);
});

test('an antenna channel does not wait for the backend once a lineup is known', async () => {
  await map.refreshChannelSourceMap();
  later(3_600_000);
  backend.setFault(LINEUP, 'silent');
  // The refresh starts first and would win the race with 'backend' if the lookup waited for the
  // same read.
  const order = [
    map.refreshChannelSourceMap().then(() => 'backend'),
    map.lookupChannelSource('7.1').then(({ found }) => found),
  ];
  expect(await Promise.race(order)).toBe(true);
});

test('requests for a missing channel read the lineup at most once in ten seconds', async () => {
  const unknown = { found: false, reason: 'unknown_channel' };
  expect(await map.lookupChannelSource('99')).toEqual(unknown);
  expect(await map.lookupChannelSource('99')).toEqual(unknown);
  expect(reads()).toBe(2); // the first request reads the lineup, the second checks it once more
  // Ten seconds exactly are still within the pause, and one millisecond more ends it.
  later(10_000);
  expect(await map.lookupChannelSource('99')).toEqual(unknown);
  expect(reads()).toBe(2);
  later(1);
  // A guide number sent as a JSON number must match the text '99' of the lookup.
  rows = [{ guide_number: 99 }];
  expect(await map.lookupChannelSource('99')).toMatchObject({ found: true });
});

test('a lookup waits only briefly for a backend that hangs, and the late answer serves the next one', async () => {
  backend.setFault(LINEUP, { delayMs: 1800 });
  // The lookup gives up before the 1.8 seconds are over, but its read goes on. The refresh below
  // joins it, so one request serves all three calls.
  expect(await map.lookupChannelSource('7.1')).toEqual({ found: false, reason: 'lineup_unavailable' });
  expect(await map.refreshChannelSourceMap()).toBe(true);
  expect(await map.lookupChannelSource('7.1')).toMatchObject({ found: true });
  expect(reads()).toBe(1);
});

test.each([
  ['fails', { status: 500 }],
  ['is empty', { body: { channels: [] } }],
  ['is no list', { body: '<html>maintenance</html>' }],
])('keeps the known lineup after a read that %s', async (_, answer) => {
  await map.refreshChannelSourceMap();
  backend.setFault(LINEUP, answer);
  // True means that a lineup is available, not that this read succeeded.
  expect(await map.refreshChannelSourceMap()).toBe(true);
  expect(await map.lookupChannelSource('901')).toMatchObject({ found: true });
});

test('converts lineup rows into sources', () => {
  const source = map.rowToSource;
  // A row without a source_type counts as an antenna channel, whose url is ignored, and drm given
  // as text has no effect.
  expect(source({ guide_number: '2.1', url: 'http://ignored/', drm: 'true' })).toEqual(
    map.otaFallbackSource('2.1'),
  );
  // An unknown kind of source gets no address and takes no tuner.
  expect(source({ guide_number: '5', source_type: 'new kind', drm: true })).toMatchObject({
    url: null,
    consumesTuner: false,
    drm: true,
  });
  expect(source({ guide_number: '' })).toBeNull();
  const provider = {
    guide_number: '1000',
    source_type: 'tve',
    source_key: 'tve:abc-news',
    url: 'http://ignored/',
  };
  expect(source(provider)).toMatchObject({ url: null, tveNetworkId: 'abc-news', consumesTuner: false });
  map.setTveRelayBase('http://127.0.0.1:4000/tve/s3cret');
  // Setting the relay base also exempts its host from proxies, so programs that follow the proxy
  // variables reach the loopback relay directly.
  expect(process.env.no_proxy).toBe('127.0.0.1');
  expect(source(provider)?.url).toBe('http://127.0.0.1:4000/tve/s3cret/abc-news/master.m3u8');
  // A key that is no valid network id gives neither an id nor an address, so it cannot alter the
  // path on the relay.
  expect(source({ ...provider, source_key: 'tve:../etc' })).toMatchObject({ url: null, tveNetworkId: null });
});

test('reads network ids, and removes queries from addresses', () => {
  expect(['abc-1', 'tve:abc-1', 'a'.repeat(48)].map(map.tveNetworkIdOf)).toEqual([
    'abc-1',
    'abc-1',
    'a'.repeat(48),
  ]);
  // 48 characters are the longest id accepted, so 49 are one too many.
  for (const bad of ['Abc', '-abc', 'a'.repeat(49), '', null, 'tve:', 'abc/'])
    expect(map.tveNetworkIdOf(bad)).toBeNull();
  expect(map.logSafeUrl('https://a.example:8443/live.m3u8?token=1#x')).toBe(
    'https://a.example:8443/live.m3u8',
  );
  expect(map.logSafeUrl('nothing')).toBe('<unparseable url>');
  expect(['https://a/', 'file:///etc/passwd', 'data:,x', 'x'].map(map.isFetchableUrl)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
