/*
 * Converts small generated films with real ffmpeg processes and checks the HLS playlists, the
 * folders that hold them and the moments at which they are reused, halted or deleted. The tests
 * share one cache folder below the home directory and the films made at the start, so most
 * requests use an id that belongs to one test. They observe the service from outside: log lines
 * count conversions, the `.complete` file marks a finished one, and `/proc` tells which ffmpeg is
 * at work. Where time matters, only `Date` is faked, so that ffmpeg and the polling go on in real
 * time.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { setHlsCachedPlaylist } from '../../src/services/core/hlsCachedPlaylist.js';
import { isAbandoned, renditionOf } from '../../src/services/library/hlsCache/renditions.js';
import type { CachedPlaylist } from '../../src/services/library/hlsCache.js';
import {
  ensurePlaylist,
  startCacheSweeper,
  stopCacheSweeper,
  sweepCache,
} from '../../src/services/library/hlsCache.js';
import type { FilmRecipe } from './films.js';
import {
  addCover,
  announceSilentTrack,
  CONVERSION_LIMIT_MS,
  canChangeShape,
  captionsOf,
  delaySound,
  joinTracks,
  lengthenFilm,
  loseReception,
  makeCaptionedFilm,
  makeFilm,
  readFilm,
  readStarts,
  saturationOf,
  shapesOf,
  soundSecondsOf,
  surroundThenStereo,
  turnFilm,
  widenPicture,
} from './films.js';

const home = process.env.HOME ?? '';
const films = join(home, 'Films');
const root = join(home, 'Trevik', '.cache', 'hls');
let film: string;
let longFilm: string;

beforeAll(async () => {
  // Without `recursive`, this throws when the folder exists already, so the tests need a home
  // directory that has no `Films` yet.
  mkdirSync(films);
  film = await makeFilm(join(films, 'film.mp4'));
  // The 20 seconds of `short.ts` are repeated 60 times, which makes 20 minutes: long enough for a
  // conversion to be still running when a test looks at it. Later tests use `short.ts` too.
  longFilm = await lengthenFilm(
    await makeFilm(join(films, 'short.ts'), { video: 'mpeg2', audio: 'ac3' }),
    60,
    join(films, 'long.ts'),
  );
});
beforeEach(() => {
  // The spy records the calls that `conversions` counts, and still prints them.
  vi.spyOn(console, 'log');
  setHlsCachedPlaylist(true);
});
// Runs after a failed test too, so that a tiny size limit or a shifted clock does not reach the
// next one.
afterEach(() => {
  delete process.env.HLS_CACHE_CAP_BYTES;
  vi.useRealTimers();
});

/**
 * The cast hides that the answer can be null. Tests that expect null compare the result directly
 * and never read a field of it.
 */
const play = (id: string, path: string) => ensurePlaylist(id, 'lib', path) as Promise<CachedPlaylist>;

/** Returns how many conversions this test has started. */
const conversions = () =>
  vi.mocked(console.log).mock.calls.filter(([line]) => String(line).includes('generate start')).length;

/**
 * Polls until the marker file is there. A folder that does not exist yet makes `readdirSync`
 * throw, which counts as one more failed attempt.
 */
const whole = ({ cacheDir }: CachedPlaylist) =>
  vi.waitFor(() => expect(readdirSync(cacheDir)).toContain('.complete'), CONVERSION_LIMIT_MS);

/** Returns the process id of the ffmpeg that writes into the playlist's folder. */
function converterOf({ cacheDir }: CachedPlaylist): number {
  // A process can end between the listing of `/proc` and this read. The empty text then matches no
  // folder, and the search goes on.
  const command = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    } catch {
      return '';
    }
  };
  // Without a match, `find` gives undefined and the result is NaN. Tests wait for that NaN to
  // learn that ffmpeg has ended, but `process.kill` would throw on it.
  return Number(readdirSync('/proc').find((pid) => /^\d+$/.test(pid) && command(pid).includes(cacheDir)));
}

