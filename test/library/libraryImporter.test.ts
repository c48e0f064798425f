/*
 * Checks how finished recordings enter the library, using real files on disk and a simulated
 * backend that keeps the items and logs the requests. A test typically makes a recording, imports
 * it, disturbs its file or the backend, and then runs a scan, a retry or a purge and looks at the
 * items that result. load() fills the shared module variables once the household has started, and
 * again after a restart. Many tests turn on one question: whether a file found elsewhere is still
 * the recording, or a copy that belongs to the household.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { resolveFfmpegBin } from '../../src/services/media/platform.js';
import type { ImportContext } from '../../src/services/recording/recorder.js';
import type { LibraryHousehold } from './libraryHousehold.js';
import { startLibraryHousehold } from './libraryHousehold.js';

let home: LibraryHousehold;
let importer: typeof import('../../src/services/library/libraryImporter.js');
let pending: typeof import('../../src/services/library/pendingImports.js');

beforeEach(async () => {
  home = await startLibraryHousehold();
  await load();
});
afterEach(() => home.close());

/**
 * The retry test calls this a second time after home.restart(), so that its next calls go to the
 * modules that the import yields then, and not to the earlier objects.
 */
async function load() {
  importer = await import('../../src/services/library/libraryImporter.js');
  pending = await import('../../src/services/library/pendingImports.js');
}

/** Creates a finished recording and returns it as the recorder hands it over. */
function recorded(name: string, context: Partial<ImportContext> = {}): ImportContext {
  // The fields of `context` come last and win. The default film is created even when `filePath` is
  // overridden, so the Quiz recording also leaves a Recordings/Quiz.ts. A slash in the name makes
  // a subfolder and also ends up in the default ids, as in `r-Show/News`.
  return {
    ...{ scheduleId: `s/${name}`, recordingId: `r-${name}`, programTitle: name, channelNumber: '7.1' },
    ...{ filePath: home.addFilm(`Recordings/${name}.ts`), wallClockSec: 2 },
    ...context,
  };
}

const items = () => home.backend.libraryItems.items;
const posts = () => home.backend.received('POST /api/library/items').length;

test('imports a recording once under its title, and the second recording of an interrupted programme as another item', async () => {
  const news = recorded('News');
  const result = await importer.importRecording(news);
  expect(result).toEqual({ ok: true, itemId: items()[0]?.id, created: true });
  expect(items()).toMatchObject([
    {
      ...{ source_path: news.filePath, title_raw: 'News', program_title: 'News', channel_number: '7.1' },
      ...{ schedule_id: 's/News', recording_id: 'r-News', video_codec: 'h264', duration_seconds: 2 },
    },
  ]);
  expect(await importer.importRecording(news)).toEqual({ ok: false, reason: 'already-imported' });
  expect(posts()).toBe(1);

  // It shares the schedule id with the first recording but has its own recording id, and so gets
  // its own item. Its programme title is blank, so the item's title falls back to the file name
  // without its extension.
  const rest = recorded('The rest', { scheduleId: news.scheduleId, programTitle: ' ' });
  const [first, second] = await Promise.all([importer.importRecording(rest), importer.importRecording(rest)]);
  expect(first).toMatchObject({ ok: true });
  // toBe compares identity: two overlapping calls share one import and get the very same result
  // object, not the `already-imported` answer of a later call.
  expect(second).toBe(first);
  expect(items()[1]).toMatchObject({ title_raw: 'The rest', program_title: ' ' });
  const { assertOwnRecording } = await import('../../src/services/library/importedRecordings.js');
  for (const { filePath } of [news, rest]) expect(await assertOwnRecording(filePath)).toBe(filePath);
});

test('sends no duration when the file reports one much longer than the capture ran', async () => {
  const long = recorded('Long', { wallClockSec: 60 });
  // One frame per second at 32x32 pixels makes 1000 seconds cheap to produce. The format is given
  // because ffmpeg would otherwise choose it by the extension .ts, and -y lets it replace the film
  // from recorded().
  const source = ['-f', 'lavfi', '-i', 'testsrc2=s=32x32:r=1:d=1000', '-f', 'matroska'];
  execFileSync(resolveFfmpegBin(), ['-v', 'error', '-y', ...source, long.filePath]);
  await importer.importRecording(long);
  // Without a capture time there is nothing to hold the file's 1000 seconds against, so they are
  // sent; against 60 seconds they became null. The new recording id keeps this from being taken
  // for a repeat.
  await importer.importRecording({ ...long, recordingId: 'r-2', wallClockSec: undefined });
  expect(posts()).toBe(2);
  const sent = home.backend.received('POST /api/library/items').map(({ body }) => body.items);
  expect(sent).toMatchObject([[{ duration_seconds: null }], [{ duration_seconds: 1000 }]]);
});

