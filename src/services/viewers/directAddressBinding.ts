/** Checks that a ticket is used from the network for which it was issued. The address itself may change. */
import { isIPv4 } from 'node:net';
import { config } from '../../config.js';
import { isLocalAddress, normaliseAddress, v6Groups } from '../../util/ipAddress.js';

export type BindSwitch = 'on' | 'off' | 'log';
export type BindingMode = 'enforce' | 'log';

export type BindingKind =
  | 'unbound'
  | 'disabled'
  | 'not_checked'
  | 'claim_unreadable'
  | 'peer_local'
  | 'family_differs'
  | 'match'
  | 'mismatch_logged'
  | 'mismatch';

export interface BindingVerdict {
  /** False only for a mismatch when the check is enforced. */
  ok: boolean;
  kind: BindingKind;
}

/** Mobile networks may use neighbouring addresses for two connections of one device. */
export const IPV4_BIND_PREFIX = 24;
/** A home usually has a /56 network, and its addresses change within it. */
export const IPV6_BIND_PREFIX = 56;

/** Compares the addresses in a ticket with the caller's. An IPv4 address is not compared with an IPv6 address. */
export function checkAddressBinding(
  claim: string | undefined,
  peer: string | undefined,
  mode: BindingMode | undefined,
  localSwitch: BindSwitch = 'on',
  claim6?: string,
): BindingVerdict {
  const accepted = (kind: BindingKind): BindingVerdict => ({ ok: true, kind });
  if (claim === undefined && claim6 === undefined) return accepted('unbound');
  if (localSwitch === 'off') return accepted('disabled');
  if (peer === undefined) return accepted('not_checked');
  const claims = [claim, claim6].map(normaliseAddress).filter((address) => address !== null);
  if (claims.length === 0) return accepted('claim_unreadable');
  const address = normaliseAddress(peer);
  if (address === null || isLocalAddress(address)) return accepted('peer_local');
  const comparable = claims.find((candidate) => isIPv4(candidate) === isIPv4(address));
  if (comparable === undefined) return accepted('family_differs');
  if (bindingPrefix(comparable) === bindingPrefix(address)) return accepted('match');
  if (mode === 'log' || localSwitch === 'log') return accepted('mismatch_logged');
  return { ok: false, kind: 'mismatch' };
}

/** Returns this computer's setting for the check. */
export function localBindSwitch(): BindSwitch {
  const value = config.directBind?.trim().toLowerCase() ?? '';
  if (['off', '0', 'false'].includes(value)) return 'off';
  return value === 'log' ? 'log' : 'on';
}

/** Returns the network of an address. Log this instead of a viewer's full address. */
export function bindingPrefix(raw: unknown): string | null {
  const address = normaliseAddress(raw);
  if (address === null) return null;
  if (isIPv4(address)) return `v4:${address.split('.').slice(0, 3).join('.')}.0/${IPV4_BIND_PREFIX}`;
  const [first = 0, second = 0, third = 0, fourth = 0] = v6Groups(address);
  const network = [first, second, third, fourth & 0xff00].map((group) => group.toString(16));
  return `v6:${network.join(':')}::/${IPV6_BIND_PREFIX}`;
}
