/** How a capture ended, or why it never began: what the recorder tells its listeners. */

export type OutcomeCode =
  | 'NO_TUNER_AVAILABLE'
  | 'RECORDINGS_VOLUME_ABSENT'
  | 'INSUFFICIENT_DISK_SPACE'
  | 'NO_SIGNAL'
  | 'FFMPEG_FAILED'
  | 'SPAWN_FAILED'
  | 'NO_OUTPUT_FILE'
  | 'STREAM_ENDED_EARLY'
  | 'FFMPEG_EXIT'
  | 'STOPPED_EARLY'
  | 'DISK_FULL_RUNTIME'
  | 'AGENT_SHUTDOWN';

export interface RecordingOutcome {
  /** The schedule's id where the capture was prevented before it had one of its own. */
  recordingId: string;
  scheduleId: string;
  title: string;
  channelNumber: string;
  startedAtMs: number;
  /** Empty for a capture that never began. */
  filePath: string;
  result: 'completed' | 'partial' | 'failed' | 'prevented';
  /** Absent exactly for a completed capture. */
  code?: OutcomeCode;
  reason?: string;
  durationSec: number;
  expectedSec?: number;
  sizeBytes: number;
}

/** Nothing was captured, so the scheduler begins anew every minute while there is time, each time as another recording. */
export function willBeRetried({ result, filePath, code }: RecordingOutcome): boolean {
  return result === 'prevented' || filePath === '' || code === 'FFMPEG_FAILED';
}

export type OutcomeSource = (listener: (outcome: RecordingOutcome) => void) => void;
