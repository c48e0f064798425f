/**
 * Keeps a connection to one relay, through which viewers away from home can stream. The heartbeat's replies contain the
 * list of relays and a ticket. A reply without a ticket ends the connection.
 */
import type { WebSocket } from 'ws';
import { config } from '../../config.js';
import { jwtClaims } from '../../session/auth.js';
import { textOrNull } from '../../util/records.js';
import { createBackoff } from './backoff.js';
import { keepAlive } from './keepalive.js';
import { resolveRelayHosts, setServerRelayHosts } from './relayHosts.js';
import { hostToBase, pickRelayHost } from './relayLink/health.js';
import type { TunnelLink } from './tunnel.js';
import { cancelLinkRequests, dialSocket, serveRelayLink } from './tunnel.js';
import { encodeHello } from './tunnelV2.js';

export { resolveRelayHosts as configuredRelayHosts } from './relayHosts.js';

/** A connection to a relay, from the first attempt until it ends. */
interface Attachment {
  host: string;
  socket: WebSocket;
  /** The account and agent in the ticket that was used. */
  identity: string | null;
  /** Null until the socket is open. */
  link: TunnelLink | null;
}

const backoff = createBackoff();
let stopped = true;
/** The ticket for the relay, which verifies it. Null means that the agent may not use relays. */
let ticket: string | null = null;
let attachment: Attachment | null = null;
let isChoosing = false;
let redial: NodeJS.Timeout | null = null;
let saidNoHosts = false;

/** Allows connections. The first one is made when a heartbeat reply brings a ticket. */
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

/** Stores the ticket of a heartbeat reply for the next connection. Without a ticket, the current connection ends. */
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

/** Stores the relays of a heartbeat reply. A connection to a relay that is no longer listed is not closed. */
export function applyServerRelayHosts(offered: unknown): void {
  if (!setServerRelayHosts(offered)) return;
  saidNoHosts = false;
  void dial();
}

export function getAttachedRelayHost(): string | null {
  return attachment?.link ? attachment.host : null;
}

/** Returns the account and agent in a ticket, without verifying it. */
export function ticketIdentity(text: string): string | null {
  const [version, , signature, ...more] = text.split('.');
  if (version !== 'v1' || signature === undefined || more.length > 0) return null;
  const { u, d } = jwtClaims(text); // a ticket has its payload in the same place as an access token
  return typeof u === 'string' && typeof d === 'string' ? `${u}|${d}` : null;
}

/**
 * Connects to a relay. Never rejects. Checks the ticket and the list again after the relay was chosen, which takes
 * time.
 */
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
    // Forget the refused ticket, unless a newer one has arrived in the meantime.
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
    if (own.link !== null) cancelLinkRequests(own.link); // also requests that arrived while the socket was closing
    if (attachment !== own) return;
    console.log(`[relay] ${host} closed (code=${code})`);
    attachment = null;
    scheduleRedial();
  });
}

/** Ends the connection, or cancels the next attempt. */
function detach(): void {
  if (redial !== null) clearTimeout(redial);
  redial = null;
  const ended = attachment;
  attachment = null; // before closing the socket, so that its `close` event does not start a new attempt
  if (ended?.link) cancelLinkRequests(ended.link);
  ended?.socket.close();
}

function isForAnother(offered: string): boolean {
  const current = attachment?.identity ?? null;
  const next = ticketIdentity(offered);
  return current !== null && next !== null && next !== current;
}

/** Does nothing without a ticket: the next heartbeat that brings one connects again. */
function scheduleRedial(): void {
  if (stopped || ticket === null || redial !== null) return;
  const delayMs = backoff.next();
  console.log(`[relay] re-dialling in ${delayMs / 1000}s`);
  redial = setTimeout(() => {
    redial = null;
    void dial();
  }, delayMs).unref();
}
