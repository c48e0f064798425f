/**
 * Remembers the tuners' last addresses, so that the next start tries these before searching the whole
 * network.
 */
import { isIPv4 } from 'node:net';
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { readJsonFile, writeJsonAtomic } from '../../util/atomicFile.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, numberOrNull, textOrNull } from '../../util/records.js';
import type { TunerDevice } from './devicePages.js';

interface RememberedDevice {
  ip: string;
  deviceId: string;
  /** When it last answered, in ISO-8601. */
  seenAt: string;
  /** When a search first found other devices but not this one, in ms; absent while the device answers. */
  missingSinceMs?: number;
}

/** For so long the agent looks for a device that no longer answers. */
const MISSING_LIMIT_MS = 30 * 24 * 3_600_000;

const filePath = () => join(appHome(), '.trevik', 'last-known-devices.json');

export function readLastKnownIps(): string[] {
  const ips = readEntries().map(({ ip }) => ip);
  return [...new Set(ips.filter((ip) => typeof ip === 'string').filter(isIPv4))];
}

/** Returns the remembered devices that did not answer the last search, unless they have been away for too long. */
export function readMissingDevices(now = Date.now()): Pick<RememberedDevice, 'ip' | 'deviceId'>[] {
  return readDevices().filter((device) => device.missingSinceMs !== undefined && isWorthKeeping(device, now));
}

/**
 * Puts the devices in the household's order, in which the first is the primary one: those at the addresses that the
 * user configured, then the others as remembered, then new ones.
 */
export function inHouseholdOrder(
  devices: readonly TunerDevice[],
  configuredIps: readonly string[],
): TunerDevice[] {
  const remembered = readDevices().map(({ deviceId }) => deviceId);
  const place = <T>(list: readonly T[], item: T) => (list.includes(item) ? list.indexOf(item) : list.length);
  return devices.toSorted(
    (a, b) =>
      place(configuredIps, a.ip) - place(configuredIps, b.ip) ||
      place(remembered, a.DeviceID) - place(remembered, b.DeviceID),
  );
}

/** A device that did not answer keeps its place. Without a single valid address the old file stays. */
export function writeLastKnownDevices(devices: readonly TunerDevice[], now = Date.now()): void {
  const seenAt = new Date(now).toISOString();
  const found = new Map<string, RememberedDevice>(
    devices
      .filter((device) => isIPv4(device.ip))
      .map((device) => [device.DeviceID, { ip: device.ip, deviceId: device.DeviceID, seenAt }]),
  );
  if (found.size === 0) return;
  const entries: RememberedDevice[] = readDevices()
    .map((entry) => found.get(entry.deviceId) ?? { ...entry, missingSinceMs: entry.missingSinceMs ?? now })
    .filter((device) => isWorthKeeping(device, now));
  for (const [id, entry] of found) if (!entries.some(({ deviceId }) => deviceId === id)) entries.push(entry);
  try {
    writeJsonAtomic(filePath(), { devices: entries });
  } catch (error) {
    console.warn('[hdhomerun] could not persist last-known device address:', error);
  }
}

function isWorthKeeping(
  { missingSinceMs = Number.POSITIVE_INFINITY }: RememberedDevice,
  now: number,
): boolean {
  return now - missingSinceMs < MISSING_LIMIT_MS;
}

function readEntries(): JsonRecord[] {
  const { devices } = asRecord(readJsonFile(filePath()));
  return Array.isArray(devices) ? devices.map(asRecord) : [];
}

function readDevices(): RememberedDevice[] {
  return readEntries().flatMap((entry) => {
    const [ip, deviceId] = [textOrNull(entry.ip), textOrNull(entry.deviceId)];
    if (ip === null || !isIPv4(ip) || deviceId === null) return [];
    const missingSinceMs = numberOrNull(entry.missingSinceMs) ?? undefined;
    return [{ ip, deviceId, seenAt: textOrNull(entry.seenAt) ?? '', missingSinceMs }];
  });
}
