/**
 * Remembers which viewers recently fetched a live channel, so that one slow viewer does not lower the quality
 * for the others.
 */
import type { StreamPath } from '../../viewers/streamPath.js';

const CONSUMER_WINDOW_MS = 30_000;
const PRUNE_ABOVE_CHANNELS = 32;

/** The time of the last fetch, by channel and consumer key. */
const consumers = new Map<string, Map<string, number>>();

/**
 * Returns the key of a viewer. Only peer-to-peer viewers can be told apart; all others on a path share one
 * key.
 */
export function consumerKey(path: StreamPath, viewer: string | null): string {
  return path === 'p2p' && viewer ? `p2p:${viewer}` : path;
}

/** Returns the channel whose playlist or segment is requested, or null. */
export function liveMediaChannel(url: string): string | null {
  const channel = /^\/stream\/([^/]+)\/.*\.(?:m3u8|ts)$/.exec(url.replace(/\?.*$/s, ''))?.[1];
  if (channel === undefined) return null;
  try {
    return decodeURIComponent(channel);
  } catch {
    return null;
  }
}

export function noteStreamConsumer(channel: string, key: string, now = Date.now()): void {
  const seen = consumers.get(channel) ?? new Map<string, number>();
  consumers.set(channel, seen.set(key, now));
  for (const [other, at] of seen) if (!isFresh(at, now)) seen.delete(other);
  if (consumers.size <= PRUNE_ABOVE_CHANNELS) return;
  for (const [name, keys] of consumers) {
    if (![...keys.values()].some((at) => isFresh(at, now))) consumers.delete(name);
  }
}

/** Returns the keys of the other recent viewers of the channel, sorted. */
export function otherStreamConsumers(channel: string, key: string, now = Date.now()): string[] {
  const seen = [...(consumers.get(channel) ?? [])];
  return seen.flatMap(([other, at]) => (other !== key && isFresh(at, now) ? [other] : [])).sort();
}

function isFresh(at: number, now: number): boolean {
  return now - at <= CONSUMER_WINDOW_MS;
}
