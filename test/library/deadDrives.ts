/** Mounts drives that no program serves. Every access to them waits, as on a network drive that is switched off. */
import { execFile, execFileSync, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';

const MOUNT = 'exec 3<>/dev/fuse && mount -i -t fuse -o fd=3,rootmode=40000,user_id=0,group_id=0 "$1" "$0"';

/** Returns false on computers that do not let a program mount such a drive. */
export function canMountDeadDrives(): boolean {
  return spawnSync('unshare', ['-rm', 'sh', '-c', MOUNT, '/mnt', 'dead'], { timeout: 10_000 }).status === 0;
}

/**
 * Returns the id of a process. When that is killed, the drive reports errors.
 *
 * Nothing else runs meanwhile and for 20 ms, because the agent takes it for granted that a drive answers when it has just been
 * mounted: it would read this one itself, and wait for ever.
 */
export function mountDeadDrive(folder: string, name: string): number {
  const start = `${MOUNT} && sleep 0.02 && { sleep 200 >/dev/null 2>&1 & } && echo $!`;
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
