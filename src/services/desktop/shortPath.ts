/** Shortens paths for menus and windows. */

/** Returns at most `max` characters: the end of a long path, because people recognise the folder's name. */
export function shortPath(path: string, max = 42): string {
  return path.length <= max ? path : `…${path.slice(1 - max).trimStart()}`;
}

/** The same for a row of the tray menu, which has more room. */
export function shortenPath(path: string, max = 60): string {
  return shortPath(path, max);
}
