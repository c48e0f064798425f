/**
 * Decides whether a caller is in the home network. The router may also forward requests from the internet to the
 * server.
 */
import { isIPv4 } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { networkInterfaces } from 'node:os';
import { networks, normaliseAddress, PRIVATE_V4, PRIVATE_V6 } from '../../util/ipAddress.js';

export type InterfaceList = NodeJS.Dict<NetworkInterfaceInfo[]>;

const HOME_V4 = networks(PRIVATE_V4);
const HOME_V6 = networks(PRIVATE_V6);
const LINK_LOCAL_V6 = networks(['fe80::/10']);

/** Returns true for private addresses, and for addresses in a network of this computer. */
export function isHomeNetworkAddress(
  peer: string | undefined,
  interfaces: InterfaceList = networkInterfaces(),
): boolean {
  const address = normaliseAddress(peer);
  if (address === null) return false;
  const family = isIPv4(address) ? 'ipv4' : 'ipv6';
  const home = family === 'ipv4' ? HOME_V4 : HOME_V6;
  return home.check(address, family) || networks(ownNetworks(interfaces, family)).check(address, family);
}

function ownNetworks(interfaces: InterfaceList, family: 'ipv4' | 'ipv6'): string[] {
  const addresses = Object.values(interfaces).flatMap((list) => list ?? []);
  return addresses.flatMap(({ internal, family: ownFamily, address, cidr }) => {
    if (internal || ownFamily.toLowerCase() !== family) return [];
    // Ignore a prefix length of 0, or the whole internet would count as the home network.
    const prefix = Number(cidr?.split('/')[1]);
    if (family === 'ipv4') return `${address}/${prefix || 32}`;
    if (LINK_LOCAL_V6.check(address, family)) return [];
    // Some interfaces report a /128, although the home network is a /64.
    return `${address}/${Math.min(prefix || 128, 64)}`;
  });
}
