/**
 * Records scheduled programmes with one ffmpeg per capture, and reports how each ended. This module only
 * exports what the modules in `recorder/` do.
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
