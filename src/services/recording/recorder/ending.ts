/** Ends captures. Each capture is first removed from the active ones, so that it is reported exactly once. */
import { isQuitting } from '../../../quit.js';
import { rm } from '../../core/drives.js';
import { noteRecordingFile } from '../../core/recordingsOnDisk.js';
import { asleepMs } from '../../core/sleepJournal.js';
import { stopProcess } from '../../media/platform.js';
import { ensureFlatSymlink, releaseCapturePath, removeFlatSymlink, sizeOnDisk } from '../captureFile.js';
import { missingAtStartSec, SHORTEST_UNSEEN_SEC } from '../losses.js';
import { findAttempt, saveProgrammes, stopTracking } from '../programmes.js';
import { findRunningProgramme, reportFailure } from './backendEvents.js';
import { followMovedFile } from './movedFile.js';
import { completeWithRetry, completionReport } from './pendingCompletions.js';
import type { ActiveRecording } from './state.js';
import { detach, emit, findByProgramme, getActiveRecordings, starting } from './state.js';
import type { CaptureEnd, CaptureFacts, Lost, Saved, Verdict } from './verdict.js';
import { hasReceivedNothing, isCutOff, isShort, judgeCapture } from './verdict.js';
import { endAttemptWithoutFile } from './waiting.js';

/** A finished recording that is added to the library. */
export interface ImportContext {
  scheduleId: string;
  recordingId: string;
  programTitle: string;
  channelNumber: string;
  filePath: string;
  wallClockSec?: number;
}

let importRecording: ((context: ImportContext) => Promise<unknown>) | null = null;

/** Sets the function that adds finished recordings to the library. */
export function setRecordingImporter(importer: (context: ImportContext) => Promise<unknown>): void {
  importRecording = importer;
}

/**
 * Stops a recording at the user's request, and the programme is not recorded again. Resolves when it has been reported. The
 * id may be that of an earlier part, if the backend does not know yet that it has ended.
 */
export async function stopRecording(recordingId: string): Promise<void> {
  const programme = findAttempt(recordingId)?.programme ?? (await findRunningProgramme(recordingId));
  if (programme === undefined) return;
  if (programme.wish !== 'stopped') programme.stoppedAtMs = Date.now();
  programme.wish = 'stopped'; // a recording that is being started ends itself
  saveProgrammes();
  const recording = findByProgramme(programme);
  if (recording !== undefined) await endCapture(recording, { by: 'stop' });
  else if (!starting.has(programme))
    await endAttemptWithoutFile(programme, 'Stopped before anything was recorded');
}

/** Stops a recording because its drive is almost full. */
export async function abortForDiskSpace(recordingId: string, freeGb: number): Promise<void> {
  const recording = findActive(recordingId);
  if (recording === undefined) return;
  console.warn(`[diskCheck] disk full (${freeGb.toFixed(2)} GB), aborting recording ${recordingId}`);
  await endCapture(recording, { by: 'diskFull', freeGb });
}

/**
 * Reports a recording in its current state when the agent quits. There is no time to wait for ffmpeg, which
 * ends with the agent.
 */
export async function salvageForShutdown(recordingId: string): Promise<void> {
  const recording = findActive(recordingId);
  if (recording !== undefined) await endCapture(recording, { by: 'quit' });
}

function findActive(recordingId: string): ActiveRecording | undefined {
  return getActiveRecordings().find((recording) => recording.recordingId === recordingId);
}

/**
 * Ends a capture, and resolves when it has been reported. Does nothing when it is being reported already. If the capture was cut
 * off, the rest of its programme will be recorded. Never rejects.
 */
