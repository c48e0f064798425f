/** One channel's transport stream from one tuner, passed on as it comes to everybody who reads it. */
import type { ClientRequest, IncomingMessage, ServerResponse } from 'node:http';
import { get } from 'node:http';
import { describeTune, HANDOVER_WAITS_MS, planTune, readTunerOccupancy } from '../../tuners/tunerChoice.js';
import { tunerStreamUrl } from '../../tuners/tunerUrl.js';
import type { TunerDemand, TunerUser } from '../../tuners/tunerUse.js';
import { TunerUse } from '../../tuners/tunerUse.js';
import { errorText } from '../../util/records.js';
import { PREWARM_MAX_MS } from '../streamer/prewarm.js';
import { TsAligner } from '../tsGop.js';
import { JoinPoint } from './joinPoint.js';

export interface Reader {
  response: ServerResponse;
  /** The agent's own encoder of the channel. */
  feed: boolean;
}

const RAW_STALL_MS = 10_000;
/** So long a session outlives its last reader. */
const RAW_LINGER_MS = 15_000;
/** So long a pre-warm outlives its last poll. */
const RAW_PREWARM_IDLE_MS = 20_000;
/** About 5 s of high definition: who is further behind has stopped reading. */
const RAW_CLIENT_MAX_BUFFERED = 8 * 1024 * 1024;

export class RawSession {
  readonly channel: string;
  readonly startedAt = Date.now();
  /** The tuner sends, or will in a moment. */
  answered = false;
  /** Received from the tuner. */
  bytes = 0;
  /** Nobody reads it since then. */
  warmSince: number | null = null;
  /** Tuned ahead of a viewer's choice since then, and taken up by nobody yet. */
  prewarmSince: number | null = null;
  readonly clients = new Set<Reader>();
  /** They came before the tuner answered. */
  readonly #waiting = new Set<Reader>();
  readonly #deviceIp: string;
  readonly #tunerUse: TunerUse;
  readonly #onEnd: () => void;
  readonly #tuned: Promise<void>;
  readonly #aligner = new TsAligner();
  readonly #joinPoint = new JoinPoint();
  readonly #stall = setTimeout(() => this.end('the tuner sends nothing'), RAW_STALL_MS).unref();
  #expiry: NodeJS.Timeout | undefined;
  #upstream: ClientRequest | null = null;
  #releaseTuner = () => {};
  /** The stream whose encoder reads this session. */
  #fedStream: TunerUser | null = null;
  #served = false;
  #ended = false;

