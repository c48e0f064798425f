/** Decides whether a capture that has ended is worth keeping, and how its end is reported. */
import { config } from '../../../config.js';
import type { OutcomeCode } from '../outcome.js';
import { sizeInMib } from './pendingCompletions.js';

export type CaptureEnd =
  /** ffmpeg ended by itself. `code` is null when a signal ended it. */
  | { by: 'exit'; code: number | null; signal: NodeJS.Signals | null }
  /** ffmpeg could not be started. */
  | { by: 'spawnError'; message: string }
  /** Stopped at the deadline, by the backend or by the user. */
  | { by: 'stop' }
  | { by: 'diskFull'; freeGb: number }
  | { by: 'quit' };

export interface CaptureFacts {
  recordingId: string;
  title: string;
  filePath: string;
  /** True when the file existed at some time. */
  isFileMade: boolean;
  /** The size; null when there is no file. */
  bytes: number | null;
  capturedSec: number;
  /** The duration up to the deadline, including padding and overtime. */
  requestedSec: number;
  /** The duration up to the programme's end without padding; undefined when the guide has no end. */
  programmeSec: number | undefined;
  /** How much of the programme's beginning is in no file. */
  missingSec: number;
}

export type Verdict = Saved | Lost;

export interface Saved {
  result: 'completed' | 'partial';
  code?: OutcomeCode;
  reason?: string;
  expectedSec?: number;
  /** The reason for the backend; missing when the recording is complete. */
  partialReason?: string;
  /** Logged before the report. */
  warning?: string;
  done: string;
}

export interface Lost {
  result: 'failed';
  code: OutcomeCode;
  reason: string;
  expectedSec?: number;
  errorCode?: string;
  problem?: string;
  /**
   * True when the file has been moved. The backend is not told yet: the next reconciliation searches for the
   * file.
   */
  isFileSought?: boolean;
}

/** A capture that ends more than this before its expected end counts as cut short. */
const EARLY_EOF_SLACK_SEC = 60;

/**
 * Returns true when a failure of the source or of ffmpeg, a full drive or a quit of the agent ended the capture during the
 * programme, so that its rest must be recorded.
 */
export function isCutOff(end: CaptureEnd, { capturedSec, requestedSec }: CaptureFacts): boolean {
  return end.by !== 'stop' && isShort(capturedSec, requestedSec);
}

/** Returns true when the capture has failed because the channel sent nothing. */
export function hasReceivedNothing(end: CaptureEnd, { code }: Verdict): boolean {
  const hasCrashed = end.by === 'exit' && end.signal !== null;
  return code === 'NO_SIGNAL' || (code === 'FFMPEG_FAILED' && !hasCrashed);
}

export function judgeCapture(end: CaptureEnd, facts: CaptureFacts): Verdict {
  const { bytes, missingSec, programmeSec } = facts;
  const size = `${sizeInMib(bytes ?? 0)} MB`;
  if (bytes === null || bytes < config.minRecordingSizeBytes) return judgeLoss(end, facts, size);
  const saved = judgeSaved(end, facts, size);
  if (missingSec > 0 && programmeSec !== undefined) saved.expectedSec = programmeSec + missingSec;
  const partialReason = describeLateStart(missingSec, saved.partialReason);
  return { ...saved, partialReason, result: partialReason === undefined ? 'completed' : 'partial' };
}

/** Returns why a recording is partial, also when only its beginning is missing; undefined when it is complete. */
export function describeLateStart(missingSec: number, otherReason?: string): string | undefined {
  if (missingSec === 0) return otherReason;
  const missing = `the first ~${missingSec}s are missing`;
  return otherReason === undefined ? `Started late — ${missing}` : `${otherReason}; ${missing}`;
}

