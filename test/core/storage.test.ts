/*
 * Tests the list of recordings on disk and the storage figures derived from it, with real files in
 * a new folder for each test. The modules are loaded once and share their results between calls,
 * so the separate `root` keeps one test from seeing the list of another. `put` creates files that
 * have a size but hardly use space, which allows recordings of several gigabytes. Calls without a
 * folder take it from the environment, which `beforeEach` sets.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import * as disk from '../../src/services/core/recordingsOnDisk.js';
import * as storage from '../../src/services/core/storageSummary.js';

const MIB = 1_048_576;
let root: string;

/** Creates a sparse file of the given size. With `hours` it looks as if it was written over that time. */
function put(name: string, bytes = MIB, hours = 0): string {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
  truncateSync(path, bytes);
  // The time of creation cannot be set, so the last change is moved into the future: with 3 hours,
  // the file seems to end three hours from now.
  if (hours > 0) utimesSync(path, new Date(), new Date(Date.now() + hours * 3_600_000));
  return path;
}

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(process.env.HOME ?? '', 'rec-')));
  process.env.TREVIK_RECORDINGS_DIR = root;
  // Lies beside the recordings, so on the same volume, and is not created here.
  process.env.TREVIK_LIVE_BUFFER_DIR = join(root, '..', `${basename(root)}-live`);
});

test('lists only files that count as recordings', async () => {
  // Only the first two files count: the case of the extension does not matter, nor does the depth
  // of the folder. `20260314.ts` does not count although `20260314 x.ts` does.
  put('b/2026-03-14 - News.TS');
  put('B/deep/er/20260314 x.ts');
  put('b/small.ts', MIB - 1);
  put('b/20260314.ts');
  put('b/0f8e1d2c-77aa.ts');
  put('b/movie.mp4');
  put('b/half.ts.part');
  put('b/.hidden.ts');
  put('.trash/old.ts');
  // Following this link would list the files in `b` twice.
  symlinkSync('b', join(root, 'linked folder'));
  symlinkSync('2026-03-14 - News.TS', join(root, 'b/linked.ts'));

  const names = async (options?: Parameters<typeof disk.listRecordingFiles>[1]) =>
    (await disk.listRecordingFiles(root, options)).files.map((file) => basename(file.path));
  expect(await names()).toEqual(['20260314 x.ts', '2026-03-14 - News.TS']);
  expect(await names({ includeSubFloor: true })).toContain('small.ts');
  expect(await disk.countRecordingFiles(root)).toBe(2);
  expect(await disk.countRecordingFiles(join(root, 'gone'))).toBe(0);
});

test('a listing says when it was cut off', async () => {
  put('a/1.ts');
  put('a/2.ts');
  // There are two files, so a limit of 2 is reached without leaving anything out, and the list is
  // not cut off.
  const listed = await Promise.all([0, 1, 2].map((max) => disk.listRecordingFiles(root, { max })));
  expect(listed.map(({ files, truncated }) => `${files.length} ${truncated}`)).toEqual([
    '0 true',
    '1 true',
    '2 false',
  ]);
});

test('lets other work continue while it counts many recordings', async () => {
  for (let i = 0; i < 5000; i++) put(`${i % 50}/${i} x.ts`);
  let turns = 0;
  // Timers run only when the count gives way to the event loop. If it never did, `turns` would
  // stay 0.
  const others = setInterval(() => turns++, 1);
  expect(await disk.countRecordingFiles(root)).toBe(5000);
  clearInterval(others);
  expect(turns).toBeGreaterThan(0);
});

test('returns the previous result while it looks for new recordings', async () => {
  // Only the clock that measures the age of a result is replaced. File access and real timers go
  // on.
  vi.useFakeTimers({ toFake: ['performance'] });
  put('a/1.ts');
  expect(await disk.countRecordingFiles(root)).toBe(1);
  put('a/2.ts');
  vi.advanceTimersByTime(30_000);
  // After 30 s the old count is still returned, while a new walk starts in the background. The
  // next line asks until that walk is done.
  expect(await disk.countRecordingFiles(root)).toBe(1);
  await vi.waitFor(async () => expect(await disk.countRecordingFiles(root)).toBe(2));
  put('a/3.ts');
  vi.advanceTimersByTime(300_000);
  expect(await disk.countRecordingFiles(root)).toBe(3); // the previous result is too old
  vi.useRealTimers();
});

test('a list that is shared for long contains at once what the agent writes and deletes', async () => {
  // Results may be ten minutes old, so no new walk is due during this test, and changes can only
  // come from `noteRecordingFile`.
  const count = () => disk.countRecordingFiles(root, 600_000);
  const first = put('a/1.ts');
  expect(await count()).toBe(1);
  const second = put('a/2.ts');
  put('.hidden/3.ts');
  // Never reported, so it must be missing from the count of 2. That shows that the folder was not
  // simply read again.
  put('unnoticed.ts');
  for (const path of [second, join(root, '.hidden/3.ts')]) await disk.noteRecordingFile(path);
  expect(await count()).toBe(2);
  rmSync(first);
  // The same call reports a new file and a deleted one. It has to look whether the file still
  // exists.
  await disk.noteRecordingFile(first);
  expect(await count()).toBe(1);
});

