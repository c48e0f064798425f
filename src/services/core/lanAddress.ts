/**
 * The address at which the household's players find this computer at home. Virtual adapters often stand first in the
 * system's list, and a player that is told one of theirs takes the way through the cloud from the same room.
 */
import { isIPv4 } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { networkInterfaces } from 'node:os';

const VIRTUAL_MAC_PREFIXES = [
  '0a:00:27', // VirtualBox, the host's side
  '08:00:27', // VirtualBox, the guest's side
  '00:15:5d', // Hyper-V, and what builds on it
  '00:50:56', // VMware
  '00:0c:29',
  '00:05:69',
  '00:1c:14',
  '02:42', // Docker's bridges
  '00:1c:42', // Parallels
  '52:54:00', // QEMU
];
const VIRTUAL_NAME =
  /virtualbox|vbox|vmware|vmnet|vethernet|hyper-?v|wsl|docker|veth|br-|virbr|utun|tun\d|tap\d|wg\d|tailscale|zerotier|zt[a-z\d]|nordlynx|ppp\d|loopback|bluetooth/i;

const MASK_24 = toNumber('255.255.255.0');

/** `nearIps` are known to be in the real home network: the tuners' addresses. */
export function getLanIpv4(nearIps: readonly string[] = []): string | undefined {
  return pickLanIpv4(networkInterfaces(), nearIps);
}

/** Each fact outweighs all that follow it; among equals the system's order decides. */
export function pickLanIpv4(
  interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>,
  nearIps: readonly string[],
): string | undefined {
  const score = (name: string, { address, netmask, mac }: NetworkInterfaceInfo) =>
    (nearIps.some((ip) => sameSubnet(ip, address, netmask)) ? 8 : 0) +
    (isVirtualAdapter(name, mac) ? 0 : 4) +
    (address.startsWith('169.254.') ? 0 : 2) +
    (isPrivateIpv4(address) ? 1 : 0);
  const candidates = Object.entries(interfaces).flatMap(([name, entries = []]) =>
    entries
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map((entry) => ({ address: entry.address, score: score(name, entry) })),
  );
  return candidates.sort((a, b) => b.score - a.score)[0]?.address;
}

export function isVirtualAdapter(name: string, mac = ''): boolean {
  const vendor = mac.toLowerCase();
  return VIRTUAL_MAC_PREFIXES.some((prefix) => vendor.startsWith(prefix)) || VIRTUAL_NAME.test(name);
}

/** One of the ranges that home routers hand out. */
export function isPrivateIpv4(ip: string): boolean {
  return /^(10|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(ip);
}

/** Never stricter than /24: so players judge whether they are at home. */
export function sameSubnet(one: string, other: string, netmask: string): boolean {
  if (!isIPv4(one) || !isIPv4(other)) return false;
  const mask = isIPv4(netmask) ? Math.min(toNumber(netmask), MASK_24) : MASK_24;
  return ((toNumber(one) ^ toNumber(other)) & mask) === 0;
}

function toNumber(ip: string): number {
  return ip.split('.').reduce((sum, part) => sum * 256 + Number(part), 0);
}
