/**
 * Connects players away from home to this agent over WebRTC, without an open port on the router. The backend only forwards
 * a player's offer and the answer to it.
 */
import { randomBytes } from 'node:crypto';
import type { PeerConnection } from 'node-datachannel';
import { config } from '../../config.js';
import { errorText } from '../../util/records.js';
import type { DirectCredentials } from '../viewers/callerGate.js';
import { P2P_MAX_MESSAGE_BYTES, sanitizeGroup, sanitizeIceServers, sanitizeOffer } from './p2pProtocol.js';
import type { P2pLimits } from './p2pServer/limits.js';
import type { PeerContext } from './p2pServer/peer.js';
import { Peer } from './p2pServer/peer.js';
import type { P2pStats } from './p2pServer/stats.js';
import { newCounters } from './p2pServer/stats.js';
import { resolveStunServers } from './p2pServer/stunServers.js';
import type { TicketCheck } from './ticketCheck.js';
import { countUnder, createTicketCheck } from './ticketCheck.js';
import { loadWebRtcModule } from './webRtc.js';

export type { P2pStats };

export interface P2pServerOptions extends Partial<P2pLimits> {
  /** Returns what tickets are checked against. Called for every offer and every request. */
  getCredentials(): DirectCredentials;
  /** The maximum number of connections, in any state. */
  maxPeers?: number;
  /** The maximum number of connections of one viewer. */
  maxPeersPerViewer?: number;
  /** After how many milliseconds without activity a new viewer can replace a viewer. */
  evictQuietMs?: number;
  /** Called when a player has connected or disconnected. */
  onChange?(): void;
}

export type P2pRefusal = 'closed' | 'not_armed' | 'bad_offer' | 'busy' | 'unavailable' | 'internal';
export type P2pAnswer = { ok: true; sdp: string } | { ok: false; error: P2pRefusal };

export interface P2pServer {
  /** Answers an offer. The arguments come from the backend unchecked. */
  answer(offer: unknown, iceServers: unknown, group: unknown): Promise<P2pAnswer>;
  stats(): P2pStats;
  /** Closes all connections. The reason is logged. */
  disconnectAll(reason: string): void;
  /** Closes all connections and refuses all later offers. */
  close(): void;
}

/** Enough for two viewers with four connections each, and for a player that reloads. */
export const DEFAULT_MAX_PEERS = 12;
export const P2P_PEERS_PER_VIEWER = 4;
const DEFAULT_LIMITS: P2pLimits = {
  maxConcurrent: 8,
  ratePerSec: 20,
  rateBurst: 60,
  gatherTimeoutMs: 1500,
  connectTimeoutMs: 15_000,
  idleMs: 60_000,
  disconnectGraceMs: 10_000,
  badTicketLimit: 5,
  strikeLimit: 5,
  highWaterBytes: 1_048_576,
  lowWaterBytes: 262_144,
  upstreamTimeoutMs: 30_000,
};
const IDLE_CHECK_MS = 5000;
const EVICT_QUIET_MS = 15_000;
/** Starts the viewer id of a connection whose offer contains none. It then counts as a separate viewer. */
const UNGROUPED = 'peer-';
const MAX_REMEMBERED_VIEWERS = 1000;

export function createP2pServer(options: P2pServerOptions): P2pServer {
  return new Server(options);
}

class Server implements P2pServer, PeerContext {
  readonly limits: P2pLimits;
  readonly counters = newCounters();
  readonly checkTicket: TicketCheck;
  private readonly options: P2pServerOptions;
  private readonly maxPeers: number;
  private readonly maxPerViewer: number;
  private readonly peers = new Set<Peer>();
  /** The ids of the viewers that have connected at least once. */
  private readonly connectedGroups = new Set<string>();
  private readonly idleSweep: NodeJS.Timeout;
  private closed = false;

  constructor(options: P2pServerOptions) {
    this.options = options;
    this.limits = { ...DEFAULT_LIMITS, ...options };
    this.checkTicket = createTicketCheck('p2p', options.getCredentials, this.counters);
    this.maxPeers = options.maxPeers ?? DEFAULT_MAX_PEERS;
    this.maxPerViewer = Math.min(options.maxPeersPerViewer ?? P2P_PEERS_PER_VIEWER, this.maxPeers);
    const checkMs = Math.min(IDLE_CHECK_MS, this.limits.idleMs / 4);
    this.idleSweep = setInterval(() => this.closeIdlePeers(), checkMs).unref();
  }

  async answer(offer: unknown, iceServers: unknown, group: unknown): Promise<P2pAnswer> {
    const answer = await this.tryAnswer(offer, iceServers, sanitizeGroup(group));
    if (!answer.ok) countUnder(this.counters.refused, answer.error);
    return answer;
  }

  stats(): P2pStats {
    const connected = [...this.peers].filter((peer) => peer.connected);
    return {
      ...structuredClone(this.counters),
      peersNow: this.peers.size,
      peersConnectedNow: connected.length,
      viewersNow: new Set(connected.map(({ group }) => group)).size,
    };
  }

  disconnectAll(reason: string): void {
    for (const peer of this.peers) peer.teardown(reason);
  }

  close(): void {
    this.closed = true;
    clearInterval(this.idleSweep);
    this.disconnectAll('server closed');
  }

