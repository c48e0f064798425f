/**
 * Tests what happens to a stream over time: a start that fails, a viewer who leaves, a tuner that is needed
 * elsewhere.
 */
import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { LiveStreamEntry } from '../../src/services/live/streamer/state.js';
import { startHousehold } from '../household.js';
import { playable } from './playable.js';

/**
 * The number of tuners matters below: two running streams that use a tuner leave none free.
 */
const home = await startHousehold({ tuners: 2 });
const { box } = home;
const { ip } = box;
const { recordProbeSuccess } = await import('../../src/services/live/probeCache.js');
const { nextSegmentOf, resolveStreamBase } = await import('../../src/services/live/streamer/liveBuffer.js');
const { mediaPlaylists, readSegmentList } = await import('../../src/services/live/streamer/playlists.js');
const { ensureCleanupTimer, tunerUserOf } = await import('../../src/services/live/streamer/release.js');
const { activeStreams } = await import('../../src/services/live/streamer/state.js');
const { superviseStart } = await import('../../src/services/live/streamer/supervision.js');
const live = await import('../../src/services/live/streamer.js');
const { freeTuner, TunerUse } = await import('../../src/services/tuners/tunerUse.js');

afterAll(() => home.close());
beforeEach(() => {
  // While the clock is faked, `vi.waitFor` advances it a little at every check, so some time also
  // passes for the streams during a wait.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
});
afterEach(async () => {
  live.stopAllStreams();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  box.faults.silent = false;
  // The device frees a tuner only some time after its stream has ended. Without this wait, the
  // next test could start with fewer than two.
  await vi.waitFor(() => expect(box.busyTuners()).toEqual([]));
});

/**
 * Due timers fire within this call, but the promises they start settle later. That is why many
 * checks after it use `vi.waitFor`.
 */
const seconds = (count: number) => vi.advanceTimersByTime(count * 1000);

/** Adds a stream that has been running for a while. */
function running(channel: string, facts: Partial<LiveStreamEntry> = {}): void {
  // The entry goes straight into the table without a start. Its process is a real but idle child,
  // so that stopping the stream has something to kill. `facts` come last and override the
  // defaults.
  const now = Date.now();
  const entry = {
    process: spawn('sleep', ['60']),
    hlsDir: live.getStreamOutputDir(channel),
    rungCount: null,
    quality: 'auto',
    firstSegment: 0,
    hasSegments: true,
    lastProgressAt: null,
    lastProgressValue: -1,
    createdAt: now,
    replacedAt: null,
    lastAccess: now,
    warmSince: null,
    warmHoldMs: 0,
    prewarm: false,
    prewarmSince: null,
    breakWatchUntil: null,
    startupWatchdog: null,
    consumesTuner: true,
    viaRaw: false,
    tunerUse: null,
    ...facts,
  } as LiveStreamEntry;
  // Made after `facts` are merged, since the tuner's user is derived from the finished entry. The
  // hold lasts until the process closes.
  if (entry.consumesTuner) {
    entry.tunerUse = new TunerUse(tunerUserOf(channel, entry));
    entry.process.on('close', entry.tunerUse.hold(ip, null));
  }
  // Without a listener, a child's 'error' event would be thrown and end the test run.
  entry.process.on('error', () => {});
  activeStreams.set(channel, entry);
}

test('gives up a channel without a signal after 25 s and reports the reason', async () => {
  box.faults.silent = true;
  await live.startStream('5.1', ip);
  seconds(24);
  expect(await live.getStartupStatus('5.1')).toMatchObject({ phase: 'starting', segments: 0 });
  seconds(1);
  expect(live.isStreamActive('5.1')).toBe(false);
  expect((await live.getStartupStatus('5.1')).failure?.reason).toContain('no output after 25s');
});

test('retries a start that failed with the short probe with the long one', async () => {
  // With this record, a start that fails after 25 s is tried again. Channel 5.1 in the test above
  // has none and is given up at once.
  recordProbeSuccess('2.2', 'long', null);
  box.faults.silent = true;
  await live.startStream('2.2', ip, '480p');
  seconds(25);
  // Between the two attempts no stream is active, only a retry is pending. The status still says
  // 'starting', so that viewers do not see a failure yet.
  expect([live.isStreamActive('2.2'), live.isStartRetryPending('2.2')]).toEqual([false, true]);
  expect((await live.getStartupStatus('2.2')).phase).toBe('starting');
  box.faults.silent = false;
  await playable('2.2');
});

