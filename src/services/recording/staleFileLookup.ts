/** Finds the file of a recording that the backend knows only by its id and title. */
import { lstatSync, readdirSync, readlinkSync, statSync } from 'node:fs';
import { basename, join, resolve, sep } from 'node:path';
import { isSafeMediaId } from '../util/mediaId.js';
import { transportStreams } from './recordingsOnDisk.js';
import { nameFromTitle } from './saveFolder.js';

/** Every candidate below the folder, also those that are too small or hidden: a stuck recording may be either. */
export function walkRecordings(folder: string): string[] {
  return [...transportStreams(folder)];
}

/** A title in the form that folder and file names carry; empty when nothing is left of it. */
export function sanitizeForFs(title: string): string {
  return nameFromTitle(title);
}

/**
 * Looks by the alias, by the id in a name, then by the title. Shows repeat and folders fill up:
 * `isTaken` tells the files of other recordings, which these two last ways must not answer with.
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

/** The second names of captures: organised files have spaces in their names and stand in folders. */
export function listAliases(recordingsDir: string): string[] {
  try {
    return readdirSync(recordingsDir)
      .filter((name) => name.endsWith('.ts') && isSafeMediaId(name.slice(0, -3)))
      .map((name) => join(recordingsDir, name));
  } catch {
    return [];
  }
}

/** `<recordingId>.ts` is a link to the file, or a second name of it where links need a privilege. */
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
