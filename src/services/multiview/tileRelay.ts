/**
 * Passes a tile's raw video or audio from its feeder to the composite.
 *
 * Raw media has no time stamps: the composite counts frames and samples to know the time. The relay therefore keeps an
 * account of what it has given to the composite, and repeats or leaves out frames so that the time stays right. It never
 * pauses the feeder: a feeder whose output is not read stops completely, and keeps its tuner.
 */
import type { Writable } from 'node:stream';

export interface RelayOptions {
  /** The bytes of a quantum, the smallest unit that is written or dropped: a video frame or an audio sample. */
  quantum: number;
  quantaPerSec: number;
  /** How many quanta may wait for the composite before new ones are dropped. */
  backlogLimit: number;
  /** Black or silence, one or more quanta. It is sent while the feeder delivers nothing. */
  blank: Buffer;
  /** Whether time is made up for by repeating the current frame. Audio is made up for by silence. */
  repeats: boolean;
}

/** The most time that is made up for after the composite could not keep up. */
export const MAX_DEBT_SEC = 5;
/** A feeder that delivers nothing for this long is replaced by black or silence until it delivers again. */
const SILENT_AFTER_MS = 500;
/**
 * At first, a feeder delivers at once what it has buffered, and a composite waits until all its inputs are open. After
 * this time, both work in real time.
 */
const SETTLE_MS = 3000;

export class Relay {
  backlogLimit: number;
  /** The time of the present feeder's last bytes; 0 before the first. */
  lastAtMs = 0;
  /** The bytes received from the present feeder. */
  bytes = 0;
  /** Quanta of all feeders that were written. */
  sentQuanta = 0;
  /** Quanta of all feeders that the composite was too slow to take. */
  droppedQuanta = 0;
  /** Quanta that were written in place of dropped ones. */
  repaidQuanta = 0;

  readonly #options: RelayOptions;
  #consumer: Writable | null = null;
  /** The beginning of a quantum of which the rest has not arrived yet. */
  #rest: Buffer[] = [];
  #restBytes = 0;
  /** Quanta written to the present consumer. */
  #written = 0;
  /** Quanta that the present consumer is still owed. Negative: how many of the next ones are left out. */
  #balance = 0;
  /** Until when the consumer has been given media, or is owed it. */
  #coveredUntilMs = Date.now();
  /** When the feeder last began to deliver, or the consumer to read. */
  #startedAtMs = 0;

  constructor(options: RelayOptions) {
    this.#options = options;
    this.backlogLimit = options.backlogLimit;
  }

  /** Makes this response the consumer. Its time starts at 0, so nothing is owed to it. */
  attach(response: Writable): void {
    this.#consumer?.end();
    this.#consumer = response;
    this.#written = 0;
    this.#balance = 0;
    this.#coveredUntilMs = this.#startedAtMs = Date.now();
  }

  detach(): void {
    this.#consumer?.end();
    this.#consumer = null;
  }

  hasConsumer(): boolean {
    return this.#consumer !== null && !this.#consumer.writableEnded && !this.#consumer.destroyed;
  }

  canWrite(): boolean {
    return this.hasConsumer() && this.bufferedQuanta() <= this.backlogLimit;
  }