test('reports a start whose tuner was taken by others, without a cooldown for the channel', async () => {
  recordProbeSuccess('7.1', 'long', null);
  box.faults.silent = true;
  await live.startStream('7.1', ip, '480p');
  seconds(25);
  // Both tuners are taken before the retry can run. The failure is reported with a count of 0, so
  // it does not add to the channel's failures.
  for (const channel of ['2.2', '5.1']) running(channel);
  await vi.waitFor(() =>
    expect(live.getRecentStartFailure('7.1')).toMatchObject({
      reason: 'Channel 7.1 unavailable — All tuners in use',
      count: 0,
    }),
  );
});

test('does not retry a start after its viewer has left', async () => {
  recordProbeSuccess('2.2', 'long', null);
  box.faults.silent = true;
  await live.startStream('2.2', ip, '480p');
  // Makes sure the encoder has really connected; otherwise the later 0 would prove nothing.
  await vi.waitFor(() => expect(box.openStreams()).toBe(1));
  seconds(25);
  live.releaseStream('2.2');
  await vi.waitFor(() => expect(box.openStreams()).toBe(0));
  expect([live.isStreamActive('2.2'), live.isStartRetryPending('2.2')]).toEqual([false, false]);
});

test('retries a start for the other viewers when the one who asked for another quality leaves', async () => {
  running('2.2');
  const folder = live.getStreamOutputDir('2.2');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'stream.m3u8'), '#EXTM3U\n#EXTINF:1,\nstream0.ts\n');
  recordProbeSuccess('2.2', 'long', null);
  box.faults.silent = true;
  await live.startStream('2.2', ip, 'best');
  seconds(25);
  // In the previous test the same call cancelled the retry. Here a stream with a playlist was
  // already running before the new quality was requested, so its viewers still need the retry.
  live.releaseStream('2.2');
  expect(live.isStartRetryPending('2.2')).toBe(true);
});

test('a ladder keeps its renditions aligned, and its segment numbers only increase after a restart', async () => {
  vi.stubEnv('TREVIK_ABR_LADDER', '1');
  const rungs = async (count: number) => {
    const files = mediaPlaylists(live.getStreamOutputDir('2.2'), count);
    const lists = await Promise.all(files.map(readSegmentList));
    return lists.map((list, at) => list ?? expect.fail(`${files[at]} is missing`));
  };
  // Takes the smallest number of all renditions, so that the slowest one has passed `next` too.
  const written = (count: number, next: number) =>
    vi.waitFor(
      async () => expect(Math.min(...(await rungs(count)).map((rung) => rung.next))).toBeGreaterThan(next),
      15_000,
    );
  await live.startStream('2.2', ip, '480p', true, undefined, { segmentSec: 1 });
  await playable('2.2');
  // ffmpeg 7 writes the first segments before it reports progress.
  await vi.waitFor(() => expect(activeStreams.get('2.2')?.lastProgressAt).not.toBeNull());
  // Lets 130 s pass on the faked clock, with a touch before every step so that the stream does not
  // count as unwatched.
  for (let i = 0; i < 13; i += 1) {
    live.touchStream('2.2');
    seconds(10);
  }
  expect(live.isStreamActive('2.2')).toBe(true);

  const { first, next } = (await rungs(1))[0] ?? expect.fail();
  await live.startStream('2.2', ip, '720p', true, undefined, { segmentSec: 1 });
  await written(2, next + 2);
  // Both renditions start at the number of the former single playlist, so the numbering goes on
  // across the change of quality.
  expect((await rungs(2)).map((rung) => rung.first)).toEqual([first, first]);
  // The playlists are separate files, and a read can catch one of them a segment ahead. They must
  // agree at some moment.
  await vi.waitFor(async () => expect(new Set((await rungs(2)).map((rung) => rung.next)).size).toBe(1));
  expect(existsSync(join(live.getStreamOutputDir('2.2'), 'stream.m3u8'))).toBe(false);

  const reached = (await rungs(2))[0]?.next ?? 0;
  live.stopStream('2.2');
  await vi.waitFor(() => expect(existsSync(live.getStreamOutputDir('2.2'))).toBe(false));
  // The folder has been deleted by now, so the next number cannot come from its files. It must not
  // fall below one that players have already seen.
  expect(nextSegmentOf('2.2')).toBeGreaterThanOrEqual(reached);
});

