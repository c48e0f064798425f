import { stat } from '../core/drives.js';

/** Returns a text that changes when the file is replaced or written to; null while there is no such file. */
export async function fileVersion(path: string): Promise<string | null> {
  try {
    const { size, mtimeMs } = await stat(path);
    return `${size} ${mtimeMs}`;
  } catch {
    return null;
  }
}
