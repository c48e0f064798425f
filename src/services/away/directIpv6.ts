/**
 * Finds this computer's stable global IPv6 address, at which players away from home can reach it. Also reads the
 * setting that disables IPv6 for direct access.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { isIPv6 } from 'node:net';
import type { NetworkInterfaceInfo } from 'node:os';
import { networkInterfaces } from 'node:os';
import { promisify } from 'node:util';
import { config } from '../../config.js';
import { networks } from '../../util/ipAddress.js';

/** The operating system's flags for each address, under the names that macOS uses. */
export type AddressFlags = ReadonlyMap<string, ReadonlySet<string>>;

const GLOBAL = networks(['2000::/3']);
/** Addresses for documentation, and for Teredo and 6to4 tunnels through IPv4. */
const NOT_REACHABLE = networks(['2001:db8::/32', '2001::/32', '2002::/16']);
const TUNNEL_NAME = /^(utun|ipsec|ppp|tun|tap|gif|stf|awdl|llw|bridge|lo)/;
const UNSTABLE_FLAGS = ['temporary', 'deprecated', 'detached', 'tentative', 'duplicated'];
/** The bits in `/proc/net/if_inet6` and the flags that they stand for. */
const LINUX_FLAGS = [
  [0x01, 'temporary'],
  [0x08, 'duplicated'],
  [0x20, 'deprecated'],
  [0x40, 'tentative'],
] as const;
const IFCONFIG_TIMEOUT_MS = 3000;

export function directV6Enabled(): boolean {
  const value = config.directV6?.trim().toLowerCase() ?? '';
  return !['0', 'off', 'false'].includes(value);
}

/**
 * Returns the address, or null. If this computer is in several networks, `lanIpv4` tells which of them leads to the home
 * router.
 */
export async function readStableGlobalIpv6(lanIpv4: string | null): Promise<string | null> {
  const flags = await readAddressFlags();
  return pickStableGlobalIpv6(networkInterfaces(), flags, lanIpv4);
}

export function pickStableGlobalIpv6(
  interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>,
  flags: AddressFlags,
  lanIpv4: string | null,
): string | null {
  const names = Object.keys(interfaces).sort();
  const toRouter = names.find((name) => interfaces[name]?.some(({ address }) => address === lanIpv4));
  const searched = toRouter ? [toRouter] : names.filter((name) => !TUNNEL_NAME.test(name));
  const [best] = searched
    .flatMap((name) => interfaces[name] ?? [])
    .filter(({ internal, address }) => !internal && isStableCandidateIpv6(address))
    .map(({ address }) => ({ address, rank: stabilityRank(flags.get(address)) }))
    .filter(({ rank }) => rank !== null)
    .sort((a, b) => Number(a.rank) - Number(b.rank) || (a.address < b.address ? -1 : 1));
  return best?.address ?? null;
}

/** Returns true for public internet addresses that do not belong to a tunnel. */
export function isStableCandidateIpv6(address: string): boolean {
  return isIPv6(address) && GLOBAL.check(address, 'ipv6') && !NOT_REACHABLE.check(address, 'ipv6');
}

/** Returns a rank: the lower, the more likely the address is to stay the same. Null if it will change soon. */
function stabilityRank(flags: ReadonlySet<string> | undefined): number | null {
  if (flags === undefined) return 3;
  if (UNSTABLE_FLAGS.some((flag) => flags.has(flag))) return null;
  if (flags.has('secured')) return 0;
  return flags.has('autoconf') ? 2 : 1;
}

/** Returns the flags of all addresses. The map is empty on Windows and when reading fails. */
async function readAddressFlags(): Promise<AddressFlags> {
  try {
    if (process.platform === 'linux') return parseLinuxFlags(await readFile('/proc/net/if_inet6', 'utf8'));
    if (process.platform !== 'darwin') return new Map();
    const { stdout } = await promisify(execFile)('/sbin/ifconfig', { timeout: IFCONFIG_TIMEOUT_MS });
    return parseIfconfigFlags(stdout);
  } catch {
    return new Map();
  }
}

export function parseIfconfigFlags(text: string): AddressFlags {
  const lines = text.matchAll(/^\s*inet6\s+([^\s%]+)\S*\s+prefixlen\s+\d+(.*)$/gm);
  return new Map(
    [...lines].map(([, address = '', rest = '']) => [address.toLowerCase(), new Set(rest.split(/\s+/))]),
  );
}

export function parseLinuxFlags(text: string): AddressFlags {
  const lines = text.matchAll(/^([\da-f]{32}) \S+ \S+ \S+ ([\da-f]{2})/gm);
  return new Map(
    [...lines].map(([, digits = '', bits = '']) => {
      const flags = LINUX_FLAGS.filter(([bit]) => Number.parseInt(bits, 16) & bit).map(([, name]) => name);
      return [ipv6Text(digits), new Set<string>(flags)];
    }),
  );
}

/** Converts the 32 hexadecimal digits of an address in a Linux table to its usual form. */
export function ipv6Text(digits: string): string {
  const { hostname } = new URL(`http://[${digits.match(/.{4}/g)?.join(':')}]`);
  return hostname.slice(1, -1);
}
