/** The commercial breaks of finished recordings, from the file to the backend. */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { ANALYSIS_LIMIT_MS, addRecording, makeRecording } from './recordings.js';

let home: Household;
let withBreak: string;
let withoutLogo: string;
let withoutBreak: string;
/** Shows the logo for too short a time to learn it. */
let withLittleLogo: string;

beforeAll(async () => {
  // Set before the household starts, because `tmpdir()` reads TMPDIR at each call. The later
  // search for `edges.bin` thus looks only into this new folder.
  process.env.TMPDIR = mkdtempSync(join(tmpdir(), 'analyses-')); // agents of other tests have analyses in the usual folder
  [home, withBreak, withoutLogo, withoutBreak, withLittleLogo] = await Promise.all([
    startHousehold({ tuners: 1 }),
    makeRecording([
      ['programme', 60],
      ['black', 0.5],
      ['commercials', 70],
      ['black', 0.5],
      ['programme', 60],
    ]),
    makeRecording([
      ['commercials', 20],
      ['black', 2],
      ['commercials', 50],
      ['black', 0.5],
      ['commercials', 60],
    ]),
    makeRecording([['programme', 60]]),
    makeRecording([
      ['programme', 52],
      ['commercials', 78],
      ['programme', 50],
    ]),
  ]);
});
afterAll(() => home.close());

/**
 * Imported on demand, so that this file does not ask for the detector before `beforeAll` has set
 * TMPDIR and started the household.
 */
const detector = () => import('../../src/services/analysis/commercialDetector.js');
/**
 * Null means that no verdict was stored, and an empty list that no breaks were found. `until` can
 * wait for either kind of verdict, because an empty list is truthy too.
 */
const markersOf = (id: string) =>
  home.backend.libraryItems.items.find((item) => item.id === id)?.skip_markers;

test('reports the breaks of every recording once, also after a restart', async () => {
  const film = await addRecording(home, 'film', withBreak);
  await addRecording(home, 'no-logo', withoutLogo, { channel_number: '7.1' });
  await addRecording(home, 'no-break', withoutBreak);
  await addRecording(home, 'little-logo', withLittleLogo);
  await addRecording(home, 'off', withBreak, { save_as: { commercial_detection: false } });
  await addRecording(home, 'elsewhere', null);
  const { backfillSkipDetection } = await detector();
  // The four are film, no-logo, no-break and little-logo. Detection is switched off for "off", and
  // "elsewhere" has no file.
  expect(await backfillSkipDetection()).toBe(4);
  expect(await backfillSkipDetection()).toBe(0); // they are waiting already
  await until(() => markersOf('little-logo'), ANALYSIS_LIMIT_MS);
  // The black parts count as part of the break, which ends at 60 + 0.5 + 70 + 0.5 = 131.
  expect(markersOf('film')).toEqual([{ start_sec: 60, end_sec: 131, kind: 'commercial' }]);
  // Here only the black parts can give the borders: the break starts with the first one at 20 and
  // ends after the second, at 20 + 2 + 50 + 0.5 = 72.5.
  expect(markersOf('no-logo')).toEqual([{ start_sec: 20, end_sec: 72.5, kind: 'commercial' }]);
  expect(markersOf('no-break')).toEqual([]);
  // This recording has no black parts, so the borders are those of the commercials: 52 and 52 + 78
  // = 130.
  expect(markersOf('little-logo')).toEqual([{ start_sec: 52, end_sec: 130, kind: 'commercial' }]);
  expect(markersOf('off')).toBeNull();

  const { learnedLufs } = await import('../../src/services/tuners/channelLoudness.js');
  expect(Math.round(learnedLufs('2.1') ?? 0)).toBe(-25);
  await home.restart();
  expect(await (await detector()).backfillSkipDetection()).toBe(0);
  expect(film.skip_markers).toHaveLength(1);
});

test('finishes an analysis that takes an hour on a slow computer', async () => {
  await addRecording(home, 'slow', null);
  const pipe = join(mkdtempSync(join(tmpdir(), 'pipe-')), 'recording.ts');
  // Through a named pipe the test decides how fast the analysis gets its input.
  execFileSync('mkfifo', [pipe]);
  const { enqueueSkipDetection } = await detector();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  enqueueSkipDetection('slow', pipe, 191, '2.1');
  // Opening a pipe for writing waits for a reader, so the test goes on only when the analysis has
  // opened its input.
  const input = await open(pipe, 'w');
  const recording = readFileSync(withBreak);
  // Rounded up, so that a remainder does not make a fifth piece: four pieces with 15 minutes after
  // each add up to the hour.
  const quarter = Math.ceil(recording.length / 4);
  for (let at = 0; at < recording.length; at += quarter) {
    await input.writeFile(recording.subarray(at, at + quarter)); // resolves when ffmpeg has read nearly all of it
    vi.advanceTimersByTime(15 * 60_000);
  }
  await input.close();
  rmSync(pipe); // otherwise the next analysis would wait for it, even after the test
  vi.useRealTimers();
  await until(() => markersOf('slow'), ANALYSIS_LIMIT_MS);
  expect(markersOf('slow')).toHaveLength(1);
});

test('a live stream stops the analysis, which is repeated before all others when the stream has ended', async () => {
  const { enqueueSkipDetection } = await detector();
  await addRecording(home, 'first', withBreak);
  await addRecording(home, 'second', withBreak);
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
  const log = vi.spyOn(console, 'log');
  const said = (text: string) => log.mock.calls.some(([line]) => String(line).includes(text));
  for (const id of ['first', 'second']) enqueueSkipDetection(id, withBreak, 191, '2.1');
  // The stream must start in the middle of an analysis. The file `edges.bin` in a working folder
  // shows that the first one is under way.
  const edges = await until(() =>
    readdirSync(tmpdir())
      .filter((name) => name.startsWith('trevik-skip-'))
      .map((name) => join(tmpdir(), name, 'edges.bin'))
      .find(existsSync),
  );

  const live = await import('../../src/services/live/streamer.js');
  await live.startStream('2.1', home.box.ip, 'auto', true);
  vi.advanceTimersByTime(10_000);
  await until(() => said('item first: a capture started; analysis stopped and re-queued'));
  // The interrupted analysis must also remove its working folder.
  await until(() => !existsSync(dirname(edges)));
  live.stopAllStreams();
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await until(() => markersOf('second'), ANALYSIS_LIMIT_MS);
  const posted = home.backend.received('POST /api/library/items/:id/skip-markers');
  // Earlier tests have posted markers too, so only the last two posts count. "first" comes before
  // "second" although it was queued again later.
  expect(posted.slice(-2).map(({ params }) => params.id)).toEqual(['first', 'second']);
});

test('renews 25 older verdicts in a sweep, although the files of others are not here', async () => {
  home.backend.libraryItems.items = [];
  const older = { skip_markers: [] };
  for (let n = 0; n < 100; n += 1) await addRecording(home, `gone-${n}`, null, older);
  // One more than the expected 25, so that the result shows the limit of a sweep and not the
  // number of files. `/dev/null` exists, which is enough to be counted.
  for (let n = 0; n < 26; n += 1) await addRecording(home, `here-${n}`, '/dev/null', older);
  expect(await (await detector()).backfillSkipDetection()).toBe(25);
});
