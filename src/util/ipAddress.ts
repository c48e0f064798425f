/** Reads and compares IP addresses. */
import { BlockList, isIPv4, isIPv6 } from 'node:net';

/** The addresses of this computer and of home networks. */
export const PRIVATE_V4 = ['10.0.0.0/8', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.168.0.0/16'];
export const PRIVATE_V6 = ['::1/128', 'fe80::/10', 'fc00::/7'];

/** Addresses that do not identify a network on the internet. They include the range of carrier-grade NAT and VPNs. */
const LOCAL_V4 = networks([...PRIVATE_V4, '0.0.0.0/8', '100.64.0.0/10']);
const LOCAL_V6 = networks([...PRIVATE_V6, '::/128']);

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

export function isLocalAddress(raw: unknown): boolean {
  const address = normaliseAddress(raw);
  if (address === null) return false;
  return isIPv4(address) ? LOCAL_V4.check(address) : LOCAL_V6.check(address, 'ipv6');
}
