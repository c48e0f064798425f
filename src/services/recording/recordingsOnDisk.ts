/** Defines which files count as recordings, and finds them. */
import type { Dirent, Stats } from 'node:fs';
import { lstatSync, readdirSync, readlinkSync, realpathSync, rmdirSync, statSync, unlinkSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { config } from '../../config.js';
import { orNull } from '../../util/orNull.js';
import { errorText } from '../../util/records.js';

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
export function listRecordingFiles(
  root: string,
  { max = Infinity, includeSubFloor = false }: { max?: number; includeSubFloor?: boolean } = {},
): RecordingListing {
  const files: RecordingFile[] = [];
  let truncated = false;
  for (const path of transportStreams(root, isRecordingPart)) {
    if (files.length >= max) {
      truncated = true;
      break;
    }
    const file = readFacts(path);
    if (file !== null && (file.viable || includeSubFloor)) files.push(file);
  }
  return { files: files.sort(byPath), truncated };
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

/**
 * Like `listRecordingFiles`, without blocking. It reads one file after the other: on a slow network drive, several
 * reads at a time would occupy all threads that live streams need for their files.
 */
async function readRecordings(root: string): Promise<RecordingFile[]> {
  const files: RecordingFile[] = [];
  const read = async (folder: string): Promise<void> => {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.filter(isRecordingPart)) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) await read(path);
      if (!isTransportStream(entry)) continue;
      const stats = await stat(path).catch(() => null);
      if (stats !== null) files.push(factsOf(path, stats));
    }
  };
  await read(root);
  return files;
}

/**
 * Finds the regular `.ts` files below a folder, depth first. Unreadable folders are skipped. Links are not
 * followed, so the walk cannot loop. `accept` filters the names of files and folders.
 */
export function* transportStreams(
  folder: string,
  accept: (entry: Dirent) => boolean = () => true,
): Generator<string> {
  for (const entry of entriesOf(folder)) {
    if (!accept(entry)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* transportStreams(path, accept);
    else if (isTransportStream(entry)) yield path;
  }
}

export function listFlatLinks(recordingsDir: string): FlatLink[] {
  const links: FlatLink[] = [];
  for (const entry of entriesOf(recordingsDir)) {
    if (!entry.isSymbolicLink() || !isFlatLinkName(entry.name)) continue;
    const path = join(recordingsDir, entry.name);
    const target = orNull(() => readlinkSync(path));
    const resolvedTarget = orNull(() => realpathSync(path));
    if (target !== null) links.push({ path, target, resolvedTarget, dangling: resolvedTarget === null });
  }
  return links.sort(byPath);
}

export function findOrphans(recordingsDir: string): OrphanReport {
  const depth = (path: string) => path.split(sep).length;
  return {
    danglingFlatLinks: listFlatLinks(recordingsDir).filter((link) => link.dangling),
    emptyDirs: [...emptyFolders(recordingsDir)]
      .filter((path) => path !== recordingsDir)
      .sort((a, b) => depth(b) - depth(a) || inTextOrder(a, b)),
    subFloorCaptures: listRecordingFiles(recordingsDir, { includeSubFloor: true }).files.filter(
      (file) => !file.viable,
    ),
  };
}

/** Deletes broken second names and empty folders, but only with `dryRun: false`. Never deletes captures. */
export function sweepOrphans(
  recordingsDir: string,
  { dryRun = true }: { dryRun?: boolean } = {},
): OrphanSweepResult {
  const report = findOrphans(recordingsDir);
  const result: OrphanSweepResult = { dryRun, report, removed: [], refused: [] };
  if (dryRun) return result;
  const remove = (path: string, removeNow: () => string | undefined) => {
    let reason: string | undefined;
    try {
      reason = removeNow();
    } catch (error) {
      reason = errorText(error);
    }
    if (reason === undefined) result.removed.push(path);
    else result.refused.push({ path, reason });
  };
  for (const { path } of report.danglingFlatLinks) {
    remove(path, () => {
      if (!lstatSync(path).isSymbolicLink()) return 'not a symlink any more';
      if (orNull(() => statSync(path)) !== null) return 'target reappeared';
      unlinkSync(path);
    });
  }
  for (const path of report.emptyDirs) remove(path, () => void rmdirSync(path));
  return result;
}

/** Returns false for hidden files and folders and for second names. */
function isRecordingPart(entry: Dirent): boolean {
  return !entry.name.startsWith('.') && (entry.isDirectory() || !isFlatLinkName(entry.name));
}

function isTransportStream(entry: Dirent): boolean {
  return entry.isFile() && entry.name.toLowerCase().endsWith(RECORDING_EXTENSION);
}

function readFacts(path: string): RecordingFile | null {
  const stats = orNull(() => statSync(path, { throwIfNoEntry: false }));
  return stats ? factsOf(path, stats) : null;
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
function* emptyFolders(folder: string): Generator<string> {
  const entries = orNull(() => readdirSync(folder, { withFileTypes: true }));
  for (const entry of entries ?? []) if (entry.isDirectory()) yield* emptyFolders(join(folder, entry.name));
  if (entries?.length === 0) yield folder;
}

function entriesOf(folder: string): Dirent[] {
  return orNull(() => readdirSync(folder, { withFileTypes: true })) ?? [];
}

function byPath(a: { path: string }, b: { path: string }): number {
  return inTextOrder(a.path, b.path);
}

/** Compares by character codes, so that the order is the same on every computer. */
function inTextOrder(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
