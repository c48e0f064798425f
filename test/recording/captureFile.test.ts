/*
 * Checks how captures get their file names and how a second, flat name beside the show folders
 * leads to them. The tests work on real files and links in one temporary folder that they share,
 * so a file left by one test is still there for the next. Claims are held by the module itself as
 * well as shown by files on disk, which is why some tests release a claim and others load a second
 * copy of the module.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import {
  claimCapturePath,
  ensureFlatSymlink,
  flatLinkPathOf,
  followOldLink,
  releaseCapturePath,
} from '../../src/services/recording/captureFile.js';

const root = mkdtempSync(join(process.env.HOME ?? '', 'tv-'));

test('gives every capture a path that no file and no other capture uses, also through another path of the folder', async () => {
  mkdirSync(join(root, 'News'));
  symlinkSync('News', join(root, 'For Ann'));
  const claim = (folder: string, title: string) => {
    const parts = { date: 'DAY', title, season: null, episode: null, episodeTitle: null };
    return claimCapturePath(join(root, folder), parts);
  };
  const first = await claim('News', 'News');
  const others = [await claim('News', 'News'), await claim('For Ann', 'NEWS')];
  // 'For Ann' is a link to 'News', and 'NEWS' differs only in case, so all three compete for one
  // name and the numbers run on to (3).
  expect([first, ...others].map((path) => basename(path))).toEqual([
    'DAY - News.ts',
    'DAY - News (2).ts',
    'DAY - NEWS (3).ts',
  ]);
  releaseCapturePath(first);
  // Nothing was written under the released name, so it is free again.
  expect(await claim('News', 'News')).toBe(first);
  writeFileSync(first, '');
  releaseCapturePath(first);
  // The plain name is now taken by a file, and (2) and (3) are still claimed, which leaves (4).
  expect(basename(await claim('News', 'News'))).toBe('DAY - News (4).ts');
  // Claims made at the same time must not see the same name as free, even through the link.
  const atOnce = await Promise.all(['News', 'For Ann', 'News'].map((folder) => claim(folder, 'Film')));
  expect(new Set(atOnce).size).toBe(3);
});

test('two computers that record the same channel from the web into one folder choose different names', async () => {
  const parts = { date: 'DAY', title: 'Web show', season: null, episode: null, episodeTitle: null };
  // The second copy of the module knows nothing of the claims in the first, just as another
  // computer would not.
  vi.resetModules();
  const other = await import('../../src/services/recording/captureFile.js');
  const claims = [claimCapturePath(root, parts, true), other.claimCapturePath(root, parts, true)];
  // Either copy may win the plain name. Sorting puts ' (2).ts' before '.ts', because a space sorts
  // before a dot, so the expectation below swaps the two.
  const [first = '', second = ''] = (await Promise.all(claims)).sort();
  expect([second, first].map((path) => basename(path))).toEqual([
    'DAY - Web show.ts',
    'DAY - Web show (2).ts',
  ]);
});

test('rejects ids that would lead out of the folder', () => {
  // Only a plain id becomes a path; a separator or '..' gives null.
  expect(['r-1', '../r-1', 'a/b', '..'].map((id) => flatLinkPathOf('/tv', id))).toEqual([
    '/tv/r-1.ts',
    ...[null, null, null],
  ]);
});

test.each([
  ['linux', 'the same drive', root, true],
  ['win32', 'the same drive', root, false],
  ['win32', 'another drive', '/dev/shm', true],
])('on %s, creates a second name for a capture on %s', async (platform, _, folder, isSymlink) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform as NodeJS.Platform);
  const dir = mkdtempSync(join(folder, 'drive-'));
  const [file, link] = [join(dir, 'a.ts'), join(root, 'r-1.ts')];
  writeFileSync(file, 'new');
  rmSync(link, { force: true });
  symlinkSync('gone', link); // a broken link
  await ensureFlatSymlink(file, link);
  expect(lstatSync(link).isSymbolicLink()).toBe(isSymlink);
  // `statSync` follows links, so equal inodes prove that either kind of name leads to the capture.
  expect(statSync(link).ino).toBe(statSync(file).ino);
  rmSync(dir, { recursive: true });
  // A hard link keeps the data after the capture's folder is deleted, while a symlink now leads
  // nowhere, and `existsSync` reports false for it.
  expect(existsSync(link)).toBe(!isSymlink);
});

test.each([
  ['finds the file when the drive had another path', '/media/old/News.ts', true],
  ['finds no file of the same name when its own was deleted', join(root, 'For Bob', 'News.ts'), false],
])('with the second name of an earlier version, %s', async (_, target, isFound) => {
  const [file, link] = [join(root, 'News.ts'), join(root, 'r-old.ts')];
  writeFileSync(file, '');
  rmSync(link, { force: true });
  symlinkSync(target, link);
  // Neither target exists. A path from elsewhere is matched by file name beside the link, but a
  // target in a subfolder of this root is not replaced by another 'News.ts'.
  expect(await followOldLink(link)).toBe(isFound ? file : null);
});
