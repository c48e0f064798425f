/** Defines which files count as recordings, and finds them. */
import type { Dirent, Stats } from 'node:fs';
import { join, sep } from 'node:path';
import { config } from '../../config.js';
import { errorText } from '../../util/records.js';
import { lstat, readdir, readlink, realpath, rmdir, stat, unlink } from './drives.js';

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
/** Some callers ask once a day, and would otherwise get yesterday's result. */
const MAX_AGE_MS = 5 * 60_000;

/**
 * The result of the latest walk through each folder. `endedAt` is the end of that walk, in the time of
 * `performance.now()`, and infinite during the next walk.
 */
const sharedWalks = new Map<string, { files: Promise<readonly RecordingFile[]>; endedAt: number }>();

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
 * Returns all recordings below a folder, including files that are too small. The heartbeat and the windows ask often,
 * so the result is shared for 30 seconds, or until `forgetSharedRecordings` is called. After that time, callers get the old
 * result until the next walk has ended, unless it is older than five minutes: a walk through a slow drive would delay the
 * windows.
 */
export function sharedRecordings(root: string): Promise<readonly RecordingFile[]> {
  const known = sharedWalks.get(root);
  const ageMs = performance.now() - (known?.endedAt ?? 0);
  if (known && ageMs < SHARED_FOR_MS) return known.files;
  const files = readRecordings(root);
  const shared = { files: known && ageMs < MAX_AGE_MS ? known.files : files, endedAt: Infinity };
  sharedWalks.set(root, shared);
  void files.then(() => {
    shared.files = files;
    shared.endedAt = performance.now();
  });
  return shared.files;
}

/** Call this after a recording has been started, finished or deleted. */
export function forgetSharedRecordings(): void {
  sharedWalks.clear();
}

/** Returns the number of recordings that are large enough to keep. */
export async function countRecordingFiles(root: string): Promise<number> {
  return (await sharedRecordings(root)).filter(({ viable }) => viable).length;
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
  return !entry.name.startsWith('.') && (entry.isDirectory() || !isFlatLinkName(entry.name));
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
