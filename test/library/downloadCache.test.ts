/*
 * Tests the download cache with real conversions of small films and real files in its folder. Most
 * tests call requestDownload through stateOf until it reports the state they wait for, and then
 * examine the file at downloadPath. The last test converts nothing and fills the folder with files
 * of chosen sizes and ages. All tests share this folder, and the first one expects it to be empty,
 * so their order matters.
 */
import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { downloadPath, requestDownload, sweepDownloads } from '../../src/services/library/downloadCache.js';
import {
  CONVERSION_LIMIT_MS,
  delaySound,
  loseReception,
  makeFilm,
  readFilm,
  soundSecondsOf,
} from './films.js';

const films = join(process.env.HOME ?? '', 'Films');
/**
 * The folder does not depend on the id, so any id serves to find it.
 */
const downloads = dirname(downloadPath('any', 'source'));

beforeAll(() => {
  // Throws if the folder exists, so each run needs a fresh home folder.
  mkdirSync(films);
  mkdirSync(downloads, { recursive: true });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Asking for the state is also a request: it starts a conversion if there is none, so polling
 * needs no separate start.
 */
const stateOf = async (id: string, source: string) => (await requestDownload(id, 'source', source)).state;

test('reports "failed" once when the source stops sending data, and starts again on the next request', async () => {
  const film = await makeFilm(join(films, 'film.ts'), { video: 'mpeg2', audio: 'ac3' });
  const pipe = join(films, 'network drive.ts');
  // A reader of a named pipe waits while the writer is silent, just as with a drive that stalls.
  execFileSync('mkfifo', [pipe]);
  // Sends the whole film for the probe, then half of it for the conversion, and then nothing.
  const half = 'cat "$0" > "$1"; (head -c 1000000 "$0"; sleep 600) > "$1"';
  // The shell is killed together with the test process, so an aborted run does not leave it
  // behind.
  const drive = spawn('setpriv', ['--pdeathsig', 'KILL', 'sh', '-c', half, film, pipe], { stdio: 'ignore' });
  // Only intervals are faked. Other timers and the ffmpeg processes keep running in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  expect(await stateOf('stuck', pipe)).toBe('queued');
  await vi.waitFor(() => expect(existsSync(`${downloadPath('stuck', 'source')}.part`)).toBe(true));
  // A silence of 115 s must still count as "preparing". Each attempt below adds 20 s until one
  // reports "failed".
  vi.advanceTimersByTime(115_000);
  expect(await stateOf('stuck', pipe)).toBe('preparing');
  await vi.waitFor(async () => {
    vi.advanceTimersByTime(20_000);
    expect(await stateOf('stuck', pipe)).toBe('failed');
  });
  expect(readdirSync(downloads)).toEqual([]);
  // The failure was reported once, so this request starts afresh. The answer is "queued" although
  // the new source does not exist.
  expect(await stateOf('stuck', 'missing.ts')).toBe('queued');
  drive.kill();
});

test('prepares a download again when its source file was replaced', async () => {
  const film = await makeFilm(join(films, 'replaced.mp4'), { seconds: 2 });
  const ready = () =>
    vi.waitFor(async () => expect(await stateOf('replaced', film)).toBe('ready'), CONVERSION_LIMIT_MS);
  await ready();
  await makeFilm(film, { seconds: 4 });
  const oldDate = new Date('1960-01-01'); // moving a file keeps its date, even a wrong one
  // The new file is now older than the one converted before. A check for a newer date would miss
  // the replacement.
  utimesSync(film, oldDate, oldDate);
  expect(await stateOf('replaced', film)).toBe('queued');
  await ready();
  // 4 s at 30 pictures a second are 120 frames; the download of the first version had 60.
  expect((await readFilm(downloadPath('replaced', 'source'))).frames).toBe(4 * 30);
});

test('the download of a recording has sound when the sound starts after nine seconds', async () => {
  const late = await delaySound(await makeFilm(join(films, 'sound.mp4')), 9, join(films, 'late.ts'));
  await vi.waitFor(async () => expect(await stateOf('late', late)).toBe('ready'), CONVERSION_LIMIT_MS);
  // Without a sound track in the download, readFilm would throw here.
  expect((await readFilm(downloadPath('late', 'source'))).codecs).toEqual(['h264', 'aac']);
});

test.each(['ac3', 'aac'])(
  'the %s sound of a downloaded recording stays with the picture after the reception was lost',
  async (codec) => {
    const recording = await loseReception(4, codec, join(films, `lost-${codec}.ts`));
    const id = `lost-${codec}`;
    await vi.waitFor(async () => expect(await stateOf(id, recording)).toBe('ready'), CONVERSION_LIMIT_MS);
    // The recording has the seconds 0 to 4 and 8 to 12. Only 8 s of sound exist, so a length of 12
    // s means that silence fills the gap; 8 s would mean that the later sound plays 4 s too early.
    expect(await soundSecondsOf(downloadPath(id, 'source'))).toBeCloseTo(12, 0);
  },
);

test('the sweep deletes partial files, downloads unused for a week, and the least recently used beyond 20 GiB, but not the last one', async () => {
  const make = (name: string, hoursAgo: number, gib = 0) => {
    const path = join(downloads, name);
    writeFileSync(path, '');
    truncateSync(path, gib * 1024 ** 3); // takes no space
    const at = Date.now() / 1000 - hoursAgo * 3600;
    // The time of the last access is the given age, and the last change is 30 days older. A sweep
    // that went by the change would delete them all.
    utimesSync(path, at, at - 30 * 24 * 3600);
  };
  make('crashed.720.mp4.part', 0);
  make('forgotten.720.mp4', 8 * 24);
  make('old.720.mp4', 6 * 24, 9);
  make('new.720.mp4', 2, 9);
  // The three files of 9 GiB make 27 GiB. Without the oldest, 18 GiB remain, which is within the
  // limit.
  make('newest.720.mp4', 1, 9);
  const left = () => readdirSync(downloads).filter((name) => name.includes('.720.'));
  await sweepDownloads();
  expect(left()).toEqual(['new.720.mp4', 'newest.720.mp4']);
  // This file alone exceeds 20 GiB. It stays because it was used last, and the others go.
  make('large.720.mp4', 0, 21);
  await sweepDownloads();
  expect(left()).toEqual(['large.720.mp4']);
});
