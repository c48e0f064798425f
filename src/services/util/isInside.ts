import { isAbsolute, relative, sep } from 'node:path';

/** Whether the child lies strictly below the parent. Both must be real paths: a link would hide where it leads. */
export function isInside(parent: string, child: string): boolean {
  const way = relative(parent, child);
  // A name may begin with dots: "...and justice for all".
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
