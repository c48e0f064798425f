/** Keeps the latest console lines in memory, and writes all lines to a log file of limited size. */
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { format } from 'node:util';
import { redact } from '../../util/redact.js';

export type LogLevel = 'info' | 'warn' | 'error';

export interface LogEntry {
  atMs: number;
  level: LogLevel;
  text: string;
}

const MAX_LINES = 400;
const MAX_LINE_CHARS = 400;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
/** The tunnel's keepalive lines are not kept: they would soon replace all others. */
const NOISE = ['[tunnel] client ping', '[tunnel] ping received'];
/**
 * Lines that only the log file keeps. The scheduler prints two for each programme when the agent starts, and hundreds of them
 * would replace in memory what went wrong before.
 */
const ONLY_IN_FILE = /^\[scheduler\] (Pre-flight|Recording scheduled) in \d+ min/;
const WRAPPED = { log: 'info', info: 'info', warn: 'warn', error: 'error' } as const;

const ring: LogEntry[] = [];
let installed = false;
let filePath: string | null = null;
let fileFailed = false;
let fileBytes = 0;

/** Wraps the console functions. An error in here must never stop the agent. */
export function installLogCapture(): void {
  if (installed) return;
  installed = true;
  // If the program reading our output exits, writing fails. Ignore that error: logging it would fail again, endlessly.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  for (const name of ['log', 'info', 'warn', 'error'] as const) {
    const print = console[name].bind(console);
    console[name] = (...args: unknown[]) => {
      capture(WRAPPED[name], args);
      print(consoleLine(args));
    };
  }
}

/** Returns the latest entries, oldest first. */
export function getLogTail(limit = 60): LogEntry[] {
  return limit > 0 ? ring.slice(-limit) : [];
}

/** Returns the path of the log file, or null when there is none. */
export function getLogFilePath(): string | null {
  return filePath;
}

/** Starts the log file with the lines captured so far. Returns its path, or null when it cannot be written. */
export function startFileLogging(folder: string): string | null {
  if (filePath !== null || fileFailed) return filePath;
  try {
    mkdirSync(folder, { recursive: true });
    filePath = join(folder, 'agent.log');
    fileBytes = statSync(filePath, { throwIfNoEntry: false })?.size ?? 0;
    for (const entry of ring) appendToFile(entry);
  } catch {
    fileFailed = true;
  }
  if (fileFailed) filePath = null; // also when the folder exists, but nothing can be written to the file
  return filePath;
}

/** Returns a one-line summary for an error of the HTTP client, which would print the whole request with its headers. */
export function compactConsoleArg(value: unknown): unknown {
  if (!isHttpClientError(value)) return value;
  const method = value.config?.method?.toUpperCase() ?? '';
  const address = (value.config?.url ?? '').replace(/\?.*$/s, '');
  const request = [method, address].filter(Boolean).join(' ');
  const outcome = value.response?.status ?? value.code;
  const where = request === '' ? '' : ` (${request}${outcome === undefined ? '' : ` → ${outcome}`})`;
  return `HTTP client error: ${value.message || 'request failed'}${where}`;
}

interface HttpClientError {
  message?: string;
  code?: string;
  config?: { method?: string; url?: string };
  response?: { status?: number };
}

function isHttpClientError(value: unknown): value is HttpClientError {
  return (
    typeof value === 'object' && value !== null && 'isAxiosError' in value && value.isAxiosError === true
  );
}

function consoleLine(args: unknown[]): string {
  try {
    return redact(format(...args.map(compactConsoleArg)));
  } catch {
    return '[log] a line could not be printed';
  }
}

function capture(level: LogLevel, args: unknown[]): void {
  try {
    // Redact before cutting the line: `redact` would not recognise half a token.
    const text = redact(args.map(textOf).join(' ')).slice(0, MAX_LINE_CHARS);
    if (NOISE.includes(text)) return;
    const entry = { atMs: Date.now(), level, text };
    appendToFile(entry);
    if (ONLY_IN_FILE.test(text)) return;
    ring.push(entry);
    if (ring.length > MAX_LINES) ring.splice(0, ring.length - MAX_LINES);
  } catch {
    // losing a log line is better than stopping the agent
  }
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return value.message;
  try {
    return JSON.stringify(value) ?? '';
  } catch {
    return String(value);
  }
}

function appendToFile(entry: LogEntry): void {
  if (filePath === null || fileFailed) return;
  try {
    const line = `${new Date().toISOString()} [${entry.level}] ${entry.text}\n`;
    const bytes = Buffer.byteLength(line);
    if (fileBytes + bytes > MAX_FILE_BYTES) rotate(filePath);
    appendFileSync(filePath, line);
    fileBytes += bytes;
  } catch {
    fileFailed = true;
  }
}

/** Renames the log file, which replaces the previous older one. */
function rotate(path: string): void {
  try {
    renameSync(path, path.replace(/\.log$/, '.1.log'));
    fileBytes = 0;
  } catch {
    fileFailed = true;
  }
}
