/**
 * Records scheduled programmes with one ffmpeg per capture, and reports how each ended. This module only
 * exports what the modules in `recorder/` do.
 */

export { repeatUnansweredStarts } from './recorder/backendEvents.js';
export { updateRecordingDeadline } from './recorder/deadline.js';
export type { ImportContext } from './recorder/ending.js';
export {
  abortForDiskSpace,
  salvageForShutdown,
  setRecordingImporter,
  stopRecording,
} from './recorder/ending.js';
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
  isStartingOrRecording,
  on,
  onOutcome,
  wasLeftToAnotherAgent,
} from './recorder/state.js';
export { isTunerExpected } from './recorder/tunerSlot.js';
export { isShort } from './recorder/verdict.js';
