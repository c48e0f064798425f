/** Stores which recordings of this agent were imported into the library. Their files may always be served. */
import { basename, dirname, relative, resolve, sep } from 'node:path';
import { isInside } from '../../util/isInside.js';
import { mapInTurns } from '../../util/mapInTurns.js';
import { asRecord, errorText, textOrNull } from '../../util/records.js';
import { exists, realpath, stat } from '../core/drives.js';
import { createJournalFolder } from '../core/journal.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { sharedRecordings } from '../core/recordingsOnDisk.js';
import { ensureFlatSymlink, flatLinkPathOf, followOldLink } from '../recording/captureFile.js';
import { findAttempt } from '../recording/programmes.js';
import { fileNumber, fileVersion, versionOf } from './fileVersion.js';
import type { DiscoveredFile } from './videoProbe.js';

/** The content of the file that the agent writes for one imported recording. */
export interface ImportRecord {
  version: 1;
  schedule_id: string;
  recording_id: string;
  /** The path that the recorder used and that the backend knows. */
  source_path: string;
  /** Where the file is now, with its links resolved. The household may have renamed it since. */
  real_path: string;
  /** The file's `fileVersion`, by which it is found again. Earlier agents did not store it. */
  file_version?: string;
  /** The file's `fileNumber` at its import, which tells the recording from a copy. */
  file_number?: string;
  item_id: string;
  program_title: string;
  channel_number: string;
  /** ISO 8601. */
  imported_at: string;
}

/** A recording that was renamed a moment ago must be found, but many requests for deleted ones must not cause as many walks. */
const LIST_SHARED_FOR_MS = 1000;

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
 * is outside the library folders. Other files in the same folder are refused. `path` may be the one at which the file was
 * recorded, even if the household has renamed it since.
 */
export async function assertOwnRecording(path: string): Promise<string | null> {
  const found = await ownFileAt(path);
  if (found !== null) return found;
  const record = recordsOf(path).at(-1);
  if (record === undefined) return null;
  const moved = await ownFileAt(record.real_path);
  if (moved !== null) return moved;
  await followMovedRecordings();
  return ownFileAt(record.real_path);
}

/**
 * Returns where the household has moved the recording that the backend knows by this path, or null. Only a renamed file, and one that
 * was moved together with the whole recordings folder, is certain to be the recording. Others may be copies that the household keeps.
 */
export async function findMovedRecording(path: string): Promise<string | null> {
  const folder = await realpath(resolveRecordingsDir()).catch(() => null);
  const known = recordsOf(path);
  if (folder === null || known.length === 0) return null;
  if (!isInside(folder, path)) await followMovedRecordings(); // the recordings folder has been changed
  const oldPlace = await realpath(path).catch(() => null);
  if (known.every(({ real_path }) => real_path === oldPlace)) return null;
  const moved = await assertOwnRecording(path);
  if (moved === null || moved === oldPlace) return null;
  const [version, number] = await Promise.all([fileVersion(moved), fileNumber(moved)]);
  const isSame = known.some(
    ({ file_version, file_number }) =>
      file_version === version &&
      (isMovedWithFolder(path, moved, folder) || (number !== null && file_number === number)),
  );
  return isSame ? moved : null;
}

/**
 * Finds the imported recordings that the household has renamed or moved within the recordings folder, or together with that folder,
 * and notes where they are now. With `sharedForMs` 0, also those that were renamed a moment ago. Never rejects.
 */
