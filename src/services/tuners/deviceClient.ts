/** Asks the discovered tuner devices what each tuner is doing and whether the device can be reached. */
import { connect } from 'node:net';
import { HttpStatusError } from '../../util/httpGet.js';
import { errorText } from '../../util/records.js';
import { getLocalAddresses, isThisComputer } from '../core/localAddresses.js';
import { knownAtsc3Tuners } from './atsc3.js';
import {
  getCachedDevices,
  getCachedLineup,
  getPrimaryDevice,
  isHevc,
  lineupRow,
  setCachedDevices,
  usableTunerCount,
} from './deviceCache.js';
import type { StatusItem, TunerDevice } from './devicePages.js';
import { readDevice, readLineup, readStatus, readTunerPage } from './devicePages.js';
import {
  noteReceivedChannels,
  noteTunerOccupancy,
  setTunerLayoutProvider,
  setTunerOccupancyReader,
} from './tunerChoice.js';
import type { TunerPageFacts } from './tunerPage.js';
import { parseTunerPage } from './tunerPage.js';
import { STREAM_PORT, tunerStreamUrl } from './tunerUrl.js';
import { heldTuners, tunerUses } from './tunerUse.js';

export { getCachedDevices, getCachedLineup, getPrimaryDevice } from './deviceCache.js';
export type { LineupChannel, StatusItem, TunerDevice } from './devicePages.js';

/** The signal of one active tuner. */
export interface TunerSignal {
  hdhomerunId: string;
  tunerIndex: number;
  channelVct: string | null;
  channelName: string | null;
  isRecording: boolean;
  signalStrengthPct: number | null;
  signalQualityPct: number | null;
  symbolQualityPct: number | null;
  frequencyHz: number | null;
  targetIp: string | null;
  networkRateBps: number | null;
  /** The same for all rows of one call. */
  sampledAt: string;
}

export interface TunerFacts extends StatusItem {
  index: number;
  /** True when the tuner is neither tuned nor streaming. */
  idle: boolean;
}

export interface DeviceStatusFacts<Tuner = TunerFacts> {
  hdhomerunId: string;
  name: string | undefined;
  ip: string;
  /** 0 when the device does not report it. */
  tunerCount: number;
  channelCount: number;
  /** Set when the status could not be read; `tuners` is then empty. */
  error?: string;
  tuners: Tuner[];
}

export interface StatusFactsOptions {
  /** Starts a new read instead of sharing one that is in progress, which may show the state before a stop. */
  fresh?: boolean;
  /** Asks only this device, so that another device that is switched off cannot delay the answer. */
  hdhomerunId?: string;
}

export interface TunerStatusRow {
  tunerIndex: number;
  channel?: string;
  recording: boolean;
}

export type Reachability = 'reachable' | 'unreachable' | 'unknown';

const REACHABLE_TIMEOUT_MS = 3000;
const DEVICE_RECORD_TIMEOUT_MS = 4000;
const DEFAULT_TUNER_COUNT = 2;

let sharedFacts: Promise<DeviceStatusFacts[]> | null = null;
const pageReads = new Map<string, Promise<TunerPageFacts>>();
let reachability: Reachability = 'unknown';
let unreachableSince: number | null = null;
/** The primary device while it does not answer. */
let silentPrimary: { device: TunerDevice; sinceMs: number } | null = null;

setTunerOccupancyReader(async (ip) => {
  if (deviceAt(ip) === undefined) return null;
  const items = await readTuners(ip);
  return items.length === 0 ? null : busyTunerIndexes(items);
});
setTunerLayoutProvider((ip) => {
  const device = deviceAt(ip);
  const tunerCount = device && usableTunerCount(device);
  return device && tunerCount ? { tunerCount, atsc3Capable: [...knownAtsc3Tuners(device)] } : null;
});

/** Returns whether the channel is encrypted or in HEVC; null when no device lists the channel. */
export function getChannelCapability(channelNumber: string): { drm: boolean; hevc: boolean } | null {
  const row = lineupRow(channelNumber);
  return row === undefined ? null : { drm: Boolean(row.DRM), hevc: isHevc(row) };
}

