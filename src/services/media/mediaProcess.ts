/** Starts every ffmpeg and ffprobe of the agent, and ends those that still run when the agent itself ends. */
import type { ChildProcess, StdioOptions } from 'node:child_process';
import { spawn } from 'node:child_process';
import { setPriority } from 'node:os';
import { createInterface } from 'node:readline';
import { redact } from '../../util/redact.js';
import { redactWebPaths } from '../../util/webSource.js';
import { mountOf } from '../core/mounts.js';
import { resolveFfmpegBin, resolveFfprobeBin } from './platform.js';

/** Matches the lines of ffmpeg that report a problem. */
export const TROUBLE = /error|fail|invalid|cannot|unable/i;

export interface MediaProcessOptions {
  /**
   * By default standard input is closed and both outputs are pipes. The caller must read a piped standard
   * output, because a child with a full pipe stops. Standard error is always read here.
   */
  stdio?: StdioOptions;
  /** The folder in which the child runs; by default the agent's own. */
  cwd?: string;
  /** Called with every line that the child writes to its standard error, trimmed and redacted. */
  onErrorLine?: (line: string) => void;
  /** 15 for background work, so that recordings and live streams come first. The default is 0. */
  niceness?: number;
  /** The child is killed if it still runs after this time. */
  timeLimitMs?: number;
  /** The child is killed when this signal is aborted; it then emits `error` as well. */
  signal?: AbortSignal;
  /** The log tag for the command line, such as "[recorder]". Without it the command line is not logged. */
  logTag?: string;
  /**
   * True when the input is a web address. Its path may contain the household's login, so paths are redacted
   * as well.
   */
  isWebInput?: boolean;
  /**
   * True when the child writes a file that is kept. When the agent ends, the child is then asked to end
   * instead of being killed, so that the file is complete.
   */
  isFileKept?: boolean;
}

export interface MediaResult {
  /** The exit code; null when the child was killed, ran out of time or could not be started. */
  code: number | null;
  /** What the child wrote to its standard output, up to 8 MB. */
  output: Buffer;
  /** The lines that it wrote to its standard error, redacted, up to 2 million characters. */
  errors: string;
}

/** Starting a child in a folder of a silent drive would block the agent, so the child itself changes the folder. */
const SHELL = '/bin/sh';
const CD = ['-c', 'cd "$0" && exec "$@"'] as const;
const MAX_OUTPUT_BYTES = 8_000_000;
const MAX_ERROR_CHARS = 2_000_000;
const OPTIONS_LIMIT_MS = 15_000;
/**
 * The longest gap between the time stamps of a track, in seconds, that ffmpeg keeps as lost reception. It closes a longer one, which
 * it takes for a new clock, such as where commercials were cut out of a film. With its default of 10 s, it also closes common gaps,
 * but in each track by itself, and the sound no longer fits the picture.
 */
const LONGEST_GAP = ['-dts_delta_threshold', '60'];
/**
 * A video filter that repeats pictures where a broadcast has fewer than it announces, such as the 24 a second of a film. Without it,
 * the encoder repeats them together with the letters of their closed captions.
 */
export const REPEAT_PICTURES = 'fps=source_fps';
/** True when the installed ffmpeg is older than 5.1. */
let isOldFfmpeg = false;

/**
 * The running children, with the signal that each gets when the agent ends. Outside Windows they would
 * continue without the agent.
 */
const running = new Map<ChildProcess, NodeJS.Signals>();
process.on('exit', () => {
  for (const [child, signal] of running) child.kill(signal);
});

/** Called at the start of the agent. Some Linux systems still have an ffmpeg before 5.1, which gets its arguments changed. */
export async function learnFfmpegOptions(): Promise<void> {
  const { code, output } = await runMediaProcess('ffmpeg', ['-h', 'long'], { timeLimitMs: OPTIONS_LIMIT_MS });
  if (code === 0 && !output.includes('-fps_mode')) isOldFfmpeg = true;
}

/** Returns the older name of an option, and leaves out `REPEAT_PICTURES`, which ffmpeg before 4.3 refuses. */
function forOldFfmpeg(arg: string): string {
  return arg === '-fps_mode' ? '-vsync' : arg.replace(REPEAT_PICTURES, 'null');
}

