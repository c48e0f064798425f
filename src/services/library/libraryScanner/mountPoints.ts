/** Distinguishes the empty mount point of an unplugged drive from a folder whose files were deleted. */
import { realpath, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { appHome } from '../../../config.js';
import { asRecord } from '../../../util/records.js';
import { createStateFile } from '../../../util/stateFile.js';
import { checkVolumePresence, inTurn, isOnLocalDisk } from '../../core/volumes.js';

/**
 * `absent` is the empty mount point of an unplugged drive. `doubtful` is a mount point without its drive that contains
 * files, such as a download that was saved while the drive was unplugged. It is also a mounted network drive without any
 * file, because a server can share a folder before it has mounted the disk for it.
 */
export type DriveState = 'present' | 'absent' | 'doubtful';

/** The folders on which a drive was mounted in any scan. */
const mountPoints = createStateFile<Set<unknown>>({
  path: () => join(appHome(), '.trevik', 'library-mounts.json'),
  parse: (content) => {
    const { paths } = asRecord(content);
    return new Set(Array.isArray(paths) ? paths : []);
  },
  toText: (paths) => JSON.stringify({ version: 1, paths: [...paths] }, null, 2),
  onWriteError: (error) =>
    console.warn('[libraryScanner] could not remember where drives are mounted', error),
});

/** Returns whether the folder's drive is connected. Call it for every folder that is scanned. */
export async function driveStateOf(folder: string, isEmpty: boolean): Promise<DriveState> {
  if (isEmpty && !checkVolumePresence(folder).present) return 'absent';
  // A drive can be mounted anywhere, such as a network share in the user's home.
  const path = await inTurn(folder, () => realpath(folder));
  const [own, parent] = await inTurn(folder, () => Promise.all([stat(path), stat(dirname(path))]));
  const isMounted = own.dev !== parent.dev;
  const known = mountPoints.load();
  if (isMounted && !known.has(path)) mountPoints.save(known.add(path));
  if (isMounted) return isEmpty && !isOnLocalDisk(path) ? 'doubtful' : 'present';
  if (!known.has(path)) return 'present';
  return isEmpty ? 'absent' : 'doubtful';
}

/** Call this for a folder that has replaced the drive that was mounted there. */
export async function forgetMountPoint(folder: string): Promise<void> {
  const path = await inTurn(folder, () => realpath(folder));
  const known = mountPoints.load();
  if (known.delete(path)) mountPoints.save(known);
}
