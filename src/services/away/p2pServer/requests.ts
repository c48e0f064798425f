/** Checks the requests on one player's connection, forwards them to the local server and sends its responses back. */
import type { IncomingMessage } from 'node:http';
import { finished } from 'node:stream/promises';
import type { DataChannel } from 'node-datachannel';
import { errorText } from '../../../util/records.js';
import { askLocalServer } from '../../viewers/localRequest.js';
import { VIEWER_HEADER } from '../../viewers/streamPath.js';
import type { TokenBucket, TokenRate } from '../admission.js';
import { takeToken } from '../admission.js';
import { countingFor } from '../directOffenders.js';
import { forwardableStreamQuery, readAwayTarget } from '../directRoutes.js';
import type { AgentFrame, RequestFrame } from '../p2pProtocol.js';
import { encodeChunk, P2P_RESPONSE_HEADERS, parseClientFrame } from '../p2pProtocol.js';
import type { TicketCheck } from '../ticketCheck.js';
import type { P2pLimits } from './limits.js';
import type { P2pCounters } from './stats.js';

/** The part of the server that the requests of a connection use. */
export interface RequestContext {
  readonly limits: P2pLimits;
  readonly counters: P2pCounters;
  readonly checkTicket: TicketCheck;
}

/** The connection on which the requests arrive. */
export interface PlayerConnection {
  /** The viewer's id. */
  readonly group: string;
  readonly closed: boolean;
  /** Null until the player opens it. */
  readonly channel: DataChannel | null;
  /** The maximum number of response bytes in one message. */
  readonly chunkBytes: number;
  lastActivity: number;
  currentAddress(): string | undefined;
  teardown(reason: string): void;
}

interface InflightRequest {
  readonly connection: AbortController;
  /** The local server's response. Null until its head has arrived. */
  response: IncomingMessage | null;
  /** The number of bytes of the body sent so far. */
  sent: number;
}

/** The limit for all messages on one connection, far above what a player needs. */
const MESSAGE_RATE: TokenRate = { ratePerSec: 200, rateBurst: 1000 };

export class PeerRequests {
  private received = 0;
  private bytesSent = 0;
  private readonly peer: PlayerConnection;
  private readonly context: RequestContext;
  /** The requests in progress by id. The player chooses the ids, and can use an id again after its request has ended. */
  private readonly inflight = new Map<number, InflightRequest>();
  private readonly bucket: TokenBucket;
  private readonly messages: TokenBucket = { tokens: MESSAGE_RATE.rateBurst, at: Date.now() };
  private strikes = 0;
  private badTickets = 0;
  /** True while responses are paused because the player receives too slowly. */
  private paused = false;
  private pauses = 0;
  private maxBuffered = 0;

  constructor(peer: PlayerConnection, context: RequestContext) {
    this.peer = peer;
    this.context = context;
    this.bucket = { tokens: context.limits.rateBurst, at: Date.now() };
  }

  get inProgress(): number {
    return this.inflight.size;
  }

  handleMessage(message: string | Buffer | ArrayBuffer): void {
    const { peer } = this;
    if (peer.closed) return;
    if (!takeToken(this.messages, MESSAGE_RATE, Date.now())) {
      peer.teardown('too many messages');
      return;
    }
    const frame = typeof message === 'string' ? parseClientFrame(message) : null;
    if (frame === null) {
      this.noteViolation(typeof message === 'string');
      return;
    }
    peer.lastActivity = Date.now();
    if (frame.t === 'cancel') this.cancel(frame.id);
    else void this.handleRequest(frame);
  }

  /** Continues the paused responses. Called when the send buffer is nearly empty. */
  resume(): void {
    if (!this.paused) return;
    this.paused = false;
    for (const { response } of this.inflight.values()) response?.resume();
  }

  abortAll(): void {
    for (const id of [...this.inflight.keys()]) this.cancel(id);
  }

  /** Returns how much was sent and how often responses were paused, for the log. */
  summary(): string {
    const peakKiB = Math.round(this.maxBuffered / 1024);
    const waited = this.pauses > 0 || this.maxBuffered > 0;
    const backpressure = waited ? `, backpressure ${this.pauses}x, peak queue ${peakKiB} KiB` : '';
    return `${this.received} requests, ${this.bytesSent} bytes${backpressure}`;
  }

  private cancel(id: number): void {
    const entry = this.inflight.get(id);
    this.inflight.delete(id);
    entry?.connection.abort();
  }

  /** Closes the connection after a binary message, which no player sends, or after several invalid frames. */
  private noteViolation(isText: boolean): void {
    this.context.counters.protocolViolations += 1;
    this.strikes += 1;
    if (!isText) this.peer.teardown('binary message from client');
    else if (this.strikes >= this.context.limits.strikeLimit)
      this.peer.teardown('protocol violations (unparseable frame)');
  }