test('shares one conversion among simultaneous requests, and repeats one whose ffmpeg was killed', async () => {
  const [first] = await Promise.all([play('long', longFilm), play('long', longFilm)]);
  expect(await play('long', longFilm)).toEqual(first);
  // The missing marker matters as much as the count: it shows that the third request joined a
  // conversion that was still running.
  expect([conversions(), existsSync(join(first.cacheDir, '.complete'))]).toEqual([1, false]);

  // On SIGTERM ffmpeg closes its output properly, so the playlist gets its end tag although most
  // of the film is missing. The tag alone therefore does not prove that a conversion is whole.
  process.kill(converterOf(first), 'SIGTERM');
  await vi.waitFor(
    () => expect(readFileSync(first.playlistPath, 'utf8')).toContain('#EXT-X-ENDLIST'),
    CONVERSION_LIMIT_MS,
  );
  // The request is repeated because the service may not have noticed the end of ffmpeg yet. Until
  // it has, a request still gets the old conversion and the count stays at 1.
  await vi.waitFor(async () => {
    await play('long', longFilm);
    expect(conversions()).toBe(2);
  }, CONVERSION_LIMIT_MS);
  // Ends the second conversion, which would otherwise go on through 20 minutes of film during the
  // next tests.
  process.kill(converterOf(first), 'SIGKILL');
});

test('seeking keeps three conversions from an offset: the newest, the one before, and one that is being watched', async () => {
  const seek = async (offsetSec: number) =>
    whole((await ensurePlaylist('seek', 'lib', film, '', offsetSec)) as CachedPlaylist);
  await seek(0);
  await seek(1);
  // Offset 1 is requested again 20 s after it was opened, which makes it the one being watched.
  // Offsets 2 to 5 are each requested only once.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 20_000 });
  await seek(1);
  for (const offsetSec of [2, 3, 4, 5]) {
    vi.setSystemTime(Date.now() + 1000);
    await seek(offsetSec);
  }
  // Offsets 0 to 5 make six conversions; the second request for offset 1 reused the first.
  expect(conversions()).toBe(6);
  // The lookahead leaves out folders with `.tmp-` in their name. Of the offsets, 5 is the newest,
  // 4 the one before and 1 is watched, so 2 and 3 must go. The conversion from the beginning has
  // no suffix and does not count among the three.
  const left = () => readdirSync(join(root, 'lib')).filter((name) => /^seek(?!.*\.tmp-)/.test(name));
  await vi.waitFor(() => expect(left()).toEqual(['seek', 'seek.t-1', 'seek.t-4', 'seek.t-5']));
});

test('opening many films leaves three conversions running, and those that were watched for over a minute', async () => {
  const later = (ms: number) => vi.setSystemTime(Date.now() + ms);
  vi.useFakeTimers({ toFake: ['Date'] });
  /** Opens a film, and stops its ffmpeg for a while: six of them would keep the whole machine busy. */
  const open = async (n: number) => {
    const cached = await play(`opened-${n}`, longFilm);
    process.kill(converterOf(cached), 'SIGSTOP');
    return cached;
  };
  const watched = await open(1);
  // The second request comes 61 s after the first, which puts this film just over the minute that
  // protects it from the five opened next.
  later(61_000);
  await play('opened-1', longFilm);
  const others: CachedPlaylist[] = [];
  for (const n of [2, 3, 4, 5, 6]) {
    later(1000);
    others.push(await open(n));
  }
  const left = () => readdirSync(join(root, 'lib')).filter((name) => /^opened-\d$/.test(name));
  expect(left()).toHaveLength(6);
  // A stopped process handles SIGTERM only after it is continued, so all six have to run again
  // before any of them can be ended gently.
  for (const cached of [watched, ...others]) process.kill(converterOf(cached), 'SIGCONT');
  later(90_000);
  // Films 4, 5 and 6 are the three newest and film 1 was watched for 61 s. Films 2 and 3 have
  // neither reason to stay.
  await vi.waitFor(() => expect(left()).toEqual(['opened-1', 'opened-4', 'opened-5', 'opened-6']), 10_000);
  // Every remaining film except 4 is requested again, so 4 is the only one whose viewer has been
  // silent for 90 s.
  for (const n of [1, 5, 6]) await play(`opened-${n}`, longFilm);
  expect(isAbandoned(renditionOf('lib', 'opened-4'))).toBe(false); // it is paused, and only two were opened after it
  // `others` begins with film 2, so `slice(2)` skips films 2 and 3. Their ffmpeg is gone, and
  // looking it up would give NaN.
  for (const cached of [watched, ...others.slice(2)]) process.kill(converterOf(cached), 'SIGKILL');
});

