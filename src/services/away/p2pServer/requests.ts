/** Answers the requests of one player's connection: each is checked, repeated on the local server and sent back in pieces. */
import type { IncomingMessage } from 'node:http';
import { finished } from 'node:stream/promises';
import type { DataChannel } from 'node-datachannel';
import { errorText } from '../../util/records.js';
import { verifyDirectTicket } from '../../viewers/directTickets.js';
import { askLocalServer } from '../../viewers/localRequest.js';
import { VIEWER_HEADER } from '../../viewers/streamPath.js';
import { forwardableStreamQuery, readAwayTarget } from '../directRoutes.js';
import type { TokenBucket } from '../directServer/admission.js';
import { takeToken } from '../directServer/admission.js';
import type { AgentFrame, RequestFrame } from '../p2pProtocol.js';
import { encodeChunk, P2P_RESPONSE_HEADERS, parseClientFrame } from '../p2pProtocol.js';
import type { Peer, PeerContext } from './peer.js';
import { countUnder } from './stats.js';

interface InflightRequest {
  readonly connection: AbortController;
  /** The local server's answer, once it has begun. */
  response: IncomingMessage | null;
  /** Bytes of the body that were sent. */
  sent: number;
}

/** Refusals that only forged tickets get. An expired ticket, or one used from another network, is genuine. */
const FORGED: readonly string[] = ['malformed', 'bad_signature'];

export class PeerRequests {
  private received = 0;
  private bytesSent = 0;
  private readonly peer: Peer;
  private readonly context: PeerContext;
  /** The requests in progress, by the ids that the player chose. It may use an id again when its request is over. */
  private readonly inflight = new Map<number, InflightRequest>();
  private readonly bucket: TokenBucket;
  private strikes = 0;
  private badTickets = 0;
  /** True while responses are held back because the player reads too slowly. */
  private paused = false;
  private pauses = 0;
  private maxBuffered = 0;

  constructor(peer: Peer, context: PeerContext) {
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
    const frame = typeof message === 'string' ? parseClientFrame(message) : null;
    if (frame === null) {
      this.noteViolation(typeof message === 'string');
      return;
    }
    peer.lastActivity = Date.now();
    if (frame.t === 'cancel') this.cancel(frame.id);
    else void this.handleRequest(frame);
  }

  /** Called when the player has caught up. */
  resume(): void {
    if (!this.paused) return;
    this.paused = false;
    for (const { response } of this.inflight.values()) response?.resume();
  }

  abortAll(): void {
    for (const id of [...this.inflight.keys()]) this.cancel(id);
  }

  /** Returns for the log what the connection has served, and how well the player kept up. */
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

  /** A player that follows the protocol sends text only. */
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

  /** Sends the refusal itself. The player does not learn the reason. */
  private hasValidTicket({ id, tk }: RequestFrame): boolean {
    const { peer } = this;
    const { counters, limits } = this.context;
    counters.ticketChecks += 1;
    const { deviceKey, deviceId } = this.context.getCredentials();
    const peerAddress = peer.currentAddress();
    const verdict = verifyDirectTicket(tk, deviceKey, deviceId, undefined, { peerAddress });
    if (verdict.binding) {
      countUnder(counters.binding, verdict.binding);
      this.context.logBinding(verdict.binding, tk, peerAddress);
    }
    if (verdict.ok) return true;
    countUnder(counters.rejected, verdict.reason);
    this.sendError(id, 401, 'unauthorized');
    if (FORGED.includes(verdict.reason)) this.badTickets += 1;
    if (this.badTickets >= limits.badTicketLimit) peer.teardown(`${this.badTickets} bad tickets`);
    return false;
  }

  private async forward({ id, m: method, h }: RequestFrame, path: string): Promise<void> {
    const { counters, limits } = this.context;
    const entry: InflightRequest = { connection: new AbortController(), response: null, sent: 0 };
    this.inflight.set(id, entry);
    /** False after a cancel, even when the id is in use again: then nothing more may be sent for this request. */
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

  /** The library also answers false for what it has merely queued: only an exception is a failure. */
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
