/** Finds the file of a recording by its id and title. */
import { lstatSync, readdirSync, readlinkSync, statSync } from 'node:fs';
import { basename, join, resolve, sep } from 'node:path';
import { isSafeMediaId } from '../../util/mediaId.js';
import { transportStreams } from './recordingsOnDisk.js';
import { nameFromTitle } from './saveFolder.js';

/**
 * Returns all possible files below the folder, including small and hidden ones: a stuck recording may be
 * either.
 */
export function walkRecordings(folder: string): string[] {
  return [...transportStreams(folder)];
}

/** Converts a title into the form that is used in file and folder names; may be empty. */
export function sanitizeForFs(title: string): string {
  return nameFromTitle(title);
}

/**
 * Searches by the second name, then by the id in a file name, then by the title. A show may have many files,
 * so `isTaken` excludes those of other recordings in the last two steps.
 */
export function findStaleFile(
  recordingId: string,
  title: string,
  files: string[],
  recordingsDir: string,
  isTaken: (path: string) => boolean = () => false,
): string | null {
  const name = sanitizeForFs(title);
  const bearsId = (path: string) => basename(path).includes(recordingId);
  const bearsTitle = (path: string) =>
    name !== '' &&
    (path.slice(recordingsDir.length).includes(`${sep}${name}${sep}`) || basename(path).includes(name));
  return (
    behindAlias(recordingsDir, recordingId) ??
    files.find((path) => bearsId(path) && !isTaken(path)) ??
    files.find((path) => bearsTitle(path) && !isTaken(path)) ??
    null
  );
}

/** Returns the second names of captures. Other files have spaces in their names and are in folders. */
export function listAliases(recordingsDir: string): string[] {
  try {
    return readdirSync(recordingsDir)
      .filter((name) => name.endsWith('.ts') && isSafeMediaId(name.slice(0, -3)))
      .map((name) => join(recordingsDir, name));
  } catch {
    return [];
  }
}

/** Returns the file behind `<recordingId>.ts`, which is a symbolic link or, on Windows, a hard link. */
function behindAlias(recordingsDir: string, recordingId: string): string | null {
  if (!isSafeMediaId(recordingId)) return null;
  const alias = join(recordingsDir, `${recordingId}.ts`);
  try {
    const path = lstatSync(alias).isSymbolicLink() ? resolve(recordingsDir, readlinkSync(alias)) : alias;
    return statSync(path).isFile() ? path : null;
  } catch {
    return null;
  }
}
