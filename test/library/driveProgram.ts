/** Scans folders on drives that are unplugged before and during scans, and prints the library's items after each scan. */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ScanState } from '../../src/services/library/libraryScanner.js';
import { startLibraryHousehold } from './libraryHousehold.js';

/**
 * Throws when the program fails, so a mount that did not work ends the whole run.
 */
const run = (program: string, ...args: string[]) => void execFileSync(program, args);
const home = await startLibraryHousehold('/');
const share = `${process.env.HOME}/Videos/share`;
const scanner = await import('../../src/services/library/libraryScanner.js');

/** The first drive contains a library folder, the others are mounted inside library folders. */
const drives = {
  '/media/.drives/one': '/media/ann/one',
  '/media/.drives/two': '/media/bob/two',
  '/media/.drives/three': share,
};
// Each drive stays mounted below /media/.drives all the time. Plugging in and pulling out only
// adds or removes a second view of it, so its films survive.
for (const [drive, plugged] of Object.entries(drives)) {
  for (const folder of [drive, plugged]) mkdirSync(folder, { recursive: true });
  run('mount', '-t', 'tmpfs', 'drive', drive);
}
const plugIn = () => {
  for (const [drive, at] of Object.entries(drives)) run('mount', '--bind', drive, at);
};
/**
 * With -l, a drive disappears at once even while the scan has files open on it. A plain umount
 * would refuse.
 */
const pullOut = () => {
  for (const at of Object.values(drives)) run('umount', '-l', at);
};

function print(title: string): void {
  // The rows start with the path, so sorting them makes the output independent of the order in
  // which items were stored.
  const rows = home.backend.libraryItems.items.map(({ id, source_path, duration_seconds, subtitles }) => [
    ...[source_path, id, duration_seconds],
    ...(subtitles ?? []).map((subtitle) => subtitle.id),
  ]);
  process.stdout.write(`${JSON.stringify({ title, notice: home.lastNotice(), rows: rows.sort() })}\n`);
}

async function scanAndPullOut(when: (state: ScanState) => boolean): Promise<void> {
  const stopListening = scanner.onScanStateChange((state) => {
    if (!when(state)) return;
    // Stops listening first, because a second matching state would unmount again, which fails when
    // nothing is mounted.
    stopListening();
    pullOut();
  });
  await home.scan();
}

plugIn();
for (const folder of ['/media/ann/one/Films', '/media/bob', dirname(share)]) await home.addFolder(folder);
for (const folder of ['/media/ann/one/Films', '/media/bob/two', share]) {
  for (const name of ['A', 'B']) home.addFilm(`${folder}/${name}.mkv`);
  home.addFile(`${folder}/A.en.srt`, 'subtitle');
}
// The films are known by now but not yet measured, so their durations are still null.
await scanAndPullOut(({ phase }) => phase === 'probing');
print('first scan, pulled out while it probed');
plugIn();
await home.scan();
print('whole');
pullOut();
await home.scan();
print('away');
// The mount point is no longer empty, so emptiness alone cannot reveal that the drive is missing.
home.addFile(`${share}/download.txt`, 'saved into the empty mount point');
for (const title of ['away, with a file in its mount point', 'still away']) {
  await home.scan();
  print(title);
}
for (const at of Object.values(drives)) run('mount', '-t', 'tmpfs', 'empty', at);
await home.scan();
print('the server shares the folders without their disks');
pullOut();
const systemDisk = '/media/.drives/system';
mkdirSync(systemDisk);
// The device is only a label here: tmpfs touches no disk, but the mount table shows the name of
// one.
run('mount', '-t', 'tmpfs', '/dev/sda1', systemDisk);
mkdirSync(`${systemDisk}/empty`);
for (const at of Object.values(drives)) run('mount', '--bind', `${systemDisk}/empty`, at);
await home.scan();
print('a container gets the folders without their disks');
pullOut();
plugIn();
for (const phase of ['walking', 'subtitling', 'deleting'] as const) {
  await scanAndPullOut(
    (state) => state.phase === phase && (state.phase !== 'walking' || state.discovered > 0),
  );
  print(`pulled out while ${phase}`);
  plugIn();
}
await home.scan();
print('back again');

