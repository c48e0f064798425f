import { basename, dirname } from 'node:path';

/** Returns the macOS app that contains the program, such as `/Applications/KORVA.app`, or null. */
export function bundlePathFor(execPath: string): string | null {
  const folder = dirname(execPath);
  const bundle = dirname(dirname(folder));
  return basename(folder) === 'MacOS' && bundle.endsWith('.app') ? bundle : null;
}
