/** Mounts drives that no program serves. Every access to them waits, as on a network drive that is switched off. */
import type { ChildProcess } from 'node:child_process';
import { execFile, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';

const MOUNT = 'exec 3<>/dev/fuse && mount -i -t fuse -o fd=3,rootmode=40000,user_id=0,group_id=0 "$1" "$0"';

/** Returns false on computers that do not let a program mount such a drive. */
export function canMountDeadDrives(): boolean {
  return spawnSync('unshare', ['-rm', 'sh', '-c', MOUNT, '/mnt', 'dead'], { timeout: 10_000 }).status === 0;
}

/** The drive reports errors when the returned process is killed. */
export async function mountDeadDrive(folder: string, name: string): Promise<ChildProcess> {
  const drive = spawn('sh', ['-c', `${MOUNT} && echo && exec sleep 200`, folder, name], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(drive.stdout, 'data');
  return drive;
}

/** Does the same before it returns, so that a running scan cannot continue meanwhile. Returns the id of the process. */
export function mountDeadDriveNow(folder: string, name: string): number {
  const start = `${MOUNT} && { sleep 200 >/dev/null 2>&1 & } && echo $!`;
  return Number(execFileSync('sh', ['-c', start, folder, name], { encoding: 'utf8' }));
}

/** Runs a program of this folder that may mount drives, and returns the lines that it prints after "> ". */
export async function runWithOwnMounts(program: string, prepare = 'true'): Promise<string[]> {
  const path = new URL(program, import.meta.url).pathname;
  const start = `ip link set lo up && ${prepare} && exec "$0" "$@"`;
  const args = ['-rmn', 'sh', '-c', start, process.execPath, '--import', 'tsx', path];
  const { stdout } = await promisify(execFile)('unshare', args, { timeout: 200_000, killSignal: 'SIGKILL' });
  return stdout.match(/(?<=^> ).*/gm) ?? [];
}
