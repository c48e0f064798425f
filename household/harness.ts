/** Runs the built agent as its household would: a HOME of its own, a free port, nothing of this session's environment. */
import type { ChildProcess } from 'node:child_process';
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export interface RunningAgent {
  readonly home: string;
  readonly port: number;
  readonly pid: number;
  /** Everything that the agent printed so far, a line each. */
  readonly lines: string[];
  /** The first line that matches, printed already or yet to come. Rejects when the agent ends or the limit passes. */
  line(pattern: RegExp | string, limitMs?: number): Promise<string>;
  /** Ends the agent and answers its exit code; null when a signal ended it. */
  stop(signal?: NodeJS.Signals): Promise<number | null>;
  /** Resolves when the agent has ended by itself. */
  readonly ended: Promise<number | null>;
}

export interface AgentOptions {
  /** Added to an environment that holds little more than PATH and HOME. */
  env?: Record<string, string | undefined>;
  /** A HOME that outlives the agent, for a second start; else one is made and removed with the agent. */
  home?: string;
  /** A free one when left out. */
  port?: number;
  /** Resolves at once instead of when the agent runs. */
  waitFor?: RegExp | string | null;
}

const ENTRY = fileURLToPath(new URL('../dist/main.js', import.meta.url));
const START_LIMIT_MS = 30_000;
const STOP_LIMIT_MS = 15_000;

const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

export async function startAgent(options: AgentOptions = {}): Promise<RunningAgent> {
  if (!existsSync(ENTRY)) throw new Error('the agent is not built: run npm run build');
  const home = options.home ?? mkdtempSync(join(tmpdir(), 'agent-'));
  const port = options.port ?? (await freePort());
  const { PATH, TMPDIR } = process.env;
  const child = spawn(process.execPath, [ENTRY], {
    cwd: home,
    env: { PATH, TMPDIR, HOME: home, TREVIK_LOCAL_PORT: String(port), ...options.env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  running.add(child);

  const lines: string[] = [];
  const waiting = new Set<() => void>();
  const news = () => {
    for (const look of waiting) look();
  };
  for (const stream of [child.stdout, child.stderr]) {
    let rest = '';
    stream.setEncoding('utf8').on('data', (chunk: string) => {
      const parts = (rest + chunk).split('\n');
      rest = parts.pop() ?? '';
      lines.push(...parts);
      news();
    });
  }
  let over = false;
  const ended = new Promise<number | null>((resolve) => {
    child.once('close', (code) => {
      over = true;
      running.delete(child);
      // An encoder that was told to end may write for a moment longer.
      if (options.home === undefined) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
      news();
      resolve(code);
    });
  });

  const agent: RunningAgent = {
    home,
    port,
    pid: child.pid ?? 0,
    lines,
    ended,
    line(pattern, limitMs = START_LIMIT_MS) {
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

/** The command lines of all processes that carry this HOME: the agent and whatever it started. */
export function processesOf(home: string): string[] {
  return readdirSync('/proc').flatMap((pid) => {
    try {
      const isOurs =
        /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${home}\0`);
      return isOurs ? [readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')] : [];
    } catch {
      return []; // it has just ended, or is another user's
    }
  });
}

/** A port that nothing listens on at the moment. */
export function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer().once('error', reject);
    server.listen(0, '127.0.0.1', () => {
      const address = server.address();
      server.close(() =>
        typeof address === 'object' && address ? resolve(address.port) : reject(new Error('no port')),
      );
    });
  });
}
