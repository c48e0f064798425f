/**
 * Describes sound by one 32-bit word for every 93 ms, and finds what two such descriptions have in common. Most bits of
 * a word stay the same when the sound is encoded again or is louder. This is the Haitsma-Kalker audio fingerprint.
 */
import { mapInTurns } from '../../util/mapInTurns.js';

export const SAMPLE_RATE = 5512;
/** Each word describes this many samples, and begins `HOP` samples after the one before. */
const FRAME = 2048;
const HOP = 512;
/** The time between two words. */
export const SEC_PER_FRAME = HOP / SAMPLE_RATE;

const BANDS = 33;
const BAND_LO_HZ = 300;
const BAND_HI_HZ = 2000;

const MIN_FRAMES = 86; // about 8 s
/** The share of wrong bits below which two stretches are the same sound. */
const MAX_BER = 0.33;
/** How many shifts between the two sequences are examined. */
const MAX_OFFSETS = 150;
/** Common words would otherwise take most of the time. */
const MAX_POSITIONS_PER_WORD = 20;
/** The share of wrong bits is averaged over this many words on either side. */
const SMOOTH_RADIUS = 10;
/** Stretches with a shorter gap in between are one. */
const JOIN_GAP = 16;

/** A stretch that two sequences have in common. The ends are exclusive. */
export interface MatchRun {
  aStart: number;
  aEnd: number;
  bStart: number;
  bEnd: number;
}

const hannWindow = Float64Array.from(
  { length: FRAME },
  (_, i) => 0.5 - 0.5 * Math.cos((2 * Math.PI * i) / (FRAME - 1)),
);
const bandEdges = Array.from({ length: BANDS + 1 }, (_, band) =>
  Math.round((BAND_LO_HZ * (BAND_HI_HZ / BAND_LO_HZ) ** (band / BANDS) * FRAME) / SAMPLE_RATE),
);
const cosines = Float64Array.from({ length: FRAME / 2 }, (_, i) => Math.cos((2 * Math.PI * i) / FRAME));
const sines = Float64Array.from({ length: FRAME / 2 }, (_, i) => -Math.sin((2 * Math.PI * i) / FRAME));

/** Takes mono sound at `SAMPLE_RATE` in parts of any length. */
export class Fingerprinter {
  readonly #words: number[] = [];
  readonly #re = new Float64Array(FRAME);
  readonly #im = new Float64Array(FRAME);
  #rest = new Int16Array();
  #lastBands: Float64Array | null = null;

