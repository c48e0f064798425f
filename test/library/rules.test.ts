/*
 * Tests rules of the library that need no backend: names of subtitles, playback without
 * conversion, ids in .nfo files, membership in folders, durations, and the limit on parallel
 * tasks. The functions are called directly, and only the .nfo test writes files. Many inputs
 * differ from their neighbour in one detail, to show where a rule changes.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { decide } from '../../src/services/library/directPlay.js';
import {
  POSIX_PATH_SEMANTICS,
  pathFallsUnderEnabledFolder,
  WINDOWS_PATH_SEMANTICS,
} from '../../src/services/library/libraryScanner/deletion.js';
import { nfoTmdbRef, parseNfo } from '../../src/services/library/nfoReader.js';
import { matchSubtitle } from '../../src/services/library/subtitleDetector.js';
import { plausibleDurationSec } from '../../src/services/library/videoProbe.js';
import { createLimit } from '../../src/util/limit.js';

// After the exact, case-sensitive name of the film, one language and one 'forced' may follow, in
// either order and in any case. Three-letter codes become two-letter ones, such as 'ger' to 'de'.
// An unknown, repeated or empty part rejects the whole name, so 'Movie.en..srt' gives null.
test.each([
  ['Movie.srt', [null, false, 'srt']],
  ['Movie.SRT', [null, false, 'srt']],
  ['Movie.eng.forced.srt', ['en', true, 'srt']],
  ['Movie.FORCED.GER.ASS', ['de', true, 'ass']],
  ['Movie.fre.vtt', ['fr', false, 'vtt']],
  ['Movie.chi.sub', ['zh', false, 'sub']],
  ['Movie.en.eng.srt', null],
  ['Movie.forced.forced.srt', null],
  ['Movie.commentary.srt', null],
  ['Movie.pt-BR.srt', null],
  ['MovieExtended.srt', null],
  ['Movie.en..srt', null],
  ['Movie.en.srt.bak', null],
  ['Movie.ssa', null],
  ['Movie.', null],
  ['.srt', null],
  ['Movi.srt', null],
  ['movie.en.srt', null],
] as const)('matches %s beside Movie.mkv as %j (language, forced, format)', (name, expected) => {
  const match = matchSubtitle('Movie', name);
  expect(match && [match.language, match.forced, match.format]).toEqual(expected);
});

// Names are trimmed and compared without case, and one playable name in a list of containers is
// enough: 'asf,mp4' passes, 'asf,wmv' does not. A missing audio codec does not prevent playback, a
// missing video codec does. In these rows, mpegts, hevc and ac3 each rule out the web but not
// native playback.
test.each([
  [
    [null, null, null],
    [false, false],
  ],
  [
    ['mp4', '', 'aac'],
    [false, false],
  ],
  [
    ['mp4', 'h264', null],
    [true, true],
  ],
  [
    [' MOV,mp4,m4a ', ' H264', 'AAC'],
    [true, true],
  ],
  [
    ['mpegts', 'h264', 'aac'],
    [false, true],
  ],
  [
    ['mp4', 'hevc', 'aac'],
    [false, true],
  ],
  [
    ['mp4', 'h264', 'ac3'],
    [false, true],
  ],
  [
    ['mp4', 'h264', 'wmapro'],
    [false, false],
  ],
  [
    ['asf,wmv', 'h264', 'aac'],
    [false, false],
  ],
  [
    ['asf,mp4', 'h264', 'aac'],
    [true, true],
  ],
  [
    ['avi', 'vc1', 'mp3'],
    [false, false],
  ],
  [
    [' , ', 'h264', 'aac'],
    [false, true],
  ],
] as const)(
  'a file with %j can be played without conversion on [web, native]: %j',
  ([container, video, audio], expected) => {
    const { web, native } = decide(container, video, audio);
    expect([web, native]).toEqual(expected);
  },
);

test('takes the TMDB id from the .nfo files of the film, else of the series, and never from an actor', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'nfo-'));
  const write = (path: string, content = '') => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
    return join(folder, path);
  };
  const film = write('Film/Film.mkv');
  const movie = (id: string) => `<movie><actor><tmdbid>9</tmdbid></actor>${id}</movie>`;
  // Gives 603: the actor's 9 and the imdb id are passed over, and the spaces and the leading zero
  // are dropped.
  write('Film/movie.nfo', movie(`<uniqueid type="imdb">1</uniqueid><uniqueid type='TMDB'> 0603 </uniqueid>`));
  expect(await nfoTmdbRef(film)).toBe('tmdb:movie:603');
  // The file named after the film comes before movie.nfo. Its ten-digit id is refused, so the
  // tmdbid 604 counts.
  write('Film/Film.nfo', movie('<uniqueid type="tmdb">1234567890</uniqueid><tmdbid>604</tmdbid>'));
  expect(await nfoTmdbRef(film)).toBe('tmdb:movie:604');
  write('Film/Film.nfo', movie('<tmdbid>0</tmdbid>'));
  write('Film/trailer.mov');
  expect(await nfoTmdbRef(film)).toBeNull(); // with two videos, movie.nfo could belong to either

  const episode = write('Show/Season 1/S01E01.mkv');
  write('Show/Season 1/S01E01.nfo', '<episodedetails><tmdbid>7</tmdbid></episodedetails>');
  // Neither the episode's own 7 nor the 8 in movie.nfo may stand for the series.
  write('Show/Season 1/movie.nfo', movie('<tmdbid>8</tmdbid>'));
  expect(await nfoTmdbRef(episode)).toBeNull();
  // The element plus 65,536 spaces is longer than 64 KiB, so the file is ignored. Padded to
  // exactly 65,536 below, it is read.
  write('Show/tvshow.nfo', `<tvshow><tmdbid>456</tmdbid></tvshow>${' '.repeat(65_536)}`);
  expect(await nfoTmdbRef(episode)).toBeNull();
  write('Show/tvshow.nfo', `${'<tvshow><tmdbid>456</tmdbid></tvshow>'.padEnd(65_536)}`);
  expect(await nfoTmdbRef(episode)).toBe('tmdb:tv:456');
});

test('parses 64 KiB of unclosed tags in linear time', () => {
  /** Returns the shortest of five times, because other programs can interrupt each run. */
  const time = (piece: string) => {
    // repeat drops the fraction: '<uniqueid ' has 10 characters, so 6553 copies make 65,530.
    const text = piece.repeat(65_536 / piece.length);
    const run = () => {
      const start = performance.now();
      parseNfo(text);
      return performance.now() - start;
    };
    return Math.min(run(), run(), run(), run(), run());
  };
  // This result is thrown away; the call lets the engine warm up before the measured runs.
  time('words ');
  const usual = time('words ');
  // Reading the rest of the text again for each of 6553 openings would cost about 3,000 times one
  // pass. The bound of 300 catches that and leaves room for noise.
  for (const piece of ['<uniqueid ', '<actor ', '<uniqueid type="tmdb"'])
    expect(time(piece) / usual, piece).toBeLessThan(300);
});

