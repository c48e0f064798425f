/**
 * Lists the newest recordings for the details window: the files on disk, combined with the outcomes from the
 * recorder.
 */
import { stat } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { appHome } from '../../config.js';
import { getRecordingsDir } from '../core/paths.js';
import { formatFileSize } from '../core/units.js';
import { isRecord } from '../util/records.js';
import { createStateFile } from '../util/stateFile.js';
import type { OutcomeSource, RecordingOutcome } from './outcome.js';
import { getPosterFor } from './posters.js';
import type { RecordingFile } from './recordingsOnDisk.js';
import { sharedRecordings } from './recordingsOnDisk.js';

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

type FoundRecording = Omit<ListedRecording, 'isOnDisk' | 'sizeText' | 'posterUrl'>;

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

export function startRecentRecordings(onOutcome: OutcomeSource): void {
  if (listening) return;
  listening = true;
  onOutcome(noteOutcome);
}

/** Newest first. */
export async function getRecentRecordings(limit = 5): Promise<ListedRecording[]> {
  const found = await scan(getRecordingsDir());
  const onDisk = new Map(found.map((recording) => [recording.filePath, recording]));
  const noted = await Promise.all(
    ledger.load().map(async (entry) => {
      const file = onDisk.get(entry.filePath);
      onDisk.delete(entry.filePath);
      // The file may be in an earlier recordings folder.
      const isOnDisk = file !== undefined || (await isFile(entry.filePath));
      return { ...entry, sizeBytes: file?.sizeBytes ?? entry.sizeBytes, isOnDisk };
    }),
  );
  return [...noted, ...[...onDisk.values()].map((recording) => ({ ...recording, isOnDisk: true }))]
    .sort((a, b) => b.atMs - a.atMs)
    .slice(0, limit)
    .map((recording) => ({
      ...recording,
      sizeText: formatFileSize(recording.sizeBytes, { zero: '0 MB' }),
      posterUrl: getPosterFor(recording.filePath),
    }));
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

async function scan(recordingsDir: string): Promise<FoundRecording[]> {
  return (await sharedRecordings(recordingsDir))
    .toSorted((a, b) => b.mtimeMs - a.mtimeMs)
    .slice(0, SCAN_MAX_ENTRIES)
    .map((file) => describeFile(file, recordingsDir));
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
): FoundRecording {
  const name = basename(path, extname(path));
  const folder = dirname(path);
  return {
    title: folder === recordingsDir ? name : basename(folder),
    episodeTitle: / - S\d+E\d+ - (.+)$/.exec(name)?.[1],
    filePath: path,
    atMs: mtimeMs,
    sizeBytes,
    failed: !viable,
  };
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
