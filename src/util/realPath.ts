import { realpath } from 'node:fs';
import { promisify } from 'node:util';

/** The agent resolves paths for every segment that it serves. `realpath` of `node:fs/promises` takes ten times as long. */
const resolveLinks = promisify(realpath.native);

/** Returns the path with its links resolved, or null when there is no such file. */
export function realPathOrNull(path: string): Promise<string | null> {
  return resolveLinks(path).catch(() => null);
}
