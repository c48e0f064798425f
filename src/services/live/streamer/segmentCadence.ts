/**
 * Decides the length of a stream's segments. Players at home can get shorter ones at the start, for a quick
 * first picture.
 */
import { config } from '../../../config.js';

export interface SegmentCadence {
  steadySec: number;
  /** The length of the first segments; null when all have the same length. */
  warmupSec: number | null;
  /** The short segments end this many seconds after the first picture. */
  warmupUntilSec: number;
}

const WARMUP_SEGMENT_SEC = 0.5;
const WARMUP_UNTIL_SEC = 6;
/** The segment length of streams that were started from the home network. */
export const HOME_SEGMENT_SEC = 1;

export const FAST_TUNE = config.fastTune;
export const HLS_SEGMENT_SEC = FAST_TUNE ? 1 : 2;

export function uniformCadence(steadySec: number): SegmentCadence {
  return { steadySec, warmupSec: null, warmupUntilSec: 0 };
}

/**
 * Returns the segment lengths of a stream. Short first segments require a new playlist, a single rendition
 * and a length that the keyframe interval divides.
 */
export function cadenceFor(stream: {
  steadySec: number;
  warmupStart: boolean;
  appending: boolean;
  ladder: boolean;
}): SegmentCadence {
  const { steadySec, warmupStart, appending, ladder } = stream;
  const divides = steadySec > WARMUP_SEGMENT_SEC && steadySec % WARMUP_SEGMENT_SEC === 0;
  if (!warmupStart || FAST_TUNE || appending || ladder || !divides) return uniformCadence(steadySec);
  return { steadySec, warmupSec: WARMUP_SEGMENT_SEC, warmupUntilSec: WARMUP_UNTIL_SEC };
}

export function warmupSegmentCount({ warmupSec, warmupUntilSec }: SegmentCadence): number {
  return warmupSec === null ? 0 : Math.round(warmupUntilSec / warmupSec);
}

export function hlsTimeArg({ warmupSec, steadySec }: SegmentCadence): string {
  return String(warmupSec ?? steadySec);
}

/**
 * Returns ffmpeg's keyframe expression. A segment ends at the first keyframe after `-hls_time`, so the
 * keyframes determine the real length.
 */
export function forceKeyFramesArg(cadence: SegmentCadence): string {
  const { steadySec, warmupSec, warmupUntilSec: until } = cadence;
  if (warmupSec === null) return `expr:gte(t,n_forced*${steadySec})`;
  const count = warmupSegmentCount(cadence);
  return `expr:if(lt(t,${until}),gte(t,n_forced*${warmupSec}),gte(t,${until}+(n_forced-${count})*${steadySec}))`;
}

export function keyframeArgs(cadence = uniformCadence(HLS_SEGMENT_SEC)): string[] {
  return ['-force_key_frames', forceKeyFramesArg(cadence)];
}

/**
 * Returns the number of playlist entries for a window of this many seconds, including the additional short
 * ones.
 */
export function listSizeFor(windowSec: number, cadence: SegmentCadence): number {
  const { steadySec, warmupUntilSec } = cadence;
  const steady = Math.floor(windowSec / steadySec);
  return steady + warmupSegmentCount(cadence) - Math.round(warmupUntilSec / steadySec);
}
