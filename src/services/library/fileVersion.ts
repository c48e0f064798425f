/** Tells the versions of a file apart. A file keeps its version when it is renamed or moved. */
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

/** Returns the same text for a file whose size and time are known. */
export function versionOf(sizeBytes: number, mtimeMs: number): string {
  return `${sizeBytes} ${mtimeMs}`;
}
