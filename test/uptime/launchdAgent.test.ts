/*
 * Checks the job file by writing it to disk and reading it back with an independent parser, then
 * the calls to `launchctl`, and finally the real `runTool` with small shell scripts. A script
 * placed first in the path stands in for `launchctl` and records its arguments.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ensureLaunchdSupervision, refreshPlistFile } from '../../src/services/uptime/launchdAgent.js';
import { runTool } from '../../src/services/uptime/runTool.js';

const FILE = join(homedir(), 'Library/LaunchAgents/com.trevik.agent.plist');

/** Reads the file like macOS does. */
const parsed = () =>
  JSON.parse(
    execFileSync('/usr/bin/python3', [
      '-c',
      'import json,plistlib,sys; print(json.dumps(plistlib.load(open(sys.argv[1],"rb"))))',
      FILE,
    ]).toString(),
  );

test('keeps the variables of the user in the job file, and writes the file only after a change', () => {
  // The ampersand in the path has to be escaped, or the parser could not read the file.
  expect(refreshPlistFile(FILE, '/Applications/KORVA & Co.app/Contents/MacOS/KORVA')).toBe(true);
  const own = '<key>TREVIK_LAUNCHD</key><string>1</string>';
  // `&amp;lt;` must be decoded just once, to `&lt;`. Decoding `&amp;` before `&lt;` would turn it
  // into `<`. The spaces inside the key and the empty value have to be handled too.
  const users = ` <key> TREVIK_RELAY_HOSTS </key>
    <string>a&amp;lt;b&lt;c&gt;&quot;</string><key>A&amp;B</key><string></string>`;
  // The agent's own variable is set to 0, to show that it returns to 1 while those of the user
  // stay.
  writeFileSync(FILE, readFileSync(FILE, 'utf8').replace(own, own.replace('1', '0') + users));
  const EnvironmentVariables = { TREVIK_LAUNCHD: '1', 'A&B': '', TREVIK_RELAY_HOSTS: 'a&lt;b<c>"' };
  // The second round reads what the first one wrote, so it shows that escaping and decoding cancel
  // out.
  for (const program of ['/Applications/KORVA & Co.app/Contents/MacOS/KORVA', '/moved/KORVA']) {
    expect(refreshPlistFile(FILE, program)).toBe(true);
    expect(parsed()).toEqual({
      ...{ Label: 'com.trevik.agent', ProgramArguments: [program], EnvironmentVariables },
      ...{ RunAtLoad: true, KeepAlive: { SuccessfulExit: false }, ProcessType: 'Interactive' },
    });
  }
  const { mtimeMs } = statSync(FILE);
  expect(refreshPlistFile(FILE, '/moved/KORVA')).toBe(false);
  // An unchanged time proves that the file was not written again with the same content.
  expect(statSync(FILE).mtimeMs).toBe(mtimeMs);
  // No variables can be read from this content, so the new file has only the agent's own.
  writeFileSync(FILE, 'bplist00');
  refreshPlistFile(FILE, '/moved/KORVA');
  expect(parsed().EnvironmentVariables).toEqual({ TREVIK_LAUNCHD: '1' });
});

test('loads the job only when launchd does not have it', async () => {
  const bin = join(homedir(), 'bin');
  const log = join(bin, 'log');
  // Each call replaces the script and empties the log, so a log shows only the calls since then.
  // The folder must exist first.
  const launchctl = (script: string) => {
    writeFileSync(join(bin, 'launchctl'), `#!/bin/sh\necho "$@" >> ${log}\n${script}\n`);
    chmodSync(join(bin, 'launchctl'), 0o755);
    writeFileSync(log, '');
  };
  mkdirSync(bin);
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  const domain = `gui/${process.getuid?.()}`;

  // Every command but `bootstrap` fails, so `print` reports the job as absent and loading must
  // follow.
  launchctl('[ "$1" = bootstrap ] || { echo "Bad request." >&2; exit 113; }');
  await ensureLaunchdSupervision('/KORVA');
  expect(readFileSync(log, 'utf8')).toBe(`print ${domain}/com.trevik.agent\nbootstrap ${domain} ${FILE}\n`);
  launchctl('exit 0');
  await ensureLaunchdSupervision('/KORVA');
  expect(readFileSync(log, 'utf8')).toBe(`print ${domain}/com.trevik.agent\n`);
  vi.unstubAllEnvs();
});

test('a tool answers with its status and everything it wrote, and is killed after its time limit', async () => {
  const sh = (script: string, limitMs?: number) => runTool('sh', ['-c', script], limitMs);
  // Standard output comes first in the text, although the script writes to standard error first.
  expect(await sh('echo err >&2; echo out; exit 3')).toEqual({ status: 3, text: 'out\nerr\n' });
  // A killed tool has the status `null`, like one that cannot be started, and its text is left
  // open here.
  expect(await sh('echo begun; sleep 60; echo done', 500)).toMatchObject({ status: null });
  expect(await runTool('no-such-tool', [])).toEqual({ status: null, text: '' });
});
