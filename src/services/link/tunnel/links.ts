/** The connections to the backend and to a relay, through which the requests of viewers away from home arrive. */
import { WebSocket } from 'ws';
import type { JsonRecord } from '../../../util/records.js';
import { DEFAULT_CHUNK_SIZE, DEFAULT_SERVER_WINDOW } from '../tunnelV2.js';

export interface TunnelLink {
  readonly kind: 'cloud' | 'relay';
  /** Requests are answered on the socket on which they arrived, even if there is a newer one. */
  readonly socket: WebSocket;
  /** When the backend accepted the connection, in epoch ms; null before that, and for a relay. */
  acceptedAtMs: number | null;
  /** The maximum payload of a frame, in bytes. */
  chunkSize: number;
  /** How many chunks of one request may be sent before an `ack` arrives. */
  window: number;
}

/** Without this limit, a server that accepts the connection and then does not answer would block it forever. */
const HANDSHAKE_LIMIT_MS = 15_000;

/** Opens a WebSocket without compression, which would make it much slower. Video is already compressed. */
export function dialSocket(url: string, headers: Record<string, string>): WebSocket {
  return new WebSocket(url, { headers, handshakeTimeout: HANDSHAKE_LIMIT_MS, perMessageDeflate: false });
}

export function makeLink(kind: TunnelLink['kind'], socket: WebSocket): TunnelLink {
  return {
    kind,
    socket,
    acceptedAtMs: null,
    chunkSize: DEFAULT_CHUNK_SIZE,
    window: DEFAULT_SERVER_WINDOW,
  };
}

/** Sends a string as a text message, and bytes as a binary one. Does nothing when the socket is not open. */
export function sendOn({ socket }: TunnelLink, message: string | Buffer): void {
  if (socket.readyState === WebSocket.OPEN) socket.send(message);
}

export function sendJson(link: TunnelLink, message: JsonRecord): void {
  sendOn(link, JSON.stringify(message));
}
