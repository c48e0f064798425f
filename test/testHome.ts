/** Keeps tests away from the real home folder, where they would delete recordings and overwrite settings. */
import { mkdtempSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';

/** Creates a home folder, and makes it the HOME of this process and of the programs that it starts. */
export function enterTestHome(): string {
  const home = mkdtempSync(join(tmpdir(), 'home-')); // keep the path short: Node.js silently cuts the path of a socket after 107 bytes
  process.env.HOME = home;
  process.env.TEST_HOME = home;
  return testHome(); // fails in a worker thread, where `homedir()` ignores HOME
}

/** Returns the home folder, or throws if no test has created it. */
export function testHome(): string {
  const home = homedir();
  if (home !== process.env.TEST_HOME)
    throw new Error(`${home} is not a test's home folder: start this program through its test`);
  return home;
}
