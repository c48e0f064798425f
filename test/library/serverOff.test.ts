/*
 * Runs serverOffProgram.ts through runWithOwnMounts, where dead drives can be mounted, and
 * compares its output: for each of three phases, the notice of the interrupted scan and that of
 * the next.
 */
import { expect, test } from 'vitest';
import { canMountDeadDrives, runWithOwnMounts } from './deadDrives.js';

test.runIf(canMountDeadDrives())(
  'ends a scan when a server is switched off meanwhile, and completes the work in the next scan',
  async () => {
    const silent = '1 folder not scanned: Films (drive does not answer)';
    // The 3, 2 and 1 are the films A to C, then D and E, then the removed A.mkv.
    expect(await runWithOwnMounts('./serverOffProgram.ts')).toEqual([
      `walking: Scan complete: 0 new, 0 updated, 0 removed. 2 files ignored: 2 unreadable. ${silent}`,
      'walking: Scan complete: 3 new, 0 updated, 0 removed',
      `posting: Scan complete: 0 new, 0 updated, 0 removed. ${silent}`,
      'posting: Scan complete: 2 new, 0 updated, 0 removed',
      `deleting: Scan complete: 0 new, 0 updated, 0 removed. ${silent}`,
      'deleting: Scan complete: 0 new, 0 updated, 1 removed',
    ]);
  },
  240_000,
);
