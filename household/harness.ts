/**
 * Runs the built agent in a separate process, with its own HOME and port, and without the environment of this
 * session.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { startProgram } from './programs.js';
import { removeFolder } from './removeFolder.js';

export interface RunningAgent {
  readonly home: string;
  readonly port: number;
  readonly pid: number;
  /** The agent's output so far, in lines. */
  readonly lines: string[];
  /** Waits for the first line that matches, and returns it. Rejects when the agent ends, or after the time limit. */
  line(pattern: RegExp | string, limitMs?: number): Promise<string>;
  /** Ends the agent and returns its exit code, or null when a signal has ended it. */
  stop(signal?: NodeJS.Signals): Promise<number | null>;
  /** Resolves with the exit code when the agent has ended. */
  readonly ended: Promise<number | null>;
}

export interface AgentOptions {
  /** Environment variables, in addition to PATH, HOME and the port. */
  env?: Record<string, string | undefined>;
  /** A folder for HOME that is kept, for a second start. By default, a new one is created and deleted at the end. */
  home?: string;
  /** By default, a free port. */
  port?: number;
  /**
   * `startAgent` waits for this line. By default, the line that says that the agent is running. Null waits for
   * nothing.
   */
  waitFor?: RegExp | string | null;
}

const ENTRY = fileURLToPath(new URL('../dist/main.js', import.meta.url));
/** On a busy machine, the agent can take a minute to start, and several seconds to end. */
const LINE_LIMIT_MS = 120_000;
const STOP_LIMIT_MS = 60_000;

const running = new Set<RunningAgent>();

export async function startAgent(options: AgentOptions = {}): Promise<RunningAgent> {
  if (!existsSync(ENTRY)) throw new Error('the agent is not built: run npm run build');
  const home = options.home ?? mkdtempSync(join(tmpdir(), 'agent-'));
  const port = options.port ?? (await freePort());
  const { PATH, TMPDIR } = process.env;
  const child = startProgram([process.execPath, ENTRY], {
    cwd: home,
    env: { PATH, TMPDIR, HOME: home, TREVIK_LOCAL_PORT: String(port), ...options.env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });

  const lines: string[] = [];
  const waiting = new Set<() => void>();
  const news = () => {
    for (const look of waiting) look();
  };
  for (const stream of [child.stdout, child.stderr]) {
    let rest = '';
    stream?.setEncoding('utf8').on('data', (chunk: string) => {
      const parts = (rest + chunk).split('\n');
      rest = parts.pop() ?? '';
      lines.push(...parts);
      news();
    });
  }
  let over = false;
  const ended = new Promise<number | null>((resolve) => {
    child.once('close', async (code) => {
      over = true;
      running.delete(agent);
      news();
      if (options.home === undefined) await removeFolder(home);
      resolve(code);
    });
  });

  const agent: RunningAgent = {
    home,
    port,
    pid: child.pid ?? 0,
    lines,
    ended,
    line(pattern, limitMs = LINE_LIMIT_MS) {
      const matches = (text: string) =>
        typeof pattern === 'string' ? text.includes(pattern) : pattern.test(text);
      return new Promise((resolve, reject) => {
        const settle = (act: () => void) => {
          clearTimeout(limit);
          waiting.delete(look);
          act();
        };
        const fail = (why: string) =>
          settle(() => reject(new Error(`${why} without ${pattern}:\n${lines.slice(-40).join('\n')}`)));
        const look = () => {
          const found = lines.find(matches);
          if (found !== undefined) settle(() => resolve(found));
          else if (over) fail('the agent ended');
        };
        const limit = setTimeout(() => fail(`${limitMs} ms passed`), limitMs);
        waiting.add(look);
        look();
      });
    },
    async stop(signal = 'SIGTERM') {
      child.kill(signal);
      const limit = setTimeout(() => child.kill('SIGKILL'), STOP_LIMIT_MS);
      const code = await ended;
      clearTimeout(limit);
      return code;
    },
  };
  running.add(agent);
  const sign = options.waitFor === undefined ? '[main] Trevik Agent running.' : options.waitFor;
  if (sign !== null) {
    try {
      await agent.line(sign);
    } catch (error) {
      await agent.stop('SIGKILL');
      throw error;
    }
  }
  return agent;
}

/** Ends all agents. A failed test may leave one running, and no other one starts in the same HOME beside it. */
export async function stopAgents(): Promise<void> {
  await Promise.all([...running].map((agent) => agent.stop()));
}

/** Returns the command lines of the agent with this HOME, and of all processes that it has started. */
export function processesOf(home: string): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      if (!/^\d+$/.test(pid)) return [];
      const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
      // Check the command line, too: a browser overwrites its environment with its title.
      const isOurs =
        command.includes(home) || readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${home}\0`);
      return isOurs ? [command] : [];
    } catch {
      return []; // the process has just ended, or belongs to another user
    }
  });
}

/**
 * Returns a port that is not in use. It lies below those that the system gives to outgoing connections, so that none of
 * them takes it before the agent listens.
 */
export function freePort(): Promise<number> {
  const port = 20_000 + Math.floor(Math.random() * 12_000);
  return new Promise((resolve) => {
    const server = createServer().once('error', () => resolve(freePort()));
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(port)));
  });
}
