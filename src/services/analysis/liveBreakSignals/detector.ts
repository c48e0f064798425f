/** Decides from the presence of the logo whether a commercial break is on. All times are on the live clock, in seconds. */
import {
  MAX_BREAK_S,
  MERGE_GAP_S,
  MIN_ABSENT_RUN_S,
  nearest,
  SMOOTH_RADIUS_SAMPLES,
  trimQuietEdges,
} from '../logoBreaks.js';
import type { TimeSpan } from '../markers.js';

/** The cuts of the last minutes. They may be added before or after the samples of the same time. */
export interface RecentCuts {
  /** The starts of black or silent moments. */
  starts: number[];
  /** The ends of black or silent moments. */
  ends: number[];
  /** The scene changes. */
  scenes: number[];
}

/** "lost": the logo has been away for longer than any break, so the station shows another one. */
export type DetectorState = 'show' | 'break' | 'lost';

/** How long the logo must be away before a break is on: shorter with more evidence. */
const OPEN_WITH_CUT_S = 20;
const OPEN_ON_CUTS_S = 30;
const OPEN_ON_LENGTH_S = 60;
/** Commercials are cut at least this fast. */
const EVIDENCE_CUTS_PER_10S = 3;

const WINDOW_SAMPLES = 2 * SMOOTH_RADIUS_SAMPLES + 1;
const MIN_FINISHED_BREAK_S = 45;

export class OnlineBreakDetector {
  state: DetectorState = 'show';
  /** The state is known up to this time, a few seconds before the newest sample; null at the start. */
  decidedThrough: number | null = null;
  /** The start of the break that is on, or null. */
  openSince: number | null = null;

  readonly #cuts: RecentCuts;
  #samples: { time: number; isOn: boolean }[] = [];
  /** The start of the current absence of the logo. */
  #absentSince: number | null = null;
  /** The last absence that was long enough to count. */
  #lastAbsence: TimeSpan | null = null;
  /** The time at which the logo came back. */
  #presentSince: number | null = null;

  constructor(cuts: RecentCuts) {
    this.#cuts = cuts;
  }

  /** Adds a sample, and returns the break that has ended with it, if any. Samples out of order are ignored. */
  push(time: number, isOn: boolean): TimeSpan | null {
    if (time <= (this.#samples.at(-1)?.time ?? -Infinity)) return null;
    this.#samples = [...this.#samples, { time, isOn }].slice(-WINDOW_SAMPLES);
    const decided = this.#samples.at(-1 - SMOOTH_RADIUS_SAMPLES);
    if (decided === undefined) return null;
    const isMostlyOn = this.#samples.filter((sample) => sample.isOn).length * 2 > this.#samples.length;
    this.decidedThrough = decided.time;
    this.#followRuns(decided.time, isMostlyOn);
    return this.#decide(decided.time, isMostlyOn);
  }

  /** Short absences do not count: a bright picture hides a translucent logo. */
  #followRuns(time: number, isOn: boolean): void {
    if (!isOn) {
      this.#absentSince ??= time;
      if (time - this.#absentSince >= MIN_ABSENT_RUN_S) this.#presentSince = null;
      return;
    }
    if (this.#absentSince !== null && time - this.#absentSince >= MIN_ABSENT_RUN_S) {
      this.#lastAbsence = { start: this.#absenceStart(this.#absentSince), end: time };
      this.#presentSince = time;
    }
    this.#absentSince = null;
    this.#presentSince ??= time;
  }

  #decide(time: number, isOn: boolean): TimeSpan | null {
    const backSince = this.#presentSince;
    const isBack = isOn && backSince !== null && time - backSince > MERGE_GAP_S;
    if (this.state === 'show') {
      if (this.#absentSince === null || time - this.#absentSince < MIN_ABSENT_RUN_S) return null;
      const since = this.#absenceStart(this.#absentSince);
      if (!this.#isBreak(since, time)) return null;
      this.openSince = nearest(since, this.#cuts.starts) ?? since;
      this.state = 'break';
    } else if (this.openSince !== null && time - this.openSince > MAX_BREAK_S) {
      this.openSince = null;
      this.state = 'lost';
    } else if (isBack) {
      const start = this.openSince;
      this.openSince = null;
      this.state = 'show';
      if (start !== null) return this.#finishedBreak(start, backSince);
    }
    return null;
  }

  /** Returns the start of an absence. One that follows another closely is the same: trailers show the logo briefly. */
  #absenceStart(since: number): number {
    const last = this.#lastAbsence;
    return last !== null && since - last.end <= MERGE_GAP_S ? last.start : since;
  }

  #isBreak(since: number, time: number): boolean {
    const absence = time - since;
    if (absence >= OPEN_ON_LENGTH_S) return true;
    const scenes = this.#cuts.scenes.filter((scene) => scene >= since && scene < time).length;
    if ((scenes * 10) / Math.max(1, absence) < EVIDENCE_CUTS_PER_10S) return false;
    if (absence >= OPEN_ON_CUTS_S) return true;
    return absence >= OPEN_WITH_CUT_S && nearest(since, this.#cuts.starts) !== null;
  }

  /** Returns null when the absence of the logo was too short for a break. */
  #finishedBreak(start: number, backSince: number): TimeSpan | null {
    this.#lastAbsence = null;
    const span = { start, end: nearest(backSince, this.#cuts.ends) ?? backSince };
    const trimmed = trimQuietEdges(span, this.#cuts.scenes, MIN_FINISHED_BREAK_S);
    return trimmed.end - trimmed.start >= MIN_FINISHED_BREAK_S ? trimmed : null;
  }
}
