/**
 * Lists the newest recordings for the details window: the files on disk, combined with the outcomes from the
 * recorder.
 */
import { basename, dirname, extname, join } from 'node:path';
import { appHome } from '../../config.js';
import { mapInTurns } from '../../util/mapInTurns.js';
import { isRecord } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';
import { stat } from '../core/drives.js';
import { getRecordingsDir } from '../core/recordingsDir.js';
import type { RecordingFile } from '../core/recordingsOnDisk.js';
import { sharedRecordings } from '../core/recordingsOnDisk.js';
import { formatFileSize } from '../core/units.js';
import type { RecordingOutcome } from '../recording/outcome.js';
import { onOutcome } from '../recording/recorder.js';
import { getPosterFor, posterOfRealPath } from './posters.js';

/** An outcome from the recorder. */
export interface RecentRecording {
  recordingId: string;
  title: string;
  channelNumber: string;
  filePath: string;
  /** The time at which the capture started. */
  atMs: number;
  durationSec: number;
  sizeBytes: number;
  partial: boolean;
  failed: boolean;
}

/** A file without a known outcome may still have an episode title. */
export type ListedRecording = Pick<RecentRecording, 'title' | 'filePath' | 'atMs' | 'sizeBytes' | 'failed'> &
  Partial<RecentRecording> & {
    episodeTitle?: string;
    /** False when the file has been deleted, or was never created. */
    isOnDisk: boolean;
    sizeText: string;
    posterUrl?: string;
  };

/** The maximum number of files in the list. All files are examined. */
export const SCAN_MAX_ENTRIES = 10_000;
const LEDGER_MAX = 20;

/** Newest first. */
const ledger = createStateFile({
  path: () => join(appHome(), '.trevik', 'recent-recordings.json'),
  parse: (content) => (Array.isArray(content) ? content.flatMap(parseEntry) : []),
  toText: (entries) => JSON.stringify(entries, null, 2),
  onWriteError: (error) => console.warn('[recentRecordings] could not persist ledger', error),
});
let listening = false;
/** The recordings of the latest walk through the folder, newest first. */
let listed: { files: readonly RecordingFile[]; recordings: Promise<ListedRecording[]> } | null = null;

export function startRecentRecordings(): void {
  if (listening) return;
  listening = true;
  onOutcome(noteOutcome);
}

/** Newest first. */
export async function getRecentRecordings(limit = 5): Promise<ListedRecording[]> {
  const found = await listFiles(await getRecordingsDir());
  const noted = await Promise.all(ledger.load().map((entry) => listEntry(entry, found)));
  const notedPaths = new Set(noted.map(({ filePath }) => filePath));
  return [...noted, ...found.filter(({ filePath }) => !notedPaths.has(filePath))]
    .sort((a, b) => b.atMs - a.atMs)
    .slice(0, limit);
}

function noteOutcome(outcome: RecordingOutcome): void {
  if (outcome.result === 'prevented' || outcome.filePath === '') return; // the capture never created a file
  const { recordingId, title, channelNumber, filePath, startedAtMs, durationSec, sizeBytes, result } =
    outcome;
  const entry: RecentRecording = {
    recordingId,
    title,
    channelNumber,
    filePath,
    atMs: startedAtMs,
    durationSec,
    sizeBytes,
    partial: result === 'partial',
    failed: result === 'failed',
  };
  const others = ledger.load().filter((older) => older.filePath !== filePath);
  ledger.save([entry, ...others].slice(0, LEDGER_MAX));
}

/** The same walk gives the same list, because windows ask for it every second. */
async function listFiles(recordingsDir: string): Promise<readonly ListedRecording[]> {
  const files = await sharedRecordings(recordingsDir);
  if (listed?.files !== files) {
    const newest = files.toSorted((a, b) => b.mtimeMs - a.mtimeMs).slice(0, SCAN_MAX_ENTRIES);
    listed = { files, recordings: mapInTurns(newest, (file) => describeFile(file, recordingsDir)) };
  }
  return listed.recordings;
}

/** The recorder knows more about a recording than its file shows, except for the current size. */
async function listEntry(
  entry: RecentRecording,
  found: readonly ListedRecording[],
): Promise<ListedRecording> {
  const file = found.find(({ filePath }) => filePath === entry.filePath);
  const sizeBytes = file?.sizeBytes ?? entry.sizeBytes;
  // The file may be in an earlier recordings folder.
  const isOnDisk = file !== undefined || (await isFile(entry.filePath));
  return { ...entry, ...sizeOf(sizeBytes), isOnDisk, posterUrl: await getPosterFor(entry.filePath) };
}

function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );
}

/**
 * Derives title and episode from a file's path. A recording is in its show's folder, or directly in the
 * recordings folder.
 */
function describeFile(
  { path, mtimeMs, sizeBytes, viable }: RecordingFile,
  recordingsDir: string,
): ListedRecording {
  const name = basename(path, extname(path));
  const folder = dirname(path);
  return {
    title: folder === recordingsDir ? name : basename(folder),
    episodeTitle: / - S\d+E\d+ - (.+)$/.exec(name)?.[1],
    filePath: path,
    atMs: mtimeMs,
    failed: !viable,
    isOnDisk: true,
    posterUrl: posterOfRealPath(path),
    ...sizeOf(sizeBytes),
  };
}

function sizeOf(sizeBytes: number): Pick<ListedRecording, 'sizeBytes' | 'sizeText'> {
  return { sizeBytes, sizeText: formatFileSize(sizeBytes, { zero: '0 MB' }) };
}

function parseEntry(raw: unknown): RecentRecording[] {
  if (!isRecord(raw) || typeof raw.filePath !== 'string' || typeof raw.atMs !== 'number') return [];
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const number = (value: unknown) => (typeof value === 'number' ? value : 0);
  return [
    {
      recordingId: text(raw.recordingId),
      title: text(raw.title),
      channelNumber: text(raw.channelNumber),
      filePath: raw.filePath,
      atMs: raw.atMs,
      durationSec: number(raw.durationSec),
      sizeBytes: number(raw.sizeBytes),
      partial: raw.partial === true,
      failed: raw.failed === true,
    },
  ];
}
