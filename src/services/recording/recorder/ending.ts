/** Ends captures. Each capture is first removed from the active ones, so that it is reported exactly once. */
import { rm } from 'node:fs/promises';
import { isQuitting } from '../../../quit.js';
import { getBlindIntervals } from '../../core/sleepJournal.js';
import { stopProcess } from '../../media/platform.js';
import { ensureFlatSymlink, releaseCapturePath, removeFlatSymlink, sizeOnDisk } from '../captureFile.js';
import { isStartUnanswered, notedCaptures, presentId, stopTracking } from '../captureNotes.js';
import { forgetStartAnswer, reportFailure } from './backendEvents.js';
import { completeWithRetry, completionReport } from './pendingCompletions.js';
import { cancelRefused, forgetRefusal } from './refusals.js';
import type { ActiveRecording } from './state.js';
import {
  activeRecordings,
  detach,
  emit,
  findBySchedule,
  getActiveRecordings,
  on,
  startingSchedules,
  unreported,
} from './state.js';
import type { CaptureEnd, CaptureFacts, Lost, Saved, Verdict } from './verdict.js';
import { isCutOff, isLost, judgeCapture } from './verdict.js';

/** A finished recording that is added to the library. */
export interface ImportContext {
  scheduleId: string;
  recordingId: string;
  programTitle: string;
  channelNumber: string;
  filePath: string;
  wallClockSec?: number;
}

interface EndedCapture extends CaptureFacts {
  willBeRetried: boolean;
}

let importRecording: ((context: ImportContext) => Promise<unknown>) | null = null;

/** Sets the function that adds finished recordings to the library. */
export function setRecordingImporter(importer: (context: ImportContext) => Promise<unknown>): void {
  importRecording = importer;
}

/** The recordings that are to be stopped as soon as they run. Their ids may not be known here yet. */
const stopsAhead = new Set<string>();
on('renamed', ({ to }) => stopIfAsked(to));

/** Stops a recording. Resolves when it has been reported. One that is still being started is stopped when it runs. */
export async function stopRecording(recordingId: string): Promise<void> {
  const recording = activeRecordings.get(presentId(recordingId));
  if (recording === undefined) {
    if (cancelRefused(recordingId)) return;
    // If this recording has failed and the backend does not know that yet, the user means the rest of the programme.
    const scheduleId = notedCaptures().get(presentId(recordingId))?.scheduleId;
    emit('stop', presentId(recordingId));
    const rest = findBySchedule(scheduleId ?? '');
    if (rest !== undefined) return stopRecording(rest.recordingId);
    const mayBeStarting =
      scheduleId === undefined
        ? startingSchedules.size > 0 ||
          getActiveRecordings().some(({ recordingId: id }) => isStartUnanswered(id))
        : startingSchedules.has(scheduleId);
    if (mayBeStarting) stopsAhead.add(recordingId);
    return;
  }
  console.log(`[recorder] Manual stop for ${recordingId}`);
  detach(recording);
  await stopCapture(recording, 'recorder');
  await judgeAndReport(recording, { by: 'stop' });
}

/** Stops a recording that has just got its id, if that was asked for before, perhaps by the id of an earlier part. */
export function stopIfAsked(recordingId: string): void {
  const notes = notedCaptures();
  const scheduleId = notes.get(recordingId)?.scheduleId;
  const wasAsked = [...stopsAhead].filter((id) => notes.get(id)?.scheduleId === scheduleId);
  for (const id of wasAsked) stopsAhead.delete(id);
  if (wasAsked.length > 0) void stopRecording(recordingId);
}

/** Stops a recording because its drive is almost full. */
export async function abortForDiskSpace(recordingId: string, freeGb: number): Promise<void> {
  const recording = activeRecordings.get(recordingId);
  if (recording === undefined) return;
  console.warn(`[diskCheck] disk full (${freeGb.toFixed(2)} GB), aborting recording ${recordingId}`);
  detach(recording);
  await stopCapture(recording, 'diskCheck');
  await judgeAndReport(recording, { by: 'diskFull', freeGb });
}

/**
 * Reports a recording in its current state when the agent quits. There is no time to wait for ffmpeg, which
 * ends with the agent.
 */
export async function salvageForShutdown(recordingId: string): Promise<void> {
  const recording = activeRecordings.get(recordingId);
  if (recording === undefined) return;
  detach(recording);
  await judgeAndReport(recording, { by: 'quit' });
}

async function stopCapture({ process, recordingId }: ActiveRecording, tag: string): Promise<void> {
  if ((await stopProcess(process)) !== 'abandoned') return;
  console.error(
    `[${tag}] ffmpeg for ${recordingId} survived the stop ladder; finalizing from whatever is on disk`,
  );
}

