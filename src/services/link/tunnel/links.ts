/** The sockets that away viewers' requests arrive on: to the backend or to a relay, each with its own way of being sent to. */
import { WebSocket } from 'ws';
import type { JsonRecord } from '../../util/records.js';
import { DEFAULT_CHUNK_SIZE, DEFAULT_SERVER_WINDOW } from '../tunnelV2.js';

export interface TunnelLink {
  readonly kind: 'cloud' | 'relay';
  /** What arrives on a link is answered on it, also when a newer socket has taken its place. */
  readonly socket: WebSocket;
  /** The most payload bytes in one frame. */
  chunkSize: number;
  /** Chunks of one request that may be on their way without an `ack`. */
  window: number;
}

/** Without a limit a peer that takes the connection and then says nothing would hold the dial for good. */
const HANDSHAKE_LIMIT_MS = 15_000;

/** Video is compressed already: to deflate it again would cost most of the link's speed. */
export function dialSocket(url: string, headers: Record<string, string>): WebSocket {
  return new WebSocket(url, { headers, handshakeTimeout: HANDSHAKE_LIMIT_MS, perMessageDeflate: false });
}

export function makeLink(kind: TunnelLink['kind'], socket: WebSocket): TunnelLink {
  return { kind, socket, chunkSize: DEFAULT_CHUNK_SIZE, window: DEFAULT_SERVER_WINDOW };
}

/** A text goes out as a text message, bytes as a binary one. On a socket that is not open nobody waits for it any more. */
export function sendOn({ socket }: TunnelLink, message: string | Buffer): void {
  if (socket.readyState === WebSocket.OPEN) socket.send(message);
}

export function sendJson(link: TunnelLink, message: JsonRecord): void {
  sendOn(link, JSON.stringify(message));
}
