/**
 * Learns a station's logo from small gray pictures. A station shows its logo during programmes and hides it during
 * commercials, so the edges of the logo stay in place while the rest of the picture changes.
 */

/** Every picture has this size, with one byte of brightness per pixel. Pixel (x, y) has the index y * FRAME_W + x. */
export const FRAME_W = 320;
export const FRAME_H = 180;
export const FRAME_BYTES = FRAME_W * FRAME_H;
export const SAMPLE_INTERVAL_S = 0.5;

/** One bit for each pixel, the lowest bit of a byte first. A set bit is an edge. */
export type EdgeBits = Uint8Array;
export const EDGE_BITS_BYTES = FRAME_BYTES / 8;

/** In pixels. `x1` and `y1` are the first column and row outside. */
export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** One connected graphic of a logo. It is stored in a file under these names. */
export interface LogoPart {
  /** The indices of the pixels that are edges. */
  pixels: number[];
  /** The indices of all other pixels in the box. */
  background: number[];
  box: Box;
  /** The average share of pictures in which a pixel of the part was an edge. */
  stability: number;
}

/** A logo with at least one part, the best one first. */
export interface LogoMask {
  w: number;
  h: number;
  parts: LogoPart[];
}

/** In how many of the counted pictures each pixel was an edge. */
export interface EdgeCounts {
  readonly frames: number;
  readonly counts: Uint16Array;
}

/** The outermost pixels are left out, because the border of many broadcasts has an edge that never moves. */
const BORDER_PX = 4;
const REGION: Box = { x0: BORDER_PX, y0: BORDER_PX, x1: FRAME_W - BORDER_PX, y1: FRAME_H - BORDER_PX };
/** High enough to ignore the block noise of MPEG-2, and low enough to see a translucent logo. */
const EDGE_THRESHOLD = 18;

const MIN_LEARN_FRAMES = 60;
/** A pixel of a logo is an edge in at least this share of the pictures. */
const LOGO_STABLE_FRAC = 0.45;
const MIN_PART_STABILITY = 0.58;
const LOGO_MIN_PIXELS = 30;
const MAX_PART_W = 0.6 * FRAME_W;
const MAX_PART_H = 0.3 * FRAME_H;
/** Longer straight lines are the borders of the picture, not a logo. */
const LINE_RUN_X = 0.25 * FRAME_W;
const LINE_RUN_Y = 0.4 * FRAME_H;
/** Joins the separate strokes of one graphic. */
const JOIN_RADIUS = 2;
/** How much less stable than the best graphic another one may be. */
const PART_STABILITY_MARGIN = 0.08;
const MAX_PARTS_PER_WINDOW = 2;
const BOX_PAD = 2;

/** A window is longer than a commercial break, so it always contains some of the programme. */
const LEARN_WINDOW_S = 300;
const WINDOW_FRAMES = LEARN_WINDOW_S / SAMPLE_INTERVAL_S;
const MAX_FRAMES = 65_535; // the counters have 16 bits
export const MAX_PARTS = 6;
/** Boxes that share more of their area than this show the same graphic. */
const SAME_GRAPHIC_IOU = 0.3;

/** Finds the edges of a gray picture. */
export function packedEdges(frame: Uint8Array): EdgeBits {
  const bits = new Uint8Array(EDGE_BITS_BYTES);
  for (let y = REGION.y0; y < REGION.y1; y += 1) {
    for (let i = y * FRAME_W + REGION.x0; i < y * FRAME_W + REGION.x1; i += 1) {
      const across = (frame[i + 1] ?? 0) - (frame[i - 1] ?? 0);
      const down = (frame[i + FRAME_W] ?? 0) - (frame[i - FRAME_W] ?? 0);
      if (Math.abs(across) + Math.abs(down) >= EDGE_THRESHOLD)
        bits[i >> 3] = (bits[i >> 3] ?? 0) | (1 << (i & 7));
    }
  }
  return bits;
}

export function isEdge(bits: EdgeBits, pixel: number): boolean {
  return (((bits[pixel >> 3] ?? 0) >> (pixel & 7)) & 1) === 1;
}

