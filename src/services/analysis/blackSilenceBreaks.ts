/** Finds commercial breaks without a logo: a long black and silent moment begins a break, and the next one ends it. */
import type { Marker, TimeSpan } from './markers.js';
import { coveredShare, coverTooMuch, toMarker } from './markers.js';

/** The black moment before a break is longer than those between commercials. */
const BREAK_OPENER_BLACK_S = 1.75;
const MIN_BREAK_S = 45;
const MAX_BREAK_S = 420;
const CUT_DEDUPE_S = 2;

export function computeMarkers(
  black: readonly TimeSpan[],
  silence: readonly TimeSpan[],
  durationSec: number | null,
): Marker[] {
  const duration = durationSec !== null && durationSec > 0 ? durationSec : Infinity;
  const cuts = blackAndSilent(black, silence);
  const markers: Marker[] = [];
  for (let i = 0; i < cuts.length - 1; i += 1) {
    const [opener, closer] = [cuts[i], cuts[i + 1]];
    if (!opener || !closer || opener.end - opener.start < BREAK_OPENER_BLACK_S) continue;
    const end = Math.min(closer.end, duration);
    const length = end - opener.start;
    if (length < MIN_BREAK_S || length > MAX_BREAK_S) continue;
    markers.push(toMarker({ start: opener.start, end }, 'commercial'));
    i += 1; // the end of a break never begins the next one, or the programme in between would be a break
  }
  if (!coverTooMuch(markers, duration)) return markers;
  const percent = Math.round(coveredShare(markers, duration) * 100);
  console.warn(
    `[commercialDetector] withdrawing ${markers.length} marker(s): they cover ${percent}% of the recording, which this rule cannot mean`,
  );
  return [];
}

function blackAndSilent(black: readonly TimeSpan[], silence: readonly TimeSpan[]): TimeSpan[] {
  const cuts: TimeSpan[] = [];
  for (const span of black) {
    const previous = cuts.at(-1);
    if (previous && span.start - previous.start <= CUT_DEDUPE_S) continue;
    if (silence.some(({ start, end }) => Math.min(end, span.end) > Math.max(start, span.start)))
      cuts.push(span);
  }
  return cuts;
}
