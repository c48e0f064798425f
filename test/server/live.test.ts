/** Tests the responses to players of live channels, at home and away. */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import type { AwayPath } from '../../src/services/viewers/streamPath.js';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { ask, from, open, read } from './client.js';

let home: Household;
/**
 * Only the types are taken here. The modules themselves load in beforeAll, once startHousehold has
 * finished.
 */
let recorder: typeof import('../../src/services/recording/recorder.js');
let setRemoteLimitsEnabled: (enabled: boolean) => void;
let lanToken: string;
beforeAll(async () => {
  home = await startHousehold({ tuners: 2, localServer: true });
  recorder = await import('../../src/services/recording/recorder.js');
  ({ setRemoteLimitsEnabled } = await import('../../src/services/viewers/remoteSessions.js'));
  lanToken = (await import('../../src/services/core/userConfig.js')).getLocalStreamToken();
  const { backend, box } = home;
  // Serves the text from the household's backend under the given name and returns its URL, so that
  // a channel can use it as its source.
  const playlist = (name: string, body: string) => {
    backend.route(`GET /${name}`, () => ({ headers: { 'content-type': 'x' }, body }), { open: true });
    return `${backend.url}/${name}`;
  };
  // The key line makes this an encrypted playlist. Channel 902 points to it, and the table below
  // expects the code drm for that channel even at home.
  const locked = playlist('locked.m3u8', '#EXTM3U\n#EXT-X-KEY:METHOD=SAMPLE-AES,URI="k"\n#EXTINF:1,\na.ts\n');
  // Channel 901 is a playlist channel whose URL leads to 2.2 on the household's own tuner box. It
  // therefore delivers real video, while /tuners is expected to count no tuner for it.
  backend.channels.added.push(
    { guide_number: '901', source_type: 'm3u', url: `http://${box.ip}:5004/auto/v2.2` },
    { guide_number: '902', source_type: 'm3u', url: locked },
  );
});
// The tests share one household with two tuners. Remote limits go back to off, and both tuners
// must be free again before the next test counts on them.
afterEach(async () => {
  setRemoteLimitsEnabled(false);
  await home.freeTuners();
});
// If startHousehold fails, home is still undefined, and the optional call keeps that first error
// from being joined by another one.
afterAll(() => home?.close());

/**
 * Counts the connections in the box's log. Tests take the number before and after a step and
 * compare the two, because the log also holds what earlier tests did.
 */
const tunes = () => home.box.log.filter(({ kind }) => kind === 'connect').length;
/**
 * Without a path, the request carries no options and counts as one from home.
 */
const start = (channel: string, away?: AwayPath) =>
  read(`/stream/${channel}/playlist.m3u8?quality=480p`, away && from(away));

// The third column is the path from away, and null means at home. An object needs to match only in
// part, so { code: 'drm' } also accepts an answer with an error text, whereas a string must be
// equal. The rows with %2F, %00 and %0A put a slash, a null byte and a line break into the path,
// and each must end as a plain 404. The reason in the stop row comes back trimmed and in lower
// case: " Exit " becomes "exit".
test.each<[string, number, AwayPath | null, object | string]>([
  ['99.9/playlist.m3u8', 404, null, { code: 'unknown_channel', error: 'Channel 99.9 is not in your lineup' }],
  ['9.1/playlist.m3u8', 403, null, { code: 'drm' }],
  ['902/playlist.m3u8', 403, null, { code: 'drm' }],
  ['901/playlist.m3u8', 403, 'relay', { code: 'm3u_local_only' }],
  ['5.1/playlist.m3u8?prewarm=1', 403, 'p2p', { code: 'prewarm_lan_only' }],
  ['5.1/raw.ts', 403, 'cloud', { code: 'raw_lan_only' }],
  ['105.1/raw.ts', 409, null, { code: 'raw_atsc3' }],
  ['901/raw.ts', 409, null, { code: 'raw_not_antenna' }],
  ['5.1/stream.m3u8', 404, null, 'Not found'],
  ['5.1/stream_a.m3u8', 404, null, 'Not found'],
  ['5.1/..%2F..%2Fx.ts', 404, null, 'Not found'],
  ['5.1/a%00.ts', 404, null, 'Not found'],
  ['5.1%0A[main]%20x/stop', 404, null, 'Not found'],
  ['5.1/status', 200, null, { phase: 'idle' }],
  ['5.1/stop?reason=%20Exit%20', 200, null, { stopped: true, channel: '5.1', reason: 'exit' }],
  ['99.9/breaks/watch', 404, null, { code: 'unknown_channel' }],
])('answers %s with %i without using a tuner', async (path, status, away, body) => {
  const before = tunes();
  const answer = await read(`/stream/${path}`, away === null ? {} : from(away));
  expect(answer).toMatchObject({ status, body });
  expect(tunes()).toBe(before);
});

