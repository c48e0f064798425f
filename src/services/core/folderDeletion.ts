/** Deletes folders with thousands of files, one file at a time, so that everybody else on their drive is served meanwhile. */
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorText } from '../../util/records.js';
import { areOnSameDrive } from './driveState.js';
import { DriveSilentError, ifThere, readdir, rename, rm, unlink } from './drives.js';

const MARK = '.tmp-';
const RETRY_MS = 60_000;
let count = 0;
/** The folders that are being deleted. */
const deletions = new Map<string, Promise<void>>();

/** Returns true for the name of a folder that is being deleted, or whose deletion was interrupted. */
export function isDiscarded(name: string): boolean {
  return name.includes(MARK);
}

/** Resolves when the folder and its files are deleted. Another folder can take its place much earlier. */
export async function discardFolder(dir: string): Promise<void> {
  const aside = await setAside(dir);
  if (aside !== null) await deleteFolder(aside);
}

/** Resolves when another folder can take the place of this one. Its files are deleted after that. */
export async function discardInBackground(dir: string): Promise<void> {
  const aside = await setAside(dir);
  if (aside !== null) void deleteWhenPossible(aside);
}

/** Deletes a folder, if there is one. Simultaneous calls share one deletion. */
export function deleteFolder(dir: string): Promise<void> {
  const deletion = deletions.get(dir) ?? deleteFiles(dir).finally(() => deletions.delete(dir));
  deletions.set(dir, deletion);
  return deletion;
}

/** Returns true while the drive of this folder gets free space, because another folder there is being deleted. */
export async function isSpaceBeingFreed(folder: string): Promise<boolean> {
  for (const dir of deletions.keys()) if (await areOnSameDrive(dirname(dir), folder)) return true;
  return false;
}

/** Waits for a drive that has stopped answering: what is left of a live stream can be gigabytes. Never rejects. */
async function deleteWhenPossible(dir: string): Promise<void> {
  try {
    await deleteFolder(dir);
  } catch (error) {
    console.warn(`[folders] could not delete ${dir}`, errorText(error));
    if (!(error instanceof DriveSilentError)) return;
    await delay(RETRY_MS, undefined, { ref: false });
    await deleteWhenPossible(dir);
  }
}

/** Renames the folder. Returns its new path, or null when nothing is left of it. */
async function setAside(dir: string): Promise<string | null> {
  count += 1;
  const aside = `${dir}${MARK}${Date.now()}-${count}`;
  try {
    return await ifThere(rename(dir, aside).then(() => aside));
  } catch {
    await deleteFolder(dir); // on Windows, a folder cannot be renamed while a file in it is open
    return null;
  }
}

/** `rm` with `recursive` would queue all files at once, and every other access to the drive behind them. */
async function deleteFiles(dir: string): Promise<void> {
  for (const entry of (await ifThere(readdir(dir, { withFileTypes: true }))) ?? []) {
    const path = join(dir, entry.name);
    if (entry.isDirectory()) await deleteFiles(path);
    else await ifThere(unlink(path));
  }
  await rm(dir, { recursive: true, force: true }); // something may have been written meanwhile
}
