/** Reads what ffmpeg's detection filters print to standard error, line by line. */
import type { TimeSpan } from './markers.js';

const NUMBER = String.raw`(-?\d+(?:\.\d+)?)`;
const LOUDNESS = new RegExp(String.raw`^\s*I:\s*${NUMBER}\s*LUFS`);
const SCENE = /lavfi\.scd\.score:\s*[\d.]+,\s*lavfi\.scd\.time:\s*(\d+(?:\.\d+)?)/;
const BLACK = /black_start:\s*(\d+(?:\.\d+)?)\s+black_end:\s*(\d+(?:\.\d+)?)/g;
const SILENCE = new RegExp(String.raw`silence_(start|end):\s*${NUMBER}`);

/** All times are in seconds. Users may remove entries that they have handled. */
export class StderrSignals {
  readonly black: TimeSpan[] = [];
  readonly silence: TimeSpan[] = [];
  readonly scenes: number[] = [];
  /** The times of the pictures on standard output, in the same order. */
  readonly frameTimes: number[] = [];
  /** The loudness of the whole file. */
  integratedLufs: number | null = null;
  #isLoudnessNext = false;
  #silentSince: number | null = null;

  push(line: string): void {
    if (line.includes('Integrated loudness:')) {
      this.#isLoudnessNext = true;
      return;
    }
    const loudness = this.#isLoudnessNext ? LOUDNESS.exec(line) : null;
    if (loudness) {
      // The filter prints an empty summary when it starts. The last one counts.
      this.integratedLufs = Number(loudness[1]);
      this.#isLoudnessNext = false;
      return;
    }
    const frame = /pts_time:([\d.-]+)/.exec(line);
    if (frame) {
      this.frameTimes.push(Number(frame[1]));
      return;
    }
    const scene = SCENE.exec(line);
    if (scene) this.scenes.push(Number(scene[1]));
    else if (line.includes('black_start')) this.black.push(...parseBlackIntervals(line));
    else this.#readSilence(line);
  }

  #readSilence(line: string): void {
    const [, edge, time] = SILENCE.exec(line) ?? [];
    if (edge === 'start') this.#silentSince = Math.max(0, Number(time));
    if (edge !== 'end' || this.#silentSince === null || Number(time) <= this.#silentSince) return;
    this.silence.push({ start: this.#silentSince, end: Number(time) });
    this.#silentSince = null;
  }
}

function parseBlackIntervals(line: string): TimeSpan[] {
  return [...line.matchAll(BLACK)]
    .map(([, start, end]) => ({ start: Number(start), end: Number(end) }))
    .filter(({ start, end }) => end > start);
}
