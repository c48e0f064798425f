import { isAbsolute, relative, sep } from 'node:path';

/** Returns whether `child` is inside the folder `parent`. Both must be real paths, because links are not resolved. */
export function isInside(parent: string, child: string): boolean {
  const way = relative(parent, child);
  // Check for "../", not only for "..": a file name may begin with dots, such as "...and justice for all".
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
