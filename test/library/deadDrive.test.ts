import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test.runIf(existsSync('/dev/fuse'))(
  'serves other films and ends a scan while a network drive does not answer',
  async () => {
    const program = new URL('./deadDriveProgram.ts', import.meta.url).pathname;
    const start = 'ip link set lo up && exec "$0" "$@"';
    const args = ['-rmn', 'sh', '-c', start, process.execPath, '--import', 'tsx', program];
    const { stdout } = await promisify(execFile)('unshare', args, {
      timeout: 200_000,
      killSignal: 'SIGKILL',
    });
    expect(stdout.match(/(?<=^> ).*/gm)).toEqual([
      'windows: Recording drive not mounted',
      'film on another drive: 200',
      'Scan complete: 0 new, 0 updated, 0 removed. 1 file ignored: 1 unreadable. ' +
        '1 folder not scanned: Share (drive does not answer)',
      'size of a recording on the drive: Share does not answer',
      'recordings on the drive: Share does not answer',
      'films on the drive: 404,404,404,404,404,404',
      'items in the library: 8',
    ]);
  },
  240_000,
);
