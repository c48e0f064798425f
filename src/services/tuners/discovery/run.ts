/** One search for the household's tuners, from the plan to the report to the backend. */
import { errorText } from '../../util/records.js';
import { resolveAtsc3Capability } from '../atsc3.js';
import { setCachedLineup, usableTunerCount } from '../deviceCache.js';
import type { LineupChannel, TunerDevice } from '../devicePages.js';
import { readLineup } from '../devicePages.js';
import { setTunerCount } from '../tunerUse.js';
import { configuredIps, discoveryDeps, planDiscovery, sweepHostCount } from './plan.js';
import { postChannelLineup, registerDevice } from './registration.js';
import type { ProbeResult, SweepResult } from './search.js';
import {
  cloudDiscover,
  DIRECT_PROBE_TIMEOUT_MS,
  describeDirectProbes,
  probeDevice,
  SWEEP_PROBE_TIMEOUT_MS,
  subnetScan,
  udpDiscover,
} from './search.js';

export type DiscoveryStatus =
  /** Found, and the backend knows. */
  | 'ok'
  /** Found, but the backend could not be told everything. */
  | 'unreported'
  /** Looked, and nothing answered. */
  | 'none'
  /** Could not look. */
  | 'blocked'
  /** Switched off. */
  | 'off'
  /** No run has ended yet. */
  | 'pending';

export interface DiscoveryResult {
  devices: TunerDevice[];
  status: DiscoveryStatus;
  /** A sentence for people; null only when all is well. */
  reason: string | null;
}

/** The rows last read from each device: one time-out must not take its channels away. */
const lastLineups = new Map<string, LineupChannel[]>();

/**
 * Every failure ends in a status, none is thrown. A thorough run does not rest content with remembered
 * devices: it also finds the one that was bought since.
 */
export async function discoverInner({ thorough = false } = {}): Promise<DiscoveryResult> {
  const deps = discoveryDeps();
  const plan = planDiscovery(deps);
  for (const note of plan.notes) console.log(`[hdhomerun] discovery: ${note}`);
  if (!plan.useUdp && !plan.useCloud && plan.directIps.length === 0) {
    console.log('[hdhomerun] Discovery is off — no tuner will be found or used.');
    return { devices: [], status: 'off', reason: 'Tuner discovery is turned off' };
  }
  console.log('[hdhomerun] Starting discovery…');

  const probes = await Promise.all(plan.directIps.map(probeDevice));
  logDirectProbes(probes);
  let ips = probes.filter((probe) => probe.device !== null).map((probe) => probe.ip);
  const configured = configuredIps(deps.env.staticIp);
  if (ips.length === 0 || (thorough && !ips.some((ip) => configured.includes(ip)))) {
    const [replied, listed] = await Promise.all([udpDiscover(), cloudDiscover()]);
    ips = [...new Set([...ips, ...replied, ...listed])];
  }
  let sweep: SweepResult | null = null;
  if (ips.length === 0) {
    sweep = await sweepSubnets(plan.sweepSubnets);
    ips = sweep?.ips ?? [];
  }
  if (ips.length > 0) return report(ips);

  const offline = probes.length === 0 && sweep === null && deps.localIpv4.length === 0;
  const obstacle = offline ? 'it has no network address' : whatBlocked(probes, sweep);
  if (obstacle === null) {
    console.warn('[hdhomerun] No devices found on network.');
    return {
      devices: [],
      status: 'none',
      reason: 'Looked, and no HDHomeRun answered on this network',
    };
  }
  const reason = `Could not reach the local network from this computer — ${obstacle}`;
  console.error(
    `[hdhomerun] DISCOVERY COULD NOT LOOK — ${reason}. NOT reporting "no tuner found": this run established nothing about what is on the network. On macOS check System Settings → Privacy & Security → Local Network and allow this app.`,
  );
  return { devices: [], status: 'blocked', reason };
}

/**
 * Looks for the primary device where it is no longer: the router may have given it another address. The backend is told
 * of the addresses that its channels have now.
 */
export async function findMovedDevice(lost: TunerDevice): Promise<TunerDevice | null> {
  const ips = new Set((await Promise.all([udpDiscover(), cloudDiscover()])).flat());
  ips.delete(lost.ip);
  for (const ip of ips) {
    const { device } = await probeDevice(ip);
    if (device?.DeviceID !== lost.DeviceID) continue;
    await reportDevice(device, true);
    return device;
  }
  return null;
}

