/** Defines which files count as recordings, and finds them. */
import type { Dirent, Stats } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { config } from '../../config.js';
import { isInside } from '../../util/isInside.js';
import { errorText } from '../../util/records.js';
import { ifThere, lstat, readdir, readlink, realpath, rmdir, stat, unlink } from './drives.js';

export interface RecordingFile {
  path: string;
  sizeBytes: number;
  mtimeMs: number;
  /** 0 when the file system does not store it. */
  birthtimeMs: number;
  /** True when the file is large enough to keep. */
  viable: boolean;
}

export interface RecordingListing {
  files: RecordingFile[];
  /** True when there were more files than `max`. */
  truncated: boolean;
}

/** A second name `<recordingId>.ts` beside the organised file. Players use it to find the recording. */
export interface FlatLink {
  path: string;
  target: string;
  resolvedTarget: string | null;
  dangling: boolean;
}

export interface OrphanReport {
  danglingFlatLinks: FlatLink[];
  /** The empty folders, deepest first. */
  emptyDirs: string[];
  subFloorCaptures: RecordingFile[];
}

export interface OrphanSweepResult {
  dryRun: boolean;
  report: OrphanReport;
  removed: string[];
  refused: { path: string; reason: string }[];
}

export const RECORDING_EXTENSION = '.ts';
export const FLAT_LINK_NAME_RE = /^[0-9a-f-]{8,}\.ts$/i;
const SHARED_FOR_MS = 30_000;
/** How many times older than asked for a list may be. Some callers ask once a day, and must not get yesterday's list. */
const MAX_AGE_FACTOR = 10;

type Recordings = readonly RecordingFile[];

/** What is known of the recordings below a folder. */
interface SharedList {
  files: Promise<Recordings>;
  /** The list that a running walk will return. */
  next: Promise<Recordings> | null;
  /** When the latest walk ended, in the time of `performance.now()`. */
  readAtMs: number;
  /** The folder that it read. */
  folder: FolderId;
}

/** Tells a folder from others at the same path: its drive may be unplugged or replaced. */
type FolderId =
  | string
  /** There is no such folder. */
  | null
  /** The drive does not answer. */
  | undefined;

const sharedLists = new Map<string, SharedList>();

export function isFlatLinkName(name: string): boolean {
  return FLAT_LINK_NAME_RE.test(name);
}

export function viableFloorBytes(): number {
  return config.minRecordingSizeBytes;
}

/**
 * Returns the recordings below a folder, sorted by path. Files that are too small are only included with
 * `includeSubFloor`.
 */
export async function listRecordingFiles(
  root: string,
  { max = Infinity, includeSubFloor = false }: { max?: number; includeSubFloor?: boolean } = {},
): Promise<RecordingListing> {
  const files = (await readRecordings(root)).filter(({ viable }) => viable || includeSubFloor);
  return { files: files.slice(0, max).sort(byPath), truncated: files.length > max };
}

/**
 * Returns all recordings below a folder, including files that are too small. The heartbeat and the windows ask often, so the list
 * is shared for some time. After that, callers get the old list until the next walk through the folder has ended, because a walk
 * through a slow drive would delay them. Only a much older list is not returned. What the agent changes is in the list at once.
 */
export async function sharedRecordings(root: string, sharedForMs = SHARED_FOR_MS): Promise<Recordings> {
  const folder = await identify(root);
  const unread: SharedList = { files: Promise.resolve([]), next: null, readAtMs: -Infinity, folder };
  const list = sharedLists.get(root) ?? unread;
  sharedLists.set(root, list);
  const isSame = folder === undefined || folder === list.folder;
  const ageMs = isSame ? performance.now() - list.readAtMs : Infinity;
  if (ageMs < sharedForMs) return list.files;
  list.next ??= startWalk(root, list);
  return ageMs < sharedForMs * MAX_AGE_FACTOR ? list.files : list.next;
}

/** Call this after the agent has written or deleted a recording. */
export async function noteRecordingFile(path: string): Promise<void> {
  const stats = await ifThere(stat(path)).catch(() => undefined);
  if (stats === undefined) return; // the drive does not answer
  const others = (files: Recordings) => files.filter((file) => file.path !== path);
  const file = stats === null ? [] : [factsOf(path, stats)];
  for (const [root, list] of sharedLists) {
    if (!isInside(root, path) || relative(root, path).split(sep).some(isHidden)) continue;
    const update = async (files: Promise<Recordings>) => [...others(await files), ...file];
    list.files = update(list.files);
    // A running walk may have passed the file before the change.
    if (list.next !== null) list.next = update(list.next);
  }
}

/** Returns the number of recordings that are large enough to keep. */
export async function countRecordingFiles(root: string, sharedForMs?: number): Promise<number> {
  return (await sharedRecordings(root, sharedForMs)).filter(({ viable }) => viable).length;
}

