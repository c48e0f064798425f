/*
 * Runs the drive program in a process with mounts and a network of its own, and compares the
 * outcomes that it prints.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('reports recordings truthfully when their drive is disconnected, connected again or full', async () => {
  const program = new URL('./driveProgram.ts', import.meta.url).pathname;
  const drives = 'ip link set lo up && mount -t tmpfs tmpfs /media && exec "$0" "$@"';
  // `-r` makes the user root inside, which mounting requires; `-m` and `-n` keep the mounts and
  // the network from the rest of the system.
  const args = ['-rmn', 'sh', '-c', drives, process.execPath, '--import', 'tsx', program];
  const { stdout } = await promisify(execFile)('unshare', args);
  // Other output is ignored: only lines that start with `["` are parsed.
  expect(stdout.match(/^\[".*/gm)?.map((line) => JSON.parse(line))).toEqual([
    ['Pulled out', 'partial', 'RECORDINGS_VOLUME_ABSENT', 'recording', false],
    ['While it is away', 'prevented', 'RECORDINGS_VOLUME_ABSENT', 'failed', false],
    ['Plugged in again', 'partial'],
    ['Filled', 'partial', 'FFMPEG_EXIT', 'partial', true],
    ['No room', 'prevented', 'INSUFFICIENT_DISK_SPACE', 'failed', false],
  ]);
});