/** Adds `step` to the count of every pixel that is an edge. */
export function countEdges(counts: Uint16Array, bits: EdgeBits, step: 1 | -1): void {
  for (let byte = 0; byte < bits.length; byte += 1) {
    for (let rest = bits[byte] ?? 0, i = byte * 8; rest !== 0; rest >>= 1, i += 1)
      if (rest & 1) counts[i] = (counts[i] ?? 0) + step;
  }
}

export class EdgeAccumulator implements EdgeCounts {
  frames = 0;
  readonly counts = new Uint16Array(FRAME_BYTES);

  /** After 65,535 pictures, which is nine hours, further ones are ignored. */
  add(bits: EdgeBits): void {
    if (this.frames === MAX_FRAMES) return;
    countEdges(this.counts, bits, 1);
    this.frames += 1;
  }
}

/** Finds up to two graphics that stayed in place in most of the counted pictures, the best one first. */
export function learnParts({ frames, counts }: EdgeCounts): LogoPart[] {
  if (frames < MIN_LEARN_FRAMES) return [];
  const stable = stablePixels(counts, Math.ceil(frames * LOGO_STABLE_FRAC));
  removeLines(stable);
  const found = connectedPixels(stable)
    .map((pixels) => {
      const edges = pixels.reduce((sum, pixel) => sum + (counts[pixel] ?? 0), 0);
      return { pixels, box: boxAround(pixels), stability: edges / pixels.length / frames };
    })
    .filter(
      ({ pixels, box, stability }) =>
        pixels.length >= LOGO_MIN_PIXELS &&
        box.x1 - box.x0 <= MAX_PART_W &&
        box.y1 - box.y0 <= MAX_PART_H &&
        stability >= MIN_PART_STABILITY,
    )
    .sort((a, b) => b.stability - a.stability || b.pixels.length - a.pixels.length);
  const least = (found[0]?.stability ?? 0) - PART_STABILITY_MARGIN;
  return found
    .filter(({ stability }) => stability >= least)
    .slice(0, MAX_PARTS_PER_WINDOW)
    .map((part) => {
      const box = padded(part.box);
      return { ...part, box, background: otherPixels(box, part.pixels) };
    });
}

/** Returns the parts of `found` that are no graphic of `known`. */
export function newParts(known: readonly LogoPart[], found: readonly LogoPart[]): LogoPart[] {
  return found.filter(({ box }) => known.every((part) => boxIoU(part.box, box) <= SAME_GRAPHIC_IOU));
}

/** Learns the logo of a whole recording. Some logos are only shown in a part of it, so each window is learned, too. */
export class LogoLearner {
  readonly #global = new EdgeAccumulator();
  #window = new EdgeAccumulator();
  readonly #windowParts: LogoPart[] = [];

