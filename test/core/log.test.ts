import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

const real = { ...console };
let log: typeof import('../../src/services/core/log.js');
let printed: string[];

beforeEach(async () => {
  printed = [];
  Object.assign(console, real, {
    log: (line: string) => printed.push(line),
    error: (line: string) => printed.push(line),
  });
  vi.resetModules();
  log = await import('../../src/services/core/log.js');
  log.installLogCapture();
  return () => void Object.assign(console, real);
});

const folder = () => mkdtempSync(join(tmpdir(), 'log-'));
const texts = () => log.getLogTail(400).map((entry) => entry.text);

test('keeps the latest 400 lines in memory, shortened and without keepalive lines', () => {
  console.log('[tunnel] client ping');
  console.log('[tunnel] client ping late');
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  console.error('failed', new Error('disk full'), { a: 1 }, circle);
  console.log('x'.repeat(1000));
  expect(texts()).toEqual([
    '[tunnel] client ping late',
    'failed disk full {"a":1} [object Object]',
    'x'.repeat(400),
  ]);
  for (let i = 0; i < 400; i++) console.log(`line ${i}`);
  expect(texts()).toHaveLength(400);
  expect(texts()[0]).toBe('line 0');
  expect(log.getLogTail()).toHaveLength(60);
});

test('the lines about 300 schedules are in the log file, and leave what went wrong before them in memory', () => {
  log.startFileLogging(folder());
  console.warn('[main] This session has no keyring — running without');
  for (let n = 1; n <= 300; n++) {
    console.log(`[scheduler] Pre-flight in ${n} min for "News"`);
    console.log(`[scheduler] Recording scheduled in ${n + 5} min: "News"`);
  }
  expect(texts()).toEqual(['[main] This session has no keyring — running without']);
  expect(readFileSync(log.getLogFilePath() ?? '', 'utf8').match(/"News"\n/g)).toHaveLength(600);
});

test('hides secrets in the console, in memory and in the log file', async () => {
  const { registerSecret } = await import('../../src/util/redact.js');
  log.startFileLogging(folder());
  const opaque = 'refresh-3f9a8b7c';
  registerSecret(opaque);
  const jwt = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiJhbm4ifQ.c2lnbmF0dXJl';
  console.log(
    `GET https://ann@mail.example:it's-pass@host.example/agent/tunnel?token=abc&x=1 Bearer ${jwt} ${opaque}`,
  );
  console.error(
    'request failed',
    Object.assign(new Error('x'), {
      isAxiosError: true,
      config: { method: 'get', url: '/guide/channels?page=2', headers: { Authorization: `Bearer ${jwt}` } },
      response: { status: 402 },
    }),
  );
  console.log('x'.repeat(390), jwt);
  const everything = [...printed, ...texts(), readFileSync(log.getLogFilePath() ?? '', 'utf8')].join('\n');
  expect(everything).not.toMatch(/eyJ|token=abc|mail\.example|pass@|page=2|refresh-3f9a/);
  expect(printed[1]).toContain('x (GET /guide/channels → 402)');
});

test('redacts very long lines quickly', async () => {
  const { redact } = await import('../../src/util/redact.js');
  for (const part of ['a', '/', 'a.', '-eyJ']) {
    const long = part.repeat(200_000 / part.length);
    expect(redact(`${long} /x?key=1`)).toBe(`${long} /x?…`); // a pattern that searches from every position would take a minute
  }
});

test('writes earlier lines to the log file, and replaces the older file when it rotates', () => {
  console.log('before the file');
  const dir = folder();
  writeFileSync(join(dir, 'agent.log'), 'o'.repeat(2 * 1024 * 1024 - 10));
  writeFileSync(join(dir, 'agent.1.log'), 'oldest');
  expect(log.startFileLogging(dir)).toBe(join(dir, 'agent.log'));
  expect(readFileSync(join(dir, 'agent.log'), 'utf8')).toMatch(/^\S+Z \[info\] before the file\n$/);
  expect(statSync(join(dir, 'agent.1.log')).size).toBe(2 * 1024 * 1024 - 10);
});

test.each<[string, (logs: string) => void]>([
  ['the folder cannot be created', (logs) => writeFileSync(logs, '')],
  ['the file cannot be written', (logs) => void mkdirSync(join(logs, 'agent.log'), { recursive: true })],
])('logs only to memory when %s', (_, prevent) => {
  const logs = join(folder(), 'logs');
  prevent(logs);
  console.log('still here');
  expect(log.startFileLogging(logs)).toBeNull();
  expect(texts()).toEqual(['still here']);
  expect(log.getLogFilePath()).toBeNull();
});

test('continues when the program that reads the output exits', async () => {
  const program = `
    const { installLogCapture } = await import('./src/services/core/log.ts');
    installLogCapture();
    for (let line = 0; line < 5; line++) {
      console.log(line);
      await new Promise((resolve) => setTimeout(resolve, 10));
    }`;
  const args = ['--import', 'tsx', '--input-type=module', '--eval', program];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'pipe'] });
  child.stdout.destroy();
  child.stderr.destroy();
  expect(await once(child, 'exit')).toEqual([0, null]);
});
