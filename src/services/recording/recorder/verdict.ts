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
export function isCutOff(
  end: CaptureEnd,
  { capturedSec, requestedSec }: Pick<CaptureFacts, 'capturedSec' | 'requestedSec'>,
): boolean {
  return end.by !== 'stop' && isShort(capturedSec, requestedSec);
}

export function judgeCapture(end: CaptureEnd, facts: CaptureFacts): Verdict {
  const verdict = judgeEnd(end, facts);
  const { missingSec, programmeSec } = facts;
  if (verdict.result === 'failed' || missingSec === 0) return verdict;
  return {
    ...verdict,
    result: 'partial',
    expectedSec: programmeSec === undefined ? verdict.expectedSec : programmeSec + missingSec,
    partialReason: describeLateStart(missingSec, verdict.partialReason),
  };
}

/** Returns why a recording without the programme's beginning is partial. It may be partial for another reason, too. */
export function describeLateStart(missingSec: number, otherReason?: string): string {
  const missing = `the first ~${missingSec}s are missing`;
  return otherReason === undefined ? `Started late — ${missing}` : `${otherReason}; ${missing}`;
}

function judgeEnd(end: CaptureEnd, facts: CaptureFacts): Verdict {
  switch (end.by) {
    case 'exit':
      return end.code === 0 ? judgeEndOfInput(facts) : judgeCrash(end.code, end.signal, facts);
    case 'spawnError':
      return {
        result: 'failed',
        code: 'SPAWN_FAILED',
        reason: end.message,
        expectedSec: facts.requestedSec,
        problem: `FFmpeg spawn error for "${facts.title}": ${end.message}`,
      };
    case 'stop':
      return judgeStop(facts);
    case 'diskFull':
    case 'quit':
      return judgeForcedEnd(end, facts);
  }
}

/** ffmpeg ends with code 0 when the source has nothing more to send. */
function judgeEndOfInput(facts: CaptureFacts): Verdict {
  const { title, bytes, capturedSec, requestedSec: expectedSec } = facts;
  if (bytes === null) return judgeMissingFile(facts);
  const size = `${sizeInMib(bytes)} MB`;
  if (!isWatchable(bytes)) {
    const reason = `Recording file too small (${size}) — likely no signal or empty stream`;
    return { result: 'failed', code: 'NO_SIGNAL', reason, expectedSec, problem: `${reason}: "${title}"` };
  }
  const done = `Completed (local): "${title}" (${size})`;
  if (!isShort(capturedSec, expectedSec)) return { result: 'completed', expectedSec, done };
  const captured = `captured ~${capturedSec}s of ${expectedSec}s`;
  return {
    result: 'partial',
    code: 'STREAM_ENDED_EARLY',
    expectedSec,
    partialReason: `Stream ended early — ${captured}`,
    warning: `Stream ended early for "${title}" — ${captured}, reporting partial`,
    done,
  };
}

/** A transport stream can be played up to the last byte, even if ffmpeg crashed. */
function judgeCrash(code: number | null, signal: NodeJS.Signals | null, facts: CaptureFacts): Verdict {
  const { title, bytes, capturedSec, requestedSec: expectedSec } = facts;
  const size = `${sizeInMib(bytes ?? 0)} MB`;
  if (!isWatchable(bytes)) {
    const how = signal === null ? '' : ` (signal ${signal})`;
    return {
      result: 'failed',
      code: 'FFMPEG_FAILED',
      reason: `FFmpeg exit code ${code}${how} — no usable output`,
      expectedSec,
      problem: `FFmpeg failed for "${title}" — code=${code} signal=${signal}, no usable output (${size})`,
    };
  }
  const reason = `FFmpeg exited early (code ${code}${signal === null ? '' : `, signal ${signal}`})`;
  const captured = `~${capturedSec}s of ${expectedSec}s`;
  return {
    result: 'partial',
    code: 'FFMPEG_EXIT',
    reason,
    expectedSec,
    partialReason: `${reason} — captured ${captured}`,
    warning: `FFmpeg exited early for "${title}" — code=${code} signal=${signal} — keeping playable partial (${size}, ${captured})`,
    done: `Completed (partial): "${title}" (${size})`,
  };
}

function judgeStop(facts: CaptureFacts): Verdict {
  const { recordingId, bytes, capturedSec, programmeSec: expectedSec } = facts;
  if (bytes === null) return judgeMissingFile(facts);
  const size = `${sizeInMib(bytes)} MB`;
  if (!isWatchable(bytes)) {
    const reason = `Stopped with file too small to keep (${size})`;
    return { result: 'failed', code: 'NO_SIGNAL', reason, problem: `${reason}: ${recordingId}` };
  }
  const done = `Stopped and saved: ${recordingId} (${size})`;
  if (!isShort(capturedSec, expectedSec)) return { result: 'completed', expectedSec, done };
  const partialReason = `Stopped early — captured ~${capturedSec}s of ${expectedSec}s`;
  return { result: 'partial', code: 'STOPPED_EARLY', expectedSec, partialReason, done };
}

/** The agent stopped the capture early, so it is always partial, even past the programme's end. */
function judgeForcedEnd(end: CaptureEnd & { by: 'diskFull' | 'quit' }, facts: CaptureFacts): Verdict {
  const { recordingId, bytes, capturedSec, programmeSec: expectedSec } = facts;
  const size = `${sizeInMib(bytes ?? 0)} MB`;
  const full = end.by === 'diskFull' ? `${end.freeGb.toFixed(1)} GB free` : null;
  const code = full ? 'DISK_FULL_RUNTIME' : 'AGENT_SHUTDOWN';
  if (isWatchable(bytes)) {
    const ofExpected = expectedSec === undefined ? '' : ` of ${expectedSec}s`;
    return {
      result: 'partial',
      code,
      reason: full ? `disk full (${full})` : 'agent shutdown',
      expectedSec,
      partialReason: full
        ? `Recording aborted — disk full (${full}); captured ~${capturedSec}s`
        : `Agent quit — captured ~${capturedSec}s${ofExpected}`,
      done: `salvaged partial recording ${recordingId} (${size}, ${capturedSec}s) — ${code}`,
    };
  }
  if (full === null)
    return { result: 'failed', code, reason: `Agent quit with file too small to keep (${size})` };
  const reason = `Aborted at ${full} (runtime floor ${config.minDiskRuntimeGb} GB); partial too small to keep`;
  return { result: 'failed', code, reason, errorCode: 'INSUFFICIENT_DISK_SPACE_RUNTIME' };
}

function judgeMissingFile({ recordingId, filePath, isFileMade }: CaptureFacts): Lost {
  return {
    result: 'failed',
    code: 'NO_OUTPUT_FILE',
    reason: 'stopped with no output file on disk',
    problem: `Stopped ${recordingId} but no output file exists at ${filePath}`,
    isFileSought: isFileMade,
  };
}

function isWatchable(bytes: number | null): boolean {
  return bytes !== null && bytes >= config.minRecordingSizeBytes;
}

export function isShort(capturedSec: number, expectedSec: number | undefined): boolean {
  return expectedSec !== undefined && capturedSec < expectedSec - EARLY_EOF_SLACK_SEC;
}
