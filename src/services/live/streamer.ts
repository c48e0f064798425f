/**
 * Live television: one shared stream per channel for all its viewers. This module only exports what its parts in `streamer/`
 * do. They work in this order:
 *
 *   start             adds a viewer to the channel's running stream (`joinRule`), or starts an encoder
 *   liveBuffer        prepares the folder for its segments
 *   admission         chooses its tuner. Streams that nobody watches give way
 *   encoderArgs       builds the arguments of its ffmpeg
 *   supervision       checks it until the first segment exists, and tries again after a failure (`startFailures`)
 *   playlists         adapts what ffmpeg writes for the players
 *   streamConsumers   knows who is watching
 *   release           keeps the stream for a while after the last viewer has left (`warmHold`), and stops it
 *
 * `state` holds the running streams.
 */

export { nextPossibleRelease } from './possibleReleases.js';
export { isPrewarmQuery, isPrewarmUrl, PREWARM_MAX_MS, prewarmCapReached } from './prewarm.js';
export {
  canStartBreakWatchStream,
  getAtsc3InUseCount,
  getAvailableTunerCount,
  reclaimWarmTuners,
} from './streamer/accounting.js';
export {
  Atsc3TunersBusyError,
  admitRawTuner,
  ChannelUnavailableError,
  DrmChannelError,
  isTunerShortage,
  TunersBusyError,
} from './streamer/admission.js';
export { cleanupStaleStreamDirs, getStreamOutputDir } from './streamer/liveBuffer.js';
export {
  declareCaptions,
  isLivePlaylistReady,
  remoteLiveWindow,
  resolveReadyPlaylist,
} from './streamer/playlists.js';
export type { QualityName } from './streamer/quality.js';
export {
  abrLadderEnabled,
  clampQualityForPath,
  pathMayCarryBest,
  QUALITY_LADDER,
  QUALITY_RANK,
} from './streamer/quality.js';
export type { ActiveStreamInfo, LiveStreamHold, StartupStatus } from './streamer/queries.js';
export {
  getActiveStreamsInfo,
  getLiveStreamHolds,
  getStartupStatus,
  getStreamAudioInfo,
  isM3uStreamActive,
  isPrewarmStream,
  isStartRetryPending,
  isStreamActive,
  liveBreaksChannels,
  liveDemandFor,
  liveViewerCount,
  streamRungCount,
  streamSegmentSec,
  streamWindowMaxSec,
} from './streamer/queries.js';
export {
  clampBreakWatchSec,
  clearBreakWatch,
  isChannelBreakWatched,
  releaseStart,
  releaseStream,
  setBreakWatch,
  stopAllStreams,
  stopStream,
  touchStream,
} from './streamer/release.js';
export { HOME_SEGMENT_SEC } from './streamer/segmentCadence.js';
export type { StreamTuning } from './streamer/start.js';
export { startStream } from './streamer/start.js';
export { getRecentStartFailure } from './streamer/startFailures.js';
export {
  consumerKey,
  liveMediaChannel,
  noteStreamConsumer,
  otherStreamConsumers,
  waitForStart,
} from './streamer/streamConsumers.js';
export {
  isSurroundQuery,
  SURROUND_LABEL,
  SURROUND_OFF_DETAIL,
  SURROUND_ON_DETAIL,
} from './streamer/surround.js';
export { parseReleaseReason } from './streamer/warmHold.js';
