/** Stores which recordings have yet to be imported into the library, so that a quit or a crash does not lose one. */
import { asRecord, numberOrNull, textOrNull } from '../../util/records.js';
import { createJournalFile } from '../core/journal.js';
import type { ImportContext } from '../recording/recorder.js';

export interface PendingImport extends ImportContext {
  /** The account whose library the recording belongs to. */
  account: string | null;
}

/** The pending imports by recording id. */
const notes = createJournalFile<PendingImport>({
  name: 'pending-imports.json',
  parse: (content) => {
    const { imports } = asRecord(content);
    const parsed = (Array.isArray(imports) ? imports : []).flatMap((note) => parseNote(note) ?? []);
    return parsed.map((note) => [note.recordingId, note] as const);
  },
  toText: (imports) => JSON.stringify({ version: 1, imports: [...imports.values()] }, null, 2),
  onWriteError: (error) =>
    console.warn('[libraryImporter] could not write down which recordings wait for their import', error),
});
/** The ids of recordings in progress, which the recorder has not handed over yet. */
const unfinished = new Set<string>();

export function noteRecordingStart(recording: PendingImport): void {
  unfinished.add(recording.recordingId);
  notes.set(recording.recordingId, recording);
}

/** Marks a recording as finished and updates its entry. Returns the entry, or undefined when there is none. */
export function noteRecordingEnd(context: ImportContext): PendingImport | undefined {
  unfinished.delete(context.recordingId);
  const note = notes.entries.get(context.recordingId);
  if (note === undefined) return undefined;
  const finished = { ...note, ...context };
  notes.set(context.recordingId, finished);
  return finished;
}

/** Changes the id of a recording. Returns its entry if the recording has finished and can be imported now. */
export function renameImport(from: string, to: string): PendingImport | undefined {
  const note = notes.entries.get(from);
  if (note === undefined) return undefined;
  notes.delete(from);
  const renamed = { ...note, recordingId: to };
  notes.set(to, renamed);
  if (!unfinished.delete(from)) return renamed;
  unfinished.add(to);
  return undefined;
}

/** Deletes the entry of a recording that was imported or will never be. */
export function forgetImport(recordingId: string): void {
  unfinished.delete(recordingId);
  notes.delete(recordingId);
}

/** Returns the finished recordings that have yet to be imported into this account's library. */
export function pendingImports(account: string | null): PendingImport[] {
  return [...notes.entries.values()].filter(
    (note) => note.account === account && !unfinished.has(note.recordingId),
  );
}

/** Returns true if the file is being recorded, or has yet to be imported into this account's library. */
export function isRecordingToCome(path: string, account: string | null): boolean {
  return [...notes.entries.values()].some(
    (note) => note.filePath === path && (note.account === account || unfinished.has(note.recordingId)),
  );
}

function parseNote(value: unknown): PendingImport | null {
  const { scheduleId, recordingId, programTitle, channelNumber, filePath, wallClockSec, account } =
    asRecord(value);
  const [id, path] = [textOrNull(recordingId), textOrNull(filePath)];
  if (id === null || path === null) return null;
  return {
    scheduleId: textOrNull(scheduleId) ?? '',
    recordingId: id,
    programTitle: textOrNull(programTitle) ?? '',
    channelNumber: textOrNull(channelNumber) ?? '',
    filePath: path,
    wallClockSec: numberOrNull(wallClockSec) ?? undefined,
    account: textOrNull(account),
  };
}
