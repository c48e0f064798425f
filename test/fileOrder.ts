/** Starts the test files that take longest first. Otherwise, one of them could still run when all others have finished. */
import { readFileSync } from 'node:fs';
import { BaseSequencer } from 'vitest/node';

/** What tests that take long start: the whole agent, a desktop, a program of their own, tuners, random evenings or films. */
const TAKES_LONG = /startAgent|startDesktop|Program\.ts|evenings|tuners:|makeFilm/;
/** Added to the length of such a file, in characters, because a single one of these tests can take a minute. */
const EXTRA_LENGTH = 10_000;

type TestFiles = Parameters<BaseSequencer['sort']>[0];

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestFiles): Promise<TestFiles> {
    const estimated = files.map((file) => ({ file, length: estimate(file.moduleId) }));
    return estimated.sort((a, b) => b.length - a.length).map(({ file }) => file);
  }
}

/** Estimates from its text how long a test file takes. Only the order depends on it, so it need not be exact. */
function estimate(path: string): number {
  const text = readFileSync(path, 'utf8');
  return text.length + (TAKES_LONG.test(text) ? EXTRA_LENGTH : 0);
}
