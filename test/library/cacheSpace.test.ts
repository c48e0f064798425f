import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('on a full drive, stops a conversion that does not fit; for a recording, also deletes those being watched', async () => {
  const program = new URL('./spaceProgram.ts', import.meta.url).pathname;
  const drive = 'ip link set lo up && mount -t tmpfs -o size=8g home "$HOME" && exec "$0" "$@"';
  const args = ['-rmn', 'sh', '-c', drive, process.execPath, '--import', 'tsx', program];
  const { stdout, stderr } = await promisify(execFile)('unshare', args);
  expect(stderr).toContain('[hlsCache] generate failed lib:long.d-am: the drive is full');
  expect(stdout.match(/(?<=^> ).*/gm)).toEqual([
    'long plays',
    'short plays',
    'long plays',
    'recordings: 1',
    'short does not play',
    'short plays',
    'recordings: 1',
  ]);
  expect(stdout.match(/(?<=\[cacheSpace\] deleted lib:)\w+/g)).toEqual([
    ...['oldest', 'old', 'long', 'short'],
  ]);
}, 300_000); // it takes 45 seconds on an idle machine
