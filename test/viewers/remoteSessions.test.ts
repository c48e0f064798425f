/*
 * Plays viewers away from home who start, switch and abandon streams, and checks which sessions
 * are kept, refused or ended. A stream passes admitRemoteStream and then expectPlaylist, whose
 * returned function reports whether the playlist went out; later requests and progress keep the
 * session alive until a sweep ends it. Callbacks stand in for the live streams: they read running,
 * breakWatched and consumers and write to stopped and released, so a test sets up the household
 * and reads the effects there.
 */
import { beforeEach, expect, test, vi } from 'vitest';

type Sessions = typeof import('../../src/services/viewers/remoteSessions.js');
const MINUTE = 60_000;
const START = new Date(2026, 4, 3, 12).getTime();

let sessions: Sessions;
let stopped: string[];
let released: string[];
const running = new Set<string>();
const breakWatched = new Set<string>();
let consumers: string[];

beforeEach(async () => {
  // The sessions live in the module itself, so a fresh import gives each test an empty list.
  vi.resetModules();
  sessions = await import('../../src/services/viewers/remoteSessions.js');
  stopped = [];
  released = [];
  consumers = [];
  running.clear();
  breakWatched.clear();
  for (const channel of ['5.1', '7.1', '9.1']) running.add(channel);
  sessions.setLiveStreams({
    isActive: (channel) => running.has(channel),
    isBreakWatched: (channel) => breakWatched.has(channel),
    otherConsumers: () => consumers,
    release: (channel) => void released.push(channel),
    stop: (channel) => void stopped.push(channel),
  });
  sessions.setRemoteLimitsEnabled(true);
});

/** Requests a playlist. The returned function reports whether the playlist was sent. */
function request(path: 'relay' | 'cloud', channel: string) {
  expect(sessions.admitRemoteStream(path, 'live', channel)).toBeNull();
  return sessions.expectPlaylist(path, 'live', channel);
}

/** Starts a stream whose playlist was sent, and returns the refusal if there is one. */
function watch(path: 'relay' | 'direct' | 'p2p', channel: string, now = START) {
  const refusal = sessions.admitRemoteStream(path, 'live', channel, now);
  if (!refusal) sessions.expectPlaylist(path, 'live', channel)(true);
  return refusal;
}

const keys = () => sessions.getRemoteSessionsInfo().map(({ path, target }) => `${path} ${target}`);

test('refuses the third away stream, but never a running one', () => {
  expect(watch('relay', '5.1')).toBeNull();
  // The same target counts twice, as live and as recording, so these two streams fill the limit of
  // 2.
  expect(sessions.admitRemoteStream('direct', 'recording', '5.1', START)).toBeNull();
  expect(watch('relay', '9.1')).toMatchObject({ code: 'remote_stream_limit', limit: 2, retryAfterSec: 15 });
  expect(watch('relay', '5.1')).toBeNull();
  expect(sessions.admitRemoteStream('lan', 'live', '9.1')).toBeNull();
  expect(keys()).toEqual(['relay 5.1', 'direct 5.1']);
});

test('keeps the session when a viewer switches to another path', () => {
  watch('direct', '5.1');
  watch('relay', '7.1');
  sessions.noteRemoteBytes('direct', 'live', '5.1', 500, START);
  // Two sessions are open, yet this stream is admitted, because it takes over the direct session
  // of the same channel. The age carries on at 60 s, while the bytes start again at 0.
  expect(watch('relay', '5.1', START + MINUTE)).toBeNull();
  expect(sessions.getRemoteSessionsInfo(START + MINUTE)).toMatchObject([
    { path: 'relay', target: '7.1' },
    { path: 'relay', target: '5.1', ageSec: 60, bytes: 0 },
  ]);
  // A failed attempt on a third path must not end the session either.
  request('cloud', '5.1')(false);
  expect(keys()).toEqual(['relay 7.1', 'cloud 5.1']);
});

test('ends a session that gets no playlist, unless another request is pending', () => {
  const [first, second] = [request('relay', '5.1'), request('relay', '5.1')];
  first(false);
  expect(keys()).toEqual(['relay 5.1']);
  second(false);
  expect(keys()).toEqual([]);
  watch('relay', '7.1');
  // A playlist was already sent for this session, so a later failed request does not end it.
  request('relay', '7.1')(false);
  expect(keys()).toEqual(['relay 7.1']);
});

test('keeps the new session when the request of an ended one fails', () => {
  const abandoned = request('relay', '5.1');
  sessions.endRemoteSession('live', '5.1');
  const next = request('relay', '5.1');
  // This callback belongs to the ended session. Path and channel are the same, but it must not
  // touch the new session, whose own request is still pending.
  abandoned(false);
  next(true);
  expect(keys()).toEqual(['relay 5.1']);
});

test('replaces a session whose channel has ended after 20 s of silence, when the limit is reached', () => {
  watch('relay', '5.1');
  watch('relay', '7.1');
  running.delete('5.1');
  expect(watch('relay', '9.1', START + 19_000)).not.toBeNull();
  expect(watch('relay', '9.1', START + 20_000)).toBeNull();
  expect(keys()).toEqual(['relay 7.1', 'relay 9.1']);
});

