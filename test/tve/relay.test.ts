/** Tests the relay between ffmpeg and a network whose tokens expire. The test supplies the harvest results. */
import { execFile, execFileSync } from 'node:child_process';
import { createCipheriv } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { runMediaProcess } from '../../src/services/media/mediaProcess.js';
import { programmeOf } from '../../src/services/recording/programmes.js';
import type { ActiveRecording } from '../../src/services/recording/recorder/state.js';
import { activeRecordings } from '../../src/services/recording/recorder/state.js';
import { normalizeSchedule } from '../../src/services/recording/schedule.js';
import { webInputArgs } from '../../src/services/tuners/webInput.js';
import type { HarvestFailureReason, HarvestResult } from '../../src/services/tve/harvestResult.js';
import type { RelayDeps } from '../../src/services/tve/relay.js';
import {
  harvestNetwork,
  prepareNetwork,
  resetRelayState,
  startPlaylistRelay,
  startTveRelay,
  stopPlaylistRelay,
  stopTveRelay,
} from '../../src/services/tve/relay.js';
import { sessionUpstreamFetch } from '../../src/services/tve/tveSession.js';
import { warmTveForSchedule, warnRecordingsOfSignIn } from '../../src/services/tve/warmSchedule.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';
import { redact } from '../../src/util/redact.js';
import { until } from '../household.js';

const HOUR_MS = 3_600_000;
/**
 * AES-128 needs a key of exactly 16 bytes, and this text has 16 characters.
 */
const SECRET = 'sixteen letters.';

let site: Server;
let base: string;
/** The only token that the site currently accepts. */
let token: string;
/** How the site answers requests with another token. Null: it closes the connection. */
let refusal: number | null;
/**
 * Every request that serveSite receives, in order of arrival, also the refused ones. Tests read
 * the last entry to see which address the relay has used.
 */
let asked: IncomingMessage[];
/**
 * serveSite replaces TOKEN with the token of the moment and KIND with the first character of the
 * playlist's name, so one text can serve a picture and a sound playlist.
 */
let mediaPlaylist: string;
/** The folder whose files the site serves as segments, or null. */
let segmentFolder: string | null;
/** How long the site takes to send a segment, in ms. */
let loadMs: number;
/** If true, the site compresses its responses although nobody asks for that. */
let compresses: boolean;
/**
 * The relay's clock. It stands still unless a test or a slow segment moves it, so waiting times of
 * hours pass at once.
 */
let now: number;
/**
 * The relay's address including its secret path part. Network ids are appended to it.
 */
let relay: string;
let harvests: string[];
let verdicts: [string, HarvestResult][];
/**
 * Tests replace this function while the relay runs. The relay gets a wrapper that looks it up for
 * each harvest, so a replacement takes effect from the next one.
 */
let harvest: RelayDeps['harvest'];

beforeEach(async () => {
  // Some failures are remembered in files even across restarts, so leftovers of one test would
  // block harvests in the next.
  rmSync(join(process.env.HOME ?? '', '.trevik'), { recursive: true, force: true });
  setShell(createFakeShell());
  token = 'one';
  refusal = 403;
  asked = [];
  compresses = false;
  segmentFolder = null;
  loadMs = 0;
  mediaPlaylist = '#EXTM3U\n#EXTINF:2,\nseg1.ts?t=TOKEN\n';
  site = createServer(serveSite);
  // Port 0 lets the system choose a free port, which is known only after listening has begun. That
  // is why base is set afterwards.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  now = Date.now();
  harvests = [];
  verdicts = [];
  harvest = async () => found();
  relay = await startTveRelay({
    harvest: (target) => {
      harvests.push(target.id);
      return harvest(target);
    },
    fetch: sessionUpstreamFetch,
    // Only ids that begin with lake are known networks. Others, such as sea, lead to the relay's
    // answer for a network without a target.
    target: (id) => (id.startsWith('lake') ? { id, liveUrl: 'https://live.example/' } : null),
    onVerdict: (id, result) => verdicts.push([id, result]),
    now: () => now,
  });
});
afterEach(async () => {
  await stopTveRelay();
  // The server stops accepting connections here, and the next line ends those that the relay has
  // kept open for reuse.
  site.close();
  site.closeAllConnections();
});

function serveSite(req: IncomingMessage, res: ServerResponse): void {
  asked.push(req);
  const { pathname, searchParams } = new URL(req.url ?? '', base);
  // Redirects before the token is checked: /moved.m3u8?t=one leads to /deep/video.m3u8?t=one.
  // Relative segment addresses must therefore be resolved against /deep/, and an expired token is
  // refused only at the target.
  if (pathname === '/moved.m3u8')
    return void res.writeHead(302, { location: `/deep${req.url}`.replace('moved', 'video') }).end();
  // An old token gets the status in refusal, or a closed connection if that is null. Playlists,
  // segments and keys all pass through this check.
  if (searchParams.get('t') !== token)
    return void (refusal === null ? res.destroy() : res.writeHead(refusal).end());
  if (pathname.endsWith('.m3u8')) {
    // For /0.m3u8 the character at index 1 is 0, so filmKIND-3.ts becomes film0-3.ts.
    const text = mediaPlaylist.replaceAll('TOKEN', token).replaceAll('KIND', pathname.slice(1, 2));
    if (compresses) res.setHeader('content-encoding', 'gzip');
    return void res.end(compresses ? gzipSync(text) : text);
  }
  // Simulates a slow load by moving the relay's clock, without any real waiting.
  now += loadMs;
  if (segmentFolder !== null) return void res.end(readFileSync(join(segmentFolder, pathname)));
  const { range } = req.headers;
  if (range === undefined)
    return void res.writeHead(200, { 'content-type': 'video/mp2t' }).end('whole segment');
  // The complete body "whole segment" has 13 bytes, and its bytes 6 to 12 are "segment". This part
  // is sent for any range, so a wrongly forwarded range shows up as status 206.
  res.writeHead(206, { 'content-range': 'bytes 6-12/13' }).end('segment');
}

/**
 * A successful harvest whose stream address carries the token of the moment of the call. The
 * default path goes through the site's redirect. The address in the master text is relative and
 * gets resolved against masterBase.
 */
function found(path = 'moved.m3u8'): HarvestResult {
  const masterText = `#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=3000000,RESOLUTION=1280x720\n${path}?t=${token}\n`;
  const headers = { Referer: 'https://live.example/' };
  return {
    ok: true,
    masterUrl: `${base}/m.m3u8`,
    masterBase: `${base}/m.m3u8`,
    masterText,
    headers,
    encryption: 'none',
  };
}

