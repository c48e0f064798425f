/** Tests the shared streams on a box with two tuners. */
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startHousehold } from '../household.js';
import { playable } from './playable.js';

const home = await startHousehold({ tuners: 2 });
const { box } = home;
const { ip } = box;
/**
 * The modules of the agent are imported dynamically because static imports would be evaluated
 * before the household has started.
 */
const { readSegmentList } = await import('../../src/services/live/streamer/playlists.js');
const { activeStreams } = await import('../../src/services/live/streamer/state.js');
const live = await import('../../src/services/live/streamer.js');
const { runMediaProcess } = await import('../../src/services/media/mediaProcess.js');
const { getCachedDevices, getCachedLineup, setCachedDevices, setCachedLineup } = await import(
  '../../src/services/tuners/deviceCache.js'
);
const { setTunerCount, TunerUse } = await import('../../src/services/tuners/tunerUse.js');

afterAll(() => home.close());
beforeEach(() => void box.log.splice(0));
afterEach(async () => {
  // The order matters: the fault ends and all streams stop before the wait, so the next test finds
  // both tuners free.
  box.faults.refusesFirst = false;
  live.stopAllStreams();
  await vi.waitFor(() => expect(box.busyTuners()).toEqual([]));
});

/**
 * Segments of one second keep the tests short. The empty set is a reading of the device in which
 * no tuner is busy; some tests below make it wrong on purpose.
 */
const tuning = { segmentSec: 1, deviceBusy: new Set<number>() };
const count = (kind: string) => box.log.filter((event) => event.kind === kind).length;

/**
 * Throws when there is no playlist yet, so a surrounding `vi.waitFor` tries again instead of
 * accepting an empty list.
 */
async function segmentsOf(channel: string, playlist = 'stream.m3u8') {
  const list = await readSegmentList(join(live.getStreamOutputDir(channel), playlist));
  if (list === null) throw new Error('no playlist');
  const names = list.text.split('\n').filter((line) => line.endsWith('.ts'));
  return { ...list, names };
}

test('of four simultaneous starts on two tuners, two run and two are refused without asking the device', async () => {
  const starts = ['2.1', '2.2', '5.1', '7.1'].map((channel) =>
    live.startStream(channel, ip, '480p', true, undefined, tuning),
  );
  // `allSettled` waits for all four starts. With `Promise.all`, the first refusal would end the
  // wait while the other starts were still undecided.
  const refusals = (await Promise.allSettled(starts)).filter(({ status }) => status === 'rejected');
  const refusal = { reason: expect.any(live.TunersBusyError) };
  expect(refusals).toMatchObject([refusal, refusal]);
  await Promise.all(live.getActiveStreamsInfo().map(({ channel }) => playable(channel)));
  // The two streams may connect in either order, so the tuner numbers are sorted before they are
  // compared.
  expect(
    box.log
      .filter(({ kind }) => kind === 'connect')
      .map(({ tuner }) => tuner)
      .sort(),
  ).toEqual([0, 1]);
  // Both refusals were decided in the agent: the box was never asked for a tuner that it had to
  // deny.
  expect(count('refuse')).toBe(0);
  expect(live.getActiveStreamsInfo().map(({ tuner }) => tuner)).toEqual([0, 1]);
});

test('continues a channel at another quality without a gap, even if its tuner is not free yet and the viewer who asked has left', async () => {
  // Leaves only tuner 0, so the stream must get its own tuner back when its quality changes.
  const giveBack = box.occupy(1, '7.1');
  await live.startStream('2.2', ip, '480p', true, undefined, tuning);
  await playable('2.2');
  const before = await segmentsOf('2.2');

  box.faults.refusesFirst = true;
  await live.startStream('2.2', ip, 'auto', true, undefined, tuning);
  expect(await live.getStartupStatus('2.2')).toMatchObject({ quality: 'auto' });
  live.releaseStream('2.2', 'exit'); // the other viewers are still there
  // At least three segments must be added after the change: if the next number was 4 before, the
  // wait ends at 7.
  await vi.waitFor(async () => expect((await segmentsOf('2.2')).next).toBeGreaterThan(before.next + 2), {
    timeout: 15_000,
    interval: 50,
  });
  const after = await segmentsOf('2.2');
  expect(count('refuse')).toBeGreaterThan(0);
  expect(after.first).toBe(before.first);
  // The old names must still be at the start of the list, and the numbers must continue without a
  // hole. A list that starts at 0 and has seven names must be exactly `stream0.ts` to
  // `stream6.ts`.
  expect(after.names.slice(0, before.names.length)).toEqual(before.names);
  expect(after.names).toEqual(after.names.map((_, i) => `stream${after.first + i}.ts`));
  giveBack();
});

