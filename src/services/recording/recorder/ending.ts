/** Ends captures: whichever way one ends, it leaves the active ones first and is then reported exactly once. */
import { rm } from 'node:fs/promises';
import { getBlindIntervals } from '../../core/sleepJournal.js';
import { stopProcess } from '../../media/platform.js';
import { stopTracking } from '../captureNotes.js';
import { completeWithRetry, completionReport } from '../pendingCompletions.js';
import { reportFailure } from './backendEvents.js';
import { ensureFlatSymlink, releaseCapturePath, removeFlatSymlink, sizeOnDisk } from './captureFile.js';
import type { ActiveRecording } from './state.js';
import { activeRecordings, detach, emit } from './state.js';
import type { CaptureEnd, CaptureFacts, Lost, Saved, Verdict } from './verdict.js';
import { isLost, judgeCapture } from './verdict.js';

/** A finished recording, as the library takes it in. */
export interface ImportContext {
  scheduleId: string;
  recordingId: string;
  programTitle: string;
  channelNumber: string;
  filePath: string;
  wallClockSec?: number;
}

let importRecording: ((context: ImportContext) => Promise<unknown>) | null = null;

/** The library takes over what is kept, from when it is there. */
export function setRecordingImporter(importer: (context: ImportContext) => Promise<unknown>): void {
  importRecording = importer;
}

/** Resolves when the capture is reported. */
export async function stopRecording(recordingId: string): Promise<void> {
  const recording = activeRecordings.get(recordingId);
  if (recording === undefined) return;
  console.log(`[recorder] Manual stop for ${recordingId}`);
  detach(recording);
  await stopCapture(recording, 'recorder');
  await judgeAndReport(recording, { by: 'stop' });
}

/** Stops a capture before its drive is full to the last byte. */
export async function abortForDiskSpace(recordingId: string, freeGb: number): Promise<void> {
  const recording = activeRecordings.get(recordingId);
  if (recording === undefined) return;
  console.warn(`[diskCheck] disk full (${freeGb.toFixed(2)} GB), aborting recording ${recordingId}`);
  detach(recording);
  await stopCapture(recording, 'diskCheck');
  await judgeAndReport(recording, { by: 'diskFull', freeGb });
}

/** Reports a capture as it stands: a quit has no time to wait for ffmpeg, which ends with the agent. */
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

/** Judges and reports a capture that has been detached. Never rejects. */
export async function judgeAndReport(recording: ActiveRecording, end: CaptureEnd): Promise<void> {
  const { recordingId, title, filePath, isFileMade, startedAt, deadlineAt, scheduleEndMs } = recording;
  const startedMs = startedAt.getTime();
  const programmeSec = Math.round((scheduleEndMs - startedMs) / 1000);
  const facts = {
    ...{ recordingId, title, filePath, isFileMade },
    capturedSec: Math.round((Date.now() - startedMs - asleepMsSince(startedMs)) / 1000),
    requestedSec: Math.ceil((deadlineAt - startedMs) / 1000),
    programmeSec: Number.isNaN(programmeSec) ? undefined : programmeSec,
  };
  try {
    const bytes = end.by === 'spawnError' ? null : await sizeOnDisk(filePath);
    const verdict = judgeCapture(end, { ...facts, bytes });
    if (isLost(verdict)) await discard(recording, { ...facts, bytes }, verdict);
    else await keep(recording, { ...facts, bytes }, verdict);
  } catch (error) {
    console.error(`[recorder] ${describeFailure(end)} ${recordingId}`, error);
  } finally {
    releaseCapturePath(filePath);
    stopTracking(recordingId);
  }
}

/** Nothing is captured while the computer sleeps, however long the capture seems to have run. */
function asleepMsSince(startedMs: number): number {
  return getBlindIntervals()
    .filter(({ kind }) => kind === 'suspend')
    .reduce((sum, { fromMs, toMs }) => sum + Math.max(0, toMs - Math.max(fromMs, startedMs)), 0);
}

async function keep(recording: ActiveRecording, facts: CaptureFacts, verdict: Saved): Promise<void> {
  const { recordingId, filePath, flatLinkPath } = recording;
  const { bytes, capturedSec } = facts;
  if (verdict.warning) console.warn(`[recorder] ${verdict.warning}`);
  ensureFlatSymlink(filePath, flatLinkPath);
  await completeWithRetry(
    completionReport(recordingId, filePath, bytes ?? 0, capturedSec, verdict.partialReason),
  );
  console.log(`[recorder] ${verdict.done}`);
  announce(recording, facts, verdict);
  importCompletedRecording(recording, capturedSec);
}

async function discard(recording: ActiveRecording, facts: CaptureFacts, verdict: Lost): Promise<void> {
  const { recordingId, filePath, flatLinkPath } = recording;
  if (verdict.problem) console.error(`[recorder] ${verdict.problem}`);
  announce(recording, facts, verdict);
  if (verdict.isFileSought) return;
  await reportFailure(recordingId, verdict.reason, verdict.errorCode);
  if (facts.bytes === null) return;
  await rm(filePath, { force: true }).catch(() => {});
  removeFlatSymlink(flatLinkPath);
}

function announce(recording: ActiveRecording, facts: CaptureFacts, verdict: Verdict): void {
  const { recordingId, scheduleId, title, channelNumber, startedAt, filePath } = recording;
  const { result, code, reason, expectedSec } = verdict;
  emit('outcome', {
    ...{ recordingId, scheduleId, title, channelNumber, filePath, result, code, reason, expectedSec },
    startedAtMs: startedAt.getTime(),
    durationSec: facts.capturedSec,
    sizeBytes: facts.bytes ?? 0,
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
