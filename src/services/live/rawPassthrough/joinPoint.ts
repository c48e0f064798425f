/** Keeps what a reader who joins a running transport stream must get first: its tables, then the group of pictures under way. */
import type { StreamFacts } from '../tsGop.js';
import { scanChunk } from '../tsGop.js';

/** A stream that never starts a new group must not fill the memory. */
const RAW_RING_MAX = 6 * 1024 * 1024;

export class JoinPoint {
  readonly #facts: StreamFacts = { pmtPid: null, videoPid: null, videoType: null };
  #pat: Buffer | null = null;
  #pmt: Buffer | null = null;
  /** Null while no group's start is kept. */
  #pictures: Buffer[] | null = null;
  #pictureBytes = 0;

  /** Takes the stream's next whole packets. */
  follow(packets: Buffer): void {
    const { lastGopAt, pat, pmt } = scanChunk(packets, this.#facts);
    this.#pat = pat ?? this.#pat;
    this.#pmt = pmt ?? this.#pmt;
    const startsGroup = lastGopAt !== -1;
    if (startsGroup) {
      this.#pictures = [];
      this.#pictureBytes = 0;
    }
    if (this.#pictures === null) return;
    const part = startsGroup ? packets.subarray(lastGopAt) : packets;
    this.#pictures.push(part);
    this.#pictureBytes += part.length;
    if (this.#pictureBytes > RAW_RING_MAX) this.#pictures = null;
  }

  /** The packets that go before the next ones of the stream. */
  opening(): Buffer[] {
    return [this.#pat, this.#pmt, ...(this.#pictures ?? [])].filter((part) => part !== null);
  }
}