function startWalk(root: string, list: SharedList): Promise<Recordings> {
  const walk = async () => {
    const files = await readRecordings(root);
    list.folder = await identify(root); // after the walk, which finds less when the drive stops answering
    list.readAtMs = performance.now();
    return files;
  };
  const next = walk();
  void next.then(() => {
    list.files = list.next ?? next;
    list.next = null;
  });
  return next;
}

async function identify(root: string): Promise<FolderId> {
  const stats = await ifThere(stat(root)).catch(() => undefined);
  return stats && `${stats.dev}:${stats.ino}`;
}

/** Reads one file after the other, so that a slow drive can also answer others. */
async function readRecordings(root: string): Promise<RecordingFile[]> {
  const files: RecordingFile[] = [];
  for (const path of await transportStreams(root, isRecordingPart)) {
    const stats = await stat(path).catch(() => null);
    if (stats !== null) files.push(factsOf(path, stats));
  }
  return files;
}

/**
 * Finds the regular `.ts` files below a folder, depth first. Unreadable folders are skipped. Links are not
 * followed, so the walk cannot loop. `accept` filters the names of files and folders.
 */
export async function transportStreams(
  folder: string,
  accept: (entry: Dirent) => boolean = () => true,
): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of (await entriesOf(folder)).filter(accept)) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) paths.push(...(await transportStreams(path, accept)));
    else if (isTransportStream(entry)) paths.push(path);
  }
  return paths;
}

export async function listFlatLinks(recordingsDir: string): Promise<FlatLink[]> {
  const links: FlatLink[] = [];
  for (const entry of await entriesOf(recordingsDir)) {
    if (!entry.isSymbolicLink() || !isFlatLinkName(entry.name)) continue;
    const path = join(recordingsDir, entry.name);
    const target = await readlink(path).catch(() => null);
    const resolvedTarget = await realpath(path).catch(() => null);
    if (target !== null) links.push({ path, target, resolvedTarget, dangling: resolvedTarget === null });
  }
  return links.sort(byPath);
}

export async function findOrphans(recordingsDir: string): Promise<OrphanReport> {
  const depth = (path: string) => path.split(sep).length;
  const captures = await listRecordingFiles(recordingsDir, { includeSubFloor: true });
  return {
    danglingFlatLinks: (await listFlatLinks(recordingsDir)).filter((link) => link.dangling),
    emptyDirs: (await emptyFolders(recordingsDir))
      .filter((path) => path !== recordingsDir)
      .sort((a, b) => depth(b) - depth(a) || inTextOrder(a, b)),
    subFloorCaptures: captures.files.filter((file) => !file.viable),
  };
}

/** Deletes broken second names and empty folders, but only with `dryRun: false`. Never deletes captures. */
export async function sweepOrphans(
  recordingsDir: string,
  { dryRun = true }: { dryRun?: boolean } = {},
): Promise<OrphanSweepResult> {
  const report = await findOrphans(recordingsDir);
  const result: OrphanSweepResult = { dryRun, report, removed: [], refused: [] };
  if (dryRun) return result;
  const remove = async (path: string, removeNow: (path: string) => Promise<string | undefined>) => {
    const reason = await removeNow(path).catch(errorText);
    if (reason === undefined) result.removed.push(path);
    else result.refused.push({ path, reason });
  };
  for (const { path } of report.danglingFlatLinks) await remove(path, removeLink);
  for (const path of report.emptyDirs) await remove(path, () => rmdir(path).then(() => undefined));
  return result;
}

/** Returns why the link is kept, or nothing. */
async function removeLink(path: string): Promise<string | undefined> {
  if (!(await lstat(path)).isSymbolicLink()) return 'not a symlink any more';
  if ((await stat(path).catch(() => null)) !== null) return 'target reappeared';
  await unlink(path);
}

/** Returns false for hidden files and folders and for second names. */
function isRecordingPart(entry: Dirent): boolean {
  return !isHidden(entry.name) && (entry.isDirectory() || !isFlatLinkName(entry.name));
}

function isHidden(name: string): boolean {
  return name.startsWith('.');
}

function isTransportStream(entry: Dirent): boolean {
  return entry.isFile() && entry.name.toLowerCase().endsWith(RECORDING_EXTENSION);
}

function factsOf(path: string, { size, mtimeMs, birthtimeMs }: Stats): RecordingFile {
  return {
    path,
    sizeBytes: size,
    mtimeMs,
    birthtimeMs: Number.isFinite(birthtimeMs) ? birthtimeMs : 0,
    viable: size >= viableFloorBytes(),
  };
}

/** Finds folders without entries. An unreadable folder does not count as empty. */
async function emptyFolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
  if (entries?.length === 0) return [folder];
  const below = (entries ?? []).filter((entry) => entry.isDirectory());
  return (await Promise.all(below.map(({ name }) => emptyFolders(join(folder, name))))).flat();
}

function entriesOf(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}

function byPath(a: { path: string }, b: { path: string }): number {
  return inTextOrder(a.path, b.path);
}

/** Compares by character codes, so that the order is the same on every computer. */
function inTextOrder(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
