/**
 * Decides how to search for tuners: which addresses to try first, and which networks to scan if those do not
 * answer.
 */
import { isIPv4 } from 'node:net';
import { config } from '../../../config.js';
import { isPrivateIpv4 } from '../../core/lanAddress.js';
import { getLocalAddresses } from '../../core/localAddresses.js';
import { readLastKnownIps } from '../lastKnownDevices.js';

export interface DiscoveryPlan {
  /** These addresses are tried first, in this order. */
  directIps: string[];
  useUdp: boolean;
  useCloud: boolean;
  /** The first three numbers of each network to scan, such as "192.168.1". */
  sweepSubnets: string[];
  /** The reasons for the plan, for the log. */
  notes: string[];
}

export interface DiscoveryDeps {
  env: { discovery?: string; sweep?: string; staticIp: string; subnets?: string };
  localIpv4: string[];
  knownDeviceIps: string[];
}

/** Computers with containers or virtual machines have many networks; a home has one or two. */
export const MAX_SWEEP_SUBNETS = 4;
const LAST_HOST = 254;

/** Reads the addresses and settings that a plan depends on. They can change while the agent runs. */
export function discoveryDeps(): DiscoveryDeps {
  return {
    env: {
      discovery: config.discovery,
      sweep: config.discoverySweep,
      staticIp: config.hdhrStaticIp,
      subnets: config.discoverySubnets,
    },
    localIpv4: getLocalAddresses().filter((address) => isIPv4(address)),
    knownDeviceIps: readLastKnownIps(),
  };
}

export function planDiscovery({ env, localIpv4, knownDeviceIps }: DiscoveryDeps): DiscoveryPlan {
  if (flag(env.discovery) === false) {
    const notes = ['TREVIK_DISCOVERY=off — tuner discovery disabled entirely'];
    return { directIps: [], useUdp: false, useCloud: false, sweepSubnets: [], notes };
  }
  const notes: string[] = [];
  const configured = configuredIps(env.staticIp);
  const remembered = knownDeviceIps.filter((ip) => subnetOf(ip) !== null);
  const directIps = unique([...configured, ...remembered]);
  if (configured.length > 0) notes.push(`HDHOMERUN_IP set — probing ${configured.join(', ')} first`);
  if (remembered.length > 0)
    notes.push(
      `${remembered.length} address(es) remembered from a previous discovery — probed before any sweep`,
    );

  const sweep = flag(env.sweep);
  if (sweep === true) notes.push('TREVIK_DISCOVERY_SWEEP=on — sweep forced');
  else if (sweep === false) notes.push('TREVIK_DISCOVERY_SWEEP=off — sweep disabled');
  else if (directIps.length > 0) notes.push('sweep skipped — a device address is already known');
  const sweeps = sweep ?? directIps.length === 0;
  const sweepSubnets = sweeps ? chooseSubnets(splitList(env.subnets), localIpv4, notes) : [];
  return { directIps, useUdp: true, useCloud: true, sweepSubnets, notes };
}

function chooseSubnets(given: string[], localIpv4: string[], notes: string[]): string[] {
  if (given.length > 0) {
    notes.push(`TREVIK_DISCOVERY_SUBNETS — sweeping ${given.join(', ')}`);
    return given;
  }
  const own = unique(localIpv4.filter(sweepable).flatMap((ip) => subnetOf(ip) ?? []));
  const swept = own.slice(0, MAX_SWEEP_SUBNETS);
  if (own.length === 0) {
    notes.push('no usable local IPv4 address — nothing to sweep');
  } else if (own.length > swept.length) {
    const skipped = own.slice(MAX_SWEEP_SUBNETS).join(', ');
    notes.push(
      `${own.length} local subnets found; sweeping the first ${MAX_SWEEP_SUBNETS} (${swept.join(', ')}) and SKIPPING ${skipped}`,
    );
  } else {
    notes.push(`sweeping own subnet(s): ${own.join(', ')}`);
  }
  return swept;
}

/** Returns the valid addresses among those that the user configured. */
export function configuredIps(staticIp: string): string[] {
  return splitList(staticIp).filter((ip) => subnetOf(ip) !== null);
}

/** Reads an on/off variable; returns null when it is unset or has another value. */
export function flag(value: string | undefined): boolean | null {
  const word = value?.trim().toLowerCase() ?? '';
  if (['on', '1', 'true', 'yes'].includes(word)) return true;
  return ['off', '0', 'false', 'no'].includes(word) ? false : null;
}

export function splitList(list = ''): string[] {
  return list
    .split(',')
    .map((item) => item.trim())
    .filter((item) => item !== '');
}

export function subnetOf(ip: string): string | null {
  return isIPv4(ip) ? ip.slice(0, ip.lastIndexOf('.')) : null;
}

/** Returns true for addresses of a home network, and false for those of an internet provider or a VPN. */
export function sweepable(ip: string): boolean {
  return isPrivateIpv4(ip);
}

export function sweepHosts(subnets: readonly string[]): string[] {
  return subnets.flatMap((subnet) =>
    Array.from({ length: LAST_HOST }, (_, index) => `${subnet}.${index + 1}`),
  );
}

export function sweepHostCount(subnets: readonly string[]): number {
  return subnets.length * LAST_HOST;
}

function unique(items: string[]): string[] {
  return [...new Set(items)];
}
