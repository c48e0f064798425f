import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test.runIf(existsSync('/dev/fuse'))(
  'plays films and live TV while a server with library folders and the recordings is switched off',
  async () => {
    const program = new URL('./deadServerProgram.ts', import.meta.url).pathname;
    const start = 'ip link set lo up && mount -t tmpfs tmpfs /media && exec "$0" "$@"';
    const args = ['-rmn', 'sh', '-c', start, process.execPath, '--import', 'tsx', program];
    const { stdout } = await promisify(execFile)('unshare', args, {
      timeout: 200_000,
      killSignal: 'SIGKILL',
    });
    const silent = ['Films', 'Kids', 'Music', 'News'].map((name) => `${name} (drive does not answer)`);
    expect(stdout.match(/(?<=^> ).*/gm)).toEqual([
      'Scan complete: 0 new, 0 updated, 0 removed. 3 files ignored: 1 outside the folder, 2 unreadable. ' +
        `4 folders not scanned: ${silent.join('; ')}`,
      '/library/id: 200',
      '/storage/summary: 500',
      '/recording-folders: 500',
      '/recording/1/stream.m3u8: 404',
      '/recording/1/1.ts: 404',
      '/stream/2.1/playlist.m3u8: 200',
      '/library/id: 200',
    ]);
  },
  240_000,
);