function failed(reason: HarvestFailureReason): HarvestResult {
  return { ok: false, reason, detail: `It is ${reason}.` };
}

/**
 * Accepts complete addresses as well as the paths that the relay writes into its playlists,
 * because paths are resolved against the relay's address.
 */
async function get(address: string, headers: Record<string, string> = {}) {
  const answer = await fetch(new URL(address, relay), { headers });
  return { status: answer.status, range: answer.headers.get('content-range'), text: await answer.text() };
}
const playlist = (id = 'lake') => get(`${relay}/${id}/video.m3u8`);
/**
 * Takes the first segment address of a playlist from the relay, or an empty string if there is
 * none.
 */
const segmentOf = (text: string) => text.split('\n').find((line) => line.startsWith('/tve/')) ?? '';

test('serves the master playlist, the media playlist and the segments, and sends the headers of the page to the site', async () => {
  const master = await get(`${relay}/lake/master.m3u8`);
  // The attributes of the stream are kept, while its address is replaced by one of the relay that
  // contains the 24-character secret.
  expect(master.text).toMatch(
    /BANDWIDTH=3000000,RESOLUTION=1280x720\n\/tve\/[\w-]{24}\/lake\/video\.m3u8\n$/,
  );
  const { text } = await playlist();
  expect(await get(segmentOf(text))).toMatchObject({ status: 200, text: 'whole segment' });
  // A range from byte 0 means the whole segment. The status 200 shows that the relay asks the site
  // without a range, because the site would answer 206 to one.
  expect(await get(segmentOf(text), { range: 'bytes=0-' })).toMatchObject({ status: 200 });
  expect(await get(segmentOf(text), { range: 'bytes=6-' })).toEqual({
    status: 206,
    range: 'bytes 6-12/13',
    text: 'segment',
  });
  expect(asked.at(-1)?.url).toBe('/deep/seg1.ts?t=one'); // relative to the redirect's target
  expect(asked.at(-1)?.headers.referer).toBe('https://live.example/');
  // In the log, the secret and the signed segment address must be hidden, while the network's id
  // stays readable.
  expect(redact(`open ${relay.replace(/\/tve.*/, '')}${segmentOf(text)}: failed`)).toMatch(
    /\/tve\/<redacted>\/lake\/r\/… failed$/,
  );
});

test('reads playlists that a cache sends compressed to everybody', async () => {
  compresses = true;
  await prepareNetwork('lake');
  // The text can contain segment addresses of the relay only if the relay has decompressed the
  // playlist before rewriting it.
  expect(await playlist()).toMatchObject({ status: 200, text: expect.stringContaining('/r/') });
});

test('records a stream of fragmented MP4 readably when it begins with an advert that is encoded differently', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'segments-'));
  segmentFolder = folder;
  // Makes two segments of one second each: 2 s at 25 pictures per second, with a key picture every
  // 25. startSec shifts the time stamps, so the advert begins at 0 and the film at 900 s.
  const encode = (name: string, size: string, startSec: number) => {
    const picture = `-copyts -itsoffset ${startSec} -f lavfi -i testsrc2=s=${size}:r=25:d=2 -c:v libx264 -g 25`;
    const hls = `-f hls -hls_time 1 -hls_segment_type fmp4 -hls_fmp4_init_filename ${name}.mp4 ${name}.m3u8`;
    execFileSync('ffmpeg', `-v error ${picture} ${hls}`.split(' '), { cwd: folder });
    const segments = [0, 1].map((index) => `#EXTINF:1,\n/${name}${index}.m4s?t=TOKEN\n`);
    // Each part brings its own initialisation file, because the two pictures differ in size and
    // cannot share one.
    return `#EXT-X-DISCONTINUITY\n#EXT-X-MAP:URI="/${name}.mp4?t=TOKEN"\n${segments.join('')}`;
  };
  const parts = [encode('advert', '320x180', 0), encode('film', '640x360', 900)];
  mediaPlaylist = `#EXTM3U\n#EXT-X-TARGETDURATION:1\n${parts.join('')}`;
  // Starts at the first segment. By default ffmpeg would begin near the end of a live playlist and
  // miss the advert.
  const input = ['-v', 'error', '-live_start_index', '0', '-i', `${relay}/lake/master.m3u8`];
  // The recording command below must not block this process, since the site and the relay run in
  // it. The synchronous calls are used only for work that needs neither.
  const recording = join(folder, 'recording.ts');
  // ffmpeg only gets the last picture when another segment follows.
  await promisify(execFile)('ffmpeg', [...input, '-c', 'copy', '-frames:v', '90', recording]);
  const show = '-v error -show_entries frame=height -of csv=p=0'.split(' ');
  const heights = execFileSync('ffprobe', [...show, recording]);
  // The advert has 2 s at 25 pictures, which makes 50 of height 180. The remaining 40 of the 90
  // recorded pictures come from the film.
  expect(heights.toString()).toMatch(/^(180\D+){50}(360\D+){40}$/);
});

/**
 * The key has an address with a token, so it can expire like a segment. No IV is given, so
 * decryption depends on each segment's number, as in encrypt.
 */
const KEY_TAG = '#EXT-X-KEY:METHOD=AES-128,URI="/key?t=TOKEN"\n';
/**
 * Gives the adverts other stream ids within the transport stream than the film, which is encoded
 * with 256 and 4096.
 */
const OTHER_PIDS = 'mpegts_start_pid=481:mpegts_pmt_start_pid=480';

