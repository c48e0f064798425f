/**
 * Decides where an episode's intro and credits are. The intro is sound that the starts of several episodes have in
 * common, and the credits are sound that their ends have in common.
 */
import { median } from '../../util/median.js';
import type { MatchRun } from './fingerprint.js';
import { matchRuns, overlap, SEC_PER_FRAME } from './fingerprint.js';
import type { TimeSpan } from './markers.js';
import { roundToTenth } from './markers.js';

/** The sound of a part of a file, which begins at `startSec`. */
export interface FingerprintWindow {
  startSec: number;
  hashes: Uint32Array;
}

export interface EpisodeFingerprints {
  /** The id of its library item. */
  id: string;
  durationSec: number;
  commercials: TimeSpan[];
  head: FingerprintWindow;
  tail: FingerprintWindow;
}

export interface SegmentVerdict {
  intro: TimeSpan | null;
  credits: TimeSpan | null;
  /** How many of the other episodes have the same intro. */
  introSupport: number;
  /** How many other episodes were compared. */
  compared: number;
}

/** What the starts or the ends of two episodes have in common. */
interface Match {
  siblingId: string;
  /** Where it is in the episode that is decided. */
  span: TimeSpan;
}

const INTRO_MIN_S = 8;
const INTRO_MAX_S = 150;
/** At the start of a recording, the station's own jingle often precedes the programme. */
const BUMPER_ZONE_S = 30;
/** How far apart the starts of the same intro may be found. */
const CLUSTER_S = 3;
const OUTRO_NEAR_END_S = 30;
const OUTRO_MIN_FRACTION = 0.75;
const CREDITS_WITHOUT_OUTRO_S = 15;

const OPENING_ZONE_FRAMES = Math.ceil(90 / SEC_PER_FRAME);
const OPENING_MIN_FRAMES = Math.ceil(6 / SEC_PER_FRAME);
const OPENING_MAX_FRAMES = Math.floor(45 / SEC_PER_FRAME);
const OPENING_FOUND_FRACTION = 0.6;

/**
 * Compares an episode with others of its series, the nearest one first. Returns null when all of them are copies of the
 * same programme.
 */
export async function decideSegments(
  target: EpisodeFingerprints,
  candidates: readonly EpisodeFingerprints[],
): Promise<SegmentVerdict | null> {
  const siblings: EpisodeFingerprints[] = [];
  const heads: Match[] = [];
  const tails: Match[] = [];
  for (const sibling of candidates) {
    const headRuns = await matchRuns(target.head.hashes, sibling.head.hashes);
    const tailRuns = await matchRuns(target.tail.hashes, sibling.tail.hashes);
    const isSameProgramme = [...headRuns, ...tailRuns].some(
      ({ aStart, aEnd }) => (aEnd - aStart) * SEC_PER_FRAME > INTRO_MAX_S,
    );
    if (isSameProgramme) continue;
    siblings.push(sibling);
    heads.push(...programmeMatches('head', headRuns, target, sibling));
    tails.push(...programmeMatches('tail', tailRuns, target, sibling));
  }
  if (siblings.length === 0) return null;

  const credits = decideCredits(target, await programmeEnd(target, siblings), tails);
  // The head of a short episode contains the closing music, which is no intro.
  const beforeCredits = heads.filter(({ span }) => credits === null || span.end <= credits.start);
  return {
    ...decideIntro(beforeCredits, siblings.length),
    credits,
    compared: siblings.length,
  };
}

/** Leaves out short matches, and commercials that were shown with both episodes. */
function programmeMatches(
  part: 'head' | 'tail',
  runs: readonly MatchRun[],
  target: EpisodeFingerprints,
  sibling: EpisodeFingerprints,
): Match[] {
  return runs.flatMap(({ aStart, aEnd, bStart, bEnd }) => {
    const span = spanOf(target[part], aStart, aEnd);
    const isCommercial =
      inCommercial(span, target) || inCommercial(spanOf(sibling[part], bStart, bEnd), sibling);
    return isCommercial || span.end - span.start < INTRO_MIN_S ? [] : [{ siblingId: sibling.id, span }];
  });
}

