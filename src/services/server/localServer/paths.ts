/** Reading the paths that callers send. */
import { resolve } from 'node:path';
import { isInside } from '../../util/isInside.js';

/** The text before the first "?". */
export function pathnameOf(url: string): string {
  return url.split('?', 1)[0] ?? '';
}

/** The decoded text, or null when an escape is malformed. */
export function safeDecode(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/** The path of a name below a folder, or null when it would lie anywhere else. */
export function containedPath(base: string, name: string): string | null {
  const path = resolve(base, name);
  return !name.includes('\0') && isInside(resolve(base), path) ? path : null;
}
