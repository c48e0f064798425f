/** The household's library as players get it, at home and away. */
import { copyFileSync, cpSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { SubtitleRow } from '../../household/backend/libraryItems.js';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { CONVERSION_LIMIT_MS, lengthenFilm, makeFilm, readFilm, readStarts } from '../library/films.js';
import type { LibraryHousehold } from '../library/libraryHousehold.js';
import { startLibraryHousehold } from '../library/libraryHousehold.js';
import { ask } from './client.js';

/**
 * All tests share this household and build on each other: `sports` is added by the test of the
 * downloads and used again by the one after it, and the last test deletes every library folder.
 */
let home: LibraryHousehold;
let folder: string;
let server: typeof import('../../src/services/server/localServer.js');

beforeAll(async () => {
  // The server module is loaded only after this, so whatever it reads while loading comes from
  // this household.
  home = await startLibraryHousehold();
  folder = await home.addFolder('Films');
  (await import('../../src/services/core/hlsCachedPlaylist.js')).setHlsCachedPlaylist(true);
  server = await import('../../src/services/server/localServer.js');
  server.startLocalServer();
  await vi.waitFor(() => ask('/health'));
  await makeFilm(join(folder, 'broadcast.ts'), { video: 'mpeg2', audio: 'ac3' });
  await makeFilm(join(folder, 'film.mp4'));
  addItem('broadcast', join(folder, 'broadcast.ts'));
  addItem('film', join(folder, 'film.mp4'));
});
afterAll(async () => {
  server.stopLocalServer();
  await home.close();
});

/**
 * Changes only the backend's list. Nothing is told to the agent, which has to learn of the item
 * from the backend.
 */
function addItem(id: string, source_path: string, ...subtitles: SubtitleRow[]): void {
  home.backend.libraryItems.items.push({ id, source_path, subtitles });
}

/**
 * Drops the status, so until a playlist is ready this returns the text of some other answer.
 * Callers therefore poll for content they expect.
 */
async function read(path: string): Promise<string> {
  return (await ask(path)).body.toString();
}

/** Plays a playlist to its end, as soon as that is there. */
async function play(path: string) {
  // Without this tag a playlist counts as still growing, and the number of frames read would
  // depend on the moment of reading.
  await vi.waitFor(async () => expect(await read(path)).toContain('#EXT-X-ENDLIST'), CONVERSION_LIMIT_MS);
  return readFilm(`http://127.0.0.1:${LOCAL_PORT}${path}`);
}

test('plays a film from its start, from an offset, and without converting codecs that the player decodes', async () => {
  // The source is MPEG-2 with AC-3, so these codecs prove a conversion, and 600 frames prove that
  // nothing was lost.
  expect(await play('/library/broadcast/stream.m3u8')).toEqual({
    codecs: ['h264', 'aac'],
    size: '160x90',
    frames: 600,
  });
  // The film lasts 600 / 30 = 20 seconds, so 8 remain after an offset of 12. Rounding accepts 225
  // to 254 frames, as the cut need not be exact to the frame.
  const later = await play('/library/broadcast/stream-t12.m3u8');
  expect(Math.round(later.frames / 30)).toBe(8);
  expect(await play('/library/broadcast/direct-am.m3u8')).toMatchObject({ codecs: ['mpeg2video', 'ac3'] });
  expect(await read('/library/broadcast/direct-am.json')).toBe(
    '{"video":"copy","audio":"copy","source":{"video":"mpeg2video","audio":["ac3"]}}',
  );
  // The same letters in another order, an unknown letter and a repeated one are all refused, which
  // leaves one spelling for each choice of codecs.
  for (const letters of ['ma', 'x', 'aam'])
    expect((await ask(`/library/broadcast/direct-${letters}.m3u8`)).status).toBe(404);
});

test('players start at the beginning of a film that is still being converted', async () => {
  // Repeats the film of 20 seconds 200 times. That is more than an hour, so the conversion is
  // still running when the playlist is checked.
  const path = await lengthenFilm(join(folder, 'broadcast.ts'), 200, join(folder, 'long.ts'));
  addItem('long', path);
  const playlist = '/library/long/stream.m3u8';
  // Players usually join a playlist without an end near its last segment. Only with many segments
  // does that differ clearly from a start at the beginning.
  await vi.waitFor(async () => expect((await read(playlist)).match(/#EXTINF/g)?.length).toBeGreaterThan(20));
  const starts = await readStarts(`http://127.0.0.1:${LOCAL_PORT}${playlist}`);
  const growing = await read(playlist);
  expect(growing).toContain('\n#EXT-X-START:TIME-OFFSET=0.001\n'); // for players that follow the tag, unlike ffmpeg
  expect(growing).not.toContain('#EXT-X-ENDLIST');
  expect(Math.max(...starts)).toBeLessThan(6);
  const { discardRendition, renditionOf } = await import('../../src/services/library/hlsCache/renditions.js');
  // Nobody plays the rest of this long film, so its rendition is not left behind for the later
  // tests.
  await discardRendition(renditionOf('lib', 'long'));
});

test('a film that is renamed while it is watched plays to its end, but not when its folder is disabled', async () => {
  const path = await lengthenFilm(join(folder, 'broadcast.ts'), 3, join(folder, 'renamed.ts'));
  addItem('renamed', path);
  const playlist = '/library/renamed/stream.m3u8';
  // The film must be requested once under its old name. After the renaming nothing is found at the
  // path that the backend knows.
  await read(playlist);
  renameSync(path, join(folder, 'new name.ts'));
  // Three times 600 frames, so the renaming cost none of them.
  expect(await play(playlist)).toMatchObject({ frames: 1800 });
  // Another offset needs a new conversion, which would have to open the old path. The finished
  // rendition does not help here.
  expect((await ask('/library/renamed/stream-t12.m3u8')).status).toBe(404);

  const { getCachedLibraryFolders, setLibraryFolderEnabled } = await import(
    '../../src/services/library/libraryFolders.js'
  );
  const id = getCachedLibraryFolders()[0]?.id ?? '';
  const statuses = async () => [
    (await ask(playlist)).status,
    (await ask(`/library/renamed/seg_00000.ts`)).status,
  ];
  // Both answers come from the finished rendition, although the source is gone from its path. The
  // 404s below can therefore only be due to the disabled folder.
  expect(await statuses()).toEqual([200, 200]);
  await setLibraryFolderEnabled(id, false);
  expect(await statuses()).toEqual([404, 404]);
  // Later tests use films in this folder.
  await setLibraryFolderEnabled(id, true);
});

test('serves the file itself by ranges and with its content type', async () => {
  // An MP4 file begins with the four bytes of a box size, followed by the box type `ftyp`.
  const head = await ask('/library/film', { headers: { range: 'bytes=4-7' } });
  expect(head).toMatchObject({
    status: 206,
    headers: { 'content-type': 'video/mp4' },
    body: Buffer.from('ftyp'),
  });
  expect((await ask('/library/broadcast')).headers['content-type']).toBe('video/MP2T');
});

/**
 * In Windows-1252 the quotes, the dash and the euro sign lie between 0x80 and 0x9f, where ISO
 * 8859-1 has control characters. Confusing the two would show in the text.
 */
const LINE = '1\n“Grüße” – 5 €';
// The third value is the expected text where it differs from LINE. `latin1` writes each character
// as one byte, so `\x93` becomes the byte 0x93. The byte 0xff never occurs in UTF-8; it may cost
// one replacement character but must not make the whole text count as Windows-1252. A byte order
// mark must not reach the player.
test.each([
  ['UTF-8', Buffer.from(LINE)],
  ['UTF-8 with a broken character', Buffer.concat([Buffer.from(LINE), Buffer.of(0xff)]), `${LINE}\ufffd`],
  ['Windows-1252', Buffer.from('1\n\x93Gr\xfc\xdfe\x94 \x96 5 \x80', 'latin1')],
  ['Windows-1250', Buffer.from('1\nCze\x9c\xe6, jak si\xea masz?', 'latin1'), '1\nCześć, jak się masz?'],
  [
    'Windows-1251',
    Buffer.from('1\n\xcf\xf0\xe8\xe2\xe5\xf2, \xea\xe0\xea \xe4\xe5\xeb\xe0?', 'latin1'),
    '1\nПривет, как дела?',
  ],
  ['UTF-16', Buffer.from(`\ufeff${LINE}`, 'utf16le')],
  ['big-endian UTF-16', Buffer.from(`\ufeff${LINE}`, 'utf16le').swap16()],
  ['UTF-16 without a byte order mark', Buffer.from(LINE, 'utf16le')],
])('serves a subtitle in %s as UTF-8', async (encoding, bytes, text = LINE) => {
  const { registerLocalSubtitle } = await import('../../src/services/library/libraryMaps.js');
  const path = join(folder, `${encoding}.srt`);
  writeFileSync(path, bytes);
  // Every case uses the same id, so the newest path has to replace the one before.
  registerLocalSubtitle('subtitle', path);
  const { headers, body } = await ask('/library/film/subtitles/subtitle');
  expect(headers['content-type']).toBe('text/plain; charset=utf-8');
  expect(body.toString()).toBe(text);
});

test('answers all routes of an item that may not be served with the same 404, and logs the reason once', async () => {
  const { warmLibraryMapsFromBackend } = await import('../../src/services/library/libraryMaps.js');
  const { setLibraryFolderEnabled } = await import('../../src/services/library/libraryFolders.js');
  const other = await home.addFolder('Series');
  const outside = join(home.root, 'Private');
  // `outside` is a link inside the enabled folder. It first leads to a permitted place and is
  // later pointed elsewhere, while the path in the library stays the same.
  const places = { deleted: join(folder, 'deleted'), disabled: other, outside: join(folder, 'link') };
  for (const path of [places.deleted, outside]) mkdirSync(path);
  symlinkSync(places.deleted, places.outside);
  for (const path of [places.deleted, other, outside]) {
    copyFileSync(join(folder, 'film.mp4'), join(path, 'film.mp4'));
    writeFileSync(join(path, 'film.srt'), 'Hello');
  }
  for (const [id, path] of Object.entries(places))
    addItem(id, join(path, 'film.mp4'), { id: `${id}-en`, source_path: join(path, 'film.srt') });
  await warmLibraryMapsFromBackend();
  const routes = (id: string) => [
    `/library/${id}`,
    `/library/${id}/stream.m3u8`,
    `/library/${id}/seg_00000.ts`,
    `/library/${id}/direct-a.json`,
    `/library/${id}/direct-a_seg_00000.ts`,
    `/library/${id}/subtitles/${id}-en`,
    `/library/${id}/download-source.json`,
  ];
  // Every route must work first. Otherwise a misspelt path would pass the check for 404 below, and
  // there would be no finished renditions that could be served by mistake.
  for (const path of Object.keys(places).flatMap(routes)) expect((await ask(path)).status, path).toBe(200);

  rmSync(places.outside);
  // The path still begins with the enabled folder, but the file now really lies in `Private`. Only
  // a check of the resolved path notices this.
  symlinkSync(outside, places.outside);
  rmSync(places.deleted, { recursive: true });
  // The last folder in the list is `Series`, which was added above.
  await setLibraryFolderEnabled(home.backend.library.folders.get('ann')?.at(-1)?.id ?? '', false);
  // Only Date is replaced, because the requests below need working timers and sockets. The clock
  // jumps ahead by 11 minutes and 40 seconds.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 700_000 }); // nobody is watching the deleted film any more
  onTestFinished(() => void vi.useRealTimers());
  const warn = vi.spyOn(console, 'warn');
  for (const path of ['unknown', ...Object.keys(places)].flatMap(routes))
    expect([path, await ask(path)]).toMatchObject([path, { status: 404, body: Buffer.from('Not found') }]);
  // Lines of another form give undefined and are filtered out. The 28 requests, seven for each of
  // four items, may leave only one reason per item, in the order of the requests.
  const reasons = warn.mock.calls.map(([line]) => /item=(\S+) reason=(\S+)/.exec(line)?.slice(1).join(' '));
  expect(reasons.filter(Boolean)).toEqual([
    'unknown unknown_item',
    'deleted missing_file',
    'disabled outside_enabled_folders',
    'outside outside_enabled_folders',
  ]);
});

test('plays a recording of an earlier computer whose drive is connected to this one, at another path', async () => {
  const { ensureFlatSymlink } = await import('../../src/services/recording/captureFile.js');
  const { resolveRecordingsDir } = await import('../../src/services/core/paths.js');
  const drive = join(home.root, 'old computer', 'Recordings');
  mkdirSync(join(drive, 'News'), { recursive: true });
  const path = join(drive, 'News', 'Monday.ts');
  copyFileSync(join(folder, 'broadcast.ts'), path);
  await ensureFlatSymlink(path, join(drive, 'r-1.ts'));
  symlinkSync(path, join(drive, 'r-0.ts')); // as an earlier version did
  // `verbatimSymlinks` keeps the targets of links as they are written, as they would be on a drive
  // that is moved. The link `r-0` thus still names the old absolute path, which the next line
  // removes.
  cpSync(drive, resolveRecordingsDir(), { recursive: true, verbatimSymlinks: true });
  rmSync(drive, { recursive: true });
  home.backend.libraryItems.items.push(
    { id: 'kept', source_path: path, recording_id: 'r-1' },
    { id: 'older', source_path: path, recording_id: 'r-0' },
    { id: 'lost', source_path: path, recording_id: 'r-2' },
  );
  const answers = ['kept', 'older', 'lost'].map((id) => ask(`/library/${id}`));
  // All three items name the same old path, and the file was copied. `r-2` still gets 404, because
  // no link on the drive bears its id.
  expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([200, 200, 404]);
});

test('plays a recording of an earlier computer from a drive that holds no links, but no other file there', async () => {
  const { resolveRecordingsDir } = await import('../../src/services/core/paths.js');
  const recordings = resolveRecordingsDir();
  rmSync(recordings, { recursive: true, force: true }); // with the links of other tests
  mkdirSync(join(recordings, 'News'), { recursive: true });
  copyFileSync(join(folder, 'broadcast.ts'), join(recordings, 'News', 'Tuesday.ts'));
  writeFileSync(join(recordings, 'News', 'diary.txt'), 'private');
  // The old and the new path have only the part from `News` on in common, so the file has to be
  // found by that.
  for (const name of ['Tuesday.ts', 'diary.txt'])
    home.backend.libraryItems.items.push({
      id: name,
      source_path: join('/media/old/Recordings/News', name),
      recording_id: `r-${name}`,
    });
  const answers = ['Tuesday.ts', 'diary.txt'].map((id) => ask(`/library/${id}`));
  // The diary exists at the matching place, so its 404 is a refusal and not a missing file.
  expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([200, 404]);
});

test('prepares downloads one at a time, with every frame of the source, and playable while being fetched', async () => {
  const sports = join(folder, 'sports.ts');
  // About 59.94 frames per second for 4 seconds. A conversion that limits the rate to 30 would
  // lose half of the frames, which the comparison with the source below would reveal.
  await makeFilm(sports, { video: 'mpeg2', audio: 'ac3', rate: '60000/1001', seconds: 4 });
  addItem('sports', sports);
  const [first, second] = ['/library/sports/download-720', '/library/sports/download-480'];
  const state = async (download: string) => JSON.parse(await read(`${download}.json`)).state;
  // Asking for the file itself already queues its preparation, which is why 720 comes before 480.
  const early = await ask(`${first}.mp4`);
  expect([early.status, JSON.parse(early.body.toString())]).toEqual([
    409,
    { error: 'not_ready', state: 'queued' },
  ]);
  const seen = new Set<string>();
  await vi.waitFor(async () => {
    // The second download is asked about before the first. In the other order the first could
    // finish between the two requests and the second begin, and both would seem to be in
    // preparation at once.
    const states = [await state(second), await state(first)];
    seen.add(states.join());
    expect(states).toEqual(['ready', 'ready']);
  }, CONVERSION_LIMIT_MS);
  // The states are joined as second, then first: 480 waits while 720 is prepared.
  expect([...seen]).toContain('queued,preparing');
  expect([...seen]).not.toContain('preparing,preparing');

  const { body } = await ask(`${first}.mp4`);
  // `moov` holds the index of the media data in `mdat`. A player that receives it first can begin
  // before the rest has arrived.
  expect(body.indexOf('moov')).toBeLessThan(body.indexOf('mdat'));
  const frames = (await readFilm(sports)).frames;
  expect(await readFilm(`http://127.0.0.1:${LOCAL_PORT}${first}.mp4`)).toEqual({
    codecs: ['h264', 'aac'],
    size: '160x90',
    frames,
  });
});

test('refuses the third film away from home before converting it, but no segment and no download', async () => {
  const { setRemoteLimitsEnabled } = await import('../../src/services/viewers/remoteSessions.js');
  setRemoteLimitsEnabled(true);
  const log = vi.spyOn(console, 'log');
  const away = { headers: { 'x-trevik-path': 'relay' } };
  // The order matters: the first two films take the places that are available away from home, so
  // `sports` is refused although nothing is wrong with it.
  for (const [id, status] of [
    ['film', 200],
    ['broadcast', 200],
    ['sports', 503],
  ] as const)
    expect((await ask(`/library/${id}/stream.m3u8`, away)).status).toBe(status);
  // A conversion started before the refusal would have left this name in the log.
  expect(log.mock.calls.join()).not.toContain('lib:sports');
  expect((await ask('/library/film/seg_00000.ts', away)).status).toBe(200);
  // The same item that was just refused as a stream may still be downloaded. Its file is ready
  // since the test before.
  expect((await ask('/library/sports/download-720.mp4', away)).status).toBe(200);
  // The limit would otherwise stay in force for later requests.
  setRemoteLimitsEnabled(false);
});

test('on an account without library folders, serves the imported recordings of this agent only', async () => {
  const { saveImportRecord } = await import('../../src/services/library/importedRecordings.js');
  const { deleteLibraryFolder, getCachedLibraryFolders } = await import(
    '../../src/services/library/libraryFolders.js'
  );
  // The files stay on the disk; only the permission that the folders gave them is gone.
  for (const { id } of getCachedLibraryFolders()) await deleteLibraryFolder(id);
  const path = join(folder, 'film.mp4');
  expect((await ask('/library/film')).status).toBe(404);
  saveImportRecord({
    ...{
      version: 1,
      schedule_id: 's',
      recording_id: 'r',
      source_path: path,
      real_path: path,
      item_id: 'film',
    },
    ...{ program_title: 'Film', channel_number: '5.1', imported_at: new Date().toISOString() },
  });
  expect((await ask('/library/film')).status).toBe(200);
  // This film lies in the same folder as the imported one, so the record opens a single file and
  // not its surroundings.
  expect((await ask('/library/broadcast')).status).toBe(404);
});
