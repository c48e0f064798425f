/** Reports where recordings and live buffers are stored, how much space is left and how long it will last. */
import type { Dirent } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { mapInTurns } from '../../util/mapInTurns.js';
import { readRecordingsSpace } from './diskCheck.js';
import { ifThere, lstat, readdir, stat } from './drives.js';
import type { RecordingsDirSource } from './paths.js';
import { getRecordingsDirSource, resolveLiveBufferDir, resolveRecordingsDir } from './paths.js';
import type { RecordingFile } from './recordingsOnDisk.js';
import { sharedRecordings } from './recordingsOnDisk.js';
import { ASSUMED_BYTES_PER_HOUR, hoursRemaining } from './units.js';

export { ASSUMED_BYTES_PER_HOUR };

export interface StorageSummary {
  recordingsDir: string;
  recordingsDirSource: RecordingsDirSource;
  liveBufferDir: string;
  liveBufferOnSameVolume: boolean;
  disk: { freeBytes: number; totalBytes: number; volumePresent: boolean; volumeReason: string | null };
  /** One entry for each recordings folder, followed by the live buffer. */
  folders: FolderUsage[];
  recordedBytesPerHour: number | null;
  assumedBytesPerHour: number;
  estimatedHoursRemaining: number;
  estimateBasis: 'measured' | 'assumed';
}

export interface FolderUsage {
  name: string;
  bytes: number;
  fileCount: number;
  /** Set when the folder has more files than were counted. */
  truncated?: true;
}

export interface RateSample {
  bytes: number;
  durationHours: number;
}

export const MAX_FILES_PER_FOLDER = 10_000;
/** Shorter or smaller files are not used to measure the data rate. */
export const MIN_SAMPLE_HOURS = 0.1;
export const MIN_SAMPLE_BYTES = 50 * 1024 * 1024;
const MS_PER_HOUR = 3_600_000;

export async function buildStorageSummary(): Promise<StorageSummary> {
  const recordingsDir = resolveRecordingsDir();
  const liveBufferDir = resolveLiveBufferDir();
  const measureShows = async () => {
    const names = (await foldersIn(recordingsDir)).sort((a, b) => a.localeCompare(b));
    return measureFolders(recordingsDir, names);
  };
  // Read at the same time, because each drive may take long to say that it does not answer.
  const [space, device, liveDevice, shows, live] = await Promise.all([
    readRecordingsSpace(),
    deviceOf(recordingsDir),
    deviceOf(liveBufferDir),
    measureShows(),
    measureLiveBuffer(liveBufferDir),
  ]);
  const rate = measuredBytesPerHour(shows.flatMap((show) => show.samples));
  return {
    recordingsDir,
    recordingsDirSource: getRecordingsDirSource(),
    liveBufferDir,
    liveBufferOnSameVolume: device !== null && device === liveDevice,
    disk: {
      freeBytes: space.availBytes,
      totalBytes: space.totalBytes,
      volumePresent: space.volumePresent,
      volumeReason: space.reason,
    },
    folders: [...shows.map(({ samples: _, ...usage }) => usage), { name: basename(liveBufferDir), ...live }],
    recordedBytesPerHour: rate,
    assumedBytesPerHour: ASSUMED_BYTES_PER_HOUR,
    estimatedHoursRemaining: estimatedHoursFor(space.availBytes, rate),
    estimateBasis: rate === null ? 'assumed' : 'measured',
  };
}

/** Returns only the measured rate of the summary. */
export async function measuredBytesPerHourForDir(
  recordingsDir = resolveRecordingsDir(),
  maxFiles = MAX_FILES_PER_FOLDER,
): Promise<number | null> {
  const folders = await measureFolders(recordingsDir, await foldersIn(recordingsDir), maxFiles);
  return measuredBytesPerHour(folders.flatMap((folder) => folder.samples));
}

