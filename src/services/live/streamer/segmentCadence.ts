/** How long the segments of one live playlist are, with an optional quick opening for players at home. */
import { config } from '../../../config.js';

export interface SegmentCadence {
  steadySec: number;
  /** Null for one length throughout. */
  warmupSec: number | null;
  /** Media seconds from the first picture at which the short opening segments end. */
  warmupUntilSec: number;
}

const WARMUP_SEGMENT_SEC = 0.5;
const WARMUP_UNTIL_SEC = 6;
/** A stream that was started from the home network. */
export const HOME_SEGMENT_SEC = 1;

export const FAST_TUNE = config.fastTune;
export const HLS_SEGMENT_SEC = FAST_TUNE ? 1 : 2;

export function uniformCadence(steadySec: number): SegmentCadence {
  return { steadySec, warmupSec: null, warmupUntilSec: 0 };
}

/** The short opening needs a playlist of its own, one rendition, and a length that its keyframes divide. */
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

/** The muxer cuts at the first keyframe past `-hls_time`, so the forced keyframes set the real lengths. */
export function forceKeyFramesArg(cadence: SegmentCadence): string {
  const { steadySec, warmupSec, warmupUntilSec: until } = cadence;
  if (warmupSec === null) return `expr:gte(t,n_forced*${steadySec})`;
  const count = warmupSegmentCount(cadence);
  return `expr:if(lt(t,${until}),gte(t,n_forced*${warmupSec}),gte(t,${until}+(n_forced-${count})*${steadySec}))`;
}

export function keyframeArgs(cadence = uniformCadence(HLS_SEGMENT_SEC)): string[] {
  return ['-force_key_frames', forceKeyFramesArg(cadence)];
}

/** Playlist entries for a ring of so many seconds; the half-length opening takes some more of them. */
export function listSizeFor(windowSec: number, cadence: SegmentCadence): number {
  const { steadySec, warmupUntilSec } = cadence;
  const steady = Math.floor(windowSec / steadySec);
  return steady + warmupSegmentCount(cadence) - Math.round(warmupUntilSec / steadySec);
}