test('a change during a walk is in the list after it', async () => {
  const paths = Array.from({ length: 200 }, (_, n) => put(`${n}/x.ts`));
  // Not awaited, so that the files disappear while the walk is under way. Its own result may be
  // anything between 200 and 0, so only a later count is checked.
  const counted = disk.countRecordingFiles(root);
  for (const path of paths) {
    rmSync(path);
    await disk.noteRecordingFile(path);
  }
  await counted;
  await vi.waitFor(async () => expect(await disk.countRecordingFiles(root)).toBe(0));
});

test('counts again when another drive has been mounted at the folder', async () => {
  put('1.ts');
  expect(await disk.countRecordingFiles(root, 600_000)).toBe(1);
  renameSync(root, `${root} unplugged`);
  // The old count is young enough to be used again, so the 0 shows that the folder itself is
  // looked at first.
  expect(await disk.countRecordingFiles(root, 600_000)).toBe(0);
  renameSync(`${root} unplugged`, root);
  expect(await disk.countRecordingFiles(root, 600_000)).toBe(1);
});

test('reads a hidden folder, such as a waste bin, as seldom as the others', async () => {
  put('.bin/1.ts', 100 * MIB, 1);
  const rate = await storage.measuredBytesPerHourForDir(root);
  const second = put('.bin/2.ts', 300 * MIB, 1);
  expect(await storage.measuredBytesPerHourForDir(root)).toBe(rate);
  await disk.noteRecordingFile(second);
  // If no rate was measured at first, `Infinity` makes this fail instead of comparing with null.
  expect(await storage.measuredBytesPerHourForDir(root)).toBeGreaterThan(rate ?? Infinity);
});

test('deletes broken second names and empty folders, never captures, and nothing in a dry run', async () => {
  const small = put('News/small.ts', 5);
  const dead = join(root, 'aaaaaaaa-0001.ts');
  const alive = join(root, 'aaaaaaaa-0002.ts');
  symlinkSync('gone.ts', dead);
  symlinkSync(small, alive);
  mkdirSync(join(root, 'x/y'), { recursive: true });
  mkdirSync(join(root, 'z'));

  // Without options a sweep only reports, so nothing is removed.
  const { report, removed } = await disk.sweepOrphans(root);
  expect(removed).toEqual([]);
  expect(report.danglingFlatLinks).toEqual([
    { path: dead, target: 'gone.ts', resolvedTarget: null, dangling: true },
  ]);
  // `x` is not listed, because it still contains `y`. Once `y` is deleted, `x` is empty and is
  // found by the next search below.
  expect(report.emptyDirs).toEqual([join(root, 'x/y'), join(root, 'z')]);
  expect(report.subFloorCaptures.map((file) => file.path)).toEqual([small]);

  expect((await disk.sweepOrphans(root, { dryRun: false })).removed).toEqual([
    dead,
    join(root, 'x/y'),
    join(root, 'z'),
  ]);
  expect((await disk.findOrphans(root)).emptyDirs).toEqual([join(root, 'x')]);
  expect([small, alive].every(existsSync)).toBe(true);
});

test('measures the data rate from the recordings', async () => {
  put('beta/long.ts', 1e9, 3);
  put('Alpha/short.ts', 3e9, 1);
  put('Alpha/five minutes.ts', 3e9, 5 / 60);
  put('Alpha/tiny.ts', 40 * MIB, 1);
  put('in the root.ts', 1e9, 1);
  put('.hidden/a.ts');
  const live = process.env.TREVIK_LIVE_BUFFER_DIR ?? '';
  mkdirSync(join(live, 'stream'), { recursive: true });
  writeFileSync(join(live, 'stream/.part'), 'four');

  const summary = await storage.buildStorageSummary();
  expect(summary.folders).toEqual([
    { name: '.hidden', bytes: MIB, fileCount: 1 },
    { name: 'Alpha', bytes: 6e9 + 40 * MIB, fileCount: 3 },
    { name: 'beta', bytes: 1e9, fileCount: 1 },
    { name: basename(live), bytes: 4, fileCount: 1 },
  ]);
  // All bytes are divided by all hours: 1e9 in 3 h and 3e9 in 1 h give 4e9 / 4 h = 1e9. The file
  // in the root has this rate itself and changes nothing. The five-minute file would raise the
  // result and the tiny one would lower it, so both must be left out, though their folder's size
  // includes them.
  expect(summary.recordedBytesPerHour).toBeCloseTo(1e9, -5);
  expect(await storage.measuredBytesPerHourForDir()).toBe(summary.recordedBytesPerHour);
  expect(summary).toMatchObject({
    recordingsDir: root,
    recordingsDirSource: 'env',
    liveBufferOnSameVolume: true,
    disk: { volumePresent: true, volumeReason: null },
    estimateBasis: 'measured',
  });
  expect(summary.estimatedHoursRemaining).toBeCloseTo(summary.disk.freeBytes / 1e9, 0);
});

test('uses the assumed data rate without recordings, even when the buffer folder does not exist', async () => {
  const summary = await storage.buildStorageSummary();
  expect(summary.folders).toEqual([{ name: basename(summary.liveBufferDir), bytes: 0, fileCount: 0 }]);
  expect(summary).toMatchObject({
    recordedBytesPerHour: null,
    estimateBasis: 'assumed',
    liveBufferOnSameVolume: true,
  });
  // Two hours for 12 GB mean that 6 GB per hour are assumed when no rate is known.
  expect(storage.estimatedHoursFor(12e9, null)).toBe(2);
});
