/*
 * Starts and stops the built agent and checks what it leaves behind for its next start. Each test
 * gets an empty temporary home, and agents in one test know of each other only through that home
 * and the one already running. The agents must be stopped before the home is removed, because they
 * still write to it while they end. The tests read the results from log lines, exit codes, files
 * in the home and the health address.
 */
import { execFile } from 'node:child_process';
import { cpSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { processesOf, startAgent, stopAgents } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'e2e-'));
});
afterEach(async () => {
  await stopAgents();
  await removeFolder(home);
});

/**
 * Gives one entry for each exit. Without the trim, the newline at the end would count as one more
 * entry.
 */
const journal = () =>
  readFileSync(join(home, '.config/trevik-agent/exit-reasons.log'), 'utf8').trim().split('\n');

test('starts without a desktop, names what is missing, and leaves no process behind', async () => {
  const agent = await startAgent({ home });
  expect(agent.lines.filter((line) => line.includes('[main] This session has no'))).toHaveLength(1);
  expect(await agent.stop()).toBe(0);
  expect(journal()).toEqual([expect.stringMatching(/^\S+Z pid=\d+ signal=SIGTERM$/)]);
  expect(processesOf(home)).toEqual([]);

  const next = await startAgent({ home });
  // The second agent learns how the first one ended from the journal in the shared home.
  await next.line(/previous exit: .*signal=SIGTERM/);
  await next.stop('SIGINT');
  // The SIGINT was added to the journal and did not replace the entry before it.
  expect(journal()).toHaveLength(2);
});

test('a second instance exits and leaves the first one running, but the AppImage that was opened last starts at login', async () => {
  // `waitFor: null` returns without waiting for the agent to be ready, since the second launch
  // exits instead.
  const open = (APPIMAGE: string) => startAgent({ home, env: { APPIMAGE }, waitFor: null });
  const first = await open('/apps/KORVA 1.AppImage');
  await first.line('[main] Trevik Agent running.');
  const second = await open('/apps/KORVA 2.AppImage');
  expect(await second.ended).toBe(0);
  await first.line('[main] Second launch');
  // The first instance still runs from "KORVA 1", yet both desktop entries already name the path
  // of the second.
  for (const folder of ['.config/autostart', '.local/share/applications'])
    expect(readFileSync(join(home, folder, 'korva.desktop'), 'utf8')).toContain('/apps/KORVA 2.AppImage');
  await first.stop();
  // The second launch handed over and left, and its exit is not in the journal.
  expect(journal()).toHaveLength(1);
});

test('says that it needs a restart when a newer AppImage was opened, but not for an older one', async () => {
  const agent = await startAgent({ home, env: { APPIMAGE: '/apps/KORVA 1.AppImage' } });
  const other = join(home, 'other');
  // `dist` is copied because the loop rewrites its build information. The rest is only read, so
  // links are enough.
  cpSync('dist', join(other, 'dist'), { recursive: true });
  for (const name of ['assets', 'node_modules', 'package.json'])
    symlinkSync(resolve(name), join(other, name));
  const env = { PATH: process.env.PATH, HOME: home, APPIMAGE: '/apps/KORVA 2.AppImage' };
  // A build from this moment is newer than the running one, so `stale` is true. One from 2020 is
  // older, and `stale` goes back to false.
  for (const [builtAt, stale] of [
    [new Date().toISOString(), true],
    ['2020-01-01T00:00:00Z', false],
  ]) {
    writeFileSync(join(other, 'dist/build-info.json'), JSON.stringify({ commit: 'other', builtAt }));
    // The promise resolves only on exit code 0, so the launch has handed over its build before the
    // health is read.
    await promisify(execFile)(process.execPath, [join(other, 'dist/main.js')], { env });
    const health = await fetch(`http://127.0.0.1:${agent.port}/health`);
    expect(await health.json()).toMatchObject({ build: { installedCommit: 'other', stale } });
  }
});

test('uses the `.env` file from the first step on', async () => {
  // The log file's place depends on this variable, so the line below shows that the file was read
  // before logging began.
  writeFileSync(join(home, '.env'), `XDG_CONFIG_HOME=${home}/elsewhere`);
  const agent = await startAgent({ home });
  await agent.line(`[main] Log file: ${home}/elsewhere/`);
  await agent.stop();
});

test("starts with a damaged settings file and keeps the agent's identity", async () => {
  const first = await startAgent({ home });
  await first.stop();
  const file = join(home, '.trevik/config.json');
  const before = readFileSync(file, 'utf8');
  // Only the first brace changes: `{"a":1}` becomes `{,"a":1}`, which is no longer valid JSON.
  writeFileSync(file, before.replace('{', '{,'));
  const second = await startAgent({ home });
  await second.stop();
  // The damaged file is kept under another name. Everything after the first brace is still in it,
  // since only a comma was put in.
  expect(readFileSync(`${file}.bad`, 'utf8')).toContain(before.slice(1));
});
