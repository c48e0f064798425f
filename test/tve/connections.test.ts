/** Tests how the relay shares the one connection that a playlist's provider allows the household. */
import type { Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LiveStreamEntry } from '../../src/services/live/streamer/state.js';
import { activeStreams } from '../../src/services/live/streamer/state.js';
import { programmeOf } from '../../src/services/recording/programmes.js';
import type { ActiveRecording } from '../../src/services/recording/recorder/state.js';
import { activeRecordings } from '../../src/services/recording/recorder/state.js';
import { normalizeSchedule } from '../../src/services/recording/schedule.js';
import { webInputArgs } from '../../src/services/tuners/webInput.js';
import { startPlaylistRelay, stopPlaylistRelay } from '../../src/services/tve/relay.js';

let provider: Server;
let base: string;
/** What the provider does with a second connection. */
let second: 'refuses' | 'accepts and closes the first' | 'accepts';
/** The channels that the provider sends at the moment. */
let sent: Map<string, ServerResponse>;
/**
 * The requested channels in order of arrival, including refused ones. The tests use it to see
 * whether the relay connected again or answered by itself.
 */
let requests: string[];
/** Playlists that wait until the provider is asked for another one. */
let lists: ServerResponse[];
/** True while the provider's server restarts. */
let isDown: boolean;
/** True when the provider keeps its connections open, but sends nothing more. */
let isSilent: boolean;