export function isAtsc3Channel(channelNumber: string): boolean {
  return getChannelCapability(channelNumber)?.hevc ?? false;
}

/** Returns false when the lineup names another video codec. Some devices name none; antenna channels are then MPEG-2. */
export function isMpeg2Channel(channelNumber: string): boolean {
  return (lineupRow(channelNumber)?.VideoCodec ?? 'MPEG2') === 'MPEG2';
}

/**
 * Returns false for AC-4, which most stations send on ATSC 3.0. ffmpeg cannot decode it, and since version 7 ends when it is asked
 * to.
 */
export function hasUsableSound(channelNumber: string): boolean {
  return !/^AC-?4$/i.test(lineupRow(channelNumber)?.AudioCodec ?? '');
}

/** Returns the address of the channel's stream; the device chooses the tuner. */
export function getStreamUrl(device: TunerDevice, channelNumber: string): string {
  return tunerStreamUrl(device.ip, channelNumber);
}

/** Returns false when another device answers at the address. */
export async function isDeviceReachable({ ip, DeviceID }: TunerDevice): Promise<boolean> {
  return readDevice(ip, REACHABLE_TIMEOUT_MS).then(
    (device) => device.DeviceID === DeviceID,
    () => false,
  );
}

/** Returns true when the device accepts a connection at the port from which it streams. */
export function acceptsStreams({ ip }: TunerDevice): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host: ip, port: STREAM_PORT, timeout: REACHABLE_TIMEOUT_MS });
    const settle = (answer: boolean) => {
      socket.destroy();
      resolve(answer);
    };
    socket.once('connect', () => settle(true));
    socket.once('timeout', () => settle(false));
    socket.on('error', () => settle(false));
  });
}

/** Asks the device for its current lineup instead of using the cached one. */
export async function isChannelAvailable(device: TunerDevice, channelNumber: string): Promise<boolean> {
  const lineup = await readLineup(device.ip).catch(() => []);
  return lineup.some((row) => row.GuideNumber === channelNumber);
}

/** Returns the primary device's current `DeviceAuth`; null when the device does not answer or has none. */
export async function refreshPrimaryDeviceAuth(): Promise<string | null> {
  const primary = getPrimaryDevice();
  if (primary === null) return null;
  const fresh = await readDevice(primary.ip, DEVICE_RECORD_TIMEOUT_MS).catch(() => null);
  if (fresh?.DeviceID !== primary.DeviceID) return null;
  const [current, ...others] = getCachedDevices();
  // A discovery may have replaced the devices in the meantime.
  if (current === primary) setCachedDevices([fresh, ...others]);
  return fresh.DeviceAuth ?? null;
}

/** Returns the tuners that are tuned or streaming. Devices that do not answer are left out. */
export async function getTunerSignals(): Promise<TunerSignal[]> {
  return tunerSignalsOf(await fetchDeviceStatusFacts());
}

/** The same for devices that have been read already. */
export function tunerSignalsOf(devices: readonly DeviceStatusFacts[]): TunerSignal[] {
  const sampledAt = new Date().toISOString();
  const recordings = tunerUses('recording');
  const allTuners = devices.flatMap(({ tuners }) => tuners);
  const localAddresses = getLocalAddresses();
  return devices.flatMap(({ hdhomerunId, ip, tuners }) =>
    tuners.flatMap((tuner) => {
      const { channel, signalStrengthPct, signalQualityPct, symbolQualityPct } = tuner;
      if ((channel ?? signalStrengthPct ?? signalQualityPct ?? symbolQualityPct) === null) return [];
      const matches = tunerMatcher(tuner, ip, allTuners, localAddresses);
      return {
        hdhomerunId,
        tunerIndex: tuner.index,
        channelVct: channel,
        channelName: lineupName(channel),
        isRecording: recordings.some((use) => use.user.channel === channel && matches(use.tuner)),
        signalStrengthPct,
        signalQualityPct,
        symbolQualityPct,
        frequencyHz: tuner.frequencyHz,
        targetIp: tuner.targetIp,
        networkRateBps: tuner.networkRateBps,
        sampledAt,
      };
    }),
  );
}

