/** Manages a capture's file: its unique path, its final size, and its second name by recording id. */
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { config } from '../../config.js';
import { isInside } from '../../util/isInside.js';
import { isSafeMediaId } from '../../util/mediaId.js';
import { errorCode, errorText } from '../../util/records.js';
import { checkVolumePresence } from '../core/driveState.js';
import {
  exists,
  link as hardLink,
  ifThere,
  readlink,
  realpath,
  rm,
  stat,
  symlink,
  writeFile,
} from '../core/drives.js';
import { listRecordingFiles } from '../core/recordingsOnDisk.js';
import { allAttempts } from './programmes.js';
import type { CaptureNameParts } from './recordingName.js';
import { captureFileName } from './recordingName.js';
import { PORTABLE_NAME_MAX_BYTES } from './saveFolder.js';

const DRIVE_CHECK_MS = 10_000;
/** Other computers see a new file on a server within this time. */
const LOCKED_MS = 60_000;

/**
 * The paths of captures that have not been reported yet. ffmpeg creates its file only when the first data has
 * arrived.
 */
const claimed = new Set<string>();
/** The files with which this computer has just reserved names in folders that other computers may use, too. */
const locks = new Set<string>();

/**
 * Returns a path in the folder that no file and no other recording has, and reserves it until
 * `releaseCapturePath`. `isShared` is for a channel that several computers of the household may record at the same time.
 */
export async function claimCapturePath(
  folder: string,
  parts: CaptureNameParts,
  isShared = false,
): Promise<string> {
  const dir = await realpath(folder); // two paths may lead to the same folder
  for (let copy = 1; ; copy += 1) {
    const path = await pathOnDrive(dir, { ...parts, copy });
    // The reservations are checked last, because another capture may reserve the same path while the drive answers.
    if ((await exists(path)) || claimed.has(claimOf(path)) || isRecordedPath(path)) continue;
    claimed.add(claimOf(path));
    if (!isShared || (await lock(path))) return path;
    releaseCapturePath(path);
  }
}

/**
 * Returns false when another computer has just chosen the same path in a folder of a server. Both begin in the same second, and the
 * later one would delete the other's file, which its ffmpeg does not overwrite.
 */
async function lock(path: string): Promise<boolean> {
  const file = join(dirname(path), `.${basename(path)}.lock`);
  if (locks.has(file)) return true; // the capture begins again after a failure
  const failure = await writeFile(file, '', { flag: 'wx' }).then(() => null, errorCode);
  if (failure === 'EEXIST') return false;
  locks.add(file);
  setTimeout(async () => {
    await rm(file, { force: true }).catch(() => {});
    locks.delete(file);
  }, LOCKED_MS).unref();
  return true;
}

/** Returns the path of a capture. If the drive refuses the name because it is too long, the path has a shorter one. */
async function pathOnDrive(dir: string, parts: CaptureNameParts): Promise<string> {
  const path = join(dir, captureFileName(parts));
  const isRefused = await exists(path).then(
    () => false,
    () => true,
  );
  return isRefused ? join(dir, captureFileName(parts, PORTABLE_NAME_MAX_BYTES)) : path;
}

/**
 * Returns true when an earlier recording was saved at this path. The household may have renamed that file since, but the library
 * still knows the recording by this path.
 */
function isRecordedPath(path: string): boolean {
  return allAttempts().some(
    ({ file, keptUntilMs }) => file !== null && keptUntilMs !== null && claimOf(file) === claimOf(path),
  );
}

export function releaseCapturePath(path: string): void {
  claimed.delete(claimOf(path));
}

/**
 * Returns the key under which a path is reserved. Most file systems outside Linux ignore the difference
 * between upper and lower case.
 */
function claimOf(path: string): string {
  return path.toLowerCase();
}

/** Returns a file's identity, which is the same for all its names; null when it does not exist. */
export async function identityOf(path: string): Promise<string | null> {
  const stats = await stat(path, { bigint: true }).catch(() => null);
  return stats && `${stats.dev}:${stats.ino}`;
}

/**
 * Returns the path of the file with this identity below a folder, or null. Skips the files of other captures, which can have the
 * identity of a deleted file.
 */
