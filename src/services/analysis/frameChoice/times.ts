/** Chooses the times at which a picture of the programme is looked for. All times are in seconds. */
import type { ItemMarker } from '../../library/libraryItems.js';
import type { TimeSpan } from '../markers.js';
import { roundToTenth } from '../markers.js';
import { WINDOW_SEC } from '../pictures.js';

/** Markers are not exact. */
const MARKER_PAD_SEC = 8;
const MIN_SPAN_SEC = WINDOW_SEC + 2;
const CANDIDATE_FRACTIONS = [0.35, 0.55, 0.2, 0.7, 0.45];
const LOGO_SCAN_MAX = 12;

/** Returns the starts of five windows inside the programme, in the order in which they are tried. */
export function candidateTimes(durationSec: number, markers: readonly ItemMarker[]): number[] {
  const spans = contentSpans(durationSec, markers);
  const total = roomOf(spans);
  if (total === 0) return [Math.max(0, durationSec / 2 - WINDOW_SEC / 2)];
  return CANDIDATE_FRACTIONS.map((fraction) => pointIn(spans, total * fraction));
}

/** Returns up to twelve more windows, in the order of time, that do not touch those that have been tried. */
export function logoScanTimes(
  durationSec: number,
  markers: readonly ItemMarker[],
  tried: readonly number[],
): number[] {
  const content = contentSpans(durationSec, markers);
  const spans = content.length > 0 ? content : [withoutPadding(durationSec)];
  const total = roomOf(spans);
  const count = LOGO_SCAN_MAX + tried.length;
  const times: number[] = [];
  for (let k = 0; total > 0 && k < count && times.length < LOGO_SCAN_MAX; k += 1) {
    const time = pointIn(spans, (total * (k + 0.5)) / count);
    if ([...tried, ...times].every((other) => Math.abs(other - time) >= WINDOW_SEC)) times.push(time);
  }
  return times;
}

function contentSpans(durationSec: number, markers: readonly ItemMarker[]): TimeSpan[] {
  let spans = [withoutPadding(durationSec)];
  for (const { start_sec, end_sec } of markers) {
    if (end_sec <= start_sec) continue;
    const cut = { start: start_sec - MARKER_PAD_SEC, end: end_sec + MARKER_PAD_SEC };
    const pieces = spans.flatMap(({ start, end }) => [
      { start, end: Math.min(end, cut.start) },
      { start: Math.max(start, cut.end), end },
    ]);
    // Each marker would otherwise double the number of spans.
    spans = pieces.filter(({ start, end }) => end - start >= MIN_SPAN_SEC);
  }
  return spans;
}

/** Both ends of a recording show the programmes before and after. */
function withoutPadding(durationSec: number): TimeSpan {
  const edge = Math.min(240, 0.08 * durationSec);
  return { start: edge, end: durationSec - edge };
}

/** Returns how many seconds there are at which a window can start. */
function roomOf(spans: readonly TimeSpan[]): number {
  return spans.reduce((sum, { start, end }) => sum + Math.max(0, end - start - WINDOW_SEC), 0);
}

/** Returns the start of the window that is `seconds` into the room of all spans. */
function pointIn(spans: readonly TimeSpan[], seconds: number): number {
  let left = seconds;
  for (const span of spans) {
    const room = roomOf([span]);
    if (left <= room) return roundToTenth(span.start + left);
    left -= room;
  }
  return 0;
}