  /** Begins to tune at once. */
  constructor(channel: string, deviceIp: string, onEnd: () => void) {
    this.channel = channel;
    this.#deviceIp = deviceIp;
    this.#onEnd = onEnd;
    this.#tunerUse = new TunerUse({
      purpose: 'raw',
      channel,
      label: `raw ${channel}`,
      demand: () => this.#demand(),
      giveUp: (reason) => this.#giveUp(reason),
    });
    this.#tuned = this.#tune();
  }

  /** Null where the device chose the tuner. */
  get tuner(): number | null {
    return this.#tunerUse.tuner;
  }

  feed(stream: TunerUser): void {
    this.#fedStream = stream;
  }

  /** Settles when the reader is being fed, or will not be. */
  async serve(reader: Reader): Promise<'started' | 'client_gone' | 'tuner_error'> {
    this.#takeUp();
    const { response } = reader;
    this.#waiting.add(reader);
    response.once('close', () => this.#letGo([reader]));
    await this.#tuned;
    if (!this.#waiting.delete(reader)) return 'client_gone';
    if (this.#ended) return 'tuner_error';
    response.writeHead(200, {
      'Content-Type': 'video/mp2t',
      'Cache-Control': 'no-store',
      Connection: 'close',
    });
    response.flushHeaders();
    for (const part of this.#joinPoint.opening()) response.write(part);
    this.clients.add(reader);
    this.#served = true;
    return 'started';
  }

  /** Keeps the session for a viewer who has not chosen yet; false when somebody reads it anyway. */
  prewarm(): boolean {
    if (this.#readers().length > 0) return false;
    const now = Date.now();
    this.warmSince ??= now;
    this.prewarmSince ??= now;
    const leftMs = this.prewarmSince + PREWARM_MAX_MS - now;
    this.#endIn(Math.min(RAW_PREWARM_IDLE_MS, leftMs), 'pre-warm not taken up');
    return true;
  }

  /** Takes the encoder off within this turn. */
  dropFeeds(): void {
    const feeds = this.#readers().filter(({ feed }) => feed);
    for (const { response } of feeds) response.destroy();
    this.#letGo(feeds);
  }

  end(why: string): void {
    if (this.#ended) return;
    this.#ended = true;
    clearTimeout(this.#stall);
    clearTimeout(this.#expiry);
    this.#upstream?.destroy();
    this.#releaseTuner();
    this.#tunerUse.leave();
    this.#onEnd();
    for (const { response } of this.clients) response.end();
    this.clients.clear();
    const seconds = Math.round((Date.now() - this.startedAt) / 1000);
    console.log(`[raw:${this.channel}] ${why} — tuner released after ${seconds} s`);
  }

  async #tune(): Promise<void> {
    const ip = this.#deviceIp;
    const deviceBusy = await readTunerOccupancy(ip);
    if (this.#ended) return;
    const choice = planTune({ ip, needsAtsc3: false, deviceBusy });
    const tuner = choice.kind === 'tuner' ? choice.index : null;
    try {
      await this.#open(tuner, choice.reason, HANDOVER_WAITS_MS);
    } catch (error) {
      if (this.#ended) return;
      console.warn(`[raw:${this.channel}] tuner unreachable: ${errorText(error)}`);
      this.end('tuner unreachable');
    }
  }

  /** Asks for the stream, and after each of the delays again while the device has no tuner for it. */
  async #open(
    tuner: number | null,
    why: string,
    [retryMs, ...laterRetries]: readonly number[],
  ): Promise<void> {
    this.#releaseTuner = this.#tunerUse.hold(this.#deviceIp, tuner);
    const answer = await this.#request(why);
    const { statusCode } = answer;
    if (statusCode === 200) {
      this.#receive(answer);
      return;
    }
    console.warn(`[raw:${this.channel}] tuner answered ${statusCode}`);
    answer.destroy();
    if (statusCode !== 503 || retryMs === undefined) {
      this.end(`tuner answered ${statusCode}`);
      return;
    }
    this.#releaseTuner();
    await new Promise((resolve) => setTimeout(resolve, retryMs).unref());
    if (!this.#ended) await this.#open(null, 'a tuner may have become free', laterRetries);
  }

  #request(why: string): Promise<IncomingMessage> {
    const url = tunerStreamUrl(this.#deviceIp, this.channel, this.tuner);
    const ahead = this.prewarmSince === null ? '' : ' (pre-warm)';
    console.log(`[raw:${this.channel}] tuning ${describeTune(this.tuner)} — ${why}; ${url}${ahead}`);
    this.#stall.refresh();
    return new Promise((resolve, reject) => {
      this.#upstream = get(url, { agent: false }, resolve).on('error', reject);
    });
  }

  #receive(stream: IncomingMessage): void {
    this.answered = true;
    this.#stall.refresh();
    stream.on('data', (bytes: Buffer) => this.#passOn(bytes));
    stream.on('end', () => this.end('tuner stream ended'));
    stream.on('error', () => this.end('tuner stream failed'));
  }

  #passOn(received: Buffer): void {
    this.bytes += received.length;
    this.#stall.refresh();
    const packets = this.#aligner.push(received);
    if (packets.length === 0) return;
    this.#joinPoint.follow(packets);
    for (const { response } of this.clients) {
      if (response.destroyed) continue;
      const unread = response.writableLength;
      if (unread <= RAW_CLIENT_MAX_BUFFERED) {
        response.write(packets);
        continue;
      }
      console.warn(
        `[raw:${this.channel}] a client stopped reading (${unread} bytes queued) — disconnecting it`,
      );
      response.destroy();
    }
  }

  #readers(): Reader[] {
    return [...this.clients, ...this.#waiting];
  }

  #demand(): TunerDemand {
    const readers = this.#readers();
    if (readers.length === 0 && this.warmSince !== null) return { by: 'nobody', since: this.warmSince };
    const isOnlyFeeding = readers.length > 0 && readers.every(({ feed }) => feed);
    const demand = isOnlyFeeding ? this.#fedStream?.demand?.() : undefined;
    return demand ?? { by: 'viewer', since: this.startedAt };
  }

  #giveUp(reason: string): void {
    if (this.#readers().some(({ feed }) => feed)) this.#fedStream?.giveUp?.(reason);
    this.end(`surrendered: ${reason}`);
  }

  #takeUp(): void {
    clearTimeout(this.#expiry);
    if (this.prewarmSince !== null) {
      const seconds = ((Date.now() - this.prewarmSince) / 1000).toFixed(1);
      console.log(`[raw:${this.channel}] pre-warm taken up after ${seconds} s`);
    }
    this.prewarmSince = null;
    this.warmSince = null;
  }

  /** Some readers have gone; when they were the last, the session waits a little for a return. */
  #letGo(readers: readonly Reader[]): void {
    const gone = readers.filter((reader) => this.#waiting.delete(reader) || this.clients.delete(reader));
    if (gone.length === 0 || this.#ended || this.#readers().length > 0) return;
    if (!this.#served) {
      this.end('client left before the tune');
      return;
    }
    const seconds = RAW_LINGER_MS / 1000;
    this.warmSince = Date.now();
    this.#endIn(RAW_LINGER_MS, `nobody came back within ${seconds} s`);
    console.log(`[raw:${this.channel}] last viewer left — holding ${seconds} s for a return`);
  }

  #endIn(ms: number, why: string): void {
    clearTimeout(this.#expiry);
    this.#expiry = setTimeout(() => this.end(why), ms).unref();
  }
}
