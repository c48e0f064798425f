/** Checks whether the drive of a folder is connected, and how much space it has. */
import { dirname, join, resolve, win32 } from 'node:path';
import { errorCode } from '../../util/records.js';
import { DriveSilentError, lstat, readdir, readFile, readlink, realpath, stat, statfs } from './drives.js';
import { isAtOrBelow, mountOf, readMounts, readPlannedMountPoints } from './mounts.js';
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

type Answer<T> = T | Promise<T>;

/**
 * The file system functions for the checks, so that tests can replace them. They return null or false instead of
 * failing, except when a drive does not answer.
 */
export interface VolumeFs {
  exists(path: string): Answer<boolean>;
  device(path: string): Answer<number | null>;
  realPath(path: string): Answer<string | null>;
  isLink(path: string): Answer<boolean>;
  linkTarget(path: string): Answer<string | null>;
  /** Returns all mount points. Used on Linux only. */
  mountPoints(): string[];
  /** Returns where drives are mounted when they are connected. Used on Linux only. */
  plannedMountPoints(): string[];
  /** Returns true for a folder with content, and for a file. */
  hasContent(path: string): Answer<boolean>;
  space(path: string): Promise<{ availBytes: number; totalBytes: number } | null>;
}

/**
 * Where drives are mounted. Desktops use /media/<user>/<name>, and people who mount drives by hand often
 * /media/<name>. On systems with a read-only startup disk, /mnt is a link to /var/mnt.
 */
const MOUNT_ROOTS: Partial<Record<NodeJS.Platform, RegExp[]>> = {
  darwin: [/^\/Volumes\/[^/]+/],
  linux: [/^\/media(\/[^/]+){1,2}/, /^\/run\/media(\/[^/]+){1,2}/, /^(\/var)?\/mnt\/[^/]+/],
};
/** The mount points that count as drives. /mnt itself can be one, but /media and /run/media only contain drives. */
const LINUX_DRIVES = /^\/((var\/)?mnt(\/|$)|media\/|run\/media\/)/;

/** Returns the part of a path that names a separate drive, or null for a path on the startup disk. */
export function volumeRootOf(path: string, platform: NodeJS.Platform = process.platform): string | null {
  for (const root of MOUNT_ROOTS[platform] ?? []) {
    const match = root.exec(path);
    if (match) return match[0];
  }
  return null;
}

/**
 * Returns true for a path on a disk of this computer that is mounted as a whole. A folder that a container gets can be the
 * mount point of a disk that is not mounted yet. On other systems than Linux, it always returns false.
 */
export function isOnLocalDisk(path: string): boolean {
  if (process.platform !== 'linux') return false;
  const { source, root } = mountOf(path);
  return /^\/dev\/(?!fuse)/.test(source) && root === '/';
}

/**
 * Returns what tells the drive at a mount point from others that are mounted there at other times: its UUID, or its name on the
 * network, such as "nas:/films". Returns an empty text for a disk without a UUID, and on macOS and Windows.
 */
export async function driveIdOf(mountPoint: string): Promise<string> {
  if (process.platform !== 'linux') return '';
  const { device, source } = mountOf(mountPoint);
  // Some file systems, such as btrfs, have a device number of their own. Their disk is the device that was mounted.
  const uuid = (await uuidOf(device)) ?? (isDeviceName(source) ? await uuidOf(await numberOf(source)) : null);
  return uuid ?? (isDeviceName(source) ? '' : source);
}

/** Returns true for names such as "/dev/sdb1", which a disk gets anew each time it is connected. */
export function isDeviceName(driveId: string): boolean {
  return driveId.startsWith('/dev/');
}

/** Checks whether the folder's drive is connected. A drive that does not answer counts as absent. */
export async function checkVolumePresence(
  folder: string,
  options: { platform?: NodeJS.Platform; fs?: Partial<VolumeFs> } = {},
): Promise<VolumePresence> {
  const fs = { ...realFs, ...options.fs };
  const platform = options.platform ?? process.platform;
  try {
    return await (platform === 'win32' ? checkWindowsDrive(folder, fs) : checkDrive(folder, platform, fs));
  } catch (error) {
    if (!(error instanceof DriveSilentError)) throw error;
    const volume = volumeRootOf(resolve(folder), platform);
    return { present: false, volume, resolvedPath: null, reason: error.message };
  }
}

/** Returns false when the drive of a file or folder is unplugged or does not answer. */
export async function isDriveThere(path: string): Promise<boolean> {
  return (await checkVolumePresence(path)).present;
}

/** Returns false while the drive of a file or folder does not answer. An unplugged drive does answer. */
export function driveAnswers(path: string): Promise<boolean> {
  return statfs(path).then(
    () => true,
    (error: unknown) => !(error instanceof DriveSilentError),
  );
}

