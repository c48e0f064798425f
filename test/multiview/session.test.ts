/** Tests the multiview through the local server, on a box with four tuners. */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { FLASHING_CHANNELS } from '../../household/tuner/channels.js';
import type { CompositeStatus } from '../../src/services/multiview/compositor.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { ask, from, read } from '../server/client.js';
import { endMultiview, sessionFolders } from './end.js';

const CHANNELS = FLASHING_CHANNELS.map(({ number }) => number);
/**
 * The order matters: with all four channels in a 4sym layout, GREY is in slot 3, which the tests
 * below expect as channel 24.1.
 */
const [RED = '', GREEN = '', BLUE = '', GREY = ''] = CHANNELS;

let home: Household;
let multiview: typeof import('../../src/services/multiview/compositor.js');
beforeAll(async () => {
  home = await startHousehold({ tuners: 4, localServer: true });
  multiview = await import('../../src/services/multiview/compositor.js');
  const { backend, box } = home;
  box.channels = [...box.channels, ...FLASHING_CHANNELS];
  // Serves a text under this name from the backend and returns its address.
  const playlist = (name: string, body: string) => {
    backend.route(`GET /${name}`, () => ({ headers: { 'content-type': 'x' }, body }), { open: true });
    return `${backend.url}/${name}`;
  };
  const locked = playlist('locked.m3u8', '#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI="k"\n#EXTINF:1,\na.ts\n');
  // 901 leads to the tuner box but counts as a playlist channel, so the agent must not count a
  // tuner for it. 902 is encrypted, 903 has an address that is not for the web, and 904 has none.
  backend.channels.added.push(
    { guide_number: '900', source_type: 'tve', source_key: 'tve:lake' },
    { guide_number: '901', source_type: 'm3u', url: `http://${box.ip}:5004/auto/v2.2` },
    { guide_number: '902', source_type: 'm3u', url: locked },
    { guide_number: '903', source_type: 'm3u', url: 'ftp://example.com/a.ts' },
    { guide_number: '904', source_type: 'm3u' },
  );
});
afterEach(async () => {
  // The feeders have to go first, as they would otherwise still hold tuners of the box that all
  // tests share.
  await endMultiview();
  await home.freeTuners();
});
afterAll(() => home?.close());

const command = (verb: string, query = {}) => read(`/composite/${verb}?${new URLSearchParams(query)}`);
const start = (layout: string, ...channels: string[]) =>
  command('start', { layout, channels: channels.join(',') });
const status = (): CompositeStatus => {
  multiview.touchComposite(); // as every player does that asks for it
  return multiview.getCompositeStatus();
};
const health = () => status().slots.map((slot) => slot.health);
/**
 * The log keeps growing, so tests compare this number with an earlier one. An unchanged number
 * proves that no feeder has connected again.
 */
const tunes = () => home.box.log.filter(({ kind }) => kind === 'connect').length;
/**
 * `every` is true for an empty list, so without the check of the length this would return before
 * there are any tiles.
 */
const allPlay = () => until(() => health().length > 0 && health().every((state) => state === 'ok'));

// The bodies are matched in part, so `{}` accepts any object and only the code counts.
test.each<[string, number, object]>([
  ['start?layout=5up&channels=2.2', 400, { error: "Unknown layout '5up'" }],
  ['start?layout=2sym&channels=2.2', 400, { error: "Layout '2sym' has 2 slots but 1 channels given" }],
  ['start?layout=1up&channels=2.2%0Ax', 400, {}],
  ['start?layout=2sym&channels=2.2,9.1', 403, { code: 'drm' }],
  ['start?layout=1up&channels=902', 403, { code: 'drm' }],
  ['start?layout=1up&channels=903', 400, { error: expect.stringContaining('903 is not a web address') }],
  ['start?layout=1up&channels=900', 503, { code: expect.stringMatching(/^tve_/) }],
  ['layout?layout=1up', 400, { error: 'No composite session is running' }],
  ['assign?slot=-1&channel=2.2', 400, { error: 'assign needs ?slot=<n>&channel=<ch>' }],
  ['assign?slot=0&channel=2.2', 400, { error: 'No composite session is running' }],
  ['master.m3u8', 404, { error: 'No composite session is running' }],
  ['seg_0_1.ts', 404, { error: 'No composite session is running' }],
  ['status', 200, { active: false, healthy: true, segments: -1, slots: [], capabilities: { maxTiles: 4 } }],
  ['stop', 200, { stopped: true }],
])('without a session, answers /composite/%s with %i and uses no tuner', async (path, code, body) => {
  const before = tunes();
  expect(await read(`/composite/${path}`)).toMatchObject({ status: code, body });
  expect(tunes()).toBe(before);
});

