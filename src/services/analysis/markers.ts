/** Spans of a recording, and the markers that the backend stores for them. */
import type { ItemMarker } from '../library/libraryItems.js';

/** In seconds from the start of the file. */
export interface TimeSpan {
  start: number;
  end: number;
}

const MAX_FLAGGED_FRACTION = 0.45;

export type MarkerKind = 'commercial' | 'intro' | 'credits';

export interface Marker extends ItemMarker {
  kind: MarkerKind;
}

export function toMarker({ start, end }: TimeSpan, kind: MarkerKind): Marker {
  return { start_sec: roundToTenth(start), end_sec: roundToTenth(end), kind };
}

/** Returns true when the markers cover so much of the recording that they must be wrong. */
export function coverTooMuch(markers: readonly Marker[], durationSec: number): boolean {
  return coveredShare(markers, durationSec) > MAX_FLAGGED_FRACTION;
}

export function coveredShare(markers: readonly Marker[], durationSec: number): number {
  return markers.reduce((sum, { start_sec, end_sec }) => sum + end_sec - start_sec, 0) / durationSec;
}

export function roundToTenth(seconds: number): number {
  return Math.round(seconds * 10) / 10;
}