test('retries a failed import after a restart for the same account, and gives up when the backend rejects it', async () => {
  const [news, film, lost, stub] = [recorded('News'), recorded('Film'), recorded('Lost'), recorded('Stub')];
  for (const context of [news, film, lost, stub])
    pending.noteRecordingStart({ ...context, account: context === film ? 'bob' : 'ann' });
  for (const { filePath } of [news, film]) appendFileSync(filePath, Buffer.alloc(1_048_576));
  rmSync(lost.filePath);
  await importer.retryPendingImports(); // all of them are still being recorded
  expect(posts()).toBe(0);
  for (const fault of ['down', { status: 429 }, { status: 503 }] as const) {
    home.backend.setFault('POST /api/library/items', fault);
    expect(await importer.importRecording(news)).toEqual({ ok: false, reason: 'post-failed' });
  }
  home.backend.setFault('POST /api/library/items', null);
  await home.restart();
  await load();
  // The restart ends the state of being recorded that held back the first retry. Of ann's three
  // recordings only News becomes an item; Lost has no file and Stub is small, and both leave the
  // list without an item.
  await importer.retryPendingImports();
  expect(items().map((item) => item.title_raw)).toEqual(['News']);
  expect(pending.pendingImports('ann')).toEqual([]);
  expect(await importer.importRecording(film)).toEqual({ ok: false, reason: 'no-agent-id' });
  expect(pending.pendingImports('bob')).toMatchObject([film]);

  const refused = recorded('Refused');
  // These answers are final and take the recording off the pending list, whereas it survived the
  // faults above. The loop therefore has to note the recording again in its second pass.
  for (const [fault, reason] of [
    [{ status: 404 }, 'library-disabled'],
    [{ body: { results: [], failures: [{ error: 'no room' }] } }, 'post-failed'],
  ] as const) {
    pending.noteRecordingStart({ ...refused, account: 'ann' });
    home.backend.setFault('POST /api/library/items', fault);
    expect(await importer.importRecording(refused)).toEqual({ ok: false, reason });
    expect(pending.pendingImports('ann')).toEqual([]);
  }
});

test('repeats a failed import while the tunnel stays connected', async () => {
  const news = recorded('News');
  appendFileSync(news.filePath, Buffer.alloc(1_048_576));
  pending.noteRecordingStart({ ...news, account: 'ann' });
  home.backend.setFault('POST /api/library/items', { status: 503 });
  await importer.importRecording(news);
  home.backend.setFault('POST /api/library/items', null);
  // Only the interval functions are faked, so the test can jump ahead while files and requests go
  // on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  importer.startRecordingImport();
  onTestFinished(importer.stopRecordingImport);
  // Ten minutes pass at once, but that only fires the callback. The import it starts is
  // asynchronous, so the item is polled for, up to ten seconds.
  vi.advanceTimersByTime(600_000);
  await vi.waitFor(() => expect(items()).toMatchObject([{ title_raw: 'News' }]), 10_000);
});

test('queues the detection of commercials unless the user disabled it before or during the recording', async () => {
  const options = await import('../../src/services/recording/recordingOptions.js');
  const queued: unknown[][] = [];
  importer.setSkipDetection((...job) => queued.push(job));
  const [wanted, refused] = [recorded('Wanted'), recorded('Refused')];
  options.markCommercialDetectionOff(refused.recordingId);
  for (const context of [wanted, refused]) await importer.importRecording(context);
  expect(queued).toEqual([[items()[0]?.id, wanted.filePath, 2, '7.1']]);

  const late = recorded('Late');
  // Here the refusal arrives in the backend's answer to the import. The import still succeeds, no
  // second job is queued, and the refusal is stored under the recording id.
  const results = [{ id: 'i', created: true, commercial_detection: false }];
  home.backend.setFault('POST /api/library/items', { body: { results } });
  expect(await importer.importRecording(late)).toMatchObject({ ok: true });
  expect(queued).toHaveLength(1);
  expect(options.isCommercialDetectionOff(late.recordingId)).toBe(true);
});

