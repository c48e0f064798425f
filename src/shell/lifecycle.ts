/** Starts, quits and restarts the process. Only one agent runs for each data folder, and services can delay a quit. */

import { spawn } from 'node:child_process';
import { closeSync, existsSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import type { Socket } from 'node:net';
import { createConnection, createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { platformEnv } from '../config.js';
import { errorText } from '../util/records.js';
import { settledWithin } from '../util/settledWithin.js';
import { runAll } from './listeners.js';
import type { ShellLifecycle } from './types.js';

/** What the lifecycle needs from the desktop. */
export interface DesktopConnection {
  /** Returns the names of the parts that this desktop lacks. Never rejects. */
  connect(): Promise<string[]>;
  /** Closes windows and releases locks. Not called by `exit`: there, everything ends with the process. */
  disconnect(): Promise<void>;
  /** Returns what another process needs to find the desktop of this one, or null when this one has none. */
  address(): string | null;
  /** Uses the desktop with this address from now on. After a logout, the old one has ended. Never rejects. */
  moveTo(address: string): Promise<void>;
}

const DISCONNECT_LIMIT_MS = 1500;
const EXIT_LIMIT_SEC = 2;
const TAKEOVER_STALE_MS = 5000;
const SECOND_LAUNCH = 'open\n';
/** Begins the message with the desktop of the second launch. An agent of an earlier version ignores it. */
const DESKTOP = 'desktop ';

export function createLifecycle(appName: string, desktop: DesktopConnection): ShellLifecycle {
  const userDataDir = join(platformEnv.XDG_CONFIG_HOME || join(homedir(), '.config'), 'trevik-agent');
  const secondLaunch: (() => void)[] = [];
  const beforeQuit: ((quit: { hold(): void }) => void)[] = [];
  const willQuit: (() => number | undefined)[] = [];
  let ready: Promise<{ missing: string[] }> | null = null;
  let quitting = false;
  let leaving = false;
  let relaunch = false;
  /** The connection of the program that was opened last while this one was quitting. It starts when this one has ended. */
  let successor: Socket | null = null;

  const exit = (code: number) => {
    if (relaunch && successor === null) startAgain();
    killIfExitHangs();
    process.exit(code);
  };
  const handleSecondLaunch = (launch: Socket) => {
    if (!quitting) {
      launch.destroy();
      return runAll('second launch', secondLaunch);
    }
    console.log(`[shell] ${appName} was opened again — the new program starts when this one has ended`);
    successor?.destroy();
    successor = launch;
    launch.once('close', () => {
      if (successor === launch) successor = null;
    });
  };

  const handleMessage = (message: string, launch: Socket) => {
    if (message === SECOND_LAUNCH) handleSecondLaunch(launch);
    else if (!message.startsWith(DESKTOP) || quitting) launch.destroy();
    else void desktop.moveTo(message.slice(DESKTOP.length)).then(() => launch.destroy());
  };

  return {
    userDataDir,
    logDir: join(userDataDir, 'logs'),
    appName,
    whenReady: () => {
      ready ??= desktop.connect().then((missing) => ({ missing }));
      return ready;
    },
    requestSingleInstance: () => takeInstanceLock(userDataDir, desktop.address(), handleMessage),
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
      const { APPIMAGE } = platformEnv;
      relaunch = (APPIMAGE ? [APPIMAGE] : process.argv.slice(0, 2)).every((file) => existsSync(file));
      return relaunch;
    },
  };
}

/**
 * Takes the instance lock, and returns false when another agent holds it. The lock is a socket in the data folder: it
 * ends with its process, and a second launch sends a message through it.
 */
async function takeInstanceLock(
  dir: string,
  desktop: string | null,
  onMessage: (message: string, launch: Socket) => void,
): Promise<boolean> {
  try {
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    const path = socketPath(dir, 'instance.sock');
    const takeover = join(dir, 'instance.takeover');
    while (!(await openRunningAgent(path, desktop))) {
      // Only one starting process at a time may check whether a socket is stale, and replace it.
      if (!claimFile(takeover)) {
        await sleep(50);
        continue;
      }
      try {
        if (await openRunningAgent(path, desktop)) return false;
        rmSync(path, { force: true });
        await listen(path, onMessage);
        return true;
      } finally {
        rmSync(takeover, { recursive: true, force: true });
      }
    }
    return false;
  } catch (error) {
    // Start anyway: a second agent does less harm than missed recordings.
    console.warn(`[shell] no instance lock, starting without it: ${errorText(error)}`);
    return true;
  }
}

/**
 * Returns a path that is short enough for a socket, whose limit is 107 bytes. It leads through the folder's file
 * descriptor.
 */
function socketPath(dir: string, name: string): string {
  return process.platform === 'linux' ? `/proc/self/fd/${openSync(dir, 'r')}/${name}` : join(dir, name);
}

/**
 * Returns true when this process has created the file. It is empty, because that is also possible on a full drive. A stale file
 * of a crashed process is removed for the next try.
 */
function claimFile(path: string): boolean {
  try {
    closeSync(openSync(path, 'wx'));
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  const made = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
  if (Date.now() - made > TAKEOVER_STALE_MS) rmSync(path, { recursive: true, force: true });
  return false;
}

/**
 * Asks the running agent to show its window on this desktop. Returns false when there is none; while one is quitting,
 * after it has ended.
 */
async function openRunningAgent(path: string, desktop: string | null): Promise<boolean> {
  if (desktop !== null && !(await untilClosed(path, DESKTOP + desktop))) return false;
  // A connection also closes when the agent ends, perhaps before it has read the message. Then the second one fails.
  return (await untilClosed(path, SECOND_LAUNCH)) && (await untilClosed(path, ''));
}

/** Sends a message and waits until the connection is closed. Returns false when nobody listens. */
function untilClosed(path: string, message: string): Promise<boolean> {
  return new Promise((resolve) => {
    let isConnected = false;
    const socket = createConnection(path, () => {
      isConnected = true;
      if (message) socket.write(message);
      else socket.end();
    });
    socket.on('error', () => {});
    socket.on('close', () => resolve(isConnected));
    socket.resume(); // otherwise the end of the connection is not noticed
  });
}

/** The listener closes the connection of the other launch. Until then, that program waits. */
function listen(path: string, onMessage: (message: string, launch: Socket) => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {});
      socket.once('data', (data) => onMessage(data.toString(), socket));
    });
    server.on('error', reject);
    server.listen(path, resolve);
  });
}

/**
 * Starts a shell that kills this process if it is still there after `EXIT_LIMIT_SEC`. `process.exit` waits for every call
 * to the file system, and a call to a network drive that is switched off may never return. The shell's input closes when
 * this process ends.
 */
function killIfExitHangs(): void {
  const script = `timeout ${EXIT_LIMIT_SEC} cat; [ $? -eq 124 ] && kill -9 ${process.pid}`;
  const { PATH } = platformEnv;
  spawn('sh', ['-c', script], { stdio: ['pipe', 'ignore', 'ignore'], detached: true, env: { PATH } });
}

/**
 * Starts a shell that waits until this process has ended, which closes the shell's input, and then runs the new
 * agent.
 */
function startAgain(): void {
  const { APPIMAGE } = platformEnv; // start the image: the folder where it is mounted disappears with this process
  const program = APPIMAGE ? [APPIMAGE] : [process.execPath, ...process.execArgv];
  const args = APPIMAGE ? process.argv.slice(2) : process.argv.slice(1);
  spawn('sh', ['-c', 'cat >/dev/null; exec "$@" </dev/null', 'sh', ...program, ...args], {
    stdio: ['pipe', 'inherit', 'inherit'],
    detached: true,
  });
}
