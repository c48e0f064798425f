/** Finds ffmpeg and ffprobe, and owns the one way of stopping a child process: a bounded ladder that always ends. */
import type { ChildProcess } from 'node:child_process';
import { execFileSync, spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { join } from 'node:path';

export const STOP_GRACEFUL_MS = 10_000;
export const STOP_FORCE_MS = 5000;

/** How a stop ended; after "abandoned" the child may still be running. */
export type StopOutcome = 'graceful' | 'forced' | 'abandoned';

const FFMPEG_LOCATIONS = [
  '/opt/homebrew/bin/ffmpeg',
  '/usr/local/bin/ffmpeg',
  '/usr/bin/ffmpeg',
  'C:\\Program Files\\ffmpeg\\bin\\ffmpeg.exe',
  'C:\\Program Files (x86)\\ffmpeg\\bin\\ffmpeg.exe',
];
const FFPROBE_LOCATIONS = FFMPEG_LOCATIONS.map((path) => path.replace(/ffmpeg(\.exe)?$/, 'ffprobe$1'));

/** Any local user can create these folders on Windows: a program found there may be anybody's. */
export const WINDOWS_USER_WRITABLE_FFMPEG_DIRS = ['C:\\ffmpeg\\', 'C:\\ProgramData\\chocolatey\\'];

const WHICH_TIMEOUT_MS = 5000;
/** The packaged application's code lies in this one archive; what must be executed lies in a folder beside it. */
const APP_ARCHIVE = 'app.archive';
const IN_ARCHIVE = /(?<=^|[\\/])app\.archive(?![.\w])/;

let ffmpegBin: string | null = null;
let ffprobeBin: string | null = null;

/** The ffmpeg of this run: decided at the first call, the packaged one as the last resort. */
export function resolveFfmpegBin(): string {
  ffmpegBin ??= findBinary('ffmpeg', FFMPEG_LOCATIONS);
  return ffmpegBin;
}

export function resolveFfprobeBin(): string {
  ffprobeBin ??= findBinary('ffprobe', FFPROBE_LOCATIONS);
  return ffprobeBin;
}

/**
 * The path by which a packaged binary can be executed. Only the text decides: files inside the archive
 * look as if they existed, yet nothing can run them.
 */
export function resolveUnpacked(path: string): string {
  if (!IN_ARCHIVE.test(path)) return path;
  const unpacked = path.replace(IN_ARCHIVE, `${APP_ARCHIVE}.unpacked`);
  if (isFile(unpacked)) return unpacked;
  console.warn(
    `[platform] ${path} lies inside the archive and has no unpacked sibling — it cannot be executed`,
  );
  return path;
}

/** Asks a child to end, or ends it by force. Says nothing about whether it did. */
export function killProcess(child: ChildProcess, { force = false } = {}): void {
  if (hasExited(child)) return;
  // A stand-in that was never spawned carries no file name, and its number may be another program's.
  if (process.platform === 'win32' && child.pid !== undefined && child.spawnfile) {
    killTree(child, child.pid, force);
    return;
  }
  try {
    child.kill(force ? 'SIGKILL' : 'SIGTERM');
  } catch (error) {
    console.warn('[platform] proc.kill failed', error);
  }
}

/**
 * Stops a child: a polite request, then force, then the child is given up. Waits for `close` rather than
 * `exit`, because only then everything that the child wrote has arrived. Never rejects.
 */
export function stopProcess(
  child: ChildProcess,
  { gracefulMs = STOP_GRACEFUL_MS, forceMs = STOP_FORCE_MS } = {},
): Promise<StopOutcome> {
  if (hasExited(child) || child.pid === undefined) return Promise.resolve('graceful');
  return new Promise((settle) => {
    let rung: StopOutcome = 'graceful';
    let timer: NodeJS.Timeout | undefined;
    const finish = () => {
      clearTimeout(timer);
      child.off('close', finish);
      settle(rung);
    };
    const force = (reason: string) => {
      rung = 'forced';
      console.warn(`[platform] forcing stop of pid=${child.pid}: ${reason}`);
      killProcess(child, { force: true });
      timer = setTimeout(() => {
        console.error(
          `[platform] force kill did not settle after ${forceMs}ms (pid=${child.pid}) — abandoning`,
        );
        rung = 'abandoned';
        finish();
      }, forceMs);
    };
    child.on('close', finish);
    if (askToEnd(child)) {
      timer = setTimeout(() => force(`graceful stop ignored for ${gracefulMs}ms`), gracefulMs);
    } else {
      force('no graceful route available (stdin not writable)');
    }
  });
}

function hasExited(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

/** Windows has no polite signal; there ffmpeg ends cleanly on a "q" at its standard input. False when nothing was sent. */
function askToEnd(child: ChildProcess): boolean {
  if (process.platform !== 'win32') {
    killProcess(child);
    return true;
  }
  if (!child.stdin?.writable) return false;
  try {
    child.stdin.on('error', () => {}); // a child that is already leaving closes the pipe first
    child.stdin.write('q');
    return true;
  } catch (error) {
    console.warn('[platform] writing q to ffmpeg stdin failed', error);
    return false;
  }
}

function killTree(child: ChildProcess, pid: number, force: boolean): void {
  const fallBack = (error: unknown) => {
    console.warn('[platform] taskkill failed, falling back to proc.kill()', error);
    try {
      child.kill();
    } catch {
      // nothing else is left to try
    }
  };
  try {
    const args = ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])];
    spawn('taskkill', args, { stdio: 'ignore', windowsHide: true }).on('error', fallBack);
  } catch (error) {
    fallBack(error);
  }
}

function findBinary(name: 'ffmpeg' | 'ffprobe', locations: string[]): string {
  return locations.find(isFile) ?? findOnPath(name) ?? resolveUnpacked(packagedBinary(name));
}

function findOnPath(name: string): string | null {
  if (process.platform === 'win32') return null; // the search path there holds folders that any user can write
  try {
    const found = execFileSync('which', [name], {
      timeout: WHICH_TIMEOUT_MS,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const first = found.trim().split(/\r?\n/)[0];
    return first && isFile(first) ? first : null;
  } catch {
    return null;
  }
}

/** In the application's own folder, three above this module. */
function packagedBinary(name: string): string {
  const file = process.platform === 'win32' ? `${name}.exe` : name;
  return join(import.meta.dirname, '../../../bin', file);
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
