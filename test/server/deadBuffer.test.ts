/*
 * Runs a separate program within its own mounts and compares the lines it reports, in order, with
 * the answers expected before, during and after the hang.
 */
import { expect, test } from 'vitest';
import { canMountDeadDrives, runWithOwnMounts } from '../library/deadDrives.js';

test.runIf(canMountDeadDrives())(
  'continues a channel on another drive when the drive of its live buffer stops answering',
  async () => {
    expect(await runWithOwnMounts('../server/deadBufferProgram.ts')).toEqual([
      '/stream/2.2/playlist.m3u8: 200',
      '/health: 200',
      '/stream/2.2/stream.m3u8: 404',
      '/stream/2.2/playlist.m3u8: 200',
      '/stream/2.2/stream.m3u8: 200',
    ]);
  },
  240_000,
);
