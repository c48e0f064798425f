/*
 * Checks the list of recent recordings and their posters against files on disk, outcomes emitted
 * through the recorder's state module, and library items in a test backend. The list joins two
 * sources: the files in the recordings folder and a ledger of outcomes. Calling restart() within a
 * test reloads the modules, so that what was kept only in their memory is lost and the ledger has
 * to supply it.
 */
import { mkdirSync, readFileSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { RecordingOutcome } from '../../src/services/recording/outcome.js';
import { createFakeShell } from '../../src/shell/fake.js';

let backend: Backend;
let recent: typeof import('../../src/services/library/recentRecordings.js');
let posters: typeof import('../../src/services/library/posters.js');
let recordings: string;
let report: (outcome: Partial<RecordingOutcome>) => void;
const desktop = createFakeShell();

beforeEach(async () => {
  backend = await startBackend();
  process.env.BACKEND_URL = backend.url;
  await backend.session.signIn(desktop.keychain);
  await restart();
});
afterEach(() => backend.close());

/**
 * Also renews report, because emit belongs to the modules just loaded; the old function would
 * reach only listeners of the discarded ones.
 */
async function restart(): Promise<void> {
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  recent = await import('../../src/services/library/recentRecordings.js');
  posters = await import('../../src/services/library/posters.js');
  recordings = await (await import('../../src/services/core/recordingsDir.js')).getRecordingsDir();
  recent.startRecentRecordings();
  const { emit } = await import('../../src/services/recording/recorder/state.js');
  report = (outcome) =>
    emit('outcome', {
      recordingId: 'r',
      scheduleId: 's',
      title: 'Show',
      channelNumber: '5.1',
      startedAtMs: 0,
      filePath: join(recordings, 'none.ts'),
      result: 'completed',
      durationSec: 60,
      sizeBytes: 5e6,
      willBeRetried: false,
      ...outcome,
    });
}

function file(name: string, sizeBytes: number, atMs: number): string {
  const path = join(recordings, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
  // Sets the size without writing the data, so that 3e9 bytes take hardly any time.
  truncateSync(path, sizeBytes);
  utimesSync(path, atMs / 1000, atMs / 1000);
  return path;
}

test('lists the files on disk, corrected by the outcomes from the recorder', async () => {
  file('Show/2030-01-01 - Show - S02E05 - Pilot.ts', 3e9, 1000);
  file('2030-01-02 - Film.ts', 1000, 2000);
  const cut = file('Show/2030-01-03 - Show - S02E06.ts', 2e9, 3000);
  // The title and the partial result come from this outcome, but the size comes from the disk: 2.0
  // GB, not 1 byte.
  report({ filePath: cut, title: 'The Show', result: 'partial', startedAtMs: 4000, sizeBytes: 1 });
  report({
    filePath: join(recordings, 'deleted.ts'),
    title: 'Dud',
    result: 'failed',
    startedAtMs: 5000,
    sizeBytes: 0,
  });
  // toMatchObject also compares the lengths of arrays, so the four expected entries prove that
  // this prevented recording is not listed.
  report({ result: 'prevented', startedAtMs: 6000 });
  // Newest first: 5000, 4000, 2000 and 1000 ms. The film of 1000 bytes counts as failed although
  // no outcome says so.
  const expected = [
    { title: 'Dud', failed: true, sizeText: '0 MB', isOnDisk: false },
    { title: 'The Show', partial: true, failed: false, sizeText: '2.0 GB', isOnDisk: true },
    { title: '2030-01-02 - Film', failed: true, sizeText: '1 KB' },
    { title: 'Show', episodeTitle: 'Pilot', failed: false, sizeText: '3.0 GB' },
  ];
  expect(await recent.getRecentRecordings()).toMatchObject(expected);
  await restart();
  expect(await recent.getRecentRecordings(2)).toMatchObject(expected.slice(0, 2));

  // These 21 outcomes alone exceed the limit of 20. They all start at 0 ms, so the ledger is in
  // order of arrival, with number 20 first.
  for (let i = 0; i < 21; i += 1) report({ filePath: `/tv/${i}.ts`, recordingId: String(i) });
  const ledger = JSON.parse(readFileSync(join(homedir(), '.trevik', 'recent-recordings.json'), 'utf8'));
  expect(ledger).toHaveLength(20);
  expect(ledger[0].recordingId).toBe('20');
});

test('takes posters from the library, only from the image service, and keeps them while the backend is away', async () => {
  const real = file('Posters/a.ts', 2e6, 1000);
  const link = join(homedir(), 'linked');
  symlinkSync(recordings, link);
  const poster = (source_path: string, poster_url: string) =>
    backend.libraryItems.items.push({ id: source_path, source_path, poster_url, agent_id: 'device-of-ann' });
  poster(real, 'https://posters.film-database.invalid/t/p/original/a.jpg');
  poster('/tv/b.ts', 'https://elsewhere.example/t/p/w500/b.jpg');
  poster('/tv/c.ts', 'http://posters.film-database.invalid/t/p/w500/c.jpg');
  // With the three items above, number 299 is the 300th item and number 300 the 301st, which is
  // one more than gets a poster.
  for (let i = 3; i < 301; i += 1)
    poster(`/tv/${i}.ts`, 'https://posters.film-database.invalid/t/p/w500/n.jpg');

  await posters.refreshArtwork();
  const known = () =>
    Promise.all(
      [real, join(link, 'Posters', 'a.ts'), '/tv/b.ts', '/tv/c.ts', '/tv/299.ts', '/tv/300.ts'].map(
        posters.getPosterFor,
      ),
    );
  // The size part of the address, be it original or w500, is replaced by w92.
  const small = 'https://posters.film-database.invalid/t/p/w92/a.jpg';
  const expected = [
    small,
    small,
    undefined,
    undefined,
    'https://posters.film-database.invalid/t/p/w92/n.jpg',
    undefined,
  ];
  expect(await known()).toEqual(expected);
  const listed = await recent.getRecentRecordings(100);
  expect(listed.find((entry) => entry.filePath === real)?.posterUrl).toBe(small);

  backend.setFault('*', 'down');
  // A failed refresh must neither reject nor empty the known posters.
  await posters.refreshArtwork();
  expect(await known()).toEqual(expected);
});
