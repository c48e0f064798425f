/**
 * What the agent and the process of a drive say to each other. After an update, an agent that has not been restarted yet
 * starts the new version of that process, so a message must keep its meaning.
 */
import { Dirent, lstatSync } from 'node:fs';
import type * as promises from 'node:fs/promises';
import type { Place, ReadLink } from '../mounts.js';
import { findPlace, mountOf } from '../mounts.js';

/** The functions of `node:fs/promises` that work on any drive. */
export type CallName =
  | 'access'
  | 'link'
  | 'lstat'
  | 'mkdir'
  | 'readdir'
  | 'readFile'
  | 'readlink'
  | 'realpath'
  | 'rename'
  | 'rm'
  | 'rmdir'
  | 'stat'
  | 'statfs'
  | 'symlink'
  | 'unlink'
  | 'utimes'
  | 'writeFile';

export type Files = Pick<typeof promises, CallName>;

export interface Question {
  id: number;
  call: CallName | 'open' | 'close';
  args: readonly unknown[];
}

export type Answer = { id: number } & (
  | { value: unknown }
  | { error: { message: string; code: string | null } }
  /** The path leads to another drive. These are the arguments with the path there. */
  | { moved: unknown[] }
);

/** The value of the answer to "open". */
export interface OpenedFile {
  file: number;
  /** The socket that sends its content. */
  socketPath: string;
  size: number;
  isFile: boolean;
}

/** The part of an open file that is sent through the socket of the drive's process. */
export interface FilePart {
  file: number;
  first: number;
  length: number;
}

/** These calls change nothing. */
const READS = new Set([
  ...['access', 'lstat', 'open', 'readdir', 'readFile', 'readlink', 'realpath', 'stat', 'statfs'],
]);
/** These calls are about a link itself, not about its target. */
const KEEPS_LINK = new Set(['link', 'lstat', 'readlink', 'rename', 'rm', 'rmdir', 'symlink', 'unlink']);
/** Which arguments are paths. The drive is that of the first one here. By default, only the first argument is a path. */
const PATHS: Partial<Record<string, readonly [number, number?]>> = {
  link: [1, 0],
  rename: [0, 1],
  symlink: [1],
};

export interface PlacedCall extends Place {
  /** The arguments, with their links resolved as far as they could be read. */
  args: unknown[];
}

/** Finds the drive on which a call works. Rejects when it would need two drives. */
export async function placeCall(
  call: string,
  args: readonly unknown[],
  readLink: ReadLink,
  mine?: string,
): Promise<PlacedCall> {
  const [at, otherAt] = PATHS[call] ?? [0];
  const find = (index: number) => findPlace(String(args[index]), KEEPS_LINK.has(call), readLink, mine);
  const place = await find(at);
  const placed = args.with(at, place.path);
  if (otherAt === undefined) return { ...place, args: placed };
  const other = await find(otherAt);
  const isOnOneDrive = place.mount.device === other.mount.device || (place.mount.isOwn && other.mount.isOwn);
  if (!isOnOneDrive) throw Object.assign(new Error(`EXDEV: ${call} between two drives`), { code: 'EXDEV' });
  return { ...place, args: placed.with(otherAt, other.path) };
}

/**
 * Throws when a call would change something, but its drive is no longer mounted: the path then leads to the empty mount point on
 * another drive.
 */
export function requireMounted(device: string, { call, args }: Pick<Question, 'call' | 'args'>): void {
  const path = String(args[(PATHS[call] ?? [0])[0]]);
  if (READS.has(call) || mountOf(path).device === device) return;
  throw Object.assign(new Error(`ENODEV: the drive of ${path} has been disconnected`), { code: 'ENODEV' });
}

interface PackedEntry {
  name: string;
  kind: 'isFile' | 'isDirectory' | 'isSymbolicLink' | undefined;
}

/** Returns the result of a call in a form that keeps its meaning in a message, where objects lose their methods. */
export function packResult(value: unknown): unknown {
  if (!Array.isArray(value) || !(value[0] instanceof Dirent)) return value;
  const kinds = ['isFile', 'isDirectory', 'isSymbolicLink'] as const;
  return value.map(
    (entry: Dirent): PackedEntry => ({ name: entry.name, kind: kinds.find((is) => entry[is]()) }),
  );
}

/** Returns the result with its methods. */
export function unpackResult({ call, args }: Pick<Question, 'call' | 'args'>, value: unknown): unknown {
  if (call === 'stat' || call === 'lstat') {
    const isBigInt = typeof (value as { size: unknown }).size === 'bigint';
    return Object.setPrototypeOf(value, Object.getPrototypeOf(lstatSync('/', { bigint: isBigInt })));
  }
  if (call !== 'readdir' || !Array.isArray(value) || typeof value[0] === 'string') return value;
  return value.map(({ name, kind }: PackedEntry) =>
    Object.assign(new Dirent(), { name, parentPath: args[0] }, kind && { [kind]: () => true }),
  );
}
