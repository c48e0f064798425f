/**
 * Remembers what this computer records until the backend has taken the end of it, also across a crash.
 * Whoever settles recordings that seem stuck asks here first: another agent of the household may be recording them.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { asRecord, textOrNull } from '../util/records.js';
import { createStateFile } from '../util/stateFile.js';

export interface CaptureNote {
  scheduleId: string;
  begunAtMs: number;
  /** The programme's end without padding; null where the guide names none. */
  endMs: number | null;
  /** Null until the capture has one, and again when a later capture got its name: the file was deleted. */
  file: string | null;
}

interface Notes {
  /** By recording id. */
  captures: Map<string, CaptureNote>;
  /** True once the file exists: from then on, every recording of this computer is noted. */
  complete: boolean;
}

const notesPath = () => join(appHome(), 'Trevik', '.cache', 'captures.json');
const notes = createStateFile<Notes>({
  path: notesPath,
  parse: (content) => ({ captures: parseCaptures(content), complete: existsSync(notesPath()) }),
  toText: ({ captures }) => JSON.stringify({ version: 1, captures: Object.fromEntries(captures) }, null, 2),
  onWriteError: (error) => console.warn('[captureNotes] could not write down what is being recorded', error),
});
/** Starts that the backend is being told about: their rows exist before their ids are known here. */
let unnamedStarts = 0;
/** Captures of this run, from their id to the end of their report. */
const tracked = new Set<string>();
/** Ends that the backend took in this run: a list that it sent earlier still names them as recording. */
const ended = new Set<string>();

/** Asks the backend to begin a recording; from now until `stopTracking` nothing else settles its row. */
export async function trackCapture<T extends { recordingId: string }>(
  scheduleId: string,
  begin: () => Promise<T>,
): Promise<T> {
  unnamedStarts += 1;
  try {
    const begun = await begin();
    ended.delete(begun.recordingId);
    tracked.add(begun.recordingId);
    noteCapture(begun.recordingId, scheduleId, null);
    return begun;
  } finally {
    unnamedStarts -= 1;
  }
}

/** Call it before the first byte is written: after a crash the note leads to the file. */
export function noteCapture(
  recordingId: string,
  scheduleId: string,
  file: string | null,
  endMs: number | null = null,
): void {
  for (const note of captures().values()) if (note.file === file) note.file = null;
  captures().set(recordingId, { scheduleId, begunAtMs: Date.now(), endMs, file });
  save();
}

/** The programme runs over: after a crash the capture is measured by its new end. */
export function noteOvertime(recordingId: string, endMs: number): void {
  const note = captures().get(recordingId);
  if (note === undefined) return;
  note.endMs = endMs;
  save();
}

/** The recorder has reported the capture, or given up on it. */
export function stopTracking(recordingId: string): void {
  tracked.delete(recordingId);
}

/** The backend has taken the end of a recording, or wants to hear no more of it. */
export function noteEnd(recordingId: string): void {
  ended.add(recordingId);
  if (captures().delete(recordingId)) save();
}

/** Whether a row that the backend calls "recording" is being looked after, or is over already. */
export function isTrackedOrEnded(recordingId: string): boolean {
  const mayBeStarting = unnamedStarts > 0 && !captures().has(recordingId);
  return mayBeStarting || tracked.has(recordingId) || ended.has(recordingId);
}

export function notedCaptures(): ReadonlyMap<string, CaptureNote> {
  return captures();
}

/** Whether this computer has recorded for the schedule, also in an earlier run, and the backend does not know the end. */
export function hasUnreportedEnd(scheduleId: string): boolean {
  return [...captures().values()].some((note) => note.scheduleId === scheduleId);
}

/** True once every recording of this computer is noted: an unknown one is then another agent's. */
export function areNotesComplete(): boolean {
  return notes.load().complete;
}

/** Ends the time before there were notes. */
export function startNotes(): void {
  if (!areNotesComplete()) save();
}

function captures(): Map<string, CaptureNote> {
  return notes.load().captures;
}

function save(): void {
  notes.save({ captures: captures(), complete: true });
}

function parseCaptures(content: unknown): Notes['captures'] {
  const entries = Object.entries(asRecord(asRecord(content).captures));
  return new Map(entries.map(([id, note]) => [id, parseNote(note)]));
}

function parseNote(value: unknown): CaptureNote {
  const { scheduleId, begunAtMs, endMs, file } = asRecord(value);
  return {
    scheduleId: textOrNull(scheduleId) ?? '',
    begunAtMs: typeof begunAtMs === 'number' ? begunAtMs : 0,
    endMs: typeof endMs === 'number' ? endMs : null,
    file: textOrNull(file),
  };
}