/**
 * Returns a function that tells whether a busy tuner may belong to a user of this agent with the same channel. Its
 * argument is the number of the user's tuner; null when the device chose it.
 *
 * A recording and a viewer of one channel use separate tuners, and another device at home may watch that channel, too. If
 * a different tuner sends the channel to this computer, this tuner belongs to the other device.
 */
export function tunerMatcher(
  tuner: TunerFacts,
  deviceIp: string,
  allTuners: readonly TunerFacts[],
  localAddresses: readonly string[],
): (usersTuner: number | null) => boolean {
  const comesHere = ({ targetIp }: TunerFacts) =>
    targetIp !== null && isThisComputer(targetIp, localAddresses);
  const isOursElsewhere = () =>
    allTuners.some((other) => other.channel === tuner.channel && comesHere(other));
  if (tuner.targetIp !== null && !comesHere(tuner) && isOursElsewhere()) return () => false;
  const held = heldTuners(deviceIp);
  const index = tunerIndexOfStatusItem(tuner, tuner.index);
  return (usersTuner) =>
    held.has(index) ? usersTuner === index : usersTuner === null || !held.has(usersTuner);
}

/**
 * Returns every device with the state of its tuners. Concurrent callers share one read unless they ask for a
 * fresh one.
 */
export function fetchDeviceStatusFacts(options: StatusFactsOptions = {}): Promise<DeviceStatusFacts[]> {
  const { fresh, hdhomerunId } = options;
  const devices = getCachedDevices();
  if (hdhomerunId !== undefined)
    return Promise.all(devices.filter((device) => device.DeviceID === hdhomerunId).map(statusFacts));
  if (sharedFacts !== null && !fresh) return sharedFacts;
  const read = Promise.all(devices.map(statusFacts)).finally(() => {
    if (sharedFacts === read) sharedFacts = null; // a newer read may have replaced this one
  });
  sharedFacts = read;
  return read;
}

/** Like `fetchDeviceStatusFacts`, with the additional facts from the devices' tuner pages. */
export async function fetchDeviceStatusFactsWithTunerPages(): Promise<
  DeviceStatusFacts<TunerFacts & TunerPageFacts>[]
> {
  const devices = await fetchDeviceStatusFacts();
  return Promise.all(
    devices.map(async (device) => ({
      ...device,
      tuners: await Promise.all(
        device.tuners.map(async (tuner) => ({ ...tuner, ...(await tunerPageFacts(device.ip, tuner)) })),
      ),
    })),
  );
}

/**
 * Returns one row per tuner for the heartbeat and the scheduler, and updates whether the devices are
 * reachable.
 */
export async function getTunerStatuses(): Promise<TunerStatusRow[]> {
  const rows: TunerStatusRow[] = [];
  const answers: boolean[] = [];
  const devices = getCachedDevices();
  for (const device of devices) {
    const status = await tunerStatusesOf(device);
    rows.push(...status.rows);
    answers.push(status.hasAnswered);
  }
  reachability = classifyReachability(answers);
  unreachableSince = nextUnreachableSince(unreachableSince, reachability, Date.now());
  const [primary] = devices;
  if (primary === undefined || answers[0]) silentPrimary = null;
  else if (silentPrimary?.device !== primary) silentPrimary = { device: primary, sinceMs: Date.now() };
  return rows;
}

/** Returns whether the primary device has a free tuner. Recordings use no other device. */
export async function isTunerAvailable(): Promise<boolean> {
  const device = getPrimaryDevice();
  return device !== null && (await tunerStatusesOf(device)).rows.some((row) => !row.recording);
}

/** The devices count as reachable when at least one of them answers. */
export function classifyReachability(answers: readonly boolean[]): Reachability {
  if (answers.length === 0) return 'unknown';
  return answers.includes(true) ? 'reachable' : 'unreachable';
}

export function nextUnreachableSince(
  current: number | null,
  verdict: Reachability,
  now: number,
): number | null {
  if (verdict === 'reachable') return null;
  return verdict === 'unreachable' ? (current ?? now) : current;
}

export function getLastDeviceReachability(): Reachability {
  return reachability;
}