test('a conversion without viewers is halted while another film is watched, until a viewer returns', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const left = await play('left', longFilm);
  // The state in `/proc/<pid>/stat` is a single letter between spaces, and T means stopped by a
  // signal. The process is looked up anew at each call.
  const isHalted = () => / T /.test(readFileSync(`/proc/${converterOf(left)}/stat`, 'utf8'));
  // For 90 s nobody asks for the first film. It is the request for the second one that gives a
  // reason to halt it.
  vi.setSystemTime(Date.now() + 90_000);
  const watched = await play('other', longFilm);
  await vi.waitFor(() => expect(isHalted()).toBe(true), 5000);
  await play('left', longFilm);
  await vi.waitFor(() => expect(isHalted()).toBe(false), 5000);
  for (const cached of [left, watched]) process.kill(converterOf(cached), 'SIGKILL');
});

test.each([
  ['h264', 'ac3'],
  ['mpeg2', 'aac'],
] as const)(
  'from an offset between two keyframes of %s with %s, picture and sound start together',
  async (video, audio) => {
    const source = await makeFilm(join(films, `${video}.mkv`), { video, audio, rate: '25' });
    const cached = (await ensurePlaylist(video, 'lib', source, '', 4)) as CachedPlaylist;
    await whole(cached);
    const [picture = 0, sound = 0] = await readStarts(join(cached.cacheDir, 'seg_00000.ts'));
    // At 25 pictures per second one picture lasts 0.04 s, so the two may differ by less than four
    // pictures.
    expect(Math.abs(picture - sound)).toBeLessThan(0.15);
  },
);

test.each([
  [0, 'mkv'],
  [2, 'mkv'],
  [0, 'ts'], // ffprobe does not find the number of channels
])(
  'the first segment from second %d of a film as .%s has sound, also when the sound of the film starts later',
  async (offsetSec, type) => {
    // Both offsets, 0 and 2, lie before the delayed sound begins, so the start of the first
    // segment has to be filled with silence.
    const late = await delaySound(film, 9, join(films, `late.${type}`));
    const cached = (await ensurePlaylist(`late-${type}`, 'lib', late, '', offsetSec)) as CachedPlaylist;
    await whole(cached);
    expect(await soundSecondsOf(join(cached.cacheDir, 'seg_00000.ts'))).toBeGreaterThan(3);
  },
);

test('every segment has sound, also when the sound of the film ends before the picture', async () => {
  const short = await makeFilm(join(films, 'song.mp4'), { seconds: 5 });
  // Takes the picture of the 20 s film and the sound of the 5 s one, so about 15 s of silence have
  // to be added. `toBeCloseTo(20, 0)` allows a difference of less than half a second.
  const cached = await play('short-sound', await joinTracks(film, short, join(films, 'short sound.mkv')));
  await whole(cached);
  expect(await soundSecondsOf(cached.playlistPath)).toBeCloseTo(20, 0);
  expect(await soundSecondsOf(join(cached.cacheDir, 'seg_00001.ts'))).toBeGreaterThan(3);
});

test('reuses a finished conversion until its source file is replaced, whatever the modification times are', async () => {
  const source = await makeFilm(join(films, 'replaced.mp4'));
  // A date one year ahead makes the source look newer than its conversion. If the two times were
  // compared, every request would convert again.
  const nextYear = Date.now() / 1000 + 31_536_000;
  utimesSync(source, nextYear, nextYear);
  await whole(await play('replaced', source));
  await play('replaced', source);
  expect(conversions()).toBe(1);

  const other = await makeFilm(join(films, 'other.mp4'), { seconds: 8 });
  // The replacement is dated 2001, far older than the conversion, so a search for newer sources
  // would miss it.
  utimesSync(other, 1e9, 1e9);
  renameSync(other, source);
  const changed = await play('replaced', source);
  await whole(changed);
  // The new film has 8 s of 30 pictures, 240 in all, whereas the old one had 600. The count shows
  // which of them was converted.
  expect((await readFilm(changed.playlistPath)).frames).toBe(8 * 30);
});

test('a film that is replaced while it is converted plays to its end for those who are watching it', async () => {
  const source = await lengthenFilm(join(films, 'short.ts'), 6, join(films, 'upgraded.ts'));
  const old = await play('upgraded', source);
  // The rename puts another file at the path, while the running ffmpeg keeps reading the old one
  // through its open descriptor.
  renameSync(await makeFilm(join(films, 'better.ts'), { seconds: 8 }), source);
  await vi.waitFor(() => expect(converterOf(old)).toBeNaN(), CONVERSION_LIMIT_MS);
  const { playlistPath } = await play('upgraded', source); // as players do every few seconds
  // With ffmpeg 7, the repeated film has small gaps, in which pictures are repeated.
  expect((await readFilm(playlistPath)).frames).toBeGreaterThanOrEqual(6 * 20 * 30);
  // Six times 20 s must be playable, not the 8 s of the new file: whoever is watching stays on the
  // old conversion.
  expect(conversions()).toBe(1);
});