test('a channel whose sound no ffmpeg can decode has its picture', async () => {
  const lineup = getCachedLineup();
  setCachedLineup(lineup.map((row) => (row.GuideNumber === '5.1' ? { ...row, AudioCodec: 'AC4' } : row)));
  await live.startStream('5.1', ip, '480p', true, undefined, tuning);
  await playable('5.1');
  const [segment = ''] = (await segmentsOf('5.1')).names;
  const show = ['-v', 'error', '-show_entries', 'stream=codec_type', '-of', 'csv=p=0'];
  const { output } = await runMediaProcess('ffprobe', [
    ...show,
    join(live.getStreamOutputDir('5.1'), segment),
  ]);
  // ffprobe prints the type of every stream in the segment. The set removes repetitions, so a
  // sound track would appear as a second word.
  expect(new Set(output.toString().match(/\w+/g))).toEqual(new Set(['video']));
  setCachedLineup(lineup);
});

test('a stream that changes its quality before its first picture lists no empty segment', async () => {
  // The three delays let the change of quality fall at different moments around the first picture.
  for (const afterMs of [700, 850, 1000]) {
    await live.startStream('2.2', ip, '480p', true, undefined, tuning);
    await delay(afterMs);
    await live.startStream('2.2', ip, 'auto', true, undefined, tuning);
    await playable('2.2');
    const sizes = (await segmentsOf('2.2')).names.map(
      (name) => statSync(join(live.getStreamOutputDir('2.2'), name)).size,
    );
    expect(Math.min(...sizes)).toBeGreaterThan(0);
    live.stopStream('2.2');
    // Without this wait, the next round could start while the previous encoder still holds its
    // tuner.
    await vi.waitFor(() => expect(box.busyTuners()).toEqual([]));
  }
});

test('another channel cannot take the tuner of a stream that is changing its quality', async () => {
  for (const channel of ['7.1', '2.2']) await live.startStream(channel, ip, '480p', true, undefined, tuning);
  await Promise.all([playable('7.1'), playable('2.2')]);
  box.faults.refusesFirst = true;
  await live.startStream('2.2', ip, 'auto', true, undefined, tuning);
  // The state in which the tuner is released but not yet taken again is short, so it is polled
  // every 5 ms.
  await vi.waitFor(
    () => {
      live.touchStream('7.1'); // the agent stops a stream that nobody watches for 20 s
      expect(live.isStartRetryPending('2.2')).toBe(true);
    },
    { interval: 5 },
  );
  // Stream 2.2 has no connection at this moment, but its claim to the tuner must still count
  // against 5.1.
  await expect(live.startStream('5.1', ip, '480p', true, undefined, tuning)).rejects.toThrow(
    live.TunersBusyError,
  );
  // The refused start must not have cost either stream its place: 7.1 and 2.2 are both active in
  // the end.
  await vi.waitFor(() => expect(live.getActiveStreamsInfo()).toHaveLength(2));
});

test('an ffmpeg that crashes is restarted for its viewers, and no other channel takes its tuner', async () => {
  for (const channel of ['7.1', '2.2']) await live.startStream(channel, ip, '480p', true, undefined, tuning);
  await Promise.all([playable('7.1'), playable('2.2')]);
  // Registers a viewer, because the restart after a crash is for streams that somebody watches.
  live.noteStreamConsumer('2.2', 'lan:10.0.0.9', { segment: 'stream0.ts' });
  const before = await segmentsOf('2.2');
  const { process: ffmpeg } = activeStreams.get('2.2') ?? expect.fail();
  ffmpeg.kill('SIGKILL');
  // The process ends some time after the signal. Waiting for `close` places the next start in the
  // gap between the crash and the new encoder.
  await once(ffmpeg, 'close');
  await expect(live.startStream('5.1', ip, '480p', true, undefined, tuning)).rejects.toThrow(
    live.TunersBusyError,
  );
  await vi.waitFor(async () => expect((await segmentsOf('2.2')).next).toBeGreaterThan(before.next + 1), {
    timeout: 15_000,
  });
  // The same first number shows that the old playlist was continued and not replaced.
  expect((await segmentsOf('2.2')).first).toBe(before.first);
});

