/**
 * The older way to look at drives, for modules that still read them themselves. `driveState.ts` has the same functions, but
 * asynchronous. This module is removed with its last caller.
 */
import { lstatSync, readFileSync, readlinkSync, realpathSync, statSync } from 'node:fs';
import { stat, statfs } from 'node:fs/promises';
import { dirname, join, resolve, win32 } from 'node:path';
import { isInside } from '../../util/isInside.js';
import { busyMs, onDrive } from '../../util/onDrive.js';
import { orNull } from '../../util/orNull.js';
import { settledWithin } from '../../util/settledWithin.js';
import { DRIVE_ANSWER_LIMIT_MS, DriveSilentError, isKnownSilent } from './drives.js';
import { mountOf as mountOfDrive } from './mounts.js';
import { BYTES_PER_GB } from './units.js';

export interface VolumePresence {
  present: boolean;
  /** The mount point or drive letter of the path's drive, or null for the startup disk. */
  volume: string | null;
  /** The real path of the deepest folder in the path that exists. */
  resolvedPath: string | null;
  /** Why the drive is considered absent, or null. */
  reason: string | null;
}

export interface VolumeSpace {
  path: string;
  resolvedPath: string | null;
  volume: string | null;
  volumePresent: boolean;
  reason: string | null;
  availBytes: number;
  totalBytes: number;
  availGb: number;
  totalGb: number;
  /** The drive is present, but its space could not be read. */
  unverified: boolean;
}

/**
 * The file system functions for the checks, so that tests can replace them. They return null or false instead of
 * throwing.
 */
export interface VolumeFs {
  exists(path: string): boolean;
  device(path: string): number | null;
  realPath(path: string): string | null;
  isLink(path: string): boolean;
  linkTarget(path: string): string | null;
  /** Returns all mount points. Used on Linux only. */
  mountPoints(): string[];
  space(path: string): Promise<{ availBytes: number; totalBytes: number } | null>;
}

interface Mount {
  point: string;
  /** Such as "/dev/sdb1" or "nas:/films". */
  source: string;
  /** The folder of the source that is mounted: "/" for a whole disk. */
  root: string;
}

export { DRIVE_ANSWER_LIMIT_MS, DriveSilentError };

const QUICK_ANSWER_MS = 1000;

/** The reads of `driveAnswers` that have not ended, by folder or server. */
const pendingReads = new Map<string, Promise<unknown>>();

/**
 * Where drives are mounted. Desktops use /media/<user>/<name>, and people who mount drives by hand often
 * /media/<name>.
 */
const MOUNT_ROOTS: Partial<Record<NodeJS.Platform, RegExp[]>> = {
  darwin: [/^\/Volumes\/[^/]+/],
  linux: [/^\/media(\/[^/]+){1,2}/, /^\/run\/media(\/[^/]+){1,2}/, /^\/mnt\/[^/]+/],
};
/** The mount points that count as drives. /mnt itself can be one, but /media and /run/media only contain drives. */
const LINUX_DRIVES = /^\/(mnt(\/|$)|media\/|run\/media\/)/;

/** Returns the part of a path that names a separate drive, or null for a path on the startup disk. */
export function volumeRootOf(path: string, platform: NodeJS.Platform = process.platform): string | null {
  for (const root of MOUNT_ROOTS[platform] ?? []) {
    const match = root.exec(path);
    if (match) return match[0];
  }
  return null;
}

/**
 * Returns false while the folder's drive does not answer, like a network drive that is switched off. Await this before
 * functions that read the drive without a promise: they would block the whole agent. Folders with the same `drive` share
 * one read. `ask` is what to read.
 */
export function driveAnswers(
  folder: string,
  drive = folder,
  ask: () => Promise<unknown> = () => stat(folder),
): Promise<boolean> {
  let read = pendingReads.get(drive);
  if (read === undefined) {
    read = onDrive(drive, ask)
      .catch(() => {}) // a missing folder is an answer, too
      .finally(() => pendingReads.delete(drive));
    pendingReads.set(drive, read);
  }
  return endsWhileAnswering(drive, read);
}

/** Returns true when `driveAnswers` has asked the folder's drive and is still waiting. */
export function isDriveSilent(folder: string): boolean {
  if (process.platform === 'linux' && isKnownSilent(mountOfDrive(folder))) return true;
  return pendingReads.has(folder) && busyMs(folder) > QUICK_ANSWER_MS;
}