  push(samples: Int16Array): void {
    const all = new Int16Array(this.#rest.length + samples.length);
    all.set(this.#rest);
    all.set(samples, this.#rest.length);
    let at = 0;
    for (; at + FRAME + HOP <= all.length; at += HOP)
      this.#words.push(this.#wordOf(all.subarray(at, at + FRAME)));
    this.#rest = all.slice(at);
  }

  words(): Uint32Array {
    return Uint32Array.from(this.#words);
  }

  /** Each bit tells whether the difference between two neighbouring bands has grown since the last frame. */
  #wordOf(samples: Int16Array): number {
    const bands = this.#bandsOf(samples);
    const last = this.#lastBands ?? bands;
    this.#lastBands = bands;
    let word = 0;
    for (let band = 0; band < BANDS - 1; band += 1) {
      const now = (bands[band] ?? 0) - (bands[band + 1] ?? 0);
      const before = (last[band] ?? 0) - (last[band + 1] ?? 0);
      if (now - before > 0) word |= 1 << band;
    }
    return word >>> 0;
  }

  #bandsOf(samples: Int16Array): Float64Array {
    const [re, im] = [this.#re, this.#im];
    for (let i = 0; i < FRAME; i += 1) re[i] = (samples[i] ?? 0) * (hannWindow[i] ?? 0);
    im.fill(0);
    transform(re, im);
    const bands = new Float64Array(BANDS);
    for (let band = 0; band < BANDS; band += 1) {
      let energy = 0;
      for (let bin = bandEdges[band] ?? 0; bin < (bandEdges[band + 1] ?? 0); bin += 1)
        energy += (re[bin] ?? 0) ** 2 + (im[bin] ?? 0) ** 2;
      bands[band] = energy;
    }
    return bands;
  }
}

/** Finds the stretches of at least `minFrames` words that two sequences have in common, wherever they are. */
export async function matchRuns(a: Uint32Array, b: Uint32Array, minFrames = MIN_FRAMES): Promise<MatchRun[]> {
  if (a.length < minFrames || b.length < minFrames) return [];
  const runs = await mapInTurns(likelyOffsets(a, b), (offset) => runsAtOffset(a, b, offset, minFrames));
  const found = runs.flat().sort((one, other) => lengthOf(other) - lengthOf(one));
  const kept: MatchRun[] = [];
  for (const run of found) {
    const half = lengthOf(run) / 2;
    const isKnown = kept.some(
      (longer) =>
        overlap(run.aStart, run.aEnd, longer.aStart, longer.aEnd) > half &&
        overlap(run.bStart, run.bEnd, longer.bStart, longer.bEnd) > half,
    );
    if (!isKnown) kept.push(run);
  }
  return kept.sort((one, other) => one.aStart - other.aStart);
}

/** Returns the length that the spans from a0 to a1 and from b0 to b1 have in common. */
export function overlap(a0: number, a1: number, b0: number, b1: number): number {
  return Math.max(0, Math.min(a1, b1) - Math.max(a0, b0));
}

/** Returns the words as base64 text. */
export function encodeHashes(words: Uint32Array): string {
  const bytes = Buffer.alloc(words.length * 4);
  words.forEach((word, i) => void bytes.writeUInt32LE(word, i * 4));
  return bytes.toString('base64');
}

export function decodeHashes(text: string): Uint32Array {
  const bytes = Buffer.from(text, 'base64');
  return Uint32Array.from({ length: Math.floor(bytes.length / 4) }, (_, i) => bytes.readUInt32LE(i * 4));
}

/** The fast Fourier transform, in place. Its loops create no arrays, which would make it half as fast. */
function transform(re: Float64Array, im: Float64Array): void {
  for (let i = 1, j = 0; i < FRAME; i += 1) {
    let bit = FRAME >> 1;
    for (; j & bit; bit >>= 1) j ^= bit;
    j ^= bit;
    if (i >= j) continue;
    const x = re[i] ?? 0;
    const y = im[i] ?? 0;
    re[i] = re[j] ?? 0;
    im[i] = im[j] ?? 0;
    re[j] = x;
    im[j] = y;
  }
  for (let half = 1; half < FRAME; half *= 2) {
    const step = FRAME / 2 / half;
    for (let start = 0; start < FRAME; start += 2 * half) {
      for (let k = 0; k < half; k += 1) {
        const upper = start + k;
        const lower = upper + half;
        const cos = cosines[k * step] ?? 0;
        const sin = sines[k * step] ?? 0;
        const x = (re[lower] ?? 0) * cos - (im[lower] ?? 0) * sin;
        const y = (re[lower] ?? 0) * sin + (im[lower] ?? 0) * cos;
        re[lower] = (re[upper] ?? 0) - x;
        im[lower] = (im[upper] ?? 0) - y;
        re[upper] = (re[upper] ?? 0) + x;
        im[upper] = (im[upper] ?? 0) + y;
      }
    }
  }
}

/** Returns the shifts at which most words of the two sequences are equal. */
function likelyOffsets(a: Uint32Array, b: Uint32Array): number[] {
  const positions = new Map<number, number[]>();
  b.forEach((word, j) => {
    if (word === 0) return; // silence
    const known = positions.get(word);
    if (!known) positions.set(word, [j]);
    else if (known.length < MAX_POSITIONS_PER_WORD) known.push(j);
  });
  const votes = new Map<number, number>();
  a.forEach((word, i) => {
    for (const j of positions.get(word) ?? []) votes.set(j - i, (votes.get(j - i) ?? 0) + 1);
  });
  return [...votes]
    .filter(([, count]) => count >= 2)
    .sort(([, one], [, other]) => other - one)
    .slice(0, MAX_OFFSETS)
    .map(([offset]) => offset);
}

function runsAtOffset(a: Uint32Array, b: Uint32Array, offset: number, minFrames: number): MatchRun[] {
  const first = Math.max(0, -offset);
  const count = Math.min(a.length, b.length - offset) - first;
  if (count < minFrames) return [];
  /** The number of wrong bits before each position. */
  const wrongBits = new Uint32Array(count + 1);
  for (let k = 0; k < count; k += 1) {
    const difference = (a[first + k] ?? 0) ^ (b[first + k + offset] ?? 0);
    wrongBits[k + 1] = (wrongBits[k] ?? 0) + bitCount(difference);
  }
  const runs: { start: number; end: number }[] = [];
  for (let k = 0; k < count; k += 1) {
    const [from, to] = [Math.max(0, k - SMOOTH_RADIUS), Math.min(count, k + SMOOTH_RADIUS + 1)];
    const errorRate = ((wrongBits[to] ?? 0) - (wrongBits[from] ?? 0)) / 32 / (to - from);
    if (errorRate >= MAX_BER) continue;
    const run = runs.at(-1);
    if (run && k - run.end <= JOIN_GAP) run.end = k + 1;
    else runs.push({ start: k, end: k + 1 });
  }
  return runs
    .filter(({ start, end }) => end - start >= minFrames)
    .map(({ start, end }) => ({
      aStart: first + start,
      aEnd: first + end,
      bStart: first + start + offset,
      bEnd: first + end + offset,
    }));
}

function lengthOf({ aStart, aEnd }: MatchRun): number {
  return aEnd - aStart;
}

function bitCount(word: number): number {
  let count = word - ((word >>> 1) & 0x55555555);
  count = (count & 0x33333333) + ((count >>> 2) & 0x33333333);
  return (((count + (count >>> 4)) & 0x0f0f0f0f) * 0x01010101) >>> 24;
}
