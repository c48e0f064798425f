/** Records scheduled programmes, one ffmpeg a capture, and reports how each ended. This is its face; the work is behind it. */
import { setRecordingTunerCountProvider } from '../live/streamer.js';
import { setActiveRecordingChannelsProvider } from '../tuners/deviceClient.js';
import { getActiveRecordings, tunerRecordingCount, tunerReservations } from './recorder/state.js';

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
  isScheduleInHand,
  on,
  onOutcome,
  wasLeftToAnotherAgent,
} from './recorder/state.js';

// A live tune must not take a tuner that a recording holds or is about to hold.
setRecordingTunerCountProvider(() => tunerRecordingCount() + tunerReservations.size);
setActiveRecordingChannelsProvider(() =>
  getActiveRecordings()
    .filter((recording) => recording.consumesTuner)
    .map((recording) => recording.channelNumber),
);
