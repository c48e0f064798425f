/** Finds the commercial breaks of a recording: the times when the station's logo is not on screen. */
import type { Marker, TimeSpan } from './markers.js';
import { coverTooMuch, toMarker } from './markers.js';
import type { EdgeBits, LogoPart } from './stationLogo.js';
import { isEdge, SAMPLE_INTERVAL_S } from './stationLogo.js';

/** What was found in one recording. All times are in seconds from the start of the file. */
export interface BreakSignals {
  /** The time of each sample. */
  times: readonly number[];
  /** For each sample 1 when the logo was on screen, else 0. Null when that could not be measured. */
  logoOn: Uint8Array | null;
  black: readonly TimeSpan[];
  silence: readonly TimeSpan[];
  /** The times of the scene changes. */
  scenes: readonly number[];
  durationSec: number | null;
}

const HISTOGRAM_BINS = 50;
const MIN_SCORES = 60;
const MIN_MEAN_DISTANCE = 0.25;

export const SMOOTH_RADIUS_SAMPLES = 6;
/** A translucent logo cannot be seen over a bright picture, which causes short absences. */
export const MIN_ABSENT_RUN_S = 12;
/** Within a break, a trailer of the station itself shows the logo for a few seconds. */
export const MERGE_GAP_S = 10;
const MIN_BREAK_S = 60;
export const MAX_BREAK_S = 480;
/** The least length of a break that the start or the end of the recording cuts off. */
const EDGE_BREAK_MIN_S = 15;
const EDGE_TOUCH_S = 10;
/** How far the start or end of a break may be from the black or silent moment that marks it. */
const SNAP_S = 4;

/** A part with at least this score is on screen, if its own threshold is not known. A wrong logo scores near 0. */
export const LOGO_ON_SCORE = 0.2;

const QUIET_MIN_S = 15;
const QUIET_MAX_CUTS = 1;
const QUIET_SEARCH_S = 60;

/** Returns how clearly a picture shows a part of the logo, from 0 to 1. Clutter in the same place does not count. */
export function partPresence(bits: EdgeBits, { pixels, background }: LogoPart): number {
  return Math.max(0, edgeShare(bits, pixels) - edgeShare(bits, background));
}

/**
 * Returns the score that best separates the pictures with the logo from those without it, or null when there are no two
 * such groups. The threshold differs between stations, because a translucent logo gets lower scores. This is Otsu's
 * method.
 */
export function presenceThreshold(scores: ArrayLike<number>): number | null {
  const bins = new Array<number>(HISTOGRAM_BINS).fill(0);
  const finite = Array.from(scores).filter(Number.isFinite);
  if (finite.length < MIN_SCORES) return null;
  for (const score of finite) {
    const bin = Math.min(HISTOGRAM_BINS - 1, Math.max(0, Math.floor(score * HISTOGRAM_BINS)));
    bins[bin] = (bins[bin] ?? 0) + 1;
  }
  const total = bins.reduce((sum, count, bin) => sum + count * bin, 0);
  let [best, bestDistance, below, sumBelow] = [0, 0, 0, 0];
  bins.forEach((count, bin) => {
    below += count;
    sumBelow += count * bin;
    const above = finite.length - below;
    if (below === 0 || above === 0) return;
    const distance = below * above * (sumBelow / below - (total - sumBelow) / above) ** 2;
    if (distance > bestDistance) [best, bestDistance] = [bin, distance];
  });
  const threshold = (best + 1) / HISTOGRAM_BINS;
  const off = finite.filter((score) => score < threshold);
  const on = finite.filter((score) => score >= threshold);
  if (off.length === 0 || on.length === 0 || mean(on) - mean(off) < MIN_MEAN_DISTANCE) return null;
  return threshold;
}

/**
 * Combines the scores of all parts: the logo is on screen when any part is. Returns null when no part has pictures both
 * with and without it.
 */
export function logoTimeline(series: readonly Float32Array[]): Uint8Array | null {
  const usable = series.flatMap((scores) => {
    const threshold = presenceThreshold(scores);
    return threshold === null ? [] : [{ scores, threshold }];
  });
  const [first] = usable;
  if (first === undefined) return null;
  return Uint8Array.from(first.scores, (_, i) =>
    usable.some(({ scores, threshold }) => (scores[i] ?? 0) >= threshold) ? 1 : 0,
  );
}

