/** Decides who may use the local server, by the requested host, the caller's network and the caller's credential. */
import { execFileSync } from 'node:child_process';
import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { isIP, isIPv4 } from 'node:net';
import { hostname } from 'node:os';
import { getLocalStreamToken } from '../core/userConfig.js';
import { verifyDirectTicket } from './directTickets.js';
import { isHomeNetworkAddress } from './homeNetwork.js';
import { firstHeader, isLoopbackPeer } from './streamPath.js';

export interface DirectCredentials {
  deviceKey: Uint8Array | null;
  deviceId: string | null;
}

export type CallerVerdict = 'admitted' | 'unauthorized' | 'outside';

const SCUTIL_TIMEOUT_MS = 2000;
const REFUSAL_LOG_INTERVAL_MS = 3_600_000;
const MAX_LOGGED_ADDRESSES = 1000;

const outsideRefusalsLogged = new Map<string, number>();
let getDirectCredentials = (): DirectCredentials => ({ deviceKey: null, deviceId: null });
let localHostName: string | null | undefined;

/** Sets the function that returns the key and device id for checking tickets. Until then, every ticket is refused. */
export function setDirectCredentials(read: () => DirectCredentials): void {
  getDirectCredentials = read;
}

/**
 * Callers on this computer need no credential, unless the request may come from a foreign web page. Players at home need
 * the LAN token. All others need a ticket: through a forwarded port, the LAN token is not accepted.
 */
export function authorizeCaller(
  req: IncomingMessage,
  queryToken: string | null,
  loopbackTrusted: boolean,
): CallerVerdict {
  if (loopbackTrusted && isLoopbackPeer(req)) return 'admitted';
  const peer = req.socket.remoteAddress ?? '';
  const bearer = /^Bearer (.+)$/s.exec(firstHeader(req, 'authorization') ?? '')?.[1];
  const credential = bearer ?? queryToken;
  if (isHomeNetworkAddress(peer)) {
    return credential && tokensEqual(credential, getLocalStreamToken()) ? 'admitted' : 'unauthorized';
  }
  const { deviceKey, deviceId } = getDirectCredentials();
  const verdict = verifyDirectTicket(credential, deviceKey, deviceId, undefined, { peerAddress: peer });
  if (verdict.ok) return 'admitted';
  noteOutsideRefusal(peer, verdict.reason);
  return 'outside';
}

/** Refuses host names of others. This stops DNS rebinding, where a page lets its own name point to this computer. */
export function isAcceptableHost(header: string | undefined, ownNames = ownHostNames): boolean {
  if (!header?.trim()) return true; // not a browser: browsers always send this header
  const host = hostOfHeader(header).replace(/\.$/, '');
  const [address = ''] = host.split('%');
  return isIP(address) !== 0 || host === 'localhost' || ownNames().has(host);
}

/** Returns whether the Host header names this computer as localhost, or is missing. */
export function isLoopbackHost(header: string | undefined): boolean {
  const host = hostOfHeader(header ?? '').replace(/\.$/, '');
  return ['', 'localhost', '::1'].includes(host) || (isIPv4(host) && host.startsWith('127.'));
}

/** Returns the host without its port, in lower case. */
export function hostOfHeader(header: string): string {
  const value = header.trim().toLowerCase();
  const bracketed = /^\[([^\]]*)\]/.exec(value)?.[1];
  if (bracketed !== undefined) return bracketed;
  const [host = '', ...rest] = value.split(':');
  return rest.length === 1 ? host : value;
}

/** Returns the names of this computer. Other ".local" names are not accepted, because any device can claim one. */
export function ownHostNames(name = hostname(), localName = macLocalHostName()): Set<string> {
  const names = new Set<string>();
  for (const raw of [name, localName ?? '']) {
    const full = raw.trim().toLowerCase().replace(/\.$/, '');
    const [label] = full.split('.');
    if (label) for (const own of [full, label, `${label}.local`]) names.add(own);
  }
  return names;
}

/** Returns the name that macOS announces on the home network, which can differ from the host name. Read only once. */
export function macLocalHostName(): string | null {
  if (localHostName !== undefined) return localHostName;
  localHostName = null;
  if (process.platform !== 'darwin') return null;
  try {
    const output = execFileSync('/usr/sbin/scutil', ['--get', 'LocalHostName'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: SCUTIL_TIMEOUT_MS,
    });
    localHostName = output.trim().toLowerCase() || null;
  } catch {
    // use only the host name
  }
  return localHostName;
}

export function tokensEqual(presented: string, expected: string): boolean {
  const [a, b] = [Buffer.from(presented), Buffer.from(expected)];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** Logs a refusal once an hour for each address, so that a port scanner does not fill the log. */
function noteOutsideRefusal(peer: string, reason: string): void {
  const now = Date.now();
  const before = outsideRefusalsLogged.get(peer);
  if (before !== undefined && now - before < REFUSAL_LOG_INTERVAL_MS) return;
  if (outsideRefusalsLogged.size > MAX_LOGGED_ADDRESSES) outsideRefusalsLogged.clear();
  outsideRefusalsLogged.set(peer, now);
  console.warn(`[localServer] refused a request from outside the home network (${peer}): ${reason}`);
}