test('a film on a damaged disk plays up to the part that cannot be read, and is not converted over and over', async () => {
  const damaged = join(films, 'damaged.ts');
  symlinkSync('/proc/self/mem', join(films, 'unreadable.ts')); // reading it fails like reading a bad sector
  // ffmpeg recognises this list by its content, despite the `.ts` name, and reads the files in
  // order: 20 good seconds, then the read error.
  writeFileSync(damaged, 'ffconcat version 1.0\nfile short.ts\nfile unreadable.ts\n');
  const first = await play('damaged', damaged);
  await vi.waitFor(() => expect(converterOf(first)).toBeNaN(), CONVERSION_LIMIT_MS);
  const { playlistPath } = await play('damaged', damaged); // as players do every few seconds
  expect((await readFilm(playlistPath)).frames).toBe(20 * 30);
  // The second request came after ffmpeg had failed. It must get the 600 pictures that were saved,
  // since a new attempt would fail at the same place.
  expect(conversions()).toBe(1);
});

test.each(['h264', 'hevc'] as const)(
  'an %s film with damaged pictures is copied to its end',
  async (video) => {
    const damaged = await makeFilm(join(films, `hole-${video}.mp4`), { video });
    const bytes = readFileSync(damaged);
    const middle = Math.floor(bytes.length / 2);
    // An MP4 file keeps its index at the beginning or the end, so zeros in the middle damage
    // pictures but leave the film readable. Of 600 pictures, more than 550 must survive.
    writeFileSync(damaged, bytes.fill(0, middle, middle + 5000));
    const playlist = (await ensurePlaylist(`hole-${video}`, 'lib', damaged, 'h')) as CachedPlaylist;
    await whole(playlist);
    expect((await readFilm(playlist.playlistPath)).frames).toBeGreaterThan(550);
  },
);

test('converts again when the source disappeared during the first conversion', async () => {
  const drive = join(films, 'drive.ts');
  const unplugged = join(films, 'unplugged.ts');
  await lengthenFilm(join(films, 'short.ts'), 3, drive);
  const warn = vi.spyOn(console, 'warn');
  await play('drive', drive);
  // ffmpeg can read on through its open file after the rename, so its own success does not tell
  // that the source is missing.
  renameSync(drive, unplugged);
  await vi.waitFor(
    () => expect(warn).toHaveBeenCalledWith(expect.stringContaining('the source went away')),
    CONVERSION_LIMIT_MS,
  );
  // The file comes back only after the warning. If it returned earlier, its absence could go
  // unnoticed and nothing would be converted again.
  renameSync(unplugged, drive);
  await play('drive', drive);
  expect(conversions()).toBe(2);
});

test('converts H.264 video that players cannot show from a copy', async () => {
  const make = (name: string, video: FilmRecipe['video']) =>
    makeFilm(join(films, name), { video, audio: 'ac3', seconds: 4 });
  const sources = [
    [await make('no times.avi', 'h264'), '160x90'],
    [await make('ten bits.mkv', 'h264TenBit'), '160x90'],
    [await make('disc.mkv', 'h264OpenGop'), '160x90'],
    [turnFilm(await make('upright.mp4', 'h264'), join(films, 'phone.mp4')), '90x160'],
  ] as const;
  for (const [index, [source, size]] of sources.entries()) {
    const cached = await play(`copy-${index}`, source);
    await whole(cached);
    const result = { codecs: ['h264', 'aac'], size, frames: 120 };
    // The source stands on both sides so that a failure names the film. Four seconds of 30
    // pictures give the 120 frames.
    expect([source, await readFilm(cached.playlistPath)]).toEqual([source, result]);
    const profile = readFileSync(join(cached.cacheDir, 'profile.json'), 'utf8');
    // A copy could also have the right codec, size and length, so the recorded profile has to show
    // that the video was encoded anew.
    expect([source, profile]).toEqual([source, expect.stringContaining('{"video":"transcode"')]);
  }
});

test('an HDR film keeps its colours for players that do not know HDR', async () => {
  const [normal, hdr] = await Promise.all(
    (['hevc', 'hdr'] as const).map(async (video) => {
      const cached = await play(video, await makeFilm(join(films, `${video}.mkv`), { video, seconds: 2 }));
      await whole(cached);
      return saturationOf(join(cached.cacheDir, 'seg_00000.ts'));
    }),
  );
  // HDR video shown without conversion looks pale. The same film without HDR is the measure, and
  // at least half of its saturation has to remain.
  expect(Number(hdr) / Number(normal)).toBeGreaterThan(0.5);
});

