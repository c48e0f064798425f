/** Holds the running captures and the starts in progress, and notifies the recorder's listeners. */
import type { ChildProcess } from 'node:child_process';
import type { ClockTimer } from '../../../util/clockTimer.js';
import type { TunerUse } from '../../tuners/tunerUse.js';
import type { OutcomeCode, RecordingOutcome } from '../outcome.js';
import type { StartOptions } from '../recordingOptions.js';
import { forgetSharedRecordings } from '../recordingsOnDisk.js';
import type { Schedule } from '../schedule.js';

/** A running capture. */
export interface ActiveRecording {
  /** The current ffmpeg. It is replaced when the device refused the first one. */
  process: ChildProcess;
  scheduleId: string;
  recordingId: string;
  filePath: string;
  /** True when the file exists. ffmpeg creates it some seconds after its start. */
  isFileMade: boolean;
  /**
   * `<recordingsDir>/<recordingId>.ts`, under which the capture is played; null when the id cannot be a file
   * name.
   */
  flatLinkPath: string | null;
  title: string;
  channelNumber: string;
  /** Null for a playlist or provider channel. */
  tunerUse: TunerUse | null;
  startedAt: Date;
  /** The programme's end without padding. Overtime moves it. */
  scheduleEndMs: number;
  /** The end with padding. A later one in the schedule extends the capture. */
  paddedEndMs: number;
  /** The time at which the capture is stopped. Overtime moves it, but never past `hardCapAt`. */
  deadlineAt: number;
  hardCapAt: number;
  deadlineTimer: ClockTimer | null;
  /** True when the listeners have been told how the capture ended. */
  hasOutcome: boolean;
}

/** A capture before its ffmpeg has been started. */
export type PlannedRecording = Omit<ActiveRecording, 'process'>;

/** A recording that the backend knows, before its capture has begun. */
export interface Begun {
  recordingId: string;
  saveFolder: string | null;
  options: StartOptions;
}

interface RecorderEvents {
  /** The id of a capture that has become active. */
  start: string;
  /** The id of a capture that is no longer active. Its outcome follows later. */
  stop: string;
  /** The id of a schedule whose recording was cut off during the programme. Its outcome follows later. */
  cutOff: string;
  /** The id of a schedule that the backend did not find when its recording was to start. */
  notFound: string;
  outcome: RecordingOutcome;
  /** The id of a recording that has ended, and that the backend still lists as recording. */
  unsettled: string;
  /** The backend's id replaces the id under which a recording began. */
  renamed: { from: string; to: string };
  /** A schedule that could not be recorded yet, and why. Nobody needs to know as long as it may still begin. */
  refused: { schedule: Schedule; code: OutcomeCode | 'DEVICE_UNREACHABLE' | 'SIGNED_OUT' };
}

/**
 * The running captures by recording id. A capture is removed before it is reported, so that it is reported
 * only once.
 */
export const activeRecordings = new Map<string, ActiveRecording>();
/** The captures that have not been reported yet: the active ones, and those that are ending. */
export const unreported = new Set<ActiveRecording>();
/** The schedules whose recording is being started. */
export const startingSchedules = new Set<string>();
/** The schedules that another agent of the household records. */
export const leftToOtherAgents = new Set<string>();

const listeners: { [Event in keyof RecorderEvents]: ((value: RecorderEvents[Event]) => void)[] } = {
  start: [],
  stop: [],
  cutOff: [],
  notFound: [],
  outcome: [],
  unsettled: [],
  renamed: [],
  refused: [],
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

/** Calls the listeners. An error in a listener does not affect the capture. */
export function emit<Event extends keyof RecorderEvents>(event: Event, value: RecorderEvents[Event]): void {
  forgetSharedRecordings(); // every event comes with a new, a finished or a deleted file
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

/** Returns how many recordings are running or being started. */
export function countRecordings(): number {
  return new Set([...startingSchedules, ...getActiveRecordings().map(({ scheduleId }) => scheduleId)]).size;
}

/** Returns true when the schedule is being recorded or started. */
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

/**
 * Removes a capture from the active ones. Returns false when that has already happened: it is then being
 * reported elsewhere.
 */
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

/** Gives a capture another id. It may be ending at this moment. */
export function renameRecording(from: string, to: string, flatLinkPath: string | null): void {
  for (const recording of unreported) {
    if (recording.recordingId !== from) continue;
    const wasActive = activeRecordings.delete(from);
    recording.recordingId = to;
    recording.flatLinkPath = flatLinkPath;
    if (wasActive) activeRecordings.set(to, recording);
  }
}
