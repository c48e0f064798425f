/** Runs once around all tests: what many of them need is made by one, and whatever they leave goes with one folder. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepareProgrammes } from '../household/tuner/programmes.js';

export default async function setUp(): Promise<() => void> {
  await prepareProgrammes();
  const folder = mkdtempSync(join(tmpdir(), 'test-'));
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
