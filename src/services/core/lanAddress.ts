/**
 * Finds the address at which the household's players reach this computer at home. It must not be the address of a
 * virtual adapter: a player could not connect to it, and would stream through the cloud from the same room.
 */
import { isIPv4 } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { networkInterfaces } from 'node:os';
import { getRouterAdapters } from './routerAdapters.js';

const VIRTUAL_MAC_PREFIXES = [
  '0a:00:27', // VirtualBox, host
  '08:00:27', // VirtualBox, guest
  '00:15:5d', // Hyper-V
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

/** `nearIps` are addresses that are known to be in the home network, such as those of the tuners. */
export function getLanIpv4(nearIps: readonly string[] = []): string | undefined {
  const interfaces = networkInterfaces();
  const toRouter = leadingToRouter(interfaces, getRouterAdapters());
  return pickLanIpv4(toRouter, nearIps) ?? pickLanIpv4(interfaces, nearIps);
}

/**
 * Returns the private addresses of the real adapters among `routerAdapters`. A tuner that is plugged into this computer has a
 * network of its own, in which there are no players. The result is empty if this computer is the router itself.
 */
export function leadingToRouter(
  interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>,
  routerAdapters: readonly string[],
): NodeJS.Dict<NetworkInterfaceInfo[]> {
  const found = Object.entries(interfaces)
    .filter(([name]) => routerAdapters.includes(name))
    .map(([name, entries = []]) => [
      name,
      entries.filter(({ address, mac }) => isPrivateIpv4(address) && !isVirtualAdapter(name, mac)),
    ]);
  return Object.fromEntries(found);
}

/** Returns the address with the highest score. Each criterion outweighs all that follow it. */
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

/** Returns whether the address is in one of the private ranges that home routers use. */
export function isPrivateIpv4(ip: string): boolean {
  return /^(10|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(ip);
}

/** Returns whether two addresses are in one network. Networks smaller than /24 count as /24, as players do it. */
export function sameSubnet(one: string, other: string, netmask: string): boolean {
  if (!isIPv4(one) || !isIPv4(other)) return false;
  const mask = isIPv4(netmask) ? Math.min(toNumber(netmask), MASK_24) : MASK_24;
  return ((toNumber(one) ^ toNumber(other)) & mask) === 0;
}

function toNumber(ip: string): number {
  return ip.split('.').reduce((sum, part) => sum * 256 + Number(part), 0);
}
