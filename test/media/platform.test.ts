import type { ChildProcess } from 'node:child_process';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import {
  resolveUnpacked,
  stopProcess,
  WINDOWS_USER_WRITABLE_FFMPEG_DIRS,
} from '../../src/services/media/platform.js';

const system = process.platform;
const PATH = process.env.PATH;
const pretend = (platform: string) => Object.defineProperty(process, 'platform', { value: platform });

afterEach(() => {
  pretend(system);
  process.env.PATH = PATH;
  vi.doUnmock('node:fs');
});

/** Starts a shell script and waits for its first output. */
async function running(script: string, stdin: 'pipe' | 'ignore' = 'ignore'): Promise<ChildProcess> {
  const child = spawn('sh', ['-c', script], { stdio: [stdin, 'pipe', 'ignore'] });
  await once(child.stdout ?? child, 'data');
  return child;
}

const ends = 'trap "exit 0" TERM; echo ready; while :; do sleep 0.05; done';
const ignores = 'trap "" TERM; echo ready; while :; do sleep 0.05; done';
// The script ends, but its background process keeps the output open, so `close` does not come.
const lingers = 'trap "" TERM; sleep 3 & echo ready; wait';

test.each([
  ['ends when asked', ends, 'graceful'],
  ['ignores the request', ignores, 'forced'],
  ['never closes', lingers, 'abandoned'],
])('stops a child that %s', async (_, script, outcome) => {
  const child = await running(script);
  const waits = outcome === 'graceful' ? {} : { gracefulMs: 100, forceMs: 300 };
  expect(await stopProcess(child, waits)).toBe(outcome);
  expect(child.listenerCount('close')).toBe(0);
  expect(await stopProcess(child)).toBe('graceful'); // it has ended by now
});

test('returns at once for a child that never started', async () => {
  const child = spawn('/no/such/program');
  const failed = once(child, 'error');
  expect(await stopProcess(child)).toBe('graceful');
  await failed;
});

test('on Windows, writes "q" to ffmpeg and uses taskkill when it does not end', async () => {
  const tools = mkdtempSync(join(tmpdir(), 'tools-'));
  writeFileSync(join(tools, 'taskkill'), '#!/bin/sh\n[ "$1$3$4" = /PID/T/F ] && kill -9 "$2"\n');
  chmodSync(join(tools, 'taskkill'), 0o755);
  const quits = await running('echo ready; head -c 1 | grep -q q', 'pipe');
  const deaf = await running(ends);
  const ignoring = await running(ends, 'pipe');
  pretend('win32');
  expect(await stopProcess(quits)).toBe('graceful');
  process.env.PATH = `${tools}:${PATH}`;
  expect(await stopProcess(deaf)).toBe('forced'); // immediately, because its input is closed
  process.env.PATH = '/nowhere';
  expect(await stopProcess(ignoring, { gracefulMs: 100 })).toBe('forced'); // taskkill is missing here
});

/** Starts a new run on a computer where only these files exist. The returned function chooses its ffmpeg. */
async function startOn(platform: string, exists: (path: string) => boolean): Promise<() => string> {
  vi.doMock('node:fs', async (original) => ({
    ...(await original<typeof import('node:fs')>()),
    statSync: (path: string) => ({ isFile: () => exists(path) }),
  }));
  vi.resetModules();
  const fresh = await import('../../src/services/media/platform.js');
  pretend(platform);
  return fresh.resolveFfmpegBin;
}

async function chosenOn(platform: string, exists: (path: string) => boolean): Promise<string> {
  let isDeleted = false;
  const choose = await startOn(platform, (path) => !isDeleted && exists(path));
  const chosen = choose();
  isDeleted = true;
  expect(choose()).toBe(chosen);
  return chosen;
}

test('uses an ffmpeg that is installed or moved while the agent runs', async () => {
  let installed = '';
  const choose = await startOn('linux', (path) => path === installed);
  choose();
  for (installed of ['/usr/local/bin/ffmpeg', '/usr/bin/ffmpeg']) expect(choose()).toBe(installed);
});

test('finds ffmpeg in the known folders, else in the search path, else in the application', async () => {
  const tools = mkdtempSync(join(tmpdir(), 'tools-'));
  const onPath = join(tools, 'ffmpeg');
  writeFileSync(onPath, '');
  chmodSync(onPath, 0o755);
  expect(await chosenOn('linux', (path) => path.startsWith('/usr/'))).toBe('/usr/local/bin/ffmpeg');
  process.env.PATH = `${tools}:${PATH}`;
  expect(await chosenOn('linux', (path) => path === onPath)).toBe(onPath);
  expect(await chosenOn('linux', () => false)).toMatch(/\/bin\/ffmpeg$/);
  const planted = (path: string) =>
    path === onPath || WINDOWS_USER_WRITABLE_FFMPEG_DIRS.some((dir) => path.startsWith(dir));
  expect(await chosenOn('win32', planted)).toMatch(/bin.ffmpeg\.exe$/);
  expect(planted(await chosenOn('win32', planted))).toBe(false);
});

test('returns the path beside the archive for a packaged program', () => {
  const resources = mkdtempSync(join(tmpdir(), 'resources-'));
  const unpacked = join(resources, 'app.archive.unpacked/bin/ffmpeg');
  mkdirSync(dirname(unpacked), { recursive: true });
  writeFileSync(unpacked, '');
  expect(resolveUnpacked(join(resources, 'app.archive/bin/ffmpeg'))).toBe(unpacked);
  for (const path of [unpacked, '/opt/my-app.archive/ffmpeg', join(resources, 'app.archive/bin/none')]) {
    expect(resolveUnpacked(path)).toBe(path);
  }
});