test('refuses the third stream away from home without using a tuner, and never interrupts a running one', async () => {
  // Both channels run at home before the limit is switched on. The viewers away from home then
  // join running streams, so the number of tunes can stay the same until the end.
  await Promise.all([start('2.2'), start('7.1')]);
  setRemoteLimitsEnabled(true);
  // A request that did not play does not count towards the limit.
  expect((await start('99.9', 'direct')).status).toBe(404);
  // These two viewers reach the limit of 2, so the request for 5.1 below is the third stream.
  expect((await start('2.2', 'relay')).status).toBe(200);
  expect((await start('7.1', 'cloud')).status).toBe(200);
  const before = tunes();
  const third = await ask('/stream/5.1/playlist.m3u8', from('direct'));
  expect(third).toMatchObject({ status: 503, headers: { 'retry-after': '15' } });
  expect(JSON.parse(third.body.toString())).toMatchObject({ code: 'remote_stream_limit', limit: 2 });
  // Asking again for a stream that already plays is not a third one. For 7.1 this holds even
  // though the viewer's path changes from cloud to direct.
  expect((await start('2.2', 'relay')).status).toBe(200);
  expect((await start('7.1', 'direct')).status).toBe(200);
  expect(tunes()).toBe(before);

  expect(await read('/stream/7.1/progress?position=12.5', from('direct'))).toMatchObject({
    body: { tracked: true, position: 12.5 },
  });
  // The stop comes over the direct path, which 7.1 was last asked for on, and makes room for
  // another stream.
  await read('/stream/7.1/stop', from('direct'));
  // The request reached the channel lookup, so the limit is not reached any more.
  expect((await start('99.9', 'direct')).status).toBe(404);
});

test('tells the next viewer when a tuner becomes free while viewers and a recording use all of them', async () => {
  // The recording takes one of the two tuners and the viewer of 2.2 the other, which leaves none
  // for 5.1.
  await home.record({ channel_number: '7.1' });
  expect((await start('2.2')).status).toBe(200);
  const refusal = await start('5.1');
  // Without an active recording the deadline falls back to 0, so endsAt becomes a date in 1970 and
  // the comparison below fails with a readable difference instead of a TypeError.
  const [{ deadlineAt } = { deadlineAt: 0 }] = recorder.getActiveRecordings();
  const endsAt = new Date(deadlineAt).toISOString();
  // The refusal and /tuners must both tell the same facts. Of the two uses, only the recording has
  // a known end, so nextFreeAt equals its endsAt.
  const busy = {
    recordings: [{ channel: '7.1', title: 'Evening News', endsAt }],
    nextFreeAt: endsAt,
    warmStreams: 0,
  };
  expect(refusal).toEqual({
    status: 503,
    body: { error: 'All tuners in use', code: 'tuners_busy', ...busy },
  });
  expect(await read('/stream/5.1/breaks/watch')).toEqual({ status: 409, body: { error: 'no_tuner' } });
  expect((await read('/tuners')).body).toMatchObject({ total: 2, inUse: 2, available: 0, ...busy });
  // A full house does not matter to a viewer who joins a channel that already runs.
  expect((await start('2.2', 'cloud')).status).toBe(200);
});

test('starts no stream for a viewer who has already switched channels', async () => {
  const before = tunes();
  // The box answers after 500 ms, but each viewer below is gone after 50 ms, well before a stream
  // could start.
  home.box.faults.answerDelayMs = 500;
  for (const channel of ['2.2', '5.1', '2.1']) {
    const zapped = new AbortController();
    // The controller itself serves as the options of fetch, which reads only its signal property.
    const left = fetch(`http://127.0.0.1:${LOCAL_PORT}/stream/${channel}/playlist.m3u8`, zapped);
    setTimeout(() => zapped.abort(), 50);
    await expect(left).rejects.toThrow('aborted');
  }
  expect((await start('7.1')).status).toBe(200);
  home.box.faults.answerDelayMs = 0;
  // Only 7.1 has reached the box. The three abandoned channels would have made it before + 4.
  expect(tunes()).toBe(before + 1);
});

