/** Logs when a ticket is used from another network than the one for which it was issued. */
import { isIPv6 } from 'node:net';
import { asRecord } from '../util/records.js';
import type { BindingKind } from '../viewers/directAddressBinding.js';
import { bindingPrefix } from '../viewers/directAddressBinding.js';
import { ticketFingerprint } from './directOffenders.js';

const WORTH_LOGGING: Partial<Record<BindingKind, string>> = {
  mismatch: "refused: outside the ticket's prefix",
  mismatch_logged: "accepted (log-only): outside the ticket's prefix",
  family_differs: 'accepted: ticket and peer are different address families',
  not_checked: 'not checked: no selected candidate pair address',
  claim_unreadable: "accepted: the ticket's address claim is unreadable",
};
const MAX_REMEMBERED = 1000;

/**
 * Returns a function that logs the result of an address check, once for each ticket. Call it only for tickets with a
 * valid signature. `tag` starts the log lines.
 */
export function createBindingLog(
  tag: 'direct' | 'p2p',
): (kind: BindingKind, ticket: string, peer: string | undefined) => void {
  const logged = new Set<string>();
  return (kind, ticket, peer) => {
    const what = WORTH_LOGGING[kind];
    const key = `${kind} ${ticketFingerprint(ticket)}`;
    if (what === undefined || logged.has(key)) return;
    if (logged.size > MAX_REMEMBERED) logged.clear();
    logged.add(key);
    const [claim, from] = [claimFor(ticket, peer), peer].map((address) => bindingPrefix(address) ?? '?');
    console.warn(`[${tag}] ticket address check ${what} (ticket ${claim}, peer ${from})`);
  };
}

/** Returns the address in the ticket with which the viewer's address was compared. */
function claimFor(ticket: string, peer: string | undefined): unknown {
  const { a, a6 } = asRecord(JSON.parse(Buffer.from(ticket.split('.')[1] ?? '', 'base64url').toString()));
  return isIPv6(peer ?? '') ? (a6 ?? a) : (a ?? a6);
}