// Each row gives the end of the test's name, the key tag, the options for encoding the adverts
// and, if it differs from 2, the listed segment length. In the third row the order of the streams
// is swapped, so sound gets the id 256 that the film uses for its picture.
test.each([
  ['have other PIDs', '', OTHER_PIDS],
  ['have other PIDs and the network encrypts its stream', KEY_TAG, OTHER_PIDS],
  ['have the sound where the film has its picture', '', 'mpegts_start_pid=256 -map 1 -map 0'],
  ['and the film have shorter segments than the playlist says', '', OTHER_PIDS, 5],
])('records a film to its end when its adverts %s', async (_, key, advertPids, listedSec = 2) => {
  const folder = mkdtempSync(join(tmpdir(), 'segments-'));
  segmentFolder = folder;
  // Encodes 8 s with a key picture every 50 pictures, which gives four segments of 2 s. The pids
  // text may carry further ffmpeg options after a space, because the whole command is split at
  // spaces.
  const encode = (name: string, pids: string) => {
    const input = '-f lavfi -i testsrc2=s=160x90:r=25:d=8 -f lavfi -i sine=r=48000:d=8 -c:v libx264 -g 50';
    const output = `-f segment -segment_time 2 -segment_format_options ${pids} ${name}%d.ts`;
    execFileSync('ffmpeg', `-v error ${input} ${output}`.split(' '), { cwd: folder });
  };
  // The clock of the adverts is so far behind that the film seems to continue after a gap.
  encode('film', 'mpegts_start_pid=256:mpegts_pmt_start_pid=4096 -initial_offset 40');
  encode('advert', advertPids);
  // Six segments with 50 pictures each make 300, so the recording of 280 reaches into the last
  // film segment after the adverts.
  const parts = [
    ['film0.ts', 'film1.ts'],
    ['advert0.ts', 'advert1.ts'],
    ['film2.ts', 'film3.ts'],
  ];
  // Segments are numbered by their place in the whole playlist, not by the number in their file
  // name. The playlist gives no first number, so it counts from 0, as encrypt does.
  if (key !== '') encrypt(folder, parts.flat());
  const listed = parts.map((part) =>
    part.map((name) => `#EXTINF:${listedSec},\n/${name}?t=TOKEN\n`).join(''),
  );
  // The key tag stands before the first segment and so applies to all of them. A discontinuity tag
  // separates film and adverts.
  mediaPlaylist = `#EXTM3U\n#EXT-X-TARGETDURATION:2\n${key}${listed.join('#EXT-X-DISCONTINUITY\n')}`;
  const input = ['-v', 'error', '-live_start_index', '0', '-i', `${relay}/lake/master.m3u8`];
  const recording = join(folder, 'recording.ts');
  await runMediaProcess('ffmpeg', [...input, '-c', 'copy', '-frames:v', '280', recording]);
  const entries = 'stream=nb_read_packets:format=duration';
  const show = `-v error -count_packets -show_entries ${entries} -of csv=p=0`.split(' ');
  // ffprobe prints the packet count of each stream and the duration at the end. The recording has
  // the picture first and then the sound.
  const counts = execFileSync('ffprobe', [...show, recording])
    .toString()
    .trim()
    .split(/\s+/)
    .map(Number);
  const [pictures, sounds] = counts;
  expect(pictures).toBe(280);
  // Losing the sound of the 4 s of adverts would take away about a third of the packets and fall
  // below this limit.
  expect(sounds).toBeGreaterThan(450);
  // 280 pictures at 25 per second last 11.2 s, and with 0 digits the duration may differ by less
  // than half a second. A gap between the clocks of film and adverts would make it far longer.
  expect(counts.at(-1)).toBeCloseTo(280 / 25, 0);
});

test('finds the stream again when the key of a segment has expired', async () => {
  segmentFolder = mkdtempSync(join(tmpdir(), 'segments-'));
  writeFileSync(join(segmentFolder, 'film'), 'A film.');
  encrypt(segmentFolder, ['film']);
  mediaPlaylist = `#EXTM3U\n${KEY_TAG}#EXTINF:2,\n/film?t=TOKEN\n`;
  await prepareNetwork('lake');
  const expired = segmentOf((await playlist()).text);
  // Moves the clock away from the first harvest, because the relay does not harvest a network
  // again shortly after the last time.
  now += 30_000;
  token = 'two';
  // This one request fails, but it starts the second harvest. The playlist read afterwards leads
  // to the new key, and the segment arrives decrypted.
  expect(await get(expired)).toMatchObject({ status: 502 });
  expect(harvests).toHaveLength(2);
  expect((await get(segmentOf((await playlist()).text))).text).toMatch(/^A film\./);
});

test('ends the request for a segment when ffmpeg has left, also while the site sends nothing', async () => {
  await prepareNetwork('lake');
  const segment = segmentOf((await playlist()).text);
  // Ten transport stream packets of 188 bytes, filled with the sync byte 0x47, so that the
  // response looks like the beginning of a segment.
  const packets = Buffer.alloc(10 * 188, 0x47);
  const ended = new Promise((resolve) => {
    site.removeAllListeners('request').on('request', (_, res: ServerResponse) => {
      // The site never ends this response. Its close event can come only from the relay dropping
      // the connection, and without that the test would run into its time limit.
      res.once('close', resolve).writeHead(200).write(packets);
    });
  });
  const leaving = new AbortController();
  // Resolves as soon as the headers have arrived, so the abort on the next line hits a response
  // that is still in progress.
  await fetch(new URL(segment, relay), { signal: leaving.signal });
  leaving.abort();
  await ended;
});

