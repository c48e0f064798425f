/** Handles one WebRTC connection of a player, from its offer until it is closed. */
import type { DataChannel, PeerConnection } from 'node-datachannel';
import { settledWithin } from '../../../util/settledWithin.js';
import {
  P2P_CHANNEL_LABEL,
  P2P_CHUNK_HEADER_BYTES,
  P2P_DEFAULT_CHUNK_BYTES,
  P2P_PROTOCOL,
} from '../p2pProtocol.js';
import { describeSelectedPair, guard, selectedRemoteAddress } from '../webRtc.js';
import type { PlayerConnection, RequestContext } from './requests.js';
import { PeerRequests } from './requests.js';

/** The part of the server that its connections use. */
export interface PeerContext extends RequestContext {
  onConnected(peer: Peer, pair: string): void;
  /** Called once for every connection, after it was closed. */
  onClosed(peer: Peer, reason: string): void;
}

const MIN_CHUNK_BYTES = 1024;

export class Peer implements PlayerConnection {
  readonly id: string;
  /** The viewer's id. A player can open several connections for one viewer. */
  readonly group: string;
  readonly createdAt = Date.now();
  lastActivity = this.createdAt;
  /** True if the connection was ever established, even when it is interrupted now. */
  connected = false;
  closed = false;
  /** Null until the player opens it. */
  channel: DataChannel | null = null;
  /** The maximum number of response bytes in one message. */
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

  /** Returns the answer to the player's offer, or null when the connection has failed. Throws if the offer is invalid. */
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

  /** Calls `onTimeout` if the player does not open its channel in time. */
  expectChannel(onTimeout: () => void): void {
    if (this.channel) return;
    this.connectTimer = setTimeout(onTimeout, this.context.limits.connectTimeoutMs).unref();
  }

  /** Returns the player's address. It can change during the connection. */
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
        // it was already closed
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
