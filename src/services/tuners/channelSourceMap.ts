/**
 * Knows the source of each channel: a tuner, a playlist address from the backend's lineup, or the TV-provider
 * relay.
 */
import { getApiClient } from '../../session/api.js';
import { onAccountChange } from '../../session/auth.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, errorText, isRecord, textOrNull } from '../../util/records.js';
import { within } from '../../util/within.js';
import { bypassProxy } from './proxyBypass.js';

export const OTA_SOURCE_TYPE = 'ota';
export const TVE_SOURCE_TYPE = 'tve';

export interface StreamSource {
  /** The guide number, such as "7.1". */
  channelNumber: string;
  /** "ota", "tve" or one of the backend's kinds of playlist. */
  sourceType: string;
  url: string | null;
  consumesTuner: boolean;
  drm: boolean;
  /** Only set for TV-provider sources. */
  tveNetworkId?: string | null;
}

export type ChannelSourceLookup =
  | { found: true; source: StreamSource }
  /** The channel is missing from the lineup, or no lineup could be read. */
  | { found: false; reason: 'unknown_channel' | 'lineup_unavailable' };

const TRUST_MS = 60_000;
// A player that keeps requesting a missing channel causes at most one read in this time.
const MISS_READ_FLOOR_MS = 10_000;
const LONGEST_WAIT_MS = 1500;

let sources: Map<string, StreamSource> | null = null;
let fetchedAt = 0;
let missReadAt = 0;
let reading: Promise<boolean> | null = null;
let invalidations = 0;
let tveRelayBase: string | null = null;

onAccountChange(() => invalidateChannelSourceMap('another account signed in'));

export async function lookupChannelSource(channelNumber: string | number): Promise<ChannelSourceLookup> {
  const channel = String(channelNumber);
  const known = sources?.get(channel);
  const now = Date.now();
  const fresh = sources !== null && now - fetchedAt <= TRUST_MS;
  if (known && fresh) return { found: true, source: known };
  if (known?.consumesTuner) {
    void refreshChannelSourceMap(); // antenna channels do not change, so the caller need not wait for this
    return { found: true, source: known };
  }
  if (!fresh || now - missReadAt > MISS_READ_FLOOR_MS) {
    if (fresh) missReadAt = now;
    if (!(await refreshInTime())) return { found: false, reason: 'lineup_unavailable' };
  }
  const source = sources?.get(channel);
  if (source) return { found: true, source };
  return { found: false, reason: sources === null ? 'lineup_unavailable' : 'unknown_channel' };
}

/**
 * Reads the lineup again and returns true when a map is available afterwards. Concurrent callers share one
 * read. Never rejects.
 */
export function refreshChannelSourceMap(): Promise<boolean> {
  reading ??= readLineup().finally(() => {
    reading = null;
  });
  return reading;
}

export function invalidateChannelSourceMap(reason: string): void {
  invalidations++;
  if (sources === null) return;
  console.log(`[channelSourceMap] invalidated (${reason})`);
  sources = null;
  fetchedAt = 0;
  missReadAt = 0;
}

/** Returns the source that is assumed for a channel while no lineup can be read: the antenna. */
export function otaFallbackSource(channelNumber: string | number): StreamSource {
  return {
    channelNumber: String(channelNumber),
    sourceType: OTA_SOURCE_TYPE,
    url: null,
    consumesTuner: true,
    drm: false,
  };
}

/** Returns true for antenna channels only, so that an unknown kind of source never takes a tuner. */
export function consumesTuner(sourceType: string | null | undefined): boolean {
  return !sourceType || sourceType === OTA_SOURCE_TYPE;
}

/** Converts a row of the backend's lineup into a source; returns null when the row has no guide number. */
export function rowToSource(row: JsonRecord): StreamSource | null {
  const channelNumber = String(row.guide_number ?? '');
  if (channelNumber === '') return null;
  const sourceType = textOrNull(row.source_type) ?? OTA_SOURCE_TYPE;
  const source = {
    channelNumber,
    sourceType,
    consumesTuner: consumesTuner(sourceType),
    drm: row.drm === true,
  };
  if (isTveSourceType(sourceType)) {
    const tveNetworkId = tveNetworkIdOf(textOrNull(row.source_key));
    return { ...source, url: tveMasterUrl(tveNetworkId), tveNetworkId };
  }
  return { ...source, url: source.consumesTuner ? null : textOrNull(row.url) };
}

export function isTveSourceType(sourceType: string | null | undefined): boolean {
  return sourceType === TVE_SOURCE_TYPE;
}

/** Returns the network's id from `tve:<id>` or from a plain id. */
export function tveNetworkIdOf(ref: string | null | undefined): string | null {
  return /^(?:tve:)?([a-z0-9][a-z0-9-]{0,47})$/.exec(ref ?? '')?.[1] ?? null;
}

/** Sets the relay's address, which contains a secret path. The relay passes null when it stops. */
export function setTveRelayBase(base: string | null): void {
  tveRelayBase = base;
  if (base !== null) bypassProxy([new URL(base).hostname]); // a proxy must not see the secret path
}

/** Returns the relay's address for a network; null while the relay is down. */
export function tveMasterUrl(networkId: string | null): string | null {
  const id = tveNetworkIdOf(networkId);
  return tveRelayBase === null || id === null ? null : `${tveRelayBase}/${id}/master.m3u8`;
}

/** Returns a provider's address without its query, which may contain tokens. */
export function logSafeUrl(url: string): string {
  if (!URL.canParse(url)) return '<unparseable url>';
  const { protocol, host, pathname } = new URL(url);
  return `${protocol}//${host}${pathname}`;
}

/**
 * Returns true for http and https addresses. A provider's playlist may name others, which must not be
 * fetched.
 */
export function isFetchableUrl(url: string): boolean {
  return URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);
}

/**
 * Waits for a refresh, but only for a limited time, so that a backend that hangs does not hold up a tune. The
 * refresh itself continues in the background.
 */
async function refreshInTime(): Promise<boolean> {
  const heldBefore = sources !== null;
  try {
    return await within(LONGEST_WAIT_MS, refreshChannelSourceMap(), 'late');
  } catch {
    const from = heldBefore ? 'the map we have' : 'no map';
    console.warn(`[channelSourceMap] lineup read exceeded ${LONGEST_WAIT_MS}ms — answering from ${from}`);
    return heldBefore;
  }
}

async function readLineup(): Promise<boolean> {
  const before = invalidations;
  try {
    const { data } = await getApiClient().get('/guide/channels');
    // The map was invalidated while this read was in progress.
    if (before !== invalidations) return readLineup();
    const rows = asRecord(data).channels;
    if (!Array.isArray(rows)) {
      console.warn('[channelSourceMap] lineup response had no channels array — keeping previous map');
    } else if (rows.length === 0 && sources !== null && sources.size > 0) {
      console.warn('[channelSourceMap] lineup came back empty — keeping the previous map');
    } else {
      install(rows);
    }
  } catch (error) {
    const kept = sources === null ? 'no map' : `the previous map (${sources.size} channels)`;
    console.warn(`[channelSourceMap] lineup read failed (${errorText(error)}) — keeping ${kept}`);
  }
  return sources !== null;
}

function install(rows: unknown[]): void {
  const read = rows
    .filter(isRecord)
    .map(rowToSource)
    .filter((source) => source !== null);
  sources = new Map(read.map((source) => [source.channelNumber, source]));
  fetchedAt = Date.now();
  const others = [...sources.values()].filter((source) => !source.consumesTuner).length;
  console.log(`[channelSourceMap] lineup read: ${sources.size} channel(s), ${others} non-tuner`);
}
