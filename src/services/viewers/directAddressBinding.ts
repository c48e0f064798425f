/** Ties a ticket to the network that it was issued for, loosely enough for the address changes of one household. */
import { BlockList, isIPv4, isIPv6 } from 'node:net';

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
  /** False only for a mismatch that is enforced. */
  ok: boolean;
  kind: BindingKind;
}

/** A mobile carrier may place one subscriber's two connections on neighbouring addresses. */
export const IPV4_BIND_PREFIX = 24;
/** A home usually holds a whole /56 and changes addresses within it. */
export const IPV6_BIND_PREFIX = 56;

/** Addresses that are nobody's public identity: the home itself, carrier-grade NAT and overlay networks. */
const LOCAL_V4 = new BlockList();
LOCAL_V4.addSubnet('0.0.0.0', 8);
LOCAL_V4.addSubnet('10.0.0.0', 8);
LOCAL_V4.addSubnet('100.64.0.0', 10);
LOCAL_V4.addSubnet('127.0.0.0', 8);
LOCAL_V4.addSubnet('169.254.0.0', 16);
LOCAL_V4.addSubnet('172.16.0.0', 12);
LOCAL_V4.addSubnet('192.168.0.0', 16);
const LOCAL_V6 = new BlockList();
LOCAL_V6.addSubnet('::', 127, 'ipv6');
LOCAL_V6.addSubnet('fe80::', 10, 'ipv6');
LOCAL_V6.addSubnet('fc00::', 7, 'ipv6');

/** Compares the addresses that a ticket names with the one that presents it; claims of the other family say nothing. */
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

/** This computer's own say over the binding, read afresh for every ticket. */
export function localBindSwitch(): BindSwitch {
  const value = process.env.TREVIK_DIRECT_BIND?.trim().toLowerCase() ?? '';
  if (['off', '0', 'false'].includes(value)) return 'off';
  return value === 'log' ? 'log' : 'on';
}

/** The network of an address; also the only form in which a viewer's address is logged. */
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

/** One spelling for an address as sockets, headers and tickets write it: no brackets, no zone, IPv4 as IPv4. */
export function normaliseAddress(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const bare = raw.trim().replace(/^\[(.*)\]$/s, '$1');
  const [address = ''] = bare.split('%');
  const plain = address.replace(/^::ffff:(\d{1,3}(?:\.\d{1,3}){3})$/i, '$1');
  if (isIPv4(plain)) return plain;
  return isIPv6(plain) ? plain.toLowerCase() : null;
}

/** The eight 16-bit groups of a valid IPv6 address. */
export function v6Groups(ip: string): number[] {
  const hexadecimal = ip.replace(/(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (_dotted, a, b, c, d) =>
    [Number(a) * 256 + Number(b), Number(c) * 256 + Number(d)].map((group) => group.toString(16)).join(':'),
  );
  const [head = [], tail = []] = hexadecimal.split('::').map((side) => (side === '' ? [] : side.split(':')));
  const zeros = Array<string>(8 - head.length - tail.length).fill('0');
  return [...head, ...zeros, ...tail].map((group) => Number.parseInt(group, 16));
}
