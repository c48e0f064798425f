/** Distinguishes the empty mount point of an unplugged drive from a folder whose files were deleted. */
import { dirname, join } from 'node:path';
import { appHome } from '../../../config.js';
import type { JsonRecord } from '../../../util/records.js';
import { asRecord, numberOrNull } from '../../../util/records.js';
import { createStateFile } from '../../../util/stateFile.js';
import { driveIdOf, isDeviceName, isDriveThere, isOnLocalDisk } from '../../core/driveState.js';
import { exists, readdir, realpath, stat } from '../../core/drives.js';

/**
 * `absent` is the empty mount point of an unplugged drive. `doubtful` is a mount point without its drive that contains
 * files, such as a download that was saved while the drive was unplugged. It is also a mounted network drive without any
 * file, because a server can share a folder before it has mounted the disk for it. And it is a mount point of several drives,
 * such as USB drives that are plugged in by turns: the films of the others are not deleted.
 */
export type DriveState = 'present' | 'absent' | 'doubtful';

/** When each drive was last found at a mount point, by its id. */
type Drives = Map<string, number>;

/** A drive that has not been found for so long has been replaced. */
const REPLACED_AFTER_MS = 365 * 24 * 3_600_000;

/** The folders on which a drive was mounted in any scan, with the drives that were found there. */
const mountPoints = createStateFile<Map<string, Drives>>({
  path: () => join(appHome(), '.trevik', 'library-mounts.json'),
  parse(content) {
    const { paths, drives, seenMs } = asRecord(content);
    const known = Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
    return new Map(
      known.map((path) => [path, drivesIn(asRecord(drives)[path], asRecord(asRecord(seenMs)[path]))]),
    );
  },
  toText(points) {
    const drives = Object.fromEntries([...points].map(([path, found]) => [path, [...found.keys()]]));
    const seenMs = Object.fromEntries([...points].map(([path, found]) => [path, Object.fromEntries(found)]));
    return JSON.stringify({ version: 1, paths: [...points.keys()], drives, seenMs }, null, 2);
  },
  onWriteError: (error) =>
    console.warn('[libraryScanner] could not remember where drives are mounted', error),
});

/** Returns whether the folder's drive is connected. Call it for every folder that is scanned. */
export async function driveStateOf(folder: string, isEmpty: boolean): Promise<DriveState> {
  if (isEmpty && !(await isDriveThere(folder))) return 'absent';
  // A drive can be mounted anywhere, such as a network share in the user's home.
  const path = await realpath(folder);
  const [own, parent] = await Promise.all([stat(path), stat(dirname(path))]);
  if (own.dev !== parent.dev) {
    if (isEmpty && !isOnLocalDisk(path)) return 'doubtful';
    return (await noteDrive(path)) > 1 ? 'doubtful' : 'present';
  }
  if (!mountPoints.load().has(path)) return 'present';
  return isEmpty ? 'absent' : 'doubtful';
}

/** Returns true if a file was deleted or moved, and false if its drive was unplugged. Rejects when its drive does not answer. */
export async function isDeleted(path: string): Promise<boolean> {
  if (await exists(path)) return false;
  let folder = dirname(path);
  while (!(await exists(folder))) folder = dirname(folder);
  return (await driveStateOf(folder, (await readdir(folder)).length === 0)) === 'present';
}

/** Call this for a folder that has replaced the drive that was mounted there. */
export async function forgetMountPoint(folder: string): Promise<void> {
  const path = await realpath(folder);
  const known = mountPoints.load();
  if (known.delete(path)) mountPoints.save(known);
}

/** Remembers the drive that is mounted at the path. Returns how many drives were found there in the last year. */
async function noteDrive(path: string): Promise<number> {
  const id = await driveIdOf(path);
  const known = mountPoints.load();
  const recent = [...(known.get(path) ?? [])].filter(([, ms]) => Date.now() - ms < REPLACED_AFTER_MS);
  const drives = new Map(recent).set(id, Date.now());
  mountPoints.save(known.set(path, drives));
  return drives.size;
}

/** Earlier versions have stored no times, and also names that a disk gets anew each time it is connected. */
function drivesIn(ids: unknown, seenMs: JsonRecord): Drives {
  const found = Array.isArray(ids) ? ids.filter((id) => typeof id === 'string' && !isDeviceName(id)) : [];
  return new Map(found.map((id) => [id, numberOrNull(seenMs[id]) ?? Date.now()]));
}
