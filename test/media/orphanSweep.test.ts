/*
 * Runs the sweep against real ffmpeg captures, then checks its choice on written process listings.
 * A capture is started from a shell, which either ends at once and leaves it orphaned or waits and
 * stays its parent. Every pid goes into a shared list that is emptied after each test. The
 * listings pass through the parsers into `orphansAmong`, so the rules for both systems are tested
 * on one computer. Whether a process lives is read from `/proc`, so the first test needs Linux.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { getRecordingsDir } from '../../src/services/core/recordingsDir.js';
import {
  orphansAmong,
  parseCimProcesses,
  parsePs,
  sweepOrphanFfmpeg,
} from '../../src/services/media/orphanSweep.js';

const started: number[] = [];
afterEach(() => {
  // `splice(0)` empties the list, so that no later test signals a pid that the system has given to
  // another process. Killing an ended pid would throw, hence the check.
  for (const pid of started.splice(0)) if (isAlive(pid)) process.kill(pid, 'SIGKILL');
});

/** Returns false for a process that has ended, even while its parent has not noticed that. */
function isAlive(pid: number): boolean {
  try {
    // An ended process that its parent has not collected still has its entry in `/proc`, but with
    // an empty command line.
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8') !== '';
  } catch {
    return false;
  }
}

/**
 * Starts a capture from a shell. With `orphaned` the shell ends at once, otherwise it waits for the capture.
 */
async function capture(path: string, orphaned: boolean): Promise<number> {
  // `$0` is the path given after the script, so spaces in it need no escaping. `-re` slows the
  // endless test picture to real time, and `$!` is the pid of ffmpeg, not of the shell.
  const ffmpeg =
    'ffmpeg -v error -re -f lavfi -i testsrc -c:v mpeg2video -f mpegts "$0" < /dev/null & echo $!';
  const shell = spawn('sh', ['-c', orphaned ? ffmpeg : `${ffmpeg}; wait`, path], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // Listens before the pid arrives, because an orphaning shell may exit right after printing it.
  // `close` would not do, as ffmpeg inherits the output and keeps it open.
  const ended = new Promise((resolve) => shell.once('exit', resolve));
  const pid = await new Promise<number>((resolve) =>
    shell.stdout.once('data', (chunk) => resolve(Number(chunk))),
  );
  started.push(pid);
  // The shell's copy becomes ffmpeg a moment later.
  await vi.waitFor(() => expect(readFileSync(`/proc/${pid}/cmdline`, 'utf8')).toMatch(/^ffmpeg/));
  if (orphaned) await ended;
  return pid;
}

test('waits until the captures that a crash left behind have ended, and leaves those of other programs alone', async () => {
  const folder = await getRecordingsDir();
  // The name of this folder begins with that of the real one, so comparing mere prefixes would
  // wrongly match it.
  mkdirSync(`${folder}2`);
  const orphans = [
    await capture(join(folder, 'left behind.ts'), true),
    await capture(join(folder, 'hanging.ts'), true),
  ];
  // A stopped process does not act on SIGTERM, so the sweep has to use force on this one.
  process.kill(Number(orphans[1]), 'SIGSTOP');
  const strangers = [
    await capture(join(folder, 'converted by the user.ts'), false),
    await capture(join(`${folder}2`, 'not ours.ts'), true),
  ];
  expect(await sweepOrphanFfmpeg()).toBe(2);
  expect([...orphans, ...strangers].map(isAlive)).toEqual([false, false, true, true]);
  expect(await sweepOrphanFfmpeg()).toBe(0);
});

/**
 * 701 counts as orphaned although its parent is 700, the systemd of the user. 706 has a living
 * shell as its parent and 901 belongs to the agent itself. 704 and 705 only resemble the folder,
 * and 707 is found by where its program lies.
 */
const posix = `
    1     0 /sbin/init
  700     1 /usr/lib/systemd/systemd --user
  701   700 /opt/homebrew/bin/ffmpeg -i http://x /tv/Recordings/a.ts
  702     1 ffmpeg -i http://x file:/tv/Recordings/b.ts
  703     1 /tv/not-ffmpeg-really /tv/Recordings/c.ts
  704     1 ffmpeg -i x /tv/Recordings-old/d.ts
  705     1 ffmpeg -i x /mnt/tv/Recordings/e.ts
  706   800 ffmpeg -i x /tv/Recordings/f.ts
  707     1 /Applications/My Agent.app/bin/ffmpeg -version
  800     1 bash
  900     1 node
  901   900 ffmpeg -i x /tv/Recordings/g.ts
unreadable`;

/**
 * No process 7 is listed, so its children are orphans. Path 1 differs from the folder in case and
 * slashes but still matches, while 5 has no command line and is found by its program's path.
 */
const windows = JSON.stringify([
  {
    ProcessId: 1,
    ParentProcessId: 7,
    Name: 'FFmpeg.exe',
    CommandLine: 'ffmpeg -i x "c:/users/x//trevik/a.ts"',
  },
  { ProcessId: 2, ParentProcessId: 7, Name: 'ffmpeg.exe', CommandLine: 'ffmpeg C:\\Users\\X\\Trevik2\\a.ts' },
  {
    ProcessId: 3,
    ParentProcessId: 900,
    Name: 'ffmpeg.exe',
    CommandLine: 'ffmpeg C:\\Users\\X\\Trevik\\a.ts',
  },
  { ProcessId: null, Name: 'ffmpeg.exe' },
  { ProcessId: 5, Name: 'ffmpeg.exe', ExecutablePath: 'C:\\Agent\\bin\\ffmpeg.exe', CommandLine: null },
]);

test.each([
  ['darwin', parsePs(posix), ['', '/tv/Recordings'], '/Applications/My Agent.app', [701, 702, 707]],
  ['win32', parseCimProcesses(windows), ['C:\\Users\\X\\Trevik\\'], 'c:\\agent', [1, 5]],
] as const)(
  'on %s, finds only ffmpeg processes that this agent has left behind',
  (platform, processes, folders, installRoot, expected) => {
    const orphans = orphansAmong([...processes], {
      platform,
      ownPid: 900,
      folders: [...folders],
      installRoot,
    });
    expect(orphans.map((orphan) => orphan.pid)).toEqual(expected);
  },
);
