/** Deletes folders with thousands of files without delaying other file access. */
import { renameSync, rmSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

const MARK = '.tmp-';
let count = 0;

/** Returns true for a folder that is being deleted, or whose deletion was interrupted. */
export function isDiscarded(name: string): boolean {
  return name.includes(MARK);
}

/** Removes the folder at once. The promise resolves when its files are deleted, too. */
export async function discardFolder(dir: string): Promise<void> {
  const discarded = `${dir}${MARK}${process.pid}-${count++}`;
  try {
    renameSync(dir, discarded);
  } catch {
    rmSync(dir, { recursive: true, force: true }); // it does not exist, or a file in it is open on Windows
    return;
  }
  await deleteFolder(discarded);
}

/** Deletes one file at a time. `rm` with `recursive` would queue all files at once, and other file access behind them. */
export async function deleteFolder(dir: string): Promise<void> {
  for (const entry of await readdir(dir, { withFileTypes: true }).catch(() => [])) {
    const path = join(dir, entry.name);
    if (entry.isDirectory()) await deleteFolder(path);
    else await rm(path, { force: true });
  }
  await rm(dir, { recursive: true, force: true }); // a sweep may have deleted it at the same time
}
