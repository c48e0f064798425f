/** Tells files and their versions apart. A file keeps both its version and its number when it is renamed. */
import { stat } from '../core/drives.js';

/** Returns a text that changes when the file is replaced or written to; null while there is no such file. */
export async function fileVersion(path: string): Promise<string | null> {
  try {
    const { size, mtimeMs } = await stat(path);
    return versionOf(size, mtimeMs);
  } catch {
    return null;
  }
}

/**
 * Returns the number that a file has on its drive and keeps when it is renamed there; a copy has another one. Returns null when
 * there is no such file, or when the drive does not number its files.
 */
export async function fileNumber(path: string): Promise<string | null> {
  const stats = await stat(path, { bigint: true }).catch(() => null);
  return stats?.ino ? String(stats.ino) : null;
}

/** Returns the same text as `fileVersion` for a file whose size and time are known. */
export function versionOf(sizeBytes: number, mtimeMs: number): string {
  return `${sizeBytes} ${mtimeMs}`;
}