export async function followMovedRecordings(sharedForMs = LIST_SHARED_FOR_MS): Promise<void> {
  const folder = await realpath(resolveRecordingsDir()).catch(() => null);
  if (folder === null || !(await readImportedRecordings())) return;
  const versions = new Map<string, string>();
  const paths = new Map<string, string>();
  for (const { path, sizeBytes, mtimeMs } of await sharedRecordings(folder, sharedForMs)) {
    const version = versionOf(sizeBytes, mtimeMs);
    versions.set(path, version);
    for (const trait of traitsOf(path, version)) paths.set(trait, path);
  }
  for (const [name, record] of records.entries) {
    if (record === null) continue;
    const { real_path: oldPath, file_version: version } = record;
    if (version === versions.get(oldPath)) continue;
    const path =
      version === undefined
        ? oldPath
        : traitsOf(oldPath, version)
            .map((trait) => paths.get(trait))
            .find(Boolean);
    if (path === undefined) continue;
    record.file_version = versions.get(path);
    // Only now is it certain that this is the recording. A file that is found elsewhere later may be a copy.
    if (version === undefined || isMovedWithFolder(oldPath, path, folder))
      record.file_number = (await fileNumber(path)) ?? undefined;
    if (path !== oldPath) {
      console.log(`[library] "${record.program_title}" was moved from ${oldPath} to ${path}`);
      record.real_path = path;
      await ensureFlatSymlink(path, flatLinkPathOf(folder, record.recording_id));
    }
    records.set(name, record);
    ownFiles = null;
  }
}

/** Returns true if a file has the same place in the present recordings folder as it had in an earlier one. */
function isMovedWithFolder(oldPath: string, path: string, folder: string): boolean {
  return !isInside(folder, oldPath) && oldPath.endsWith(sep + relative(folder, path));
}

/**
 * Returns texts by which a moved file is recognised: its version, and its size with the names of the file and its folder. The
 * version alone is not enough, because many drives store less exact times, and it can change when the file is moved there.
 */
function traitsOf(path: string, version: string): string[] {
  const [size] = version.split(' ');
  return [version, `${size} ${basename(dirname(path))}/${basename(path)}`];
}

/**
 * Returns the paths at which the backend still lists recordings that the household has moved to a library folder, where they have
 * become some of these films. Compares the times only by the second, because many drives store less exact times.
 */
export async function findRecordingsAmong(films: readonly DiscoveredFile[]): Promise<Set<string>> {
  const secondOf = (mtimeMs: unknown) => Math.floor(Number(mtimeMs) / 1000);
  const bySize = new Map(films.map((film) => [String(film.size_bytes), film.source_path]));
  const found = new Set<string>();
  for (const { source_path, real_path, file_version = '' } of loadImportedRecordings()) {
    const [size = '', mtimeMs] = file_version.split(' ');
    const film = bySize.get(size);
    if (film === undefined || (await exists(real_path).catch(() => true))) continue;
    const stats = await stat(film).catch(() => null);
    if (secondOf(stats?.mtimeMs) === secondOf(mtimeMs)) found.add(source_path);
  }
  return found;
}

/**
 * Returns the file of a recording, or null. Most recordings have a link in the recordings folder. USB disks often allow no links,
 * and the folder may have been changed: then the record of the programme names the file, and later that of its import.
 */
export async function findRecording(recordingId: string): Promise<string | null> {
  const link = flatLinkPathOf(resolveRecordingsDir(), recordingId);
  for (const path of [link, findAttempt(recordingId)?.attempt.file])
    if (path && (await exists(path).catch(() => false))) return path;
  const kept = link && (await followOldLink(link));
  if (kept) return kept;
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

/**
 * Call this when a recording has been removed from the library. Otherwise a copy that the household keeps would be taken for the
 * moved recording, and would not be added to the library. `path` is the one that the backend knows.
 */
export function forgetImportedRecording(path: string): void {
  for (const [name, record] of records.entries)
    if (record !== null && comparable(record.source_path) === comparable(path)) records.delete(name);
  ownFiles = null;
}

/** Returns the records of the recording that the backend knows by this path. */
export function recordsOf(path: string): ImportRecord[] {
  return loadImportedRecordings().filter(({ source_path }) => comparable(source_path) === comparable(path));
}

async function ownFileAt(path: string): Promise<string | null> {
  const areAllKnown = await readImportedRecordings();
  const realPath = await realpath(path).catch(() => null);
  if (realPath === null) return null;
  if (areAllKnown) ownFiles ??= listOwnFiles();
  const files = await (ownFiles ?? listOwnFiles());
  // The second comparison accepts a recording that was moved to another drive and has a link at its old path.
  return [realPath, path].some((name) => files.has(comparable(name))) ? realPath : null;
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
    file_version: textOrNull(fields.file_version) ?? undefined,
    file_number: textOrNull(fields.file_number) ?? undefined,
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
