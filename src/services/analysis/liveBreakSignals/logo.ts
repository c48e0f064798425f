/** Finds the station's logo in a live stream, and tells for every picture whether it is on screen. */
import { LOGO_ON_SCORE, partPresence, presenceThreshold } from '../logoBreaks.js';
import type { EdgeBits, EdgeCounts, LogoMask, LogoPart } from '../stationLogo.js';
import {
  countEdges,
  FRAME_BYTES,
  FRAME_H,
  FRAME_W,
  learnParts,
  MAX_PARTS,
  newParts,
  SAMPLE_INTERVAL_S,
} from '../stationLogo.js';

const framesIn = (seconds: number) => Math.round(seconds / SAMPLE_INTERVAL_S);

const LEARN_MIN_FRAMES = framesIn(120);
const LEARN_RETRY_FRAMES = framesIn(30);
/** Longer than any break, and short enough to forget the programme before. */
const LEARN_WINDOW_FRAMES = framesIn(600);
const REFINE_EVERY_FRAMES = framesIn(300);
const VALIDATE_FRAMES = framesIn(60);
const PRESENCE_HISTORY_FRAMES = framesIn(1200);

const CACHED_MIN_ON_FRAC = 0.5;

const MIN_SCORES = 20;
const THRESHOLD_EVERY_SAMPLES = 30;
const FALLBACK_FRACTION_OF_P75 = 0.5;
const FALLBACK_MIN_THRESHOLD = 0.12;
/** A part whose better scores are lower than this cannot be seen in the stream. */
const PART_MIN_P75 = 0.15;

/** The edges of one picture, with its time on the live clock. */
export interface EdgeSample {
  time: number;
  bits: EdgeBits;
}

/** The edges of the last ten minutes. */
class SlidingEdgeCounts implements EdgeCounts {
  readonly counts = new Uint16Array(FRAME_BYTES);
  /** Oldest first. */
  readonly stored: EdgeSample[] = [];

  get frames(): number {
    return this.stored.length;
  }

  add(sample: EdgeSample): void {
    this.stored.push(sample);
    countEdges(this.counts, sample.bits, 1);
    const oldest = this.frames > LEARN_WINDOW_FRAMES ? this.stored.shift() : undefined;
    if (oldest) countEdges(this.counts, oldest.bits, -1);
  }
}

/** Decides about one part of the logo by its own scores, because parts differ in how clearly they can be seen. */
class PartState {
  readonly #scores: number[] = [];
  #threshold: number | 'unusable' | null = null;
  #sinceThreshold = 0;

  /** Returns null when the part cannot be judged. */
  push(score: number): boolean | null {
    this.#scores.push(score);
    if (this.#scores.length > PRESENCE_HISTORY_FRAMES) this.#scores.shift();
    this.#sinceThreshold += 1;
    if (this.#threshold === null || this.#sinceThreshold >= THRESHOLD_EVERY_SAMPLES) {
      this.#threshold = thresholdOf(this.#scores);
      this.#sinceThreshold = 0;
    }
    return typeof this.#threshold === 'number' ? score >= this.#threshold : null;
  }
}

/** Until a break has been seen, half of the usual score is the threshold. Returns null when there are too few scores. */
function thresholdOf(scores: readonly number[]): number | 'unusable' | null {
  if (scores.length < MIN_SCORES) return null;
  const threshold = presenceThreshold(scores);
  if (threshold !== null) return threshold;
  const usual = scores.toSorted((a, b) => a - b)[Math.floor(0.75 * (scores.length - 1))] ?? 0;
  if (usual < PART_MIN_P75) return 'unusable';
  return Math.max(FALLBACK_MIN_THRESHOLD, FALLBACK_FRACTION_OF_P75 * usual);
}

export class OnlinePresence {
  readonly #parts: { part: LogoPart; state: PartState }[];

  constructor({ parts }: LogoMask) {
    this.#parts = parts.map((part) => ({ part, state: new PartState() }));
  }

  /** Returns whether the logo is on screen: any of its parts is enough. Null when that cannot be told. */
  push(bits: EdgeBits): boolean | null {
    const verdicts = this.#parts.map(({ part, state }) => state.push(partPresence(bits, part)));
    if (verdicts.includes(true)) return true;
    return verdicts.includes(false) ? false : null;
  }
}

/** Checks the logo that the channel had before, or learns a new one, and adds parts that appear later. */
export class LiveLogo {
  mask: LogoMask | null = null;
  source: 'cached' | 'learned' | null = null;
  readonly #window = new SlidingEdgeCounts();
  /** The remembered logo while it is being checked, with the number of pictures in which each part was seen. */
  #candidate: { part: LogoPart; seen: number }[];
  #framesSinceTry = 0;

  constructor(cached: LogoMask | null) {
    this.#candidate = (cached?.parts ?? []).map((part) => ({ part, seen: 0 }));
  }

  /** Returns the logo when it has just been found or has gained a part, else null. */
  add(sample: EdgeSample): LogoMask | null {
    this.#window.add(sample);
    this.#framesSinceTry += 1;
    if (this.mask) return this.#refine(this.mask);
    return this.#checkCandidate(sample.bits) ?? this.#learn();
  }

  /** Returns the pictures of the last ten minutes, oldest first. */
  history(): readonly EdgeSample[] {
    return this.#window.stored;
  }

  /** Starts to learn the logo again. */
  forget(): void {
    this.mask = null;
    this.source = null;
    this.#framesSinceTry = 0;
  }

  #checkCandidate(bits: EdgeBits): LogoMask | null {
    if (this.#candidate.length === 0) return null;
    for (const entry of this.#candidate) if (partPresence(bits, entry.part) >= LOGO_ON_SCORE) entry.seen += 1;
    if (this.#window.frames < VALIDATE_FRAMES) return null;
    const kept = this.#candidate.filter(({ seen }) => seen >= VALIDATE_FRAMES * CACHED_MIN_ON_FRAC);
    this.#candidate = [];
    return this.#adopt(
      kept.map(({ part }) => part),
      'cached',
    );
  }

  #learn(): LogoMask | null {
    const { frames } = this.#window;
    if (frames < LEARN_MIN_FRAMES) return null;
    if (frames > LEARN_MIN_FRAMES && this.#framesSinceTry < LEARN_RETRY_FRAMES) return null;
    return this.#adopt(learnParts(this.#window), 'learned');
  }

  #refine({ parts }: LogoMask): LogoMask | null {
    if (this.#framesSinceTry < REFINE_EVERY_FRAMES) return null;
    this.#framesSinceTry = 0;
    const found = parts.length < MAX_PARTS ? newParts(parts, learnParts(this.#window)) : [];
    return found.length > 0 ? this.#adopt([...parts, ...found].slice(0, MAX_PARTS), this.source) : null;
  }

  #adopt(parts: LogoPart[], source: LiveLogo['source']): LogoMask | null {
    this.#framesSinceTry = 0;
    if (parts.length === 0) return null;
    this.source = source;
    this.mask = { w: FRAME_W, h: FRAME_H, parts };
    return this.mask;
  }
}
