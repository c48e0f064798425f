/**
 * Keeps a scan's results and the list of channels still to be tuned. Channels on one frequency have the same signal, so
 * one measurement serves all of them.
 */
import type { LineupChannel } from '../../tuners/deviceClient.js';
import type { ScanReading } from './reading.js';
import { failedReading } from './reading.js';

export interface ScanRow extends ScanReading {
  channel: string;
  channelName: string | undefined;
  frequencyHz: number | null;
}

export class ScanBook {
  readonly total: number;
  readonly #lineup: readonly LineupChannel[];
  readonly #queue: LineupChannel[];
  /** The known frequencies by channel number. The map is shared with later scans. */
  readonly #frequencyOf: Map<string, number>;
  readonly #rows = new Map<string, ScanRow>();
  readonly #byFrequency = new Map<number, ScanReading>();

  constructor(lineup: readonly LineupChannel[], frequencyOf: Map<string, number>) {
    this.total = lineup.length;
    this.#lineup = lineup;
    this.#queue = [...lineup];
    this.#frequencyOf = frequencyOf;
  }

  get done(): number {
    return this.#rows.size;
  }

  /** Returns the next channel to tune, or null. Copies the results for channels whose frequency was already measured. */
  next(): LineupChannel | null {
    for (let channel = this.#queue.shift(); channel; channel = this.#queue.shift()) {
      if (this.#rows.has(channel.GuideNumber)) continue;
      const frequencyHz = this.frequencyOf(channel);
      const reading = frequencyHz === null ? null : this.readingFor(frequencyHz);
      if (reading === null) return channel;
      this.record(channel, frequencyHz, reading);
    }
    return null;
  }

  frequencyOf({ GuideNumber }: LineupChannel): number | null {
    return this.#frequencyOf.get(GuideNumber) ?? null;
  }

  readingFor(frequencyHz: number): ScanReading | null {
    return this.#byFrequency.get(frequencyHz) ?? null;
  }

  learnFrequency({ GuideNumber }: LineupChannel, frequencyHz: number): void {
    this.#frequencyOf.set(GuideNumber, frequencyHz);
  }

  record(channel: LineupChannel, frequencyHz: number | null, reading: ScanReading): void {
    if (frequencyHz !== null) {
      this.learnFrequency(channel, frequencyHz);
      // A channel that the device refuses says nothing about the others on its frequency.
      const isRefused = reading.error?.startsWith('http_');
      if (!isRefused && !this.#byFrequency.has(frequencyHz)) this.#byFrequency.set(frequencyHz, reading);
    }
    const { GuideNumber, GuideName } = channel;
    this.#rows.set(GuideNumber, { channel: GuideNumber, channelName: GuideName, frequencyHz, ...reading });
  }

  /** Records why a channel was not measured. Other channels on its frequency may still be measured. */
  fail(channel: LineupChannel, error: string): void {
    const { GuideNumber, GuideName } = channel;
    this.#rows.set(GuideNumber, {
      channel: GuideNumber,
      channelName: GuideName,
      frequencyHz: this.frequencyOf(channel),
      ...failedReading(error),
    });
  }

  failRemaining(error: string): void {
    for (const channel of this.#lineup) if (!this.#rows.has(channel.GuideNumber)) this.fail(channel, error);
  }

  /** Returns the results in the order of the lineup. */
  rows(): ScanRow[] {
    return this.#lineup.flatMap(({ GuideNumber }) => this.#rows.get(GuideNumber) ?? []);
  }
}
