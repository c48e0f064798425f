import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('when a recording lacks space, deletes idle conversions first, then running ones, then those being watched', async () => {
  const program = new URL('./spaceProgram.ts', import.meta.url).pathname;
  const drive = 'ip link set lo up && mount -t tmpfs -o size=8g home "$HOME" && exec "$0" "$@"';
  const args = ['-rmn', 'sh', '-c', drive, process.execPath, '--import', 'tsx', program];
  const { stdout } = await promisify(execFile)('unshare', args);
  expect(stdout.match(/(?<=^> ).*/gm)).toEqual([
    'short plays',
    'long plays',
    'recordings: 1',
    'short does not play',
    'short plays',
    'recordings: 1',
  ]);
  expect(stdout.match(/(?<=\[cacheSpace\] deleted lib:)\w+/g)).toEqual(['old', 'long', 'short']);
}, 120_000);
