/** Parses the paths in requests. */
import { resolve } from 'node:path';
import { isInside } from '../../../util/isInside.js';

/** Returns the text before the first "?". */
export function pathnameOf(url: string): string {
  return url.split('?', 1)[0] ?? '';
}

/** Returns the decoded text, or null when an escape is malformed. */
export function safeDecode(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/** Returns the path of a file in a folder, or null when the name leads out of the folder. */
export function containedPath(base: string, name: string): string | null {
  const path = resolve(base, name);
  return !name.includes('\0') && isInside(resolve(base), path) ? path : null;
}