test('finds whether a path is below an enabled folder, by the path rules of each operating system', () => {
  const folder = (path: string, enabled = true) => [{ id: '', agent_id: '', path, enabled }];
  const isUnder = pathFallsUnderEnabledFolder;
  expect(isUnder('c:/media/film.mkv', folder('C:\\Media\\'), WINDOWS_PATH_SEMANTICS)).toBe(true);
  expect(isUnder('C:\\Media', folder('C:\\Media'), WINDOWS_PATH_SEMANTICS)).toBe(false);
  expect(isUnder('/media/film.mkv', folder('/media'), POSIX_PATH_SEMANTICS)).toBe(true);
  expect(isUnder('/Media/film.mkv', folder('/media'), POSIX_PATH_SEMANTICS)).toBe(false);
  // A plain prefix test would accept this path; the match has to end at a separator.
  expect(isUnder('/MoviesPrivate/a.mp4', folder('/Movies'), POSIX_PATH_SEMANTICS)).toBe(false);
  expect(isUnder('/media/film.mkv', folder('/media', false), POSIX_PATH_SEMANTICS)).toBe(false);
});

test('returns null for an impossible duration', () => {
  expect([5400, 86_400, 86_401, -1, Number.NaN].map((sec) => plausibleDurationSec(sec))).toEqual([
    ...[5400, 86_400],
    ...[null, null, null],
  ]);
  // With 3600 as second argument, the longest accepted duration is 5400, one and a half times as
  // much. A second argument of 0 or NaN sets no such bound.
  expect([5400, 5401].map((sec) => plausibleDurationSec(sec, 3600))).toEqual([5400, null]);
  expect([0, Number.NaN].map((bound) => plausibleDurationSec(80_000, bound))).toEqual([80_000, 80_000]);
});

test('createLimit runs at most the given number of tasks at once, in order, even if some fail', async () => {
  expect(() => createLimit(2.5)).toThrow('createLimit: concurrency must be a positive integer, got 2.5');
  const limit = createLimit(2);
  const started: number[] = [];
  const ends: (() => void)[] = [];
  const tasks = [0, 1, 2, 3].map((n) =>
    limit(() => {
      started.push(n);
      if (n === 1) throw new Error('broken');
      return new Promise<number>((resolve) => ends.push(() => resolve(n)));
    }),
  );
  // No task starts within the call of limit itself.
  expect(started).toEqual([]);
  await expect(tasks[1]).rejects.toThrow('broken');
  expect(started).toEqual([0, 1, 2]);
  // Task 1 threw before it could add an end, so ends holds those of tasks 0 and 2, and index 1
  // ends task 2.
  ends[1]?.();
  expect(await tasks[2]).toBe(2);
  expect(started).toEqual([0, 1, 2, 3]);
  for (const end of ends) end();
  expect(await Promise.all([tasks[0], tasks[3]])).toEqual([0, 3]);
});