  bufferedQuanta(): number {
    return this.hasConsumer() ? (this.#consumer?.writableLength ?? 0) / this.#options.quantum : 0;
  }

  get debtQuanta(): number {
    return Math.max(0, this.#balance);
  }

  /** Seconds of media that the present consumer was given, or will be. */
  givenSec(): number {
    return (this.#written + this.#balance) / this.#options.quantaPerSec;
  }

  /** The consumer's time at which the present feeder's media began; null before its first bytes. */
  originSec(): number | null {
    if (this.bytes === 0) return null;
    const { quantum, quantaPerSec } = this.#options;
    return this.givenSec() - Math.floor(this.bytes / quantum) / quantaPerSec;
  }

  /** A new feeder takes over. The unfinished quantum of the last one is discarded. */
  startFeeder(): void {
    this.#rest = [];
    this.#restBytes = 0;
    this.bytes = 0;
    this.lastAtMs = 0;
  }

  /** Takes the feeder's next bytes. They are written in whole quanta, or dropped. */
  push(chunk: Buffer): void {
    const { quantum } = this.#options;
    const now = Date.now();
    if (this.#isSilent(now)) this.#startedAtMs = now;
    this.bytes += chunk.length;
    this.lastAtMs = this.#coveredUntilMs = now;
    this.#rest.push(chunk);
    this.#restBytes += chunk.length;
    if (this.#restBytes < quantum) return;
    const all = this.#rest.length === 1 ? chunk : Buffer.concat(this.#rest, this.#restBytes);
    const whole = Math.floor(all.length / quantum);
    // Copied, so that the large buffer can be freed.
    const rest = Buffer.from(all.subarray(whole * quantum));
    this.#rest = rest.length === 0 ? [] : [rest];
    this.#restBytes = rest.length;
    this.#pass(all.subarray(0, whole * quantum), whole);
  }

  /** Adds time that the consumer must be given, up to `MAX_DEBT_SEC`. */
  owe(seconds: number): void {
    this.#oweQuanta(Math.round(seconds * this.#options.quantaPerSec));
  }

  /** Takes time back that the consumer was given too much of: first what it is owed, then what comes next. */
  leaveOut(seconds: number): void {
    this.#balance -= Math.round(seconds * this.#options.quantaPerSec);
  }

  /** Gives the consumer black or silence for the time in which the feeder has delivered nothing. Called regularly. */
  fill(nowMs: number): void {
    if (!this.#isSilent(nowMs)) return;
    const { quantum, quantaPerSec, blank } = this.#options;
    const due = Math.floor(((nowMs - this.#coveredUntilMs) / 1000) * quantaPerSec);
    this.#coveredUntilMs += (due / quantaPerSec) * 1000;
    this.#oweQuanta(due);
    while (this.#balance > 0 && this.canWrite()) {
      const quanta = Math.min(this.#balance, blank.length / quantum);
      this.#write(blank.subarray(0, quanta * quantum), quanta);
      this.#balance -= quanta;
    }
  }

  #isSilent(nowMs: number): boolean {
    return nowMs - this.lastAtMs >= SILENT_AFTER_MS;
  }

  #pass(body: Buffer, quanta: number): void {
    if (!this.canWrite()) {
      if (this.hasConsumer() && this.lastAtMs - this.#startedAtMs >= SETTLE_MS) this.droppedQuanta += quanta;
      this.#oweQuanta(quanta);
      return;
    }
    const skipped = Math.min(quanta, Math.max(0, -this.#balance));
    this.#balance += skipped;
    if (skipped === quanta) return;
    // Never more than what has just arrived: a longer burst would block the composite again.
    const repaid = Math.min(quanta, this.debtQuanta);
    if (repaid > 0) this.#repay(body, repaid);
    this.#write(skipped === 0 ? body : body.subarray(skipped * this.#options.quantum), quanta - skipped);
    this.sentQuanta += quanta - skipped;
  }

  #repay(body: Buffer, quanta: number): void {
    const { quantum, repeats } = this.#options;
    if (repeats) for (let i = 0; i < quanta; i++) this.#write(body.subarray(0, quantum), 1);
    else this.#write(Buffer.alloc(quanta * quantum), quanta);
    this.#balance -= quanta;
    this.repaidQuanta += quanta;
  }

  #write(bytes: Buffer, quanta: number): void {
    this.#consumer?.write(bytes);
    this.#written += quanta;
  }

  #oweQuanta(quanta: number): void {
    const most = Math.round(MAX_DEBT_SEC * this.#options.quantaPerSec);
    this.#balance = Math.min(most, this.#balance + quanta);
  }
}
