/** What the recorder has in hand: the captures that run and the starts on their way; and who hears of them. */
import type { ChildProcess } from 'node:child_process';
import type { TunerUse } from '../../tuners/tunerUse.js';
import type { ClockTimer } from '../../util/clockTimer.js';
import type { RecordingOutcome } from '../outcome.js';

/** One capture in flight. */
export interface ActiveRecording {
  /** The ffmpeg that captures now; another one takes over when a tuner refused the first. */
  process: ChildProcess;
  scheduleId: string;
  recordingId: string;
  filePath: string;
  /** ffmpeg makes the file only when it has understood the stream, some seconds after its start. */
  isFileMade: boolean;
  /** `<recordingsDir>/<recordingId>.ts`, by which the capture is played; null for an id that cannot name a file. */
  flatLinkPath: string | null;
  title: string;
  channelNumber: string;
  /** Null for a playlist or provider channel. */
  tunerUse: TunerUse | null;
  startedAt: Date;
  /** The programme's end without padding; overtime moves it. */
  scheduleEndMs: number;
  /** When the capture is stopped; overtime moves it, but never past `hardCapAt`. */
  deadlineAt: number;
  hardCapAt: number;
  deadlineTimer: ClockTimer | null;
}

/** What a capture is to be, before an ffmpeg runs for it. */
export type PlannedRecording = Omit<ActiveRecording, 'process'>;

interface RecorderEvents {
  /** The id of a capture that is now among the active ones. */
  start: string;
  /** The id of a capture that has just left them; how it ended is reported later. */
  stop: string;
  outcome: RecordingOutcome;
}

/** By recording id. A capture leaves before it is reported, so that only one road ever reports it. */
export const activeRecordings = new Map<string, ActiveRecording>();
/** Schedules from the first step of their start to its last. */
export const startingSchedules = new Set<string>();
/** Schedules that were not begun because another agent of the household records from the tuner. */
export const leftToOtherAgents = new Set<string>();

const listeners: { [Event in keyof RecorderEvents]: ((value: RecorderEvents[Event]) => void)[] } = {
  start: [],
  stop: [],
  outcome: [],
};

export function on<Event extends keyof RecorderEvents>(
  event: Event,
  listener: (value: RecorderEvents[Event]) => void,
): void {
  listeners[event].push(listener);
}

export function onOutcome(listener: (outcome: RecordingOutcome) => void): void {
  on('outcome', listener);
}

/** No listener can break a capture. */
export function emit<Event extends keyof RecorderEvents>(event: Event, value: RecorderEvents[Event]): void {
  for (const listener of listeners[event]) {
    try {
      listener(value);
    } catch (error) {
      console.error(`[recorder] ${event} listener threw`, error);
    }
  }
}

export function getActiveRecordings(): ActiveRecording[] {
  return [...activeRecordings.values()];
}

/** Whether the schedule is being recorded or begun. */
export function isStartingOrRecording(scheduleId: string): boolean {
  return startingSchedules.has(scheduleId) || findBySchedule(scheduleId) !== undefined;
}

export function wasLeftToAnotherAgent(scheduleId: string): boolean {
  return leftToOtherAgents.has(scheduleId);
}

export function findBySchedule(scheduleId: string): ActiveRecording | undefined {
  return getActiveRecordings().find((recording) => recording.scheduleId === scheduleId);
}

export function isActive(recording: ActiveRecording): boolean {
  return activeRecordings.get(recording.recordingId) === recording;
}

/** Takes a capture out of the active ones; false when another road has done so and reports it. */
export function detach(recording: ActiveRecording): boolean {
  if (!isActive(recording)) return false;
  const { recordingId } = recording;
  recording.deadlineTimer?.cancel();
  recording.deadlineTimer = null;
  activeRecordings.delete(recordingId);
  recording.tunerUse?.leave();
  emit('stop', recordingId);
  return true;
}
