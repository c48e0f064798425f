import { isAbsolute, relative } from 'node:path';

/** Whether the child lies strictly below the parent. Both must be real paths: a link would hide where it leads. */
export function isInside(parent: string, child: string): boolean {
  const way = relative(parent, child);
  return way !== '' && !isAbsolute(way) && !way.startsWith('..');
}
