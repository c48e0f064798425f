/** The life of the process: one agent for each data folder, a quit that services can hold, a start after the end. */

import { spawn } from 'node:child_process';
import { mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { createConnection, createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { platformEnv } from '../config.js';
import { errorText } from '../services/util/records.js';
import { settledWithin } from '../services/util/settledWithin.js';
import { runAll } from './listeners.js';
import type { ShellLifecycle } from './types.js';

/** What the lifecycle needs of the desktop below it. */
export interface DesktopConnection {
  /** Names the parts of the desktop that are missing; never rejects. */
  connect(): Promise<string[]>;
  /** Closes windows and gives back locks. What `exit` leaves no time for ends by itself with the process. */
  disconnect(): Promise<void>;
}

const DISCONNECT_LIMIT_MS = 1500;
const TAKEOVER_STALE_MS = 5000;
const SECOND_LAUNCH = 'open\n';

export function createLifecycle(appName: string, desktop: DesktopConnection): ShellLifecycle {
  const userDataDir = join(platformEnv.XDG_CONFIG_HOME || join(homedir(), '.config'), 'trevik-agent');
  const secondLaunch: (() => void)[] = [];
  const beforeQuit: ((quit: { hold(): void }) => void)[] = [];
  const willQuit: (() => number | undefined)[] = [];
  let ready: Promise<{ missing: string[] }> | null = null;
  let quitting = false;
  let leaving = false;
  let relaunch = false;

  const exit = (code: number) => {
    if (relaunch) startSuccessor();
    process.exit(code);
  };
  const hearSecondLaunch = () => {
    // Who starts the agent while it is still leaving wants it to run, and has no other way to say so.
    if (quitting) relaunch = true;
    else runAll('second launch', secondLaunch);
  };

  return {
    userDataDir,
    logDir: join(userDataDir, 'logs'),
    appName,
    whenReady: () => {
      ready ??= desktop.connect().then((missing) => ({ missing }));
      return ready;
    },
    requestSingleInstance: () => takeInstanceLock(userDataDir, hearSecondLaunch),
    onSecondLaunch: (listener) => void secondLaunch.push(listener),
    onBeforeQuit: (listener) => void beforeQuit.push(listener),
    onWillQuit: (listener) => void willQuit.push(listener),
    quit() {
      if (leaving) return;
      quitting = true;
      let held = false;
      const hold = () => {
        held = true;
      };
      runAll('before-quit', beforeQuit, { hold });
      if (held) return;
      leaving = true;
      const code = runAll('will-quit', willQuit).find((answer) => answer !== undefined) ?? 0;
      void settledWithin(desktop.disconnect(), DISCONNECT_LIMIT_MS).then(() => exit(code));
    },
    exit,
    relaunchAfterExit() {
      relaunch = true;
    },
  };
}

/**
 * The lock is a socket in the data folder: it dies with its process, and through it a second launch makes itself
 * known. False when another agent holds it.
 */
async function takeInstanceLock(dir: string, onSecondLaunch: () => void): Promise<boolean> {
  try {
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    const path = socketPath(dir, 'instance.sock');
    const takeover = join(dir, 'instance.takeover');
    while (!(await tellRunningAgent(path))) {
      // Only one starting process at a time may judge a left-over socket and replace it.
      if (!claimFolder(takeover)) {
        await sleep(50);
        continue;
      }
      try {
        if (await tellRunningAgent(path)) return false;
        rmSync(path, { force: true });
        await listen(path, onSecondLaunch);
        return true;
      } finally {
        rmSync(takeover, { recursive: true, force: true });
      }
    }
    return false;
  } catch (error) {
    // Better two agents than an evening without one.
    console.warn(`[shell] no instance lock, starting without it: ${errorText(error)}`);
    return true;
  }
}

/** A socket's path may have 107 bytes; by the folder's descriptor it is short wherever the home folder lies. */
function socketPath(dir: string, name: string): string {
  return process.platform === 'linux' ? `/proc/self/fd/${openSync(dir, 'r')}/${name}` : join(dir, name);
}

/** True when the folder is new and thus ours. One that a crash left behind is removed for the next try. */
function claimFolder(path: string): boolean {
  if (mkdirSync(path, { recursive: true }) !== undefined) return true;
  const made = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
  if (Date.now() - made > TAKEOVER_STALE_MS) rmSync(path, { recursive: true, force: true });
  return false;
}

function tellRunningAgent(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = createConnection(path, () => socket.end(SECOND_LAUNCH, () => resolve(true)));
    socket.on('error', () => resolve(false));
  });
}

function listen(path: string, onSecondLaunch: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {});
      socket.once('data', (data) => {
        if (data.toString() === SECOND_LAUNCH) onSecondLaunch();
        socket.destroy();
      });
    });
    server.on('error', reject);
    server.listen(path, resolve);
  });
}

/** A shell that waits for the end of this process, seen as the end of its input, and becomes the new agent. */
function startSuccessor(): void {
  const { APPIMAGE } = platformEnv; // the unpacked program vanishes with this process, the image stays
  const program = APPIMAGE ? [APPIMAGE] : [process.execPath, ...process.execArgv];
  const args = APPIMAGE ? process.argv.slice(2) : process.argv.slice(1);
  spawn('sh', ['-c', 'cat >/dev/null; exec "$@" </dev/null', 'sh', ...program, ...args], {
    stdio: ['pipe', 'inherit', 'inherit'],
    detached: true,
  });
}
