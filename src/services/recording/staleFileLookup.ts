/** Finds the file of a recording by its id and title. */
import { basename, join, resolve, sep } from 'node:path';
import { isSafeMediaId } from '../../util/mediaId.js';
import { ifThere, lstat, readdir, readlink, stat } from '../core/drives.js';
import { flatLinkPathOf } from './captureFile.js';
import { nameFromTitle as sanitizeForFs } from './saveFolder.js';

/** Finds all possible files, including small and hidden ones: a stuck recording may be either. */
export { transportStreams as walkRecordings } from '../core/recordingsOnDisk.js';

/**
 * Searches by the second name, then by the id in a file name, then by the title. A show may have many files,
 * so `isTaken` excludes those of other recordings in the last two steps.
 */
export async function findStaleFile(
  recordingId: string,
  title: string,
  files: string[],
  recordingsDir: string,
  isTaken: (path: string) => Promise<boolean>,
): Promise<string | null> {
  const name = sanitizeForFs(title);
  const bearsId = (path: string) => basename(path).includes(recordingId);
  const bearsTitle = (path: string) =>
    name !== '' &&
    (path.slice(recordingsDir.length).includes(`${sep}${name}${sep}`) || basename(path).includes(name));
  const named = await behindAlias(recordingsDir, recordingId);
  if (named !== null) return named;
  for (const path of [...files.filter(bearsId), ...files.filter(bearsTitle)])
    if (!(await isTaken(path))) return path;
  return null;
}

/** Returns the second names of captures. Other files have spaces in their names and are in folders. */
export async function listAliases(recordingsDir: string): Promise<string[]> {
  const names = (await ifThere(readdir(recordingsDir))) ?? [];
  return names
    .filter((name) => name.endsWith('.ts') && isSafeMediaId(name.slice(0, -3)))
    .map((name) => join(recordingsDir, name));
}

/** Returns the file behind `<recordingId>.ts`, which is a symbolic link or, on Windows, a hard link. */
async function behindAlias(recordingsDir: string, recordingId: string): Promise<string | null> {
  const alias = flatLinkPathOf(recordingsDir, recordingId);
  if (alias === null) return null;
  const found = await ifThere(lstat(alias));
  const path = found?.isSymbolicLink() ? resolve(recordingsDir, await readlink(alias)) : alias;
  return (await ifThere(stat(path)))?.isFile() ? path : null;
}