const [drive = ''] = Object.keys(drives).filter((folder) => folder.endsWith('three'));
pullOut();
// The drives are out, so this writes into the plain folder beneath the mount point.
run('cp', '-r', `${drive}/.`, share);
await home.scan();
print('the films of a drive copied to its mount point');
rmSync(`${share}/B.mkv`);
await home.scan();
print('one of the copies deleted');
// This mount hides the copies. Unlike the empty folders above, it is a whole disk with a device
// name, so its missing films count as deleted.
run('mount', '-t', 'tmpfs', '/dev/sdb1', share);
await home.scan();
print('all films on a disk deleted');

/** Replaces the drive at the mount point with the one that has this UUID, as udev reports it. */
function plugInUsb(uuid: string): void {
  // Something must be mounted at the share already. On the first call that is the empty disk from
  // the step before.
  run('umount', share);
  const drive = `/media/.drives/${uuid}`;
  // A known UUID gets its old drive back, with the films it had. Both drives have the same device
  // name, so only the UUID tells them apart.
  if (!existsSync(drive)) {
    mkdirSync(drive);
    run('mount', '-t', 'tmpfs', '/dev/sdb1', drive);
    const { dev } = statSync(drive);
    // Linux splits the minor number: its low 8 bits come first, and the higher ones start at bit
    // 20. For 300, dev is 1048620; 1048620 & 0xff gives 44, the shifted part gives 256, and
    // together they are 300 again. The major number of a tmpfs is 0.
    reportUuid(`0:${(dev & 0xff) | ((dev >>> 12) & ~0xff)}`, uuid);
  }
  run('mount', '--bind', drive, share);
}
function reportUuid(device: string, uuid: string): void {
  writeFileSync(`/run/udev/data/b${device}`, `E:ID_FS_TYPE=exfat\nE:ID_FS_UUID=${uuid}\n`);
}
mkdirSync('/run/udev/data', { recursive: true });
for (const [uuid, film] of [
  ['1A2B-3C4D', 'Holiday.mkv'],
  ['5E6F-7A8B', 'Wedding.mkv'],
] as const) {
  plugInUsb(uuid);
  home.addFilm(`${share}/${film}`);
  await home.scan();
}
plugInUsb('1A2B-3C4D');
// Holiday is really deleted, but Wedding is only on the other drive. The scan cannot tell the two
// cases apart and keeps both items.
rmSync(`${share}/Holiday.mkv`);
home.addFilm(`${share}/Christmas.mkv`);
await home.scan();
print('two USB drives by turns at one mount point');
const { now } = Date;
// Moves the clock 366 days ahead for the rest of the program, so the other drive has been away for
// over a year.
Date.now = () => now() + 366 * 24 * 3_600_000;
await home.scan();
print('only one of them for a year');

const btrfs = join(dirname(share), 'btrfs');
mkdirSync(btrfs);
// Every computer has these devices. With btrfs, the number of the mounted disk is another one.
for (const [name, device] of [
  ['/dev/null', '1:3'],
  ['/dev/zero', '1:5'],
] as const) {
  // Both rounds report the same UUID under different devices. The second disk lacks Deleted.mkv,
  // so its item must go although the name of the disk has changed.
  reportUuid(device, '9C0D-1E2F');
  run('mount', '-t', 'tmpfs', name, btrfs);
  home.addFilm(`${btrfs}/Film.mkv`);
  if (device === '1:3') home.addFilm(`${btrfs}/Deleted.mkv`);
  await home.scan();
  run('umount', '-l', btrfs);
}
print('a film deleted on a disk that has got another name');
await home.close();
process.exit(0);
