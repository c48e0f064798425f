/** Tests the pure rules of the live streams. */
import { expect, test, vi } from 'vitest';
import { isPrewarmUrl, prewarmAfterJoin } from '../../src/services/live/prewarm.js';
import { parseVideoGeometry } from '../../src/services/live/probeCache.js';
import type { JoinRequest, RunningStream } from '../../src/services/live/streamer/joinRule.js';
import { decideJoin } from '../../src/services/live/streamer/joinRule.js';
import { declareCaptions, remoteLiveWindow } from '../../src/services/live/streamer/playlists.js';
import {
  cadenceFor,
  forceKeyFramesArg,
  listSizeFor,
} from '../../src/services/live/streamer/segmentCadence.js';
import type { LiveStreamEntry } from '../../src/services/live/streamer/state.js';
import { activeStreams } from '../../src/services/live/streamer/state.js';
import type { Remaining } from '../../src/services/live/streamer/streamConsumers.js';
import {
  consumerKey,
  liveMediaChannel,
  noteStop,
  noteStreamConsumer,
  otherStreamConsumers,
  waitForStart,
  whoRemains,
} from '../../src/services/live/streamer/streamConsumers.js';
import { chunkForLog, noteFfmpegProgress } from '../../src/services/live/streamer/supervision.js';
import { streamWindowSec, timeshiftWindowSec } from '../../src/services/live/streamer/timeshiftWindow.js';
import { warmHoldFor, warmTtlMs } from '../../src/services/live/streamer/warmHold.js';
import { isWebSourceUrl, redactWebPaths, webSourceInputArgs } from '../../src/util/webSource.js';

const watched: RunningStream = { quality: 'auto', surround: false, prewarm: false, warm: false };
const away: JoinRequest = {
  quality: 'auto',
  mayRaise: false,
  capped: true,
  surround: false,
  prewarm: false,
  others: null,
};
const home: JoinRequest = { ...away, mayRaise: true, capped: false };

test.each<[string, Partial<RunningStream>, JoinRequest, 'joins' | string]>([
  ['a viewer at home with a higher quality raises that of all viewers', { quality: '480p' }, home, 'auto'],
  [
    'a viewer away from home with a higher quality joins the stream as it is',
    {},
    { ...away, quality: '1080p' },
    'joins',
  ],
  [
    'a viewer at home with a lower quality joins the stream as it is',
    {},
    { ...home, quality: '480p' },
    'joins',
  ],
  [
    'the only viewer, away from home, can lower the quality',
    {},
    { ...away, quality: '480p', others: [] },
    '480p',
  ],
  [
    'a viewer away from home cannot lower the quality while somebody else watches',
    {},
    { ...away, quality: '480p', others: ['lan'] },
    'joins',
  ],
  [
    'a warm stream that nobody watches gets the quality of the next viewer',
    { warm: true },
    { ...away, quality: '480p' },
    '480p',
  ],
  [
    'a pre-warmed stream gets the quality of the next pre-warm request',
    { prewarm: true },
    { ...home, quality: 'best', prewarm: true },
    'best',
  ],
  [
    'a pre-warm request does not change the quality of a watched stream',
    {},
    { ...home, quality: 'best', prewarm: true },
    'joins',
  ],
  [
    'a pre-warm request does not change the sound of a watched stream',
    { surround: true },
    { ...home, prewarm: true },
    'joins',
  ],
  [
    'a viewer on a capped path lowers the quality "best"',
    { quality: 'best' },
    { ...away, quality: '480p' },
    '480p',
  ],
  [
    'a viewer without surround sound changes the stream to stereo and keeps its quality',
    { surround: true },
    { ...away, quality: '480p' },
    'auto',
  ],
  [
    'a viewer with surround sound joins a stream that has it',
    { surround: true },
    { ...home, surround: true },
    'joins',
  ],
])('%s', (_, running, request, outcome) => {
  const decision = decideJoin({ ...watched, ...running }, request);
  expect(decision.kind === 'join' ? 'joins' : decision.quality).toBe(outcome);
});

test('a real request turns a pre-warmed stream into a normal one, and a pre-warm request joins an idle stream', () => {
  expect(prewarmAfterJoin({ prewarm: true, warm: false }, false)).toEqual({ prewarm: false, promoted: true });
  expect(prewarmAfterJoin({ prewarm: false, warm: true }, true)).toEqual({ prewarm: true, promoted: false });
  expect(prewarmAfterJoin({ prewarm: false, warm: false }, true)).toEqual({
    prewarm: false,
    promoted: false,
  });
  expect(isPrewarmUrl('/stream/5.1/playlist.m3u8?quality=auto&prewarm=1')).toBe(true);
  for (const url of ['/stream/5.1/playlist.m3u8', '/stream/5.1/stream0.ts?prewarm=1']) {
    expect(isPrewarmUrl(url)).toBe(false);
  }
});