test('carries a playlist channel, whose address leads to the stream again after its tokens have expired', async () => {
  // This relay takes the time from Date, not from the test's clock. Timers stay real, since
  // network requests depend on them.
  vi.useFakeTimers({ toFake: ['Date'] });
  await startPlaylistRelay();
  onTestFinished(async () => {
    vi.useRealTimers();
    harvest = async () => found();
    // Ends the two harvests that the test has left waiting. The harvest function is replaced
    // before that, so a later one does not wait for ever.
    for (const finish of checks) finish();
    await stopPlaylistRelay();
  });
  const checks: (() => void)[] = [];
  harvest = () => new Promise((resolve) => checks.push(() => resolve(found())));
  // These two occupy both places for harvests at once. The playlist channel has to find its stream
  // again without waiting for a free place.
  for (const id of ['lake-one', 'lake-two']) void prepareNetwork(id); // their pages take long to load
  // The last of the input arguments is the address that ffmpeg opens, here the one of the relay.
  const viaRelay = (path: string) => webInputArgs(`${base}${path}`).at(-1) ?? '';
  // This listener runs before serveSite. The address /list.m3u8 carries no token and always leads
  // to the stream with the current one, so reading it again is enough to renew the tokens.
  site.prependListener('request', (req: IncomingMessage) => {
    if (req.url === '/list.m3u8') req.url = `/moved.m3u8?t=${token}`; // the household's playlist has no tokens
  });
  /** ffmpeg reads a channel without the relay if the relay cannot carry its stream. */
  const expectRedirect = async (path: string) => {
    const refused = await fetch(viaRelay(path), { redirect: 'manual' });
    expect([refused.status, refused.headers.get('location')]).toEqual([302, `${base}${path}`]);
  };
  const master = await get(viaRelay('/list.m3u8'));
  // The master playlist ends with the address of its only stream.
  const video = master.text.trim().split('\n').at(-1) ?? '';
  const first = await get(video);
  expect(await get(segmentOf(first.text))).toMatchObject({ status: 200, text: 'whole segment' });
  resetRelayState({ keepPlaying: false }); // a changed sign-in to the TV provider does not concern the channel
  token = 'two';
  vi.setSystemTime(Date.now() + 30_000);
  // Right after the expiry the last playlist is served again while the relay looks for the new
  // address. A later read gets the new one.
  expect(await get(video)).toEqual(first);
  await vi.waitFor(async () => expect((await get(video)).text).not.toBe(first.text));
  // Only the two networks were harvested, so the playlist channel was renewed without loading a
  // page.
  expect(harvests).toEqual(['lake-one', 'lake-two']);

  // Adds a segment whose address has more than 3000 characters. The relay does not carry such a
  // stream and redirects to the original address.
  mediaPlaylist += `seg2.ts?t=TOKEN&${'long'.repeat(750)}\n`;
  await expectRedirect('/moved.m3u8?t=two');

  // ffmpeg reads to the end when the address does not lead to the stream any more, and the recorder begins anew.
  site.removeAllListeners('request').on('request', (_, res: ServerResponse) => res.writeHead(403).end());
  vi.setSystemTime(Date.now() + 60_000);
  await vi.waitFor(async () => expect((await get(video)).text).toMatch(/#EXT-X-ENDLIST\n$/));

  // The site now refuses everything, so a new viewer is sent to the original address instead of
  // getting an error from the relay.
  await expectRedirect('/list.m3u8');
});

test('a playlist channel goes on when its server has been away for some seconds, also when another viewer chooses it then', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  await startPlaylistRelay();
  onTestFinished(async () => {
    vi.useRealTimers();
    await stopPlaylistRelay();
  });
  // This address is a media playlist itself. The relay still answers with a master playlist whose
  // last line leads to it.
  const address = webInputArgs(`${base}/video.m3u8?t=one`).at(-1) ?? '';
  const video = (await get(address)).text.trim().split('\n').at(-1) ?? '';
  const first = await get(video);
  // No address carries this token, so the site refuses every request until the old token is
  // restored.
  token = 'none';
  vi.setSystemTime(Date.now() + 20_000);
  // A relay path has the form /tve/secret/id/file, so index 3 of its parts is the channel's id.
  // The failed attempt must not end the channel: the next read still gets the last playlist.
  expect(await harvestNetwork(video.split('/')[3] ?? '', 'away')).toMatchObject({ ok: false });
  expect(await get(video)).toEqual(first); // without an end mark
  token = 'one';
  mediaPlaylist += '#EXTINF:2,\nseg2.ts?t=TOKEN\n';
  const next = await get(video);
  expect(next.text.length).toBeGreaterThan(first.text.length);
  // The second viewer opens the channel while the first one reads on. The first must get the same
  // playlist as before, so the new viewer does not reset the channel.
  expect(await Promise.all([get(address), get(video)])).toMatchObject([{ status: 200 }, next]);
});

test('two channels play at the same time when their server gives both a cookie of the same name', async () => {
  await startPlaylistRelay();
  onTestFinished(stopPlaylistRelay);
  site.removeAllListeners('request').on('request', (req: IncomingMessage, res: ServerResponse) => {
    const [, channel, file] = (req.url ?? '').split('/');
    // The cookie has the same name and path for both channels and differs only in its value. A
    // store shared by the channels would keep just the last value, and the other channel would get
    // 403.
    const cookie = `stream=${channel}`;
    if (file === 'master.m3u8') {
      res.setHeader('set-cookie', `${cookie}; Path=/`);
      res.end('#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1,RESOLUTION=640x360\nvideo.m3u8\n');
    } else res.writeHead(req.headers.cookie === cookie ? 200 : 403).end(mediaPlaylist);
  });
  const masters = [];
  // The channels are opened one after the other, so the cookie of the second arrives when the
  // first already has its own. Both playlists are read only after that.
  for (const channel of ['one', 'two'])
    masters.push(await get(webInputArgs(`${base}/${channel}/master.m3u8`).at(-1) ?? ''));
  const videos = await Promise.all(masters.map(({ text }) => get(text.trim().split('\n').at(-1) ?? '')));
  expect(videos.map(({ status }) => status)).toEqual([200, 200]);
});

test.each([
  ['', ''],
  [' and encrypts it', KEY_TAG],
])(
  'records adverts with their sound when their clock begins anew and the network sends the sound separately%s',
  async (_, key) => {
    const folder = mkdtempSync(join(tmpdir(), 'segments-'));
    segmentFolder = folder;
    const encode = (name: string, startSec: number) => {
      // The offset applies only to the input that follows it, so it is given for the picture and
      // again for the sound.
      const clock = `-itsoffset ${startSec} -f lavfi -i`;
      const input = `-copyts ${clock} testsrc2=s=160x90:r=25:d=16 ${clock} sine=r=48000:d=16 -map 0:v -map 1:a`;
      // Variant 0 is the picture and variant 1 the sound, which gives files such as film0-3.ts and
      // film1-3.ts. Each has 16 s in segments of 2 s.
      const hls = `-f hls -hls_time 2 -mpegts_copyts 1 -hls_segment_filename ${name}%v-%d.ts ${name}%v.m3u8`;
      const streams = ['-c:v', 'libx264', '-g', '50', '-var_stream_map', 'v:0,agroup:a a:0,agroup:a'];
      execFileSync('ffmpeg', ['-v', 'error', ...input.split(' '), ...streams, ...hls.split(' ')], {
        cwd: folder,
      });
    };
    encode('film', 80_000); // ffmpeg takes 10 s for a later time than this, because time stamps begin anew after 26 hours
    encode('advert', 10);
    // KIND stays in the names until the site serves the playlist, so the same list describes
    // picture and sound. names('film', 3, 7) gives the segments 3 to 6.
    const names = (name: string, from: number, to: number) =>
      Array.from({ length: to - from }, (_, index) => `${name}KIND-${from + index}.ts`);
    // The parts last 6, 14 and 8 s, together 28 s, so the recording of 26 s ends in the second
    // part of the film.
    const parts = [names('film', 0, 3), names('advert', 0, 7), names('film', 3, 7)];
    // Both kinds are numbered from 0, because each has its own playlist.
    for (const kind of ['0', '1'])
      if (key !== '')
        encrypt(
          folder,
          parts.flat().map((name) => name.replace('KIND', kind)),
        );
    const listed = parts.map((part) => part.map((name) => `#EXTINF:2,\n/${name}?t=TOKEN\n`).join(''));
    mediaPlaylist = `#EXTM3U\n#EXT-X-TARGETDURATION:2\n${key}${listed.join('#EXT-X-DISCONTINUITY\n')}`;
    // The sound has a separate playlist, which belongs to the picture through the group "a".
    // ffmpeg reads both, so the relay has to keep their clocks together although it serves them
    // independently.
    const sound = '#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="a",URI="/1.m3u8?t=one"';
    const masterText = `#EXTM3U\n${sound}\n#EXT-X-STREAM-INF:BANDWIDTH=1,RESOLUTION=160x90,AUDIO="a"\n/0.m3u8?t=one\n`;
    harvest = async () => ({ ...found(), masterText });
    const input = ['-v', 'error', '-live_start_index', '0', '-i', `${relay}/lake/master.m3u8`];
    const recording = join(folder, 'recording.ts');
    await promisify(execFile)('ffmpeg', [...input, '-c', 'copy', '-t', '26', recording]);
    const show = '-v error -show_entries packet=stream_index,pts_time -of csv=p=0'.split(' ');
    const packets = execFileSync('ffprobe', [...show, recording])
      .toString()
      .trim()
      .split(/\s+/);
    // The latest time stamp seen so far of the picture and of the sound.
    const reached = [0, 0];
    let distance = 0;
    for (const packet of packets) {
      const [stream = 0, seconds = 0] = packet.split(',').map(Number);
      reached[stream] = seconds;
      // Compares the two only once both have begun. If just one of them followed the advert's new
      // clock, the distance would grow far beyond a second.
      if (Math.min(...reached) > 0)
        distance = Math.max(distance, Math.abs((reached[0] ?? 0) - (reached[1] ?? 0)));
    }
    expect(distance).toBeLessThan(1);
    expect(Math.max(...reached)).toBeGreaterThan(25);
  },
);

test('continues in a lower quality when the segments load slowly, until ffmpeg has stopped reading the stream', async () => {
  // The variants are listed out of order, with 480 before 720, so the next lower quality has to be
  // found by its height.
  const variant = (height: number) =>
    `#EXT-X-STREAM-INF:BANDWIDTH=${height}000,RESOLUTION=100x${height}\n${height}.m3u8?t=one\n`;
  harvest = async () => ({
    ...found(),
    masterText: `#EXTM3U\n${variant(1080)}${variant(480)}${variant(720)}`,
  });
  let number = 0;
  await prepareNetwork('lake');
  const heightAfter = async (loads: number[]) => {
    // The loop assigns to the shared loadMs, which serveSite adds to the relay's clock for each
    // segment. With segments of 6 s, a load of 9 s is too slow for live viewing and one of 1 s is
    // not.
    for (loadMs of loads) {
      number += 1;
      mediaPlaylist = `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:${number}\n#EXTINF:6,\nseg${number}.ts?t=TOKEN\n`;
      const segment = segmentOf((await playlist()).text);
      await get(segment);
      await get(segment); // by a viewer, while the channel is also being recorded
    }
    // The quality is chosen when the master playlist is read, so each round ends with reading it
    // and then the playlist it leads to.
    await get(`${relay}/lake/master.m3u8`);
    await playlist();
    // The last address is for example /720.m3u8?t=one, and parsing stops at the dot, which gives
    // 720.
    return Number.parseInt(asked.at(-1)?.url?.slice(1) ?? '', 10);
  };
  expect(await heightAfter([60_000, 1000, 60_000, 1000])).toBe(1080); // two interruptions
  // Five slow rounds are not enough, although they contain ten slow requests. The same segment
  // loaded twice must not count twice. The sixth round in a row then lowers the quality.
  expect(await heightAfter([9000, 9000, 9000, 9000, 9000])).toBe(1080);
  expect(await heightAfter([9000])).toBe(720);
  // After a minute without any reading, the stream counts as stopped and begins again in the best
  // quality.
  now += 60_000;
  expect(await heightAfter([])).toBe(1080);
});

test('answers 404 to requests without its secret or with an address that it has not signed', async () => {
  await prepareNetwork('lake');
  const segment = segmentOf((await playlist()).text);
  // A well-formed segment address of the site that the relay has never put into a playlist, so no
  // signature for it exists.
  const other = Buffer.from(`${base}/seg1.ts?t=other`).toString('base64url');
  // The rows change the secret, the case of the id, the file name, the network of a signed
  // address, the address under a signature, and the signature itself. The path // cannot be
  // resolved as an address and must not cause an error. Only the last row has the right secret and
  // a valid path, so it gets 503 for an unknown network.
  for (const [address, status] of [
    [`${relay.slice(0, -1)}${relay.endsWith('A') ? 'B' : 'A'}/lake/master.m3u8`, 404],
    [`${relay}x/lake/master.m3u8`, 404],
    [`${relay}/Lake/master.m3u8`, 404],
    [`${relay}/lake/other.m3u8`, 404],
    [`${new URL(relay).origin}//`, 404],
    [segment.replace('/lake/', '/lake-two/'), 404],
    [segment.replace(/r\/[^.]+/, `r/${other}`), 404],
    [`${relay}/lake/r/${other}.`, 404],
    [`${relay}/sea/master.m3u8`, 503],
  ] as const)
    expect([address, (await get(address)).status]).toEqual([address, status]);
  // Methods other than GET are refused even when the address is right; here it is HEAD.
  expect((await fetch(`${relay}/lake/master.m3u8`, { method: 'HEAD' })).status).toBe(405);
});

test('serves the last good playlist while one harvest replaces expired tokens', async () => {
  await prepareNetwork('lake');
  const before = await playlist();
  token = 'two';
  now += 30_000;
  // A placeholder until the harvest begins, which then stores its resolve function here. The test
  // thus decides when the harvest ends.
  let finish = (_: HarvestResult) => {};
  harvest = () =>
    new Promise((resolve) => {
      finish = resolve;
    });
  // Ten readers arrive while the harvest is still waiting. Each gets the old playlist at once, and
  // together they cause only one harvest.
  const meanwhile = await Promise.all(Array.from({ length: 10 }, () => playlist()));
  expect(meanwhile.every(({ status, text }) => status === 200 && text === before.text)).toBe(true);
  finish(found());
  // The relay takes over the result some time after finish, so the playlist is read until it
  // changes.
  await vi.waitFor(async () => expect((await playlist()).text).not.toBe(before.text));
  expect(harvests).toEqual(['lake', 'lake']);
});

test('finds the next stream when the network ends one, and serves the last segments without the end mark', async () => {
  await prepareNetwork('lake');
  await playlist();
  now += 30_000;
  // The network ends its stream with one more segment. ffmpeg would stop reading at the end mark,
  // so the relay must leave the mark out but still serve the last segment.
  mediaPlaylist += '#EXTINF:2,\nlast.ts?t=TOKEN\n#EXT-X-ENDLIST\n';
  harvest = async () => found('next.m3u8');
  const { text } = await playlist();
  expect(text).not.toContain('ENDLIST');
  const [, last = ''] = text.match(/^\/tve.*$/gm) ?? [];
  expect(await get(last)).toMatchObject({ status: 200 });
  await playlist();
  // The next read goes to the address from the second harvest, which has no redirect.
  expect(asked.at(-1)?.url).toBe('/next.m3u8?t=one');
  expect(harvests).toHaveLength(2);
});

test.each([400, 429, 503, null])(
  'finds a new address when the playlist request has got status %s for half a minute (null: no answer)',
  async (status) => {
    await prepareNetwork('lake');
    const before = await playlist();
    token = 'two';
    refusal = status;
    // The pairs are the seconds that pass and the harvests counted afterwards. After 25 and 29 s
    // there is still only the first harvest, and the second comes at 30 s. Up to then the reader
    // keeps getting the old playlist.
    for (const [seconds, count] of [
      [25, 1],
      [4, 1],
      [1, 2],
    ] as const) {
      now += seconds * 1000;
      expect(await playlist()).toEqual(before);
      expect([seconds, harvests.length]).toEqual([seconds, count]);
    }
    expect((await playlist()).text).not.toBe(before.text);
  },
);

test('finds a new address when the playlist has had no new segment for half a minute', async () => {
  // Lets time pass, reads the playlist with the given first segment number, and returns how many
  // harvests there have been.
  const read = async (seconds: number, number: number) => {
    now += seconds * 1000;
    mediaPlaylist = `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:${number}\n#EXTINF:10,\ns.ts?t=TOKEN\n`;
    await playlist();
    return harvests.length;
  };
  await prepareNetwork('lake');
  // Number 8 appears at 25 s. At 50 s it is 25 s old, which is not enough; at 55 s it is 30 s old
  // and causes the second harvest.
  expect([await read(0, 7), await read(25, 8), await read(25, 8), await read(5, 8)]).toEqual([1, 1, 1, 2]);
  // An hour of reading the unchanged playlist every minute must not cause a harvest each time.
  for (let minute = 0; minute < 60; minute += 1) await read(60, 8);
  expect(harvests.length).toBeLessThan(10); // each costs a page load, and the network may be off the air
  await read(10, 9);
  // Both reads have finished before the subtraction, so the counts are compared with the final
  // one. The first is one lower and the second equal: after a new segment, the wait is half a
  // minute again.
  expect([await read(25, 9), await read(5, 9)].map((count) => count - harvests.length)).toEqual([-1, 0]);
});

test('serves a segment whose token has expired since its playlist was read, because a recording would lose it', async () => {
  const segments = [7, 8, 9].map((number) => `#EXTINF:2,\nseg${number}.ts?t=TOKEN\n`);
  mediaPlaylist = `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:7\n${segments.join('')}`;
  await prepareNetwork('lake');
  // The three addresses belong to the segments 7, 8 and 9. The test uses the second and the third.
  const [, next = '', expired = ''] = (await playlist()).text.match(/^\/tve.*$/gm) ?? [];
  token = 'two';
  now += 30_000;
  // The playlist has moved on by one segment in the meantime. The relay has to find segment 9 by
  // its number, since its position has changed from third to second.
  mediaPlaylist = `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:8\n${segments.slice(1).join('')}`;
  expect(await get(expired)).toMatchObject({ status: 200, text: 'whole segment' });
  // The request carried the address with token one, and the site was asked for the same segment
  // with token two.
  expect(asked.at(-1)?.url).toBe('/deep/seg9.ts?t=two');
  await get(next); // ffmpeg may load several segments of the old playlist
  expect(asked.at(-1)?.url).toBe('/deep/seg8.ts?t=two');
  token = 'three';
  expect((await get(expired)).status).toBe(502); // the network was harvested a moment ago
});

test('serves the last good playlist after 5 s when the site does not answer, because ffmpeg gives up after 10 s', async () => {
  await prepareNetwork('lake');
  const before = await playlist();
  // The site accepts requests and notes them but never answers.
  site.removeAllListeners('request').on('request', (req) => asked.push(req));
  const requests = asked.length;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const answer = playlist();
  // The clock may only be moved once the request has reached the site, because the relay's time
  // limit has to be running by then.
  await until(() => asked.length > requests);
  vi.advanceTimersByTime(5000);
  // Real timers return before the answer is awaited, so the rest of the request is not held up by
  // a stopped clock.
  vi.useRealTimers();
  expect(await answer).toEqual(before);
});

test('serves the last good playlist while the internet is down, and writes one line about it to the log', async () => {
  await prepareNetwork('lake');
  const before = await playlist();
  // Closing the socket without an answer looks like a broken connection to the relay.
  site.removeAllListeners('request').on('request', (req) => req.socket.destroy());
  const warn = vi.spyOn(console, 'warn');
  for (let requests = 0; requests < 3; requests += 1) expect(await playlist()).toEqual(before);
  expect(warn).toHaveBeenCalledOnce();
});

test('continues the segment numbers when the network begins to count anew, because ffmpeg waits for the next number', async () => {
  // Lets time pass, offers three segments from the given number on, and returns the first number
  // in the relay's playlist.
  const numberAfter = async (seconds: number, number: number) => {
    now += seconds * 1000;
    const segments = '#EXTINF:2,\ns.ts?t=TOKEN\n'.repeat(3);
    mediaPlaylist = `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:${number}\n#EXT-X-KEY:METHOD=AES-128,URI="key"\n${segments}`;
    return Number(/^#EXT-X-MEDIA-SEQUENCE:(\d+)$/m.exec((await playlist()).text)?.[1]);
  };
  await prepareNetwork('lake');
  expect(await numberAfter(0, 1000)).toBe(1000);
  // A small step back is passed on unchanged and not taken for a new count.
  expect(await numberAfter(2, 999)).toBe(999); // another server, which is a little behind
  // The network starts again at 7. The highest number served so far is 1002, from the first read
  // with 1000 to 1002, so the relay has to go on above it. From here it adds 997: 7 becomes 1004,
  // and 8 becomes 1005.
  expect(await numberAfter(6, 7)).toBe(1004);
  expect(await numberAfter(2, 8)).toBe(1005);
  // Without an IV, the network's own number is part of the decryption.
  expect((await playlist()).text.match(/\w+(?=\.ts$)/gm)).toEqual(
    [8, 9, 10].map((n) => n.toString(16).padStart(32, '0')),
  );
  // The addition also stays when the network's own numbers jump ahead, so the served number is
  // above 5000.
  expect(await numberAfter(2, 5000)).toBeGreaterThan(5000);
});

test('reports a network as ready only after its cached harvest still works, else harvests again', async () => {
  await prepareNetwork('lake');
  // The id with the prefix tve: means the same network, so the harvest from the line before is
  // found and no second one runs.
  expect(await prepareNetwork('tve:lake')).toEqual({ ok: true });
  expect(harvests).toHaveLength(1);
  token = 'two';
  // After an hour the cached address is tried first. The site refuses its token, and only then is
  // the network harvested again.
  now += HOUR_MS;
  expect(await prepareNetwork('lake')).toEqual({ ok: true });
  expect(harvests).toHaveLength(2);
  token = 'three';
  refusal = 400; // some sites answer so when a session has ended
  now += HOUR_MS;
  expect(await prepareNetwork('lake')).toEqual({ ok: true });
  expect((await playlist()).text).toContain('/r/');
  expect(harvests).toHaveLength(3);
});

test('refuses a network whose sign-in has expired since its playlist was read, because ffmpeg would record only the picture', async () => {
  await prepareNetwork('lake');
  await playlist();
  token = 'two';
  now += 5 * 60_000;
  harvest = async () => ({ ok: false, reason: 'needs_sign_in', detail: 'Sign in again.' });
  // The master playlist is what ffmpeg asks for first. The relay checks the network before
  // answering it, so the reader gets the reason as text and not a playlist whose streams fail.
  expect(await get(`${relay}/lake/master.m3u8`)).toMatchObject({ status: 503, text: 'Sign in again.' });
});

test('reports before a recording starts that its network needs a sign-in or does not play', async () => {
  const schedule = normalizeSchedule({ channel_number: '900', source_type: 'tve', stream_url: 'tve:lake' });
  // A schedule from another kind of source needs no preparation, so there is nothing to report.
  expect(await warmTveForSchedule({ ...schedule, sourceType: 'ota' })).toBeNull();
  harvest = async () => failed('needs_sign_in');
  const message =
    'Channel 900 needs your TV provider sign-in again. Open TV provider (Beta) on the recorder.';
  expect(await warmTveForSchedule(schedule)).toEqual({ code: 'TVE_SIGN_IN_REQUIRED', message });
  harvest = async () => failed('dash_only');
  // A failure is repeated until its waiting time has ended. The clock has to move on before
  // another harvest result can be seen.
  now += HOUR_MS;
  expect(await warmTveForSchedule(schedule)).toEqual({
    code: 'TVE_UNAVAILABLE',
    message: "Channel 900 from your TV provider isn't playing: It is dash_only.",
  });
  harvest = async () => found();
  now += 6 * HOUR_MS;
  expect(await warmTveForSchedule(schedule)).toBeNull();
});

test('notes a needed sign-in at the running recordings of the network', () => {
  const programmes = ['lake', 'harbour'].map((id) =>
    programmeOf(normalizeSchedule({ id, source_type: 'tve', stream_url: `tve:${id}` })),
  );
  // Only the programme of a recording matters here, so the rest of its state is left out.
  for (const programme of programmes) activeRecordings.add({ programme } as ActiveRecording);
  warnRecordingsOfSignIn('lake');
  // The set is shared module state, so it is emptied before the expectation, which may fail.
  activeRecordings.clear();
  expect(programmes.map(({ warning }) => warning)).toEqual(['TVE_SIGN_IN_REQUIRED', null]);
});

test('runs one harvest per network for all callers, and at most two harvests at once', async () => {
  let running = 0;
  let most = 0;
  // Counts the harvests in progress and keeps the highest count. The 30 ms give overlapping
  // harvests time to be seen together.
  harvest = async () => {
    running += 1;
    most = Math.max(most, running);
    await new Promise((resolve) => setTimeout(resolve, 30));
    running -= 1;
    return found();
  };
  // Five callers ask for three networks. Repeated ids have to share the harvest that is already
  // under way or its result.
  const ids = ['lake', 'lake', 'lake-two', 'lake-three', 'lake'];
  expect(await Promise.all(ids.map(prepareNetwork))).toEqual(ids.map(() => ({ ok: true })));
  expect({ harvests, most }).toEqual({ harvests: ['lake', 'lake-two', 'lake-three'], most: 2 });
});

test('repeats a failure without a new harvest until its waiting time ends, for bot checks even after restart and sign-in', async () => {
  // The waiting times in hours: 0.25 is a quarter of an hour and 1/30 is two minutes.
  const lengths = { bot_defense: 24, rate_limited: 0.25, drm: 6, not_entitled: 0.5, needs_sign_in: 1 / 30 };
  for (const [reason, hours] of Object.entries(lengths) as [HarvestFailureReason, number][]) {
    // Every reason gets a network of its own, so that the waiting time of one does not affect the
    // next.
    const id = `lake-${reason.replaceAll('_', '-')}`;
    harvest = async () => failed(reason);
    expect(await prepareNetwork(id)).toEqual(failed(reason));
    harvest = async () => found();
    // One second before the end the failure is still repeated, though a harvest would now succeed.
    // One second later, exactly at the end, the harvest runs.
    now += hours * HOUR_MS - 1000;
    expect(await prepareNetwork(id)).toEqual(failed(reason));
    now += 1000;
    expect(await prepareNetwork(id)).toEqual({ ok: true });
  }
  harvest = async () => failed('load_failed');
  await prepareNetwork('lake-early');
  harvest = async () => found();
  // The failure now lies 30 days in the future. It must not count as recent, or the network would
  // stay blocked until the clock catches up.
  now -= 30 * 24 * HOUR_MS; // the clock was ahead
  expect(await prepareNetwork('lake-early')).toEqual({ ok: true });
  harvests = [];
  harvest = async () => failed('bot_defense');
  await prepareNetwork('lake');
  resetRelayState({ keepPlaying: false });
  // The dependencies are taken from the relay's state before it stops, so that it can start again
  // with the same ones.
  const { deps } = (await import('../../src/services/tve/relay/state.js')).relay;
  await stopTveRelay();
  if (deps) relay = await startTveRelay(deps);
  now += 23 * HOUR_MS;
  // The text differs from the one that the harvest gave, so only the reason, not the original
  // detail, has lasted through the restart.
  const detail = 'The network showed a bot challenge. KORVA leaves it alone for a day.';
  expect(await prepareNetwork('lake')).toEqual({ ok: false, reason: 'bot_defense', detail });
  expect(harvests).toEqual(['lake']);
});

test('stops a running stream with 403 when it becomes DRM-encrypted, and ignores a playlist with a data: address', async () => {
  await prepareNetwork('lake');
  await playlist();
  // A key address with data: instead of a server makes the playlist unusable. The relay goes on
  // serving the last good one, recognisable by its signed segment addresses.
  mediaPlaylist = '#EXTM3U\n#EXT-X-KEY:METHOD=AES-128,URI="data:text/plain,key"\n#EXTINF:2,\ns.ts\n';
  expect((await playlist()).text).toContain('/r/'); // the last good playlist
  // SAMPLE-AES with an skd: key address marks a DRM system, which ffmpeg cannot play. Unlike the
  // case before, the old playlist is not served again; the stream ends with 403.
  mediaPlaylist = '#EXTM3U\n#EXT-X-KEY:METHOD=SAMPLE-AES,URI="skd://key"\n#EXTINF:2,\ns.ts\n';
  const detail = 'The network encrypts this channel with DRM.';
  expect(await playlist()).toMatchObject({ status: 403, text: detail });
  expect(verdicts.at(-1)).toEqual(['lake', { ok: false, reason: 'drm', detail }]);
  expect(await get(`${relay}/lake/master.m3u8`)).toMatchObject({ status: 503, text: detail });
  // The failure is known from the playlist itself, so no page is loaded to confirm it.
  expect(harvests).toHaveLength(1);
});

test('a changed sign-in repeats the harvest in progress and discards all others except that of the playing network', async () => {
  await Promise.all(['lake', 'lake-idle'].map(prepareNetwork));
  // Reading the playlist makes lake the playing network, while lake-idle has only been prepared.
  await playlist();
  let resets = 0;
  harvest = async () => {
    // The first harvest resets the relay while it is running. Its failure belongs to the old
    // sign-in, so the relay drops it and harvests again, and the second call succeeds.
    if (resets++ === 0) resetRelayState({ keepPlaying: true });
    return resets === 1 ? failed('needs_sign_in') : found();
  };
  expect(await prepareNetwork('lake-new')).toEqual({ ok: true });
  expect(harvests.slice(2)).toEqual(['lake-new', 'lake-new']);
  expect((await playlist()).status).toBe(200);
  expect((await playlist('lake-idle')).status).toBe(404);
  resetRelayState({ keepPlaying: false });
  expect((await playlist()).status).toBe(404);
  // Here the sign-in changes during every harvest. The relay must give up with load_failed at some
  // point instead of repeating for ever.
  harvest = async () => {
    resetRelayState({ keepPlaying: false });
    return found();
  };
  expect(await prepareNetwork('lake-old')).toMatchObject({ ok: false, reason: 'load_failed' });
});

test('when stopped while starting, fails to start, reports that channels are not running, and can start again', async () => {
  const { deps } = (await import('../../src/services/tve/relay/state.js')).relay;
  await stopTveRelay();
  if (deps === null) throw new Error('no dependencies');
  const starting = startTveRelay(deps);
  // The expectation is attached to the start before the stop is called, so the rejection never
  // goes unhandled.
  await Promise.all([expect(starting).rejects.toThrow('stopped while starting'), stopTveRelay()]);
  const detail = 'TV provider channels are not running on this recorder.';
  expect(await prepareNetwork('lake')).toEqual({ ok: false, reason: 'load_failed', detail });
  expect(await harvestNetwork('lake', 'check')).toMatchObject({ detail });
  // The failed start must leave nothing behind that prevents the next one.
  relay = await startTveRelay(deps);
  expect((await get(`${relay}/lake/master.m3u8`)).status).toBe(200);
});

test('retries a request when the site closes the reused connection', async () => {
  await prepareNetwork('lake');
  const segment = segmentOf((await playlist()).text);
  const known = new WeakSet();
  site.prependListener('request', ({ socket }: IncomingMessage) => {
    // A connection serves its first request and is destroyed at its second, like a site that has
    // closed an idle connection. Each such request has to be repeated on a new connection without
    // the reader noticing.
    if (known.has(socket)) socket.destroy();
    known.add(socket);
  });
  for (let times = 0; times < 5; times += 1) expect((await get(segment)).status).toBe(200);
});

test('does not repeat a request when the connection breaks during the response, because ffmpeg has its beginning', async () => {
  await prepareNetwork('lake');
  const segment = segmentOf((await playlist()).text);
  site.removeAllListeners('request').on('request', (req: IncomingMessage, res: ServerResponse) => {
    asked.push(req);
    // Announces 100 bytes but sends 9, and the connection breaks 50 ms later. The reader has its
    // beginning by then, so a repeated request would put a second beginning into the recording.
    res.writeHead(200, { 'content-length': 100 }).write('beginning', () => {
      setTimeout(() => req.socket.resetAndDestroy(), 50);
    });
  });
  const before = asked.length;
  // The reader must see the break as an error and not take the short body for a complete segment.
  await expect(get(segment)).rejects.toThrow();
  await new Promise((resolve) => setTimeout(resolve, 100)); // a second request would arrive meanwhile
  expect(asked).toHaveLength(before + 1);
});

/** Encrypts the segments of a playlist, which are numbered from 0, and writes the key. */
function encrypt(folder: string, names: readonly string[]): void {
  writeFileSync(join(folder, 'key'), `${SECRET}\n`); // as some servers store it
  for (const [number, name] of names.entries()) {
    // The vector is the segment's number as 16 bytes, written as 32 hexadecimal digits: segment 10
    // gives 30 zeros and then 0a. HLS prescribes this when the playlist gives no IV.
    const vector = Buffer.from(number.toString(16).padStart(32, '0'), 'hex');
    const cipher = createCipheriv('aes-128-cbc', SECRET, vector);
    const file = join(folder, name);
    // Overwrites the file in place, so a name must appear only once in the list, or its segment
    // would be encrypted twice.
    writeFileSync(file, Buffer.concat([cipher.update(readFileSync(file)), cipher.final()]));
  }
}