/** Returns null when the logo could not be measured, and an empty list when there are no breaks. */
export function logoBreaks({
  times,
  logoOn,
  black,
  silence,
  scenes,
  durationSec,
}: BreakSignals): Marker[] | null {
  const [first, last] = [times[0], times.at(-1)];
  if (logoOn === null || logoOn.length !== times.length || first === undefined || last === undefined)
    return null;
  const end = last + SAMPLE_INTERVAL_S;
  const duration = durationSec !== null && durationSec > 0 ? durationSec : end;
  const cuts = [...black, ...silence]; // black first: it wins when both are equally near
  const starts = cuts.map((cut) => cut.start);
  const ends = cuts.map((cut) => cut.end);

  const absences = runsOf(smoothPresence(logoOn, SMOOTH_RADIUS_SAMPLES), times, 0);
  const markers = merged(absences.filter((run) => run.end - run.start >= MIN_ABSENT_RUN_S)).flatMap((run) => {
    const touchesStart = run.start <= first + EDGE_TOUCH_S;
    const touchesEnd = run.end >= end - EDGE_TOUCH_S;
    const leastS = touchesStart || touchesEnd ? EDGE_BREAK_MIN_S : MIN_BREAK_S;
    const trimmed = scenes.length > 0 ? trimQuietEdges(run, scenes, leastS) : run;
    const found = {
      start: touchesStart ? 0 : Math.max(0, nearest(trimmed.start, starts) ?? trimmed.start),
      end: touchesEnd ? duration : Math.min(duration, nearest(trimmed.end, ends) ?? trimmed.end),
    };
    const length = found.end - found.start;
    return length >= leastS && length <= MAX_BREAK_S ? [toMarker(found, 'commercial')] : [];
  });
  return coverTooMuch(markers, duration) ? [] : markers;
}

/** Replaces every sample by the majority of the samples around it. A tie counts as 0. */
export function smoothPresence(timeline: Uint8Array, radius: number): Uint8Array {
  return timeline.map((_, i) => {
    const around = timeline.subarray(Math.max(0, i - radius), i + radius + 1);
    return around.reduce((sum, on) => sum + on, 0) * 2 > around.length ? 1 : 0;
  });
}

/** Returns the spans in which the series has this value. */
export function runsOf(series: Uint8Array, times: readonly number[], value: 0 | 1): TimeSpan[] {
  const runs: TimeSpan[] = [];
  let start: number | null = null;
  times.forEach((time, i) => {
    if (series[i] === value) start ??= time;
    else if (start !== null) {
      runs.push({ start, end: time });
      start = null;
    }
  });
  if (start !== null) runs.push({ start, end: (times.at(-1) ?? start) + SAMPLE_INTERVAL_S });
  return runs;
}

/**
 * Shortens a break at both ends where the scenes are long, but not below `leastS` seconds. Commercials are cut fast, so
 * a slow stretch without the logo, such as a recap, belongs to the programme.
 */
export function trimQuietEdges(
  { start, end }: TimeSpan,
  scenes: readonly number[],
  leastS: number,
): TimeSpan {
  const isQuiet = (from: number, to: number) =>
    scenes.filter((time) => from <= time && time < to).length <= QUIET_MAX_CUTS;
  const quietLength = (isQuietFor: (seconds: number) => boolean) => {
    if (!isQuietFor(QUIET_MIN_S)) return 0;
    let length = QUIET_MIN_S;
    while (length + 1 < QUIET_SEARCH_S && isQuietFor(length + 1)) length += 1;
    return length;
  };
  const newEnd = end - quietLength((length) => isQuiet(end - length, end));
  const to = newEnd - start >= leastS ? newEnd : end;
  const newStart = start + quietLength((length) => isQuiet(start, start + length));
  return { start: to - newStart >= leastS ? newStart : start, end: to };
}

/** Returns the time that is nearest to `time` and at most `SNAP_S` away, the first of equally near ones, or null. */
export function nearest(time: number, candidates: readonly number[]): number | null {
  let best: number | null = null;
  for (const candidate of candidates) {
    const distance = Math.abs(candidate - time);
    // Sums of fractions are not exact, so the limit itself needs a tolerance.
    if (distance <= SNAP_S + 1e-9 && (best === null || distance < Math.abs(best - time))) best = candidate;
  }
  return best;
}

function merged(runs: readonly TimeSpan[]): TimeSpan[] {
  const breaks: TimeSpan[] = [];
  for (const run of runs) {
    const previous = breaks.at(-1);
    if (previous && run.start - previous.end <= MERGE_GAP_S) previous.end = run.end;
    else breaks.push({ ...run });
  }
  return breaks;
}

function edgeShare(bits: EdgeBits, pixels: readonly number[]): number {
  let edges = 0;
  for (const pixel of pixels) if (isEdge(bits, pixel)) edges += 1;
  return pixels.length === 0 ? 0 : edges / pixels.length;
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
