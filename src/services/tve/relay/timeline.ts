/**
 * Gives a stream one continuous clock. The time stamps of adverts often begin anew. If those of the film continue less than a minute
 * after those of the last advert, ffmpeg takes the difference for lost reception, and the picture stands still for so long. And if a
 * network sends picture and sound separately, ffmpeg always reads the earlier of the two streams: adverts would be silent and the
 * picture would stand still afterwards, or the sound would be missing until the end of a recording.
 */
import { payloadStart, startsUnit, TS_PACKET } from '../../live/tsGop.js';
import { changePackets } from './packets.js';

export interface Timelines {
  video: Timeline | null;
  audio: Timeline | null;
}

export interface Segment {
  kind: keyof Timelines;
  number: number;
  /** The length of the segment, according to the playlist. */
  durationMs: number;
  /** True when the playlist announces that the segment has another clock than the one before it. */
  isNewClock: boolean;
}

/** What has been read of a stream. All times are in units of 1/90000 s. */
interface Timeline {
  /** The number of the newest segment. */
  newest: number;
  /** The time stamp with which the next segment should begin. */
  end: number;
  /** Each `offset` is added to the time stamps of segment number `from` and of those after it. Oldest first. */
  offsets: { from: number; offset: number }[];
}

const CLOCK = 90_000;
const FRAME = CLOCK / 25;
/** Time stamps have 33 bits. */
const RANGE = 2 ** 33;
/** If a segment begins this close to the end of the one before it, the network's clock has not changed. */
const EXACT = 2 * CLOCK;
/** The newest segments of picture and sound begin at most this far apart. */
const NEAR = 30 * CLOCK;
/** Lost segments leave a gap of at most this length. A longer one is a new clock. */
const LONGEST_GAP = 60 * CLOCK;

/** Yields a segment with its time stamps on the continuous clock. Sound without a transport stream stays as it is. */
export async function* onOneClock(
  timelines: Timelines,
  segment: Segment,
  data: AsyncIterable<Buffer>,
): AsyncGenerator<Buffer> {
  let offset: number | null = null;
  let end: number | null = null;
  yield* changePackets(data, (packets, packet) => {
    for (const at of stampsOf(packets, packet)) {
      const stamp = readStamp(packets, at);
      offset ??= offsetFor(timelines, segment, stamp);
      if (end === null || difference(stamp, end) > 0) end = stamp;
      if (offset !== 0) writeStamp(packets, at, stamp + offset);
    }
  });
  const own = timelines[segment.kind];
  // Playlists often round the length of a segment, or give the same one for all.
  if (own?.newest === segment.number && end !== null && offset !== null) own.end = end + offset + FRAME;
}

/** Returns what is added to the time stamps of a segment whose first one is `start`. */
function offsetFor(timelines: Timelines, segment: Segment, start: number): number {
  const { kind, number, durationMs, isNewClock } = segment;
  const own = timelines[kind];
  const other = timelines[kind === 'video' ? 'audio' : 'video'];
  if (own !== null && number <= own.newest)
    return own.offsets.findLast(({ from }) => from <= number)?.offset ?? 0; // for another recording or viewer
  const offset = own === null ? 0 : chooseOffset(own, other, start, isNewClock);
  const offsets = own?.offsets ?? [];
  if (offsets.at(-1)?.offset !== offset) offsets.push({ from: number, offset });
  timelines[kind] = { newest: number, end: start + offset + (durationMs / 1000) * CLOCK, offsets };
  return offset;
}

function chooseOffset(own: Timeline, other: Timeline | null, start: number, isNewClock: boolean): number {
  const current = own.offsets.at(-1)?.offset ?? 0;
  const gap = difference(start + current, own.end);
  if (Math.abs(gap) < EXACT) return current;
  // The other stream may have reached the new clock first. Picture and sound only fit with the same offset.
  const others = other?.offsets.at(-1)?.offset ?? current;
  if (other !== null && others !== current && Math.abs(difference(start + others, other.end)) < NEAR)
    return others;
  return gap > 0 && gap < LONGEST_GAP && !isNewClock ? current : own.end - start;
}

/** Returns the difference of two time stamps, which begin at 0 again after 26 hours. */
function difference(one: number, other: number): number {
  const ahead = modulo(one - other);
  return ahead < RANGE / 2 ? ahead : ahead - RANGE;
}

function modulo(stamp: number): number {
  return ((stamp % RANGE) + RANGE) % RANGE;
}

/** Returns the positions of the time stamps in a packet: when to present and when to decode a frame. */
function stampsOf(bytes: Buffer, packet: number): number[] {
  const unit = startsUnit(bytes, packet) ? payloadStart(bytes, packet) : null;
  const end = packet + TS_PACKET;
  if (unit === null || unit + 9 > end || bytes.readUIntBE(unit, 3) !== 1) return [];
  const stamps = [[], [], [unit + 9], [unit + 9, unit + 14]][bytes.readUInt8(unit + 7) >> 6] ?? [];
  return stamps.filter((at) => at + 5 <= end);
}

/** The 33 bits of a time stamp are stored in parts of 3, 15 and 15 bits, with a marker bit after each. */
function readStamp(bytes: Buffer, at: number): number {
  const high = (bytes.readUInt8(at) >> 1) & 7;
  return high * 2 ** 30 + (bytes.readUInt16BE(at + 1) >> 1) * 2 ** 15 + (bytes.readUInt16BE(at + 3) >> 1);
}

function writeStamp(bytes: Buffer, at: number, stamp: number): void {
  const rest = modulo(Math.round(stamp));
  bytes.writeUInt8((bytes.readUInt8(at) & 0xf1) | (Math.floor(rest / 2 ** 30) << 1), at);
  bytes.writeUInt16BE(((Math.floor(rest / 2 ** 15) & 0x7fff) << 1) | 1, at + 1);
  bytes.writeUInt16BE(((rest & 0x7fff) << 1) | 1, at + 3);
}
