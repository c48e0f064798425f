/** Deletes folders of thousands of files without holding up whoever else reads or writes files. */
import { renameSync, rmSync } from 'node:fs';
import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';

const MARK = '.tmp-';
let count = 0;

/** True for the name of a folder that is being deleted, or was when the agent ended. */
export function isDiscarded(name: string): boolean {
  return name.includes(MARK);
}

/** When this function returns its promise, the folder has gone; the promise resolves when its space is free. */
export async function discardFolder(dir: string): Promise<void> {
  const discarded = `${dir}${MARK}${process.pid}-${count++}`;
  try {
    renameSync(dir, discarded);
  } catch {
    rmSync(dir, { recursive: true, force: true }); // it did not exist, or Windows keeps the name of an open file's folder
    return;
  }
  await deleteFolder(discarded);
}

/** One file after the other: `rm` with `recursive` asks for all at once, and every other file access queues behind. */
export async function deleteFolder(dir: string): Promise<void> {
  for (const entry of await readdir(dir, { withFileTypes: true })) {
    const path = join(dir, entry.name);
    if (entry.isDirectory()) await deleteFolder(path);
    else await rm(path, { force: true });
  }
  await rmdir(dir);
}
