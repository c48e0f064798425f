/** Stores which recordings of this agent were imported into the library. Their files may always be served. */
import { resolve } from 'node:path';
import { mapInTurns } from '../../util/mapInTurns.js';
import { asRecord, errorText, textOrNull } from '../../util/records.js';
import { exists, realpath } from '../core/drives.js';
import { createJournalFolder } from '../core/journal.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { flatLinkPathOf } from '../recording/captureFile.js';
import { findAttempt } from '../recording/programmes.js';

/** The content of the file that the agent writes for one imported recording. */
export interface ImportRecord {
  version: 1;
  schedule_id: string;
  recording_id: string;
  /** The path that the recorder used and that the backend knows. */
  source_path: string;
  /** The same path with its links resolved. */
  real_path: string;
  item_id: string;
  program_title: string;
  channel_number: string;
  /** ISO 8601. */
  imported_at: string;
}

/** The records by file name; null for a file without a valid record. */
const records = createJournalFolder<ImportRecord | null>({
  folder: 'library-imports',
  parse: parseRecord,
  onWriteError: (error, name) =>
    console.warn(`[libraryImporter] could not persist import record ${name}`, errorText(error)),
});
/** The paths of all records, converted by `comparable`; null after a change. */
let ownFiles: Promise<Set<string>> | null = null;

/** Returns the records of all imports, including one added a moment ago. Call `readImportedRecordings` first. */
export function loadImportedRecordings(): ImportRecord[] {
  return [...records.entries.values()].filter((record) => record !== null);
}

/** Resolves with false when the drive of the records does not answer. Then only the records of this run are known. */
export function readImportedRecordings(): Promise<boolean> {
  return records.read();
}

/**
 * Returns the real path of a file that this agent recorded and imported, else null. Such a file may be served even if it
 * is outside the library folders. Other files in the same folder are refused.
 */
export async function assertOwnRecording(path: string): Promise<string | null> {
  const realPath = await realpath(path).catch(() => null);
  if (realPath === null) return null;
  const areAllKnown = await readImportedRecordings();
  if (areAllKnown) ownFiles ??= listOwnFiles();
  const files = await (ownFiles ?? listOwnFiles());
  // The second comparison accepts a recording that was moved to another drive and has a link at its old path.
  return [realPath, path].some((name) => files.has(comparable(name))) ? realPath : null;
}

/**
 * Returns the file of a recording, or null. Most recordings have a link in the recordings folder. USB disks often allow no links,
 * and the folder may have been changed: then the record of the programme names the file, and later that of its import.
 */
export async function findRecording(recordingId: string): Promise<string | null> {
  const link = flatLinkPathOf(resolveRecordingsDir(), recordingId);
  for (const path of [link, findAttempt(recordingId)?.attempt.file])
    if (path && (await exists(path).catch(() => false))) return path;
  await readImportedRecordings();
  const record = loadImportedRecordings().find(({ recording_id }) => recording_id === recordingId);
  return record ? assertOwnRecording(record.source_path) : null;
}

export function saveImportRecord(record: ImportRecord): void {
  const base = safeName(record.schedule_id);
  const older = records.entries.get(`${base}.json`);
  // An interrupted programme has several recordings with the same schedule. Each gets its own file.
  const isNameTaken = older ? older.recording_id !== record.recording_id : !records.isRead;
  const name = isNameTaken ? `${base}-${safeName(record.recording_id)}.json` : `${base}.json`;
  records.set(name, record);
  ownFiles = null;
}

async function listOwnFiles(): Promise<Set<string>> {
  return new Set(await mapInTurns(loadImportedRecordings(), (record) => comparable(record.real_path)));
}

function parseRecord(content: unknown): ImportRecord | null {
  const fields = asRecord(content);
  const text = (name: keyof ImportRecord) => textOrNull(fields[name]) ?? '';
  const record: ImportRecord = {
    version: 1,
    schedule_id: text('schedule_id'),
    recording_id: text('recording_id'),
    source_path: text('source_path'),
    real_path: text('real_path'),
    item_id: text('item_id'),
    program_title: text('program_title'),
    channel_number: text('channel_number'),
    imported_at: text('imported_at'),
  };
  const isValid = fields.version === 1 && record.schedule_id && record.source_path && record.real_path;
  return isValid ? record : null;
}

/** Returns the path in a form for comparing. Most disks on macOS and Windows ignore upper and lower case. */
function comparable(path: string): string {
  const absolute = resolve(path);
  return process.platform === 'darwin' || process.platform === 'win32' ? absolute.toLowerCase() : absolute;
}

function safeName(id: string): string {
  return id.replace(/[^A-Za-z0-9_-]/g, '_');
}