test('the playlist covers the whole window even with short first segments', () => {
  const home1s = { steadySec: 1, warmupStart: true, appending: false, ladder: false };
  const cadence = cadenceFor(home1s);
  expect(forceKeyFramesArg(cadence)).toBe('expr:if(lt(t,6),gte(t,n_forced*0.5),gte(t,6+(n_forced-12)*1))');
  expect(listSizeFor(5400, cadence)).toBe(5406);
  for (const change of [{ appending: true }, { ladder: true }, { warmupStart: false }, { steadySec: 0.75 }]) {
    expect(cadenceFor({ ...home1s, ...change }).warmupSec).toBeNull();
  }
});

test.each([
  ['15', undefined, 30],
  ['200', undefined, 180],
  [' ', 45.5, 46],
  ['abc', undefined, 90],
  [undefined, undefined, 90],
])('TREVIK_TIMESHIFT_MIN %j and the setting %j give %i minutes', (env, setting, minutes) => {
  expect(timeshiftWindowSec(env, setting)).toBe(minutes * 60);
  expect(streamWindowSec(true, minutes * 60)).toBe(600);
});

test('a later release can only shorten the time that a stream is kept', () => {
  const ttlMs = warmTtlMs(undefined);
  const held = (
    reason: 'release' | 'exit',
    now: number,
    current: { warmSince: number; holdMs: number } | null,
  ) => {
    const hold = warmHoldFor({ reason, ttlMs, current, now });
    if (hold === 'stop') throw new Error('not held');
    return hold;
  };
  const left = held('release', 1000, null);
  expect(left).toEqual({ warmSince: 1000, holdMs: 30_000 });
  const gone = held('exit', 3000, left);
  expect(gone).toEqual({ warmSince: 1000, holdMs: 7000 });
  expect(held('release', 4000, gone)).toEqual(gone);
  for (const [setting, ms] of [
    ['0', 0],
    ['-1', 30_000],
    ['1.5', 1500],
    ['soon', 30_000],
  ] as const) {
    expect(warmTtlMs(setting)).toBe(ms);
  }
  expect(warmHoldFor({ reason: 'release', ttlMs: 0, current: null, now: 1 })).toBe('stop');
});

test('remembers other viewers for 30 s', () => {
  const viewer = consumerKey('p2p', 'ann');
  noteStreamConsumer('5.1', viewer, { now: 0 });
  noteStreamConsumer('5.1', consumerKey('lan', 'bob'), { now: 0 });
  expect(otherStreamConsumers('5.1', viewer, 30_000)).toEqual(['lan']);
  expect(otherStreamConsumers('5.1', viewer, 30_001)).toEqual([]);
  expect(liveMediaChannel('/stream/5%2E1/stream_0.m3u8?x=/y')).toBe('5.1');
  for (const url of ['/stream/5.1/status', '/stream/%zz/a.ts', '/recording/5.1/a.ts']) {
    expect(liveMediaChannel(url)).toBeNull();
  }
});

const parties: {
  who: string;
  plays: string[];
  waits?: string;
  fetches?: string;
  soon: Remaining;
  later: Remaining;
}[] = [
  { who: 'the only viewer', plays: ['relay'], soon: 'nobody', later: 'nobody' },
  { who: 'a viewer whose player was reloaded', plays: ['relay', 'relay'], soon: 'unclear', later: 'nobody' },
  {
    who: 'one of two viewers',
    plays: ['direct', 'p2p:b'],
    fetches: 'p2p:b',
    soon: 'unclear',
    later: 'somebody',
  },
  {
    who: 'a viewer while another one waits',
    plays: ['relay'],
    waits: 'relay',
    soon: 'unclear',
    later: 'somebody',
  },
];
test.each(parties.map((party) => [party.who, party.soon, party.later, party] as const))(
  'after %s away from home has left, %s remains, and %s 3 s later',
  (_who, _soon, _later, party) => {
    const { who: channel, plays, waits, fetches, soon, later } = party;
    vi.useFakeTimers();
    activeStreams.set(channel, { segmentSec: 2, replacedAt: null } as LiveStreamEntry);
    for (const key of plays) waitForStart(channel, key)('plays');
    if (waits) waitForStart(channel, waits);
    vi.advanceTimersByTime(20_000);
    noteStreamConsumer(channel, 'relay', { segment: 'stream8.ts' });
    noteStop(channel, 'cloud'); // players can report a stop on another path than the video
    expect(whoRemains(channel)).toBe(soon);
    vi.advanceTimersByTime(2000);
    if (fetches) noteStreamConsumer(channel, fetches, { segment: 'stream9.ts' });
    vi.advanceTimersByTime(1000);
    expect(whoRemains(channel)).toBe(later);
    vi.useRealTimers();
  },
);