  onConnected(peer: Peer, pair: string): void {
    this.counters.connected += 1;
    this.counters.lastPair = pair;
    if (!this.connectedGroups.has(peer.group)) {
      this.counters.viewersConnected += 1;
      if (this.connectedGroups.size > MAX_REMEMBERED_VIEWERS) this.connectedGroups.clear();
      this.connectedGroups.add(peer.group);
    }
    const ms = Date.now() - peer.createdAt;
    console.log(`[p2p] peer ${this.peerName(peer)} connected (${pair}) in ${ms} ms`);
    this.options.onChange?.();
  }

  onClosed(peer: Peer, reason: string): void {
    const name = this.peerName(peer);
    this.peers.delete(peer);
    const seconds = Math.round((Date.now() - peer.createdAt) / 1000);
    console.log(`[p2p] peer ${name} closed (${reason}) after ${seconds}s: ${peer.requests.summary()}`);
    if (peer.connected) this.options.onChange?.();
  }

  private async tryAnswer(offer: unknown, iceServers: unknown, group: string | null): Promise<P2pAnswer> {
    const refuse = (error: P2pRefusal): P2pAnswer => ({ ok: false, error });
    if (this.closed) return refuse('closed');
    const { deviceKey, deviceId } = this.options.getCredentials();
    if (!deviceKey || !deviceId) return refuse('not_armed');
    const verdict = sanitizeOffer(offer);
    if (!verdict.ok) return refuse('bad_offer');
    const stunServers = await resolveStunServers(sanitizeIceServers(iceServers) ?? config.stunServers);
    if (this.closed) return refuse('closed');
    const id = randomBytes(4).toString('hex');
    const viewer = group ?? `${UNGROUPED}${id}`;
    if (!this.makeRoom(viewer)) return refuse('busy');
    const connection = openConnection(id, stunServers);
    if (typeof connection === 'string') return refuse(connection);

    const peer = new Peer(id, viewer, connection, this);
    this.peers.add(peer); // must come before the next `await`, so that simultaneous offers cannot exceed the limit
    try {
      const sdp = await peer.answer(verdict.sdp);
      if (sdp === null) {
        peer.teardown('no local answer');
        return refuse('internal');
      }
      peer.expectChannel(() => this.noteTimeout(peer));
      this.counters.answered += 1;
      const candidates = sdp.match(/^a=candidate:/gm)?.length ?? 0;
      const ms = Date.now() - peer.createdAt;
      console.log(`[p2p] answered peer ${this.peerName(peer)} with ${candidates} candidates in ${ms} ms`);
      return { ok: true, sdp };
    } catch (error) {
      peer.teardown(`bad offer: ${errorText(error)}`);
      return refuse('bad_offer');
    }
  }

  /** Closes another connection if there are too many for a new one of this viewer. Returns false when all are in use. */
  private makeRoom(group: string): boolean {
    const own = [...this.peers].filter((peer) => peer.group === group);
    if (own.length >= this.maxPerViewer) {
      const [replaced] = own
        .filter((peer) => !peer.connected || peer.requests.inProgress === 0)
        .sort((a, b) => a.lastActivity - b.lastActivity);
      if (!replaced) return false;
      replaced.teardown('replaced by a new connection of the same viewer');
    }
    if (this.peers.size < this.maxPeers) return true;

    const quietSince = Date.now() - (this.options.evictQuietMs ?? EVICT_QUIET_MS);
    const [evicted] = [...this.peers]
      .filter((peer) => peer.group !== group)
      .map((peer) => ({ peer, activity: this.groupActivity(peer.group) }))
      .filter(
        ({ peer, activity }) => !peer.connected || (peer.requests.inProgress === 0 && activity < quietSince),
      )
      .sort(
        (a, b) =>
          Number(a.peer.connected) - Number(b.peer.connected) ||
          a.activity - b.activity ||
          a.peer.lastActivity - b.peer.lastActivity,
      );
    evicted?.peer.teardown('evicted for a new peer');
    return evicted !== undefined;
  }

  private groupActivity(group: string): number {
    return Math.max(
      ...[...this.peers].filter((peer) => peer.group === group).map((peer) => peer.lastActivity),
    );
  }

  private noteTimeout(peer: Peer): void {
    this.counters.connectTimeouts += 1;
    peer.teardown('channel did not open');
    const isLast = ![...this.peers].some(({ group }) => group === peer.group);
    if (isLast && !this.connectedGroups.has(peer.group)) this.counters.viewersFailed += 1;
  }

  private closeIdlePeers(): void {
    const idleSince = Date.now() - this.limits.idleMs;
    for (const peer of this.peers)
      if (peer.channel && peer.requests.inProgress === 0 && peer.lastActivity < idleSince)
        peer.teardown('idle');
  }

  /** Returns the name of a connection for the log, with the number of connections that its viewer has. */
  private peerName({ id, group }: Peer): string {
    if (group.startsWith(UNGROUPED)) return id;
    const held = [...this.peers].filter((peer) => peer.group === group).length;
    return `${id} (viewer ${group.slice(0, 8)}, ${held}/${this.maxPerViewer})`;
  }
}

/** Creates a connection. When that fails, returns the error for the backend. */
function openConnection(id: string, iceServers: string[]): PeerConnection | 'unavailable' | 'internal' {
  const library = loadWebRtcModule();
  if (library === null) return 'unavailable';
  try {
    return new library.PeerConnection(`korva-p2p-${id}`, {
      iceServers,
      enableIceTcp: false,
      maxMessageSize: P2P_MAX_MESSAGE_BYTES,
    });
  } catch (error) {
    console.warn(`[p2p] could not create a peer connection: ${errorText(error)}`);
    return 'internal';
  }
}
