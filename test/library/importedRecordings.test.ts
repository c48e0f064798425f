/*
 * Checks which files count as the household's own recordings, and how they are found again by id.
 * An import record is what turns a file into an own recording. Each test starts with an empty
 * record folder and a new household, then imports the module, which holds the records in memory
 * and writes them to JSON files. A restart drops that memory, so the last test sees only what the
 * files preserved.
 */
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ImportRecord } from '../../src/services/library/importedRecordings.js';
import type { LibraryHousehold } from './libraryHousehold.js';
import { startLibraryHousehold } from './libraryHousehold.js';

const imports = join(homedir(), 'Trevik', '.cache', 'library-imports');
let home: LibraryHousehold;
/**
 * Only the type is used here. The module itself is imported once the household is running, and
 * again after a restart, because the old object would keep its memory.
 */
let recordings: typeof import('../../src/services/library/importedRecordings.js');

beforeEach(async () => {
  rmSync(imports, { recursive: true, force: true });
  home = await startLibraryHousehold();
  recordings = await import('../../src/services/library/importedRecordings.js');
  await recordings.readImportedRecordings();
});
afterEach(() => home.close());

/**
 * Version 1 is the one that is accepted. `item_id` is the same in all records, so tests tell them
 * apart by schedule, recording id and path.
 */
function record(schedule_id: string, path: string, recording_id = 'r-1'): ImportRecord {
  return {
    ...{ version: 1, schedule_id, recording_id, source_path: path, real_path: path, item_id: 'i-1' },
    ...{ program_title: 'News', channel_number: '7.1', imported_at: new Date().toISOString() },
  };
}

/**
 * Creates the parent folders too, so that a test can name a nested file directly.
 */
function file(...names: string[]): string {
  const path = join(home.root, ...names);
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, 'video');
  return path;
}

test('accepts only imported recordings, also through a link and after they were moved and linked at their old path', async () => {
  const [news, neighbour] = [file('tv', 'News.ts'), file('tv', 'Diary.ts')];
  expect(await recordings.assertOwnRecording(news)).toBeNull();
  recordings.saveImportRecord(record('s-1', news));
  symlinkSync(news, join(home.root, 'link.ts'));
  expect(await recordings.assertOwnRecording(news)).toBe(news);
  expect(await recordings.assertOwnRecording(join(home.root, 'link.ts'))).toBe(news);
  // The record covers one file. Neither its neighbour nor the folder around them becomes
  // acceptable through it.
  expect(await recordings.assertOwnRecording(neighbour)).toBeNull();
  expect(await recordings.assertOwnRecording(join(home.root, 'tv'))).toBeNull();

  renameSync(join(home.root, 'tv'), join(home.root, 'moved'));
  // The record still names the old path, but nothing is there now. Once a link leads from it to
  // the new place, the answer is the real path, not the recorded one.
  expect(await recordings.assertOwnRecording(news)).toBeNull();
  symlinkSync(join(home.root, 'moved'), join(home.root, 'tv'));
  expect(await recordings.assertOwnRecording(news)).toBe(join(home.root, 'moved', 'News.ts'));
});

test('finds a recording by its id in the recordings folder, and an imported one after that folder was changed', async () => {
  const { getRecordingsDir, setRecordingsDir } = await import('../../src/services/core/recordingsDir.js');
  const old = await getRecordingsDir();
  const [news, diary] = [join(old, 'News.ts'), join(old, 'Diary.ts')];
  for (const path of [news, diary]) writeFileSync(path, 'video');
  recordings.saveImportRecord(record('s-1', news, 'aaaaaaaa'));
  // In the recordings folder a recording is found by the name `<id>.ts`, and the answer is the
  // path of that link rather than its target.
  for (const [id, path] of Object.entries({ aaaaaaaa: news, bbbbbbbb: diary }))
    symlinkSync(path, join(old, `${id}.ts`));
  expect(await recordings.findRecording('aaaaaaaa')).toBe(join(old, 'aaaaaaaa.ts'));
  expect(await recordings.findRecording('bbbbbbbb')).toBe(join(old, 'bbbbbbbb.ts'));

  await setRecordingsDir(join(home.root, 'new'));
  // The new folder has no links, so only the import record still leads to a file, and the answer
  // is its source path. The other recording has no record and is lost.
  expect(await recordings.findRecording('aaaaaaaa')).toBe(news);
  expect(await recordings.findRecording('bbbbbbbb')).toBeNull();
  // A record without its file is not enough for an answer.
  rmSync(news);
  expect(await recordings.findRecording('aaaaaaaa')).toBeNull();
});

test('keeps records after a restart, and ignores invalid record files', async () => {
  const [news, film] = [file('News.ts'), file('Film.ts')];
  recordings.saveImportRecord(record('a/b', news));
  recordings.saveImportRecord(record('a/b', film, 'r-2')); // the rest of an interrupted programme
  // The slash cannot be part of a file name and becomes `_`. The second recording of the same
  // schedule gets its id as a suffix instead of overwriting the first. The files are awaited
  // because a restart would lose whatever is not yet written.
  await vi.waitFor(() => expect(readdirSync(imports).sort()).toEqual(['a_b-r-2.json', 'a_b.json']));
  writeFileSync(join(imports, 'torn.json'), '{"version": 1');
  writeFileSync(join(imports, 'old.json'), JSON.stringify({ ...record('old', film), version: 0 }));
  await home.restart();
  recordings = await import('../../src/services/library/importedRecordings.js');
  expect(await recordings.assertOwnRecording(news)).toBe(news);
  const paths = recordings.loadImportedRecordings().map(({ source_path }) => source_path);
  // Both records of the schedule survive, while the torn file and the one with version 0 are
  // skipped without spoiling the rest.
  expect(paths.sort()).toEqual([film, news]);
});