// The provider has to listen before `base` can be formed, and the relay starts afresh for each
// test so that it remembers nothing of earlier connections.
beforeEach(async () => {
  second = 'refuses';
  sent = new Map();
  requests = [];
  lists = [];
  isDown = false;
  isSilent = false;
  provider = createServer((req, res) => {
    const channel = req.url?.slice(1) ?? '';
    requests.push(channel);
    if (isDown) return void res.destroy();
    // Fails whether or not another connection is open. Some tests also fetch it directly, just to
    // wait for a round trip to the provider.
    if (channel === 'broken') return void res.writeHead(503).end();
    if (channel.startsWith('list')) {
      // The first request stays open until a second one arrives, and then both are answered. A
      // relay that fetched playlists strictly one after the other would never get the first.
      if (lists.push(res) > 1) for (const list of lists) list.end('#EXTM3U\n#EXTINF:2,\nsegment.ts\n');
      return;
    }
    // A Map keeps the order of insertion, so this is the oldest open channel with its response.
    const [first] = sent;
    if (first && second === 'refuses') return void res.writeHead(403).end();
    if (first && second === 'accepts and closes the first') first[1].destroy();
    sent.set(channel, res.setHeader('accept-ranges', 'bytes')); // some providers say so, although nobody can jump in live TV
    // The steady trickle keeps the stream alive. In silence, the connection stays open without
    // data.
    const timer = setInterval(() => isSilent || res.write('G'), 20);
    res.on('close', () => {
      clearInterval(timer);
      // A channel may already have a new connection when its old one closes. Without this
      // comparison, the late close would remove the new one from `sent`.
      if (sent.get(channel) === res) sent.delete(channel);
    });
  });
  await new Promise<void>((resolve) => provider.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
  await startPlaylistRelay();
});
// The clock and the two shared registers are reset first, so the next test starts without streams,
// recordings or a shifted date. The endless streams have to be cut off because `close` calls back
// only when no connection is left.
afterEach(async () => {
  vi.useRealTimers();
  activeRecordings.clear();
  activeStreams.clear();
  await stopPlaylistRelay();
  provider.closeAllConnections();
  await new Promise((resolve) => provider.close(resolve));
});

/** Receives a channel like ffmpeg. `isOver` becomes true when the stream has ended. */
async function receive(channel: string): Promise<{ status: number; isOver: boolean }> {
  // The last of the input arguments is the address that ffmpeg would open, so the request takes
  // the same way through the relay.
  const { status, body } = await fetch(webInputArgs(`${base}/${channel}`).at(-1) ?? '');
  const reader = { status, isOver: false };
  const read = async () => {
    for await (const _ of body ?? []);
  };
  // Reads in the background and is not awaited, since a live stream does not end by itself. A
  // broken connection counts as an end just like a regular one, and `isOver` changes on the object
  // that the caller already has.
  read()
    .catch(() => {})
    .finally(() => {
      reader.isOver = true;
    });
  return reader;
}

function watch(
  channel: string,
  warmSince: number | null = null,
): Promise<{ status: number; isOver: boolean }> {
  // The stream is registered before the request, because the relay needs the entry to judge who is
  // asking. Null in `warmSince` stands for a stream that is being watched, a time for one that
  // nobody watches.
  activeStreams.set(channel, { webUrl: `${base}/${channel}`, warmSince } as LiveStreamEntry);
  return receive(channel);
}

/**
 * `begunAtMs` decides which of two recordings is older, and `endMs` is when the programme is over.
 * With the default of Infinity it is never over, so the recording counts as needed throughout.
 */
function record(
  channel: string,
  begunAtMs = 0,
  endMs = Infinity,
  end = () => {},
): Promise<{ status: number; isOver: boolean }> {
  const streamUrl = `${base}/${channel}`;
  // The schedule runs from a minute ago to an hour ahead, so it is under way when the recording
  // starts.
  const [start_time, end_time] = [-60_000, 3_600_000].map((ms) => new Date(Date.now() + ms).toISOString());
  const schedule = normalizeSchedule({
    id: channel,
    source_type: 'm3u',
    stream_url: streamUrl,
    start_time,
    end_time,
  });
  const programme = { ...programmeOf(schedule), attempts: [{ begunAtMs, endMs }] };
  activeRecordings.add({ programme, streamUrl, end } as ActiveRecording);
  return receive(channel);
}

/** Until the provider must have noticed that a connection has ended. The clock then stands still. */
function passTime(): void {
  // Without fake timers, this replaces only the date. The provider's interval and the waiting in
  // the tests go on in real time.
  vi.setSystemTime(Date.now() + 60_000);
}

test('whoever watches the channel that is being recorded shares its connection', async () => {
  const recording = await record('one');
  const viewer = await watch('one');
  expect([recording, viewer]).toEqual([
    { status: 200, isOver: false },
    { status: 200, isOver: false },
  ]);
  // The provider saw a single request, so the viewer was served from the recording's connection.
  expect(requests).toEqual(['one']);
});

test('when one reader gives up a silent connection, the others do not keep it open either', async () => {
  const recording = await record('one');
  const viewer = new AbortController();
  await fetch(webInputArgs(`${base}/one`).at(-1) ?? '', { signal: viewer.signal });
  isSilent = true;
  await fetch(`${base}/broken`); // by now, all that was sent before has arrived
  passTime();
  // The recording has not given up itself. Its stream ends because the viewer's abort makes the
  // relay drop the shared connection, which has been silent for a minute by the mocked clock.
  viewer.abort();
  await vi.waitFor(() => expect(recording.isOver).toBe(true));
});

test('when the provider refuses a second connection, a stream that nobody watches gives way to a viewer, and a viewer to a recording', async () => {
  // The time marks a stream that nobody watches, so it gives way to the viewer of 'two'.
  const left = await watch('one', Date.now());
  const watched = await watch('two');
  expect([left.isOver, watched]).toEqual([true, { status: 200, isOver: false }]);
  passTime();
  // A viewer does not displace another viewer: the provider's 403 is passed on and 'two' goes on.
  expect(await watch('three')).toMatchObject({ status: 403 });
  expect(watched.isOver).toBe(false);
  expect(await record('four')).toEqual({ status: 200, isOver: false });
  expect(watched.isOver).toBe(true);
  passTime();
  expect(await watch('two')).toMatchObject({ status: 403 });
  expect([...sent.keys()]).toEqual(['four']);
});

test('no viewer gives way to a recording whose own channel fails', async () => {
  second = 'accepts';
  const watched = await watch('one');
  expect(await record('broken')).toMatchObject({ status: 503 });
  // After the failure there is another request for 'one', the viewer's channel, which this
  // provider accepts next to the open one. The viewer keeps the stream and the recording gets the
  // 503 of its own channel.
  expect([watched.isOver, requests]).toEqual([false, ['one', 'broken', 'one']]);
});

test('a recording that loses its connection to a viewer takes it back, and keeps it', async () => {
  second = 'accepts and closes the first';
  const recording = await record('one');
  const viewer = await watch('two');
  await vi.waitFor(() => expect(recording.isOver).toBe(true));
  const rest = await record('one');
  await vi.waitFor(() => expect(viewer.isOver).toBe(true));
  // The 429 comes from the relay, as the provider never sends this status. The request list
  // confirms it: the second attempt at 'two' does not reach the provider, where it would have
  // closed the recording's connection again.
  expect(await watch('two')).toMatchObject({ status: 429 });
  expect([rest.isOver, requests]).toEqual([false, ['one', 'two', 'one']]);
});

test('of two recordings that can only have one connection, the one that began first keeps it', async () => {
  second = 'accepts and closes the first';
  const first = await record('one', 1);
  const other = await record('two', 2);
  await vi.waitFor(() => expect(first.isOver).toBe(true));
  // The recording is still registered from before, so it only has to connect again. Its start at 1
  // is earlier than 2, so it wins the connection back and the other one is refused by the relay.
  const rest = await receive('one');
  await vi.waitFor(() => expect(other.isOver).toBe(true));
  expect(await receive('two')).toMatchObject({ status: 429 });
  expect(rest.isOver).toBe(false);
});

test('a recording goes on in the same file when the provider ends the connection after a while, also when its server restarts', async () => {
  const recording = await record('one');
  // By the clock, the connection has now lasted a minute. This is what separates the first loss,
  // after which the relay connects again, from the second one.
  passTime();
  isDown = true;
  sent.get('one')?.destroy();
  // Waits for at least one failed attempt during the restart, so that the relay has to try more
  // than once.
  await vi.waitFor(() => expect(requests.length).toBeGreaterThan(1));
  isDown = false;
  await vi.waitFor(() => expect(sent.has('one')).toBe(true), 5000);
  sent.get('one')?.write('G');
  await fetch(`${base}/broken`); // by now, the rest of the stream has begun
  // Forgets the earlier requests, so that any entry from here on would be a new attempt to
  // connect. The clock has stood still since the reconnection, so this connection ends at the age
  // of zero and the recording ends with it.
  requests = [];
  sent.get('one')?.destroy(); // this time at once, as after a short film which says that the account has expired
  await vi.waitFor(() => expect(recording.isOver).toBe(true));
  expect(requests).toEqual([]);
});

test('a recording whose programme is over ends as planned when the next programme needs its connection', async () => {
  const end = vi.fn();
  // The programme ends at the current time, so after the minute that passes next, the recording is
  // only in its padding.
  const padding = await record('one', 1, Date.now(), end);
  passTime();
  expect(await record('two', 2)).toMatchObject({ status: 200 });
  // `end` is called exactly once, so the recording finishes through its regular end and not just
  // through a lost connection.
  expect([padding.isOver, end.mock.calls.length]).toEqual([true, 1]);
});

test('carries the playlists of channels whose addresses do not name one, also two at the same time', async () => {
  activeStreams.set('list1', { webUrl: `${base}/list1`, warmSince: 1 } as LiveStreamEntry); // less important than the other one
  // Both requests start before either is awaited. The provider holds back its playlists until it
  // has been asked for both, so awaiting them one by one would block.
  const masters = ['list1', 'list2'].map(async (channel) =>
    (await fetch(webInputArgs(`${base}/${channel}`).at(-1) ?? '')).text(),
  );
  // The last line must be an address on the relay itself, not the provider's segment, so that the
  // player's further requests also go through the relay.
  for (const master of masters) expect(await master).toMatch(/\n\/tve\/.+\/video\.m3u8\n$/);
});
