/**
 * Buffers what a reader needs first when it joins a running transport stream: the program tables and the
 * current group of pictures.
 */
import type { StreamFacts } from '../tsGop.js';
import { scanChunk } from '../tsGop.js';

/** Limits the memory for a stream that never starts a new group of pictures. */
const RAW_RING_MAX = 6 * 1024 * 1024;

export class JoinPoint {
  readonly #facts: StreamFacts = { pmtPid: null, videoPid: null, videoType: null };
  #pat: Buffer | null = null;
  #pmt: Buffer | null = null;
  /** Null until a group of pictures has started. */
  #pictures: Buffer[] | null = null;
  #pictureBytes = 0;

  /** Adds the next complete packets of the stream. */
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

  /** Returns the packets that a new reader gets before the live ones. */
  opening(): Buffer[] {
    return [this.#pat, this.#pmt, ...(this.#pictures ?? [])].filter((part) => part !== null);
  }
}
