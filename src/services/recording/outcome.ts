/** Describes how a capture ended or why it never started. The recorder passes this to its listeners. */

export const OUTCOME_CODES = [
  'NO_TUNER_AVAILABLE',
  'RECORDINGS_VOLUME_ABSENT',
  'INSUFFICIENT_DISK_SPACE',
  'NO_SIGNAL',
  'FFMPEG_FAILED',
  'SPAWN_FAILED',
  'NO_OUTPUT_FILE',
  'STREAM_ENDED_EARLY',
  'FFMPEG_EXIT',
  'STOPPED_EARLY',
  'DISK_FULL_RUNTIME',
  'AGENT_SHUTDOWN',
] as const;

export type OutcomeCode = (typeof OUTCOME_CODES)[number];

export interface RecordingOutcome {
  /** The schedule's id when the backend has not given the recording one of its own. */
  recordingId: string;
  scheduleId: string;
  title: string;
  channelNumber: string;
  startedAtMs: number;
  /** Empty when the capture never started. */
  filePath: string;
  result: 'completed' | 'partial' | 'failed' | 'prevented';
  /** Missing when the capture was completed, even if it began late. */
  code?: OutcomeCode;
  reason?: string;
  durationSec: number;
  expectedSec?: number;
  sizeBytes: number;
  /**
   * True when the scheduler tries every minute to record the rest of the programme; after a quit, in the agent's next
   * run. Each attempt gets a new recording id.
   */
  willBeRetried: boolean;
}
