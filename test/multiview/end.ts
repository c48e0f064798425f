import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { until } from '../household.js';

/** Ends the session, and waits until nothing is written into its folder any more. */
export async function endMultiview(): Promise<void> {
  (await import('../../src/services/multiview/compositor.js')).stopComposite('the test is over');
  await until(() => sessionFolders().length === 0);
}

export function sessionFolders(): string[] {
  return readdirSync(tmpdir()).filter((name) => name.startsWith('trevik-composite-'));
}