test('a scan of the recordings folder adds no recording that is being recorded or imported, also through a link', async () => {
  mkdirSync(join(home.root, 'Recordings'));
  symlinkSync(join(home.root, 'Recordings'), join(home.root, 'Linked'));
  for (const folder of ['Linked', 'Recordings']) await home.addFolder(folder);
  const [running, news] = [recorded('Running'), recorded('News')];
  for (const context of [running, news]) pending.noteRecordingStart({ ...context, account: 'ann' });
  // News has ended but is not imported yet, and still counts as being recorded. Two files are
  // reachable through two folders, yet 2 are reported and not 4. After the import, News moves to
  // `already_imported`, which leaves 1 and 1.
  pending.noteRecordingEnd(news);
  expect(await home.scan()).toMatchObject({ created: 0, skipped: { byReason: { being_recorded: 2 } } });

  await importer.importRecording(news);
  expect(await home.scan()).toMatchObject({
    ...{ created: 0, removed: 0 },
    skipped: { byReason: { being_recorded: 1, already_imported: 1 } },
  });
  expect(items().map(({ source_path, title_raw }) => [source_path, title_raw])).toEqual([
    [news.filePath, 'News'],
  ]);
});

test('finds a recording that the household has renamed together with its folder; a scan keeps its item, and a deletion its neighbour', async () => {
  const recordings = await useRecordingsFolder();
  const { assertOwnRecording, findRecording } = await import(
    '../../src/services/library/importedRecordings.js'
  );
  const news = recorded('Show/News', { recordingId: 'r-1' });
  const film = recorded('Show/Film', { recordingId: 'r-2' });
  for (const context of [news, film]) await importer.importRecording(context);
  const newPath = join(recordings, 'Holidays', 'Our favourite.ts');
  renameSync(join(recordings, 'Show'), join(recordings, 'Holidays'));
  // The folder has to be renamed first, since the parent of `newPath` exists only from then on.
  renameSync(join(recordings, 'Holidays', 'News.ts'), newPath);

  expect(await findRecording('r-1')).toBe(newPath);
  expect(realpathSync(join(recordings, 'r-1.ts'))).toBe(newPath);
  expect(await assertOwnRecording(film.filePath)).toBe(join(recordings, 'Holidays', 'Film.ts'));
  const before = items().map(({ id }) => id);
  expect(await home.scan()).toMatchObject({ created: 0, removed: 0 });
  expect(items().map(({ id }) => id)).toEqual(before);

  const { runPurgeOnce } = await import('../../src/services/library/purgeWorker.js');
  // The purge request names the path from the time of the import. The worker has to find the
  // renamed file from it, and removes the link `r-1.ts` as well, while Film and `r-2.ts` remain.
  home.backend.libraryItems.purgeQueue.push({ id: 'news', source_path: news.filePath });
  expect(await runPurgeOnce()).toMatchObject({ confirmed: 1 });
  expect(readdirSync(join(recordings, 'Holidays'))).toEqual(['Film.ts']);
  expect(readdirSync(recordings)).toEqual(['Holidays', 'r-2.ts']);
});

test('a scan right after a recording was renamed keeps its item, although the recordings were listed a moment before', async () => {
  const recordings = await useRecordingsFolder();
  await importer.importRecording(recorded('News'));
  const before = structuredClone(items());
  await home.scan();
  renameSync(join(recordings, 'News.ts'), join(recordings, 'Our favourite.ts'));
  // The first scan has just seen the file under its old name. The item stays as it was, including
  // its `source_path`, which still names the old path.
  expect(await home.scan()).toMatchObject({ created: 0, removed: 0 });
  expect(items()).toEqual(before);
});

