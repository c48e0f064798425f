/** Holds the tuner devices and the channel lineup from the last discovery. */
import type { LineupChannel, TunerDevice } from './devicePages.js';
import { bypassProxy } from './proxyBypass.js';

let devices: readonly TunerDevice[] = [];
let lineup: readonly LineupChannel[] = [];
const lineupListeners: (() => void)[] = [];

/** Returns the devices; the first one is the primary device. */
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

/** Returns the primary device's lineup, which is used for all devices. */
export function getCachedLineup(): readonly LineupChannel[] {
  return lineup;
}

export function setCachedLineup(channels: readonly LineupChannel[]): void {
  lineup = channels;
  for (const listener of lineupListeners) listener();
}

/** The listener is called whenever the primary device's lineup has been read. */
export function onLineupRead(listener: () => void): void {
  lineupListeners.push(listener);
}

/** Returns what a scan can change in a lineup. The rest, such as the signal, is different at each look. */
export function summaryOf(channels: readonly LineupChannel[]): string {
  return JSON.stringify(channels.map(({ GuideNumber, GuideName, DRM }) => [GuideNumber, GuideName, DRM]));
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

/** Returns the device's tuner count, or null when the device reports no usable number. */
export function usableTunerCount(device: TunerDevice): number | null {
  return device.TunerCount !== undefined && device.TunerCount > 0 ? device.TunerCount : null;
}
