/**
 * The methods of finding a tuner's address. Each distinguishes "nothing answered" from "the network could not
 * be reached".
 */
import { createSocket } from 'node:dgram';
import { isIPv4 } from 'node:net';
import { networkInterfaces } from 'node:os';
import { config } from '../../../config.js';
import { httpGetJson, httpGetText } from '../../../util/httpGet.js';
import { asRecord, errorCode } from '../../../util/records.js';
import type { TunerDevice } from '../devicePages.js';
import { readDevice } from '../devicePages.js';
import { sweepHosts } from './plan.js';

export interface ProbeResult {
  ip: string;
  device: TunerDevice | null;
  /** True when the request could not even be sent. */
  blocked: boolean;
  code: string | null;
  ms: number;
}

export interface SweepResult {
  ips: string[];
  hosts: number;
  blocked: number;
  elapsedMs: number;
  couldNotLook: boolean;
  /** The error codes with their counts as `<code>×<count>`, most frequent first. */
  codes: string[];
}

export const DIRECT_PROBE_TIMEOUT_MS = 4000;
export const SWEEP_PROBE_TIMEOUT_MS = 800;
const CLOUD_TIMEOUT_MS = 5000;

export const BLOCKED_CODES: ReadonlySet<string> = new Set([
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENETDOWN',
  'EPERM',
  'EACCES',
  'EADDRNOTAVAIL',
  'EAFNOSUPPORT',
]);

/**
 * Two discovery requests: one without a valid checksum, and the well-formed one that addresses all tuners.
 */
const DISCOVER_MESSAGES = ['0002000048727946', '0002000c0104000000010204ffffffff4e507f35'].map((hex) =>
  Buffer.from(hex, 'hex'),
);

export async function probeDevice(ip: string): Promise<ProbeResult> {
  const startedAt = performance.now();
  const result = (device: TunerDevice | null, error?: unknown): ProbeResult => ({
    ip,
    device,
    blocked: neverLeft(error),
    code: errorCode(error),
    ms: Math.round(performance.now() - startedAt),
  });
  return readDevice(ip, DIRECT_PROBE_TIMEOUT_MS).then(
    (device) => result(device),
    (error) => result(null, error),
  );
}

export function describeDirectProbes(probes: readonly ProbeResult[]): string {
  if (probes.length === 0) return 'no addresses configured';
  return probes
    .map(({ ip, device, code, ms }) => `${ip}=${device ? 'ok' : (code ?? 'no-error-code')} ${ms}ms`)
    .join(', ');
}

/** Broadcasts on the home network and returns the addresses that reply. */
export function udpDiscover(): Promise<string[]> {
  return new Promise((resolve) => {
    const ips = new Set<string>();
    const socket = createSocket('udp4');
    let ended = false;
    const end = () => {
      if (ended) return;
      ended = true;
      clearTimeout(timer);
      socket.close();
      resolve([...ips]);
    };
    const timer = setTimeout(end, config.hdhrDiscoveryTimeout);
    socket.on('error', end);
    socket.on('message', (_, sender) => ips.add(sender.address));
    socket.bind(0, () => {
      socket.setBroadcast(true);
      const requests = broadcastAddresses().flatMap((to) =>
        DISCOVER_MESSAGES.map((message) => ({ to, message })),
      );
      let failed = 0;
      for (const { to, message } of requests)
        socket.send(message, config.hdhrDiscoveryPort, to, (error) => {
          if (error) failed += 1;
          if (failed === requests.length) end(); // no request was sent, so no reply will come
        });
    });
  });
}

/**
 * Returns the general broadcast address and that of each network of this computer. The general one reaches only the
 * network that leads to the internet, which with a VPN is not the home network.
 */
function broadcastAddresses(): string[] {
  const networks = Object.values(networkInterfaces()).flatMap((addresses = []) =>
    addresses.flatMap(({ address, netmask, family, internal }) => {
      if (family !== 'IPv4' || internal) return [];
      const mask = netmask.split('.').map(Number);
      const parts = address.split('.').map((part, index) => Number(part) | (255 - (mask[index] ?? 255)));
      return parts.join('.');
    }),
  );
  return [...new Set(['255.255.255.255', ...networks])];
}

/** Asks the tuner maker's cloud for the devices behind this home's internet address. */
export async function cloudDiscover(): Promise<string[]> {
  if (config.hdhrCloudUrl === '') return [];
  const devices = await httpGetJson(`${config.hdhrCloudUrl}/discover`, CLOUD_TIMEOUT_MS).catch(() => null);
  if (!Array.isArray(devices)) return [];
  return devices
    .map((device) => asRecord(device).LocalIP)
    .filter((ip) => typeof ip === 'string')
    .filter(isIPv4);
}

/** Tries every address of the given networks at once. */
export async function subnetScan(subnets: readonly string[]): Promise<SweepResult> {
  const startedAt = performance.now();
  const hosts = sweepHosts(subnets);
  const ips: string[] = [];
  const tally = new Map<string, number>();
  let blocked = 0;
  const answers = await Promise.allSettled(
    hosts.map((ip) => httpGetText(`http://${ip}/discover.json`, SWEEP_PROBE_TIMEOUT_MS)),
  );
  for (const [index, answer] of answers.entries()) {
    if (answer.status === 'fulfilled') {
      ips.push(hosts[index] ?? '');
      continue;
    }
    if (neverLeft(answer.reason)) blocked += 1;
    const code = errorCode(answer.reason);
    if (code !== null) tally.set(code, (tally.get(code) ?? 0) + 1);
  }
  // A timer may fire slightly early by this clock, but a probe that timed out has waited for the whole limit.
  const waited = tally.has('ETIMEDOUT') ? SWEEP_PROBE_TIMEOUT_MS : 0;
  const elapsedMs = Math.max(Math.round(performance.now() - startedAt), waited);
  return {
    ips,
    hosts: hosts.length,
    blocked,
    elapsedMs,
    couldNotLook: sweepCouldNotLook({
      found: ips.length,
      blocked,
      elapsedMs,
      timeoutMs: SWEEP_PROBE_TIMEOUT_MS,
    }),
    codes: [...tally].sort(([, a], [, b]) => b - a).map(([code, count]) => `${code}×${count}`),
  };
}

/**
 * Returns true when the scan cannot have reached the network. A real scan always meets unused addresses, so
 * it takes at least one timeout.
 */
export function sweepCouldNotLook(sweep: {
  found: number;
  blocked: number;
  elapsedMs: number;
  timeoutMs: number;
}): boolean {
  if (sweep.found > 0) return false;
  return sweep.blocked > 0 || sweep.elapsedMs < sweep.timeoutMs;
}

export function isBlockedFailure(error: unknown): boolean {
  return BLOCKED_CODES.has(errorCode(error) ?? '');
}

/**
 * On Linux EHOSTUNREACH is the usual error for a device that is switched off, so it does not count as
 * blocked.
 */
function neverLeft(error: unknown): boolean {
  if (process.platform === 'linux' && errorCode(error) === 'EHOSTUNREACH') return false;
  return isBlockedFailure(error);
}