test('shortens a long playlist for viewers away from home and adjusts its first segment number', () => {
  const entry = (n: number) => `${n === 101 ? '#EXT-X-DISCONTINUITY\n' : ''}#EXTINF:1.0,\nstream${n}.ts\n`;
  const list = (count: number, head = '') =>
    `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:100\n${head}${Array.from({ length: count }, (_, i) => entry(100 + i)).join('')}`;
  const cut = remoteLiveWindow(list(3600)).split('\n');
  expect(cut.slice(0, 6)).toEqual([
    '#EXTM3U',
    '#EXT-X-MEDIA-SEQUENCE:3100',
    '#EXT-X-DISCONTINUITY-SEQUENCE:1',
    '#EXT-X-START:TIME-OFFSET=-6.0',
    '#EXTINF:1.0,',
    'stream3100.ts',
  ]);
  expect(cut.filter((line) => line.endsWith('.ts'))).toHaveLength(600);
  const withStart = list(500, '#EXT-X-START:TIME-OFFSET=-2\n');
  expect(remoteLiveWindow(withStart)).toBe(withStart);
});

test('declares captions once, and only in master playlists', () => {
  const master = (attribute: string) =>
    `#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS="a,b"${attribute}\nstream.m3u8\n#EXT-X-STREAM-INF:BANDWIDTH=2${attribute}\nb.m3u8\n`;
  const declared = declareCaptions(master(''));
  expect(declared.match(/#EXT-X-MEDIA:/g)).toHaveLength(1);
  expect(declared.match(/,CLOSED-CAPTIONS="cc"$/gm)).toHaveLength(2);
  expect(declareCaptions(master(',CLOSED-CAPTIONS=NONE'))).toBe(declared);
  expect(declareCaptions(declared)).toBe(declared);
  expect(declareCaptions('#EXTM3U\n#EXTINF:1,\na.ts\n')).toBe('#EXTM3U\n#EXTINF:1,\na.ts\n');
});

test.each([
  [
    '  Stream #0:0[0x31]: Video: mpeg2video (Main), yuv420p(tv, top first), 1920x1080 [SAR 1:1]',
    'yuv420p',
    1920,
  ],
  ['Stream #0:1: Video: mpeg2video, none(tv, top first), 640x480', null, 640],
])('reads the picture format from the line "%s"', (line, pixFmt, width) => {
  expect(parseVideoGeometry(line)).toMatchObject({ pixFmt, width });
});

test('accepts only web addresses for playlists and removes their secrets from the log', () => {
  const url = 'HTTPS://ann:secret@tv.example:8080/live/ann/secret/1.m3u8?token=secret';
  expect(isWebSourceUrl(url)).toBe(true);
  expect(webSourceInputArgs(url)).toEqual(['-protocol_whitelist', 'http,https,tcp,tls,crypto', '-i', url]);
  expect(redactWebPaths(`cmd -i ${url} -c copy`)).toBe('cmd -i HTTPS://…@tv.example:8080/… -c copy');
  const long = `http://tv.example/${'a'.repeat(8192)}`;
  for (const bad of ['file:/etc/hosts', 'concat:a|b', 'a.m3u8', 'http://', 'http://a/\n', '', long, null]) {
    expect(isWebSourceUrl(bad)).toBe(false);
  }
});

test('counts only increasing numbers as progress, and logs long command lines completely', () => {
  const stream = { lastProgressAt: null, lastProgressValue: -1 };
  noteFfmpegProgress(stream, 'frame=N/A\ntotal_size=4096\nout_time_ms=N/A\n');
  expect(stream.lastProgressAt).toBeNull();
  noteFfmpegProgress(stream, 'frame=  12\nout_time_ms=400\n');
  expect(stream.lastProgressAt).not.toBeNull();
  stream.lastProgressAt = null;
  noteFfmpegProgress(stream, 'frame=  13\nout_time_ms=400\n');
  expect(stream).toEqual({ lastProgressAt: null, lastProgressValue: 400 });
  const command = 'x'.repeat(700);
  expect(chunkForLog(command, 320).map((piece) => piece.length)).toEqual([320, 320, 60]);
});