/** Sends a request as another room of the household would: from an address of its own. */
const fromRoom = (room: number) => ({
  from: `127.0.0.${100 + room}`,
  headers: { authorization: `Bearer ${lanToken}` },
});

/** Asks for a channel's playlist, and gives up when the returned function is called. */
function askFor(channel: string) {
  const giveUp = new AbortController();
  const url = `http://127.0.0.1:${LOCAL_PORT}/stream/${channel}/playlist.m3u8?quality=480p`;
  // A request that was given up resolves to null instead of rejecting. Callers can await it at any
  // time and tell it apart from an answered one, whose status stays what it was even if giveUp is
  // called later.
  const status = fetch(url, giveUp).then(
    (answer) => answer.status,
    () => null,
  );
  return { status, giveUp: () => giveUp.abort() };
}

/** Watches a channel like a player, which fetches the newest segment every second, until `stop` is called. */
async function play(channel: string, as: Parameters<typeof read>[1], stopAs = as) {
  expect((await read(`/stream/${channel}/playlist.m3u8?quality=480p`, as)).status).toBe(200);
  // The playlist lists its segments from old to new, so the last matching line names the newest
  // one.
  const fetchNewest = async () => {
    const list = String((await read(`/stream/${channel}/stream.m3u8`, as)).body);
    await read(`/stream/${channel}/${list.match(/^stream\d+\.ts$/gm)?.at(-1)}`, as);
  };
  // The first segment is fetched before play returns, so the caller can rely on a viewer who has
  // already asked for video.
  await fetchNewest();
  const timer = setInterval(fetchNewest, 1000);
  // The timer ends first, so that no new fetch follows the stop request and makes the viewer look
  // present again. The stop goes out as stopAs, which can be another path than the one used for
  // watching.
  const stop = () => {
    clearInterval(timer);
    return read(`/stream/${channel}/stop`, stopAs);
  };
  return { stop };
}

// Each row gives a function from a viewer's number to request options. Rooms differ by address,
// while the two viewers on the relay send identical options and cannot be told apart by them.
test.each([
  ['in two rooms', fromRoom],
  ['away on the same path', () => from('relay')],
])('one of two viewers %s leaves a channel, and the other keeps the picture', async (_, viewer) => {
  await Promise.all([start('2.2'), start('7.1')]); // a slow start would take longer than a viewer counts as watching
  const [first, second] = await Promise.all([play('2.2', viewer(1)), play('2.2', viewer(2))]);
  await first.stop();
  // 7.1 and 2.2 hold the two tuners. That 5.1 is refused shows that 2.2 kept its tuner for the
  // second viewer.
  expect((await read('/stream/5.1/playlist.m3u8', viewer(1))).body).toMatchObject({ code: 'tuners_busy' });
  await second.stop();
  // With both viewers gone, the tuner of 2.2 can go to 5.1.
  expect((await read('/stream/5.1/playlist.m3u8', viewer(1))).status).toBe(200);
});

test('a viewer who watches directly and reports each stop over the tunnel can change channels, and others keep theirs', async () => {
  setRemoteLimitsEnabled(true);
  // Two channels are watched and stopped in turn. If a stop over the other path did not count,
  // they would already fill the limit of 2, and 5.1 below would be refused.
  for (const channel of ['2.2', '7.1']) await (await play(channel, from('direct'), from('cloud'))).stop();
  const direct = await play('5.1', from('direct'), from('cloud'));
  const relayed = await play('5.1', from('relay'));
  // The relay viewer still watches 5.1, so this stop must not end that stream.
  await direct.stop();
  const other = await play('2.2', from('relay'));
  // 5.1 and 2.2 are the two streams allowed away from home, so 7.1 would be the third.
  expect((await start('7.1', 'relay')).body).toMatchObject({ code: 'remote_stream_limit' });
  expect((await read('/tuners')).body).toMatchObject({
    streams: [
      { channel: '5.1', warm: false },
      { channel: '2.2', warm: false },
    ],
  });
  await Promise.all([relayed.stop(), other.stop()]);
});