test('grows from one tile to four and shrinks to two; tiles that stay keep their stream', async () => {
  // The tile has its tuner before the answer, so that no other request can take it.
  const started = { active: true, epoch: 0, slots: [{ channel: RED, feederAlive: true }] };
  expect(await start('1up', RED)).toMatchObject({ status: 200, body: started });
  await allPlay();
  const before = tunes();
  const grown = await command('layout', { layout: '4sym', channels: CHANNELS.join(',') });
  // The answer to the start had epoch 0, and a playing composite has 1. Growing makes it 2 and
  // shrinking 3.
  expect(grown).toMatchObject({ status: 200, body: { epoch: 2, layout: '4sym' } });
  await allPlay();
  expect(home.box.busyTuners()).toEqual([0, 1, 2, 3]);
  // Only the three new tiles connect. A fourth connection would mean that the first tile had lost
  // its stream.
  expect(tunes()).toBe(before + 3);
  expect((await read('/tuners')).body).toMatchObject({ compositeTuners: 4, available: 0 });

  // Without channels in the request, the tiles that still fit keep theirs. The tuners of the
  // others are freed a little later, hence the wait.
  const shrunk = await command('layout', { layout: '2sym' });
  expect(shrunk).toMatchObject({ status: 200, body: { epoch: 3 } });
  await until(() => home.box.busyTuners().length === 2);
  expect(health()).toEqual(['ok', 'ok']);
  expect(tunes()).toBe(before + 3);
});

test('playlist tiles use no tuner, and with them nothing is sent over the backend or the relay', async () => {
  const mixed = { layout: '4sym', channels: `${RED},901,${GREEN},904` };
  const query = new URLSearchParams(mixed);
  const barred = { status: 403, body: { code: 'm3u_local_only' } };
  expect(await read(`/composite/start?${query}`, from('cloud'))).toMatchObject(barred);
  expect((await command('start', mixed)).status).toBe(200);
  // `allPlay` would never return here, because 904 has no address and stays failed while the
  // others play.
  await until(() => health().join() === 'ok,ok,ok,failed');
  expect((await read('/tuners')).body).toMatchObject({ compositeTuners: 2 });
  expect(status().error).toBe('slot 3 (904): channel 904 has no stream URL in the lineup');
  // With playlist tiles running, even a command that names an ordinary channel is refused from
  // away. Only the status is still answered.
  for (const away of ['cloud', 'relay'] as const) {
    for (const path of ['master.m3u8', 'seg_0_1.ts', `assign?slot=0&channel=${BLUE}`])
      expect(await read(`/composite/${path}`, from(away))).toMatchObject(barred);
    expect(await read('/composite/status', from(away))).toMatchObject({
      status: 200,
      body: { active: true },
    });
  }
});

test('warm streams give way to the multiview, and a running multiview stays as it is if there are too few tuners to grow', async () => {
  const live = await import('../../src/services/live/streamer.js');
  const { ip } = home.box;
  for (const channel of ['2.2', '7.1']) await live.startStream(channel, ip);
  // Nobody watches 7.1 any more, but its stream stays warm and holds a tuner, while 2.2 is still
  // in use.
  live.releaseStream('7.1', 'exit', '');
  await start('2sym', RED, GREEN);
  await allPlay();
  // Of the four tuners, 2.2 has one and the tiles have two. Only that of the warm stream can be
  // freed, so one is available for two new tiles. `ask` is used because the headers matter too.
  const refused = await ask(`/composite/layout?layout=4sym&channels=${CHANNELS.join(',')}`);
  expect(refused).toMatchObject({ status: 503, headers: { 'retry-after': '10' } });
  expect(JSON.parse(refused.body.toString())).toMatchObject({
    code: 'tuners_busy',
    error: 'Composite needs 2 tuners but only 1 are free',
  });
  expect(live.isStreamActive('7.1')).toBe(false);
  expect(live.isStreamActive('2.2')).toBe(true);
  // The epoch is still 1, so the refused request has not restarted the composite.
  expect(status()).toMatchObject({ layout: '2sym', epoch: 1, healthy: true });
});

