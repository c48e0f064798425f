/** Runs once before all tests. Creates the files that many of them need, and deletes their temporary files at the end. */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { AUTHORITY_FILE, prepareAuthority } from '../household/provider/authority.js';
import { removeFolder } from '../household/removeFolder.js';
import { prepareProgrammes } from '../household/tuner/programmes.js';

export default async function setUp(): Promise<() => Promise<void>> {
  prepareAuthority();
  process.env.NODE_EXTRA_CA_CERTS = AUTHORITY_FILE; // Node.js reads this when a test process starts
  await prepareProgrammes();
  const folder = mkdtempSync(join(tmpdir(), 'test-'));
  process.env.TMPDIR = folder;
  return () => removeFolder(folder);
}
