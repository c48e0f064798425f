/**
 * Ends ffmpeg processes that a crashed run left behind. Each of them uses a tuner and writes into our
 * folders.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { basename, join, resolve, win32 } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { platformEnv } from '../../config.js';
import { asRecord, isRecord } from '../../util/records.js';
import { getMediaCacheDir, resolveLiveBufferDir } from '../core/paths.js';
import { getRecordingsDir } from '../core/recordingsDir.js';

export interface ListedProcess {
  pid: number;
  ppid?: number;
  name: string;
  exePath: string;
  cmdline: string;
}

export interface SweepFacts {
  platform: NodeJS.Platform;
  ownPid: number;
  /** The folders into which only this agent's ffmpeg processes write. */
  folders: string[];
  /** The application's folder; null when the code is not in a folder of its own. */
  installRoot: string | null;
}

const MAX_LISTING_BYTES = 16 * 1024 * 1024;
const LISTING_TIMEOUT_MS = 20_000;
const KILL_TIMEOUT_MS = 10_000;
const LOOK_INTERVAL_MS = 100;
/** A process that has not ended by then is killed. Its file can be played all the same. */
const FORCE_AFTER_MS = 3000;
const GIVE_UP_AFTER_MS = 6000;
const MAX_LOGGED_CHARS = 200;

const POWERSHELL_LISTING = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$found = @(Get-CimInstance Win32_Process | Where-Object { $_.Name -like 'ffmpeg*' } |
  Select-Object ProcessId, ParentProcessId, Name, ExecutablePath, CommandLine)