test('plays the video of a film whose cover picture comes first', async () => {
  const cached = await play('cover', await addCover(film, join(films, 'cover.mp4')));
  await whole(cached);
  // 600 frames are the whole 20 s film. Taking the first video stream would have given the still
  // cover instead.
  expect(await readFilm(cached.playlistPath)).toEqual({
    codecs: ['h264', 'aac'],
    size: '160x90',
    frames: 600,
  });
});

test('loses no sound of a recording when the broadcast changes from surround to stereo', async () => {
  const recording = join(films, 'evening.ts');
  writeFileSync(recording, await surroundThenStereo(5));
  const playlist = await play('evening', recording);
  await whole(playlist);
  // Five seconds before the change and five after it make 10; losing either part would fall far
  // outside the tolerance of half a second.
  expect(await soundSecondsOf(playlist.playlistPath)).toBeCloseTo(10, 0);
});

test.each([
  [4, 'ac3'],
  [20, 'ac3'],
  [4, 'aac'],
])(
  'the sound of a recording stays with the picture after the reception was lost for %d seconds, with %s',
  async (lostSec, codec) => {
    const recording = await loseReception(lostSec, codec, join(films, `lost-${lostSec}-${codec}.ts`));
    const playlist = await play(`lost-${lostSec}-${codec}`, recording);
    await whole(playlist);
    // The recording has 8 s of reception around the gap, so a gap of 4 s must give 12 s of sound
    // and one of 20 s must give 28. If the gap were not filled, all later sound would come too
    // early.
    expect(await soundSecondsOf(playlist.playlistPath)).toBeCloseTo(8 + lostSec, 0);
  },
);

test.runIf(canChangeShape())(
  'the picture of a recording keeps its shape when the broadcast changes from 4:3 to 16:9',
  async () => {
    const playlist = await play('wide', await widenPicture(join(films, 'wide.ts')));
    await whole(playlist);
    // These are the shapes of single pixels. In a picture of 704x480, 10:11 gives 640x480, which
    // is 4:3, and 40:33 gives about 853x480, which is 16:9.
    expect(await shapesOf(playlist.playlistPath)).toEqual(['10:11', '40:33']);
  },
);

test('the closed captions of an interlaced recording stay readable', async () => {
  const playlist = await play('captions', await makeCaptionedFilm(join(films, 'captions.ts')));
  await whole(playlist);
  // Captions travel as pairs of letters attached to the pictures, so a wrong order would scramble
  // the word. The word boundaries also rule out stray letters around it.
  expect(await captionsOf(join(playlist.cacheDir, 'seg_00000.ts'))).toMatch(/\bHELLO\b/);
});

test('converts video with an odd width and height', async () => {
  const odd = await makeFilm(join(films, 'odd.mkv'), { video: 'mjpeg', size: '161x91', seconds: 2 });
  const cached = await play('odd', odd);
  await whole(cached);
  // H.264 with the usual halved colour planes needs even sides, so 161x91 loses one column and one
  // row.
  expect(await readFilm(cached.playlistPath)).toEqual({
    codecs: ['h264', 'aac'],
    size: '160x90',
    frames: 60,
  });
});

test('fits a film that is larger than full HD into that, also upright, and keeps its frames', async () => {
  // The picture is 4:3, so the height decides: 2160 to 1080 halves it, and the width becomes 1440.
  // Turned upright, the limits swap as well. At 60 pictures per second, 0.2 s are 12 frames, and
  // none may be dropped.
  const recipe = { video: 'mjpeg', size: '2880x2160', rate: '60', seconds: 0.2 } as const;
  const wide = await makeFilm(join(films, 'large.mp4'), recipe);
  const upright = turnFilm(wide, join(films, 'large upright.mp4'));
  for (const [id, source, size] of [
    ['large', wide, '1440x1080'],
    ['upright', upright, '1080x1440'],
  ] as const) {
    const cached = await play(id, source);
    await whole(cached);
    expect(await readFilm(cached.playlistPath)).toEqual({ codecs: ['h264', 'aac'], size, frames: 12 });
  }
});

