/*
 * Runs scans over real files and checks the counts they return and the items and requests that
 * reach the simulated backend. Each test starts with one empty library folder, Films. Several
 * scan, change the disk or the backend and scan again, so that the second result shows only the
 * difference. Some listen to the phases of a scan in order to change things in the middle of it.
 */
import { appendFileSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import promises from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { LibraryHousehold } from './libraryHousehold.js';
import { startLibraryHousehold } from './libraryHousehold.js';

let home: LibraryHousehold;
let films: string;

beforeEach(async () => {
  home = await startLibraryHousehold();
  films = await home.addFolder('Films');
});
afterEach(() => home.close());

/** Returns the items in the household's library, by their path relative to the household's folder. */
function listed() {
  const { items } = home.backend.libraryItems;
  // Cuts off the root and the separator after it. The values are the backend's own objects and not
  // copies, so a test that changes them changes the backend.
  return new Map(items.map((item) => [item.source_path.slice(home.root.length + 1), item]));
}

/** Returns the requests since the last call that change the library. */
function changes(): string[] {
  // splice(0) empties the backend's log, so a call whose result is ignored sets the starting point
  // for the next one.
  const asked = home.backend.requests.splice(0).filter(({ path }) => path.startsWith('/api/library/items'));
  return asked.filter(({ method }) => method !== 'GET').map(({ method, path }) => `${method} ${path}`);
}

test('a scan adds only the videos, with the facts from ffprobe and their .nfo and subtitle files', async () => {
  home.addFilm('Films/Heat (1995)/Heat.mkv');
  home.addFile('Films/Heat (1995)/Heat.nfo', '<movie><uniqueid type="tmdb">949</uniqueid></movie>');
  home.addFile('Films/Heat (1995)/Heat.en.srt', 'subtitle');
  home.addFile('Films/Heat (1995)/Heat.ger.forced.srt', 'subtitle');
  home.addFile('Films/Heat (1995)/Heat.commentary.srt', 'subtitle');
  home.addFile('Films/Show/tvshow.nfo', '<tvshow><tmdbid>456</tmdbid></tvshow>');
  home.addFilm('Films/Show/Season 1/Show S01E01.MKV');
  home.addFile('Films/Alien.mkv.part', 200_000);
  home.addFile('Films/sample.mp4', 102_399);
  home.addFile('Films/README', 200_000);
  home.addFile('Films/.hidden.mkv', 200_000);
  home.addFilm('Films/#recycle/Deleted.mkv');
  home.addFile('Films/0123-abcd.ts', 200_000);
  home.addFile('Films/LiveBuffer/trevik-stream-2_1/stream17.ts', 200_000);

  expect(await home.scan()).toMatchObject({ scanned: 2, created: 2, removed: 0, subtitles_added: 2 });
  const items = listed();
  expect([...items.keys()].sort()).toEqual([
    'Films/Heat (1995)/Heat.mkv',
    'Films/Show/Season 1/Show S01E01.MKV',
  ]);
  expect(items.get('Films/Heat (1995)/Heat.mkv')).toMatchObject({
    nfo_tmdb_ref: 'tmdb:movie:949',
    ...{ container: 'matroska,webm', video_codec: 'h264', audio_codec: 'aac', duration_seconds: 2 },
    ...{ direct_play_web: false, direct_play_native: true, title_raw: 'Heat' },
    subtitles: expect.arrayContaining([
      expect.objectContaining({ source_filename: 'Heat.en.srt', language_name: 'English', forced: false }),
      expect.objectContaining({ source_filename: 'Heat.ger.forced.srt', language: 'de', forced: true }),
    ]),
  });
  expect(items.get('Films/Show/Season 1/Show S01E01.MKV')?.nfo_tmdb_ref).toBe('tmdb:tv:456');
  // The 6 unsupported files are three .srt, two .nfo and README, which has no extension; the
  // sample and the .part file make 8. The hidden file, the recycled film and the two .ts files are
  // left out without being counted.
  expect(home.lastNotice()).toBe(
    'Scan complete: 2 new, 0 updated, 0 removed (+2 subs). ' +
      '8 files ignored: 6 unsupported types (.srt .nfo (none)), 1 too small, 1 still downloading',
  );
});

test('adds a .sub file as a subtitle, unless an .idx file beside it shows that it contains pictures', async () => {
  home.addFilm('Films/Heat.mkv');
  // The .idx file matches `Heat.en.sub` in spite of its capitals and rules it out. `Heat.sub` has
  // no .idx file of its own name and stays.
  for (const name of ['Heat.sub', 'Heat.en.sub', 'HEAT.EN.IDX']) home.addFile(`Films/${name}`, 'subtitle');
  await home.scan();
  const subtitles = listed().get('Films/Heat.mkv')?.subtitles;
  expect(subtitles).toMatchObject([{ source_filename: 'Heat.sub' }]);
  expect(subtitles).toHaveLength(1);
});

test('a later scan changes only the items of changed films', async () => {
  const names = ['Deleted.mkv', 'Kept.mkv', 'Renamed.mkv', 'Replaced.mkv'];
  for (const name of names) home.addFilm(`Films/${name}`);
  home.addFile('Films/Kept.en.srt', 'subtitle');
  // The second library folder is a link. The first one contains links to itself and to the whole disk.
  mkdirSync(join(home.root, 'Disk'));
  symlinkSync(join(home.root, 'Disk'), join(home.root, 'Linked'));
  await home.addFolder('Linked');
  home.addFilm('Linked/Other.mkv');
  symlinkSync(films, join(films, 'All'));
  symlinkSync('/', join(films, 'Disk'));
  symlinkSync(join(films, 'Kept.mkv'), join(films, 'A favourite.mkv'));
  // The 5 items are the four named films and Other. Neither the link to Kept nor the loop through
  // `All` makes a second item, and the link to the whole disk is the one counted as outside.
  expect(await home.scan()).toMatchObject({
    ...{ created: 5, subtitles_added: 1 },
    skipped: { byReason: { outside_folder: 1 } },
  });
  const before = listed();
  changes();

  await home.restart();
  // What the first scan found out about the files outlasts the restart, so unchanged films are
  // neither probed nor sent again.
  expect(await home.scan()).toMatchObject({ scanned: 5, probed: 0 });
  expect(changes()).toEqual([]);

  rmSync(join(films, 'Deleted.mkv'));
  renameSync(join(films, 'Renamed.mkv'), join(films, 'New name.mkv'));
  appendFileSync(join(films, 'Replaced.mkv'), 'longer');
  rmSync(join(films, 'A favourite.mkv'));
  renameSync(join(films, 'Kept.en.srt'), join(films, 'Kept.eng.srt'));
  // The renamed film counts as one removal and one creation; with Deleted that makes 2 removed.
  // Replaced has grown and is updated under its old id. The 2 probed files are `New name` and
  // Replaced.
  expect(await home.scan()).toMatchObject({
    ...{ created: 1, updated: 1, removed: 2, probed: 2 },
    ...{ subtitles_added: 1, subtitles_removed: 1 },
  });
  const after = listed();
  expect([...after.keys()].sort()).toEqual([
    ...['Films/Kept.mkv', 'Films/New name.mkv', 'Films/Replaced.mkv', 'Linked/Other.mkv'],
  ]);
  for (const name of ['Films/Kept.mkv', 'Films/Replaced.mkv', 'Linked/Other.mkv'])
    expect(after.get(name)?.id).toBe(before.get(name)?.id);
});

test("the household's recorder takes over the films of a replaced computer, so that it can delete them, but no recordings", async () => {
  for (const name of ['Film.mkv', 'Recording.mkv']) home.addFilm(`Films/${name}`);
  await home.scan();
  for (const item of listed().values()) item.origin_agent = 'the old computer';
  Object.assign(listed().get('Films/Recording.mkv') ?? {}, { recording_id: 'news' });
  const { applyClaimResponse } = await import('../../src/services/recording/deviceClaim.js');
  applyClaimResponse([], true); // another computer is the recorder
  expect(await home.scan()).toMatchObject({ probed: 0, updated: 0 });
  applyClaimResponse([], false);
  // Only Film is taken over, since Recording has a recording id. The last scan therefore removes
  // Film's item when its file is gone, but leaves Recording's.
  expect(await home.scan()).toMatchObject({ created: 0, updated: 1 });
  expect(await home.scan()).toMatchObject({ updated: 0 });
  rmSync(films, { recursive: true });
  mkdirSync(films);
  home.addFilm('Films/New.mkv');
  await home.scan();
  expect([...listed().keys()]).toEqual(['Films/Recording.mkv', 'Films/New.mkv']);
});

test('a scan does not add removed films again, even while their files cannot be deleted yet', async () => {
  // The real function is kept before the spy replaces it; otherwise the mock would call itself
  // without end.
  const { unlink } = promises;
  const spy = vi.spyOn(promises, 'unlink').mockImplementation(async (path) => {
    if (path === join(films, 'Read-only.mkv')) throw Object.assign(new Error(), { code: 'EACCES' });
    await unlink(path);
  });
  onTestFinished(() => spy.mockRestore());
  await home.restart(); // the agent copies the functions when it starts
  for (const name of ['Film.mkv', 'Read-only.mkv', 'Watched.mkv']) home.addFilm(`Films/${name}`);
  await home.scan();
  const { items, purgeQueue } = home.backend.libraryItems;
  const { sendToViewer } = await import('../../src/services/library/hlsCache.js');
  await sendToViewer('lib', listed().get('Films/Watched.mkv')?.id ?? '', async () => {});
  // Empties the library and asks for the deletion of the same items. Two files outlast the scan,
  // Read-only because unlink fails and Watched because it was just sent to a viewer, and neither
  // may come back as a new film.
  purgeQueue.push(...items.splice(0));
  expect(await home.scan()).toMatchObject({ created: 0 });
  expect(readdirSync(films).sort()).toEqual(['Read-only.mkv', 'Watched.mkv']);
  // A new file at the path of a removed film is added again, so the path alone does not keep a
  // film out.
  rmSync(join(films, 'Read-only.mkv'));
  home.addFilm('Films/Read-only.mkv'); // a better copy
  expect(await home.scan()).toMatchObject({ created: 1 });
});

test('does not add films whose folder is renamed during the scan until the next scan finds them', async () => {
  for (const name of ['Kept.mkv', 'Show/1.mkv', 'Show/2.mkv']) home.addFilm(`Films/${name}`);
  const { onScanStateChange } = await import('../../src/services/library/libraryScanner.js');
  const stopListening = onScanStateChange(({ phase }) => {
    if (phase !== 'probing') return;
    // Stops first, since a second rename would fail. All three films have been found by now, but
    // the two in Show are no longer at their paths when items are to be added.
    stopListening();
    renameSync(join(films, 'Show'), join(films, 'Series'));
  });
  expect(await home.scan()).toMatchObject({ scanned: 3, created: 1 });
  expect([...listed().keys()]).toEqual(['Films/Kept.mkv']);
  expect(await home.scan()).toMatchObject({ created: 2, removed: 0 });
});

test('does not add the films of a folder that the user removes from the library during the scan', async () => {
  home.addFilm('Films/Film.mkv');
  const { onScanStateChange } = await import('../../src/services/library/libraryScanner.js');
  const stopListening = onScanStateChange(({ phase }) => {
    if (phase === 'probing') home.backend.library.folders.clear();
  });
  // The film was found while its folder still belonged to the library, so `scanned` is 1, but the
  // later removal of the folder still prevents its item.
  expect(await home.scan()).toMatchObject({ scanned: 1, created: 0 });
  stopListening();
});
