/** What happens to a stream as time passes: a start that comes to nothing, a viewer who leaves, a tuner that is needed. */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { TunerBox } from '../../household/tuner/box.js';
import { recordProbeSuccess } from '../../src/services/live/probeCache.js';
import { reserveStartNumber, resolveStreamBase } from '../../src/services/live/streamer/liveBuffer.js';
import { mediaPlaylists, readSegmentList } from '../../src/services/live/streamer/playlists.js';
import { ensureCleanupTimer, tunerUserOf } from '../../src/services/live/streamer/release.js';
import type { LiveStreamEntry } from '../../src/services/live/streamer/state.js';
import { activeStreams } from '../../src/services/live/streamer/state.js';
import * as live from '../../src/services/live/streamer.js';
import { freeTuner, TunerUse } from '../../src/services/tuners/tunerUse.js';
import { ip, playable, startHousehold } from './household.js';

let box: TunerBox;
beforeAll(async () => {
  box = await startHousehold();
});
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
});
afterEach(async () => {
  live.stopAllStreams();
  vi.useRealTimers();
  vi.unstubAllEnvs();
  box.faults.silent = false;
  await vi.waitFor(() => expect(box.busyTuners()).toEqual([]), 10_000);
});

const seconds = (count: number) => vi.advanceTimersByTime(count * 1000);

/** A stream that is long past its start. */
function running(channel: string, facts: Partial<LiveStreamEntry> = {}): void {
  const now = Date.now();
  const entry = {
    process: spawn('sleep', ['60']),
    hlsDir: live.getStreamOutputDir(channel),
    quality: 'auto',
    createdAt: now,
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
  if (entry.consumesTuner) {
    entry.tunerUse = new TunerUse(tunerUserOf(channel, entry));
    entry.process.on('close', entry.tunerUse.hold(ip, null));
  }
  entry.process.on('error', () => {});
  activeStreams.set(channel, entry);
}

test('a channel without a signal is given up after 25 s, with the reason', async () => {
  box.faults.silent = true;
  live.startStream('5.1', ip);
  seconds(24);
  expect(live.getStartupStatus('5.1')).toMatchObject({ phase: 'starting', segments: 0 });
  seconds(1);
  expect(live.isStreamActive('5.1')).toBe(false);
  expect(live.getStartupStatus('5.1').failure?.reason).toContain('no output after 25s');
});

test('a short look at the input that comes to nothing is repeated with a long one, for the same viewer', async () => {
  recordProbeSuccess('2.2', 'long', null);
  box.faults.silent = true;
  live.startStream('2.2', ip, '480p');
  seconds(25);
  expect([live.isStreamActive('2.2'), live.isStartRetryPending('2.2')]).toEqual([false, true]);
  expect(live.getStartupStatus('2.2').phase).toBe('starting');
  box.faults.silent = false;
  await playable('2.2');
});

test('a start whose tuner others have taken says so, and the channel need not rest for it', async () => {
  recordProbeSuccess('7.1', 'long', null);
  box.faults.silent = true;
  live.startStream('7.1', ip, '480p');
  seconds(25);
  for (const channel of ['2.2', '5.1']) running(channel);
  await vi.waitFor(() =>
    expect(live.getRecentStartFailure('7.1')).toMatchObject({
      reason: 'Channel 7.1 unavailable — All tuners in use',
      count: 0,
    }),
  );
});

test('a start is not repeated for a viewer who has left', async () => {
  recordProbeSuccess('2.2', 'long', null);
  box.faults.silent = true;
  live.startStream('2.2', ip, '480p');
  await vi.waitFor(() => expect(box.openStreams()).toBe(1));
  seconds(25);
  live.releaseStream('2.2');
  await vi.waitFor(() => expect(box.openStreams()).toBe(0));
  expect([live.isStreamActive('2.2'), live.isStartRetryPending('2.2')]).toEqual([false, false]);
});

test('a start is repeated for the others when the viewer who asked for another quality leaves', () => {
  const folder = live.getStreamOutputDir('2.2');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'stream.m3u8'), '#EXTM3U\n#EXTINF:1,\nstream0.ts\n');
  recordProbeSuccess('2.2', 'long', null);
  box.faults.silent = true;
  live.startStream('2.2', ip);
  seconds(25);
  live.releaseStream('2.2');
  expect(live.isStartRetryPending('2.2')).toBe(true);
});