export async function endCapture(recording: ActiveRecording, end: CaptureEnd): Promise<void> {
  if (!detach(recording, isCutOff(end, factsOf(recording)) ? 'cutOff' : 'finished')) return;
  const { programme, attempt } = recording;
  try {
    if (end.by === 'stop' || end.by === 'diskFull') await stopFfmpeg(recording, end);
    const facts = factsOf(recording);
    const measure = () =>
      sizeOnDisk(recording.filePath, (reason) => announceAbsentDrive(recording, facts, reason));
    if (end.by !== 'spawnError') facts.bytes = await measure();
    if (facts.bytes === null && (await followMovedFile(recording))) facts.bytes = await measure();
    const verdict = judgeCapture(end, facts);
    // After a crash or a trouble with the drive, the next attempt may interrupt a viewer again without waiting ten minutes.
    if (!hasReceivedNothing(end, verdict)) programme.interruptedAtMs = null;
    if (verdict.result === 'failed') await discard(recording, facts, verdict);
    else await keep(recording, facts, verdict);
  } catch (error) {
    console.error(`[recorder] ${describeFailure(end)} ${recording.recordingId}`, error);
  } finally {
    void noteRecordingFile(recording.filePath);
    releaseCapturePath(recording.filePath);
    stopTracking(attempt);
  }
}

/** Ends a capture that has nothing of its programme, and deletes its file. The programme is recorded when its time comes. */
export async function dropCapture(recording: ActiveRecording, reason: string): Promise<void> {
  if (!detach(recording, 'waits')) return;
  const { attempt, title, filePath, flatLinkPath } = recording;
  console.warn(`[recorder] ${reason} — "${title}"`);
  attempt.end = 'cutOff'; // now, so that the next start does not continue the attempt
  attempt.endedAtMs = Date.now();
  await stopFfmpeg(recording, { by: 'stop' });
  await rm(filePath, { force: true }).catch(() => {});
  await removeFlatSymlink(flatLinkPath);
  releaseCapturePath(filePath);
  await reportFailure(attempt, reason); // if this came first and failed, the file would seem to be saved
  stopTracking(attempt);
}

async function stopFfmpeg({ process, recordingId }: ActiveRecording, { by }: CaptureEnd): Promise<void> {
  if (by === 'stop') console.log(`[recorder] Manual stop for ${recordingId}`);
  if ((await stopProcess(process)) !== 'abandoned') return;
  console.error(
    `[${by === 'stop' ? 'recorder' : 'diskCheck'}] ffmpeg for ${recordingId} survived the stop ladder; finalizing from whatever is on disk`,
  );
}

/** Returns what is known about a capture before anybody has looked at its file. */
function factsOf(recording: ActiveRecording): CaptureFacts {
  const { programme, attempt, recordingId, title, filePath, isFileMade, deadlineAt, stalledMs } = recording;
  const { begunAtMs, endMs } = attempt;
  // While ffmpeg is being stopped, a silent drive saves nothing more.
  const endedAtMs = attempt.endedAtMs ?? Date.now();
  const passedMs = endedAtMs - begunAtMs - asleepMs(begunAtMs, endedAtMs);
  const ranMs = performance.now() - recording.startedAtMonotonicMs; // less, if the clock was behind and has been set
  return {
    recordingId,
    title,
    filePath,
    isFileMade,
    bytes: null,
    capturedSec: Math.round((Math.min(passedMs, ranMs) - stalledMs) / 1000),
    requestedSec: Math.ceil((deadlineAt - begunAtMs) / 1000),
    programmeSec: endMs === null ? undefined : Math.round((endMs - begunAtMs) / 1000),
    missingSec: missingAtStartSec(programme, attempt),
  };
}

/** Returns the time up to which the capture's file has the programme. */
function savedUntilMs({ attempt }: ActiveRecording, { capturedSec }: CaptureFacts): number {
  return attempt.begunAtMs + capturedSec * 1000;
}

