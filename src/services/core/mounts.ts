/** Finds the drive of a path without touching drives that may not answer. For Linux. */
import { readFileSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, resolve } from 'node:path';
import { appHome } from '../../config.js';
import { orNull } from '../../util/orNull.js';

export interface Mount {
  /** The same for all folders of one drive that are mounted separately. */
  device: string;
  point: string;
  /** The folder of the drive that is mounted: "/" for a whole disk. */
  root: string;
  /** Such as "/dev/sdb1" or "nas:/films". */
  source: string;
  /** True for the agent's own disk and for the computer's memory, which the agent reads directly. */
  isOwn: boolean;
  /** True after an error on an ext4 drive. Nothing can be written to it any more, although `access` finds it writable. */
  hasFailed: boolean;
}

export interface Place {
  mount: Mount;
  /** The path, with its links resolved as far as they are on readable drives. */
  path: string;
}

/** Returns the target of a link, or null when the path is no link. */
export type ReadLink = (path: string) => string | null | Promise<string | null>;

const IN_MEMORY = ['tmpfs', 'ramfs', 'devtmpfs'];
const MAX_LINKS = 40;
/** A request of a player makes several calls, and usually takes less time than this. */
const RECENT_MS = 10;
const NO_MOUNT: Mount = { device: '', point: '', root: '', source: '', isOwn: true, hasFailed: false };
/** These folders are on the agent's own disk, or on its own disks. */
const ownFolders = ['/', appHome(), tmpdir()].map((folder) => orNull(() => realpathSync(folder)) ?? folder);

let table = '';
let mounts: readonly Mount[] = [];
/** When the table was read, by `performance.now`. */
let readAtMs = -Infinity;

/**
 * Finds the drive of a path. Follows links on the agent's own disk and on the drive `mine`, and no further. With `keepLink`
 * the path is that of a link itself, not of its target.
 */
export async function findPlace(
  start: string,
  keepLink: boolean,
  readLink: ReadLink,
  mine?: string,
): Promise<Place> {
  let path = resolve(start);
  for (let links = 0; ; links += 1) {
    const mount = mountOf(path, recentMounts());
    const isReadable = mount.isOwn || mount.device === mine;
    const next =
      isReadable && links < MAX_LINKS ? await followLink(path, mount.point, keepLink, readLink) : null;
    if (next === null) return { mount, path };
    path = next;
  }
}

/** Returns what is mounted at the path or at the closest folder above it, without following links. */
export function mountOf(path: string, among = readMounts()): Mount {
  const above = among.filter(({ point }) => isAtOrBelow(path, point));
  const mount = deepest(above);
  // A folder of the own disk that is mounted inside another drive can only be reached through that drive.
  return mount.isOwn && above.some(({ isOwn }) => !isOwn)
    ? deepest(above.filter(({ isOwn }) => !isOwn))
    : mount;
}

/** Returns the kernel's table of mounts, as it is now. */
export function readMounts(): readonly Mount[] {
  const text = readFileSync('/proc/self/mountinfo', 'utf8');
  readAtMs = performance.now();
  if (text === table) return mounts;
  const rows = text.trim().split('\n').map(parseMount);
  const own = new Set(
    ownFolders.map((folder) => deepest(rows.filter((row) => isAtOrBelow(folder, row.point))).device),
  );
  mounts = rows.map((row) => ({ ...row, isOwn: row.isOwn || own.has(row.device) }));
  table = text;
  return mounts;
}

/**
 * Returns the folders on which /etc/fstab mounts drives, whether they are mounted or not. Leaves out those that contain the
 * agent's own folders: the agent can read these, so no drive is missing there.
 */
export function readPlannedMountPoints(table = '/etc/fstab'): string[] {
  const text = orNull(() => readFileSync(table, 'utf8')) ?? '';
  const rows = text.matchAll(/^[ \t]*[^#\s]\S*[ \t]+(\/\S*)/gm); // a swap partition has no folder
  return [...rows]
    .map(([, point = '']) => resolve(decode(point)))
    .filter((point) => !ownFolders.some((folder) => isAtOrBelow(folder, point)));
}

/** Faster than `isInside`, for real paths. */
export function isAtOrBelow(path: string, point: string): boolean {
  return point === '/' || path === point || path.startsWith(`${point}/`);
}

/**
 * Returns the table as it was at most 10 ms ago. Reading it takes as long as sending a small file. A drive that this table does
 * not contain yet has only just been mounted, and therefore answers.
 */
function recentMounts(): readonly Mount[] {
  return performance.now() - readAtMs < RECENT_MS ? mounts : readMounts();
}

/** Returns the path behind the first link in a path on one drive, or null when it contains no link. */
async function followLink(
  path: string,
  point: string,
  keepLink: boolean,
  readLink: ReadLink,
): Promise<string | null> {
  const names = path.slice(point.length).split('/').filter(Boolean);
  let at = point === '/' ? '' : point;
  for (const [index, name] of names.entries()) {
    if (keepLink && index === names.length - 1) break;
    at += `/${name}`;
    const target = await readLink(at);
    if (target !== null) return resolve(dirname(at), target, ...names.slice(index + 1));
  }
  return null;
}

/** Of two mounts at the same place, the later one hides the earlier one. */
function deepest(candidates: readonly Mount[]): Mount {
  return candidates.reduce((a, b) => (b.point.length >= a.point.length ? b : a), NO_MOUNT);
}

function parseMount(line: string): Mount {
  const fields = line.split(' ').map(decode);
  const [, , device = '', root = '', point = ''] = fields;
  const [type = '', source = '', options = ''] = fields.slice(fields.indexOf('-', 6) + 1); // after a number of optional fields
  const hasFailed = /\b(emergency_ro|shutdown)\b/.test(options);
  return { device, point, root, source, isOwn: IN_MEMORY.includes(type), hasFailed };
}

/** Both tables encode spaces and some other characters as octal numbers. */
function decode(field: string): string {
  return field.replace(/\\([0-7]{3})/g, (_, octal) => String.fromCharCode(Number.parseInt(octal, 8)));
}
