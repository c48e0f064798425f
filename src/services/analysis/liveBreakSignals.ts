/**
 * Follows the commercial breaks of one live stream, picture by picture, without reading files or a clock. When the logo is
 * found, or gains a part, the last ten minutes are judged again, so that no break is missed.
 */
import type { RecentCuts } from './liveBreakSignals/detector.js';
import { OnlineBreakDetector } from './liveBreakSignals/detector.js';
import type { EdgeSample } from './liveBreakSignals/logo.js';
import { LiveLogo, OnlinePresence } from './liveBreakSignals/logo.js';
import type { LiveBreak, LiveBreaksBody, LiveBreaksState } from './liveBreaksBody.js';
import { breaksBody } from './liveBreaksBody.js';
import type { StreamWindow } from './liveTimeline.js';
import type { TimeSpan } from './markers.js';
import type { EdgeBits, LogoMask } from './stationLogo.js';
import { SAMPLE_INTERVAL_S } from './stationLogo.js';

export interface FollowerOptions {
  channel: string;
  /** The logo that the channel had before. */
  cachedMask: LogoMask | null;
  /** Called when the logo has been found, and when it has gained a part. */
  onMaskAdopted: (mask: LogoMask) => void;
}

/** Decides by one logo. */
interface Judge {
  presence: OnlinePresence;
  detector: OnlineBreakDetector;
}

/** When no newer picture has been analysed, the state is unknown. */
const STALE_AFTER_S = 30;
const LEARN_GIVE_UP_S = 1200;
const CUT_HISTORY_MARGIN_S = 30;

export class BreakFollower {
  readonly #options: FollowerOptions;
  readonly #logo: LiveLogo;
  /** Null while the logo is not known. */
  #judge: Judge | null = null;
  /** The breaks that are over, oldest first. */
  #finished: TimeSpan[] = [];
  /** Covers the same time as the logo's history. */
  readonly #cuts: RecentCuts = { starts: [], ends: [], scenes: [] };
  #frames = 0;

  constructor(options: FollowerOptions) {
    this.#options = options;
    this.#logo = new LiveLogo(options.cachedMask);
  }

  /** Adds a black or silent moment. */
  addCut({ start, end }: TimeSpan): void {
    this.#cuts.starts.push(start);
    this.#cuts.ends.push(end);
  }

  /** Scene changes and pictures that are already known are ignored: a new ffmpeg analyses old segments again. */
  addScene(time: number): void {
    if (time > (this.#cuts.scenes.at(-1) ?? -Infinity)) this.#cuts.scenes.push(time);
  }

  addFrame(time: number, bits: EdgeBits): void {
    if (time <= (this.#logo.history().at(-1)?.time ?? -Infinity)) return;
    this.#frames += 1;
    const sample = { time, bits };
    const mask = this.#logo.add(sample);
    const oldest = this.#logo.history()[0]?.time ?? time;
    this.#forgetCutsBefore(oldest - CUT_HISTORY_MARGIN_S);
    if (mask) this.#judgeAgain(mask, oldest);
    else if (this.#judge) this.#judgeNext(this.#judge, sample);
  }

  /** Forgets the breaks that ended before the stream's window. */
  prune(windowStart: number): void {
    this.#finished = this.#finished.filter(({ end }) => end >= windowStart);
  }

  /** `isAnalysing` is false while no new pictures arrive. */
  body(window: StreamWindow, isAnalysing: boolean): LiveBreaksBody {
    const { channel } = this.#options;
    const state = this.#state(window.edge, isAnalysing);
    const logo = this.#logo.mask !== null;
    const openSince = this.#judge?.detector.openSince ?? null;
    const breaks: LiveBreak[] = [...this.#finished];
    // When the newest pictures are not known, nobody can say whether a break is still on.
    if (openSince !== null && state !== 'unknown') breaks.push({ start: openSince, end: null });
    return breaksBody({ channel, state, logo, breaks, window });
  }

  #state(edge: number, isAnalysing: boolean): LiveBreaksState {
    if (!this.#judge) return this.#frames * SAMPLE_INTERVAL_S >= LEARN_GIVE_UP_S ? 'unknown' : 'learning';
    const { state, decidedThrough } = this.#judge.detector;
    if (!isAnalysing || decidedThrough === null || edge - decidedThrough > STALE_AFTER_S) return 'unknown';
    return state === 'lost' ? 'learning' : state;
  }

  #judgeAgain(mask: LogoMask, oldest: number): void {
    const { channel, onMaskAdopted } = this.#options;
    const what = this.#judge ? 'gained a part' : this.#logo.source;
    const seconds = Math.round(this.#frames * SAMPLE_INTERVAL_S);
    console.log(
      `[liveBreaks:${channel}] logo ${what} (${mask.parts.length} part(s)) after ${seconds}s of picture`,
    );
    onMaskAdopted(mask);
    this.#finished = this.#finished.filter(({ end }) => end < oldest); // the others are found again below
    this.#judge = { presence: new OnlinePresence(mask), detector: new OnlineBreakDetector(this.#cuts) };
    for (const sample of this.#logo.history()) this.#judgeSample(this.#judge, sample);
  }

  #judgeNext(judge: Judge, sample: EdgeSample): void {
    this.#judgeSample(judge, sample);
    if (judge.detector.state !== 'lost') return;
    console.warn(`[liveBreaks:${this.#options.channel}] logo gone for longer than a break — relearning`);
    this.#judge = null;
    this.#logo.forget();
  }

  #judgeSample({ presence, detector }: Judge, { time, bits }: EdgeSample): void {
    const isOn = presence.push(bits);
    const finished = isOn === null ? null : detector.push(time, isOn);
    if (finished) this.#finished.push(finished);
  }

  #forgetCutsBefore(time: number): void {
    const { starts, ends, scenes } = this.#cuts;
    for (const times of [starts, ends, scenes]) while ((times[0] ?? time) < time) times.shift();
  }
}
