/** Mounts drives that can fall silent, like a network drive that is switched off or a disk that sleeps. */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { startProgram } from '../household/programs.js';

export interface TestDrive {
  /** The same files, which can be read here even while the drive is silent. */
  readonly inside: string;
  /** From now on, every access to the drive waits. */
  silence(): void;
  /** The drive answers again, also to what has been waiting. */
  wake(): void;
  /** Removes the drive, even while it is silent. Its empty mount point remains. */
  unplug(): void;
}

/** The system must not remember anything, or a silent drive would answer some questions. */
const NO_MEMORY = 'attr_timeout=0,entry_timeout=0,negative_timeout=0';

/** Returns false on computers that do not let a program mount such a drive. */
export function canMountDrives(): boolean {
  return spawnSync('sh', ['-c', 'exec 3<>/dev/fuse && command -v bindfs']).status === 0;
}

/** Mounts an empty drive at the folder. `name` is what the system calls it, such as "nas:/films" or "/dev/sdb1". */
export async function mountDrive(folder: string, name = 'nas:/films'): Promise<TestDrive> {
  const inside = mkdtempSync(join(tmpdir(), 'inside-'));
  mkdirSync(folder, { recursive: true });
  const options = ['-f', '--no-allow-other', '-o', NO_MEMORY, '-o', `fsname=${name}`];
  const program = startProgram(['bindfs', ...options, inside, folder], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  do {
    if (program.exitCode !== null) throw new Error('bindfs could not mount the drive');
    await delay(20); // at least once: the agent notices a new drive up to 10 ms late, and until then it must not fall silent
  } while (spawnSync('mountpoint', ['-q', folder]).status !== 0);
  return {
    inside,
    silence: () => void program.kill('SIGSTOP'),
    wake: () => void program.kill('SIGCONT'),
    unplug() {
      execFileSync('umount', ['-l', folder]);
      program.kill('SIGKILL'); // everything that has been waiting for the drive now fails
    },
  };
}
