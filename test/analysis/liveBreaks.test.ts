/** The commercial breaks of running live streams, from the segments to the players. */
import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { processesOf } from '../../household/harness.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { playable } from '../live/playable.js';
import { ANALYSIS_LIMIT_MS, makeRecording } from './recordings.js';

/**
 * Runs the live break analysis on real video, with ffmpeg and a simulated household that the tests
 * share. One test gives the analyser a folder with a prepared stream and compares the break it
 * finds with the plan of the recording. Another starts and stops real streams and watches the
 * analyser processes, the tuner and the answers over HTTP. The last one checks with empty files
 * which playlist is chosen. The order of steps inside the tests matters, since settings are passed
 * through environment variables.
 */
let home: Household;
beforeAll(async () => {
  // With a single tuner, the analysis has to work from the segments that the stream writes.
  home = await startHousehold({ tuners: 1, localServer: true });
});
afterAll(() => home.close());

/** Cuts a recording into two runs of a stream, each with time stamps of its own, and lists them in one playlist. */
async function streamInTwoRuns(recording: string, secondRunAt: number): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'stream-'));
  // Both runs are cut at the same time, but the results keep the order of the names, so the
  // segments of a come before those of b.
  const lists = await Promise.all(
    ['a', 'b'].map(async (run) => {
      // These options stand before the input, so they limit what is read: the first run stops at
      // the given second and the second run starts there.
      const part = run === 'a' ? ['-t', `${secondRunAt}`] : ['-ss', `${secondRunAt}`];
      const list = join(folder, `${run}.list`);
      const hls = '-c copy -f hls -hls_time 4 -hls_list_size 0 -hls_segment_filename'.split(' ');
      const input = ['-v', 'error', '-nostdin', ...part, '-i', recording];
      await promisify(execFile)('ffmpeg', [...input, ...hls, join(folder, `${run}%d.ts`), list]);
      // Takes each length line with the file name below it. The headers and end marks of the two
      // lists are dropped, so nothing in the joined list announces that the time stamps start
      // anew.
      return readFileSync(list, 'utf8').match(/#EXTINF.*\n.*\n/g) ?? [];
    }),
  );
  writeFileSync(join(folder, 'stream.m3u8'), `#EXTM3U\n${lists.flat().join('')}`);
  return folder;
}

test('learns the logo, and finds a break during which the stream was started again', async () => {
  const recording = await makeRecording([
    ['programme', 80],
    ['black', 0.5],
    ['commercials', 69],
    ['black', 0.5],
    ['programme', 50],
  ]);
  // The break lasts from 80 to 150 s, so a restart at 120 s falls into it, and the two halves have
  // to be joined to one break.
  const folder = await streamInTwoRuns(recording, 120);
  const { ChannelAnalyser } = await import('../../src/services/analysis/liveBreaks/channelAnalyser.js');
  const analyser = new ChannelAnalyser(folder, {
    channel: '2.1',
    cachedMask: null,
    onMaskAdopted: () => {},
  });
  analyser.start();
  try {
    expect(await until(() => analyser.body())).toMatchObject({ state: 'learning', logo: false, breaks: [] });
    // Waits for the first body with the state 'show'; by then the break has to be in the list.
    const body = await until(() => {
      const now = analyser.body();
      return now?.state === 'show' && now;
    }, ANALYSIS_LIMIT_MS);
    const [only] = body.breaks;
    expect(body.breaks).toHaveLength(1);
    // The distance from the start of the window is the window's length minus the seconds ago: in a
    // window of 200 s, a start 120 s ago is at 80.
    expect(Math.abs(body.windowSec - (only?.startAgoSec ?? 0) - 80)).toBeLessThan(2);
    // An end that is still open would count as 0 s ago and miss 150 by far, so this also proves
    // that the break is closed.
    expect(Math.abs(body.windowSec - (only?.endAgoSec ?? 0) - 150)).toBeLessThan(2);
  } finally {
    // Also needed when an expectation fails; otherwise the analyser would go on after the test.
    analyser.stop();
  }
});

test('follows a channel while it streams, also to another drive, without a tuner of its own, and answers players', async () => {
  const { getLiveBreaks, startLiveBreaks, stopLiveBreaks } = await import(
    '../../src/services/analysis/liveBreaks.js'
  );
  const ask = async () => {
    const answer = await fetch(`http://127.0.0.1:${process.env.TREVIK_LOCAL_PORT}/stream/2.1/breaks`);
    return { status: answer.status, body: await answer.json() };
  };
  // Counts the analysers by a filter name in their command line, among the processes that belong
  // to this home directory.
  const analysers = () =>
    processesOf(process.env.HOME ?? '').filter((command) => command.includes('silencedetect'));
  // With this setting, starting has no effect. The stream is playable before the question is
  // asked, so the 404 comes from the setting and not from a stream that is still starting.
  process.env.TREVIK_LIVE_BREAKS = '0';
  startLiveBreaks();
  const live = await import('../../src/services/live/streamer.js');
  await live.startStream('2.1', home.box.ip, 'auto', true);
  await playable('2.1');
  const noStream = { error: 'no live stream on this channel', code: 'no_stream' };
  expect(await ask()).toEqual({ status: 404, body: noStream });

  delete process.env.TREVIK_LIVE_BREAKS;
  startLiveBreaks();
  await until(() => analysers().length === 1);
  expect(await ask()).toMatchObject({
    status: 200,
    body: { v: 1, channel: '2.1', state: 'learning', windowMaxSec: 5400, audio: { layout: 'stereo' } },
  });
  // The one busy tuner is that of the stream itself; the analyser has not taken another.
  expect(home.box.busyTuners()).toHaveLength(1);

  // Has to be set before the stream starts again, so that the new one writes to the other folder.
  process.env.TREVIK_LIVE_BUFFER_DIR = mkdtempSync(join(tmpdir(), 'drive-'));
  live.stopAllStreams();
  await live.startStream('2.1', home.box.ip, 'auto', true);
  const windows = new Set<number | undefined>(); // the old stream's window can still change once or twice
  // Collects the different window lengths. The old stream accounts for a few at most, so more than
  // four show that the new stream is followed and its window grows.
  await until(() => windows.add(getLiveBreaks('2.1')?.windowSec).size > 4, ANALYSIS_LIMIT_MS);
  delete process.env.TREVIK_LIVE_BUFFER_DIR;

  live.stopAllStreams();
  // The analyser has to end with its stream, although the feature itself is still started.
  await until(() => analysers().length === 0);
  expect(await ask()).toEqual({ status: 404, body: noStream });
  stopLiveBreaks();
});

test('follows the smallest picture of a stream', async () => {
  const { analysedPlaylistPath } = await import('../../src/services/analysis/liveBreaks/channelAnalyser.js');
  const folder = mkdtempSync(join(tmpdir(), 'stream-'));
  const add = (name: string) => writeFileSync(join(folder, name), '');
  add('stream_x.m3u8');
  expect(await analysedPlaylistPath(folder)).toBeNull();
  // The numbers are compared as numbers: 10 wins over 2, which would come last if they were sorted
  // as text. The name without a number then wins over them all.
  for (const rung of [0, 10, 2]) add(`stream_${rung}.m3u8`);
  expect(await analysedPlaylistPath(folder)).toBe(join(folder, 'stream_10.m3u8'));
  add('stream.m3u8');
  expect(await analysedPlaylistPath(folder)).toBe(join(folder, 'stream.m3u8'));
});
