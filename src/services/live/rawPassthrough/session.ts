/** Receives one channel's transport stream from a tuner and forwards it to every reader. */
import type { ClientRequest, IncomingMessage, ServerResponse } from 'node:http';
import { get } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText, textOrNull } from '../../../util/records.js';
import type { TunerNeed } from '../../tuners/tunerChoice.js';
import {
  describeTune,
  HANDOVER_WAITS_MS,
  isWithoutSignal,
  makeIdleTunerGiveWay,
  planTune,
  readTunerOccupancy,
} from '../../tuners/tunerChoice.js';
import { tunerStreamUrl } from '../../tuners/tunerUrl.js';
import type { TunerDemand, TunerUser } from '../../tuners/tunerUse.js';
import { mayTakeFromOthers, TunerUse } from '../../tuners/tunerUse.js';
import { awaitIdleTuner } from '../possibleReleases.js';
import { PREWARM_MAX_MS } from '../prewarm.js';
import { TsAligner } from '../tsGop.js';
import { JoinPoint } from './joinPoint.js';

export interface Reader {
  response: ServerResponse;
  /** True when the reader is the agent's own encoder of this channel. */
  feed: boolean;
}

const RAW_STALL_MS = 10_000;
/** How long a session stays open after its last reader has left. */
const RAW_LINGER_MS = 15_000;
/** How long a pre-warmed session stays open after its last poll. */
const RAW_PREWARM_IDLE_MS = 20_000;
/** About 5 s of high definition. A client with more unsent data has stopped reading. */
const RAW_CLIENT_MAX_BUFFERED = 8 * 1024 * 1024;

export class RawSession {
  readonly channel: string;
  readonly startedAt = Date.now();
  /** True when the tuner has accepted the request. */
  answered = false;
  /** The number of bytes received from the tuner. */
  bytes = 0;
  /** The time since which nobody has read the session; null while somebody does. */
  warmSince: number | null = null;
  /** The time of the pre-warm; null when the session was started or taken over by a real reader. */
  prewarmSince: number | null = null;
  readonly clients = new Set<Reader>();
  /** Readers that are waiting for the tuner's answer. */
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
  #releaseTuner: ReturnType<TunerUse['hold']> = () => {};
  /** The live stream whose encoder reads this session. */
  #fedStream: TunerUser | null = null;
  /** True from the start of that encoder until it reads. */
  #awaitsEncoder = false;
  #served = false;
  #ended = false;

  /** Starts to tune immediately. */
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
    this.#awaitsEncoder = true;
    if (this.warmSince !== null) this.#endIn(RAW_LINGER_MS, 'its encoder never read it');
  }

  /** Resolves when the reader receives the stream, or when that has failed. */
  async serve(reader: Reader): Promise<'started' | 'client_gone' | 'tuner_error'> {
    this.#markAsRead();
    const { response, feed } = reader;
    if (feed) this.#awaitsEncoder = false;
    this.#waiting.add(reader);
    // A response itself does not close if it is still queued behind another one on the same connection.
    response.req.socket.once('close', () => this.#removeReaders([reader]));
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

  /**
   * Keeps the session open for a viewer who has not chosen yet. Returns false when somebody is reading it
   * anyway.
   */
  prewarm(): boolean {
    if (this.#readers().length > 0) return false;
    const now = Date.now();
    this.warmSince ??= now;
    this.prewarmSince ??= now;
    const leftMs = this.prewarmSince + PREWARM_MAX_MS - now;
    this.#endIn(Math.min(RAW_PREWARM_IDLE_MS, leftMs), 'pre-warm not taken up');
    return true;
  }

  /** Disconnects the encoder before it returns. */
  dropFeeds(): void {
    this.#awaitsEncoder = false;
    const feeds = this.#readers().filter(({ feed }) => feed);
    for (const { response } of feeds) response.destroy();
    this.#removeReaders(feeds);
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
    const deviceBusy = await readTunerOccupancy(this.#deviceIp);
    if (this.#ended) return;
    const choice = planTune({ ...this.#need, deviceBusy });
    if (choice.kind !== 'tuner' && mayTakeFromOthers(this.#tunerUse.user)) {
      await sleep(HANDOVER_WAITS_MS[0], undefined, { ref: false });
      return this.#tune();
    }
    if (choice.kind === 'none') makeIdleTunerGiveWay(this.#need, this.#tunerUse.user);
    const tuner = choice.kind === 'tuner' ? choice.index : null;
    try {
      await this.#open(tuner, choice.reason);
    } catch (error) {
      if (this.#ended) return;
      console.warn(`[raw:${this.channel}] tuner unreachable: ${errorText(error)}`);
      this.end('tuner unreachable');
    }
  }

  /**
   * Requests the stream, and repeats the request after each of the delays while the device has no free tuner. If somebody
   * else has received the one that became free, but another one is coming, the delays begin again.
   */
  async #open(
    tuner: number | null,
    why: string,
    delays: readonly number[] = HANDOVER_WAITS_MS,
  ): Promise<void> {
    this.#releaseTuner = this.#tunerUse.hold(this.#deviceIp, tuner);
    const answer = await this.#request(why);
    const { statusCode, headers } = answer;
    if (statusCode === 200) {
      this.#receive(answer);
      return;
    }
    console.warn(`[raw:${this.channel}] tuner answered ${statusCode}`);
    answer.destroy();
    this.#releaseTuner({ wasRefused: true });
    const hasNoTuner = statusCode === 503 && !isWithoutSignal(textOrNull(headers['x-hdhomerun-error']));
    const isTunerComing =
      hasNoTuner && (await awaitIdleTuner(this.#need, this.#tunerUse.user, () => !this.#ended));
    const [retryMs, ...laterDelays] = delays.length === 0 && isTunerComing ? HANDOVER_WAITS_MS : delays;
    if (!hasNoTuner || retryMs === undefined) {
      this.end(`tuner answered ${statusCode}`);
      return;
    }
    do await sleep(retryMs, undefined, { ref: false });
    while (mayTakeFromOthers(this.#tunerUse.user));
    if (!this.#ended) await this.#open(null, 'a tuner may have become free', laterDelays);
  }

  get #need(): TunerNeed {
    return { ip: this.#deviceIp, needsAtsc3: false };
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
      response.req.socket.destroy();
    }
  }

  #readers(): Reader[] {
    return [...this.clients, ...this.#waiting];
  }

  #demand(): TunerDemand {
    const hasOtherReaders = this.#readers().some(({ feed }) => !feed);
    const demand = this.#isFeeding() && !hasOtherReaders ? this.#fedStream?.demand?.() : undefined;
    if (demand) return demand;
    if (this.#readers().length === 0 && this.warmSince !== null)
      return { by: 'nobody', since: this.warmSince };
    return { by: 'viewer', since: this.startedAt };
  }

  #isFeeding(): boolean {
    return this.#awaitsEncoder || this.#readers().some(({ feed }) => feed);
  }

  #giveUp(reason: string): void {
    if (this.#isFeeding()) this.#fedStream?.giveUp?.(reason);
    this.end(`surrendered: ${reason}`);
  }

  #markAsRead(): void {
    clearTimeout(this.#expiry);
    if (this.prewarmSince !== null) {
      const seconds = ((Date.now() - this.prewarmSince) / 1000).toFixed(1);
      console.log(`[raw:${this.channel}] pre-warm taken up after ${seconds} s`);
    }
    this.prewarmSince = null;
    this.warmSince = null;
  }

  /** Removes readers that have left. After the last one the session stays open for a short time. */
  #removeReaders(readers: readonly Reader[]): void {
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
