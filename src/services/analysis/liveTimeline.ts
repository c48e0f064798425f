/**
 * Places the segments of a live stream, and what ffmpeg finds in them, on one clock. The clock starts with the first
 * known segment and adds up the lengths of the segments, so it does not depend on when they are analysed.
 */
import { firstSegmentNumber } from '../../util/firstSegmentNumber.js';

export interface PlaylistSegment {
  seq: number;
  /** Relative to the playlist's folder. */
  uri: string;
  /** In seconds. */
  duration: number;
}

/** The times of the oldest and the newest picture that viewers can watch, on the live clock. */
export interface StreamWindow {
  start: number;
  edge: number;
}

/** MPEG-TS time stamps count 90,000 ticks a second in 33 bits, and then start again from zero. */
const PTS_TICKS_PER_S = 90_000;
const PTS_WRAP_S = 2 ** 33 / PTS_TICKS_PER_S;
/** How many segments stay known after they have left the playlist, because their pictures may still arrive. */
const KEPT_SEGMENTS = 60;
const MAX_FED = 64;
/** No segment is longer. A time stamp further away belongs to another run of the stream. */
export const MAX_SEGMENT_S = 30;
const PACKET = 188;
const SYNC_BYTE = 0x47;

/** The length of a segment, and its address some lines below. */
const SEGMENT = /^#EXTINF:([\d.]+).*\s+(?:#(?!EXTINF).*\s+)*?([^#\s].*)$/gm;

/** Returns the segments of a media playlist as ffmpeg writes it; null when the text is none. */
export function parseMediaPlaylist(text: string): PlaylistSegment[] | null {
  if (!text.startsWith('#EXTM3U')) return null;
  const first = firstSegmentNumber(text);
  return Array.from(text.matchAll(SEGMENT), ([, duration, uri = ''], i) => ({
    seq: first + i,
    uri,
    duration: Number(duration),
  }));
}

export class LiveTimeline {
  readonly #placed = new Map<number, { start: number; end: number }>();
  #newest: number | null = null;
  #window: { first: number; last: number } | null = null;

  /** Places the segments that are new. Each starts where the one before it ended, even if numbers are missing. */
  observe(segments: readonly PlaylistSegment[]): void {
    const [oldest, latest] = [segments[0], segments.at(-1)];
    if (!oldest || !latest) return;
    for (const { seq, duration } of segments) {
      if (this.#newest !== null && seq <= this.#newest) continue;
      const start = this.#newest === null ? 0 : (this.#placed.get(this.#newest)?.end ?? 0);
      this.#placed.set(seq, { start, end: start + duration });
      this.#newest = seq;
    }
    this.#window = { first: oldest.seq, last: latest.seq };
    for (const seq of this.#placed.keys()) if (seq < oldest.seq - KEPT_SEGMENTS) this.#placed.delete(seq);
  }

  segmentStart(seq: number): number | null {
    return this.#placed.get(seq)?.start ?? null;
  }

  /** Returns the window of the last observed playlist; null when its segments could not be placed. */
  window(): StreamWindow | null {
    const first = this.#window && this.#placed.get(this.#window.first);
    const last = this.#window && this.#placed.get(this.#window.last);
    return first && last ? { start: first.start, edge: last.end } : null;
  }
}

/** Returns by how many seconds time stamp `a` is later than `b`, even if the counter has started again in between. */
export function wrapDelta(a: number, b: number): number {
  const delta = (a - b) % PTS_WRAP_S;
  if (delta > PTS_WRAP_S / 2) return delta - PTS_WRAP_S;
  return delta < -PTS_WRAP_S / 2 ? delta + PTS_WRAP_S : delta;
}

/** Turns time stamps into times on the clock. */
export class PtsMapper {
  /** The last segments that ffmpeg was given, newest first. */
  #fed: { pts: number; start: number }[] = [];

  /** `pts` is the time stamp of the segment's first picture, and `start` its time on the clock. */
  add(pts: number, start: number): void {
    this.#fed = [{ pts, start }, ...this.#fed].slice(0, MAX_FED);
  }

  /** Returns null for a time stamp that belongs to none of the last segments. */
  map(pts: number): number | null {
    for (const segment of this.#fed) {
      const delta = wrapDelta(pts, segment.pts);
      if (delta >= -0.05 && delta < MAX_SEGMENT_S) return segment.start + Math.max(0, delta);
    }
    return null;
  }
}

/** Returns the time stamp of the first displayed picture in a transport stream, in seconds, or null. */
export function tsFirstVideoPts(data: Buffer): number | null {
  let lowest: number | null = null;
  for (let at = nextPacket(data, 0); at !== null; at = nextPacket(data, at + PACKET)) {
    const pts = videoPts(data.subarray(at, at + PACKET));
    if (pts !== null && (lowest === null || wrapDelta(pts, lowest) < 0)) lowest = pts;
  }
  return lowest;
}

/** Returns the offset of the next whole packet. After damaged data, two packets in a row are needed to find it. */
function nextPacket(data: Buffer, from: number): number | null {
  if (from + PACKET > data.length) return null;
  if (data[from] === SYNC_BYTE) return from;
  for (let at = from + 1; at + PACKET < data.length; at += 1)
    if (data[at] === SYNC_BYTE && data[at + PACKET] === SYNC_BYTE) return at;
  return null;
}

function videoPts(packet: Buffer): number | null {
  const startsUnit = (packet.readUInt8(1) & 0x40) !== 0;
  const content = (packet.readUInt8(3) >> 4) & 3; // 1: only a payload; 3: other fields and a payload
  if (!startsUnit || (content !== 1 && content !== 3)) return null;
  const unit = packet.subarray(content === 1 ? 4 : 5 + packet.readUInt8(4));
  if (unit.length < 14 || unit.readUIntBE(0, 3) !== 1) return null;
  const isVideo = (unit.readUInt8(3) & 0xf0) === 0xe0;
  const hasPts = (unit.readUInt8(7) & 0x80) !== 0;
  if (!isVideo || !hasPts) return null;
  const [high, middle, low] = [
    unit.readUInt8(9) >> 1,
    unit.readUInt16BE(10) >> 1,
    unit.readUInt16BE(12) >> 1,
  ];
  return ((high & 7) * 2 ** 30 + middle * 2 ** 15 + low) / PTS_TICKS_PER_S;
}