test('only segment requests keep a stream running, and one of them revives a released stream', () => {
  for (const channel of ['2.2', '5.1']) running(channel);
  ensureCleanupTimer();
  live.releaseStream('5.1');
  for (let i = 0; i < 20; i += 1) {
    seconds(1);
    // Polls neither revive 5.1, which stays warm, nor prolong 2.2, which is gone once 30 s have
    // passed without a segment request.
    for (const channel of ['2.2', '5.1']) live.touchStream(channel, 'poll');
  }
  expect(live.getActiveStreamsInfo().map(({ channel, warm }) => [channel, warm])).toEqual([
    ['2.2', false],
    ['5.1', true],
  ]);
  live.touchStream('5.1');
  seconds(10);
  expect(live.getActiveStreamsInfo()).toMatchObject([{ channel: '5.1', warm: false }]);
  // A release with 'exit' ends the stream within 6 s, whereas the plain release above kept it for
  // the whole 20 s.
  live.releaseStream('5.1', 'exit');
  seconds(6);
  expect(live.isStreamActive('5.1')).toBe(false);
});

test('logs an error of an encoder at most every 10 s, however many a weak signal causes', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  running('2.2', { releaseTuner() {} });
  const entry = activeStreams.get('2.2') ?? expect.fail();
  const noteErrorLine = superviseStart({ channel: '2.2', deviceIp: ip, entry, isOwnTuner: false });
  // 200 lines at 100 ms each cover 20 s. The first is logged at 0 s and another at 10 s; the last
  // line comes at 19.9 s, just too early for a third.
  for (let line = 0; line < 200; line += 1) {
    noteErrorLine('[mpeg2video @ 0x1] Invalid mb type in P-frame');
    vi.advanceTimersByTime(100);
  }
  expect(logged).toHaveBeenCalledTimes(2);
});

test('a watched playlist channel can be started again a minute after its encoder has stopped working', async () => {
  const url = `http://${ip}:5004/auto/v2.2`;
  const source = { channelNumber: '900', sourceType: 'm3u', url, consumesTuner: false, drm: false };
  await live.startStream('900', '', '480p', true, source);
  await playable('900');
  const folder = live.getStreamOutputDir('900');
  seconds(1);
  // A frozen process does not exit, so no event reports it. The missing progress is the only sign.
  activeStreams.get('900')?.process.kill('SIGSTOP');
  // Touches for 70 s rule out that the stream is stopped for lack of viewers.
  for (let i = 0; i < 7; i += 1) {
    live.touchStream('900');
    seconds(10);
  }
  await vi.waitFor(() => expect(live.isStreamActive('900')).toBe(false));
  // The folder outlives the encoder, unlike after `stopStream`, where the ladder test sees it
  // deleted.
  expect(existsSync(folder)).toBe(true);
});

test('a break watch keeps a stream without viewers running until it expires', () => {
  running('2.2');
  expect(live.setBreakWatch('2.2', live.clampBreakWatchSec('60'))).toBe(true);
  // Without the watch, this release would end the stream within seconds.
  live.releaseStream('2.2', 'exit');
  seconds(59);
  expect(live.getActiveStreamsInfo()).toMatchObject([{ warm: true, breakWatch: true }]);
  seconds(2);
  expect(live.isStreamActive('2.2')).toBe(false);
  // Text that is no number gives 900, and the rest is limited to 10 to 1800: 3 becomes 10, and
  // 5000 becomes 1800.
  expect(['abc', 3, 5000, ''].map(live.clampBreakWatchSec)).toEqual([900, 10, 1800, 900]);
});

test('a recording gets a tuner from idle streams first, then from one that has broken off, and then from watched ones', () => {
  const now = Date.now();
  running('1.1', { lastAccess: now - 9000, lastProgressAt: now });
  running('1.5', { replacedAt: now - 9000 });
  // Idle for longer than 1.3, yet given up after it, because a break watch still needs the stream.
  running('1.2', { warmSince: now - 5000, breakWatchUntil: now + 60_000 });
  running('1.3', { warmSince: now - 3000 });
  running('1.4', { prewarm: true, lastAccess: now - 4000 });
  // Idle for the longest time, but it uses no tuner, so stopping it would gain nothing.
  running('900', { warmSince: now - 9000, lastAccess: now - 90_000, consumesTuner: false });
  const recording = { purpose: 'recording', channel: '5.1' } as const;
  // One call more than there are streams with a tuner, so the last one returns null.
  const inTurn = Array.from({ length: 6 }, () => freeTuner(recording));
  expect(inTurn).toEqual(['1.4', '1.3', '1.2', '1.5', '1.1', null]);
  expect(live.isStreamActive('900')).toBe(true);
});

test('tells viewers that all tuners are in use when a recording takes the tuner of a starting channel', async () => {
  await live.startStream('2.2', ip);
  expect(freeTuner({ purpose: 'recording', channel: '5.1' })).toBe('2.2');
  expect((await live.getStartupStatus('2.2')).failure).toEqual({
    reason: 'All tuners in use',
    retryable: true,
  });
});