  private async handleRequest(frame: RequestFrame): Promise<void> {
    const { counters, limits } = this.context;
    counters.requests += 1;
    this.received += 1;
    if (this.inflight.has(frame.id)) return this.sendError(frame.id, 400, 'duplicate id');
    if (this.inflight.size >= limits.maxConcurrent || !takeToken(this.bucket, limits, Date.now())) {
      counters.rateLimited += 1;
      return this.sendError(frame.id, 429, 'too many requests');
    }
    const target = readAwayTarget(frame.p);
    if (target?.kind !== 'stream') {
      counters.notFound += 1;
      return this.sendError(frame.id, 404, 'not found');
    }
    if (!this.hasValidTicket(frame)) return;
    const query = forwardableStreamQuery(target.query);
    await this.forward(frame, query === '' ? target.path : `${target.path}?${query}`);
  }

  /** Returns whether the request has a valid ticket. Otherwise sends the refusal, which does not contain the reason. */
  private hasValidTicket({ id, tk }: RequestFrame): boolean {
    const { peer } = this;
    const { counters, limits } = this.context;
    counters.ticketChecks += 1;
    const refusal = this.context.checkTicket(tk, peer.currentAddress());
    if (refusal === null) return true;
    this.sendError(id, 401, 'unauthorized');
    if (countingFor(refusal) === 'every') this.badTickets += 1; // only forged tickets
    if (this.badTickets >= limits.badTicketLimit) peer.teardown(`${this.badTickets} bad tickets`);
    return false;
  }

  private async forward({ id, m: method, h }: RequestFrame, path: string): Promise<void> {
    const { counters, limits } = this.context;
    const entry: InflightRequest = { connection: new AbortController(), response: null, sent: 0 };
    this.inflight.set(id, entry);
    // Nothing may be sent for a cancelled request, because the player may already use its id again.
    const isCurrent = () => this.inflight.get(id) === entry;
    const { connection } = entry;
    const limit = setTimeout(() => connection.abort(), limits.upstreamTimeoutMs).unref();
    try {
      const headers = { ...h, [VIEWER_HEADER]: this.peer.group };
      const response = await askLocalServer('p2p', { method, path, headers }, connection.signal);
      clearTimeout(limit); // a long body must not be cut off
      if (!isCurrent()) return;
      entry.response = response;
      this.send({ t: 'head', id, s: response.statusCode ?? 502, h: passedBackHeaders(response) });
      response.on('data', (piece: Buffer) => isCurrent() && this.sendPayload(id, entry, piece));
      if (this.paused) response.pause();
      await finished(response);
      if (!isCurrent()) return;
      this.inflight.delete(id);
      counters.served += 1;
      this.send({ t: 'end', id, n: entry.sent });
    } catch (error) {
      if (!isCurrent()) return;
      this.inflight.delete(id);
      counters.upstreamErrors += 1;
      if (entry.response) return this.sendError(id, 502, 'aborted');
      if (connection.signal.aborted) return this.sendError(id, 504, 'timeout');
      console.warn(`[p2p] loopback forward ${path} failed: ${errorText(error)}`);
      this.sendError(id, 502, 'upstream error');
    } finally {
      clearTimeout(limit);
    }
  }

  private sendPayload(id: number, entry: InflightRequest, piece: Buffer): void {
    const { peer } = this;
    peer.lastActivity = Date.now();
    for (let at = 0; at < piece.length && !peer.closed; at += peer.chunkBytes) {
      const slice = piece.subarray(at, at + peer.chunkBytes);
      this.transmit((channel) => channel.sendMessageBinary(encodeChunk(id, slice)));
      entry.sent += slice.length;
      this.bytesSent += slice.length;
      this.context.counters.bytesSent += slice.length;
    }
    const buffered = peer.closed ? 0 : (peer.channel?.bufferedAmount() ?? 0);
    this.maxBuffered = Math.max(this.maxBuffered, buffered);
    if (this.paused || buffered <= this.context.limits.highWaterBytes) return;
    this.paused = true;
    this.pauses += 1;
    for (const { response } of this.inflight.values()) response?.pause();
  }

  private sendError(id: number, s: number, e: string): void {
    this.send({ t: 'err', id, s, e });
  }

  private send(frame: AgentFrame): void {
    this.transmit((channel) => channel.sendMessage(JSON.stringify(frame)));
  }

  /** Sends a message. The library's result is ignored, because it is also false when the message was only queued. */
  private transmit(send: (channel: DataChannel) => boolean): void {
    const { peer } = this;
    if (peer.closed || !peer.channel) return;
    try {
      send(peer.channel);
    } catch (error) {
      peer.teardown(`send failed: ${errorText(error)}`);
    }
  }
}

function passedBackHeaders({ headers }: IncomingMessage): Record<string, string> {
  const passed: Record<string, string> = {};
  for (const name of P2P_RESPONSE_HEADERS) if (headers[name] !== undefined) passed[name] = headers[name];
  return passed;
}