describe.each(['asks for a stop', 'closes the connection'])('a viewer who gives up and %s', (how) => {
  // Both variants close the connection, and one also sends a stop request. A second giveUp on the
  // same request has no effect, so a test may close the connection itself and call leave
  // afterwards.
  const leave = async (channel: string, request: ReturnType<typeof askFor>) => {
    request.giveUp();
    if (how === 'asks for a stop') await read(`/stream/${channel}/stop`);
  };

  test.each([
    ['in another room', fromRoom],
    ['at the same address', () => ({})],
  ])('does not end the start for another one who waits for the channel %s', async (_, address) => {
    const before = tunes();
    const impatient = askFor('2.2');
    const patient = read('/stream/2.2/playlist.m3u8', address(2));
    // Exactly one new connection to the box shows that both requests wait for the same start.
    await vi.waitFor(() => expect(tunes()).toBe(before + 1));
    impatient.giveUp();
    await delay(400); // the stop request comes after the server has noticed the closed connection
    await leave('2.2', impatient);
    // If the start for the patient viewer survives, 2.2 holds one of the two tuners and only one
    // of these channels can play. Two answers of 200 would mean that 2.2 had lost its tuner.
    const others = await Promise.all([start('7.1'), start('5.1')]);
    expect(others.map(({ status }) => status).sort()).toEqual([200, 503]); // either can be the first at the tuner
    expect((await patient).status).toBe(200);
  });

  test('finds a tuner for every channel while zapping, also when a recording uses all others', async () => {
    // One tuner is left for all seven channel changes, so each start depends on the previous one
    // giving the tuner up in time.
    await home.record({ channel_number: '7.1' });
    const statuses: (number | null)[] = [];
    for (const channel of ['2.1', '2.2', '5.1', '7.1', '2.1', '2.2', '5.1']) {
      const request = askFor(channel);
      await delay(700);
      await leave(channel, request);
      statuses.push(await request.status);
    }
    // A request ends with 200 if the playlist came within the 700 ms, or with null if the viewer
    // left earlier. Whatever remains after the filter is a refusal, such as 503.
    expect(statuses.filter((status) => status !== null && status !== 200)).toEqual([]);
    expect((await start('7.1')).status).toBe(200);
  });
});

test('says that all tuners are in use while another program has them, and plays as soon as one is free', async () => {
  const giveBack = [home.box.occupy(0, '7.1'), home.box.occupy(1, '7.1')];
  // Repeated attempts must get the same answer. It is a 502 here, unlike the 503 with the code
  // tuners_busy that is given when the household's own streams and recordings use the tuners.
  for (let attempt = 0; attempt < 4; attempt += 1)
    expect(await start('2.2')).toMatchObject({ status: 502, body: { error: 'All tuners in use' } });
  for (const free of giveBack) free();
  expect((await start('2.2')).status).toBe(200);
});

test('plays a playlist channel at home and over direct connections, but not over the backend or the relay', async () => {
  expect((await start('901')).status).toBe(200);
  expect((await read('/tuners')).body).toMatchObject({ inUse: 0, streams: [{ channel: '901' }] });
  const list = await read('/stream/901/stream.m3u8', from('direct'));
  const segment = /^stream\d+\.ts$/m.exec(String(list.body))?.[0];
  // Another spelling of the same folder must not bypass the rule.
  expect((await read(`/stream/901%2F/${segment}`, from('relay'))).status).toBe(404);
  // The same segment and range are asked for on each path. Bytes 0 to 187 are 188 bytes, one
  // transport stream packet, and a served part is answered with 206.
  for (const [away, status] of [
    ['p2p', 206],
    ['direct', 206],
    ['cloud', 403],
    ['relay', 403],
  ] as const) {
    const headers = { ...from(away).headers, range: 'bytes=0-187' };
    expect((await ask(`/stream/901/${segment}`, { headers })).status).toBe(status);
  }
  // The relay is closed to the video of this channel, but not to questions about its state.
  expect((await read('/stream/901/status', from('relay'))).status).toBe(200);
});

