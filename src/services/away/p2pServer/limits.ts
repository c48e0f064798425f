/** The limits of the peer-to-peer server. */

export interface P2pLimits {
  /** The maximum number of requests in progress on one connection. */
  maxConcurrent: number;
  ratePerSec: number;
  rateBurst: number;
  /** How long to collect this computer's addresses for the answer to an offer. */
  gatherTimeoutMs: number;
  connectTimeoutMs: number;
  idleMs: number;
  /** How long to wait for an interrupted connection to recover. */
  disconnectGraceMs: number;
  /** The number of forged tickets after which a connection is closed. */
  badTicketLimit: number;
  /** The number of invalid frames after which a connection is closed. */
  strikeLimit: number;
  /** Responses are paused while the channel's send buffer contains more bytes than this. */
  highWaterBytes: number;
  /** Paused responses continue when the send buffer contains only this many bytes. */
  lowWaterBytes: number;
  upstreamTimeoutMs: number;
}