/** Decides how a capture ended and reports it. The capture must have been detached. Never rejects. */
export async function judgeAndReport(recording: ActiveRecording, end: CaptureEnd): Promise<void> {
  const { recordingId, title, filePath, isFileMade, startedAt, deadlineAt, scheduleEndMs } = recording;
  forgetRefusal(recording.scheduleId);
  const startedMs = startedAt.getTime();
  const programmeSec = Math.round((scheduleEndMs - startedMs) / 1000);
  const seconds = {
    capturedSec: Math.round((Date.now() - startedMs - asleepMsSince(startedMs)) / 1000),
    requestedSec: Math.ceil((deadlineAt - startedMs) / 1000),
    programmeSec: Number.isNaN(programmeSec) ? undefined : programmeSec,
  };
  const willBeRetried = isCutOff(end, seconds);
  if (willBeRetried) emit('cutOff', recording.scheduleId); // the report may take long
  const facts = { recordingId, title, filePath, isFileMade, ...seconds, willBeRetried };
  const tellOfAbsentDrive = (reason: string) => {
    const { programmeSec: expectedSec } = facts;
    const verdict = { result: 'partial', code: 'RECORDINGS_VOLUME_ABSENT', reason, expectedSec } as const;
    announce(recording, { ...facts, bytes: null }, verdict);
  };
  try {
    const bytes = end.by === 'spawnError' ? null : await sizeOnDisk(filePath, tellOfAbsentDrive);
    const verdict = judgeCapture(end, { ...facts, bytes });
    if (isLost(verdict)) await discard(recording, { ...facts, bytes }, verdict);
    else await keep(recording, { ...facts, bytes }, verdict);
  } catch (error) {
    console.error(`[recorder] ${describeFailure(end)} ${recordingId}`, error);
  } finally {
    unreported.delete(recording);
    releaseCapturePath(filePath);
    stopTracking(recording.recordingId);
  }
}

/** Returns how long the computer slept since the start. Nothing is recorded during that time. */
function asleepMsSince(startedMs: number): number {
  return getBlindIntervals()
    .filter(({ kind }) => kind === 'suspend')
    .reduce((sum, { fromMs, toMs }) => sum + Math.max(0, toMs - Math.max(fromMs, startedMs)), 0);
}

async function keep(recording: ActiveRecording, facts: EndedCapture, verdict: Saved): Promise<void> {
  const { recordingId, scheduleId, filePath, flatLinkPath } = recording;
  const { bytes, capturedSec } = facts;
  forgetStartAnswer(scheduleId);
  if (verdict.warning) console.warn(`[recorder] ${verdict.warning}`);
  ensureFlatSymlink(filePath, flatLinkPath);
  if (isQuitting()) announce(recording, facts, verdict); // the agent may end before the backend answers
  await completeWithRetry(
    completionReport(recordingId, filePath, bytes ?? 0, capturedSec, verdict.partialReason),
  );
  console.log(`[recorder] ${verdict.done}`);
  announce(recording, facts, verdict);
  importCompletedRecording(recording, capturedSec);
}

async function discard(recording: ActiveRecording, facts: EndedCapture, verdict: Lost): Promise<void> {
  if (verdict.problem) console.error(`[recorder] ${verdict.problem}`);
  announce(recording, facts, verdict);
  if (verdict.isFileSought) return emit('unsettled', recording.recordingId);
  await reportFailure(recording.recordingId, verdict.reason, verdict.errorCode);
  if (facts.bytes === null) return;
  await rm(recording.filePath, { force: true }).catch(() => {});
  removeFlatSymlink(recording.flatLinkPath); // read only now: the backend may have named the recording meanwhile
}

/**
 * Tells the listeners how the capture ended, once: after a recording whose drive was away they hear nothing more
 * when the drive is back.
 */
function announce(
  recording: ActiveRecording,
  facts: EndedCapture,
  verdict: Pick<Verdict, 'result' | 'code' | 'reason' | 'expectedSec'>,
): void {
  if (recording.hasOutcome) return;
  recording.hasOutcome = true;
  const { recordingId, scheduleId, title, channelNumber, startedAt, filePath } = recording;
  const { result, code, reason, expectedSec } = verdict;
  emit('outcome', {
    ...{ recordingId, scheduleId, title, channelNumber, filePath, result, code, reason, expectedSec },
    startedAtMs: startedAt.getTime(),
    durationSec: facts.capturedSec,
    sizeBytes: facts.bytes ?? 0,
    willBeRetried: facts.willBeRetried,
  });
}

function importCompletedRecording(recording: ActiveRecording, wallClockSec: number): void {
  const { scheduleId, recordingId, title: programTitle, channelNumber, filePath } = recording;
  const context = { scheduleId, recordingId, programTitle, channelNumber, filePath, wallClockSec };
  setImmediate(async () => {
    try {
      await importRecording?.(context);
    } catch (error) {
      console.warn(`[recorder] library import failed for "${programTitle}"`, error);
    }
  });
}

function describeFailure(end: CaptureEnd): string {
  if (end.by === 'exit' && end.code === 0) return 'Failed to report completion for';
  if (end.by === 'exit') return 'Failed to finalize early-exit recording';
  if (end.by === 'stop') return 'Failed to report stop-completion for';
  return 'error finalizing in-flight recording';
}
