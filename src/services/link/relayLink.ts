/**
 * Keeps the agent attached to at most one relay, through which viewers away from home can stream. The heartbeat's
 * replies drive it: they bring the relays and the ticket, and a reply without a ticket ends the attachment.
 */
import type { WebSocket } from 'ws';
import { config } from '../../config.js';
import { jwtClaims } from '../../session/auth.js';
import { textOrNull } from '../util/records.js';
import { createBackoff } from './backoff.js';
import { keepAlive } from './keepalive.js';
import { resolveRelayHosts, setServerRelayHosts } from './relayHosts.js';
import { hostToBase, pickRelayHost } from './relayLink/health.js';
import type { TunnelLink } from './tunnel.js';
import { cancelLinkRequests, dialSocket, serveRelayLink } from './tunnel.js';
import { encodeHello } from './tunnelV2.js';

export { resolveRelayHosts as configuredRelayHosts } from './relayHosts.js';

/** From the first step of the connection to its end. */
interface Attachment {
  host: string;
  socket: WebSocket;
  /** Whose attachment the relay takes it for. */
  identity: string | null;
  /** Null until the relay has taken the socket. */
  link: TunnelLink | null;
}

const backoff = createBackoff();
let stopped = true;
/** The agent's permission to use a relay. The relay alone verifies it. */
let ticket: string | null = null;
let attachment: Attachment | null = null;
let isChoosing = false;
let redial: NodeJS.Timeout | null = null;
let saidNoHosts = false;

/** Nothing is dialled before a heartbeat has brought a ticket. */
export function startRelayLink(): void {
  stopped = false;
  backoff.reset();
  console.log('[relay] ready — waiting for an attach ticket');
}

export function stopRelayLink(): void {
  stopped = true;
  ticket = null;
  detach();
}

/** Takes the ticket of a heartbeat reply; anything but a text is none. The newest is for the next dial. */
export function setRelayTicket(offered: unknown): void {
  const held = ticket;
  ticket = textOrNull(offered);
  if (ticket === null) {
    if (held !== null || attachment !== null)
      console.log('[relay] no attach ticket on this heartbeat — detaching');
    detach();
    return;
  }
  if (isForAnother(ticket)) {
    console.log('[relay] attach ticket is for a different account or recorder — re-attaching');
    detach();
  }
  if (redial === null) void dial();
}

/** Takes the relays of a heartbeat reply. An attachment to one that is no longer listed stays until it ends. */
export function applyServerRelayHosts(offered: unknown): void {
  if (!setServerRelayHosts(offered)) return;
  saidNoHosts = false;
  void dial();
}

export function getAttachedRelayHost(): string | null {
  return attachment?.link ? attachment.host : null;
}

/** The account and the recorder that a ticket is for, read without verifying it. */
export function ticketIdentity(text: string): string | null {
  const [version, , signature, ...more] = text.split('.');
  if (version !== 'v1' || signature === undefined || more.length > 0) return null;
  const { u, d } = jwtClaims(text); // a ticket carries its payload where an access token does
  return typeof u === 'string' && typeof d === 'string' ? `${u}|${d}` : null;
}

/** Never rejects. A ticket or a host list that comes while a relay is being chosen is heeded before the socket opens. */
async function dial(): Promise<void> {
  if (stopped || isChoosing || attachment !== null || ticket === null) return;
  const hosts = resolveRelayHosts();
  if (hosts.length === 0) {
    if (!saidNoHosts) console.log('[relay] TREVIK_RELAY_HOSTS is empty — relay path unavailable');
    saidNoHosts = true;
    return;
  }
  isChoosing = true;
  const host = await pickRelayHost(hosts);
  isChoosing = false;
  if (stopped || ticket === null) return;
  if (host !== null && !resolveRelayHosts().includes(host)) return dial();
  if (host === null) {
    console.warn(`[relay] no healthy relay among ${hosts.length} host(s)`);
    scheduleRedial();
    return;
  }
  try {
    attach(host, ticket);
  } catch (error) {
    console.warn(`[relay] ${host} could not be dialled`, error);
    scheduleRedial();
  }
}

function attach(host: string, presented: string): void {
  console.log(`[relay] attaching to ${host}`);
  const url = `${hostToBase(host).replace(/^http/i, 'ws')}/attach`; // https becomes wss
  const socket = dialSocket(url, { authorization: `Bearer ${presented}` });
  const own: Attachment = { host, socket, identity: ticketIdentity(presented), link: null };
  attachment = own;

  socket.on('unexpected-response', (_, { statusCode }) => {
    console.warn(`[relay] ${host} refused the attachment (${statusCode})`);
    detach();
    // A newer one may have come meanwhile, which the relay has not seen.
    if ((statusCode === 401 || statusCode === 403) && ticket === presented) ticket = null;
    scheduleRedial();
  });
  socket.on('open', () => {
    backoff.reset();
    own.link = serveRelayLink(socket);
    console.log(`[relay] attached to ${host}`);
    socket.send(encodeHello(config.agentVersion));
    keepAlive(socket, { tag: '[relay]', name: host });
  });
  socket.on('error', (error) => {
    if (attachment === own) console.warn(`[relay] ${host} socket error: ${error.message}`);
  });
  socket.on('close', (code) => {
    if (own.link !== null) cancelLinkRequests(own.link); // also those that came while it was closing
    if (attachment !== own) return;
    console.log(`[relay] ${host} closed (code=${code})`);
    attachment = null;
    scheduleRedial();
  });
}

/** Ends the attachment, or the wait for the next one. */
function detach(): void {
  if (redial !== null) clearTimeout(redial);
  redial = null;
  const ended = attachment;
  attachment = null; // first, so that its end is no loss
  if (ended?.link) cancelLinkRequests(ended.link);
  ended?.socket.close();
}

function isForAnother(offered: string): boolean {
  const current = attachment?.identity ?? null;
  const next = ticketIdentity(offered);
  return current !== null && next !== null && next !== current;
}

/** Without a ticket the next heartbeat's is waited for. */
function scheduleRedial(): void {
  if (stopped || ticket === null || redial !== null) return;
  const delayMs = backoff.next();
  console.log(`[relay] re-dialling in ${delayMs / 1000}s`);
  redial = setTimeout(() => {
    redial = null;
    void dial();
  }, delayMs).unref();
}