test.each(['', 'am'])(
  'plays a broadcast that announces a silent second sound track, for a player that decodes "%s"',
  async (caps) => {
    const broadcast = await announceSilentTrack(join(films, 'short.ts'), join(films, 'silent.ts'));
    const cached = (await ensurePlaylist('silent', 'lib', broadcast, caps)) as CachedPlaylist;
    await whole(cached);
    // All 600 pictures must arrive: the conversion may not wait for a track that was announced but
    // stays silent.
    expect((await readFilm(cached.playlistPath)).frames).toBe(600);
  },
);

test('with the setting unknown, serves only videos being watched and starts no conversion; with it off, serves none', async () => {
  await whole(await play('watched', film));
  setHlsCachedPlaylist(null);
  expect(await play('watched', film)).not.toBeNull();
  expect(await play('new', film)).toBeNull();
  setHlsCachedPlaylist(false);
  expect(await play('watched', film)).toBeNull();
  setHlsCachedPlaylist(null);
  // Ten minutes without a request end the watching, so the finished conversion that was served
  // before under the same unknown setting is now refused.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10 * 60_000 });
  expect(await play('watched', film)).toBeNull();
});

test('the sweep deletes unfinished conversions, then the least recently watched ones, but none in use, and not the last one', async () => {
  // The folders of earlier tests would appear in the listings below and count towards the size
  // limit.
  rmSync(root, { recursive: true, force: true });
  const watched = await play('watched', film);
  await whole(watched);
  // Builds a conversion by hand: one segment of 1 MB, an empty marker unless `files` leaves it
  // out, and file times that lie `hoursAgo` in the past.
  const make = (kind: string, id: string, hoursAgo: number, files = ['.complete']) => {
    const dir = join(root, kind, id);
    mkdirSync(dir, { recursive: true });
    for (const name of [...files, 'seg_00000.ts']) {
      writeFileSync(join(dir, name), Buffer.alloc(name === '.complete' ? 0 : 1_000_000));
      const at = Date.now() / 1000 - hoursAgo * 3600;
      utimesSync(join(dir, name), at, at);
    }
  };
  make('rec', 'oldest', 3);
  make('lib', 'older', 2);
  make('rec', 'old', 1);
  make('lib', 'cut-short', 0, []);
  make('lib', 'old.tmp-1-1', 0);
  const left = () => ['rec', 'lib'].flatMap((kind) => readdirSync(join(root, kind)));
  const watchedBytes = readdirSync(watched.cacheDir)
    .map((name) => statSync(join(watched.cacheDir, name)).size)
    .reduce((sum, size) => sum + size);
  // Leaves room for the watched film and 1.5 MB more. Of the three finished conversions of 1 MB
  // only one fits, so `oldest` and `older` go and `old` stays.
  process.env.HLS_CACHE_CAP_BYTES = String(watchedBytes + 1_500_000);
  await sweepCache();
  expect(left()).toEqual(['old', 'watched']);
  process.env.HLS_CACHE_CAP_BYTES = '1';
  await sweepCache();
  expect(left()).toEqual(['watched']);
  // After an hour the film no longer counts as recently requested. It stays because it is the last
  // one, even with a limit of one byte.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 }); // the film is paused
  await sweepCache();
  expect(left()).toEqual(['watched']);
});

test('the sweep keeps a film that is paused for an hour while another one is watched, however large both are', async () => {
  process.env.HLS_CACHE_CAP_BYTES = '1';
  const paused = await play('paused', film);
  await whole(paused);
  // Two requests 61 s apart make this a film that was really watched. As `later` is opened
  // afterwards, `paused` cannot survive merely by being the last one.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61_000 });
  await play('paused', film);
  vi.setSystemTime(Date.now() + 3_600_000);
  await whole(await play('later', film));
  await sweepCache();
  expect(readdirSync(paused.cacheDir)).toContain('seg_00000.ts');
});

test('on startup, deletes conversions of an older cache format and keeps those of the current one', async () => {
  await whole(await play('kept', film));
  mkdirSync(join(root, 'of-the-first-version'));
  const start = async () => {
    // Stopping at once leaves no periodic sweep behind, while the cleanup that belongs to the
    // start still runs.
    startCacheSweeper();
    stopCacheSweeper();
    await vi.waitFor(() => expect(existsSync(join(root, 'of-the-first-version'))).toBe(false));
  };
  await start();
  await play('kept', film);
  expect(conversions()).toBe(1);

  // Pretends that an older format wrote the cache. The second conversion shows that `kept` was
  // deleted, although the conversion itself was whole.
  writeFileSync(join(root, 'format-version'), '2');
  await start();
  await play('kept', film);
  expect(conversions()).toBe(2);
});