function logDirectProbes(probes: readonly ProbeResult[]): void {
  if (probes.length === 0) return;
  const detail = describeDirectProbes(probes);
  if (probes.some((probe) => probe.device !== null)) {
    console.log(`[hdhomerun] Configured address(es) answered: ${detail}`);
  } else if (probes.some((probe) => probe.blocked)) {
    console.error(
      `[hdhomerun] Configured address(es) COULD NOT BE REACHED from this machine (${detail}) — this is a local-network access failure, not a missing tuner`,
    );
  } else {
    console.warn(
      `[hdhomerun] Configured address(es) did not answer — falling back (${detail}, timeout ${DIRECT_PROBE_TIMEOUT_MS}ms)`,
    );
  }
}

async function sweepSubnets(subnets: readonly string[]): Promise<SweepResult | null> {
  if (subnets.length === 0) {
    console.warn('[hdhomerun] UDP/cloud found nothing and the subnet sweep is disabled.');
    return null;
  }
  const planned = `${subnets.length} subnet(s), ${sweepHostCount(subnets)} hosts`;
  console.warn(`[hdhomerun] UDP/cloud found nothing — sweeping ${planned}`);
  const sweep = await subnetScan(subnets);
  const { hosts, elapsedMs, ips, blocked, codes } = sweep;
  const tally = codes.length > 0 ? ` [${codes.join(' ')}]` : '';
  console.log(
    `[hdhomerun] sweep: ${hosts} hosts in ${elapsedMs} ms, ${ips.length} answered, ${blocked} blocked${tally}`,
  );
  return sweep;
}

/** What kept this computer from looking, or null when it did look. */
function whatBlocked(probes: readonly ProbeResult[], sweep: SweepResult | null): string | null {
  const blockedProbes = probes.filter((probe) => probe.blocked);
  if (!sweep?.couldNotLook && blockedProbes.length === 0) return null;
  const detail =
    sweep === null
      ? 'configured/known address blocked'
      : `${sweep.hosts} hosts in ${sweep.elapsedMs} ms (a real sweep cannot finish inside one ${SWEEP_PROBE_TIMEOUT_MS} ms timeout), ${sweep.blocked} blocked`;
  const codes = new Set([...(sweep?.codes ?? []), ...blockedProbes.flatMap((probe) => probe.code ?? [])]);
  return codes.size > 0 ? `${detail} [${[...codes].join(' ')}]` : detail;
}

/** Reads what answered and tells the backend, one device after another. */
async function report(ips: readonly string[]): Promise<DiscoveryResult> {
  const devices: TunerDevice[] = [];
  let delivered = true;
  for (const ip of ips) {
    const { device } = await probeDevice(ip);
    // A device that is reached at two addresses is still one device with so many tuners.
    if (device === null || devices.some((known) => known.DeviceID === device.DeviceID)) continue;
    devices.push(device);
    delivered = (await reportDevice(device, devices.length === 1)) && delivered;
  }
  console.log(`[hdhomerun] Found ${devices.length} device(s).`);
  setTunerCount((devices[0] && usableTunerCount(devices[0])) ?? undefined);
  for (const device of devices) {
    try {
      resolveAtsc3Capability(device);
    } catch (error) {
      console.warn(`[hdhomerun] ATSC3 capability resolution failed for ${device.DeviceID}`, error);
    }
  }
  if (devices.length === 0) {
    const reason = `${ips.length} address(es) answered but none returned device info`;
    return { devices, status: 'none', reason };
  }
  if (delivered) return { devices, status: 'ok', reason: null };
  const reason = `Found ${devices.length} device(s) and could not tell the backend — the account will show no channels until this succeeds. Re-checking automatically.`;
  console.error(`[hdhomerun] LINEUP NOT DELIVERED — ${reason}`);
  return { devices, status: 'unreported', reason };
}

/**
 * The household's channels are those of the primary device, where every tune goes. An unread lineup is not an empty
 * one: the channels of before stay, here and in the account, until it can be read.
 */
async function reportDevice(device: TunerDevice, isPrimary: boolean): Promise<boolean> {
  let lineup: LineupChannel[] | null = null;
  try {
    lineup = await readLineup(device.ip);
    lastLineups.set(device.DeviceID, lineup);
    if (isPrimary) setCachedLineup(lineup);
  } catch (error) {
    console.warn(`[hdhomerun] Lineup of ${device.DeviceID} could not be read: ${errorText(error)}`);
  }
  const registered = await registerDevice(device, lineup ?? lastLineups.get(device.DeviceID) ?? []);
  const posted = lineup !== null && (!isPrimary || (await postChannelLineup(lineup)));
  return registered && posted;
}
