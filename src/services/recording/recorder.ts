/**
 * Records scheduled programmes with one ffmpeg per capture, and reports how each ended. This module only exports what its
 * parts in `recorder/` do. They work in this order:
 *
 *   start                checks the tuner device and the drive, and chooses the file
 *   tunerSlot            reserves a tuner. Without one, the programme is tried again later (`waiting`)
 *   backendEvents        tells the backend that the recording starts, or why it does not
 *   run, capture         run ffmpeg, again if the device refuses
 *   deadline             ends the capture at the end of the programme, which can move
 *   ending               ends the capture, whatever the reason
 *   verdict              decides whether the file is worth keeping, and what is said about it
 *   pendingCompletions   reports the file to the backend, after a restart if necessary
 *
 * `state` holds the running captures.
 */

export type { RunningRow } from './recorder/backendEvents.js';
export {
  isStartInFlight,
  postFailure,
  repeatUnansweredStarts,
  reportFailure,
  syncRunningRows,
} from './recorder/backendEvents.js';
export { updateRecordingDeadline } from './recorder/deadline.js';
export type { ImportContext } from './recorder/ending.js';
export {
  abortForDiskSpace,
  salvageForShutdown,
  setRecordingImporter,
  stopRecording,
} from './recorder/ending.js';
export { onDeviceBack, stopWatchingDevice, watchMissingDevice } from './recorder/missingDevice.js';
export {
  completeWithRetry,
  completionReport,
  drainPendingCompletions,
  isCompletionPending,
  sizeInMib,
} from './recorder/pendingCompletions.js';
export { startRecording } from './recorder/start.js';
export type { ActiveRecording } from './recorder/state.js';
export {
  countRecordings,
  findByProgramme,
  getActiveRecordings,
  isProgrammeActive,
  isStartingOrRecording,
  on,
  onOutcome,
  resuming,
} from './recorder/state.js';
export { isTunerExpected } from './recorder/tunerSlot.js';
export { describeLateStart, isShort } from './recorder/verdict.js';
export { endAttemptWithoutFile, notePoll } from './recorder/waiting.js';
