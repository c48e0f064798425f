/**
 * Remembers this computer's recordings until the backend has accepted their end, even across a crash. Code
 * that cleans up recordings which seem stuck checks here first, because another agent of the household may be
 * recording them.
 */
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';
import type { Schedule } from './schedule.js';

export interface CaptureNote {
  scheduleId: string;
  begunAtMs: number;
  /** The programme's end without padding; null when the guide has none. */
  endMs: number | null;
  /**
   * Null until the capture has a file. Set to null again when a later capture uses the same path, because the
   * earlier file was then deleted.
   */
  file: string | null;
  /** True while the recording has no id from the backend, which was not asked yet or has not answered. */
  isStartUnanswered: boolean;
  /**
   * The programme's title once the backend has been asked to start the recording and has not answered. The answer may have
   * been lost, and the backend then lists the recording under this title.
   */
  title: string | null;
  /** True from the start of the capture until it has been reported or given up. False after a restart. */
  isTracked: boolean;
}

interface Notes {
  /** The notes by recording id. */
  captures: Map<string, CaptureNote>;
  /** True once this file exists and can be read. From then on every recording of this computer has a note. */
  complete: boolean;
}

const notes = createStateFile<Notes>({
  path: () => join(appHome(), 'Trevik', '.cache', 'captures.json'),
  parse: (content) => ({ captures: parseCaptures(content), complete: content !== undefined }),
  toText: ({ captures }) => JSON.stringify({ version: 1, captures: Object.fromEntries(captures) }, null, 2),
  onWriteError: (error) => console.warn('[captureNotes] could not write down what is being recorded', error),
});
/**
 * The number of starts that the backend has been told of and not yet answered: their rows may exist, but
 * their ids are unknown here.
 */
let unnamedStarts = 0;
/**
 * The recordings that the backend accepted as ended during this run. A list that it sent earlier may still
 * show them as recording.
 */
const ended = new Set<string>();
/** The schedules with a recording that the backend accepted as saved during this run. */
const saved = new Set<string>();
/** The ids that were replaced by the backend's ids during this run. */
const renamed = new Map<string, string>();

/**
 * Asks the backend to start a recording. Until `stopTracking` nothing else changes its row. The answer may have no
 * id.
 */
export async function trackCapture<T extends { recordingId: string | null }>(
  scheduleId: string,
  begin: () => Promise<T>,
): Promise<T> {
  unnamedStarts += 1;
  try {
    const answer = await begin();
    if (answer.recordingId !== null) addNote(answer.recordingId, scheduleId);
    return answer;
  } finally {
    unnamedStarts -= 1;
  }
}

/**
 * Tracks a recording that begins although the backend does not know it. Returns the id that it has until then: the
 * schedule's id, or one made from it when an earlier recording still has that.
 */
export function trackUnanswered(scheduleId: string, title: string | null): string {
  let id = scheduleId;
  for (let copy = 2; captures().has(id) || renamed.has(id); copy += 1) id = `${scheduleId}-${copy}`;
  addNote(id, scheduleId, { isStartUnanswered: true, title });
  return id;
}

/** Called before the backend is asked to start a recording that already runs. The answer may be lost. */
export function noteStartCall(recordingId: string, title: string | null): void {
  const note = captures().get(recordingId);
  if (note === undefined || note.title === title) return;
  note.title = title;
  save();
}

/** Returns true while the recording has no id from the backend. */
export function isStartUnanswered(recordingId: string): boolean {
  return captures().get(recordingId)?.isStartUnanswered ?? false;
}

/** Returns true while the backend may list a new recording whose id has not arrived here yet. */
export function isStartInFlight(): boolean {
  return unnamedStarts > 0;
}

/** Called when the backend has answered the start. The recording keeps its id when the answer has none. */
export function noteStartAnswer(recordingId: string, newId: string | null): void {
  const note = captures().get(recordingId);
  if (note === undefined) return;
  note.isStartUnanswered = false;
  note.title = null;
  if (newId !== null) {
    renamed.set(recordingId, newId);
    captures().delete(recordingId);
    captures().set(newId, note);
  }
  save();
}

