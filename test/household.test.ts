/*
 * Points HOME at a folder that holds recordings, and checks that startHousehold rejects it and
 * leaves them in place.
 */
import { existsSync, mkdirSync, mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startHousehold } from './household.js';

test('refuses to start in a home folder that no test has created, and deletes nothing there', async () => {
  const real = mkdtempSync(join(homedir(), 'real-'));
  // Lies in Trevik, a folder that startHousehold removes from a home it accepts.
  const recordings = join(real, 'Trevik', 'Recordings');
  mkdirSync(recordings, { recursive: true });
  process.env.HOME = real;
  await expect(startHousehold()).rejects.toThrow("is not a test's home folder");
  expect(existsSync(recordings)).toBe(true);
});
