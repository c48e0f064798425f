/**
 * Finds ffmpeg and ffprobe, and stops child processes: first by a request, then by force, and always within a
 * limited time.
 */
import type { ChildProcess } from 'node:child_process';
import { execFileSync, spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { join } from 'node:path';

export const STOP_GRACEFUL_MS = 10_000;
export const STOP_FORCE_MS = 5000;

/** How a stop ended. After "abandoned" the child may still be running. */
export type StopOutcome = 'graceful' | 'forced' | 'abandoned';

const FFMPEG_LOCATIONS = [
  '/opt/homebrew/bin/ffmpeg',
  '/usr/local/bin/ffmpeg',
  '/usr/bin/ffmpeg',
  'C:\\Program Files\\ffmpeg\\bin\\ffmpeg.exe',
  'C:\\Program Files (x86)\\ffmpeg\\bin\\ffmpeg.exe',
];
const FFPROBE_LOCATIONS = FFMPEG_LOCATIONS.map((path) => path.replace(/ffmpeg(\.exe)?$/, 'ffprobe$1'));

/** On Windows any user can create these folders, so a program in them cannot be trusted. */
export const WINDOWS_USER_WRITABLE_FFMPEG_DIRS = ['C:\\ffmpeg\\', 'C:\\ProgramData\\chocolatey\\'];

const WHICH_TIMEOUT_MS = 5000;
/**
 * The packaged application's code is in this archive. Programs cannot run from it; they are in the folder
 * beside it.
 */
export const APP_ARCHIVE = 'app.archive';
const IN_ARCHIVE = /(?<=^|[\\/])app\.archive(?![.\w])/;

const chosen = new Map<string, string>();

/**
 * Returns the path of ffmpeg. It is looked up at the first call, and again when the file is missing, because the user may install
 * or update ffmpeg while the agent runs. The packaged one is the last resort.
 */
export function resolveFfmpegBin(): string {
  return resolveBinary('ffmpeg', FFMPEG_LOCATIONS);
}

export function resolveFfprobeBin(): string {
  return resolveBinary('ffprobe', FFPROBE_LOCATIONS);
}

/**
 * Returns the path from which a packaged program can be run. It checks only the text of the path, because
 * files inside the archive seem to exist but cannot be run.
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

/** Asks a child to end, or kills it. Does not wait for the result. */
export function killProcess(child: ChildProcess, { force = false } = {}): void {
  if (hasExited(child)) return;
  // An object that was not created by `spawn` has no file name, and its process id may belong to another
  // program.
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
 * Stops a child: first with a request, after `gracefulMs` by force, and gives up after another `forceMs`.
 * Waits for `close` instead of `exit`, because only then all output has arrived. Never rejects.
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

/**
 * Asks a child to end and returns false when that was not possible. Windows has no signal for it, but ffmpeg
 * ends when it reads a "q".
 */
function askToEnd(child: ChildProcess): boolean {
  if (process.platform !== 'win32') {
    killProcess(child);
    return true;
  }
  if (!child.stdin?.writable) return false;
  try {
    child.stdin.on('error', () => {}); // the child may be ending and have closed its input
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
      // Nothing else can be tried.
    }
  };
  try {
    const args = ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])];
    spawn('taskkill', args, { stdio: 'ignore', windowsHide: true }).on('error', fallBack);
  } catch (error) {
    fallBack(error);
  }
}

function resolveBinary(name: 'ffmpeg' | 'ffprobe', locations: string[]): string {
  const known = chosen.get(name);
  if (known !== undefined && isFile(known)) return known;
  const path = locations.find(isFile) ?? findOnPath(name) ?? known ?? resolveUnpacked(packagedBinary(name));
  chosen.set(name, path);
  return path;
}

function findOnPath(name: string): string | null {
  if (process.platform === 'win32') return null; // any user can write to folders in the search path there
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

/** Returns the path of a program in the application's own folder, three levels above this module. */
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
