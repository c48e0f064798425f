/** Deletes a folder into which a program may still write while it ends. */
import { rm } from 'node:fs/promises';

/** `rmSync` would fail despite its `maxRetries`: it repeats only its last step, and does not delete the new files. */
export function removeFolder(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 10 });
}