async function keep(recording: ActiveRecording, facts: CaptureFacts, verdict: Saved): Promise<void> {
  const { attempt, recordingId, filePath, flatLinkPath } = recording;
  const { bytes, capturedSec } = facts;
  attempt.keptUntilMs = savedUntilMs(recording, facts);
  saveProgrammes();
  if (verdict.warning) console.warn(`[recorder] ${verdict.warning}`);
  await ensureFlatSymlink(filePath, flatLinkPath);
  if (isQuitting()) announce(recording, facts, verdict); // the agent may end before the backend answers
  await completeWithRetry(
    completionReport(recordingId, filePath, bytes ?? 0, capturedSec, verdict.partialReason),
  );
  console.log(`[recorder] ${verdict.done}`);
  announce(recording, facts, verdict);
  const { scheduleId, title: programTitle, channelNumber } = recording;
  const context = { scheduleId, programTitle, channelNumber, filePath, wallClockSec: capturedSec };
  // The backend may have named the recording in the meantime.
  importRecording?.({ ...context, recordingId: recording.recordingId }).catch((error: unknown) =>
    console.warn(`[recorder] library import failed for "${programTitle}"`, error),
  );
}

async function discard(recording: ActiveRecording, facts: CaptureFacts, verdict: Lost): Promise<void> {
  if (verdict.problem) console.error(`[recorder] ${verdict.problem}`);
  if (!verdict.isFileSought) recording.attempt.failure = verdict.reason; // before the listeners read the record
  announce(recording, facts, verdict);
  if (verdict.isFileSought) return;
  await reportFailure(recording.attempt, verdict.reason, verdict.errorCode);
  if (facts.bytes === null) return;
  await rm(recording.filePath, { force: true }).catch(() => {});
  await removeFlatSymlink(recording.flatLinkPath); // read only now: the backend may have named the recording meanwhile
}

/** Tells the listeners that a recording is cut short, because its drive may be away for long. */
function announceAbsentDrive(recording: ActiveRecording, facts: CaptureFacts, reason: string): void {
  const { capturedSec, programmeSec: expectedSec } = facts;
  if (!isShort(capturedSec, expectedSec)) return; // the file may be complete
  // While a drive is silent, nothing is saved there.
  recording.attempt.endedAtMs = savedUntilMs(recording, facts);
  announce(recording, facts, { result: 'partial', code: 'RECORDINGS_VOLUME_ABSENT', reason, expectedSec });
}

/**
 * Tells the listeners how the capture ended, once: after a recording whose drive was away they hear nothing more
 * when the drive is back.
 */
function announce(
  recording: ActiveRecording,
  facts: CaptureFacts,
  verdict: Pick<Verdict, 'result' | 'code' | 'reason' | 'expectedSec'>,
): void {
  if (recording.hasOutcome) return;
  recording.hasOutcome = true;
  const willBeRetried = recording.attempt.end === 'cutOff';
  const { recordingId, scheduleId, title, channelNumber, startedAt, filePath } = recording;
  const { result, code, reason, expectedSec } = verdict;
  // ffmpeg's exit code alone does not show that the channel has stopped broadcasting, nor do some seconds show that nothing came.
  const isTooShort = code === 'NO_SIGNAL' && facts.capturedSec < SHORTEST_UNSEEN_SEC;
  recording.programme.problem = (code === 'STREAM_ENDED_EARLY' || isTooShort ? 'FFMPEG_EXIT' : code) ?? null;
  emit('outcome', {
    recordingId,
    scheduleId,
    title,
    channelNumber,
    filePath,
    result,
    code,
    reason,
    expectedSec,
    startedAtMs: startedAt.getTime(),
    durationSec: facts.capturedSec,
    sizeBytes: facts.bytes ?? 0,
    willBeRetried,
  });
}

function describeFailure(end: CaptureEnd): string {
  if (end.by === 'exit' && end.code === 0) return 'Failed to report completion for';
  if (end.by === 'exit') return 'Failed to finalize early-exit recording';
  if (end.by === 'stop') return 'Failed to report stop-completion for';
  return 'error finalizing in-flight recording';
}
