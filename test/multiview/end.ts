import { readdirSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { until } from '../household.js';

// Other test files run at the same time, and each should only see the folders of its own multiview.
process.env.TMPDIR = homedir();

/** Ends the session, and waits until nothing is written into its folder any more. */
export async function endMultiview(): Promise<void> {
  (await import('../../src/services/multiview/compositor.js')).stopComposite('the test is over');
  await until(() => sessionFolders().length === 0);
}

export function sessionFolders(): string[] {
  return readdirSync(tmpdir()).filter((name) => name.startsWith('trevik-composite-'));
}
