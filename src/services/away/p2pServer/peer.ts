/** One WebRTC connection of a player, from its offer to its end. */
import type { DataChannel, PeerConnection } from 'node-datachannel';
import { settledWithin } from '../../util/settledWithin.js';
import type { DirectCredentials } from '../../viewers/callerGate.js';
import type { BindingKind } from '../../viewers/directAddressBinding.js';
import {
  P2P_CHANNEL_LABEL,
  P2P_CHUNK_HEADER_BYTES,
  P2P_DEFAULT_CHUNK_BYTES,
  P2P_PROTOCOL,
} from '../p2pProtocol.js';
import { PeerRequests } from './requests.js';
import type { P2pCounters } from './stats.js';
import { describeSelectedPair, guard, selectedRemoteAddress } from './webRtc.js';

export interface P2pLimits {
  /** The most requests in progress on one connection. */
  maxConcurrent: number;
  ratePerSec: number;
  rateBurst: number;
  /** How long an offer waits while this computer's addresses are being collected for the answer. */
  gatherTimeoutMs: number;
  connectTimeoutMs: number;
  idleMs: number;
  /** How long a connection that was lost may take to come back. */
  disconnectGraceMs: number;
  /** Forged tickets that end a connection. */
  badTicketLimit: number;
  /** Unreadable frames that end a connection. */
  strikeLimit: number;
  /** Responses are paused when the channel's send buffer holds more bytes than this. */
  highWaterBytes: number;
  /** Paused responses continue when the send buffer has shrunk to this many bytes. */
  lowWaterBytes: number;
  upstreamTimeoutMs: number;
}

/** What all connections of one server share. */
export interface PeerContext {
  readonly limits: P2pLimits;
  readonly counters: P2pCounters;
  getCredentials(): DirectCredentials;
  logBinding(kind: BindingKind, ticket: string, peerAddress: string | undefined): void;
  onConnected(peer: Peer, pair: string): void;
  /** Called once for each connection, after it has been closed. */
  onClosed(peer: Peer, reason: string): void;
}

const MIN_CHUNK_BYTES = 1024;

export class Peer {
  readonly id: string;
  /** Names the viewer. All connections of one play have the same group. */
  readonly group: string;
  readonly createdAt = Date.now();
  lastActivity = this.createdAt;
  /** Stays true when an established connection is lost. */
  connected = false;
  closed = false;
  /** Null until the player has opened it. */
  channel: DataChannel | null = null;
  /** How many bytes of a response fit into one message. */
  chunkBytes = P2P_DEFAULT_CHUNK_BYTES;
  readonly requests: PeerRequests;

  private readonly connection: PeerConnection;
  private readonly context: PeerContext;
  private connectTimer: NodeJS.Timeout | undefined;
  private graceTimer: NodeJS.Timeout | undefined;
  private remoteAddress: string | null = null;

  constructor(id: string, group: string, connection: PeerConnection, context: PeerContext) {
    this.id = id;
    this.group = group;
    this.connection = connection;
    this.context = context;
    this.requests = new PeerRequests(this, context);
  }

  /** Takes the player's offer and returns the answer to it; null when there is none. Throws when the offer is not valid. */
  async answer(offer: string): Promise<string | null> {
    const { connection } = this;
    const gathered = new Promise<void>((resolve) => {
      const follow = (state: string) => (state === 'complete' ? resolve() : undefined);
      connection.onGatheringStateChange(guard('gathering', follow));
    });
    connection.onStateChange(guard('stateChange', (state) => this.followState(state)));
    connection.onDataChannel(guard('dataChannel', (channel) => this.attach(channel)));
    connection.setRemoteDescription(offer, 'offer');
    await settledWithin(gathered, this.context.limits.gatherTimeoutMs);
    if (this.closed) return null;
    const description = connection.localDescription();
    return description?.type === 'answer' && description.sdp !== '' ? description.sdp : null;
  }

  /** Calls `onTimeout` unless the player opens its channel in time. */
  expectChannel(onTimeout: () => void): void {
    if (this.channel) return;
    this.connectTimer = setTimeout(onTimeout, this.context.limits.connectTimeoutMs).unref();
  }

  /** Returns the address that the player's packets come from. It can change while the connection lasts. */
  currentAddress(): string | undefined {
    this.remoteAddress = selectedRemoteAddress(this.connection) ?? this.remoteAddress;
    return this.remoteAddress ?? undefined;
  }

  teardown(reason: string): void {
    if (this.closed) return;
    this.closed = true;
    clearTimeout(this.connectTimer);
    clearTimeout(this.graceTimer);
    this.requests.abortAll();
    for (const part of [this.channel, this.connection]) {
      try {
        part?.close();
      } catch {
        // it has closed by itself
      }
    }
    this.context.onClosed(this, reason);
  }

  private followState(state: string): void {
    if (this.closed) return;
    if (state === 'failed' || state === 'closed') this.teardown(`ice ${state}`);
    else if (state === 'connected') this.noteConnected();
    else if (state === 'disconnected') {
      const { disconnectGraceMs } = this.context.limits;
      this.graceTimer ??= setTimeout(() => this.teardown('ice disconnected'), disconnectGraceMs).unref();
    }
  }

  private noteConnected(): void {
    clearTimeout(this.graceTimer);
    this.graceTimer = undefined;
    if (this.connected) return;
    this.connected = true;
    this.currentAddress(); // known before the first request
    this.context.onConnected(this, describeSelectedPair(this.connection));
  }

  private attach(channel: DataChannel): void {
    const [label, protocol] = [channel.getLabel(), channel.getProtocol()]; // a closed channel does not answer
    // Every channel needs this callback: without it, the process can crash when the library is cleaned up.
    channel.onClosed(guard('closed', () => channel === this.channel && this.teardown('channel closed')));
    const isExpected = label === P2P_CHANNEL_LABEL && protocol === P2P_PROTOCOL;
    if (this.closed || this.channel || !isExpected) {
      channel.close();
      if (!this.closed && !this.channel) this.refuse(label, protocol);
      return;
    }
    this.channel = channel;
    const allowed = channel.maxMessageSize() - P2P_CHUNK_HEADER_BYTES;
    if (allowed > 0) this.chunkBytes = Math.max(MIN_CHUNK_BYTES, Math.min(allowed, P2P_DEFAULT_CHUNK_BYTES));
    channel.setBufferedAmountLowThreshold(this.context.limits.lowWaterBytes);
    channel.onBufferedAmountLow(guard('bufferedAmountLow', () => this.requests.resume()));
    channel.onMessage(guard('message', (message) => this.requests.handleMessage(message)));
    channel.onError(guard('error', (error) => this.teardown(`channel error: ${error}`)));
    this.lastActivity = Date.now();
    clearTimeout(this.connectTimer);
  }

  private refuse(label: string, protocol: string): void {
    this.context.counters.protocolViolations += 1;
    this.teardown(`unexpected channel "${label}" (${protocol || 'no protocol'})`);
  }
}
