/** The pictures of recordings: the rules, and what players get. */
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { candidateTimes, logoScanTimes } from '../../src/services/analysis/frameChoice/times.js';
import type { Candidate } from '../../src/services/analysis/frameChoice.js';
import { isBetter } from '../../src/services/analysis/frameChoice.js';
import { grab, parseCropdetect } from '../../src/services/analysis/pictures.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';
import { addRecording, makeRecording, priorities, replaceInOs } from './recordings.js';

let load = 0;
// The replacement reads `load` at each call, so a test can overload the computer by assigning to
// it.
replaceInOs({ loadavg: () => [load, 0, 0] });

describe('the rules', () => {
  const span = (start_sec: number, end_sec: number) => ({ start_sec, end_sec });

  // The order of the times is part of the result. In the second row none falls between 1000 and
  // 1200. In the last one a single break covers everything, and one time near the middle is still
  // returned.
  test.each([
    [3600, [], [1327.8, 1949.4, 861.6, 2415.6, 1638.6]],
    [3600, [span(1000, 1200)], [1476, 2052, 816, 2484, 1764]],
    [180, [], [63.1, 91, 42.2, 111.8, 77]],
    [1800, [span(0, 1800)], [894]],
  ])('in %i s with the markers %j, pictures are taken at %j', (duration, markers, times) => {
    expect(candidateTimes(duration, markers)).toEqual(times);
  });

  test('chooses times between the breaks of a long recording without filling the memory', () => {
    // Each break fills the first 100 s of a 400 s period, so a time is outside the breaks when its
    // remainder by 400 is at least 100. For 5712.6 it is 112.6, and for 8711.8 it is 311.8.
    const breaks = Array.from({ length: 40 }, (_, n) => span(400 * n, 400 * n + 100));
    expect(candidateTimes(16_000, breaks)).toEqual([5712.6, 8711.8, 3367.2, 11057.2, 7148.2]);
  });

  test('looks for the logo in twelve more windows that do not overlap the first ones', () => {
    const tried = candidateTimes(3600, []);
    const times = logoScanTimes(3600, [], tried);
    expect(times).toHaveLength(12);
    for (const time of times)
      for (const other of tried) expect(Math.abs(time - other)).toBeGreaterThanOrEqual(12);
    // A recording of 12 s gives no window at all.
    expect(logoScanTimes(12, [], [])).toEqual([]);
  });

  // Bars of 8 pixels at the sides (8 + 704 + 8 = 720) are cut off, but bars of 4 pixels are
  // ignored. A crop that would leave only 900 of 1920 pixels is refused. Of two lines in the
  // second row, the later and larger one is used.
  test.each([
    ['crop=704:480:8:0', 720, 480, { w: 704, h: 480, x: 8, y: 0 }],
    ['crop=100:80:0:0\ncrop=1920:800:0:140', 1920, 1080, { w: 1920, h: 800, x: 0, y: 140 }],
    ['crop=712:480:4:0', 720, 480, null],
    ['crop=900:1080:510:0', 1920, 1080, null],
    ['', 1920, 1080, null],
  ])('reads the bars %j in a picture of %i x %i', (errors, width, height, crop) => {
    expect(parseCropdetect(errors, width, height)).toEqual(crop);
  });

  test('takes a picture of the window, although the film has few keyframes and looks different later', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'film-'));
    const [film, picture] = [join(folder, 'film.mkv'), join(folder, 'picture.jpg')];
    // From 14 s on, a grey box covers the picture, so a frame from too late in the film would look
    // different. The padding adds bars of 20 pixels above and below the 120 lines, which gives the
    // crop expected below.
    const source = "testsrc2=s=160x120:r=3:d=120,drawbox=c=gray:t=fill:enable='gte(t,14)',pad=160:160:0:20";
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, '-g', '30', film]); // one in ten seconds
    const video = { width: 160, height: 160, interlaced: false, durationSec: 120 };
    expect(await grab(film, video, 0, picture)).toMatchObject({ crop: { h: 120, y: 20 } });
    expect(existsSync(picture)).toBe(true);
  });

  test('a picture of the programme is better than a bright card, and a card is better than a commercial', () => {
    const picture = (yavg: number, spread: number, logo = true): Candidate => ({
      ...{ at: 0, path: '', crop: null, logo },
      stats: { yavg, ylow: 100, yhigh: 100 + spread },
    });
    // Sorted from best to worst. The card is the brightest but has a spread of only 19, and the
    // last picture lacks the logo. Every pair is compared in both directions, so `isBetter` must
    // not prefer both.
    const ranked = [picture(90, 50), picture(60, 50), picture(200, 19), picture(120, 50, false)];
    for (const [i, better] of ranked.entries())
      for (const worse of ranked.slice(i + 1))
        expect([isBetter(better, worse), isBetter(worse, better)]).toEqual([true, false]);
  });
});