/** Returns a recording's present id. Code that waits for something must ask again, because the id may change. */
export function presentId(recordingId: string): string {
  return renamed.get(recordingId) ?? recordingId;
}

/**
 * Notes a capture's file. Call this before the first byte is written, so that the file can be found after a
 * crash.
 */
export function noteCapture(
  recordingId: string,
  scheduleId: string,
  file: string,
  endMs: number | null = null,
): void {
  for (const note of captures().values()) if (note.file === file) note.file = null;
  addNote(recordingId, scheduleId, { ...captures().get(recordingId), begunAtMs: Date.now(), endMs, file });
}

/** Notes the new end of a programme that runs longer. After a crash the recording is compared with it. */
export function noteOvertime(recordingId: string, endMs: number): void {
  const note = captures().get(recordingId);
  if (note === undefined) return;
  note.endMs = endMs;
  save();
}

/** Called when the recorder has reported the capture or given it up. */
export function stopTracking(recordingId: string): void {
  const note = captures().get(presentId(recordingId));
  if (note !== undefined) note.isTracked = false;
}

/** Called when the backend has accepted the end of a recording, or refuses to hear more of it. */
export function noteEnd(recordingId: string): void {
  ended.add(recordingId);
  if (captures().delete(recordingId)) save();
}

/** Like `noteEnd`, for a recording whose file is kept. */
export function noteSaved(recordingId: string): void {
  const note = captures().get(recordingId);
  if (note !== undefined) saved.add(note.scheduleId);
  noteEnd(recordingId);
}

/**
 * Returns true when this agent is still responsible for a recording, or has already ended it. The backend may
 * still list it as recording.
 */
export function isTrackedOrEnded(recordingId: string): boolean {
  const note = captures().get(recordingId);
  const mayBeStarting = isStartInFlight() && note === undefined;
  return mayBeStarting || note?.isTracked || ended.has(recordingId);
}

export function notedCaptures(): ReadonlyMap<string, CaptureNote> {
  return captures();
}

/**
 * Returns true when this computer has recorded at least a part of the programme, even in an earlier run. The backend may
 * not know that yet, or may have sent its list before it heard of the recording.
 */
export function isPartlyRecorded({ id, isCutOff }: Schedule): boolean {
  return isCutOff || saved.has(id) || [...captures().values()].some((note) => note.scheduleId === id);
}

/**
 * Returns true once all recordings of this computer have notes. A recording without one then belongs to
 * another agent.
 */
export function areNotesComplete(): boolean {
  return notes.load().complete;
}

/** Creates the file, so that `areNotesComplete` is true from now on. */
export function startNotes(): void {
  if (!areNotesComplete()) save();
}

function captures(): Map<string, CaptureNote> {
  return notes.load().captures;
}

function addNote(recordingId: string, scheduleId: string, known: Partial<CaptureNote> = {}): void {
  ended.delete(recordingId);
  captures().set(recordingId, {
    begunAtMs: Date.now(),
    endMs: null,
    file: null,
    isStartUnanswered: false,
    title: null,
    ...known,
    scheduleId,
    isTracked: true,
  });
  save();
}

function save(): void {
  notes.save({ captures: captures(), complete: true });
}

function parseCaptures(content: unknown): Notes['captures'] {
  const entries = Object.entries(asRecord(asRecord(content).captures));
  return new Map(entries.map(([id, note]) => [id, parseNote(note)]));
}

function parseNote(value: unknown): CaptureNote {
  const { scheduleId, begunAtMs, endMs, file, isStartUnanswered, title } = asRecord(value);
  return {
    scheduleId: textOrNull(scheduleId) ?? '',
    begunAtMs: typeof begunAtMs === 'number' ? begunAtMs : 0,
    endMs: typeof endMs === 'number' ? endMs : null,
    file: textOrNull(file),
    isStartUnanswered: isStartUnanswered === true,
    title: textOrNull(title),
    isTracked: false,
  };
}