export function getDeviceUnreachableSince(): number | null {
  return unreachableSince;
}

/** Returns since when the primary device has not answered, even if others do; null after a discovery has found it. */
export function getPrimarySilentSince(): number | null {
  return silentPrimary !== null && silentPrimary.device === getPrimaryDevice() ? silentPrimary.sinceMs : null;
}

/** Returns the tuner's number from the device's name for it ("tuner1"), else its position in the list. */
export function tunerIndexOfStatusItem(item: Pick<StatusItem, 'resource'>, position: number): number {
  const index = /^tuner(\d+)$/i.exec(item.resource ?? '')?.[1];
  return index === undefined ? position : Number(index);
}

/** Returns the busy tuners, no matter which program uses them. */
export function busyTunerIndexes(items: readonly StatusItem[]): Set<number> {
  return new Set(
    items.flatMap((item, position) => (isBusy(item) ? [tunerIndexOfStatusItem(item, position)] : [])),
  );
}

/**
 * Reads a device's tuners and notes which of them are busy and what they receive, for the choice of the next tuner. An
 * empty list says nothing about which are busy.
 */
async function readTuners(ip: string): Promise<StatusItem[]> {
  const items = await readStatus(ip);
  if (items.length > 0) noteTunerOccupancy(ip, busyTunerIndexes(items));
  const channels: (string | null)[] = [];
  for (const [position, item] of items.entries())
    channels[tunerIndexOfStatusItem(item, position)] = item.channel;
  noteReceivedChannels(ip, channels);
  return items;
}

/** When the status page cannot be read, the device's tuners count as free. */
async function tunerStatusesOf(
  device: TunerDevice,
): Promise<{ rows: TunerStatusRow[]; hasAnswered: boolean }> {
  try {
    return { rows: (await readTuners(device.ip)).map(statusRow), hasAnswered: true };
  } catch (error) {
    const rows = Array.from({ length: device.TunerCount ?? DEFAULT_TUNER_COUNT }, (_, tunerIndex) => ({
      tunerIndex,
      recording: false,
    }));
    return { rows, hasAnswered: error instanceof HttpStatusError }; // the device answered; it only lacks this page
  }
}

async function statusFacts(device: TunerDevice): Promise<DeviceStatusFacts> {
  const facts = {
    hdhomerunId: device.DeviceID,
    name: device.FriendlyName,
    ip: device.ip,
    tunerCount: usableTunerCount(device) ?? 0,
    channelCount: getCachedLineup().length,
  };
  try {
    const items = await readTuners(device.ip);
    return { ...facts, tuners: items.map(tunerFacts) };
  } catch (error) {
    return { ...facts, error: errorText(error), tuners: [] };
  }
}

function tunerFacts(item: StatusItem, index: number): TunerFacts {
  const channelName = lineupName(item.channel) ?? item.channelName;
  return { ...item, index, channelName, idle: !isBusy(item) };
}

/** Reads a busy tuner's page. A page that cannot be read gives empty facts instead of an error. */
async function tunerPageFacts(ip: string, tuner: TunerFacts): Promise<TunerPageFacts> {
  if (tuner.idle) return { modulation: null, programNumber: null };
  const index = tunerIndexOfStatusItem(tuner, tuner.index);
  const key = `${ip}#${index}`;
  let read = pageReads.get(key);
  if (read === undefined) {
    read = readTunerPage(ip, index)
      .catch(() => '')
      .then(parseTunerPage)
      .finally(() => pageReads.delete(key));
    pageReads.set(key, read);
  }
  return read;
}

function statusRow(item: StatusItem, tunerIndex: number): TunerStatusRow {
  return { tunerIndex, ...(item.channel !== null && { channel: item.channel }), recording: isBusy(item) };
}

function isBusy(item: StatusItem): boolean {
  return item.channel !== null || item.targetIp !== null;
}

function lineupName(channelNumber: string | null): string | null {
  return (channelNumber !== null && lineupRow(channelNumber)?.GuideName) || null;
}

function deviceAt(ip: string): TunerDevice | undefined {
  return getCachedDevices().find((device) => device.ip === ip);
}
