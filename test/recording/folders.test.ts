/*
 * Checks how a requested folder name becomes the folder of a capture, and which folders are
 * offered for choice. Before each test, a new recordings folder is filled with ordinary folders, a
 * file, and links that lead inside, outside, to the root itself or nowhere. `resolveCaptureDir`
 * falls back to the show's folder when it refuses a request, and `listRecordingFolders` has to
 * agree with `checkRequestedFolder`.
 */
import { existsSync, mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  checkRequestedFolder,
  listRecordingFolders,
  resolveCaptureDir,
} from '../../src/services/recording/recordingFolders.js';

let home: string;
let root: string;

beforeEach(() => {
  // The real path is used, so that the expected paths still match if HOME itself leads through a
  // link.
  home = realpathSync(mkdtempSync(join(process.env.HOME ?? '', 'folders-')));
  root = join(home, 'Recordings');
  for (const name of ['Recordings/News', 'Recordings/double  space', 'Recordings/.hidden', 'elsewhere']) {
    mkdirSync(join(home, name), { recursive: true });
  }
  writeFileSync(join(root, 'file'), '');
  symlinkSync(join(home, 'elsewhere'), join(root, 'outside'));
  symlinkSync('News', join(root, 'inside'));
  symlinkSync('.', join(root, 'itself'));
  symlinkSync('gone', join(root, 'broken'));
  symlinkSync('file', join(root, 'to file'));
});

// Null means that the request is accepted. The name of 100 characters takes 300 bytes in UTF-8,
// more than the 255 that Linux file systems commonly allow, so it fails only when the folder is
// created.
test.each([
  ['New one', null],
  ['News', null],
  ['inside', null],
  ['outside', 'Folder is a link to somewhere outside the recordings folder.'],
  ['itself', 'Folder is a link to somewhere outside the recordings folder.'],
  ['broken', 'Folder is a broken link.'],
  ['file', 'A file with that name is in the way.'],
  ['to file', 'A file with that name is in the way.'],
  ['../elsewhere', `A folder name can't contain / \\ : * ? " < > |`],
  ['語'.repeat(100), 'Could not create the folder: ENAMETOOLONG'],
])('the refusal of the requested folder %j is %j', async (requested, refusal) => {
  const choice = await resolveCaptureDir(root, requested, 'A/B');
  // A refusal does not stop the recording: it goes to the show's folder, where the slash of 'A/B'
  // has become a dash.
  const folder = refusal === null ? requested : 'A-B';
  expect(choice).toEqual({ dir: join(root, folder), folder, chosen: refusal === null, refusal });
  expect(existsSync(choice.dir)).toBe(true);
});

test("uses the show's folder without a request, and never a folder outside", async () => {
  expect(await resolveCaptureDir(root, null, 'News')).toMatchObject({
    folder: 'News',
    chosen: false,
    refusal: null,
  });
  // An empty request counts as none, and a show called '..' must not lead to the parent folder.
  expect(await resolveCaptureDir(root, '', '..')).toMatchObject({ dir: join(root, 'Unknown') });
});

test('offers only folders that it would accept', async () => {
  const listing = await listRecordingFolders(root);
  // The hidden folder, the one with two spaces, the file and the links that would be refused are
  // all left out.
  expect(listing).toEqual({
    folders: [{ name: 'inside' }, { name: 'News' }],
    volumePresent: true,
    root,
    separator: '/',
  });
  for (const { name } of listing.folders) expect((await checkRequestedFolder(root, name)).ok).toBe(true);
  // With the volume reported absent, no folders are offered, even though the root still exists
  // here.
  expect(await listRecordingFolders(root, { volumePresent: false })).toMatchObject({ folders: [], root });
  // A root that does not exist gives an empty list, not an error, and does not count as an absent
  // volume.
  expect(await listRecordingFolders(join(root, 'gone'))).toMatchObject({ folders: [], volumePresent: true });
});
