import { existsSync, mkdtempSync, realpathSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { claimCapturePath } from '../../src/services/recording/captureFile.js';
import { resolveCaptureDir } from '../../src/services/recording/recordingFolders.js';

/** Converts the path of each call into the one that the simulated drive uses, or throws. */
const drive = vi.hoisted(() => ({ take: (path: string) => path }));

vi.mock('../../src/services/core/drives.js', async (load) => {
  const drives = await load<typeof import('../../src/services/core/drives.js')>();
  const { mkdir, stat, exists } = drives;
  return {
    ...drives,
    mkdir: async (path: string, options: { recursive: true }) => mkdir(drive.take(path), options),
    stat: async (path: string) => stat(drive.take(path)),
    exists: async (path: string) => exists(drive.take(path)),
  };
});

const ntfs = (path: string) => {
  if (/[. ]$|\/con$/i.test(path)) throw Object.assign(new Error('refused'), { code: 'EINVAL' });
  return path;
};
const fat = (path: string) => path.replace(/\.+$/, '');
const encrypted = (path: string) => {
  if (Buffer.byteLength(basename(path)) > 143) throw new Error('ENAMETOOLONG');
  return path;
};
const disk = (path: string) => path;

test.each([
  ['a disk of this computer', disk, 'S.W.A.T.', 'S.W.A.T.'],
  ['NTFS', ntfs, 'S.W.A.T.', 'S.W.A.T'],
  ['NTFS', ntfs, 'Con', 'Con_'],
  ['NTFS', ntfs, 'Dr. Who', 'Dr. Who'],
  ['FAT', fat, 'S.W.A.T.', 'S.W.A.T'],
  ['an encrypted folder', encrypted, 'é'.repeat(100), 'é'.repeat(71)],
  ['an encrypted folder', encrypted, 'What If...', 'What If...'],
])('on %s, records the show "%s" into the folder "%s"', async (_, take, title, folder) => {
  const root = realpathSync(mkdtempSync(join(process.env.HOME ?? '', 'drive-')));
  drive.take = take;
  expect(await resolveCaptureDir(root, null, title)).toMatchObject({ folder, dir: join(root, folder) });
  expect(existsSync(join(root, folder))).toBe(true);
});

test('shortens the titles in a file name only if the drive refuses the whole name', async () => {
  const root = realpathSync(mkdtempSync(join(process.env.HOME ?? '', 'drive-')));
  const parts = { date: '2026-03-14', title: 'News', season: 2, episode: 5, episodeTitle: 'é'.repeat(80) };
  const claim = async () => basename(await claimCapturePath(root, parts));
  drive.take = encrypted;
  expect(await claim()).toBe(`2026-03-14 - News - S02E05 - ${'é'.repeat(55)}.ts`);
  expect(await claim()).toBe(`2026-03-14 - News - S02E05 - ${'é'.repeat(53)} (2).ts`);
  drive.take = disk;
  expect(await claim()).toBe(`2026-03-14 - News - S02E05 - ${parts.episodeTitle}.ts`);
});