/**
 * Returns the name of the server if the path is on a network drive. A library can have many folders on one server: if a
 * call for each of them waited while the server is switched off, they would occupy all threads of Node.js.
 */
export function serverOf(path: string): string | undefined {
  return /^\/\/[^/]+|^[^/]+:(?=\/)/.exec(mountOf(path).source)?.[0]; // "//nas/films" or "nas:/films"
}

/**
 * Returns true for a path on a disk of this computer that is mounted as a whole. A folder that a container gets can be the
 * mount point of a disk that is not mounted yet. On other systems than Linux, it always returns false.
 */
export function isOnLocalDisk(path: string): boolean {
  const { source, root } = mountOf(path);
  return /^\/dev\/(?!fuse)/.test(source) && root === '/';
}

/** Returns what is mounted at the path or at the closest folder above it. Its texts are empty when it is unknown. */
function mountOf(path: string): Mount {
  const mounts = (orNull(readMounts) ?? []).filter(({ point }) => point === path || isInside(point, path));
  const none = { point: '', source: '', root: '' };
  return mounts.reduce((a, b) => (b.point.length >= a.point.length ? b : a), none);
}

/**
 * Runs a call for something in a folder, after the earlier ones for that folder or its server. Rejects with a
 * `DriveSilentError` when the drive does not answer.
 */
export function inTurn<T>(folder: string, call: () => Promise<T>): Promise<T> {
  return askDrive(serverOf(folder) ?? folder, call);
}

/** Like `inTurn`, for a drive that is named by its server or by a folder on it. */
export async function askDrive<T>(drive: string, call: () => Promise<T>): Promise<T> {
  const isStuck = busyMs(drive) > DRIVE_ANSWER_LIMIT_MS; // another call would occupy memory until the drive is back
  const answer = isStuck ? null : onDrive(drive, call);
  if (answer === null || !(await endsWhileAnswering(drive, answer)))
    throw new DriveSilentError(`${drive} does not answer`);
  return answer;
}

/**
 * Returns false when the drive stops answering before the work ends. The time in the queue does not count, because
 * hundreds of calls can wait for their turn on a slow drive.
 */
async function endsWhileAnswering(drive: string, work: Promise<unknown>): Promise<boolean> {
  for (;;) {
    const patienceMs = Math.max(0, DRIVE_ANSWER_LIMIT_MS - busyMs(drive));
    if (await settledWithin(work, patienceMs)) return true;
    if (busyMs(drive) >= DRIVE_ANSWER_LIMIT_MS) return false;
  }
}

/** Checks whether the folder's drive is connected. Fast enough to call often, because it does not read the free space. */
export function checkVolumePresence(
  folder: string,
  options: { platform?: NodeJS.Platform; fs?: Partial<VolumeFs> } = {},
): VolumePresence {
  const fs = { ...realFs, ...options.fs };
  const platform = options.platform ?? process.platform;
  if (platform === 'win32') return checkWindowsDrive(folder, fs);

  const path = resolve(folder);
  const anchor = deepestExisting(path, fs);
  const resolvedPath = anchor === null ? null : fs.realPath(anchor);
  const volume = (resolvedPath && volumeRootOf(resolvedPath, platform)) ?? volumeRootOf(path, platform);

  if (volume === null) {
    const dangling = anchor !== null && anchor !== path ? firstMissing(anchor, path) : null;
    if (dangling === null || !fs.isLink(dangling))
      return { present: true, volume: null, resolvedPath, reason: null };
    const target = resolve(dirname(dangling), fs.linkTarget(dangling) ?? '');
    const targetVolume = volumeRootOf(target, platform);
    const reason = targetVolume
      ? `${targetVolume} is not mounted (${dangling} points at it)`
      : `${dangling} points at a location that does not exist`;
    return { present: false, volume: targetVolume, resolvedPath, reason };
  }

  // On Linux the mount table decides, because a drive can be mounted at any level below these folders.
  if (platform === 'linux') {
    const drive = driveOf(resolvedPath ?? path, fs.mountPoints());
    if (drive !== null) return { present: true, volume: drive, resolvedPath, reason: null };
  }

  const device = fs.device(volume);
  const absent = (reason: string): VolumePresence => ({ present: false, volume, resolvedPath, reason });
  if (device === null) return absent(`${volume} is not mounted`);
  if (platform === 'linux' || fs.device(dirname(volume)) === device) {
    return absent(`${volume} is a folder on the startup disk, not a mounted drive`);
  }
  return { present: true, volume, resolvedPath, reason: null };
}