// The tests build on each other and must run in this order: the picture of "film" from the first
// one is used again by later ones, and so are the folders of the sweep.
describe('the thumbnail route', () => {
  let home: Household;
  let recording: string;
  beforeAll(async () => {
    // 10 bits per colour, like many films
    const letterbox = ['-vf', 'format=yuv420p10le,pad=320:240:0:30', '-pix_fmt', 'yuv420p10le'];
    [home, recording] = await Promise.all([
      startHousehold({ tuners: 1, localServer: true }),
      makeRecording(
        [
          ['programme', 60],
          ['commercials', 71],
          ['programme', 60],
        ],
        letterbox,
      ),
    ]);
    await (await import('../../src/services/library/libraryFolders.js')).addLibraryFolder(
      join(homedir(), 'Trevik'),
    );
  });
  afterAll(() => home.close());

  const thumbs = () => join(homedir(), 'Trevik/.cache/thumbs');
  // The port is read at each call, because this body runs before `beforeAll` has started the
  // server. The answer is read to its end, so that callers can compare whole pictures.
  const ask = async (id: string, query = '', headers = {}) => {
    const url = `http://127.0.0.1:${process.env.TREVIK_LOCAL_PORT}/library/${id}/thumb.jpg${query}`;
    const answer = await fetch(url, { headers });
    return { status: answer.status, headers: answer.headers, body: Buffer.from(await answer.arrayBuffer()) };
  };

  test('returns a picture of the programme without bars, although the breaks are not marked', async () => {
    const { analyzeFile } = await import('../../src/services/analysis/recordingAnalysis.js');
    await analyzeFile(recording, 191, '2.1'); // learns the logo
    // The empty list claims that there are no breaks, although commercials run from 60 to 131. The
    // search has to find that out from the pictures.
    await addRecording(home, 'film', recording, { skip_markers: [] });
    // Ten requests arrive before a picture exists, and all must get the same bytes.
    const first = await Promise.all(Array.from({ length: 10 }, () => ask('film', '?w=500')));
    const [answer] = first;
    expect(answer?.status).toBe(200);
    for (const { body } of first) expect(body.equals(answer?.body ?? Buffer.alloc(0))).toBe(true);
    const size = ['-v', 'error', '-show_entries', 'stream=width,height', '-of', 'csv=p=0', '-'];
    // The requested width of 500 is served as 640. The height follows from the crop: 640 × 180 /
    // 320 = 360.
    expect(execFileSync('ffprobe', size, { input: answer?.body }).toString().trim()).toBe('640,360');
    const readMeta = () => JSON.parse(readFileSync(join(thumbs(), 'film/meta.json'), 'utf8'));
    const meta = readMeta();
    // The first two candidates fall into the commercials and are refused; 45 lies in the programme
    // before them. The crop removes the 30 lines that the padding added above and below.
    expect(meta).toMatchObject({
      atSec: 45,
      bug: 'on',
      refusedAsBreak: 2,
      crop: { w: 320, h: 180, x: 0, y: 30 },
    });

    expect(readdirSync(join(thumbs(), 'film')).sort()).toEqual(['master.jpg', 'meta.json', 'w640.jpg']);

    const etag = answer?.headers.get('etag') ?? '';
    // Widths 500 and 640 lead to the same stored picture, so the tag of the first answer is still
    // valid. Without a width another picture is served, and the tag does not match.
    expect((await ask('film', '?w=640', { 'If-None-Match': etag })).status).toBe(304);
    expect((await ask('film', '', { 'If-None-Match': etag })).status).toBe(200);
    expect(readMeta().madeAt).toBe(meta.madeAt);
    expect(priorities).toEqual(new Set([15]));
  });

  test('serves the stored picture when the backend answers late, and a new one from the next request on', async () => {
    const meta = join(thumbs(), 'film/meta.json');
    // Marks the stored picture as chosen without knowledge of the breaks, which gives the agent a
    // reason to replace it.
    writeFileSync(meta, readFileSync(meta, 'utf8').replace('"markersKnown":true', '"markersKnown":false'));
    const etag = async () => (await ask('film')).headers.get('etag');
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 16 * 60_000 }); // what is known of the film is too old
    home.backend.setFault('GET /api/library/items/:id', { delayMs: 3000 });
    const stored = await etag();
    // The tag contains the time at which the picture was made, so this proves that the first
    // answer is the old picture.
    expect(stored).toContain(`-${Date.parse(JSON.parse(readFileSync(meta, 'utf8')).madeAt)}-`);
    await vi.waitFor(async () => expect(await etag()).not.toBe(stored), { timeout: 60_000, interval: 500 });
    home.backend.setFault('GET /api/library/items/:id', null);
    vi.useRealTimers();
  });

  test('answers 503 at once when 40 other pictures are waiting', async () => {
    // More than 41, because each search gives up on a silent file after 30 s.
    const ids = Array.from({ length: 50 }, (_, n) => `silent-${n}`);
    const source_path = join(homedir(), 'Trevik/silent.ts');
    for (const id of ids) await addRecording(home, id, null, { source_path });
    execFileSync('mkfifo', [source_path]);
    // Opened for reading and writing, the pipe has a writer that sends nothing. Readers get
    // neither data nor an end.
    const pipe = openSync(source_path, 'r+'); // while it is open, readers wait
    const busy: (string | null)[] = [];
    const answers = ids.map(async (id) => {
      const { status, headers } = await ask(id);
      if (status === 503) busy.push(headers.get('retry-after'));
      return status;
    });
    await until(() => busy.length > 0);
    writeFileSync(`${source_path}.empty`, '');
    // The empty file must take the place of the pipe before the pipe is closed. Closing ends the
    // searches that are reading it, and those that start later find the file instead of waiting
    // for a new writer.
    renameSync(`${source_path}.empty`, source_path);
    closeSync(pipe);
    const others = (await Promise.all(answers)).filter((status) => status === 404);
    expect(others.length).toBeGreaterThanOrEqual(40);
    expect(new Set(busy)).toEqual(new Set(['60']));
  });

  test('answers 404 for a file that is being recorded, and 503 for a new picture on an overloaded computer', async () => {
    await home.record();
    const { getActiveRecordings } = await import('../../src/services/recording/recorder.js');
    const capture = await until(() => getActiveRecordings().find(({ isFileMade }) => isFileMade));
    await addRecording(home, 'capture', null, { source_path: capture.filePath });
    const answer = await ask('capture');
    expect([answer.status, answer.headers.get('cache-control')]).toEqual([404, 'no-store']);
    load = 1000;
    await addRecording(home, 'new', recording);
    // Only a new picture needs work. The stored one of "film" is served despite the load.
    expect((await ask('new')).status).toBe(503);
    expect((await ask('film')).status).toBe(200);
    await home.freeTuners();
  });

  test('loses the oldest pictures when all together take more than 512 MiB', async () => {
    const { sweepFrames } = await import('../../src/services/analysis/episodeFrames.js');
    for (const [n, id] of ['old-1', 'old-2', 'old-3'].entries()) {
      const folder = join(thumbs(), id);
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, 'master.jpg'), '');
      // Gives the file its size without writing 200 MiB of data. The times are set afterwards,
      // because truncating changes them.
      truncateSync(join(folder, 'master.jpg'), 200 * 1024 * 1024);
      utimesSync(join(folder, 'master.jpg'), n + 1, n + 1);
    }
    const { removed, bytes } = await sweepFrames();
    expect(removed).toBe(1);
    // Three files of 200 MiB exceed 512 MiB, and removing the oldest leaves 400. Rounding down
    // ignores the few small pictures of the earlier tests.
    expect(Math.floor(bytes / 1024 / 1024)).toBe(400);
  });

  test('asks the backend nothing in the background, where only new recordings get a picture while the limit is reached', async () => {
    const { sweepFrames, warmFrame } = await import('../../src/services/analysis/episodeFrames.js');
    const { noteItemMarkers } = await import('../../src/services/analysis/itemFacts.js');
    // With the 200 MiB of "old-2" this makes 500 MiB, which leaves too little room for recordings
    // that are warmed with `onlyWithRoom`.
    truncateSync(join(thumbs(), 'old-3/master.jpg'), 300 * 1024 * 1024);
    await sweepFrames();
    const asked = () => home.backend.received('GET /api/library/items/:id').length;
    const before = asked();
    vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
    for (const id of ['film', 'listed', 'analysed']) {
      const { source_path } = await addRecording(home, id, recording);
      // Hands over the markers in advance, so that the background work need not ask the backend
      // for them.
      noteItemMarkers(id, { skip_markers: [] });
      warmFrame(id, source_path, { onlyWithRoom: id !== 'analysed' });
    }
    vi.setSystemTime(Date.now() + 3_600_000);
    // Setting the clock does not fire intervals; advancing it does.
    vi.advanceTimersByTime(5000);
    await until(() => existsSync(join(thumbs(), 'analysed/meta.json')));
    vi.useRealTimers();
    // Checked only after "analysed", which was queued last, has its picture.
    expect(existsSync(join(thumbs(), 'listed'))).toBe(false);
    expect(asked()).toBe(before);
  });

  test('looks for a picture again when the drive of the film has gone during the search', async () => {
    const { source_path } = await addRecording(home, 'away', null);
    execFileSync('mkfifo', [source_path]);
    const answer = ask('away');
    await until(() => existsSync(join(thumbs(), 'away')));
    const pipe = openSync(source_path, 'r+');
    // The search is waiting in the pipe. The path must disappear before the pipe is closed, so
    // that the file is already missing when the search reaches the end of its input.
    rmSync(source_path);
    closeSync(pipe);
    expect((await answer).status).toBe(500);
    // Nothing is stored about the failure, so the next request starts a new search.
    expect(readdirSync(join(thumbs(), 'away'))).toEqual([]);
  });

  // Stays last, because it quits the agent that the tests share.
  test('looks for a picture again after a quit that interrupted the search', async () => {
    const { source_path: pipe } = await addRecording(home, 'interrupted', null);
    execFileSync('mkfifo', [pipe]);
    const answer = ask('interrupted');
    await until(() => existsSync(join(thumbs(), 'interrupted')));
    (await import('../../src/quit.js')).installQuit([], []);
    home.desktop.lifecycle.quit();
    // Opens the pipe and closes it without data, which ends the waiting read. A synchronous call
    // could block this process while it waits for a reader.
    await writeFile(pipe, '');
    expect((await answer).status).toBe(500);
    expect(readdirSync(join(thumbs(), 'interrupted'))).toEqual([]);
  });
});
