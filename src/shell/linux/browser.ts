/** Starts the browser program that shows the agent's windows, and controls it over a private pipe. */

import type { ChildProcess, StdioOptions } from 'node:child_process';
import { spawn } from 'node:child_process';
import { existsSync, readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { platformEnv } from '../../config.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, errorText } from '../../util/records.js';
import { within } from '../../util/within.js';

/** For a browser that stores no secrets. Otherwise it asks for the password of a locked keyring before it shows a window. */
export const NO_KEYRING = '--password-store=basic';

const PROGRAMS = ['chromium', 'chromium-browser'];
const START_LIMIT_MS = 60_000; // a busy computer can take half a minute
const COMMAND_LIMIT_MS = 15_000;
const START_TRIES = 3;
const ERROR_OUTPUT_LENGTH = 300;
/**
 * Where the browser's temporary files find space when the drive is full. The path is short, because a file system like ext4 has
 * to store a link to a longer one in a block of its own.
 */
const MEMORY_FOLDER = '/dev/shm';

export interface BrowserEvent {
  method: string;
  params: JsonRecord;
  /** Identifies the page that the event comes from. */
  sessionId: string | undefined;
}

interface Pending {
  method: string;
  resolve(result: JsonRecord): void;
  reject(error: Error): void;
}

export class Browser {
  readonly pid: number;
  readonly ended: Promise<void>;
  private readonly child: ChildProcess;
  private readonly flags: string[];
  private readonly program: string;
  private readonly listeners = new Set<(event: BrowserEvent) => void>();
  private readonly pending = new Map<number, Pending>();
  private lastId = 0;
  private over = false;
  private errorOutput = '';

  private constructor(program: string, flags: string[], env: NodeJS.ProcessEnv) {
    this.program = program;
    this.flags = flags;
    this.child = spawn(program, ['--no-startup-window', ...flags], {
      env,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    this.pid = this.child.pid ?? 0;
    this.ended = new Promise((resolve) => {
      const end = () => {
        this.over = true;
        for (const { method, reject } of this.pending.values())
          reject(new Error(`${method}: the browser ended`));
        this.pending.clear();
        resolve();
      };
      this.child.once('exit', end);
      this.child.once('error', end);
    });
    this.commands.on('error', () => {});
    this.child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.errorOutput = text.trim().slice(-ERROR_OUTPUT_LENGTH);
    });
    this.readAnswers();
  }

  /** Rejects when no known browser is installed, or when it does not start. */
  static async start(profile: string, ownFlags: string[]): Promise<Browser> {
    const program = findBrowser();
    if (program === null) throw new Error(`no browser is installed (${PROGRAMS.join(', ')})`);
    // Otherwise the browser's first window asks the user whether to unlock the profile.
    if (isLockedElsewhere(profile)) unlock(profile);
    let env: NodeJS.ProcessEnv = { ...platformEnv };
    for (let attempt = 1; ; attempt += 1) {
      const browser = new Browser(program, [...flagsFor(profile), ...ownFlags], env);
      try {
        await browser.send('Browser.getVersion', {}, undefined, START_LIMIT_MS);
        return browser;
      } catch (error) {
        await browser.close();
        if (attempt === START_TRIES) throw new Error(`${errorText(error)}: ${browser.errorOutput}`);
        // After a crash of the agent its browser may still be ending. Its lock files would pass our windows on to it.
        await sleep(500);
        unlock(profile);
        env = { ...env, TMPDIR: MEMORY_FOLDER }; // the browser does not start when its temporary files find no space
      }
    }
  }

  /** Sends a command to the browser, or to the page with this session id. */
  send(
    method: string,
    params: JsonRecord = {},
    sessionId?: string,
    limitMs = COMMAND_LIMIT_MS,
  ): Promise<JsonRecord> {
    this.lastId += 1;
    const id = this.lastId;
    const answer = new Promise<JsonRecord>((resolve, reject) => {
      this.pending.set(id, { method, resolve, reject });
      if (this.over) reject(new Error(`${method}: the browser ended`));
      else this.commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
    return within(limitMs, answer, `${method} did not answer`).finally(() => this.pending.delete(id));
  }

  /** Calls the listener for every event, until the returned function is called. */
  listen(listener: (event: BrowserEvent) => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  /**
   * Opens a window without tabs and address bar by starting the program again, which passes the address on to the
   * running browser. If that browser has just ended, the new process becomes a browser itself, and must be ended too.
   */
  openAppWindow(address: string): void {
    const stdio: StdioOptions = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'];
    const call = spawn(this.program, [...this.flags, `--app=${address}`], { stdio }).on('error', () => {});
    void this.ended.then(() => call.kill());
  }

  async close(): Promise<void> {
    this.commands.end(); // when its pipe closes, the browser saves its profile and exits
    const force = setTimeout(() => this.child.kill('SIGKILL'), 3000);
    await this.ended;
    clearTimeout(force);
  }

  get isOver(): boolean {
    return this.over;
  }

  private get commands(): Writable {
    return this.child.stdio[3] as Writable;
  }

  private readAnswers(): void {
    let rest = '';
    (this.child.stdio[4] as Readable).setEncoding('utf8').on('data', (chunk: string) => {
      const messages = (rest + chunk).split('\0');
      rest = messages.pop() ?? '';
      for (const text of messages) this.take(asRecord(JSON.parse(text)));
    });
  }

  private take(message: JsonRecord): void {
    if (typeof message.id === 'number') {
      const call = this.pending.get(message.id);
      if (message.error === undefined) call?.resolve(asRecord(message.result));
      else call?.reject(new Error(`${call.method}: ${asRecord(message.error).message}`));
      return;
    }
    const sessionId = typeof message.sessionId === 'string' ? message.sessionId : undefined;
    const event = { method: String(message.method), params: asRecord(message.params), sessionId };
    for (const listener of this.listeners) listener(event);
  }
}

/** Returns the path of the installed browser, or null. */
export function findBrowser(): string | null {
  const dirs = (platformEnv.PATH ?? '').split(delimiter);
  return PROGRAMS.flatMap((name) => dirs.map((dir) => join(dir, name))).find(existsSync) ?? null;
}

/** Returns false for root: there the browser cannot create its sandbox, and starts only without it. */
export function hasSandbox(): boolean {
  return process.getuid?.() !== 0;
}

/**
 * Returns true when the lock of the profile names another computer: the home folder was copied from there, or this computer has a
 * new name.
 */
function isLockedElsewhere(profile: string): boolean {
  try {
    const lock = readlinkSync(join(profile, 'SingletonLock')); // the computer's name, "-" and a process id
    return lock.slice(0, lock.lastIndexOf('-')) !== hostname();
  } catch {
    return false; // there is no lock
  }
}

function unlock(profile: string): void {
  for (const mark of ['Lock', 'Socket', 'Cookie']) rmSync(join(profile, `Singleton${mark}`), { force: true });
}

function flagsFor(profile: string): string[] {
  return [
    '--remote-debugging-pipe', // the browser exits when the pipe closes, so it never outlives the agent
    `--user-data-dir=${profile}`,
    '--class=trevik-agent', // the desktop finds the agent's name and icon by it, in the app menu entry
    // Makes the browser use the same keyring as the agent. On KDE, it would otherwise first ask the user to set up KWallet.
    '--password-store=gnome-libsecret',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    '--disable-extensions',
    '--disable-features=Translate',
    // A new window has one pixel until its page is loaded, so that no empty window flashes up.
    '--window-size=1,1',
    '--window-position=0,0',
    // `windowManager.ts` needs X11, which most Wayland desktops offer as well.
    `--ozone-platform=${platformEnv.DISPLAY ? 'x11' : 'wayland'}`,
    ...(hasSandbox() ? [] : ['--no-sandbox', '--test-type']),
  ];
}
