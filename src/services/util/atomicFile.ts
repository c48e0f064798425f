/** Small state files: read with forgiveness, written whole or not at all. */
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

export interface WriteOptions {
  secret?: boolean;
  durable?: boolean;
}

/** The parsed JSON of a file, or undefined when it is missing, unreadable or no JSON. */
export function readJsonFile(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/**
 * Writes beside the target and renames over it, so that a reader never sees half a file.
 * With `secret` the folder is the owner's alone and so is the file. With `durable` a power cut right afterwards leaves
 * the old content or the new; it waits for the disk, so it is for what changes rarely. Throws when it fails; nothing is
 * left behind.
 */
export function writeFileAtomic(path: string, content: string, options: WriteOptions = {}): void {
  const mode = options.secret ? 0o600 : 0o644;
  const dir = dirname(path);
  const temporary = `${path}.${process.pid}.tmp`;
  mkdirSync(dir, options.secret ? { recursive: true, mode: 0o700 } : { recursive: true });
  if (options.secret && process.platform !== 'win32') chmodSync(dir, 0o700);
  try {
    writeFileSync(temporary, content, { mode, flush: options.durable });
    if (process.platform !== 'win32') chmodSync(temporary, mode); // the umask and a left-over file have a say otherwise
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** JSON with 2-space indentation and a final newline, written like `writeFileAtomic`. */
export function writeJsonAtomic(path: string, value: unknown, options: WriteOptions = {}): void {
  writeFileAtomic(path, `${JSON.stringify(value, null, 2)}\n`, options);
}
