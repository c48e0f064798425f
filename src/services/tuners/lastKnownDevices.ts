/**
 * Remembers the tuners' last addresses, so that the next start tries these before searching the whole
 * network.
 */
import { isIPv4 } from 'node:net';
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { readJsonFile, writeJsonAtomic } from '../util/atomicFile.js';
import { asRecord } from '../util/records.js';
import type { TunerDevice } from './devicePages.js';

const filePath = () => join(appHome(), '.trevik', 'last-known-devices.json');

export function readLastKnownIps(): string[] {
  const { devices } = asRecord(readJsonFile(filePath()));
  const ips = Array.isArray(devices) ? devices.map((entry) => asRecord(entry).ip) : [];
  return [...new Set(ips.filter((ip) => typeof ip === 'string').filter(isIPv4))];
}

/** Replaces the remembered addresses; keeps the old ones when none of the new ones is valid. */
export function writeLastKnownDevices(devices: readonly TunerDevice[]): void {
  const seenAt = new Date().toISOString();
  const entries = devices
    .filter((device) => isIPv4(device.ip))
    .map((device) => ({ ip: device.ip, deviceId: device.DeviceID, seenAt }));
  if (entries.length === 0) return;
  try {
    writeJsonAtomic(filePath(), { devices: entries });
  } catch (error) {
    console.warn('[hdhomerun] could not persist last-known device address:', error);
  }
}
