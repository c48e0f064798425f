/** Reads small files without failing, and writes files atomically. */
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

export interface WriteOptions {
  secret?: boolean;
  durable?: boolean;
}

/** Returns the parsed JSON of a file, or undefined when the file is missing, unreadable or not JSON. */
export function readJsonFile(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/**
 * Writes a temporary file beside the target and renames it, so that a reader never sees half a file. Throws when that
 * fails, and leaves no temporary file behind.
 *
 * With `secret`, only the user can access the file and its folder. With `durable`, the file is intact even after a power
 * cut. Use that only for files that change rarely, because it waits for the disk.
 */
export function writeFileAtomic(path: string, content: string, options: WriteOptions = {}): void {
  const mode = options.secret ? 0o600 : 0o644;
  const dir = dirname(path);
  const temporary = `${path}.${process.pid}.tmp`;
  mkdirSync(dir, options.secret ? { recursive: true, mode: 0o700 } : { recursive: true });
  if (options.secret && process.platform !== 'win32') chmodSync(dir, 0o700);
  try {
    writeFileSync(temporary, content, { mode, flush: options.durable });
    if (process.platform !== 'win32') chmodSync(temporary, mode); // `mode` above is reduced by the umask, and ignored when the file exists
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Like `writeFileAtomic`, for JSON with 2-space indentation and a final newline. */
export function writeJsonAtomic(path: string, value: unknown, options: WriteOptions = {}): void {
  writeFileAtomic(path, `${JSON.stringify(value, null, 2)}\n`, options);
}