function decideIntro(
  matches: readonly Match[],
  siblingCount: number,
): Pick<SegmentVerdict, 'intro' | 'introSupport'> {
  const leastSupport = siblingCount >= 3 ? 2 : 1;
  const groups = groupByStart(matches)
    .map((group) => ({
      support: new Set(group.map(({ siblingId }) => siblingId)).size,
      start: middle(group, 'start'),
      end: middle(group, 'end'),
    }))
    .filter(({ support }) => support >= leastSupport);
  const later = groups.filter(({ start }) => start >= BUMPER_ZONE_S);
  const [best] = (later.length > 0 ? later : groups).sort(
    (a, b) => b.support - a.support || b.end - b.start - (a.end - a.start),
  );
  return { intro: best ? rounded(best) : null, introSupport: best?.support ?? 0 };
}

function groupByStart(matches: readonly Match[]): Match[][] {
  const groups: Match[][] = [];
  for (const match of matches.toSorted((a, b) => a.span.start - b.span.start)) {
    const group = groups.find((known) => Math.abs(middle(known, 'start') - match.span.start) <= CLUSTER_S);
    if (group) group.push(match);
    else groups.push([match]);
  }
  return groups;
}

/**
 * A recording continues after its programme, often with the next episode. Returns the earliest time in the tail at which
 * the opening of another episode is heard, or null.
 */
async function programmeEnd(
  target: EpisodeFingerprints,
  siblings: readonly EpisodeFingerprints[],
): Promise<number | null> {
  let earliest: number | null = null;
  for (const sibling of siblings) {
    const opening = await openingSignature(sibling, [...siblings, target]);
    if (opening === null) continue;
    const least = Math.max(OPENING_MIN_FRAMES, Math.floor(OPENING_FOUND_FRACTION * opening.length));
    for (const { aStart, aEnd, bStart } of await matchRuns(target.tail.hashes, opening, least)) {
      const span = spanOf(target.tail, aStart, aEnd);
      if (inCommercial(span, target)) continue;
      const start = span.start - bStart * SEC_PER_FRAME;
      earliest = Math.min(earliest ?? start, start);
    }
  }
  return earliest;
}

/** Returns the sound with which an episode and another one begin, or null. */
async function openingSignature(
  episode: EpisodeFingerprints,
  others: readonly EpisodeFingerprints[],
): Promise<Uint32Array | null> {
  const start = ({ head }: EpisodeFingerprints) => head.hashes.subarray(0, OPENING_ZONE_FRAMES);
  for (const other of others) {
    if (other.id === episode.id) continue;
    const [longest] = (await matchRuns(start(episode), start(other), OPENING_MIN_FRAMES))
      .filter(({ aStart, aEnd }) => aEnd - aStart <= OPENING_MAX_FRAMES)
      .sort((a, b) => b.aEnd - b.aStart - (a.aEnd - a.aStart));
    if (longest) return start(episode).subarray(longest.aStart, longest.aEnd);
  }
  return null;
}

function decideCredits(
  { durationSec }: EpisodeFingerprints,
  programmeEndSec: number | null,
  matches: readonly Match[],
): TimeSpan | null {
  const spans = matches.map(({ span }) => span);
  const [outro] =
    programmeEndSec === null
      ? spans.filter(({ start }) => start >= OUTRO_MIN_FRACTION * durationSec).sort((a, b) => b.end - a.end)
      : spans
          .filter(
            ({ start, end }) =>
              start < programmeEndSec && Math.abs(end - programmeEndSec) <= OUTRO_NEAR_END_S,
          )
          .sort((a, b) => a.start - b.start);
  const end = programmeEndSec ?? outro?.end;
  if (end === undefined) return null;
  const start = outro?.start ?? end;
  return rounded({ start: end - start < 1 ? Math.max(0, end - CREDITS_WITHOUT_OUTRO_S) : start, end });
}

function spanOf({ startSec }: FingerprintWindow, from: number, to: number): TimeSpan {
  return { start: startSec + from * SEC_PER_FRAME, end: startSec + to * SEC_PER_FRAME };
}

/** Returns true when more than half of the span is in commercial breaks. */
function inCommercial({ start, end }: TimeSpan, { commercials }: EpisodeFingerprints): boolean {
  const covered = commercials.reduce((sum, spot) => sum + overlap(start, end, spot.start, spot.end), 0);
  return covered > (end - start) / 2;
}

/** Returns the median of the starts, or of the ends, of a group. */
function middle(group: readonly Match[], edge: keyof TimeSpan): number {
  return median(group.map(({ span }) => span[edge])) ?? 0;
}

function rounded({ start, end }: TimeSpan): TimeSpan {
  return { start: roundToTenth(start), end: roundToTenth(end) };
}
