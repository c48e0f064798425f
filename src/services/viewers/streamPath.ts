/** By which way a request reached this recorder. A socket cannot tell: the agent's own forwarders label what they repeat. */
import type { IncomingMessage } from 'node:http';
import { isHomeNetworkAddress } from './homeNetwork.js';

export type StreamPath = 'lan' | 'cloud' | 'relay' | 'direct' | 'p2p';
export type AwayPath = Exclude<StreamPath, 'lan'>;

export const PATH_HEADER = 'x-trevik-path';
export const VIEWER_HEADER = 'x-trevik-viewer';
const FORWARDER_PATHS: readonly AwayPath[] = ['cloud', 'relay', 'direct', 'p2p'];
/** This computer as a socket reports it; the rest of 127.0.0.0/8 is a neighbour like any other. */
const LOOPBACK_ADDRS: readonly string[] = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];

/** The label is believed from this computer alone, and taken off a request that has no right to it. */
export function resolveStreamPath(req: IncomingMessage): StreamPath {
  if (isLoopbackPeer(req)) return forwarderLabel(req) ?? 'lan';
  dropHeader(req, PATH_HEADER);
  return isHomeNetworkAddress(req.socket.remoteAddress) ? 'lan' : 'direct';
}

/** Who asks on the peer-to-peer path: only its server can know. */
export function resolveViewer(req: IncomingMessage, path: StreamPath): string | null {
  if (path !== 'p2p' || !isLoopbackPeer(req)) {
    dropHeader(req, VIEWER_HEADER);
    return null;
  }
  const viewer = firstHeader(req, VIEWER_HEADER) ?? '';
  return /^[\w-]{8,64}$/.test(viewer) ? viewer : null;
}

/** One of the agent's own forwarders, which has checked its viewer's right already. */
export function isLabelledForwarder(req: IncomingMessage): boolean {
  return isLoopbackPeer(req) && forwarderLabel(req) !== undefined;
}

export function isLoopbackPeer(req: IncomingMessage): boolean {
  return LOOPBACK_ADDRS.includes(req.socket.remoteAddress ?? '');
}

/** The header's first value: Node.js joins repeated ones with a comma. */
export function firstHeader(req: IncomingMessage, name: string): string | undefined {
  return req.headersDistinct[name]?.[0];
}

function forwarderLabel(req: IncomingMessage): AwayPath | undefined {
  const label = firstHeader(req, PATH_HEADER);
  return FORWARDER_PATHS.find((path) => path === label);
}

function dropHeader(req: IncomingMessage, name: string): void {
  delete req.headers[name];
  delete req.headersDistinct[name];
}