// The words `copied`, `renamed` and `again` in these names choose the branches below, so changing
// a name changes what is tested.
test.each([
  'moved',
  'copied',
  'moved and later renamed',
  'moved before the recordings folder was changed again',
])('a recording on a new drive, which rounds its time, is deleted there after it was %s', async (how) => {
  const { setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  const { findRecording, followMovedRecordings } = await import(
    '../../src/services/library/importedRecordings.js'
  );
  const { runPurgeOnce } = await import('../../src/services/library/purgeWorker.js');
  const news = recorded('Show/News', { recordingId: 'r-1' });
  await importer.importRecording(news);
  const newDrive = join(home.root, 'New drive');
  const newPath = join(newDrive, 'Show', 'News.ts');
  mkdirSync(dirname(newPath), { recursive: true });
  // A move to another drive is imitated by a copy with a time in whole seconds, after which the
  // original is removed. Neither the identity of the file on disk nor its time therefore matches
  // the recording.
  copyFileSync(news.filePath, newPath);
  utimesSync(newPath, 1_800_000_000, 1_800_000_000);
  if (how !== 'copied') rmSync(news.filePath);

  await setRecordingsDir(newDrive);
  // As long as the original exists, it counts as the place of the recording, even if the new
  // folder holds a copy.
  expect(await findRecording('r-1')).toBe(how === 'copied' ? news.filePath : newPath);
  if (how.includes('renamed')) {
    renameSync(newPath, join(newDrive, 'Our favourite.ts'));
    await followMovedRecordings(0);
  }
  if (how.includes('again')) await setRecordingsDir(join(home.root, 'Newer drive'));
  home.backend.libraryItems.purgeQueue.push({ id: 'news', source_path: news.filePath });
  expect(await runPurgeOnce()).toMatchObject({ confirmed: 1 });
  // In the `copied` case the purge takes the file on the new drive and the original stays. In the
  // other cases the original was gone before. The recursive listing shows that only an empty
  // folder is left on the drive.
  expect(existsSync(news.filePath)).toBe(how === 'copied');
  expect(readdirSync(newDrive, { recursive: true })).toEqual(['Show']);
});

test.each([
  ['the recording', false],
  ['the recording whose file the household has deleted before', true],
])(
  'a copy that the household has made stays, and is in the library, after a deletion of %s',
  async (_, isFileGone) => {
    const recordings = await useRecordingsFolder();
    const { runPurgeOnce } = await import('../../src/services/library/purgeWorker.js');
    const news = recorded('Show/News');
    const copy = join(recordings, 'News.ts');
    // The copy has the same content and size as the recording, and soon the same time, so none of
    // these can tell them apart.
    copyFileSync(news.filePath, copy);
    for (const path of [news.filePath, copy]) utimesSync(path, 1_800_000_000, 1_800_000_000); // file managers keep the time
    await importer.importRecording(news);
    if (isFileGone) rmSync(news.filePath);

    const { libraryItems } = home.backend;
    libraryItems.items = [];
    // The second round repeats the request for a file that is already gone, as when the backend
    // never got the confirmation. It must be confirmed again without falling back on the copy.
    for (const id of ['deleted', 'confirmation lost']) {
      libraryItems.purgeQueue.push({ id, source_path: news.filePath });
      expect(await runPurgeOnce()).toMatchObject({ confirmed: 1 });
      await home.scan();
      expect(items().map(({ source_path }) => source_path)).toEqual([copy]);
    }
    expect([news.filePath, copy].map(existsSync)).toEqual([false, true]);
    await vi.waitFor(() => expect(readdirSync(join(homedir(), 'Trevik/.cache/library-imports'))).toEqual([]));
  },
);

test('deletes a recording, but no other file, in a folder that was the recordings folder before', async () => {
  const { runPurgeOnce } = await import('../../src/services/library/purgeWorker.js');
  const news = recorded('Show/News', { recordingId: 'r-1' });
  const diary = home.addFilm('Recordings/Show/Diary.ts');
  // A hard link is a second name of the same file, so the data would stay on disk if the purge
  // removed only the first name.
  const secondName = join(home.root, 'Recordings', 'r-1.ts');
  linkSync(news.filePath, secondName); // as on Windows
  await importer.importRecording(news);
  // The diary lies in the same folder but was never imported as a recording, so its request is the
  // one refused.
  for (const source_path of [news.filePath, diary])
    home.backend.libraryItems.purgeQueue.push({ id: source_path, source_path });
  expect(await runPurgeOnce()).toMatchObject({ confirmed: 1, refused: 1 });
  expect([news.filePath, secondName, diary].map(existsSync)).toEqual([false, false, true]);
});

test('a scan keeps the items of recordings that are renamed or moved while it reads the folders', async () => {
  const { setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  // The order matters: Kids is read first, so a recording that moves into it from Shows during the
  // walk can be missed in both folders.
  const [kids, shows] = [await home.addFolder('TV/Kids'), await home.addFolder('TV/Shows')];
  await setRecordingsDir(join(home.root, 'TV'));
  home.addFilm('TV/Kids/Film.mkv');
  const quiz = recorded('Quiz', { filePath: home.addFilm('TV/Shows/Quiz.ts') });
  const puppets = recorded('Puppets', { filePath: home.addFilm('TV/Shows/Puppets.ts') });
  for (const context of [quiz, puppets]) await importer.importRecording(context);
  const before = structuredClone(items());
  const { onScanStateChange } = await import('../../src/services/library/libraryScanner.js');
  const stopListening = onScanStateChange((state) => {
    if (state.phase !== 'walking' || state.discovered === 0) return;
    // Stops first, because a further state change would repeat the renames, which fail once the
    // old paths are gone.
    stopListening();
    renameSync(quiz.filePath, join(shows, 'Our favourite.ts'));
    renameSync(puppets.filePath, join(kids, 'Puppets.ts')); // a folder that the scan has already read
  });
  expect(await home.scan()).toMatchObject({ created: 1, removed: 0 });
  expect(items()).toEqual([...before, expect.objectContaining({ title_raw: 'Film' })]);
});

test('recordings keep their items when the household moves them to a new drive that is not in the library', async () => {
  const recordings = await useRecordingsFolder();
  await importer.importRecording(recorded('Show/Weather'));
  const before = structuredClone(items());
  // The new place lies outside the library's folder. Once it is the recordings folder, the
  // recording is followed there instead of losing its item.
  renameSync(join(recordings, 'Show'), join(home.root, 'Show'));
  const { setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  await setRecordingsDir(home.root);
  expect(await home.scan()).toMatchObject({ created: 0, removed: 0 });
  expect(items()).toEqual(before);
});

test('a recording that the household moves to a library folder becomes a film there, but not when it is copied', async () => {
  const { setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  await setRecordingsDir(join(home.root, 'Recordings'));
  const films = await home.addFolder('Films');
  const [moved, copied] = [recorded('Moved'), recorded('Copied')];
  // Both recordings start as copies of the same film. The extra bytes give this one another size,
  // so the two cannot be mistaken for each other.
  appendFileSync(copied.filePath, 'the rest');
  for (const context of [moved, copied]) await importer.importRecording(context);
  execFileSync('cp', ['-p', copied.filePath, join(films, 'Copy.ts')]);
  renameSync(moved.filePath, join(films, 'Our favourite.ts'));
  // Copy and Our favourite are new. The item of Moved goes, because its file is now a film in a
  // library folder, while Copied keeps its item since its original is still in place.
  expect(await home.scan()).toMatchObject({ created: 2, removed: 1 });
  expect(items().map(({ title_raw }) => title_raw)).toEqual(['Copied', 'Copy', 'Our favourite']);
});

test('recordings that a scan has found on a new drive stay in the library when that becomes the recordings folder', async () => {
  const recordings = await useRecordingsFolder();
  await importer.importRecording(recorded('Show/News'));
  const newDrive = await home.addFolder('New drive');
  renameSync(join(recordings, 'Show'), join(newDrive, 'Show'));
  // At this point the new drive is only a library folder, so the recording turns into a film: one
  // item goes and one comes. Making the drive the recordings folder afterwards must not change
  // that item.
  expect(await home.scan()).toMatchObject({ created: 1, removed: 1 });

  const { setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  await setRecordingsDir(newDrive);
  expect(await home.scan()).toMatchObject({ created: 0, removed: 0 });
  expect(items().map(({ source_path }) => source_path)).toEqual([join(newDrive, 'Show', 'News.ts')]);
});

/** Makes a folder of the library the recordings folder. */
async function useRecordingsFolder(): Promise<string> {
  const { setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  // The name has to match the `Recordings/` path in recorded(), so that its films land in this
  // folder.
  const folder = await home.addFolder('Recordings');
  await setRecordingsDir(folder);
  return folder;
}
