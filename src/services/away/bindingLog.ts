/** Logs how tickets compare with the networks that they were issued for: once a ticket, and never a whole address. */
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

/** `tag` begins the lines. The ticket's signature must have been checked: its claims are read here. */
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

/** The address in the ticket that the peer's was compared with. */
function claimFor(ticket: string, peer: string | undefined): unknown {
  const { a, a6 } = asRecord(JSON.parse(Buffer.from(ticket.split('.')[1] ?? '', 'base64url').toString()));
  return isIPv6(peer ?? '') ? (a6 ?? a) : (a ?? a6);
}
