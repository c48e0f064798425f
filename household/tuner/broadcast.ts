/** One programme's transport stream, received at any moment as if it had always run and never ended. */

const PACKET = 188;
const CLOCK = 90_000;

export class Broadcast {
  readonly #data: Buffer;
  readonly #loopTicks: number;
  /** Where the stream stands at each of its clock references: ticks since the start of the loop. */
  readonly #marks: { at: number; offset: number }[] = [];
  /** Packets with a payload per loop and stream: so far do the continuity counters advance in one round. */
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

  /** What went out between two moments, in seconds; consecutive spans join without a gap. */
  between(from: number, to: number): Buffer {
    const parts: Buffer[] = [];
    let start = this.#position(from);
    const end = this.#position(to);
    for (; start.loop < end.loop; start = { loop: start.loop + 1, offset: 0 })
      parts.push(this.#copy(start.loop, start.offset, this.#data.length));
    parts.push(this.#copy(end.loop, start.offset, end.offset));
    return Buffer.concat(parts);
  }

  #position(seconds: number): { loop: number; offset: number } {
    const ticks = Math.round(seconds * CLOCK);
    const loop = Math.floor(ticks / this.#loopTicks);
    const within = ticks - loop * this.#loopTicks;
    return { loop, offset: this.#marks.find((mark) => mark.at >= within)?.offset ?? this.#data.length };
  }

  /** A stretch of the stream with the clocks and counters of the given round. */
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

/** The 90 kHz part of the clock reference: its 33 bits begin at the seventh byte. */
function readClock(data: Buffer, offset: number): number {
  return data.readUInt32BE(offset + 6) * 2 + (data.readUInt8(offset + 10) >> 7);
}

function writeClock(data: Buffer, offset: number, ticks: number): void {
  const clock = ticks % 2 ** 33;
  data.writeUInt32BE(Math.floor(clock / 2), offset + 6);
  data.writeUInt8((data.readUInt8(offset + 10) & 0x7f) | ((clock % 2) << 7), offset + 10);
}

/** Moves the presentation and decoding time in the header of an elementary stream's unit, where there are any. */
function shiftStamps(data: Buffer, unit: number, ticks: number): void {
  if (data.readUIntBE(unit, 3) !== 1) return; // a table, not a unit of picture or sound
  const stamps = data.readUInt8(unit + 7) >> 6;
  if ((stamps & 2) !== 0) shiftStamp(data, unit + 9, ticks);
  if (stamps === 3) shiftStamp(data, unit + 14, ticks);
}

/** A time stamp is 33 bits in five bytes, cut into 3, 15 and 15 with a marker bit behind each. */
function shiftStamp(data: Buffer, at: number, ticks: number): void {
  const [head, middle, low] = [data.readUInt8(at), data.readUInt16BE(at + 1), data.readUInt16BE(at + 3)];
  const old = ((head >> 1) & 7) * 2 ** 30 + (middle >> 1) * 2 ** 15 + (low >> 1);
  const moved = (old + ticks) % 2 ** 33;
  data.writeUInt8((head & 0xf1) | (Math.floor(moved / 2 ** 30) << 1), at);
  data.writeUInt16BE(((Math.floor(moved / 2 ** 15) & 0x7fff) << 1) | 1, at + 1);
  data.writeUInt16BE(((moved & 0x7fff) << 1) | 1, at + 3);
}
