/*
 * Runs deadServerProgram.ts in a network and mount namespace of its own and compares all the lines
 * it prints, in their order, with one fixed list.
 */
import { expect, test } from 'vitest';
import { canMountDeadDrives, runWithOwnMounts } from './deadDrives.js';

// Waits 240 s, longer than the 200 s after which runWithOwnMounts kills a program that hangs.
test.runIf(canMountDeadDrives())(
  'plays films and live TV while a server with library folders and the recordings is switched off',
  async () => {
    const answers = await runWithOwnMounts('./deadServerProgram.ts', 'mount -t tmpfs tmpfs /media');
    const silent = ['Films', 'Kids', 'Music', 'News'].map((name) => `${name} (drive does not answer)`);
    expect(answers).toEqual([
      'Scan complete: 0 new, 0 updated, 0 removed. 3 files ignored: 1 outside the folder, 2 unreadable. ' +
        `4 folders not scanned: ${silent.join('; ')}`,
      '/library/id: 200',
      '/storage/summary: 200',
      '/recording-folders: 200',
      '/recording/1/stream.m3u8: 404',
      '/recording/1/1.ts: 404',
      '/stream/2.1/playlist.m3u8: 200',
      '/library/id: 200',
      'at the next start: fellBackToDefault',
    ]);
  },
  240_000,
);