// The number replaces the time at which the stream was created. With 0 the stream appears to be
// decades old; with `Infinity` an age computed as now minus this time is negative, so it counts as
// short however slowly the test runs.
test.each([
  ['continues for its viewers when it ends after minutes or hours', 0, true],
  ['is over when it ends after seconds, like a film about an expired account', Infinity, false],
])(
  'the stream of a playlist channel %s, and a new address is used at once',
  async (_what, createdAt, continues) => {
    const url = `http://${ip}:5004/auto/v2.2`;
    const source = { channelNumber: '800', sourceType: 'm3u', url, consumesTuner: false, drm: false };
    await live.startStream('800', '', '480p', true, source, tuning);
    const stream = activeStreams.get('800') ?? expect.fail();
    // The stream must be past its startup, so that the end below is not handled as a failed start.
    await vi.waitFor(() => expect(stream.startupWatchdog).toBeNull(), { timeout: 30_000 });
    live.noteStreamConsumer('800', 'lan:10.0.0.9', { segment: 'stream0.ts' });
    stream.createdAt = createdAt;
    // On SIGINT ffmpeg finishes its output and exits in an orderly way, unlike the crash simulated
    // with SIGKILL above.
    stream.process.kill('SIGINT');
    await once(stream.process, 'close');
    // A stream that continues may already run again or may still wait for its next attempt,
    // depending on the moment, so both count.
    expect(live.isStreamActive('800') || live.isStartRetryPending('800')).toBe(continues);
    // Only the query differs, which is enough to make it a new address. It must replace the old
    // one even if a retry is pending.
    const moved = { ...source, url: `${url}?token=new` };
    await live.startStream('800', '', '480p', true, moved, tuning);
    expect(activeStreams.get('800')?.webUrl).toBe(moved.url);
  },
);

test('viewers who are behind live or paused keep the pictures while the tuner box is off, and their channels continue when it is on again at another address', async () => {
  const channels = ['2.2', '7.1'];
  const devices = getCachedDevices();
  const newIp = ip.replace(/1$/, '2');
  for (const channel of channels) await live.startStream(channel, ip, '480p', true, undefined, tuning);
  await Promise.all(channels.map(playable));
  const listed = () => Promise.all(channels.map((channel) => segmentsOf(channel)));
  const [before, paused] = [await listed(), 'lan:10.0.0.8'];
  // The viewer of 7.1 fetched its last segment a minute ago and is afterwards only noted without a
  // segment, like a paused player. The viewer of 2.2 keeps asking for segment 0 and so stays
  // behind live.
  live.noteStreamConsumer('7.1', paused, { segment: 'stream0.ts', now: Date.now() - 60_000 });
  const watch = () => {
    live.noteStreamConsumer('2.2', 'lan:10.0.0.9', { segment: 'stream0.ts' });
    live.noteStreamConsumer('7.1', paused);
  };
  watch();
  // The waits below can last longer than the 20 s after which an unwatched stream is stopped, so
  // the viewers must be noted again and again.
  const watching = setInterval(watch, 500);
  // This also runs when the test fails, so later tests find the old address again. The timer is
  // cleared first, so that it does not note viewers for streams that are already stopped.
  onTestFinished(async () => {
    clearInterval(watching);
    live.stopAllStreams();
    setCachedDevices(devices);
    await box.moveTo(ip);
  });
  // Collects the different encoder processes of 2.2, with one entry for the moments without any.
  // More than three entries prove at least three processes, which means that the agent kept trying
  // while the box was off.
  const encoders = new Set<unknown>();
  await box.powerOff();
  await vi.waitFor(
    () => expect(encoders.add(activeStreams.get('2.2')?.process ?? null).size).toBeGreaterThan(3),
    { timeout: 30_000, interval: 5 },
  );
  const whileOff = await listed();
  // The box moves first and the agent learns the address afterwards, as if a device search had
  // found it.
  await box.moveTo(newIp);
  setCachedDevices(devices.map((device) => ({ ...device, ip: newIp })));
  await vi.waitFor(
    async () => {
      // Every channel must gain at least four segments. If the next number was 12 while the box
      // was off, it must reach 16.
      for (const [index, { next }] of (await listed()).entries())
        expect(next).toBeGreaterThan((whileOff[index]?.next ?? 0) + 3);
    },
    { timeout: 30_000 },
  );
  // The lists still begin where they began before the power cut, so the viewers behind live lost
  // nothing.
  expect((await listed()).map(({ first }) => first)).toEqual(before.map(({ first }) => first));
});

