/*
 * Puts rows into the purge queue of a test backend, runs single passes of the purge worker over
 * real files, and compares the counts that a pass returns, the rows left in the queue and the
 * files left on disk. What one pass leaves behind changes the next, so several tests call
 * runPurgeOnce more than once, and each test begins with a new backend and freshly imported
 * modules.
 */
import { existsSync, linkSync, mkdirSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import promises from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { MockInstance } from 'vitest';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import { createFakeShell } from '../../src/shell/fake.js';

let backend: Backend;
let worker: typeof import('../../src/services/library/purgeWorker.js');
let recordings: string;
let installId: string;
let readdir: MockInstance;

// The order matters: the backend address and the sign-in come first, then the module cache is
// emptied, and the shell is set before the worker is imported. The agent's modules thus start
// without the state of the previous test.
beforeEach(async () => {
  backend = await startBackend();
  process.env.BACKEND_URL = backend.url;
  const desktop = createFakeShell();
  await backend.session.signIn(desktop.keychain);
  vi.resetModules();
  readdir = vi.spyOn(promises, 'readdir'); // before the agent's modules copy the function
  (await import('../../src/shell/index.js')).setShell(desktop);
  worker = await import('../../src/services/library/purgeWorker.js');
  recordings = await (await import('../../src/services/core/recordingsDir.js')).getRecordingsDir();
  installId = (await import('../../src/services/core/userConfig.js')).getAgentId();
});
afterEach(() => backend.close());

function file(path: string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'video');
  return path;
}

function enqueue(id: string, source_path: string, owner = {}): void {
  backend.libraryItems.purgeQueue.push({ id, source_path, ...owner });
}

/**
 * The backend drops a row when it is confirmed, so these ids are the ones still to be purged.
 */
const queued = () => backend.libraryItems.purgeQueue.map((row) => row.id);

test('deletes only files of this agent in its own folders, with all their names', async () => {
  const news = file(join(recordings, 'News', 'news.ts'));
  const film = file(join(recordings, 'Film', 'film.ts'));
  const kept = file(join(recordings, 'Film', 'kept.ts'));
  const outside = file(join(recordings, '..', 'diary.txt'));
  // These links are further names of the files. 0000-aaaa.ts (symbolic) and 0000-cccc.ts (hard)
  // must disappear with their files, while 0000-bbbb.ts stays with kept.ts.
  symlinkSync(news, join(recordings, '0000-aaaa.ts'));
  symlinkSync(kept, join(recordings, '0000-bbbb.ts'));
  // The link lies in the recordings folder but its target does not, so a check of the path alone
  // would accept it.
  symlinkSync(outside, join(recordings, 'Film', 'way out.ts'));
  linkSync(film, join(recordings, '0000-cccc.ts'));

  enqueue('news', news, { origin_agent: installId, agent_id: 'device-of-ann' });
  enqueue('film', film);
  enqueue('gone', join(recordings, 'gone.ts'));
  enqueue('other install', kept, { origin_agent: 'another' });
  enqueue('other device', kept, { agent_id: 'device-of-bob' });
  enqueue('outside', outside);
  enqueue('way out', join(recordings, 'Film', 'way out.ts'));
  enqueue('folder', join(recordings, 'Film'));
  enqueue('absent drive', '/media/ann/Unplugged/film.ts');

  // The counts add up to the nine rows. 'news', 'film' and the already absent 'gone' are confirmed
  // and leave the queue; the other six stay.
  expect(await worker.runPurgeOnce()).toEqual({ confirmed: 3, refused: 3, skipped: 3, failed: 0 });
  expect(queued()).toEqual(['other install', 'other device', 'outside', 'way out', 'folder', 'absent drive']);
  expect(readdirSync(recordings).sort()).toEqual(['0000-bbbb.ts', 'Film', 'News']);
  expect([news, film, kept, outside].map(existsSync)).toEqual([false, false, true, true]);
});

test('does not take a film for deleted while its library folder is missing or empty, as without its drive', async () => {
  const folder = join(recordings, '..', 'nas', 'Films');
  await (await import('../../src/services/library/libraryFolders.js')).addLibraryFolder(folder);
  const film = join(folder, 'film.mkv');
  enqueue('film', film);
  // The folder does not exist yet, and after mkdirSync it is empty, like the mount point of an
  // unplugged drive. In both states an absent file proves nothing, unlike 'gone.ts' in the test
  // above, whose folder holds other files.
  expect(await worker.runPurgeOnce()).toMatchObject({ skipped: 1 });
  mkdirSync(folder, { recursive: true });
  expect(await worker.runPurgeOnce()).toMatchObject({ skipped: 1 });
  file(film);
  expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 1 });
  expect(existsSync(film)).toBe(false);
});

test('reads the names in the recordings folder once for all episodes of a series', async () => {
  for (const n of [1, 2, 3]) {
    const episode = file(join(recordings, 'Series', `${n}.ts`));
    symlinkSync(episode, join(recordings, `0000000${n}.ts`));
    enqueue(`episode ${n}`, episode);
  }
  readdir.mockClear();
  expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 3 });
  // Each episode has a link to be found in this folder, and three reads would show that the cost
  // grows with the queue. Reads of other folders do not count here.
  expect(readdir.mock.calls.filter(([folder]) => folder === recordings)).toHaveLength(1);
  expect(readdirSync(recordings)).not.toContain('00000001.ts');
});

