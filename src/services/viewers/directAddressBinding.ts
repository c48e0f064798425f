/** Checks that a ticket is used from the network for which it was issued. The address itself may change. */

import { BlockList, isIPv4, isIPv6 } from 'node:net';
import { config } from '../../config.js';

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

/** The addresses of this computer and of home networks. */
export const PRIVATE_V4 = ['10.0.0.0/8', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.168.0.0/16'];
export const PRIVATE_V6 = ['::1/128', 'fe80::/10', 'fc00::/7'];

/** Addresses that do not identify a network on the internet. They include the range of carrier-grade NAT and VPNs. */
const LOCAL_V4 = networks([...PRIVATE_V4, '0.0.0.0/8', '100.64.0.0/10']);
const LOCAL_V6 = networks([...PRIVATE_V6, '::/128']);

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

export function isLocalAddress(raw: unknown): boolean {
  const address = normaliseAddress(raw);
  if (address === null) return false;
  return isIPv4(address) ? LOCAL_V4.check(address) : LOCAL_V6.check(address, 'ipv6');
}

/** Returns an address without brackets and zone, and an IPv4 address in IPv6 form as plain IPv4. Null for other texts. */
export function normaliseAddress(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const bare = raw.trim().replace(/^\[(.*)\]$/s, '$1');
  const [address = ''] = bare.split('%');
  const plain = address.replace(/^::ffff:(\d{1,3}(?:\.\d{1,3}){3})$/i, '$1');
  if (isIPv4(plain)) return plain;
  return isIPv6(plain) ? plain.toLowerCase() : null;
}

/** Returns the eight 16-bit groups of a valid IPv6 address. */
export function v6Groups(ip: string): number[] {
  const hexadecimal = ip.replace(/(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (_dotted, a, b, c, d) =>
    [Number(a) * 256 + Number(b), Number(c) * 256 + Number(d)].map((group) => group.toString(16)).join(':'),
  );
  const [head = [], tail = []] = hexadecimal.split('::').map((side) => (side === '' ? [] : side.split(':')));
  const zeros = Array<string>(8 - head.length - tail.length).fill('0');
  return [...head, ...zeros, ...tail].map((group) => Number.parseInt(group, 16));
}

/** Returns a list for checking addresses against networks such as "10.0.0.0/8". All must be of one family. */
export function networks(cidrs: readonly string[]): BlockList {
  const list = new BlockList();
  for (const cidr of cidrs) {
    const [address = '', prefix] = cidr.split('/');
    list.addSubnet(address, Number(prefix), isIPv4(address) ? 'ipv4' : 'ipv6');
  }
  return list;
}