/** Judges a capture that has no file, or one that is too small to keep. */
function judgeLoss(end: CaptureEnd, facts: CaptureFacts, size: string): Lost {
  const { recordingId, title, filePath, isFileMade, bytes, requestedSec } = facts;
  const wasEnded = end.by === 'stop' || end.by === 'quit' || end.by === 'diskFull';
  const lost = { result: 'failed', expectedSec: wasEnded ? undefined : requestedSec } as const;
  if (end.by === 'spawnError') {
    const problem = `FFmpeg spawn error for "${title}": ${end.message}`;
    return { ...lost, code: 'SPAWN_FAILED', reason: end.message, problem };
  }
  if (end.by === 'quit')
    return { ...lost, code: 'AGENT_SHUTDOWN', reason: `Agent quit with file too small to keep (${size})` };
  if (end.by === 'diskFull') {
    const reason = `Aborted at ${end.freeGb.toFixed(1)} GB free (runtime floor ${config.minDiskRuntimeGb} GB); partial too small to keep`;
    return { ...lost, code: 'DISK_FULL_RUNTIME', reason, errorCode: 'INSUFFICIENT_DISK_SPACE_RUNTIME' };
  }
  if (end.by === 'exit' && end.code !== 0) {
    const { code, signal } = end;
    const reason = `FFmpeg exit code ${code}${signal === null ? '' : ` (signal ${signal})`} — no usable output`;
    const problem = `FFmpeg failed for "${title}" — code=${code} signal=${signal}, no usable output (${size})`;
    return { ...lost, code: 'FFMPEG_FAILED', reason, problem };
  }
  if (bytes === null) {
    const reason = 'stopped with no output file on disk';
    const problem = `Stopped ${recordingId} but no output file exists at ${filePath}`;
    // ffmpeg makes the file only when the channel sends a picture.
    const code = isFileMade ? 'NO_OUTPUT_FILE' : 'NO_SIGNAL';
    return { ...lost, code, reason, problem, isFileSought: isFileMade };
  }
  if (end.by === 'stop') {
    const reason = `Stopped with file too small to keep (${size})`;
    return { ...lost, code: 'NO_SIGNAL', reason, problem: `${reason}: ${recordingId}` };
  }
  const reason = `Recording file too small (${size}) — likely no signal or empty stream`;
  return { ...lost, code: 'NO_SIGNAL', reason, problem: `${reason}: "${title}"` };
}

/** Judges a capture that is worth keeping. A transport stream can be played up to the last byte, even if ffmpeg crashed. */
function judgeSaved(end: CaptureEnd, facts: CaptureFacts, size: string): Omit<Saved, 'result'> {
  const { recordingId, title, capturedSec, requestedSec, programmeSec } = facts;
  const expectedSec = end.by === 'exit' ? requestedSec : programmeSec;
  const length = `~${capturedSec}s${expectedSec === undefined ? '' : ` of ${expectedSec}s`}`;
  if (end.by === 'exit' && end.code !== 0) {
    const { code, signal } = end;
    const reason = `FFmpeg exited early (code ${code}${signal === null ? '' : `, signal ${signal}`})`;
    const warning = `FFmpeg exited early for "${title}" — code=${code} signal=${signal} — keeping playable partial (${size}, ${length})`;
    const done = `Completed (partial): "${title}" (${size})`;
    const partialReason = `${reason} — captured ${length}`;
    return { code: 'FFMPEG_EXIT', reason, expectedSec, partialReason, warning, done };
  }
  // The agent stopped the capture early, so it is always partial, even past the programme's end.
  const salvaged = `salvaged partial recording ${recordingId} (${size}, ${capturedSec}s)`;
  if (end.by === 'quit') {
    const partialReason = `Agent quit — captured ${length}`;
    const done = `${salvaged} — AGENT_SHUTDOWN`;
    return { code: 'AGENT_SHUTDOWN', reason: 'agent shutdown', expectedSec, partialReason, done };
  }
  if (end.by === 'diskFull') {
    const reason = `disk full (${end.freeGb.toFixed(1)} GB free)`;
    const partialReason = `Recording aborted — ${reason}; captured ~${capturedSec}s`;
    const done = `${salvaged} — DISK_FULL_RUNTIME`;
    return { code: 'DISK_FULL_RUNTIME', reason, expectedSec, partialReason, done };
  }
  const isStop = end.by === 'stop';
  const done = isStop
    ? `Stopped and saved: ${recordingId} (${size})`
    : `Completed (local): "${title}" (${size})`;
  if (!isShort(capturedSec, expectedSec)) return { expectedSec, done };
  const partialReason = `${isStop ? 'Stopped' : 'Stream ended'} early — captured ${length}`;
  if (isStop) return { code: 'STOPPED_EARLY', expectedSec, partialReason, done };
  const warning = `Stream ended early for "${title}" — captured ${length}, reporting partial`;
  return { code: 'STREAM_ENDED_EARLY', expectedSec, partialReason, warning, done };
}

export function isShort(capturedSec: number, expectedSec: number | undefined): boolean {
  return expectedSec !== undefined && capturedSec < expectedSec - EARLY_EOF_SLACK_SEC;
}