test('the next pass repeats a lost confirmation and does not delete a new file with the same name', async () => {
  const film = file(join(recordings, 'film.ts'));
  enqueue('film', film);
  backend.setFault('POST /api/library/purge-confirm', { status: 503 });
  // The pass counts the row as confirmed although the backend answered 503, so only the queue
  // shows the loss.
  expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 1 });
  expect(existsSync(film)).toBe(false);
  expect(queued()).toEqual(['film']);
  backend.setFault('POST /api/library/purge-confirm', null);
  file(film); // a new recording with the same name
  expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 1 });
  expect(queued()).toEqual([]);
  expect(existsSync(film)).toBe(true);
});

test('keeps a film that has replaced a deleted one, and deletes a recording that was removed right after its import', async () => {
  // A file newer than an earlier pass can be a replacement, so the test needs such a pass first.
  await worker.runPurgeOnce();
  await delay(20); // the times of files are some milliseconds behind the clock
  const film = file(join(recordings, 'film.mkv'));
  const recording = file(join(recordings, 'news.ts'));
  const { registerLocalItem } = await import('../../src/services/library/libraryMaps.js');
  // The registration has to be strictly later than the last change of the file, because this order
  // ties the file to its row. The film is as new but never registered, and is therefore kept.
  await vi.waitFor(() => expect(Date.now()).toBeGreaterThan(statSync(recording).ctimeMs));
  registerLocalItem('recording', recording);
  enqueue('film', film);
  enqueue('recording', recording);
  expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 2 });
  expect([film, recording].map(existsSync)).toEqual([true, false]);
  expect(queued()).toEqual([]);
});

test.each(['rec', 'lib'] as const)(
  'deletes a recording that is watched as %s only when its viewer has left',
  async (kind) => {
    const recording = file(join(recordings, 'Film', 'film.ts'));
    const { saveImportRecord } = await import('../../src/services/library/importedRecordings.js');
    saveImportRecord({
      version: 1,
      schedule_id: 'schedule-1',
      recording_id: 'id-rec',
      source_path: recording,
      real_path: recording,
      item_id: 'id-lib',
      program_title: 'Film',
      channel_number: '7.1',
      imported_at: new Date().toISOString(),
    });
    const renditions = await import('../../src/services/library/hlsCache/renditions.js');
    renditions.notePlaylistRequest(renditions.renditionOf(kind, `id-${kind}.t-60`));
    // The row names id-lib in both cases. For 'rec' the viewer watches id-rec, and the worker has
    // to connect the two ids through the import record saved above.
    enqueue('id-lib', recording);
    expect(await worker.runPurgeOnce()).toMatchObject({ skipped: 1 });
    expect(existsSync(recording)).toBe(true);

    // Only Date is faked, so real timers still serve the requests to the backend. After 100
    // seconds without another playlist request the viewer counts as gone.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 100_000 });
    onTestFinished(() => void vi.useRealTimers());
    expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 1 });
    expect(existsSync(recording)).toBe(false);
  },
);

test('deletes a film only when no player receives its file any more', async () => {
  const film = file(join(recordings, 'film.mkv'));
  const { sendToViewer } = await import('../../src/services/library/hlsCache.js');
  // setInterval is faked as well, so that periodic work during the transfer runs while the clock
  // jumps ahead below.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  let end = () => {};
  const sent = sendToViewer('lib', 'film', () => new Promise<void>((resolve) => (end = resolve)));
  enqueue('film', film);
  vi.advanceTimersByTime(600_000);
  expect(await worker.runPurgeOnce()).toMatchObject({ skipped: 1 });
  end();
  await sent;
  vi.advanceTimersByTime(100_000);
  expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 1 });
  expect(existsSync(film)).toBe(false);
});

test('keeps a better copy that has replaced a deleted film while somebody was watching that', async () => {
  await worker.runPurgeOnce();
  const film = file(join(recordings, 'film.mkv'));
  const { registerLocalItem } = await import('../../src/services/library/libraryMaps.js');
  await vi.waitFor(() => expect(Date.now()).toBeGreaterThan(statSync(film).ctimeMs));
  registerLocalItem('film', film);
  const { sendToViewer } = await import('../../src/services/library/hlsCache.js');
  // This transfer ends at once, yet the next pass still skips the film: a viewer counts as present
  // for a while afterwards.
  await sendToViewer('lib', 'film', async () => {});
  enqueue('film', film);
  expect(await worker.runPurgeOnce()).toMatchObject({ skipped: 1 });
  await delay(20);
  // The new file has the same path, content and size, so only its later time tells it from the one
  // that was registered.
  file(film);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 100_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await worker.runPurgeOnce()).toMatchObject({ confirmed: 1 });
  expect(existsSync(film)).toBe(true);
});

test('does nothing when the account has no library, or the backend is away or sends nonsense', async () => {
  // A 404, a lost connection and a body whose items are no list must all end the pass with zero
  // counts, not with a rejection.
  for (const fault of [{ status: 404 }, 'down', { body: { items: 'none' } }] as const) {
    backend.setFault('GET /api/library/purge-pending', fault);
    expect(await worker.runPurgeOnce()).toEqual({ confirmed: 0, refused: 0, skipped: 0, failed: 0 });
  }
});
