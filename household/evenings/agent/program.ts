/**
 * Runs the real code of the agent inside this process, as often as needed and each time from its first line: with empty
 * memory, and with the same disk as before.
 */
import { EventEmitter } from 'node:events';
import { createRequire } from 'node:module';
import type { Clock, Timer } from '../home/clock.js';
import type { Disk } from '../home/disk.js';
import { DriveProcess } from '../home/driveProcess.js';
import { bundleAgent, PARAMETERS } from './bundle.js';
import type * as Entry from './entry.js';
import type { Send } from './httpLibrary.js';
import { createHttpLibrary } from './httpLibrary.js';
import type { Outside } from './outside.js';

export type Agent = typeof Entry;

/** The computer on which the agent runs. */
export interface Computer extends Outside {
  readonly clock: Clock;
  readonly disk: Disk;
  /** Sends a request to the backend. */
  readonly send: Send;
  /** What the agent gets in place of `node:http`. */
  readonly http: object;
  /** How long the computer has slept so far. */
  readonly asleepMs: number;
  readonly env: Record<string, string>;
  /** Opens a connection to the tuner box, or fails to. */
  connect(options: { host: string; port: number; timeout?: number }): EventEmitter;
  /** Gets each line that the agent prints; null when nobody reads them, which is much faster. */
  readonly print: ((line: string) => void) | null;
}

/** These modules of Node.js only calculate. The agent gets none of the others, except the simulated ones below. */
const HARMLESS =
  /^node:(path|url|util|crypto|events|buffer|string_decoder|stream|stream\/promises|querystring)$/;

const require = createRequire(import.meta.url);
const run = await bundleAgent();

export function startProgram(computer: Computer): Agent {
  const { clock, disk } = computer;
  const timers = createTimers(clock);
  const modules: Record<string, unknown> = {
    axios: createHttpLibrary(computer.send),
    'node:child_process': { fork: () => new DriveProcess(disk) },
    'node:fs': disk.fs,
    'node:fs/promises': disk.promises,
    'node:os': {
      homedir: () => '/home/tv',
      tmpdir: () => '/tmp',
      hostname: () => 'home',
      networkInterfaces: () => ({}),
      constants: require('node:os').constants,
    },
    'node:http': computer.http,
    'node:net': { ...require('node:net'), connect: computer.connect, createConnection: computer.connect },
    'node:dgram': { createSocket: () => new SilentSocket() },
    'node:timers/promises': { setTimeout: timers.delay, setImmediate: () => timers.delay(0) },
  };
  class VirtualDate extends Date {
    constructor(...args: [number]) {
      super(...(args.length > 0 ? args : ([clock.shown] as [number])));
    }
    static override now = () => clock.shown;
  }
  const print =
    computer.print === null ? () => {} : (...args: unknown[]) => computer.print?.(args.map(String).join(' '));
  const module = { exports: {} as Agent };
  const parameters: Record<(typeof PARAMETERS)[number], unknown> = {
    module,
    exports: module.exports,
    require: (name: string) => modules[name] ?? (isHarmless(name) ? require(name) : {}),
    givenOutside: computer,
    process: {
      env: computer.env,
      platform: 'linux',
      arch: 'x64',
      pid: 1,
      execPath: '/agent/node',
      argv: [],
      version: process.version,
      versions: process.versions,
      on() {},
      once() {},
      off() {},
      loadEnvFile() {},
    },
    console: { log: print, info: print, warn: print, error: print },
    Date: VirtualDate,
    performance: { now: () => clock.now - computer.asleepMs },
    setTimeout: timers.set,
    clearTimeout: timers.clear,
    setInterval: timers.repeat,
    clearInterval: timers.clear,
    setImmediate: (act: () => void, ...args: unknown[]) => timers.set(act, 0, ...args),
  };
  run(...PARAMETERS.map((name) => parameters[name]));
  return module.exports;
}

/** Packages are harmless as well: those that reach other computers are only used by modules that are left out. */
function isHarmless(name: string): boolean {
  return !name.startsWith('node:') || HARMLESS.test(name);
}

/** A socket for broadcasts that nobody answers. */
class SilentSocket extends EventEmitter {
  bind(): void {}
  close(): void {}
}

/** What the agent gets from `setTimeout` and `setInterval`. A class, because it is created thousands of times. */
class AgentTimer {
  readonly #clock: Clock;
  readonly #ms: number;
  readonly #act: () => void;
  #timer: Timer;
  #isCancelled = false;

  constructor(clock: Clock, ms: number, act: () => void) {
    this.#clock = clock;
    this.#ms = ms;
    this.#act = act;
    this.#timer = clock.after(ms, act, true);
  }

  refresh(): this {
    if (this.#isCancelled) return this;
    if (this.#timer.run === null) this.#timer = this.#clock.after(this.#ms, this.#act, true);
    else this.#timer.dueMs = this.#clock.now + this.#ms;
    return this;
  }

  cancel(): void {
    this.#isCancelled = true;
    this.#timer.run = null;
  }

  ref(): this {
    return this;
  }

  unref(): this {
    return this;
  }
}

function createTimers(clock: Clock) {
  type Act = (...args: unknown[]) => void;
  return {
    set: (act: Act, ms = 0, ...args: unknown[]) => new AgentTimer(clock, ms, () => act(...args)),
    repeat: (act: Act, ms = 0, ...args: unknown[]) => {
      const timer = new AgentTimer(clock, Math.max(1, ms), () => {
        timer.refresh();
        act(...args);
      });
      return timer;
    },
    clear: (timer?: AgentTimer | null) => timer?.cancel(),
    delay: (ms: number, value?: unknown) =>
      new Promise((resolve) => new AgentTimer(clock, ms, () => resolve(value))),
  };
}
