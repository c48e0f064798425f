/** The statistics of the peer-to-peer server. */
import type { TicketCounts } from '../ticketCheck.js';

/** The numbers since the server started. */
export interface P2pCounters extends TicketCounts {
  /** Offers that were answered. */
  answered: number;
  /** Refused offers by the error in the answer. */
  refused: Record<string, number>;
  connected: number;
  /** Connections whose data channel did not open in time. */
  connectTimeouts: number;
  viewersConnected: number;
  /** Viewers whose connections all failed. */
  viewersFailed: number;
  requests: number;
  served: number;
  notFound: number;
  rateLimited: number;
  ticketChecks: number;
  upstreamErrors: number;
  /** Binary messages, invalid frames and unexpected channels. */
  protocolViolations: number;
  /** Bytes of response bodies. */
  bytesSent: number;
  /** The type of the latest connection, for the log. */
  lastPair: string | null;
}

export interface P2pStats extends P2pCounters {
  /** Current connections, in any state. */
  peersNow: number;
  peersConnectedNow: number;
  /** Viewers with a connection. One viewer can have several. */
  viewersNow: number;
}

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
