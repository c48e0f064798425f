/*
 * Starts real processes that run the lifecycle program, sends them signals, and judges them by
 * their output and exit codes. `start` records its child in `started`, and `successorOf` records a
 * relaunched process, which is not a child of the test, in `successors`; the hook after each test
 * kills both kinds. Settings reach a program through `process.env`, which is copied when the child
 * is spawned, so a test must set them before it calls `start`.
 */
import type { ChildProcess } from 'node:child_process';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, expect, test, vi } from 'vitest';

const program = fileURLToPath(new URL('lifecycleProgram.ts', import.meta.url));
const started: ChildProcess[] = [];
const successors: number[] = [];

afterEach(() => {
  delete process.env.XDG_CONFIG_HOME;
  // `splice(0)` empties the list while returning its entries, so the next cleanup does not signal
  // the same processes again.
  for (const child of started.splice(0)) child.kill('SIGKILL');
  for (const pid of successors.splice(0)) process.kill(pid, 'SIGKILL');
});

function start() {
  const child = spawn(process.execPath, ['--import', 'tsx', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  started.push(child);
  let output = '';
  child.stdout.on('data', (data) => {
    output += data;
  });
  // Searches everything printed since the start, so a text that came before the call is found too.
  const saw = (text: string) => vi.waitFor(() => expect(output).toContain(text), { timeout: 40_000 });
  // The exit listener is attached at once, so a test may await `ended` long after the process is
  // gone. The code is null when a signal ended it.
  return { child, saw, output: () => output, ended: once(child, 'exit').then(([code]) => code) };
}

test('one of several simultaneous launches runs and is told about the others, also after a crash', async () => {
  // The name has 44 × 4 = 176 characters: too long for a socket path, but still allowed as the
  // name of one folder.
  process.env.XDG_CONFIG_HOME = join(
    process.env.HOME ?? '',
    'a-folder-name-past-the-limit-of-socket-paths'.repeat(4),
  );
  mkdirSync(process.env.XDG_CONFIG_HOME);
  const crashed = start();
  await crashed.saw('running');
  crashed.child.kill('SIGKILL');
  await crashed.ended;

  const launches = [start(), start(), start()];
  const codes: unknown[] = [];
  for (const launch of launches) void launch.ended.then((code) => codes.push(code));
  // Exactly two launches must give up with 3. The survivor is then the one whose `exitCode` is
  // still null.
  await vi.waitFor(() => expect(codes).toEqual([3, 3]), { timeout: 40_000 });
  const first = launches.find((launch) => launch.child.exitCode === null);
  await vi.waitFor(() => expect(first?.output().match(/second launch/g)).toHaveLength(2));
});

test('starts without the instance lock when the data folder is not writable', async () => {
  // Nothing can be created below `/dev/null`, because it is not a folder.
  process.env.XDG_CONFIG_HOME = '/dev/null';
  await start().saw('running');
});

test('a held quit waits for the next quit request, and a listener that throws does not stop it', async () => {
  const agent = start();
  await agent.saw('running');
  agent.child.kill('SIGTERM');
  await agent.saw('pass 1');
  // The program holds only its first pass, so this second request leads to pass 2 and exit code 0.
  agent.child.kill('SIGTERM');
  expect(await agent.ended).toBe(0);
  await agent.saw('pass 2');
});

test('ends although a network drive does not answer', async () => {
  const pipe = join(process.env.HOME ?? '', 'pipe');
  execFileSync('mkfifo', [pipe]); // reading it never ends, because nobody writes to it
  process.env.DRIVE_WITHOUT_ANSWER = pipe;
  const agent = start();
  // The child already has its own copy of the variable, and later programs must not inherit it.
  delete process.env.DRIVE_WITHOUT_ANSWER;
  await agent.saw('running');
  agent.child.kill('SIGTERM');
  await agent.saw('pass 1');
  agent.child.kill('SIGTERM');
  await agent.ended;
});

test('of the programs that are opened while the agent quits, the last one runs after it, and the agent does not restart', async () => {
  const agent = start();
  await agent.saw('running');
  agent.child.kill('SIGTERM');
  await agent.saw('pass 1');
  const earlier = start();
  await agent.saw('was opened again');
  const last = start();
  // The newer launch displaces the earlier one, which ends with 3, while `last` goes on waiting
  // for the agent.
  expect(await earlier.ended).toBe(3);
  expect(last.output()).not.toContain('running');
  agent.child.kill('SIGUSR2');
  expect(await agent.ended).toBe(75);
  await last.saw('running');
  // A relaunched agent would write a second `running` to this same output.
  expect(agent.output().match(/running/g)).toHaveLength(1);
});

test('relaunchAfterExit starts a new process when the old one has ended', async () => {
  const agent = start();
  await agent.saw('running');
  agent.child.kill('SIGUSR2');
  expect(await agent.ended).toBe(75);
  await successorOf(agent);
});

/** Waits for the new process, which writes to the same output as the old one. */
async function successorOf(agent: ReturnType<typeof start>) {
  await vi.waitFor(() => expect(agent.output().match(/running/g)).toHaveLength(2), { timeout: 40_000 });
  // Without the `m` flag, `$` matches only at the very end of the output, so this is the pid of
  // the newest line.
  const pid = Number(agent.output().match(/pid=(\d+)\n$/)?.[1]);
  successors.push(pid);
  expect(pid).not.toBe(agent.child.pid);
}
