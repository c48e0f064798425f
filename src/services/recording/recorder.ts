/** Records scheduled programmes, one ffmpeg a capture, and reports how each ended. This is its face; the work is behind it. */

export { updateRecordingDeadline } from './recorder/deadline.js';
export type { ImportContext } from './recorder/ending.js';
export {
  abortForDiskSpace,
  salvageForShutdown,
  setRecordingImporter,
  stopRecording,
} from './recorder/ending.js';
export { startRecording } from './recorder/start.js';
export type { ActiveRecording } from './recorder/state.js';
export {
  getActiveRecordings,
  isStartingOrRecording,
  on,
  onOutcome,
  wasLeftToAnotherAgent,
} from './recorder/state.js';
