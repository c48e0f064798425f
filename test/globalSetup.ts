/**
 * Runs once before all tests. Creates the files that many of them need. At the end, deletes their temporary files and
 * names the tests that could not run on this computer.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestModule, TestProject, TestResultSkipped } from 'vitest/node';
import { AUTHORITY_FILE, prepareAuthority } from '../household/provider/authority.js';
import { removeFolder } from '../household/removeFolder.js';
import { prepareProgrammes } from '../household/tuner/programmes.js';

export default async function setUp({ vitest }: TestProject): Promise<() => Promise<void>> {
  prepareAuthority();
  process.env.NODE_EXTRA_CA_CERTS = AUTHORITY_FILE; // Node.js reads this when a test process starts
  await prepareProgrammes();
  const folder = mkdtempSync(join(tmpdir(), 'test-'));
  process.env.TMPDIR = folder;
  return async () => {
    await removeFolder(folder);
    nameSkipped(vitest.state.getTestModules());
  };
}

/** Leaves out tests that the command line has not chosen: only a test that skips itself gives a reason. */
function nameSkipped(files: TestModule[]): void {
  for (const file of files)
    for (const test of file.children.allTests('skipped')) {
      const { note } = test.result() as TestResultSkipped;
      if (note !== undefined) console.warn(`NOT TESTED: ${test.fullName}: ${note}`);
    }
}
