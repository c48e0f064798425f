/** Follows the commercial breaks of a live stream, picture by picture. These modules read no files and no clock. */

export type { LiveBreaksBody } from './liveBreakSignals/body.js';
export { breaksBody } from './liveBreakSignals/body.js';
export { BreakFollower } from './liveBreakSignals/follower.js';
export type { PlaylistSegment } from './liveBreakSignals/timeline.js';
export {
  LiveTimeline,
  MAX_SEGMENT_S,
  PtsMapper,
  parseMediaPlaylist,
  tsFirstVideoPts,
  wrapDelta,
} from './liveBreakSignals/timeline.js';