if ($found.Count -eq 0) { '[]' } else { ConvertTo-Json -InputObject $found -Compress -Depth 2 }`;

/**
 * Called once at start, before the files of these processes are examined. Returns how many processes it
 * ended. Resolves when they no longer write to their files.
 */
export async function sweepOrphanFfmpeg(): Promise<number> {
  let processes: ListedProcess[];
  try {
    processes = listProcesses();
  } catch (error) {
    console.warn('[orphanSweep] could not list processes — skipping sweep', error);
    return 0;
  }
  const orphans = orphansAmong(processes, {
    platform: process.platform,
    ownPid: process.pid,
    folders: [await getRecordingsDir(), resolveLiveBufferDir(), getMediaCacheDir()],
    installRoot: findInstallRoot(),
  });
  if (orphans.length === 0) {
    console.log(
      `[orphanSweep] no orphaned ffmpeg processes (scanned ${processes.length} candidate process(es))`,
    );
    return 0;
  }
  const ended = orphans.filter(endOrphan);
  console.log(
    `[orphanSweep] reclaimed ${ended.length} of ${orphans.length} orphaned ffmpeg process(es) — each was holding a tuner`,
  );
  await waitUntilEnded(ended);
  return ended.length;
}

export interface Orphan extends ListedProcess {
  reason: string;
}

export function orphansAmong(processes: ListedProcess[], facts: SweepFacts): Orphan[] {
  const windows = facts.platform === 'win32';
  const normal = windows ? normalWindowsPath : (path: string) => path;
  const byPid = new Map(processes.map((listed) => [listed.pid, listed]));
  const reasonFor = ({ exePath, cmdline }: ListedProcess): string | null => {
    const folder = facts.folders.find((folder) => folder && mentionsFolder(normal(cmdline), normal(folder)));
    if (folder !== undefined) return `writes into ${folder}`;
    // Except on Windows, only the command line contains a program's full path when it has spaces.
    const program = normal(windows ? exePath : cmdline);
    const fromOurs =
      facts.installRoot !== null && program.startsWith(`${normal(facts.installRoot)}${windows ? '\\' : '/'}`);
    return fromOurs ? `runs from our install (${exePath})` : null;
  };
  return processes.flatMap((listed) => {
    if (!isFfmpeg(listed, windows) || listed.ppid === facts.ownPid) return [];
    if (!windows && hasLivingParent(listed, byPid)) return [];
    const reason = reasonFor(listed);
    return reason === null ? [] : [{ ...listed, reason }];
  });
}

/** Parses the output of `ps -o pid=,ppid=,command=`. A program's path ends at the first space. */
export function parsePs(output: string): ListedProcess[] {
  return output.split('\n').flatMap((line) => {
    const match = /^\s*(\d+)\s+(?:(\d+)\s+)?(\S.*)$/.exec(line);
    if (match === null) return [];
    const [, pid, ppid, cmdline = ''] = match;
    const exePath = cmdline.split(/\s/, 1)[0] ?? '';
    const parent = ppid === undefined ? {} : { ppid: Number(ppid) };
    return [{ pid: Number(pid), ...parent, name: basename(exePath), exePath, cmdline }];
  });
}

/** Parses the JSON of the PowerShell listing: a list, or a single object from older versions. */
export function parseCimProcesses(output: string): ListedProcess[] {
  const parsed: unknown = JSON.parse(output);
  return (Array.isArray(parsed) ? parsed : [parsed]).filter(isRecord).flatMap((row) => {
    const { ProcessId: pid, ParentProcessId: ppid } = row;
    if (typeof pid !== 'number' || !Number.isInteger(pid)) return [];
    const text = (value: unknown) => (typeof value === 'string' ? value : '');
    const parent = typeof ppid === 'number' ? { ppid } : {};
    const { Name, ExecutablePath, CommandLine } = row;
    return [{ pid, ...parent, name: text(Name), exePath: text(ExecutablePath), cmdline: text(CommandLine) }];
  });
}

function listProcesses(): ListedProcess[] {
  return process.platform === 'win32' ? listOnWindows() : listOnPosix();
}

function listOnPosix(): ListedProcess[] {
  return parsePs(runListing('ps', ['-axo', 'pid=,ppid=,command=']));
}

function listOnWindows(): ListedProcess[] {
  const root = platformEnv.SystemRoot;
  const shell = root
    ? win32.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
    : 'powershell.exe';
  return parseCimProcesses(
    runListing(shell, ['-NoProfile', '-NonInteractive', '-Command', POWERSHELL_LISTING]),
  );
}

function runListing(program: string, args: string[]): string {
  return execFileSync(program, args, {
    encoding: 'utf8',
    maxBuffer: MAX_LISTING_BYTES,
    timeout: LISTING_TIMEOUT_MS,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
}

function isFfmpeg({ name, exePath, cmdline }: ListedProcess, windows: boolean): boolean {
  if (!windows) return /(?:^|\/)ffmpeg(?:\s|$)/.test(cmdline);
  return [name, win32.basename(exePath)].some((file) => /^ffmpeg(\.exe)?$/i.test(file));
}

/**
 * Returns true when the parent still runs. A process without one belongs to process 1 or the user's service
 * manager. Any other was started by a program that still runs, such as a second agent or a user who converts
 * a recording.
 */
function hasLivingParent({ ppid }: ListedProcess, byPid: Map<number, ListedProcess>): boolean {
  const parent = ppid === undefined ? undefined : byPid.get(ppid);
  return parent !== undefined && parent.pid !== 1 && !/\bsystemd\s+--user\b/.test(parent.cmdline);
}

/**
 * Returns true when the text contains a path below the folder. `/tv/Recordings2` is not below
 * `/tv/Recordings`, and `/mnt/tv` is not below `/tv`.
 */
function mentionsFolder(text: string, folder: string): boolean {
  const separator = folder.includes('\\') ? '\\' : '/';
  const inside = folder.endsWith(separator) ? folder : folder + separator;
  for (let at = text.indexOf(inside); at !== -1; at = text.indexOf(inside, at + 1)) {
    if (at === 0 || /[\s"'=:,|]/.test(text.charAt(at - 1))) return true;
  }
  return false;
}

function normalWindowsPath(path: string): string {
  return path.toLowerCase().replaceAll('/', '\\').replace(/\\+/g, '\\').replace(/\\$/, '');
}

/** Returns the application's folder, three levels above this module, if its `package.json` confirms it. */
function findInstallRoot(): string | null {
  const root = resolve(import.meta.dirname, '../../..');
  try {
    const { name } = asRecord(JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')));
    return name === 'trevik-agent' ? root : null;
  } catch {
    return null;
  }
}

function endOrphan({ pid, reason, cmdline }: Orphan): boolean {
  try {
    kill(pid, 'SIGTERM');
  } catch (error) {
    console.warn(`[orphanSweep] failed to kill pid=${pid} (${reason})`, error);
    return false;
  }
  console.log(`[orphanSweep] reclaimed pid=${pid} — ${reason} :: ${cmdline.slice(0, MAX_LOGGED_CHARS)}`);
  return true;
}

async function waitUntilEnded(orphans: Orphan[]): Promise<void> {
  const startedAt = performance.now();
  let left = orphans;
  while (left.length > 0) {
    await delay(LOOK_INTERVAL_MS);
    const waitedMs = performance.now() - startedAt;
    try {
      // The command line is compared as well, because a process that has ended can still be listed without it.
      const running = new Map(listProcesses().map(({ pid, cmdline }) => [pid, cmdline]));
      left = left.filter(({ pid, cmdline }) => running.get(pid) === cmdline);
      if (waitedMs > FORCE_AFTER_MS) for (const { pid } of left) kill(pid, 'SIGKILL');
    } catch {
      // A process ended just now, or the list could not be read. The next look decides.
    }
    if (waitedMs < GIVE_UP_AFTER_MS || left.length === 0) continue;
    console.warn(`[orphanSweep] ${left.length} ffmpeg process(es) did not end — going on without waiting`);
    return;
  }
}

/** On Windows the process is always killed, because there is no signal that asks it to end. */
function kill(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void {
  if (process.platform !== 'win32') {
    process.kill(pid, signal);
    return;
  }
  const options = { timeout: KILL_TIMEOUT_MS, windowsHide: true, stdio: 'ignore' } as const;
  execFileSync('taskkill', ['/PID', String(pid), '/F'], options);
}
