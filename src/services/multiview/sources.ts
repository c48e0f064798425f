/** Finds out what each requested channel is, and refuses those that cannot be shown, before the session is touched. */
import { webSourceProblem } from '../../util/webSource.js';
import { lookupChannelSource, otaFallbackSource } from '../tuners/channelSourceMap.js';
import { probeStreamEncryption } from '../tuners/playlistEncryption.js';
import { prepareNetwork } from '../tve/relay.js';
import { CompositeBadRequestError, CompositeDrmError, CompositeTveError } from './errors.js';

/** What a tile shows. */
export interface CompositeSlotSource {
  channel: string;
  /** Only channels from the antenna use a tuner. */
  consumesTuner: boolean;
  /** The playlist's address; null for the antenna, and when the lineup has none. */
  url: string | null;
  drm: boolean;
  /** Only channels of a TV provider have one. */
  tveNetworkId: string | null;
}

export type CompositeSources = ReadonlyMap<string, CompositeSlotSource>;

/** Looks all channels up at once. Every channel that is not found counts as one from the antenna. */
export async function lookupCompositeSources(channels: readonly string[]): Promise<CompositeSources> {
  const sources = await Promise.all([...new Set(channels)].map(lookupSource));
  for (const { channel, drm, url } of sources) {
    if (drm) throw new CompositeDrmError(channel);
    // A channel without an address gets a tile that says so.
    const problem = url === null ? null : webSourceProblem(channel, url);
    if (problem) throw new CompositeBadRequestError(problem.message);
  }
  return new Map(sources.map((source) => [source.channel, source]));
}

/** Refuses encrypted playlists. The relay of the TV provider's channels checks its playlists itself. */
export async function refuseEncryptedSources(sources: CompositeSources): Promise<void> {
  const verdicts = await Promise.all(
    [...sources.values()].map(async ({ channel, url, tveNetworkId }) => ({
      channel,
      verdict: url === null || tveNetworkId !== null ? null : await probeStreamEncryption(url),
    })),
  );
  for (const { channel, verdict } of verdicts) {
    if (verdict?.state !== 'encrypted') continue;
    console.warn(`[compositor] refusing ${channel}: ${verdict.reason}`);
    throw new CompositeDrmError(channel);
  }
}

/** Makes the provider's networks ready: a feeder gives up on its input before a cold network can be found. */
export async function warmTveSources(sources: CompositeSources): Promise<void> {
  const prepared = await Promise.all(
    [...sources.values()].map(async ({ channel, tveNetworkId }) => ({
      channel,
      result: tveNetworkId === null ? null : await prepareNetwork(tveNetworkId),
    })),
  );
  for (const { channel, result } of prepared)
    if (result?.ok === false) throw new CompositeTveError(channel, result.reason, result.detail);
}

export function sourcesIncludeM3u(sources: CompositeSources): boolean {
  return [...sources.values()].some(({ consumesTuner }) => !consumesTuner);
}

/** Returns the channel's source. Without one, the channel comes from the antenna. */
export function sourceOf(channel: string, sources?: CompositeSources): CompositeSlotSource {
  return sources?.get(channel) ?? { channel, consumesTuner: true, url: null, drm: false, tveNetworkId: null };
}

async function lookupSource(channel: string): Promise<CompositeSlotSource> {
  const lookup = await lookupChannelSource(channel);
  const source = lookup.found ? lookup.source : otaFallbackSource(channel);
  const { consumesTuner, drm } = source;
  const web = consumesTuner ? null : source;
  return { channel, consumesTuner, drm, url: web?.url ?? null, tveNetworkId: web?.tveNetworkId ?? null };
}
