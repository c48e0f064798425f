/** Finds the files that a child process has open. */
import type { ChildProcess } from 'node:child_process';
import { readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';

/** Returns their present paths, even if they were renamed. Only Linux tells them; elsewhere the list is empty. */
export async function openFilesOf({ pid }: ChildProcess): Promise<string[]> {
  const folder = `/proc/${pid}/fd`;
  const names = await readdir(folder).catch(() => []);
  const paths = await Promise.all(names.map((name) => readlink(join(folder, name)).catch(() => '')));
  return paths.filter((path) => path.startsWith('/')); // the others are pipes and sockets
}
