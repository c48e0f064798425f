/*
 * Runs deadDriveProgram.ts through runWithOwnMounts and compares the lines it prints, in order,
 * with the answers expected while drives are silent. Where canMountDeadDrives returns false, the
 * test is skipped.
 */
import { expect, test } from 'vitest';
import { canMountDeadDrives, runWithOwnMounts } from './deadDrives.js';

test.runIf(canMountDeadDrives())(
  'serves other films and ends a scan while a network drive does not answer',
  async () => {
    // The eight library items near the end are the films added at the start: six on Share, one in
    // Films and one in Series/Nested.
    expect(await runWithOwnMounts('./deadDriveProgram.ts')).toEqual([
      'film on another drive: 200',
      'Scan complete: 0 new, 0 updated, 0 removed. 1 file ignored: 1 unreadable. ' +
        '1 folder not scanned: Share (drive does not answer)',
      'windows: Recording drive not mounted',
      'size of a recording on the drive: Share does not answer',
      'stuck recording on the drive: recording',
      'films to delete: {"confirmed":1,"refused":0,"skipped":1,"failed":0}',
      'recordings started at the backend: 0',
      'recordings on the drive: Share does not answer',
      'folders on the drive: {"folders":[],"volumePresent":false,"root":"Share","separator":"/"}',
      'films on the drive: 404,404,404,404,404,404',
      'items in the library: 8',
      'recordings on the drive that are imported later: 1',
    ]);
  },
  240_000,
);