  add(bits: EdgeBits): void {
    this.#global.add(bits);
    this.#window.add(bits);
    if (this.#window.frames === WINDOW_FRAMES) this.#closeWindow();
  }

  /** Returns null when there is no logo. */
  finish(): LogoMask | null {
    this.#closeWindow();
    const windowParts = this.#windowParts.toSorted((a, b) => b.stability - a.stability);
    const parts: LogoPart[] = [];
    for (const part of [...learnParts(this.#global), ...windowParts]) parts.push(...newParts(parts, [part]));
    return parts.length > 0 ? { w: FRAME_W, h: FRAME_H, parts: parts.slice(0, MAX_PARTS) } : null;
  }

  #closeWindow(): void {
    if (this.#window.frames >= WINDOW_FRAMES / 2) this.#windowParts.push(...learnParts(this.#window));
    this.#window = new EdgeAccumulator();
  }
}

/** Returns the area that two boxes share as a fraction of the area that they cover together. */
function boxIoU(a: Box, b: Box): number {
  const area = ({ x0, y0, x1, y1 }: Box) => Math.max(0, x1 - x0) * Math.max(0, y1 - y0);
  const shared = area({
    x0: Math.max(a.x0, b.x0),
    y0: Math.max(a.y0, b.y0),
    x1: Math.min(a.x1, b.x1),
    y1: Math.min(a.y1, b.y1),
  });
  return shared / (area(a) + area(b) - shared || 1);
}

function stablePixels(counts: Uint16Array, need: number): Uint8Array {
  const stable = new Uint8Array(FRAME_BYTES);
  for (let y = REGION.y0; y < REGION.y1; y += 1)
    for (let i = y * FRAME_W + REGION.x0; i < y * FRAME_W + REGION.x1; i += 1)
      if ((counts[i] ?? 0) >= need) stable[i] = 1;
  return stable;
}

function removeLines(stable: Uint8Array): void {
  for (let y = REGION.y0; y < REGION.y1; y += 1) removeLongRuns(stable, y * FRAME_W, 1, FRAME_W, LINE_RUN_X);
  for (let x = REGION.x0; x < REGION.x1; x += 1) removeLongRuns(stable, x, FRAME_W, FRAME_H, LINE_RUN_Y);
}

/** Clears the runs of at least `limit` set pixels in one row or column. */
function removeLongRuns(
  stable: Uint8Array,
  first: number,
  step: number,
  length: number,
  limit: number,
): void {
  let run = 0;
  for (let at = 0; at <= length; at += 1) {
    if (at < length && stable[first + at * step] === 1) {
      run += 1;
      continue;
    }
    if (run >= limit) for (let back = 1; back <= run; back += 1) stable[first + (at - back) * step] = 0;
    run = 0;
  }
}

/** Groups the stable pixels that belong together, even if small gaps lie between them. */
function connectedPixels(stable: Uint8Array): number[][] {
  const grown = new Uint8Array(FRAME_BYTES);
  stable.forEach((isStable, i) => {
    if (isStable === 0) return;
    for (const near of neighbours(i, JOIN_RADIUS)) grown[near] = 1;
  });
  const groups: number[][] = [];
  grown.forEach((_, start) => {
    if (grown[start] === 0) return;
    const group: number[] = [];
    const open = [start];
    grown[start] = 0;
    for (let pixel = open.pop(); pixel !== undefined; pixel = open.pop()) {
      if (stable[pixel] === 1) group.push(pixel);
      for (const near of neighbours(pixel, 1)) {
        if (grown[near] === 0) continue;
        grown[near] = 0;
        open.push(near);
      }
    }
    groups.push(group);
  });
  return groups;
}

/** Returns the pixels of a square around a pixel, without those outside the region. */
function neighbours(pixel: number, radius: number): number[] {
  const [x, y] = [pixel % FRAME_W, Math.floor(pixel / FRAME_W)];
  return pixelsIn(withinRegion({ x0: x - radius, y0: y - radius, x1: x + radius + 1, y1: y + radius + 1 }));
}

function boxAround(pixels: readonly number[]): Box {
  const box = { x0: FRAME_W, y0: FRAME_H, x1: 0, y1: 0 };
  for (const pixel of pixels) {
    const [x, y] = [pixel % FRAME_W, Math.floor(pixel / FRAME_W)];
    box.x0 = Math.min(box.x0, x);
    box.y0 = Math.min(box.y0, y);
    box.x1 = Math.max(box.x1, x + 1);
    box.y1 = Math.max(box.y1, y + 1);
  }
  return box;
}

function padded({ x0, y0, x1, y1 }: Box): Box {
  return withinRegion({ x0: x0 - BOX_PAD, y0: y0 - BOX_PAD, x1: x1 + BOX_PAD, y1: y1 + BOX_PAD });
}

function withinRegion({ x0, y0, x1, y1 }: Box): Box {
  return {
    x0: Math.max(REGION.x0, x0),
    y0: Math.max(REGION.y0, y0),
    x1: Math.min(REGION.x1, x1),
    y1: Math.min(REGION.y1, y1),
  };
}

function otherPixels(box: Box, pixels: readonly number[]): number[] {
  const known = new Set(pixels);
  return pixelsIn(box).filter((pixel) => !known.has(pixel));
}

function pixelsIn({ x0, y0, x1, y1 }: Box): number[] {
  const pixels: number[] = [];
  for (let y = y0; y < y1; y += 1) for (let x = x0; x < x1; x += 1) pixels.push(y * FRAME_W + x);
  return pixels;
}
