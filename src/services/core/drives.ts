/**
 * Works with files in the folders that the user has chosen. Their drives can be switched off, asleep or broken, and then every
 * call waits, perhaps for hours. On Linux, each drive except the agent's own disk therefore has a small process that does the
 * agent's work there: if the drive does not answer, only that process waits.
 *
 * The functions are those of `node:fs/promises`. They reject with a `DriveSilentError` when the drive has not answered for 20
 * seconds, and then at once until it answers again.
 */
import { closeSync, constants, fstatSync, lstatSync, open, read, readlinkSync } from 'node:fs';
import promises from 'node:fs/promises';
import { promisify } from 'node:util';
import { orNull } from '../../util/orNull.js';
import { errorCode } from '../../util/records.js';
import type { Drive } from './drives/driveClient.js';
import { askDrive, closeFile, driveAt } from './drives/driveClient.js';
import type { CallName, Files, OpenedFile } from './drives/messages.js';
import { placeCall, unpackResult } from './drives/messages.js';
import type { Write } from './drives/sendFile.js';
import { copyDirectly, copyThroughSocket } from './drives/sendFile.js';
import { mountOf, readMounts } from './mounts.js';

export { DRIVE_ANSWER_LIMIT_MS, DriveSilentError } from './drives/driveClient.js';

/** An open file, to be sent to a player. */
export interface OpenFile {
  readonly size: number;
  /**
   * Calls `write` with one piece after the other, until it resolves with false. The memory of a piece is used again when its
   * `write` resolves with true. Rejects when the file is too short.
   */
  copy(first: number, length: number, write: Write): Promise<void>;
  close(): Promise<void>;
}

/** How often a path may lead from one drive to another. */
const MAX_MOVES = 10;
/** On macOS and Windows, all drives are read directly. */
const HAS_PROCESSES = process.platform === 'linux';

/**
 * What is done on the agent's own disk. Files are opened by number, because a `FileHandle` takes nearly twice the processor
 * time for the small files that players request.
 */
const ownDisk = { ...promises, open: promisify(open), readFile: readOwnFile };
const readPart = promisify(read);
const checkAccess = onDrive('access');

export const link = onDrive('link');
export const lstat = onDrive('lstat');
export const mkdir = onDrive('mkdir');
export const readdir = onDrive('readdir');
export const readFile = onDrive('readFile');
export const readlink = onDrive('readlink');
export const realpath = onDrive('realpath');
export const rename = onDrive('rename');
export const rm = onDrive('rm');
export const rmdir = onDrive('rmdir');
export const stat = onDrive('stat');
export const statfs = onDrive('statfs');
export const symlink = onDrive('symlink');
export const unlink = onDrive('unlink');
export const utimes = onDrive('utimes');
export const writeFile = onDrive('writeFile');

/** Rejects like `access` of `node:fs/promises`, and also for an ext4 drive that refuses to be written to after an error on it. */
export async function access(path: string, mode = constants.F_OK): Promise<void> {
  await checkAccess(path, mode);
  if (HAS_PROCESSES && mode & constants.W_OK && mountOf(await realpath(path)).hasFailed)
    throw Object.assign(new Error(`EROFS: read-only file system, access '${path}'`), { code: 'EROFS' });
}

/**
 * Resolves with null if there is no such file or folder, as in `await ifThere(stat(path))`. Rejects when that is unknown, such
 * as for a drive that does not answer.
 */
export async function ifThere<T>(work: Promise<T>): Promise<T | null> {
  try {
    return await work;
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return null;
    throw error;
  }
}

/** Returns whether there is such a file or folder. Rejects when that is unknown, like `ifThere`. */
export async function exists(path: string): Promise<boolean> {
  return (await ifThere(stat(path))) !== null;
}

/** Opens a regular file. The caller closes it. */
export async function openFile(path: string): Promise<OpenFile> {
  const { drive, value } = await run('open', [path]);
  const { opened, isFile } =
    drive === null ? onOwnDisk(value as number) : throughProcess(drive, value as OpenedFile);
  if (isFile) return opened;
  await opened.close();
  throw new Error(`${path} is not a file`);
}

function onOwnDisk(file: number): { opened: OpenFile; isFile: boolean } {
  const stats = fstatSync(file);
  const reader = {
    read: (buffer: Buffer, offset: number, length: number, position: number) =>
      readPart(file, buffer, offset, length, position),
  };
  const opened: OpenFile = {
    size: stats.size,
    copy: (first, length, write) => copyDirectly(reader, { first, length }, write),
    close: async () => closeSync(file),
  };
  return { opened, isFile: stats.isFile() };
}

function throughProcess(
  drive: Drive,
  { file, socketPath, size, isFile }: OpenedFile,
): { opened: OpenFile; isFile: boolean } {
  drive.openFiles += 1;
  const opened: OpenFile = {
    size,
    copy: (first, length, write) => copyThroughSocket(socketPath, { file, first, length }, write),
    close: async () => closeFile(drive, file),
  };
  return { opened, isFile };
}

/** Returns the function of `node:fs/promises` with this name, for any drive. */
function onDrive<Name extends CallName>(name: Name): Files[Name] {
  const call = async (...args: unknown[]) => (await run(name, args)).value;
  return call as Files[Name];
}

/** Does the work, and returns its result. `drive` is null for the agent's own disk. */
async function run(
  call: CallName | 'open',
  args: readonly unknown[],
): Promise<{ drive: Drive | null; value: unknown }> {
  let placed = args;
  for (let moves = 0; moves < MAX_MOVES; moves += 1) {
    const place = HAS_PROCESSES ? await placeCall(call, placed, readOwnLink) : null;
    if (place === null || place.mount.isOwn)
      return { drive: null, value: await Reflect.apply(ownDisk[call], promises, placed) };
    const drive = driveAt(place.mount);
    const answer = await askDrive(drive, call, place.args);
    if ('value' in answer) return { drive, value: unpackResult({ call, args }, answer.value) };
    if ('error' in answer) throw Object.assign(new Error(answer.error.message), answer.error);
    placed = answer.moved;
    readMounts(); // the drive may have been unmounted just now
  }
  throw new Error(`${args[0]} leads from drive to drive`);
}

async function readOwnFile(path: string, encoding?: BufferEncoding): Promise<Buffer | string> {
  const file = await ownDisk.open(path, 'r');
  try {
    const content = Buffer.allocUnsafe(fstatSync(file).size);
    const { bytesRead } = await readPart(file, content, 0, content.length, 0);
    return encoding ? content.toString(encoding, 0, bytesRead) : content.subarray(0, bytesRead);
  } finally {
    closeSync(file);
  }
}

function readOwnLink(path: string): string | null {
  return orNull(() => (lstatSync(path).isSymbolicLink() ? readlinkSync(path) : null));
}
