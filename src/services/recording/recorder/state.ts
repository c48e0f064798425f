/** Holds the running captures and the starts in progress, and notifies the recorder's listeners. */
import type { ChildProcess } from 'node:child_process';
import type { ClockTimer } from '../../../util/clockTimer.js';
import type { TunerUse } from '../../tuners/tunerUse.js';
import type { Attempt, Programme } from '../nextStep.js';
import type { RecordingOutcome } from '../outcome.js';
import { saveProgrammes } from '../programmes.js';

/** A running capture. */
export interface ActiveRecording {
  /** The current ffmpeg. It is replaced when the device refused the first one. */
  process: ChildProcess;
  programme: Programme;
  attempt: Attempt;
  scheduleId: string;
  /** The present id of the attempt. The backend may still change it while the capture ends. */
  readonly recordingId: string;
  filePath: string;
  /** True while the device has refused the capture, and it has received nothing since. */
  isRefused: boolean;
  /** True when the file exists. ffmpeg creates it some seconds after its start. */
  isFileMade: boolean;
  /** The identity of the file, which stays the same when the user renames it; null until the file exists. */
  fileId: string | null;
  /** How long nothing was written to the file, because its drive did not answer. Leaves out sleep. */
  stalledMs: number;
  /**
   * `<recordingsDir>/<recordingId>.ts`, under which the capture is played; null when the id cannot be a file
   * name.
   */
  readonly flatLinkPath: string | null;
  title: string;
  channelNumber: string;
  /** The address of the source. For an antenna channel, the device chooses the tuner there. */
  streamUrl: string;
  /** Null for a playlist or provider channel. */
  tunerUse: TunerUse | null;
  startedAt: Date;
  /** When the current ffmpeg started, by `performance.now()`, which does not change when the clock is set. */
  startedAtMonotonicMs: number;
  /**
   * The programme's end with padding, when the capture is stopped. Overtime moves it, but never past the attempt's
   * `hardCapAt`.
   */
  deadlineAt: number;
  deadlineTimer: ClockTimer | null;
  /** True when the listeners have been told how the capture ended. */
  hasOutcome: boolean;
  /** Ends the capture as complete, as at its deadline. When this returns, the capture no longer counts as active. */
  end(): void;
}

interface RecorderEvents {
  /** The id of a capture that has become active. */
  start: string;
  /** The id of a capture whose file now exists, because ffmpeg has received something. */
  received: string;
  /** The id of a capture that is no longer active. Its outcome follows later. */
  stop: string;
  outcome: RecordingOutcome;
  /** The backend's id replaces the id under which a recording began. */
  renamed: { from: string; to: string };
}

/** A capture is removed before it is reported, so that it is reported only once. */
export const activeRecordings = new Set<ActiveRecording>();
/** The programmes whose recording is being started. */
export const starting = new Set<Programme>();

/** The programmes whose rest is recorded in a moment. Others wait, because it needs the tuner that has just become free. */
export const resuming = new Set<Programme>();

const listeners: { [Event in keyof RecorderEvents]: ((value: RecorderEvents[Event]) => void)[] } = {
  start: [],
  received: [],
  stop: [],
  outcome: [],
  renamed: [],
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
  for (const listener of listeners[event]) {
    try {
      listener(value);
    } catch (error) {
      console.error(`[recorder] ${event} listener threw`, error);
    }
  }
}

export function getActiveRecordings(): ActiveRecording[] {
  return [...activeRecordings];
}

/** Returns how many recordings are running or being started. */
export function countRecordings(): number {
  return new Set(programmesInHand()).size;
}

/** Returns true when the schedule is being recorded or started. */
export function isStartingOrRecording(scheduleId: string): boolean {
  return programmesInHand().some(({ schedule }) => schedule.id === scheduleId);
}

/** Like `isStartingOrRecording`, for one of the programmes that the schedule has after the guide has moved it. */
export function isProgrammeActive(programme: Programme): boolean {
  return programmesInHand().includes(programme);
}

function programmesInHand(): Programme[] {
  return [...starting, ...getActiveRecordings().map(({ programme }) => programme)];
}

export function findByProgramme(programme: Programme): ActiveRecording | undefined {
  return getActiveRecordings().find((recording) => recording.programme === programme);
}

/**
 * Removes a capture from the active ones and notes how it ended. Returns false when that has already happened: it is then
 * being reported elsewhere. With `waits`, the device had no tuner, and another capture continues the attempt.
 */
export function detach(recording: ActiveRecording, how: 'finished' | 'cutOff' | 'waits'): boolean {
  if (!activeRecordings.delete(recording)) return false;
  const { attempt } = recording;
  recording.deadlineTimer?.cancel();
  recording.deadlineTimer = null;
  if (how === 'waits') {
    attempt.file = null;
  } else {
    attempt.end = how;
    attempt.endedAtMs = Date.now();
  }
  saveProgrammes();
  recording.tunerUse?.leave();
  emit('stop', recording.recordingId);
  return true;
}
