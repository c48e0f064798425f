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

export interface LiveBreak {
  start: number;
  /** Null while the break is on. */
  end: number | null;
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
/** How long before the stream's window cuts are still needed. */
const CUT_MARGIN_S = 600;

export class OnlineBreakDetector {
  state: DetectorState = 'show';
  /** The state is known up to this time, a few seconds before the newest sample; null at the start. */
  decidedThrough: number | null = null;
  #finished: TimeSpan[] = [];
  #openStart = 0;

  #samples: { time: number; isOn: boolean }[] = [];
  /** The start of the current absence of the logo. */
  #absentSince: number | null = null;
  /** The last absence that was long enough to count. */
  #lastAbsence: TimeSpan | null = null;
  /** The time at which the logo came back. */
  #presentSince: number | null = null;

  #cutStarts: number[] = [];
  #cutEnds: number[] = [];
  #scenes: number[] = [];

  /** Adds a black or silent moment. Cuts and scenes may arrive before or after the samples of the same time. */
  addCut({ start, end }: TimeSpan): void {
    this.#cutStarts.push(start);
    this.#cutEnds.push(end);
  }

  addScene(time: number): void {
    this.#scenes.push(time);
  }

  /** Adds a sample. Samples out of order are ignored. */
  push(time: number, isOn: boolean): void {
    if (time <= (this.#samples.at(-1)?.time ?? -Infinity)) return;
    this.#samples = [...this.#samples, { time, isOn }].slice(-WINDOW_SAMPLES);
    const decided = this.#samples.at(-1 - SMOOTH_RADIUS_SAMPLES);
    if (decided === undefined) return;
    const isMostlyOn = this.#samples.filter((sample) => sample.isOn).length * 2 > this.#samples.length;
    this.decidedThrough = decided.time;
    this.#followRuns(decided.time, isMostlyOn);
    this.#decide(decided.time, isMostlyOn);
  }

  finished(): readonly TimeSpan[] {
    return this.#finished;
  }

  /** Returns the breaks, oldest first. */
  breaks(): LiveBreak[] {
    return this.state === 'break'
      ? [...this.#finished, { start: this.#openStart, end: null }]
      : [...this.#finished];
  }

  /** Forgets what is no longer needed when the stream's window starts at `time`. */
  prune(time: number): void {
    const isNeeded = (cut: number) => cut >= time - CUT_MARGIN_S;
    this.#finished = this.#finished.filter(({ end }) => end >= time);
    this.#cutStarts = this.#cutStarts.filter(isNeeded);
    this.#cutEnds = this.#cutEnds.filter(isNeeded);
    this.#scenes = this.#scenes.filter(isNeeded);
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

  #decide(time: number, isOn: boolean): void {
    const isBack = isOn && this.#presentSince !== null && time - this.#presentSince > MERGE_GAP_S;
    if (this.state === 'show') {
      if (this.#absentSince === null || time - this.#absentSince < MIN_ABSENT_RUN_S) return;
      const since = this.#absenceStart(this.#absentSince);
      if (!this.#isBreak(since, time)) return;
      this.#openStart = nearest(since, this.#cutStarts) ?? since;
      this.state = 'break';
    } else if (this.state === 'break' && time - this.#openStart > MAX_BREAK_S) {
      this.state = 'lost';
    } else if (isBack) {
      if (this.state === 'break') this.#finishBreak(this.#presentSince ?? time);
      this.state = 'show';
    }
  }

  /** Returns the start of an absence. One that follows another closely is the same: trailers show the logo briefly. */
  #absenceStart(since: number): number {
    const last = this.#lastAbsence;
    return last !== null && since - last.end <= MERGE_GAP_S ? last.start : since;
  }

  #isBreak(since: number, time: number): boolean {
    const absence = time - since;
    if (absence >= OPEN_ON_LENGTH_S) return true;
    const scenes = this.#scenes.filter((scene) => scene >= since && scene < time).length;
    if ((scenes * 10) / Math.max(1, absence) < EVIDENCE_CUTS_PER_10S) return false;
    if (absence >= OPEN_ON_CUTS_S) return true;
    return absence >= OPEN_WITH_CUT_S && nearest(since, this.#cutStarts) !== null;
  }

  #finishBreak(backSince: number): void {
    const span = { start: this.#openStart, end: nearest(backSince, this.#cutEnds) ?? backSince };
    const trimmed = trimQuietEdges(span, this.#scenes, MIN_FINISHED_BREAK_S);
    if (trimmed.end - trimmed.start >= MIN_FINISHED_BREAK_S) this.#finished.push(trimmed);
    this.#lastAbsence = null;
  }
}
