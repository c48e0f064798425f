/** Reads the pages of a tuner device into typed records. */
import { httpGetJson, httpGetText } from '../../util/httpGet.js';
import { asRecord, isRecord, numberOrNull, textOrNull } from '../../util/records.js';

export interface TunerDevice {
  /** The address at which the device answered. */
  ip: string;
  /** The id by which the device is known everywhere. */
  DeviceID: string;
  FriendlyName?: string;
  TunerCount?: number;
  /** The device changes it from time to time. The tuner maker's guide requires the current one. */
  DeviceAuth?: string;
  ModelNumber?: string;
  FirmwareVersion?: string;
}

export interface LineupChannel {
  /** Always compared as text: "7.1" and "7.10" are different channels. */
  GuideNumber: string;
  GuideName?: string;
  URL?: string;
  HD?: number;
  /** 1 on a channel that the broadcaster encrypts. */
  DRM?: number;
  ATSC3?: number;
  /** "HEVC" marks an ATSC 3.0 channel. */
  VideoCodec?: string;
  AudioCodec?: string;
  SignalStrength?: number;
  SignalQuality?: number;
}

/** One tuner as the status page shows it. */
export interface StatusItem {
  resource: string | null;
  channel: string | null;
  channelName: string | null;
  targetIp: string | null;
  networkRateBps: number | null;
  signalStrengthPct: number | null;
  signalQualityPct: number | null;
  symbolQualityPct: number | null;
  frequencyHz: number | null;
}

const LINEUP_TIMEOUT_MS = 6000;
const STATUS_TIMEOUT_MS = 3000;
const TUNER_PAGE_TIMEOUT_MS = 3000;
const TUNER_PAGE_MAX_BYTES = 65_536;

/**
 * Reads a device's own record. Other devices at home also answer on port 80, so a record without a device id
 * is rejected.
 */
export async function readDevice(ip: string, timeoutMs: number): Promise<TunerDevice> {
  const record = asRecord(await httpGetJson(`http://${ip}/discover.json`, timeoutMs));
  const DeviceID = textOrNull(record.DeviceID);
  if (DeviceID === null) throw new Error('answered, but not as a tuner device');
  return {
    ip,
    DeviceID,
    FriendlyName: text(record.FriendlyName),
    TunerCount: numberOrNull(record.TunerCount) || (await countTuners(ip)),
    DeviceAuth: text(record.DeviceAuth),
    ModelNumber: text(record.ModelNumber),
    FirmwareVersion: text(record.FirmwareVersion),
  };
}

/** Older firmware does not report the number of tuners, but its status page has a row for each. */
async function countTuners(ip: string): Promise<number | undefined> {
  const tuners = await readStatus(ip).catch(() => []);
  return tuners.length || undefined;
}

/**
 * Returns the device's channels. Rejects when they could not be read; an empty list means that there are
 * none.
 */
export async function readLineup(ip: string): Promise<LineupChannel[]> {
  const rows = await httpGetJson(`http://${ip}/lineup.json`, LINEUP_TIMEOUT_MS);
  if (!Array.isArray(rows)) throw new Error('answered without a channel list');
  return rows.filter(isRecord).flatMap((row) => {
    const GuideNumber = text(row.GuideNumber);
    if (GuideNumber === undefined) return []; // a row without a number cannot be tuned
    return {
      GuideNumber,
      GuideName: text(row.GuideName),
      URL: text(row.URL),
      HD: flag(row.HD),
      DRM: flag(row.DRM),
      ATSC3: flag(row.ATSC3),
      VideoCodec: text(row.VideoCodec),
      AudioCodec: text(row.AudioCodec),
      SignalStrength: number(row.SignalStrength),
      SignalQuality: number(row.SignalQuality),
    };
  });
}

export async function readStatus(ip: string): Promise<StatusItem[]> {
  const items = await httpGetJson(`http://${ip}/status.json`, STATUS_TIMEOUT_MS);
  return Array.isArray(items) ? items.map(statusItem) : [];
}

export function readTunerPage(ip: string, tuner: number): Promise<string> {
  const url = `http://${ip}/tuners.html?page=tuner${tuner}`;
  return httpGetText(url, TUNER_PAGE_TIMEOUT_MS, TUNER_PAGE_MAX_BYTES);
}

/** Converts one entry of the status page. Depending on the firmware, numbers arrive as text. */
export function statusItem(value: unknown): StatusItem {
  const item = asRecord(value);
  return {
    resource: trimmed(item.Resource),
    channel: trimmed(item.VctNumber),
    channelName: trimmed(item.VctName),
    targetIp: trimmed(item.TargetIP),
    networkRateBps: whole(item.NetworkRate),
    signalStrengthPct: whole(item.SignalStrengthPercent),
    signalQualityPct: whole(item.SignalQualityPercent),
    symbolQualityPct: whole(item.SymbolQualityPercent),
    frequencyHz: whole(item.Frequency),
  };
}

function trimmed(value: unknown): string | null {
  return typeof value === 'string' ? textOrNull(value.trim()) : null;
}

function whole(value: unknown): number | null {
  const figure = typeof value === 'number' ? value : Number(trimmed(value) ?? Number.NaN);
  return Number.isFinite(figure) ? Math.round(figure) : null;
}

const text = (value: unknown) => textOrNull(value) ?? undefined;
const number = (value: unknown) => (typeof value === 'number' ? value : undefined);
const flag = (value: unknown) => (value ? 1 : undefined);