/**
 * Starts ffmpeg or ffprobe. The caller listens for `error` (the program could not be started) and `close`
 * (it has ended, and everything that it wrote has arrived), and ends it with `stopProcess`.
 */
export function startMediaProcess(
  program: 'ffmpeg' | 'ffprobe',
  args: readonly string[],
  options: MediaProcessOptions = {},
): ChildProcess {
  const { stdio = ['ignore', 'pipe', 'pipe'], isWebInput = false, logTag } = options;
  const path = program === 'ffmpeg' ? resolveFfmpegBin() : resolveFfprobeBin();
  const folder = options.cwd !== undefined && isOnOtherDrive(options.cwd) ? options.cwd : null;
  const isReading = program === 'ffmpeg' && args.includes('-i');
  const understood = [...(isReading ? LONGEST_GAP : []), ...(isOldFfmpeg ? args.map(forOldFfmpeg) : args)];
  const child = spawn(
    folder === null ? path : SHELL,
    folder === null ? understood : [...CD, folder, path, ...understood],
    {
      stdio,
      cwd: folder === null ? options.cwd : undefined,
      windowsHide: true,
      timeout: options.timeLimitMs,
      signal: options.signal,
      killSignal: 'SIGKILL',
    },
  );
  if (logTag) console.log(`${logTag} CMD: ${describeCommand(child, isWebInput)}`);
  if (child.pid !== undefined) {
    running.set(child, options.isFileKept ? 'SIGTERM' : 'SIGKILL');
    child.once('exit', () => running.delete(child));
    if (options.niceness) lowerPriority(child.pid, options.niceness);
  }
  if (child.stderr) {
    createInterface({ input: child.stderr }).on('line', (line) => {
      const text = line.trim();
      if (text !== '') options.onErrorLine?.(redactFor(isWebInput, text));
    });
  }
  return child;
}

/** Runs ffmpeg or ffprobe and returns what it printed. Never rejects: `code` tells whether it succeeded. */
export function runMediaProcess(
  program: 'ffmpeg' | 'ffprobe',
  args: readonly string[],
  options: Omit<MediaProcessOptions, 'stdio'> = {},
): Promise<MediaResult> {
  return new Promise((resolve) => {
    const output: Buffer[] = [];
    let outputBytes = 0;
    let errors = '';
    const finish = (code: number | null) => {
      clearTimeout(timer);
      resolve({ code, output: Buffer.concat(output), errors });
    };
    // A hanging driver can keep even a killed child alive, so the result does not wait for its end.
    const { timeLimitMs } = options;
    const timer = timeLimitMs === undefined ? undefined : setTimeout(() => finish(null), timeLimitMs);
    const onErrorLine = (line: string) => {
      if (errors.length < MAX_ERROR_CHARS) errors += `${line}\n`;
      options.onErrorLine?.(line);
    };
    try {
      const child = startMediaProcess(program, args, { ...options, onErrorLine });
      child.stdout?.on('data', (chunk: Buffer) => {
        if (outputBytes < MAX_OUTPUT_BYTES) output.push(chunk);
        outputBytes += chunk.length;
      });
      child.on('error', () => finish(null));
      child.on('close', finish);
    } catch {
      finish(null);
    }
  });
}

/** Returns the command line of a child for the log. */
export function describeCommand(child: ChildProcess, isWebInput: boolean): string {
  const { spawnargs } = child;
  const command = spawnargs[0] === SHELL ? spawnargs.slice(1 + CD.length + 1) : spawnargs;
  return redactFor(isWebInput, command.join(' '));
}

/** Returns true for folders whose drive can fall silent. */
function isOnOtherDrive(folder: string): boolean {
  return process.platform === 'linux' && !mountOf(folder).isOwn;
}

function redactFor(isWebInput: boolean, text: string): string {
  return isWebInput ? redactWebPaths(text) : redact(text);
}

function lowerPriority(pid: number, niceness: number): void {
  try {
    setPriority(pid, niceness);
  } catch {
    // The child has ended already, or the system has no priorities.
  }
}