export async function readVolumeSpace(folder: string, fs: Partial<VolumeFs> = {}): Promise<VolumeSpace> {
  const presence = await checkVolumePresence(folder, { fs });
  const facts = {
    path: folder,
    resolvedPath: presence.resolvedPath,
    volume: presence.volume,
    volumePresent: presence.present,
    reason: presence.reason,
  };
  const unknown = { ...facts, availBytes: 0, totalBytes: 0, availGb: 0, totalGb: 0 };
  if (!presence.present) return { ...unknown, unverified: false };
  let space: Awaited<ReturnType<VolumeFs['space']>>;
  try {
    space = await (fs.space ?? realFs.space)(folder);
  } catch {
    return readVolumeSpace(folder, fs); // the drive has stopped answering, so that now it counts as absent
  }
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

async function checkDrive(folder: string, platform: NodeJS.Platform, fs: VolumeFs): Promise<VolumePresence> {
  const path = resolve(folder);
  const anchor = await deepestExisting(path, fs);
  const resolvedPath = anchor === null ? null : await fs.realPath(anchor);
  const volume = (resolvedPath && volumeRootOf(resolvedPath, platform)) ?? volumeRootOf(path, platform);

  if (volume === null) {
    const dangling = anchor !== null && anchor !== path ? firstMissing(anchor, path) : null;
    if (dangling === null || !(await fs.isLink(dangling))) {
      const missing = platform === 'linux' ? await missingDriveOf(path, resolvedPath ?? path, fs) : null;
      const reason = missing && `${missing} is not mounted`;
      return { present: missing === null, volume: missing, resolvedPath, reason };
    }
    const target = resolve(dirname(dangling), (await fs.linkTarget(dangling)) ?? '');
    const targetVolume = volumeRootOf(target, platform);
    const reason = targetVolume
      ? `${targetVolume} is not mounted (${dangling} points at it)`
      : `${dangling} points at a location that does not exist`;
    return { present: false, volume: targetVolume, resolvedPath, reason };
  }

  // On Linux the mount table decides, because a drive can be mounted at any level below these folders.
  if (platform === 'linux') {
    const drives = fs.mountPoints().filter((point) => LINUX_DRIVES.test(point));
    const drive = deepestAbove(resolvedPath ?? path, drives);
    if (drive !== null) return { present: true, volume: drive, resolvedPath, reason: null };
  }

  const device = await fs.device(volume);
  const absent = (reason: string): VolumePresence => ({ present: false, volume, resolvedPath, reason });
  if (device === null) return absent(`${volume} is not mounted`);
  if (platform === 'linux' || (await fs.device(dirname(volume))) === device) {
    return absent(`${volume} is a folder on the startup disk, not a mounted drive`);
  }
  return { present: true, volume, resolvedPath, reason: null };
}

/**
 * Returns the mount point of the path's drive if that is missing, or null. A folder with content is not missing, even if a drive
 * was mounted there once: people copy a drive's files to its mount point when they stop using the drive.
 */
async function missingDriveOf(path: string, resolvedPath: string, fs: VolumeFs): Promise<string | null> {
  const planned = fs.plannedMountPoints();
  const drive = deepestAbove(path, planned) ?? deepestAbove(resolvedPath, planned);
  if (drive === null) return null;
  const point = (await fs.realPath(drive)) ?? drive;
  const isMounted = isAtOrBelow(deepestAbove(resolvedPath, fs.mountPoints()) ?? '/', point);
  return isMounted || (await fs.hasContent(path)) ? null : drive;
}

async function checkWindowsDrive(folder: string, fs: VolumeFs): Promise<VolumePresence> {
  const path = win32.resolve(folder);
  const root = win32.parse(path).root;
  if (root && !(await fs.exists(root))) {
    return { present: false, volume: root, resolvedPath: null, reason: `drive ${root} is not present` };
  }
  const resolvedPath = (await fs.realPath(path)) ?? (await deepestExisting(path, fs, win32.dirname));
  return { present: true, volume: null, resolvedPath, reason: null };
}

/** Returns the mount point that the path lies on, or null when it lies on none of them. */
function deepestAbove(path: string, mountPoints: readonly string[]): string | null {
  const above = mountPoints.filter((point) => isAtOrBelow(path, point));
  return above.sort((a, b) => b.length - a.length)[0] ?? null;
}

async function deepestExisting(path: string, fs: VolumeFs, parentOf = dirname): Promise<string | null> {
  for (let at = path; ; at = parentOf(at)) {
    if (await fs.exists(at)) return at;
    if (parentOf(at) === at) return null;
  }
}

/** Returns null when the system knows no UUID for the device with this number, such as "8:17". */
async function uuidOf(device: string): Promise<string | null> {
  const facts = await readFile(`/run/udev/data/b${device}`, 'utf8').catch(() => '');
  return /^E:ID_FS_UUID=(.+)$/m.exec(facts)?.[1] ?? null;
}

async function numberOf(deviceName: string): Promise<string> {
  const number = (await unlessFailed(stat(deviceName)))?.rdev ?? 0;
  return `${(number >>> 8) & 0xfff}:${(number & 0xff) | ((number >>> 12) & 0xfff00)}`;
}

function firstMissing(anchor: string, path: string): string {
  const below = path.slice(anchor.length).split('/').filter(Boolean);
  return join(anchor, below[0] ?? '');
}

const realFs: VolumeFs = {
  exists: async (path) => (await unlessFailed(stat(path))) !== null,
  device: async (path) => (await unlessFailed(stat(path)))?.dev ?? null,
  realPath: (path) => unlessFailed(realpath(path)),
  isLink: async (path) => (await unlessFailed(lstat(path)))?.isSymbolicLink() ?? false,
  linkTarget: (path) => unlessFailed(readlink(path)),
  mountPoints: () => readMounts().map(({ point }) => point),
  plannedMountPoints: () => readPlannedMountPoints(),
  hasContent: (path) =>
    readdir(path).then(
      (names) => names.length > 0,
      (error: unknown) => errorCode(error) === 'ENOTDIR',
    ),
  async space(path) {
    const stats = await unlessFailed(statfs(path));
    return stats && { availBytes: stats.bavail * stats.bsize, totalBytes: stats.blocks * stats.bsize };
  },
};

/** Resolves with null when a call fails, unless its drive does not answer. */
function unlessFailed<T>(call: Promise<T>): Promise<T | null> {
  return call.catch((error: unknown) => {
    if (error instanceof DriveSilentError) throw error;
    return null;
  });
}
