/** Runs once around all tests: what many of them need is made by one, and whatever they leave goes with one folder. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { AUTHORITY_FILE, prepareAuthority } from '../household/provider/authority.js';
import { prepareProgrammes } from '../household/tuner/programmes.js';

export default async function setUp(): Promise<() => void> {
  prepareAuthority();
  process.env.NODE_EXTRA_CA_CERTS = AUTHORITY_FILE; // read when a test's process starts
  await prepareProgrammes();
  const folder = mkdtempSync(join(tmpdir(), 'test-'));
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
