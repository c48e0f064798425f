/** Runs one search for the household's tuners, from the plan to the registration with the backend. */
import { errorText } from '../../../util/records.js';
import { resolveAtsc3Capability } from '../atsc3.js';
import { getPrimaryDevice, setCachedLineup, usableTunerCount } from '../deviceCache.js';
import type { LineupChannel, TunerDevice } from '../devicePages.js';
import { readLineup } from '../devicePages.js';
import { inHouseholdOrder, readMissingDevices } from '../lastKnownDevices.js';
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
  /** Tuners were found and registered with the backend. */
  | 'ok'
  /** Tuners were found, but the backend could not be told everything. */
  | 'unreported'
  /** Nothing answered. */
  | 'none'
  /** The network could not be reached. */
  | 'blocked'
  /** The search is turned off in the settings. */
  | 'off'
  /** The first search has not ended yet. */
  | 'pending';

export interface DiscoveryResult {
  devices: TunerDevice[];
  status: DiscoveryStatus;
  /** A sentence for the user; null when all is well. */
  reason: string | null;
}

export interface DiscoveryOptions {
  /** Also looks for new devices when the remembered ones answer, and scans the network when nothing answers. */
  thorough?: boolean;
  /** The addresses of devices that have just answered. Without them, the agent searches. */
  answeringIps?: readonly string[];
  /** Called as soon as devices were found and can be used; the backend may not know of them yet. */
  onDevices?(devices: readonly TunerDevice[]): void;
}

/**
 * The last lineup of each device. It is used when reading the lineup times out, so that no channels
 * disappear.
 */
const lastLineups = new Map<string, LineupChannel[]>();

/** Never throws: every failure becomes a status. */
export async function discoverInner({
  thorough = false,
  answeringIps,
  onDevices = () => {},
}: DiscoveryOptions = {}): Promise<DiscoveryResult> {
  const deps = discoveryDeps();
  const configured = configuredIps(deps.env.staticIp);
  if (answeringIps !== undefined) return report(answeringIps, configured, onDevices);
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
  if (ips.length === 0 || (thorough && !ips.some((ip) => configured.includes(ip)))) {
    const [replied, listed] = await Promise.all([udpDiscover(), cloudDiscover()]);
    ips = [...new Set([...ips, ...replied, ...listed])];
  }
  let sweep: SweepResult | null = null;
  if (ips.length === 0) {
    // A remembered address spares the scan. But the device may have moved, so a thorough search does not rely on it.
    sweep = await sweepSubnets(thorough ? subnetsToSearch() : plan.sweepSubnets);
    ips = sweep?.ips ?? [];
  }
  if (ips.length > 0) return report(ips, configured, onDevices);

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
 * Returns the devices that answer at the known addresses or to a broadcast. With `asksCloud`, it also tries the addresses
 * that the tuner maker's cloud knows. With `scans`, it scans the network when all this gives no new address, because some
 * firewalls drop the replies to broadcasts.
 */
export async function findAnswering({ asksCloud = false, scans = false }): Promise<TunerDevice[]> {
  const answers = await Promise.all([udpDiscover(), asksCloud ? cloudDiscover() : []]);
  // The cloud can still have the address at which the primary device was before.
  const ips = answers.flat().filter((ip) => ip !== getPrimaryDevice()?.ip);
  if (ips.length === 0 && scans) ips.push(...((await sweepSubnets(subnetsToSearch()))?.ips ?? []));
  const { directIps } = planDiscovery(discoveryDeps());
  const probes = await Promise.all([...new Set([...directIps, ...ips])].map(probeDevice));
  return probes.flatMap(({ device }) => device ?? []);
}

/** Looks for devices of this household that did not answer the last search, at their old addresses and at new ones. */
export async function findMissingDevice(options: { asksCloud: boolean }): Promise<TunerDevice | null> {
  const missing = readMissingDevices();
  if (missing.length === 0) return null;
  const found = await findAnswering(options);
  return found.find(({ DeviceID }) => missing.some(({ deviceId }) => deviceId === DeviceID)) ?? null;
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

/** Returns the networks that are scanned when no address is remembered. */
function subnetsToSearch(): string[] {
  return planDiscovery({ ...discoveryDeps(), knownDeviceIps: [] }).sweepSubnets;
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

/** Returns what prevented the search, or null when it could search. */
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

/** Reads what answered, and then tells the backend, one device after another. */
async function report(
  ips: readonly string[],
  configured: readonly string[],
  onDevices: (devices: readonly TunerDevice[]) => void,
): Promise<DiscoveryResult> {
  const answers = await Promise.all(ips.map(probeDevice));
  // A device may answer at two addresses; its tuners must count once.
  const byId = new Map<string, TunerDevice>();
  for (const { device } of answers)
    if (device && !byId.has(device.DeviceID)) byId.set(device.DeviceID, device);
  const devices = inHouseholdOrder([...byId.values()], configured);
  console.log(`[hdhomerun] Found ${devices.length} device(s).`);
  setTunerCount((devices[0] && usableTunerCount(devices[0])) ?? undefined);
  if (devices.length === 0) {
    const reason = `${ips.length} address(es) answered but none returned device info`;
    return { devices, status: 'none', reason };
  }
  const lineups = await Promise.all(devices.map((device) => fetchLineup(device, device === devices[0])));
  for (const device of devices) {
    try {
      resolveAtsc3Capability(device);
    } catch (error) {
      console.warn(`[hdhomerun] ATSC3 capability resolution failed for ${device.DeviceID}`, error);
    }
  }
  onDevices(devices);
  let delivered = true;
  for (const [index, device] of devices.entries())
    delivered = (await tellBackend(device, lineups[index] ?? null, index === 0)) && delivered;
  if (delivered) return { devices, status: 'ok', reason: null };
  const reason = `Found ${devices.length} device(s) and could not tell the backend — the account will show no channels until this succeeds. Re-checking automatically.`;
  console.error(`[hdhomerun] LINEUP NOT DELIVERED — ${reason}`);
  return { devices, status: 'unreported', reason };
}

/**
 * Registers a device. The household's channels are those of the primary device; they stay as they are when
 * the lineup cannot be read.
 */
async function fetchLineup(device: TunerDevice, isPrimary: boolean): Promise<LineupChannel[] | null> {
  try {
    const lineup = await readLineup(device.ip);
    lastLineups.set(device.DeviceID, lineup);
    if (isPrimary) setCachedLineup(lineup);
    return lineup;
  } catch (error) {
    console.warn(`[hdhomerun] Lineup of ${device.DeviceID} could not be read: ${errorText(error)}`);
    return null;
  }
}

/** Returns true when the backend has taken everything. A device without channels has none to be posted. */
async function tellBackend(
  device: TunerDevice,
  lineup: LineupChannel[] | null,
  isPrimary: boolean,
): Promise<boolean> {
  const registered = await registerDevice(device, lineup ?? lastLineups.get(device.DeviceID) ?? []);
  const posted = lineup !== null && (!isPrimary || lineup.length === 0 || (await postChannelLineup(lineup)));
  return registered && posted;
}