test('a raw viewer shares the tuner with all other viewers of the channel', async () => {
  // A prewarm request is answered with JSON at once instead of video.
  expect((await read('/stream/2.2/raw.ts?prewarm=1')).body).toEqual({ ok: true, state: 'warming' });
  const raw = await open('/stream/2.2/raw.ts');
  const [first] = await once(raw, 'data');
  // 0x47 is the sync byte that begins each transport stream packet, so the raw stream starts at a
  // packet boundary.
  expect([raw.statusCode, first[0]]).toEqual([200, 0x47]);
  expect((await read('/stream/2.2/playlist.m3u8', fromRoom(1))).status).toBe(200);
  // The two clients are the raw viewer and the encoder, and both read from one feed. Hence one
  // tuner is enough for the raw and the encoded stream.
  expect((await read('/tuners')).body).toMatchObject({
    inUse: 1,
    streams: [{ channel: '2.2' }],
    rawStreams: [{ clients: 2, feeds: 1 }],
  });
  expect(home.box.busyTuners()).toHaveLength(1);
  raw.destroy();
  // Neither the raw viewer nor the encoder, which reads the raw stream as well, watches the encoded stream.
  await read('/stream/2.2/stop', fromRoom(1));
  expect((await read('/tuners')).body).toMatchObject({ streams: [{ channel: '2.2', warm: true }] });
});

test('the last viewer of a channel whose encoder read a raw session leaves, and its tuner is free', async () => {
  const raw = await open('/stream/2.2/raw.ts', fromRoom(1));
  await once(raw, 'data');
  expect((await read('/stream/2.2/playlist.m3u8', fromRoom(1))).status).toBe(200);
  raw.destroy();
  await read('/stream/2.2/stop', fromRoom(1));
  // Both tuners are needed for 7.1 and 5.1 together, so the second 200 proves that 2.2 no longer
  // holds one.
  expect((await start('7.1')).status).toBe(200);
  expect((await start('5.1')).status).toBe(200);
});

test('shortens the playlist of a long home stream for viewers away from home', async () => {
  expect((await start('2.2')).status).toBe(200);
  // A viewer at home gets the list without a start tag. Away from home, the negative offset lets
  // playback begin six seconds before the end of the list.
  expect((await read('/stream/2.2/stream.m3u8')).body).not.toContain('#EXT-X-START');
  expect((await read('/stream/2.2/stream.m3u8', from('relay'))).body).toContain(
    '#EXT-X-START:TIME-OFFSET=-6',
  );
});

test('a break watch tunes a channel without viewers and gives its tuner up for one', async () => {
  // The requested 5 seconds are raised to 10, and the answer names the duration that really
  // applies.
  expect(await read('/stream/2.2/breaks/watch?ttlSec=5')).toEqual({
    status: 200,
    body: { watching: true, ttlSec: 10 },
  });
  expect((await read('/tuners')).body).toMatchObject({
    streams: [{ warm: true, breakWatch: true }],
    warmStreams: 1,
  });
  expect((await read('/stream/2.2/breaks/unwatch')).status).toBe(204);
  expect((await read('/stream/2.2/breaks/unwatch', { method: 'DELETE' })).status).toBe(405);
  // The stream is still listed after the watch has ended, only without its break watch.
  expect((await read('/tuners')).body).toMatchObject({ streams: [{ breakWatch: false }] });
});

// A null stands for a refusal. Nothing and a mere number, which is valid JSON but no object, lead
// to the default of 900. The record of 13 characters is padded with spaces, which JSON allows at
// the end, so 4097 bytes fail only because of their length: 4096 is the last size accepted.
test.each([
  ['nothing', 900, ''],
  ['a number as text', 60, '{"ttlSec":"60"}'],
  ['a mere number', 900, '5'],
  ['4096 bytes', 20, '{"ttlSec":20}'.padEnd(4096)],
  ['4097 bytes', null, '{"ttlSec":20}'.padEnd(4097)],
  ['5 MB', null, 'x'.repeat(5_000_000)],
  ['half a record', null, '{'],
])('reads the duration in a break watch request with %s as %j', async (_, ttlSec, body) => {
  const answer = await read('/stream/2.2/breaks/watch', { method: 'POST', body });
  const refusal = { status: 400, body: { error: 'body must be JSON like {"ttlSec":900}' } };
  expect(answer).toEqual(ttlSec === null ? refusal : { status: 200, body: { watching: true, ttlSec } });
});

test('a client that sends a far too large body receives the reason for the refusal', async () => {
  const url = `http://127.0.0.1:${LOCAL_PORT}/stream/2.2/breaks/watch`;
  const post = `fetch('${url}', { method: 'POST', body: 'x'.repeat(5e6) })`;
  // The script runs in a Node process of its own and sends its requests one after the other. If a
  // connection broke before the answer was read, fetch would reject, the process would end with an
  // error and execFile would fail the test.
  const script = `(async () => { for (let n = 0; n < 20; n++) console.log((await ${post}).status); })()`;
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', script]);
  expect(stdout).toBe('400\n'.repeat(20));
});
