/** Starts a process for each drive that is needed, and asks it. */
import type { ChildProcess } from 'node:child_process';
import { fork } from 'node:child_process';
import { extname, join } from 'node:path';
import { platformEnv } from '../../../config.js';
import { createLimit } from '../../../util/limit.js';
import type { Mount } from '../mounts.js';
import type { Answer, OpenedFile, Question } from './messages.js';

/** Thrown when a drive does not answer, like a network drive that is switched off. */
export class DriveSilentError extends Error {}

/** A sleeping drive needs several seconds, and must not count as absent when a recording starts. */
export const DRIVE_ANSWER_LIMIT_MS = 20_000;
const IDLE_LIMIT_MS = 5 * 60_000;
const MAX_CALLS = 16;
/** More than `MAX_CALLS`, because films are sent at the same time, and the drive is asked whether it is back. */
const THREADS = 32;

/** The same file name extension as this one: the program runs from its sources in tests and during development. */
const PROGRAM = join(import.meta.dirname, `driveProcess${extname(import.meta.filename)}`);
/** The agent's outputs would stay open until the drive answers, and so would a program that reads them. */
const STDIO = ['ignore', 'ignore', 'ignore', 'ipc'] as const;
/** The Node.js that runs the agent. It can still be started after an update has replaced or deleted its file. */
const NODE = '/proc/self/exe';

export interface Drive {
  /** Where the drive is mounted. */
  point: string;
  child: ChildProcess;
  /** The functions that take the answers, by the id of the question. */
  waiting: Map<number, (answer: Answer) => void>;
  limit: ReturnType<typeof createLimit>;
  isSilent: boolean;
  openFiles: number;
  idleTimer: NodeJS.Timeout;
}

/** The drives with a process, by their device. */
const drives = new Map<string, Drive>();
let lastId = 0;

/** Returns the drive's own process, and starts it if necessary. */
export function driveAt(mount: Mount): Drive {
  const drive = drives.get(mount.device) ?? startProcess(mount);
  drive.point = mount.point; // the system gives the number of an unplugged drive to the next one
  drive.idleTimer.refresh();
  return drive;
}

/** Rejects with a `DriveSilentError` when the drive does not answer. */
export async function askDrive(
  drive: Drive,
  call: Question['call'],
  args: readonly unknown[],
): Promise<Answer> {
  const silence = () => new DriveSilentError(`${drive.point} does not answer`);
  if (drive.isSilent) throw silence();
  // A slow drive can have hundreds of calls. The time in this queue does not count as silence.
  return drive.limit(async () => {
    if (drive.isSilent) throw silence();
    const answer = await answerWithin(drive, call, args);
    if (answer !== null) return answer;
    noteSilence(drive);
    throw silence();
  });
}

export function closeFile(drive: Drive, file: number): void {
  drive.openFiles -= 1;
  send(drive, 'close', [file], () => {});
}

/** Resolves with null when there is no answer in time. */
function answerWithin(
  drive: Drive,
  call: Question['call'],
  args: readonly unknown[],
): Promise<Answer | null> {
  return new Promise((resolve) => {
    let isLate = false;
    const id = send(drive, call, args, (answer) => {
      clearTimeout(timer);
      if (isLate) closeUnwanted(drive, call, answer);
      else resolve(answer);
    });
    const giveUp = () => {
      if (!drive.waiting.has(id)) return;
      isLate = true;
      resolve(null);
    };
    // After a time in which the agent itself was busy, the answer may be there but not read yet.
    const timer = setTimeout(() => setImmediate(giveUp), DRIVE_ANSWER_LIMIT_MS);
  });
}

/** Closes a file that was opened too late. */
function closeUnwanted(drive: Drive, call: Question['call'], answer: Answer): void {
  if (call !== 'open' || !('value' in answer)) return;
  drive.openFiles += 1;
  closeFile(drive, (answer.value as OpenedFile).file);
}

/** From now on, calls fail at once, until the drive answers. */
function noteSilence(drive: Drive): void {
  if (drive.isSilent) return;
  drive.isSilent = true;
  console.warn(`[drives] ${drive.point} does not answer`);
  // The system answers other questions from memory. The free space is always asked for.
  send(drive, 'statfs', [drive.point], (answer) => {
    drive.isSilent = false;
    if ('value' in answer) console.log(`[drives] ${drive.point} answers again`);
  });
}

/** Returns the id of the question. `onAnswer` is called later, exactly once. */
function send(
  { child, waiting, point }: Drive,
  call: Question['call'],
  args: readonly unknown[],
  onAnswer: (answer: Answer) => void,
): number {
  lastId += 1;
  const id = lastId;
  waiting.set(id, onAnswer);
  child.send({ id, call, args } satisfies Question, (error) => {
    if (error) settle(waiting, { id, error: { message: `${point}: ${error.message}`, code: null } });
  });
  return id;
}

function settle(waiting: Drive['waiting'], answer: Answer): void {
  const onAnswer = waiting.get(answer.id);
  waiting.delete(answer.id);
  onAnswer?.(answer);
}

function startProcess({ device, point }: Mount): Drive {
  const child = fork(PROGRAM, [device], {
    execPath: NODE,
    env: { ...platformEnv, UV_THREADPOOL_SIZE: String(THREADS) },
    serialization: 'advanced',
    stdio: [...STDIO],
  });
  const drive: Drive = {
    point,
    child,
    waiting: new Map(),
    limit: createLimit(MAX_CALLS),
    isSilent: false,
    openFiles: 0,
    idleTimer: setTimeout(() => endWhenIdle(device, drive), IDLE_LIMIT_MS).unref(),
  };
  drives.set(device, drive);
  child.unref();
  child.channel?.unref();
  child.on('message', (answer: Answer) => settle(drive.waiting, answer));
  const end = (reason: string) => {
    const error = { message: `the process of ${point} ended (${reason})`, code: null };
    if (drives.get(device) === drive) {
      drives.delete(device); // the next call starts another one
      console.warn(`[drives] ${error.message}`);
    }
    clearTimeout(drive.idleTimer);
    for (const id of drive.waiting.keys()) settle(drive.waiting, { id, error });
  };
  child.on('error', (error) => end(error.message));
  child.on('exit', (code, signal) => end(`${signal ?? code}`));
  return drive;
}

function endWhenIdle(device: string, drive: Drive): void {
  if (drive.openFiles > 0 || drive.waiting.size > 0) {
    drive.idleTimer.refresh();
    return;
  }
  drives.delete(device); // a call from now on starts another process
  drive.child.disconnect();
}
