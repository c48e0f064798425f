/**
 * Runs once before all tests. Creates the files that many of them need. At the end, deletes their temporary files and
 * names the tests that could not run on this computer.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestModule, TestProject } from 'vitest/node';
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
    const isFiltered = vitest.config.testNamePattern !== undefined; // then most tests are skipped on purpose
    if (!isFiltered) nameSkipped(vitest.state.getTestModules());
  };
}

function nameSkipped(files: TestModule[]): void {
  const tests = files.flatMap((file) => [...file.children.allTests()]);
  const skipped = tests.filter(({ options }) => options.mode === 'skip');
  if (skipped.length === 0) return;
  console.warn('NOT TESTED, because this computer lacks a device or a program:');
  for (const test of skipped) console.warn(`  ${test.module.relativeModuleId} > ${test.fullName}`);
}
