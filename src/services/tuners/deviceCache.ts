/** The tuner devices and the channel lineup as discovery last found them. */
import { bypassProxy } from '../util/proxyBypass.js';
import type { LineupChannel, TunerDevice } from './devicePages.js';

let devices: readonly TunerDevice[] = [];
let lineup: readonly LineupChannel[] = [];

/** The first one is the primary device. */
export function getCachedDevices(): readonly TunerDevice[] {
  return devices;
}

export function setCachedDevices(found: readonly TunerDevice[]): void {
  devices = found;
  bypassProxy(found.map((device) => device.ip));
}

export function getPrimaryDevice(): TunerDevice | null {
  return devices[0] ?? null;
}

/** One lineup for all devices: the primary one's. */
export function getCachedLineup(): readonly LineupChannel[] {
  return lineup;
}

export function setCachedLineup(channels: readonly LineupChannel[]): void {
  lineup = channels;
}

export function lineupRow(channelNumber: string): LineupChannel | undefined {
  return lineup.find((row) => row.GuideNumber === channelNumber);
}

export function isHevc(row: LineupChannel): boolean {
  return row.VideoCodec === 'HEVC';
}

/** True for a channel that only some tuners can receive, also when the device doesn't tell its codec. */
export function isAtsc3Only(row: LineupChannel): boolean {
  return isHevc(row) || row.ATSC3 === 1;
}

/** A device's tuner count where it gives a usable one. */
export function usableTunerCount(device: TunerDevice): number | null {
  return device.TunerCount !== undefined && device.TunerCount > 0 ? device.TunerCount : null;
}
