/** Starts and ends the programs that a simulated home needs. */
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';

const END_LIMIT_MS = 3000;

/** Starts a program that ends with this process, even when this process is killed. */
export function startProgram(command: readonly string[], options: SpawnOptions): ChildProcess {
  return spawn('setpriv', ['--pdeathsig', 'KILL', ...command], options);
}

/** Waits until the program prints a line that contains `text`, and returns that line. */
export function printedLine(child: ChildProcess, output: Readable | null, text = ''): Promise<string> {
  return new Promise((resolve, reject) => {
    if (output === null) return reject(new Error('the output of this program is not read'));
    const lines = createInterface(output);
    lines.on('line', (line) => line.includes(text) && resolve(line));
    child.once('exit', () => reject(new Error(`${child.spawnargs[3]} ended before it was ready`)));
  });
}

export async function endProgram(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'exit');
  child.kill('SIGTERM');
  const force = setTimeout(() => child.kill('SIGKILL'), END_LIMIT_MS);
  await ended;
  clearTimeout(force);
}
