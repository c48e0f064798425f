/** Is a caller at home? A port forwarded by hand brings strangers to the same server as the living room. */
import { BlockList, isIPv4 } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { networkInterfaces } from 'node:os';
import { normaliseAddress } from './directAddressBinding.js';

export type InterfaceList = NodeJS.Dict<NetworkInterfaceInfo[]>;

const HOME_V4 = new BlockList();
HOME_V4.addSubnet('127.0.0.0', 8);
HOME_V4.addSubnet('10.0.0.0', 8);
HOME_V4.addSubnet('172.16.0.0', 12);
HOME_V4.addSubnet('192.168.0.0', 16);
HOME_V4.addSubnet('169.254.0.0', 16);
const LINK_LOCAL_V6 = new BlockList();
LINK_LOCAL_V6.addSubnet('fe80::', 10, 'ipv6');
const HOME_V6 = new BlockList();
HOME_V6.addAddress('::1', 'ipv6');
HOME_V6.addSubnet('fe80::', 10, 'ipv6');
HOME_V6.addSubnet('fc00::', 7, 'ipv6');

/** True for private addresses and for those that share a network with this computer. */
export function isHomeNetworkAddress(
  peer: string | undefined,
  interfaces: InterfaceList = networkInterfaces(),
): boolean {
  const address = normaliseAddress(peer);
  if (address === null) return false;
  const family = isIPv4(address) ? 'ipv4' : 'ipv6';
  const home = family === 'ipv4' ? HOME_V4 : HOME_V6;
  return home.check(address, family) || ownNetworks(interfaces, family).check(address, family);
}

function ownNetworks(interfaces: InterfaceList, family: 'ipv4' | 'ipv6'): BlockList {
  const networks = new BlockList();
  for (const { internal, family: ownFamily, address, cidr } of Object.values(interfaces).flatMap(
    (i) => i ?? [],
  )) {
    if (internal || ownFamily.toLowerCase() !== family) continue;
    // A mask of length 0 would make the whole internet a home: it counts as unreadable.
    const prefix = Number(cidr?.split('/')[1]);
    if (family === 'ipv4') networks.addSubnet(address, prefix || 32, family);
    else if (!LINK_LOCAL_V6.check(address, family)) {
      // Some interfaces report a /128 although the home has the /64 around it.
      networks.addSubnet(address, Math.min(prefix || 128, 64), family);
    }
  }
  return networks;
}