test('stops only as many idle streams as needed, although the device still reports their tuners as busy', async () => {
  const now = Date.now();
  running('2.2', { warmSince: now - 5000 });
  running('7.1', { warmSince: now - 3000 });
  // The device counts both tuners as busy, but idle streams hold them. Stopping 2.2, idle for 5 s,
  // is enough, so 7.1 with its 3 s survives.
  await live.startStream('5.1', ip, '480p', true, undefined, { deviceBusy: new Set([0, 1]) });
  expect(live.getActiveStreamsInfo().map(({ channel }) => channel)).toEqual(['7.1', '5.1']);
});

test('a raw session gets the tuner of the idle stream of the same channel, but not of a watched one', () => {
  running('2.2', { warmSince: Date.now() });
  running('7.1');
  // The first call ends the idle stream of 2.2. That leaves one tuner free, which is enough for
  // 5.1.
  expect([live.admitRawTuner('2.2'), live.admitRawTuner('5.1')]).toEqual([true, true]);
  running('2.2');
  expect(live.admitRawTuner('2.2')).toBe(false);
});

test('a stream that only serves break detection leaves one tuner free', () => {
  expect(live.canStartBreakWatchStream()).toBe(true);
  running('2.2');
  // One of the two tuners is still free, but taking it would leave none for a viewer.
  expect(live.canStartBreakWatchStream()).toBe(false);
  expect(live.getAvailableTunerCount()).toBe(1);
});

test('shortens the buffers of running and new streams while the drive has no space for a recording', async () => {
  const { dir } = await resolveStreamBase();
  const drive = (...options: string[]) => execFileSync('mount', [...options, dir]);
  drive('-t', 'tmpfs', '-o', 'size=8g', 'buffers');
  // The streams must stop before the unmount. A lazy unmount also succeeds while a process still
  // has a file open there.
  onTestFinished(() => {
    live.stopAllStreams();
    execFileSync('umount', ['--lazy', dir]);
  });
  await live.startStream('2.2', ip, '480p');
  await playable('2.2');
  // Gives the regular check of the free space time to run: with enough room, the window has to
  // stay at 5400 s.
  seconds(10);
  expect(live.streamWindowMaxSec('2.2')).toBe(5400);

  // Shrinks the drive under the running stream, which must pick up the shorter window at a later
  // check. The stream started afterwards has it from the beginning.
  drive('-o', 'remount,size=5g');
  seconds(10);
  await vi.waitFor(() => expect(live.streamWindowMaxSec('2.2')).toBe(600));
  await live.startStream('5.1', ip, '480p', true, undefined, { deviceBusy: new Set([0]) });
  expect(live.streamWindowMaxSec('5.1')).toBe(600);
});

test('new streams use the temporary folder when the buffer folder is not writable, and running ones keep theirs', async () => {
  running('2.2');
  const before = live.getStreamOutputDir('2.2');
  // `/dev/null` is not a folder, so nothing can be created below it, not even by root.
  vi.stubEnv('TREVIK_LIVE_BUFFER_DIR', '/dev/null/no-folder');
  expect((await resolveStreamBase()).fallback).toBe(true);
  expect(live.getStreamOutputDir('5.1')).toBe(join(tmpdir(), 'trevik-stream-5_1'));
  // A running stream's folder is kept in its entry, so its encoder and its viewers go on using the
  // same files.
  expect(live.getStreamOutputDir('2.2')).toBe(before);
});

test('after a start, deletes the folders of earlier streams, but not those of another computer on the same server', async () => {
  const { dir } = await resolveStreamBase();
  const others = join(dir, '..', 'another agent');
  const running = join(others, 'trevik-stream-7_1');
  const left = [
    join(dir, 'trevik-stream-7_1'),
    join(dir, '..', 'trevik-stream-7_1'), // of an earlier version
    join(others, 'trevik-stream-8_1'),
  ];
  for (const folder of [running, ...left]) mkdirSync(folder, { recursive: true });
  // The age of a folder decides: this one was changed an hour ago and may still be in use, while
  // the one below is two days old and counts as abandoned.
  utimesSync(running, new Date(), new Date(Date.now() - 3_600_000)); // by the server's clock
  utimesSync(join(others, 'trevik-stream-8_1'), new Date(), new Date(Date.now() - 2 * 86_400_000));
  live.cleanupStaleStreamDirs();
  seconds(120);
  await vi.waitFor(() => expect(left.filter(existsSync)).toEqual([]));
  expect(existsSync(running)).toBe(true);
});
