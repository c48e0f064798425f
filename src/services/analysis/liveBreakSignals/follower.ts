/**
 * Follows the commercial breaks of one stream. When the logo is found, or gains a part, the last ten minutes are judged
 * again, so that no break is missed.
 */
import type { TimeSpan } from '../markers.js';
import type { EdgeBits, LogoMask } from '../stationLogo.js';
import { SAMPLE_INTERVAL_S } from '../stationLogo.js';
import type { LiveBreaksState } from './body.js';
import type { LiveBreak } from './detector.js';
import { OnlineBreakDetector } from './detector.js';
import { LiveLogo, OnlinePresence } from './logo.js';

export interface FollowerOptions {
  /** For the log. */
  channel: string;
  /** The logo that the channel had before. */
  cachedMask: LogoMask | null;
  /** Called when the logo has been found, and when it has gained a part. */
  onMaskAdopted: (mask: LogoMask) => void;
}

/** A scene change, or a black or silent moment. */
type Cut = { at: number } | { at: number; span: TimeSpan };

interface Judge {
  presence: OnlinePresence;
  detector: OnlineBreakDetector;
}

/** When no newer picture has been analysed, the state is unknown. */
const STALE_AFTER_S = 30;
const LEARN_GIVE_UP_S = 1200;
const CUT_HISTORY_MARGIN_S = 30;
const REPLAY_MARGIN_S = 10;

export class BreakFollower {
  readonly #options: FollowerOptions;
  readonly #logo: LiveLogo;
  /** Null while the logo is not known. */
  #judge: Judge | null = null;
  /** The breaks that earlier detectors have found. */
  #archived: TimeSpan[] = [];
  /** The times of the pictures in the logo's history. */
  #times: number[] = [];
  #cuts: Cut[] = [];
  #frames = 0;

  constructor(options: FollowerOptions) {
    this.#options = options;
    this.#logo = new LiveLogo(options.cachedMask);
  }

  addCut(span: TimeSpan): void {
    this.#cuts.push({ at: span.start, span });
    this.#judge?.detector.addCut(span);
  }

  addScene(at: number): void {
    this.#cuts.push({ at });
    this.#judge?.detector.addScene(at);
  }

  addFrame(time: number, bits: EdgeBits): void {
    this.#frames += 1;
    this.#times.push(time);
    const mask = this.#logo.add(bits);
    if (this.#times.length > this.#logo.history().length) this.#times.shift();
    const oldest = this.#times[0] ?? time;
    this.#cuts = this.#cuts.filter(({ at }) => at >= oldest - CUT_HISTORY_MARGIN_S);
    if (mask) this.#judgeAgain(mask, oldest);
    else if (this.#judge) this.#judgeFrame(this.#judge, time, bits);
  }

  /** Forgets the breaks that ended before the stream's window. */
  prune(windowStart: number): void {
    this.#judge?.detector.prune(windowStart);
    this.#archived = this.#archived.filter(({ end }) => end >= windowStart);
  }

  get hasLogo(): boolean {
    return this.#logo.mask !== null;
  }

  /** `edge` is the time of the stream's newest picture. */
  state(edge: number): LiveBreaksState {
    if (!this.#judge) return this.#frames * SAMPLE_INTERVAL_S >= LEARN_GIVE_UP_S ? 'unknown' : 'learning';
    const { state, decidedThrough } = this.#judge.detector;
    if (decidedThrough === null || edge - decidedThrough > STALE_AFTER_S) return 'unknown';
    return state === 'lost' ? 'learning' : state;
  }

  breaks(): LiveBreak[] {
    return [...this.#archived, ...(this.#judge?.detector.breaks() ?? [])];
  }

  #judgeAgain(mask: LogoMask, oldest: number): void {
    const { channel, onMaskAdopted } = this.#options;
    const what = this.#judge ? 'gained a part' : this.#logo.source;
    const seconds = Math.round(this.#frames * SAMPLE_INTERVAL_S);
    console.log(
      `[liveBreaks:${channel}] logo ${what} (${mask.parts.length} part(s)) after ${seconds}s of picture`,
    );
    onMaskAdopted(mask);
    this.#archive();
    this.#archived = this.#archived.filter(({ end }) => end < oldest); // the others are found again below
    const judge: Judge = { presence: new OnlinePresence(mask), detector: new OnlineBreakDetector() };
    for (const cut of this.#cuts) {
      if (cut.at < oldest - REPLAY_MARGIN_S) continue;
      if ('span' in cut) judge.detector.addCut(cut.span);
      else judge.detector.addScene(cut.at);
    }
    this.#logo.history().forEach((bits, i) => {
      const isOn = judge.presence.push(bits);
      if (isOn !== null) judge.detector.push(this.#times[i] ?? oldest, isOn);
    });
    this.#judge = judge;
  }

  #judgeFrame({ presence, detector }: Judge, time: number, bits: EdgeBits): void {
    const isOn = presence.push(bits);
    if (isOn === null) return;
    detector.push(time, isOn);
    if (detector.state !== 'lost') return;
    console.warn(`[liveBreaks:${this.#options.channel}] logo gone for longer than a break — relearning`);
    this.#archive();
    this.#judge = null;
    this.#logo.forget();
  }

  #archive(): void {
    this.#archived.push(...(this.#judge?.detector.finished() ?? []));
  }
}