/** Returns false when the drive of a file or folder is unplugged or does not answer. */
export async function isDriveThere(path: string): Promise<boolean> {
  // The second check would block the whole agent while a network drive does not answer.
  return (await driveAnswers(path, serverOf(path))) && checkVolumePresence(path).present;
}

export async function readVolumeSpace(folder: string, fs: Partial<VolumeFs> = {}): Promise<VolumeSpace> {
  const presence = checkVolumePresence(folder, { fs });
  const facts = {
    path: folder,
    resolvedPath: presence.resolvedPath,
    volume: presence.volume,
    volumePresent: presence.present,
    reason: presence.reason,
  };
  const unknown = { ...facts, availBytes: 0, totalBytes: 0, availGb: 0, totalGb: 0 };
  if (!presence.present) return { ...unknown, unverified: false };
  const space = await (fs.space ?? realFs.space)(folder);
  if (space === null) return { ...unknown, unverified: true };
  const gb = (bytes: number) => Math.round((bytes / BYTES_PER_GB) * 100) / 100;
  return {
    ...facts,
    ...space,
    availGb: gb(space.availBytes),
    totalGb: gb(space.totalBytes),
    unverified: false,
  };
}

/** Returns false when one of the folders does not exist. */
export async function areOnSameDrive(one: string, other: string): Promise<boolean> {
  try {
    const [{ dev }, { dev: otherDev }] = await Promise.all([stat(one), stat(other)]);
    return dev === otherDev;
  } catch {
    return false;
  }
}

function checkWindowsDrive(folder: string, fs: VolumeFs): VolumePresence {
  const path = win32.resolve(folder);
  const root = win32.parse(path).root;
  if (root && !fs.exists(root)) {
    return { present: false, volume: root, resolvedPath: null, reason: `drive ${root} is not present` };
  }
  const resolvedPath = fs.realPath(path) ?? deepestExisting(path, fs, win32.dirname);
  return { present: true, volume: null, resolvedPath, reason: null };
}

/** Returns the mount point of the drive that holds the path, or null when it lies on the startup disk. */
function driveOf(path: string, mountPoints: readonly string[]): string | null {
  const drives = mountPoints.filter(
    (point) => LINUX_DRIVES.test(point) && (point === path || isInside(point, path)),
  );
  return drives.sort((a, b) => b.length - a.length)[0] ?? null;
}

function deepestExisting(path: string, fs: VolumeFs, parentOf = dirname): string | null {
  for (let at = path; ; at = parentOf(at)) {
    if (fs.exists(at)) return at;
    if (parentOf(at) === at) return null;
  }
}

function firstMissing(anchor: string, path: string): string {
  const below = path.slice(anchor.length).split('/').filter(Boolean);
  return join(anchor, below[0] ?? '');
}

const realFs: VolumeFs = {
  exists: (path) => orNull(() => statSync(path)) !== null,
  device: (path) => orNull(() => statSync(path).dev),
  realPath: (path) => orNull(() => realpathSync(path)),
  isLink: (path) => orNull(() => lstatSync(path).isSymbolicLink()) ?? false,
  linkTarget: (path) => orNull(() => readlinkSync(path)),
  mountPoints: () => (orNull(readMounts) ?? []).map(({ point }) => point),
  async space(path) {
    try {
      const stats = await statfs(path);
      return { availBytes: stats.bavail * stats.bsize, totalBytes: stats.blocks * stats.bsize };
    } catch {
      return null;
    }
  },
};

/** Returns the mounted drives from the kernel's table, which encodes spaces and other characters as octal numbers. */
function readMounts(): Mount[] {
  const lines = readFileSync('/proc/self/mountinfo', 'utf8').trim().split('\n');
  const decode = (text: string) =>
    text.replace(/\\([0-7]{3})/g, (_, octal) => String.fromCharCode(Number.parseInt(octal, 8)));
  return lines.map((line) => {
    const fields = line.split(' ').map(decode);
    const [, , , root = '', point = ''] = fields;
    return { point, root, source: fields[fields.indexOf('-', 6) + 2] ?? '' }; // after a number of optional fields
  });
}