/** Returns the average rate, weighted by duration. */
export function measuredBytesPerHour(samples: RateSample[]): number | null {
  const fit = samples.filter(
    ({ bytes, durationHours }) => durationHours >= MIN_SAMPLE_HOURS && bytes >= MIN_SAMPLE_BYTES,
  );
  const hours = fit.reduce((sum, sample) => sum + sample.durationHours, 0);
  return hours === 0 ? null : fit.reduce((sum, sample) => sum + sample.bytes, 0) / hours;
}

export function estimatedHoursFor(freeBytes: number, bytesPerHour: number | null): number {
  return hoursRemaining(freeBytes, bytesPerHour ?? ASSUMED_BYTES_PER_HOUR);
}

interface MeasuredFolder extends FolderUsage {
  samples: RateSample[];
}

async function measureFolders(
  dir: string,
  names: string[],
  maxFiles = MAX_FILES_PER_FOLDER,
): Promise<MeasuredFolder[]> {
  const byFolder = new Map<string, RecordingFile[]>(names.map((name) => [name, []]));
  const nameStart = join(dir, sep).length;
  for (const file of await sharedRecordings(dir)) {
    const nameEnd = file.path.indexOf(sep, nameStart); // -1 for a file that is in no folder
    if (file.viable && nameEnd > 0) byFolder.get(file.path.slice(nameStart, nameEnd))?.push(file);
  }
  // The shared walk leaves hidden folders out, but a drive's waste bin may use much space.
  for (const name of names.filter((folder) => folder.startsWith('.')))
    byFolder.set(
      name,
      (await sharedRecordings(join(dir, name))).filter(({ viable }) => viable),
    );
  return mapInTurns([...byFolder], ([name, files]) => ({ name, ...measureFolder(files, maxFiles) }));
}

function measureFolder(found: RecordingFile[], maxFiles: number): Omit<MeasuredFolder, 'name'> {
  const files = found.slice(0, maxFiles);
  return {
    bytes: files.reduce((sum, file) => sum + file.sizeBytes, 0),
    fileCount: files.length,
    ...(found.length > maxFiles && { truncated: true }),
    // A capture is written continuously, so the file's age at its last write is its duration.
    samples: files
      .filter((file) => file.birthtimeMs > 0 && file.mtimeMs > file.birthtimeMs)
      .map((file) => ({
        bytes: file.sizeBytes,
        durationHours: (file.mtimeMs - file.birthtimeMs) / MS_PER_HOUR,
      })),
  };
}

/** Measures the live buffer. All files count, because segments are much smaller than recordings. */
async function measureLiveBuffer(root: string): Promise<Omit<FolderUsage, 'name'>> {
  const usage: Omit<FolderUsage, 'name'> = { bytes: 0, fileCount: 0 };
  const measure = async (folder: string): Promise<void> => {
    for (const entry of await entriesOf(folder)) {
      if (usage.fileCount >= MAX_FILES_PER_FOLDER) usage.truncated = true;
      if (usage.truncated) return;
      const path = join(folder, entry.name);
      if (entry.isDirectory()) await measure(path);
      if (!entry.isFile()) continue;
      const stats = await lstat(path).catch(() => null); // segments may be deleted in the meantime
      if (stats === null) continue;
      usage.bytes += stats.size;
      usage.fileCount += 1;
    }
  };
  await measure(root);
  return usage;
}

/** Returns the device of a folder, or of its nearest existing parent. Returns null when the drive does not answer. */
async function deviceOf(folder: string): Promise<number | null> {
  const path = resolve(folder);
  try {
    const stats = await ifThere(stat(path));
    return stats?.dev ?? deviceOf(dirname(path));
  } catch {
    return null;
  }
}

async function foldersIn(dir: string): Promise<string[]> {
  return (await entriesOf(dir)).filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

function entriesOf(dir: string): Promise<Dirent[]> {
  return readdir(dir, { withFileTypes: true }).catch(() => []);
}