test('a channel that is stopped and restarted repeatedly always plays, with increasing segment numbers', async () => {
  let last = 0;
  for (let round = 0; round < 4; round += 1) {
    await live.startStream('2.2', ip, '480p', true, undefined, tuning);
    // One segment may come from the old encoder.
    const played = async () => expect((await segmentsOf('2.2')).next).toBeGreaterThan(last + 1);
    await vi.waitFor(played, { interval: 50 });
    last = (await segmentsOf('2.2')).next;
    live.stopStream('2.2');
    // Rounds 1 and 3 wait until the box has closed the connection. After rounds 0 and 2 the next
    // start follows at once, while the old encoder may still be ending.
    if (round % 2 === 1) await vi.waitFor(() => expect(box.openStreams()).toBe(0));
  }
});

test('lets the device choose after it has refused the named tuner', async () => {
  const giveBack = box.occupy(0, '7.1');
  // The reading is outdated: it shows tuner 0 as free.
  await live.startStream('2.2', ip, '480p', true, undefined, tuning);
  await playable('2.2');
  // The second request names no tuner, so the box itself can pick the free one. Page requests are
  // left out because they take no tuner.
  expect(box.log.filter(({ kind }) => kind !== 'page').map(({ kind, path }) => [kind, path])).toEqual([
    ['refuse', '/tuner0/v2.2'],
    ['connect', '/auto/v2.2'],
  ]);
  giveBack();
});

test('a start waits for a tuner that is changing hands, even if earlier starts were stopped while they waited', async () => {
  const giveBack = [box.occupy(0, '7.1'), box.occupy(1, '7.1')];
  for (let round = 1; round <= 3; round += 1) {
    // Takes tuner 0 and gives it back at once, so the agent sees a tuner that has just been
    // released while the box still reports it as occupied.
    const previous = new TunerUse({ purpose: 'live', channel: '7.1', label: 'live 7.1' });
    previous.hold(ip, 0)();
    previous.leave();
    await live.startStream('2.2', ip, '480p', true, undefined, tuning);
    // The named tuner refuses first, then the whole device.
    await vi.waitFor(() => expect(count('refuse')).toBe(2 * round), { interval: 5 });
    await vi.waitFor(() => expect(live.isStartRetryPending('2.2')).toBe(true), { interval: 5 });
    // The first two starts are abandoned while they wait. The third stays and must play as soon as
    // the tuners are free.
    if (round < 3) live.stopStream('2.2');
  }
  for (const free of giveBack) free();
  await playable('2.2');
});

test('an encoder that hangs does not block its tuner for the next channel', async () => {
  // With tuner 1 occupied, both channels depend on tuner 0.
  const giveBack = box.occupy(1, '5.1');
  await live.startStream('7.1', ip, '480p', true, undefined, tuning);
  await playable('7.1');
  // A suspended process does not react to SIGINT or SIGTERM. Only SIGKILL ends it, so a polite
  // stop alone would leave the tuner occupied.
  activeStreams.get('7.1')?.process.kill('SIGSTOP');
  live.stopStream('7.1');
  await live.startStream('2.2', ip, '480p', true, undefined, tuning);
  await playable('2.2');
  giveBack();
});

test('throws a specific error for encrypted channels and for busy ATSC 3.0 tuners', async () => {
  await expect(live.startStream('9.1', ip)).rejects.toThrow(live.DrmChannelError);
  setTunerCount(4);
  const user = { purpose: 'recording', channel: '105.1', label: 'recording' } as const;
  const recordings = [new TunerUse(user), new TunerUse(user)]; // both of the tuners that support ATSC 3.0
  await expect(live.startStream('105.1', ip)).rejects.toThrow(live.Atsc3TunersBusyError);
  // The uses and the tuner count are shared by the whole module and would change the tests that
  // follow.
  for (const recording of recordings) recording.leave();
  setTunerCount(2);
});

