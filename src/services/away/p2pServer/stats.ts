/** What the peer-to-peer server has counted since it was made. */
import type { BindingKind } from '../../viewers/directAddressBinding.js';

export interface P2pStats {
  /** Connections now, in any state. */
  peersNow: number;
  peersConnectedNow: number;
  /** Viewers with a connection now. One may hold several. */
  viewersNow: number;
  /** Offers that got an answer. */
  answered: number;
  /** Offers that were refused, by the error word of the answer. */
  refused: Record<string, number>;
  connected: number;
  /** Connections whose data channel did not open in time. */
  connectTimeouts: number;
  viewersConnected: number;
  /** Viewers none of whose connections came about. */
  viewersFailed: number;
  requests: number;
  served: number;
  notFound: number;
  rateLimited: number;
  ticketChecks: number;
  /** Refused tickets by their reason. */
  rejected: Record<string, number>;
  upstreamErrors: number;
  /** Binary messages, frames that cannot be read, and unexpected channels. */
  protocolViolations: number;
  /** Bytes of response bodies. */
  bytesSent: number;
  /** How the latest connection came about. */
  lastPair: string | null;
  binding: Partial<Record<BindingKind, number>>;
}

export type P2pCounters = Omit<P2pStats, 'peersNow' | 'peersConnectedNow' | 'viewersNow'>;

export function newCounters(): P2pCounters {
  return {
    answered: 0,
    refused: {},
    connected: 0,
    connectTimeouts: 0,
    viewersConnected: 0,
    viewersFailed: 0,
    requests: 0,
    served: 0,
    notFound: 0,
    rateLimited: 0,
    ticketChecks: 0,
    rejected: {},
    upstreamErrors: 0,
    protocolViolations: 0,
    bytesSent: 0,
    lastPair: null,
    binding: {},
  };
}

export function countUnder<K extends string>(counts: Partial<Record<K, number>>, key: K): void {
  counts[key] = (counts[key] ?? 0) + 1;
}