test('requests and progress keep a session alive, sent bytes do not', () => {
  watch('relay', '5.1');
  watch('relay', '7.1');
  sessions.noteRemoteBytes('relay', 'live', '5.1', 1000, START + 80_000);
  expect(sessions.noteRemoteProgress('relay', 'live', '7.1', 0, START + 80_000)).toBe(true);
  // The last request for 5.1 was 91 s ago, and its bytes at 80 s do not count. 7.1 reported its
  // position 11 s ago, and even the position 0 counts as a sign of life.
  expect(sessions.sweepRemoteSessions(START + 91_000).expired).toEqual(['relay:live:5.1']);
  expect(sessions.noteRemoteProgress('relay', 'live', '5.1', 3, START)).toBe(false);
  expect(stopped).toEqual([]);
});

/**
 * A killed session takes its stream with it, because nobody else needs the stream; an expired one
 * ends alone, and a break watch gets the stream released instead of stopped. The consumer
 * p2p:abcdefgh is the player itself, so it does not keep the stream running.
 */
const households = [
  { what: 'no other viewer', prepare: () => {}, lists: { killed: 1 }, ends: 'stop' },
  {
    what: 'a viewer at home',
    prepare: () => sessions.noteLanRequest('live', '5.1', START + 49 * MINUTE),
    lists: { expired: 1 },
  },
  { what: 'a viewer on another path', prepare: () => consumers.push('direct'), lists: { expired: 1 } },
  {
    what: 'only itself as consumer',
    prepare: () => consumers.push('p2p:abcdefgh'),
    lists: { killed: 1 },
    ends: 'stop',
  },
  { what: 'an ended channel', prepare: () => running.delete('5.1'), lists: { expired: 1 } },
  { what: 'a break watch', prepare: () => breakWatched.add('5.1'), lists: { expired: 1 }, ends: 'release' },
];
test.each(households.map((row) => [row.what, row] as const))(
  'ends the session of a player whose position does not change for 45 min, with %s',
  (_, { prepare, lists, ends }) => {
    watch('p2p', '5.1');
    // The position last changes at minute 4, since the step from 100 to 100.3 is too small to
    // count. At minute 49 exactly 45 minutes have passed and nothing is killed; 1 ms later the
    // session ends.
    sessions.noteRemoteProgress('p2p', 'live', '5.1', 100, START + 4 * MINUTE);
    for (let minute = 5; minute < 50; minute++)
      sessions.noteRemoteProgress('p2p', 'live', '5.1', 100.3, START + minute * MINUTE);
    expect(sessions.sweepRemoteSessions(START + 49 * MINUTE).killed).toEqual([]);
    prepare();
    const { killed, expired } = sessions.sweepRemoteSessions(START + 49 * MINUTE + 1);
    expect({ killed: killed.length, expired: expired.length }).toEqual({ killed: 0, expired: 0, ...lists });
    expect({ stopped, released }).toEqual({
      stopped: ends === 'stop' ? ['5.1'] : [],
      released: ends === 'release' ? ['5.1'] : [],
    });
    expect(keys()).toEqual([]);
  },
);

test('warns once about a player that never reports a position, and never stops its stream', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  watch('relay', '5.1');
  for (const minute of [46, 47]) {
    // The new request keeps the session from expiring, so the sweep has to judge it by a position
    // that was never reported.
    watch('relay', '5.1', START + minute * MINUTE);
    expect(sessions.sweepRemoteSessions(START + minute * MINUTE).unreapable).toHaveLength(1);
  }
  expect(warn).toHaveBeenCalledOnce();
  expect(stopped).toEqual([]);
});

test('keeps the usage of the three latest local days', () => {
  const noon = (day: number) => new Date(2026, 8, day, 12).getTime();
  // The days arrive out of order and each byte count equals its day, so the result shows that day
  // 9 is dropped and the others are sorted.
  for (const day of [9, 10, 12, 11]) sessions.noteRemoteBytes('cloud', 'live', '5.1', day, noon(day));
  sessions.noteRemoteBytes('p2p', 'recording', 'x', 5, noon(12));
  expect(sessions.getRemoteUsage()).toEqual([
    { day: '2026-09-10', cloudBytes: 10, relayBytes: 0, directBytes: 0, p2pBytes: 0 },
    { day: '2026-09-11', cloudBytes: 11, relayBytes: 0, directBytes: 0, p2pBytes: 0 },
    { day: '2026-09-12', cloudBytes: 12, relayBytes: 0, directBytes: 0, p2pBytes: 5 },
  ]);
});

test('counts nothing while the limits are off', () => {
  watch('relay', '5.1');
  // Switching the limits off also drops the session that is already open.
  sessions.setRemoteLimitsEnabled(false);
  for (const channel of ['5.1', '7.1', '9.1']) expect(watch('relay', channel)).toBeNull();
  sessions.noteRemoteBytes('relay', 'live', '5.1', 5);
  expect([keys(), sessions.getRemoteUsage()]).toEqual([[], []]);
});

test.each([
  ['3.7', 3],
  ['0', 2],
  ['0.5', 2],
  ['-1', 2],
  ['abc', 2],
])('a limit of %s means %i streams', (value, limit) => {
  // The module is already loaded here, so the limit has to be read at the call. 3.7 is cut to 3,
  // while a value below 1 or a text that is no number gives 2.
  vi.stubEnv('TREVIK_MAX_REMOTE_STREAMS', value);
  expect(sessions.getMaxRemoteStreams()).toBe(limit);
  vi.unstubAllEnvs();
});
