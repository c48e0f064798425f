import { execFile } from 'node:child_process';
import { lookup } from 'node:dns/promises';
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import * as direct from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import * as drives from '../../src/services/core/drives.js';
import { deleteFolder } from '../../src/services/core/folderDeletion.js';
import { orNull } from '../../src/util/orNull.js';
import { until } from '../household.js';
import type { TestDrive } from '../silentDrive.js';
import { canMountDrives, mountDrive } from '../silentDrive.js';

const FILM = Buffer.alloc(5_000_000, 'a film');
const home = homedir();
const nas = join(home, 'nas');
const usb = join(nas, 'usb');
const temporary = join(home, 'tmp');
/** Drives that only one test uses. They are mounted all the time, so that no other drive has their device numbers. */
const [idle, healthy] = [join(home, 'idle'), join(home, 'healthy')];
let nasDrive: TestDrive;
let usbDrive: TestDrive;
let idleDrive: TestDrive;
let healthyDrive: TestDrive;

beforeAll(async () => {
  if (!canMountDrives()) return;
  nasDrive = await mountDrive(nas);
  usbDrive = await mountDrive(usb, '/dev/sdb1');
  idleDrive = await mountDrive(idle);
  healthyDrive = await mountDrive(healthy);
  process.env.TMPDIR = temporary;
  mkdirSync(temporary);
  for (const folder of [home, nasDrive.inside, usbDrive.inside]) {
    mkdirSync(join(folder, 'Films'));
    writeFileSync(join(folder, 'Films/film.mkv'), FILM);
  }
});
afterAll(() => {
  usbDrive?.unplug();
  nasDrive?.unplug();
  idleDrive?.unplug();
  healthyDrive?.unplug();
});

/** Reads the given part of a file in pieces, at most `pieces`. */
async function readPart(path: string, first: number, length: number, pieces = Infinity): Promise<Buffer> {
  const file = await drives.openFile(path);
  const read: Buffer[] = [];
  try {
    await file.copy(first, length, async (piece) => read.push(Buffer.from(piece)) < pieces);
  } finally {
    await file.close();
  }
  return Buffer.concat(read);
}

test.runIf(canMountDrives())('does on a drive what node:fs/promises does', async () => {
  const at = (name: string) => join(nas, 'Films', name);
  await drives.mkdir(at('New/Kids'), { recursive: true });
  await drives.writeFile(at('New/a.nfo'), 'text');
  await drives.symlink('../film.mkv', at('New/link.mkv'));
  await drives.rename(at('New/a.nfo'), at('New/b.nfo'));
  await drives.utimes(at('New/b.nfo'), 1000, 2000);

  const stats = await drives.lstat(at('New/link.mkv'), { bigint: true });
  expect(stats).toEqual(await direct.lstat(at('New/link.mkv'), { bigint: true }));
  expect([stats.isSymbolicLink(), (await drives.stat(at('New/link.mkv'))).isFile()]).toEqual([true, true]);
  expect(await drives.readdir(at('New'))).toEqual(await direct.readdir(at('New')));
  const entries = await drives.readdir(at('New'), { withFileTypes: true });
  expect(
    entries.map((entry) => [entry.name, entry.isFile(), entry.isDirectory(), entry.isSymbolicLink()]).sort(),
  ).toEqual([
    ['Kids', false, true, false],
    ['b.nfo', true, false, false],
    ['link.mkv', false, false, true],
  ]);
  expect(await drives.readFile(at('New/b.nfo'), 'utf8')).toBe('text');
  expect((await drives.readFile(at('film.mkv'))).equals(FILM)).toBe(true);
  expect(await drives.realpath(at('New/link.mkv'))).toBe(at('film.mkv'));
  expect(await drives.statfs(nas)).toMatchObject({ type: (await direct.statfs(nas)).type });

  await drives.rm(at('New'), { recursive: true });
  expect(await drives.exists(at('New'))).toBe(false);
  await expect(drives.stat(at('New'))).rejects.toMatchObject({ code: 'ENOENT' });
  await expect(drives.rename(at('film.mkv'), join(home, 'film.mkv'))).rejects.toMatchObject({
    code: 'EXDEV',
  });
});