test('an ATSC 3.0 channel gets the idle tuner that receives it, even if another one has been idle for longer', async () => {
  const devices = getCachedDevices();
  setCachedDevices(devices.map((device) => ({ ...device, ModelNumber: 'HDFX-4K', TunerCount: 4 })));
  setTunerCount(4);
  const gaveWay: string[] = [];
  // The uses hold the tuners in reverse order: 2.1 has tuner 3 and is idle since 0, 2.2 has tuner
  // 2 since 1, 5.1 has tuner 1 since 2, and 7.1 has tuner 0 since 3. Of tuners 0 and 1, which
  // receive ATSC 3.0, the one of 5.1 has been idle longer, so 5.1 gives way although 2.1 and 2.2
  // have waited longer.
  const uses = ['2.1', '2.2', '5.1', '7.1'].map((channel, since) => {
    const demand = () => ({ by: 'nobody' as const, since });
    const giveUp = () => void gaveWay.push(channel);
    const use = new TunerUse({ purpose: 'raw', channel, label: channel, demand, giveUp });
    return { use, release: use.hold(ip, 3 - since) };
  });
  await live.startStream('105.1', ip);
  expect(gaveWay).toEqual(['5.1']);
  // `giveUp` only notes the channel here, so the test must end the uses itself.
  for (const { use, release } of uses) {
    use.leave();
    release();
  }
  setCachedDevices(devices);
  setTunerCount(2);
});

test('starts a cooldown after three failed starts, which ends when the device has another address', async () => {
  const gone = '5.9'; // the device does not know this channel any more
  // These three starts are accepted and fail only later, during startup. The fourth is rejected by
  // `startStream` itself.
  for (let i = 0; i < 3; i += 1) {
    await live.startStream(gone, ip);
    await expect(playable(gone)).rejects.toThrow('"phase":"failed"');
  }
  expect((await live.getStartupStatus(gone)).failure).toMatchObject({ retryable: false });
  await expect(live.startStream(gone, ip)).rejects.toThrow(live.ChannelUnavailableError);
  const devices = getCachedDevices();
  // The failure belongs to the device at its old address. The change alone clears it, without a
  // new start.
  setCachedDevices(devices.map((device) => ({ ...device, ip: '127.0.0.99' })));
  expect((await live.getStartupStatus(gone)).failure).toBeNull();
  setCachedDevices(devices);
});

test('when the provider of a playlist channel is overloaded, viewers are not told that all tuners are in use', async () => {
  // With both tuners occupied, a 503 could be mistaken for a lack of tuners, although this source
  // uses none.
  const giveBack = [box.occupy(0, '7.1'), box.occupy(1, '7.1')];
  const url = `http://${ip}:5004/auto/v2.2`; // answers 503, as an overloaded provider does
  const source = { channelNumber: '900', sourceType: 'm3u', url, consumesTuner: false, drm: false };
  await live.startStream('900', '', 'auto', true, source);
  await expect(playable('900')).rejects.toThrow('FFmpeg exited');
  for (const back of giveBack) back();
});

test('a playlist channel uses no tuner, and its address does not appear in the log', async () => {
  const lines: string[] = [];
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...args) => void lines.push(args.join(' ')));
  }
  const giveBack = [box.occupy(0, '7.1'), box.occupy(1, '7.1')];
  // The secret is in the password, the path and the query, so hiding only one of these parts is
  // not enough.
  const url = `http://ann:secret@${ip}:5004/secret/v2.2?token=secret`;
  const source = { channelNumber: '900', sourceType: 'm3u', url, consumesTuner: false, drm: false };
  await live.startStream('900', '', 'auto', true, source);
  await expect(playable('900')).rejects.toThrow('"phase":"failed"');
  // Proves that the failure was logged at all. With an empty log, the next check would pass
  // without meaning anything.
  expect(lines.join('\n')).toContain('404');
  expect(lines.join('\n')).not.toContain('secret');
  // A file address must be rejected by the start itself, before ffmpeg could open a local file.
  const file = { ...source, url: 'file:/etc/hosts' };
  await expect(live.startStream('901', '', 'auto', true, file)).rejects.toThrow('is not a web address');
  for (const back of giveBack) back();
});
