/** Checks the tickets that viewers present to the direct listener and to the peer-to-peer server. */
import { isIPv6 } from 'node:net';
import { asRecord } from '../../util/records.js';
import type { DirectCredentials } from '../viewers/callerGate.js';
import type { BindingKind } from '../viewers/directAddressBinding.js';
import { bindingPrefix } from '../viewers/directAddressBinding.js';
import type { TicketRefusal } from '../viewers/directTickets.js';
import { verifyDirectTicket } from '../viewers/directTickets.js';
import { ticketFingerprint } from './directOffenders.js';

/** The results of the checks since the server started. */
export interface TicketCounts {
  /** Refused requests by reason. The reason "missing" means that there was no ticket. */
  rejected: Record<string, number>;
  /** The results of comparing the viewer's address with the address in the ticket. */
  binding: Partial<Record<BindingKind, number>>;
}

/** Checks a ticket. Returns why it is refused, or null when it is valid. */
export type TicketCheck = (ticket: string, peerAddress: string | undefined) => TicketRefusal | null;

const WORTH_LOGGING: Partial<Record<BindingKind, string>> = {
  mismatch: "refused: outside the ticket's prefix",
  mismatch_logged: "accepted (log-only): outside the ticket's prefix",
  family_differs: 'accepted: ticket and peer are different address families',
  not_checked: 'not checked: no selected candidate pair address',
  claim_unreadable: "accepted: the ticket's address claim is unreadable",
};
const MAX_REMEMBERED = 1000;

/** Returns a function that checks tickets and counts the results. `tag` starts its log lines. */
export function createTicketCheck(
  tag: 'direct' | 'p2p',
  getCredentials: () => DirectCredentials,
  counts: TicketCounts,
): TicketCheck {
  const logged = new Set<string>();
  return (ticket, peerAddress) => {
    const { deviceKey, deviceId } = getCredentials();
    const verdict = verifyDirectTicket(ticket, deviceKey, deviceId, undefined, { peerAddress });
    if (verdict.binding) {
      countUnder(counts.binding, verdict.binding);
      logBinding(verdict.binding, ticket, peerAddress);
    }
    if (verdict.ok) return null;
    countUnder(counts.rejected, verdict.reason);
    return verdict.reason;
  };

  /** Logs the result of comparing the addresses, once for each ticket. The ticket's signature must be valid. */
  function logBinding(kind: BindingKind, ticket: string, peerAddress: string | undefined): void {
    const what = WORTH_LOGGING[kind];
    const key = `${kind} ${ticketFingerprint(ticket)}`;
    if (what === undefined || logged.has(key)) return;
    if (logged.size > MAX_REMEMBERED) logged.clear();
    logged.add(key);
    const [claim, from] = [claimFor(ticket, peerAddress), peerAddress].map((ip) => bindingPrefix(ip) ?? '?');
    console.warn(`[${tag}] ticket address check ${what} (ticket ${claim}, peer ${from})`);
  }
}

/** Adds one to the number under this key. */
export function countUnder<K extends string>(counts: Partial<Record<K, number>>, key: K): void {
  counts[key] = (counts[key] ?? 0) + 1;
}

/** Returns the address in the ticket with which the viewer's address was compared. */
function claimFor(ticket: string, peerAddress: string | undefined): unknown {
  const { a, a6 } = asRecord(JSON.parse(Buffer.from(ticket.split('.')[1] ?? '', 'base64url').toString()));
  return isIPv6(peerAddress ?? '') ? (a6 ?? a) : (a ?? a6);
}
