/**
 * Remembers which viewers recently fetched a live channel, so that one viewer who is slow or leaves does not
 * lower the quality or stop the stream for the others. Also keeps who waits for a channel to start.
 */
import type { StreamPath } from '../../viewers/streamPath.js';

interface Fetches {
  /** The time of the last playlist or segment. */
  at: number;
  /**
   * The times at which each segment was fetched lately. Only a player that is playing fetches segments, and each one
   * once, so that players with the same key can be counted.
   */
  segments: Map<string, number[]>;
}

interface StartWaits {
  /** The consumer keys of the requests that wait. */
  keys: string[];
  /** The keys of requests that no longer wait. */
  ended: Set<string>;
}

const CONSUMER_WINDOW_MS = 30_000;
/** A player that fetched a segment within this time still watches. */
const WATCHING_MS = 10_000;
const PRUNE_ABOVE_CHANNELS = 32;

/** The last fetches, by channel and consumer key. */
const consumers = new Map<string, Map<string, Fetches>>();
/** The requests for a channel's first playlist, by channel, as long as one of them waits. */
const waiting = new Map<string, StartWaits>();

/**
 * Returns the key of a viewer. At home the address tells viewers apart, over peer-to-peer their id. All others
 * on a path share one key.
 */
export function consumerKey(path: StreamPath, viewer: string | null, address?: string): string {
  if (path === 'p2p' && viewer) return `p2p:${viewer}`;
  return path === 'lan' && address ? `lan:${address}` : path;
}

/** Returns the channel whose playlist, segment or raw stream is requested, or null. */
export function liveMediaChannel(url: string): string | null {
  const channel = /^\/stream\/([^/]+)\/.*\.(?:m3u8|ts)$/.exec(url.replace(/\?.*$/s, ''))?.[1];
  if (channel === undefined) return null;
  try {
    return decodeURIComponent(channel);
  } catch {
    return null;
  }
}

/** `segment` is the name of the segment, when one was fetched. */
export function noteStreamConsumer(
  channel: string,
  key: string,
  { segment, now = Date.now() }: { segment?: string; now?: number } = {},
): void {
  const seen = consumers.get(channel) ?? new Map<string, Fetches>();
  const segments = seen.get(key)?.segments ?? new Map<string, number[]>();
  for (const [name, times] of segments) if (!isRecent(times, now)) segments.delete(name);
  if (segment !== undefined) segments.set(segment, [...(segments.get(segment) ?? []), now]);
  consumers.set(channel, seen.set(key, { at: now, segments }));
  for (const [other, { at }] of seen) if (!isFresh(at, now)) seen.delete(other);
  if (consumers.size <= PRUNE_ABOVE_CHANNELS) return;
  for (const [name, keys] of consumers) {
    if (![...keys.values()].some(({ at }) => isFresh(at, now))) consumers.delete(name);
  }
}

/**
 * A viewer who has left does not count any more until the next fetch. Another one with the same key still does, if most
 * segments were fetched twice: a single player may repeat a request.
 */
export function forgetStreamConsumer(channel: string, key: string): void {
  const fetches = consumers.get(channel)?.get(key);
  if (!fetches) return;
  const remaining = [...fetches.segments].filter(([, times]) => times.length > 1);
  if (remaining.length * 2 > fetches.segments.size)
    fetches.segments = new Map(remaining.map(([name, times]) => [name, times.slice(1)]));
  else consumers.get(channel)?.delete(key);
}

/** Returns the keys of the other recent viewers of the channel, sorted. */
export function otherStreamConsumers(channel: string, key: string, now = Date.now()): string[] {
  const seen = [...(consumers.get(channel) ?? [])];
  return seen.flatMap(([other, { at }]) => (other !== key && isFresh(at, now) ? [other] : [])).sort();
}

/** Notes a request that waits for the channel to start. The returned function ends the wait. */
export function waitForStart(channel: string, key: string): () => void {
  const waits = waiting.get(channel) ?? { keys: [], ended: new Set() };
  waiting.set(channel, waits);
  waits.keys.push(key);
  return () => {
    waits.keys.splice(waits.keys.indexOf(key), 1);
    waits.ended.add(key);
    if (waits.keys.length === 0 && waiting.get(channel) === waits) waiting.delete(channel);
  };
}

/** Returns true when somebody watches the channel, or somebody other than this viewer waits for it to start. */
export function isWantedByOthers(channel: string, key: string, now = Date.now()): boolean {
  const fetched = [...(consumers.get(channel)?.values() ?? [])].flatMap(({ segments }) => [
    ...segments.values(),
  ]);
  if (fetched.some((times) => isRecent(times, now))) return true;
  const waits = waiting.get(channel);
  if (!waits) return false;
  // The viewer's own request may still wait, unless it has ended. Any other one with the same key is another player's.
  const isOwnWaiting = waits.keys.includes(key) && !waits.ended.has(key);
  return waits.keys.length > (isOwnWaiting ? 1 : 0);
}

function isRecent(times: readonly number[], now: number): boolean {
  return now - (times.at(-1) ?? 0) <= WATCHING_MS;
}

function isFresh(at: number, now: number): boolean {
  return now - at <= CONSUMER_WINDOW_MS;
}