export async function findByIdentity(identity: string, folder: string): Promise<string | null> {
  if (identity.endsWith(':0')) return null; // some drives do not number their files
  const { files } = await listRecordingFiles(folder, { includeSubFloor: true });
  for (const { path } of files)
    if (!claimed.has(claimOf(path)) && (await identityOf(path)) === identity) return path;
  return null;
}

/** Returns true when the file is large enough to be kept as a recording. */
export async function isWorthKeeping(path: string): Promise<boolean> {
  // Without a size, there is no file, or its drive is disconnected.
  const { size = 0 } = (await stat(path).catch(() => null)) ?? {};
  return size >= config.minRecordingSizeBytes;
}

/**
 * Returns the size of a file; null when it does not exist. While its drive is disconnected, waits until the
 * drive is back; `onDriveAbsent` is called when that wait begins.
 */
export async function sizeOnDisk(
  path: string,
  onDriveAbsent: (reason: string) => void,
): Promise<number | null> {
  for (let isWaiting = false; ; isWaiting = true) {
    let reason: string;
    try {
      const stats = await ifThere(stat(path));
      if (stats !== null) return stats.size;
      const volume = await checkVolumePresence(path);
      if (volume.present) return null;
      reason = volume.reason ?? 'drive not mounted';
    } catch (error) {
      reason = errorText(error); // the system has not noticed yet that the drive is gone
    }
    if (!isWaiting) {
      console.warn(`[recorder] ${basename(path)} is out of reach, its report waits — ${reason}`);
      onDriveAbsent(reason);
    }
    await delay(DRIVE_CHECK_MS, undefined, { ref: false });
  }
}

/**
 * Returns the path under which a capture is played by its id; null when the id, which the backend chooses,
 * cannot be a file name.
 */
export function flatLinkPathOf(recordingsDir: string, recordingId: string): string | null {
  return isSafeMediaId(recordingId) ? join(recordingsDir, `${recordingId}.ts`) : null;
}

/** Creates the second name of a capture, replacing anything with that name. Never rejects. */
export async function ensureFlatSymlink(target: string, link: string | null): Promise<void> {
  if (link === null) return;
  await removeFlatSymlink(link);
  if (process.platform === 'win32') return linkOnWindows(target, link);
  const folder = dirname(link);
  try {
    // Relative, so that the recording still plays when the drive has another path, such as on a new computer.
    await symlink(isInside(folder, target) ? relative(folder, target) : target, link);
  } catch (error) {
    console.warn(`[recorder] Failed to create flat symlink ${link} → ${target}`, error);
  }
}

/**
 * Finds the file of a capture whose second name was created by an earlier version, and corrects that name. Such a name contains
 * the path that the drive had then, and no longer works when the drive has another path. Returns null when there is no file.
 */
export async function followOldLink(link: string): Promise<string | null> {
  const folder = dirname(link);
  const target = await readlink(link).catch(() => '');
  // If the path has not changed, the file was deleted or renamed, and one of the same name in another folder is another one.
  if (!isAbsolute(target) || isInside(folder, target)) return null;
  const names = target.split(sep);
  for (let first = 1; first < names.length; first += 1) {
    const file = join(folder, ...names.slice(first));
    if (!(await exists(file).catch(() => false))) continue;
    await ensureFlatSymlink(file, link);
    return file;
  }
  return null;
}

/** Never rejects: if the name cannot be removed, the capture still has its normal name. */
export async function removeFlatSymlink(link: string | null): Promise<void> {
  if (link !== null) await rm(link, { force: true }).catch(() => {});
}

/** Creates a hard link on Windows, because symbolic links need a special privilege there. */
async function linkOnWindows(target: string, link: string): Promise<void> {
  let hardLinkFailure: string;
  try {
    return await hardLink(target, link);
  } catch (error) {
    const code = errorCode(error) ?? errorText(error);
    hardLinkFailure = code === 'EXDEV' ? 'different volume' : code;
  }
  try {
    await symlink(target, link, 'file');
    console.log(`[recorder] flat link via symlink (hardlink unavailable: ${hardLinkFailure})`);
  } catch (error) {
    console.warn(
      `[recorder] Failed to create flat link ${link} → ${target}: hardlink ${hardLinkFailure}, symlink ${errorCode(error) ?? errorText(error)}. Playback by recording ID will not resolve for this recording.`,
    );
  }
}