test.runIf(canMountDrives())('finds a file behind links that lead from drive to drive', async () => {
  symlinkSync(join(nas, 'to usb'), join(home, 'to nas'));
  symlinkSync(join(usb, 'Films'), join(nasDrive.inside, 'to usb'));
  symlinkSync(join(home, 'Films/film.mkv'), join(usbDrive.inside, 'Films/home.mkv'));
  writeFileSync(join(usbDrive.inside, 'Films/only here'), '');
  expect(await drives.readdir(join(home, 'to nas'))).toContain('only here');
  expect(await drives.realpath(join(home, 'to nas/home.mkv'))).toBe(join(home, 'Films/film.mkv'));
  expect(await drives.readlink(join(home, 'to nas'))).toBe(join(nas, 'to usb'));
  nasDrive.silence();
  onTestFinished(() => nasDrive.wake());
  const waiting = drives.readdir(join(home, 'to nas'));
  expect(await drives.readlink(join(home, 'to nas'))).toBe(join(nas, 'to usb'));
  nasDrive.wake();
  expect(await waiting).toContain('only here');
});

test.runIf(canMountDrives())(
  'finds the files of a drive in the moment after it was mounted or unmounted',
  async () => {
    vi.useFakeTimers({ toFake: ['performance'] }); // no time passes for the agent by itself
    onTestFinished(() => void vi.useRealTimers());
    const disk = join(nas, 'disk');
    mkdirSync(disk);
    expect(await drives.readdir(disk)).toEqual([]);
    const drive = await mountDrive(disk);
    writeFileSync(join(drive.inside, 'film'), '');
    expect(await drives.readdir(disk)).toEqual(['film']);
    vi.advanceTimersByTime(1000);
    expect(await drives.readdir(disk)).toEqual(['film']);
    drive.unplug();
    expect(await drives.readdir(disk)).toEqual([]);
  },
);

test.runIf(canMountDrives()).each([
  ["the agent's own disk", home],
  ['a drive', nas],
])('sends parts of a file on %s', async (_, folder) => {
  const film = join(folder, 'Films/film.mkv');
  expect((await readPart(film, 0, FILM.length)).equals(FILM)).toBe(true);
  const middle = await readPart(film, 1_234_567, 3_000_000);
  expect(middle.equals(FILM.subarray(1_234_567, 4_234_567))).toBe(true);
  expect((await readPart(film, 0, FILM.length, 1)).length).toBeLessThan(FILM.length);
  await expect(readPart(film, 4_000_000, 2_000_000)).rejects.toThrow('1000000 bytes are missing');
  await expect(drives.openFile(folder)).rejects.toThrow('is not a file');
});

test.runIf(canMountDrives()).each([
  ["the agent's own disk", home],
  ['a drive', nas],
])('while a large folder on %s is being deleted, other calls there do not wait for it', async (_, folder) => {
  const stream = join(folder, 'stream');
  mkdirSync(stream);
  for (let n = 0; n < 500; n += 1) writeFileSync(join(stream, `${n}.ts`), '');
  const deletion = deleteFolder(stream);
  await until(() => readdirSync(stream).length < 500);
  await drives.stat(join(folder, 'Films'));
  expect(readdirSync(stream).length).toBeGreaterThan(250);
  await deletion;
  expect(readdirSync(folder)).not.toContain('stream');
});

test.runIf(canMountDrives())(
  'plays films from a drive after somebody has emptied the temporary folder',
  async () => {
    const film = join(nas, 'Films/film.mkv');
    await readPart(film, 0, 1);
    for (const name of readdirSync(temporary)) rmSync(join(temporary, name), { recursive: true });
    expect((await readPart(film, 0, FILM.length)).equals(FILM)).toBe(true);
  },
);

