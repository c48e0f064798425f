/** Repeats the transport stream of a programme endlessly, with continuous time stamps. */

const PACKET = 188;
const CLOCK = 90_000;

export class Broadcast {
  readonly #data: Buffer;
  readonly #loopTicks: number;
  /** The time of each clock reference, in ticks since the start of the loop. */
  readonly #marks: { at: number; offset: number }[] = [];
  /** How far the continuity counter of each stream advances in one loop. */
  readonly #payloads = new Map<number, number>();

  constructor(data: Buffer, loopSeconds: number) {
    this.#data = data;
    this.#loopTicks = Math.round(loopSeconds * CLOCK);
    let first: number | undefined;
    for (let offset = 0; offset < data.length; offset += PACKET) {
      const pid = data.readUInt16BE(offset + 1) & 0x1fff;
      if (hasPayload(data, offset)) this.#payloads.set(pid, (this.#payloads.get(pid) ?? 0) + 1);
      if (!hasClock(data, offset)) continue;
      const clock = readClock(data, offset);
      first ??= clock;
      this.#marks.push({ at: clock - first, offset: this.#marks.length === 0 ? 0 : offset });
    }
  }

  /** Returns the data between two times in seconds. Consecutive parts fit together without a gap. */
  between(from: number, to: number): Buffer {
    const parts: Buffer[] = [];
    let start = this.#position(from);
    const end = this.#position(to);
    for (; start.loop < end.loop; start = { loop: start.loop + 1, offset: 0 })
      parts.push(this.#copy(start.loop, start.offset, this.#data.length));
    const last = this.#copy(end.loop, start.offset, end.offset);
    return parts.length === 0 ? last : Buffer.concat([...parts, last]); // usually there is only the last part
  }

  #position(seconds: number): { loop: number; offset: number } {
    const ticks = Math.round(seconds * CLOCK);
    const loop = Math.floor(ticks / this.#loopTicks);
    const within = ticks - loop * this.#loopTicks;
    return { loop, offset: this.#marks.find((mark) => mark.at >= within)?.offset ?? this.#data.length };
  }

  /** Returns a part of the loop, with the time stamps and counters for this repetition. */
  #copy(loop: number, from: number, to: number): Buffer {
    const copy = Buffer.from(this.#data.subarray(from, to));
    const shift = loop * this.#loopTicks;
    for (let offset = 0; offset < copy.length; offset += PACKET) {
      const pid = copy.readUInt16BE(offset + 1) & 0x1fff;
      const flags = copy.readUInt8(offset + 3);
      copy.writeUInt8((flags & 0xf0) | ((flags + loop * (this.#payloads.get(pid) ?? 0)) & 0x0f), offset + 3);
      if (hasClock(copy, offset)) writeClock(copy, offset, readClock(copy, offset) + shift);
      const startsUnit = (copy.readUInt8(offset + 1) & 0x40) !== 0;
      if (startsUnit && hasPayload(copy, offset)) shiftStamps(copy, payloadStart(copy, offset), shift);
    }
    return copy;
  }
}

function hasPayload(data: Buffer, offset: number): boolean {
  return (data.readUInt8(offset + 3) & 0x10) !== 0;
}

function hasAdaptation(data: Buffer, offset: number): boolean {
  return (data.readUInt8(offset + 3) & 0x20) !== 0 && data.readUInt8(offset + 4) > 0;
}

function payloadStart(data: Buffer, offset: number): number {
  return offset + 4 + ((data.readUInt8(offset + 3) & 0x20) === 0 ? 0 : 1 + data.readUInt8(offset + 4));
}

function hasClock(data: Buffer, offset: number): boolean {
  return hasAdaptation(data, offset) && (data.readUInt8(offset + 5) & 0x10) !== 0;
}

/** Returns the 90 kHz part of the clock reference, which has 33 bits from the seventh byte on. */
function readClock(data: Buffer, offset: number): number {
  return data.readUInt32BE(offset + 6) * 2 + (data.readUInt8(offset + 10) >> 7);
}

function writeClock(data: Buffer, offset: number, ticks: number): void {
  const clock = ticks % 2 ** 33;
  data.writeUInt32BE(Math.floor(clock / 2), offset + 6);
  data.writeUInt8((data.readUInt8(offset + 10) & 0x7f) | ((clock % 2) << 7), offset + 10);
}

/** Adds an offset to the presentation and decoding time stamps in a packet, if it has any. */
function shiftStamps(data: Buffer, unit: number, ticks: number): void {
  if (data.readUIntBE(unit, 3) !== 1) return; // a table, not video or audio
  const stamps = data.readUInt8(unit + 7) >> 6;
  if ((stamps & 2) !== 0) shiftStamp(data, unit + 9, ticks);
  if (stamps === 3) shiftStamp(data, unit + 14, ticks);
}

/**
 * Changes a time stamp. Its 33 bits are stored in five bytes, in parts of 3, 15 and 15 bits with a marker bit after
 * each.
 */
function shiftStamp(data: Buffer, at: number, ticks: number): void {
  const [head, middle, low] = [data.readUInt8(at), data.readUInt16BE(at + 1), data.readUInt16BE(at + 3)];
  const old = ((head >> 1) & 7) * 2 ** 30 + (middle >> 1) * 2 ** 15 + (low >> 1);
  const moved = (old + ticks) % 2 ** 33;
  data.writeUInt8((head & 0xf1) | (Math.floor(moved / 2 ** 30) << 1), at);
  data.writeUInt16BE(((Math.floor(moved / 2 ** 15) & 0x7fff) << 1) | 1, at + 1);
  data.writeUInt16BE(((moved & 0x7fff) << 1) | 1, at + 3);
}