test('a recording that is due takes the tuner of one tile, whose status says so, and the other tiles go on', async () => {
  await start('4sym', ...CHANNELS);
  await allPlay();
  // Taken before the recording is requested, so that only connections made from then on count as
  // its own.
  const dueAt = Date.now();
  const id = await home.record({ channel_number: '2.2' });
  expect(id).not.toBe('');
  // The last tile gives way, and the status has to say so as soon as the request for the recording
  // is answered.
  expect(status().error).toBe('slot 3 (24.1): a recording needs its tuner');
  const recorder = await import('../../src/services/recording/recorder.js');
  await until(() => recorder.getActiveRecordings().some(({ recordingId }) => recordingId === id));
  await until(() =>
    home.box.log.some(({ kind, path, atMs }) => kind === 'connect' && path.endsWith('v2.2') && atMs >= dueAt),
  );
  expect(health().join()).toBe('ok,ok,ok,failed');
  // The recording now has the tuner of slot 3, so no tuner is free for it. Slot 0 can still
  // change, because its new channel takes over the tuner it already has.
  expect((await command('assign', { slot: 3, channel: '7.1' })).status).toBe(503);
  expect((await command('assign', { slot: 0, channel: '7.1' })).status).toBe(200);
});

test('a tile plays again after its tuner box has moved to another address', async () => {
  const { getCachedDevices, setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  const [devices, { ip }] = [getCachedDevices(), home.box];
  await start('1up', RED);
  await allPlay();
  const before = tunes();
  const newIp = ip.replace(/\d+$/, '9');
  // The box moves before the list of devices is updated, so the running feeder loses its stream. A
  // new connection can only succeed with the new address from the list.
  await home.box.moveTo(newIp);
  setCachedDevices(devices.map((device) => ({ ...device, ip: newIp })));
  await until(() => tunes() > before);
  await allPlay();
  // Moves the box back, since the following tests use the same household.
  await home.box.moveTo(ip);
  setCachedDevices(devices);
});

test('a tile gets its next channel on a full box, and the status says why a channel cannot be received', async () => {
  await start('4sym', ...CHANNELS);
  await allPlay();
  // The commands follow each other without waiting for a picture. All four tuners are busy, so
  // each change has to make do with the tuner of the slot, and only the last channel may remain.
  for (const channel of ['2.2', '7.1', '2.2', RED, GREY]) await command('assign', { slot: 0, channel });
  await allPlay();
  expect(status().slots[0]?.channel).toBe(GREY);
  home.box.channels = home.box.channels.map((channel) =>
    channel.number === '7.1' ? { ...channel, reception: 'none' } : channel,
  );
  await command('assign', { slot: 1, channel: '7.1' });
  // A channel without reception fails only after several attempts, so the state is awaited before
  // the error is compared.
  await until(() => health()[1] === 'failed');
  expect(status().error).toMatch(/^slot 1 \(7\.1\): feeder exited 3 times .* channel 7\.1 is not playable$/);
  expect(health().filter((state) => state === 'ok')).toHaveLength(3);
});

test('the status reports a tile whose tuner falls silent, and the tile gets another feeder on a full box', async () => {
  await start('4sym', ...CHANNELS);
  await allPlay();
  const before = tunes();
  home.box.faults.lostChannels = [GREY];
  await vi.waitFor(() => expect(health().join()).toBe('ok,ok,ok,stalled'), 50_000);
  expect(status().error).toMatch(/^slot 3 \(24\.1\): .+/);
  // The fault is lifted only after a new connection. Otherwise the old feeder could recover by
  // itself, and the test would not show that the tile got another one.
  await until(() => tunes() > before);
  home.box.faults.lostChannels = [];
  await allPlay();
});

test('the end of the composite, of the session or of all requests leaves no tuner, process or folder', async () => {
  const { currentSession } = await import('../../src/services/multiview/session.js');
  // The composite process dies, a client stops the session, or the last request appears 20 s older
  // than it is, which spares the test the real wait.
  const ends = [
    () => currentSession()?.composite?.kill('SIGKILL'),
    () => command('stop'),
    () => {
      const session = currentSession();
      if (session) session.lastAccess -= 20_000;
    },
  ];
  // The same layout starts again after each end, so anything left behind would also disturb the
  // next round.
  for (const end of ends) {
    await start('2sym', RED, GREEN);
    await allPlay();
    expect(sessionFolders()).toHaveLength(1);
    await end();
    // Asks the module directly, because `status` counts as a request and would keep an abandoned
    // session alive.
    await until(
      () =>
        !multiview.isCompositeActive() && sessionFolders().length === 0 && home.box.busyTuners().length === 0,
    );
  }
});
