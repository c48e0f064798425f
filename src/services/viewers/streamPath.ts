/** Finds out by which path a request has arrived. The agent's own forwarders send it in a header. */
import type { IncomingMessage } from 'node:http';
import { isHomeNetworkAddress } from './homeNetwork.js';

export type StreamPath = 'lan' | 'cloud' | 'relay' | 'direct' | 'p2p';
export type AwayPath = Exclude<StreamPath, 'lan'>;

export const PATH_HEADER = 'x-trevik-path';
export const VIEWER_HEADER = 'x-trevik-viewer';
const FORWARDER_PATHS: readonly AwayPath[] = ['cloud', 'relay', 'direct', 'p2p'];
/** The loopback addresses of this computer. Other addresses in 127.0.0.0/8 count as devices in the home network. */
const LOOPBACK_ADDRS: readonly string[] = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];

/**
 * Returns the path of a request. The header counts only if the request comes from this computer, and is removed
 * otherwise.
 */
export function resolveStreamPath(req: IncomingMessage): StreamPath {
  if (isLoopbackPeer(req)) return forwarderLabel(req) ?? 'lan';
  dropHeader(req, PATH_HEADER);
  return isHomeNetworkAddress(req.socket.remoteAddress) ? 'lan' : 'direct';
}

/** Returns the id of the viewer on the peer-to-peer path, which the peer-to-peer server sends in a header. */
export function resolveViewer(req: IncomingMessage, path: StreamPath): string | null {
  if (path !== 'p2p' || !isLoopbackPeer(req)) {
    dropHeader(req, VIEWER_HEADER);
    return null;
  }
  const viewer = firstHeader(req, VIEWER_HEADER) ?? '';
  return /^[\w-]{8,64}$/.test(viewer) ? viewer : null;
}

/** Returns whether the request comes from one of the agent's forwarders, which have authorized the viewer. */
export function isLabelledForwarder(req: IncomingMessage): boolean {
  return isLoopbackPeer(req) && forwarderLabel(req) !== undefined;
}

export function isLoopbackPeer(req: IncomingMessage): boolean {
  return LOOPBACK_ADDRS.includes(req.socket.remoteAddress ?? '');
}

/** Returns the first value of a header. In `req.headers`, repeated headers are joined with a comma. */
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