test('a ladder runs on past its start, its rungs stay in step, and its numbers only rise', async () => {
  vi.stubEnv('TREVIK_ABR_LADDER', '1');
  const rungs = (count: number) => {
    const files = mediaPlaylists(live.getStreamOutputDir('2.2'), count);
    return files.map((file) => readSegmentList(file) ?? expect.fail(`${file} is missing`));
  };
  const written = (count: number, next: number) =>
    vi.waitFor(
      () => expect(Math.min(...rungs(count).map((rung) => rung.next))).toBeGreaterThan(next),
      15_000,
    );
  live.startStream('2.2', ip, '480p', true, undefined, { segmentSec: 1 });
  await playable('2.2');
  for (let i = 0; i < 13; i += 1) {
    live.touchStream('2.2');
    seconds(10);
  }
  expect(live.isStreamActive('2.2')).toBe(true);

  const { first, next } = rungs(1)[0] ?? expect.fail();
  live.startStream('2.2', ip, '720p', true, undefined, { segmentSec: 1 });
  await written(2, next + 2);
  expect(rungs(2).map((rung) => rung.first)).toEqual([first, first]);
  await vi.waitFor(() => expect(new Set(rungs(2).map((rung) => rung.next)).size).toBe(1));
  expect(existsSync(join(live.getStreamOutputDir('2.2'), 'stream.m3u8'))).toBe(false);

  const reached = rungs(2)[0]?.next ?? 0;
  live.stopStream('2.2');
  await vi.waitFor(() => expect(existsSync(live.getStreamOutputDir('2.2'))).toBe(false), 10_000);
  expect(reserveStartNumber('2.2', live.getStreamOutputDir('2.2'))).toBeGreaterThanOrEqual(reached);
});

test('only who fetches media keeps a stream, and one segment brings a released one back', () => {
  for (const channel of ['2.2', '5.1']) running(channel);
  ensureCleanupTimer();
  live.releaseStream('5.1');
  for (let i = 0; i < 20; i += 1) {
    seconds(1);
    for (const channel of ['2.2', '5.1']) live.touchStream(channel, 'poll');
  }
  expect(live.getActiveStreamsInfo().map(({ channel, warm }) => [channel, warm])).toEqual([
    ['2.2', false],
    ['5.1', true],
  ]);
  live.touchStream('5.1');
  seconds(10);
  expect(live.getActiveStreamsInfo()).toMatchObject([{ channel: '5.1', warm: false }]);
  live.releaseStream('5.1', 'exit');
  seconds(6);
  expect(live.isStreamActive('5.1')).toBe(false);
});

test('a break watch keeps a stream that nobody watches, as long as it lasts', () => {
  running('2.2');
  expect(live.setBreakWatch('2.2', live.clampBreakWatchSec('60'))).toBe(true);
  live.releaseStream('2.2', 'exit');
  seconds(59);
  expect(live.getActiveStreamsInfo()).toMatchObject([{ warm: true, breakWatch: true }]);
  seconds(2);
  expect(live.isStreamActive('2.2')).toBe(false);
  expect(['abc', 3, 5000, ''].map(live.clampBreakWatchSec)).toEqual([900, 10, 1800, 900]);
});

test('who needs a tuner takes it from streams that nobody watches, and a recording from anybody', () => {
  const now = Date.now();
  running('1.1', { lastAccess: now - 9000 });
  running('1.2', { warmSince: now - 5000, breakWatchUntil: now + 60_000 });
  running('1.3', { warmSince: now - 3000 });
  running('1.4', { prewarm: true, lastAccess: now - 4000 });
  running('900', { warmSince: now - 9000, lastAccess: now - 90_000, consumesTuner: false });
  const recording = { purpose: 'recording', channel: '5.1' } as const;
  const inTurn = Array.from({ length: 5 }, () => freeTuner(recording));
  expect(inTurn).toEqual(['1.4', '1.3', '1.2', '1.1', null]);
  expect(live.isStreamActive('900')).toBe(true);
});

test('a tune ends only as many streams as it needs, although the device still reports their tuners busy', () => {
  const now = Date.now();
  running('2.2', { warmSince: now - 5000 });
  running('7.1', { warmSince: now - 3000 });
  live.startStream('5.1', ip, '480p', true, undefined, { deviceBusy: new Set([0, 1]) });
  expect(live.getActiveStreamsInfo().map(({ channel }) => channel)).toEqual(['7.1', '5.1']);
});

test('who changes to decoding by himself gets the tuner of the stream that he left', () => {
  running('2.2', { warmSince: Date.now() });
  running('7.1');
  expect([live.admitRawTuner('2.2'), live.admitRawTuner('5.1')]).toEqual([true, true]);
  running('2.2');
  expect(live.admitRawTuner('2.2')).toBe(false);
});

test('a watch that nobody looks at leaves a tuner free', () => {
  expect(live.canStartBreakWatchStream()).toBe(true);
  running('2.2');
  expect(live.canStartBreakWatchStream()).toBe(false);
  expect(live.getAvailableTunerCount()).toBe(1);
});

test('when the buffer folder cannot be used, new streams go elsewhere and running ones stay', () => {
  running('2.2');
  const before = live.getStreamOutputDir('2.2');
  vi.stubEnv('TREVIK_LIVE_BUFFER_DIR', '/dev/null/no-folder');
  expect(resolveStreamBase().fallback).toBe(true);
  expect(live.getStreamOutputDir('5.1')).toBe(join(tmpdir(), 'trevik-stream-5_1'));
  expect(live.getStreamOutputDir('2.2')).toBe(before);
});