test.runIf(canMountDrives())(
  'a silent drive delays only what is asked of it, until it answers again',
  async () => {
    const film = await drives.openFile(join(nas, 'Films/film.mkv'));
    nasDrive.silence();
    onTestFinished(() => nasDrive.wake());
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const pieces: number[] = [];
    const playing = film.copy(0, FILM.length, async ({ length }) => pieces.push(length) > 0);
    const asked = Array.from({ length: 20 }, (_, n) =>
      drives.stat(join(nas, `${n}`)).catch((error) => error),
    );

    const file = direct.readFile(join(home, 'Films/film.mkv'));
    await Promise.all([file, lookup('localhost'), promisify(execFile)('true')]);
    await vi.advanceTimersByTimeAsync(drives.DRIVE_ANSWER_LIMIT_MS);
    for (const error of await Promise.all(asked)) expect(error).toBeInstanceOf(drives.DriveSilentError);
    await expect(drives.exists(nas)).rejects.toThrow(`${nas} does not answer`);

    vi.useRealTimers();
    nasDrive.wake();
    await vi.waitFor(() => drives.stat(nas));
    await playing;
    expect(pieces.reduce((sum, bytes) => sum + bytes)).toBe(FILM.length);
    await film.close();
  },
);

test.runIf(canMountDrives())(
  'what waited for a silent drive is not written into its empty mount point when the drive is unplugged',
  async () => {
    const point = join(home, 'pulled out');
    const drive = await mountDrive(point);
    await drives.stat(point);
    drive.silence();
    // More than the drive's process does at the same time.
    const written = Array.from({ length: 40 }, (_, n) =>
      n % 2 === 0
        ? drives.mkdir(join(point, `Shows/${n}`), { recursive: true })
        : drives.writeFile(join(point, `${n}.ts`), 'recording'),
    );
    const results = Promise.allSettled(written);
    await setTimeout(500); // until they have reached the drive
    drive.unplug();
    expect(new Set((await results).map(({ status }) => status))).toEqual(new Set(['rejected']));
    expect(readdirSync(point)).toEqual([]);
  },
);

test.runIf(canMountDrives())('reads a drive while there is no space for temporary files', async () => {
  vi.stubEnv('TMPDIR', '/dev/full');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await drives.readdir(healthy)).toEqual([]);
});

test.runIf(canMountDrives())(
  'names the drive that does not answer, even if it has the device number of one that was unplugged',
  async () => {
    const [old, next] = [join(home, 'old'), join(home, 'next')];
    const unplugged = await mountDrive(old);
    await drives.stat(old);
    unplugged.unplug();
    const drive = await mountDrive(next);
    drive.silence();
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => {
      vi.useRealTimers();
      drive.wake();
      drive.unplug();
    });
    const answer = expect(drives.stat(next)).rejects.toThrow(`${next} does not answer`);
    await until(() => vi.getTimerCount() > 0);
    await vi.advanceTimersByTimeAsync(drives.DRIVE_ANSWER_LIMIT_MS);
    await answer;
  },
);

test.runIf(canMountDrives())(
  'ends the process of a drive that has been idle for five minutes, and starts another one when necessary, even after an update of Node.js',
  async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const others = driveProcesses();
    await drives.stat(idle);
    const [started] = driveProcesses().filter((pid) => !others.includes(pid));
    expect(started).toBeDefined();
    process.kill(Number(started), 'SIGTERM'); // the end of a session sends this to all processes, but recordings still end
    const file = await drives.openFile(join(idle, 'film')).catch(() => null);
    expect(file).toBeNull();
    expect(driveProcesses()).toContain(started);

    await vi.advanceTimersByTimeAsync(5 * 60_000);
    await until(() => !driveProcesses().includes(started ?? ''));
    const { execPath } = process;
    process.execPath = '/deleted/by/an/update/node';
    onTestFinished(() => void Object.assign(process, { execPath }));
    await drives.stat(idle);
    expect(driveProcesses().length).toBe(others.length + 1);
  },
);

/** Returns the ids of the processes that this one has started for drives. */
function driveProcesses(): string[] {
  const children = readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8').trim().split(' ');
  const commandOf = (pid: string) => orNull(() => readFileSync(`/proc/${pid}/cmdline`, 'utf8')) ?? '';
  return children.filter((pid) => commandOf(pid).includes('driveProcess'));
}
