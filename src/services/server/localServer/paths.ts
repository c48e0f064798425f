/** Reading the paths that callers send. */
import { resolve, sep } from 'node:path';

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
  if (name.includes('\0')) return null;
  const root = resolve(base);
  const path = resolve(root, name);
  return path.startsWith(root + sep) ? path : null;
}
