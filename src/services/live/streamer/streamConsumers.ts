/**
 * Knows who watches a live channel, as far as the requests show it, so that one viewer who is slow or leaves does not lower
 * the quality or stop the stream for the others.
 */
import { DRIVE_ANSWER_LIMIT_MS } from '../../core/drives.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { HLS_SEGMENT_SEC } from './segmentCadence.js';
import { currentStream } from './startFailures.js';

/**
 * The viewers of one channel whose requests to stop look the same: at home the players at one address, and all players away
 * from home, because those may report a stop on another path than the one that carries their video.
 */
interface Party {
  /**
   * The number of viewers, or more: a player that was reloaded counts twice, and one that vanished still counts. So the
   * last one has left when it is 0, and otherwise only the next fetches show whether somebody is left.
   */
  viewers: number;
  /** How many of them wait for the channel's first playlist. */
  waiting: number;
  /** When one of them was last refused. */
  refusedAt: number;
  /** The times at which one of them last got the first playlist, fetched a segment, and asked to stop. */
  startedAt: number;
  fetchedAt: number;
  stoppedAt: number;
  /** The last sign that one of them has left: a request to stop, or the closed connection of one who waited. */
  left: { sign: 'stop' | 'close'; at: number; isCounted: boolean } | null;
}

export type Remaining = 'somebody' | 'nobody' | 'unclear';

const CONSUMER_WINDOW_MS = 30_000;
const PRUNE_ABOVE_CHANNELS = 32;
/** A player that fetched a segment within this time still watches. */
const WATCHING_MS = 10_000;
/** The last requests of a viewer may arrive this long after the request to stop. */
const LATE_REQUESTS_MS = 500;
/** A player fetches each new segment within this time after it has appeared. */
const FETCH_MS = 500;
/** A viewer who waits for a channel and leaves closes the connection and asks to stop, in any order. */
const BOTH_SIGNS_MS = 5000;
/** Some players ask to stop twice. */
const REPEATED_SIGN_MS = 1000;
/** A player that was refused tries again within this time, or asks to stop although it shows nothing. */
const REFUSED_MS = 10_000;
/** A player asks for the playlist again within this time, also while there are no new segments. */
const POLL_MS = 2500;
const FORGET_PARTY_MS = 24 * 3_600_000;

/** The time of the last request, by channel and consumer key. */
const consumers = new Map<string, Map<string, number>>();
/** By channel and `partyOf`. */
const parties = new Map<string, Map<string, Party>>();

/**
 * Returns the key of a viewer. At home the address tells viewers apart, over peer-to-peer their id. All others
 * on a path share one key.
 */
export function consumerKey(path: StreamPath, viewer: string | null, address?: string): string {
  if (path === 'p2p' && viewer) return `p2p:${viewer}`;
  return path === 'lan' && address ? `lan:${address}` : path;
}

export function isAwayConsumer(key: string): boolean {
  return partyOf(key) === 'away';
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
  const seen = consumers.get(channel) ?? new Map<string, number>();
  consumers.set(channel, seen.set(key, now));
  for (const [other, at] of seen) if (!isFresh(at, now)) seen.delete(other);
  if (segment !== undefined && currentStream(channel)) noteFetch(partyFor(channel, key, now), now);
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

/**
 * Notes a request that waits for the channel's first playlist. Call the returned function when the wait is over, with what
 * its player does now.
 */
export function waitForStart(channel: string, key: string): (player: 'plays' | 'refused' | 'left') => void {
  const party = partyFor(channel, key, Date.now());
  party.viewers += 1;
  party.waiting += 1;
  return (player) => {
    party.waiting -= 1;
    if (player === 'plays') party.startedAt = Date.now();
    else if (player === 'left') countDeparture(party, 'close', Date.now());
    else {
      party.viewers = Math.max(0, party.viewers - 1);
      party.refusedAt = Date.now();
    }
  };
}

/** Notes that a viewer has asked to stop. `whoRemains` then tells whether others with the same key are left. */
export function noteStop(channel: string, key: string, now = Date.now()): void {
  consumers.get(channel)?.delete(key);
  const party = parties.get(channel)?.get(partyOf(key));
  if (!party) return;
  countDeparture(party, 'stop', now);
  party.stoppedAt = now;
}

/**
 * Returns whether somebody watches the channel or waits for it to start. With a key, only viewers count whose requests look
 * like those of this key.
 */
export function whoRemains(channel: string, key?: string, now = Date.now()): Remaining {
  const all = parties.get(channel) ?? new Map<string, Party>();
  const asked = [...all].filter(([name]) => key === undefined || name === partyOf(key));
  const found = asked.map(([name, party]) => remainingOf(channel, name, party, now));
  return found.find((one) => one === 'somebody') ?? found.find((one) => one === 'unclear') ?? 'nobody';
}

/** Returns whether somebody has just fetched a segment. While the channel brings no new ones, this viewer is behind live. */
export function isBufferPlayed(channel: string, now = Date.now()): boolean {
  return [...(parties.get(channel)?.values() ?? [])].some((party) => isFetching(party, now));
}

/** Returns whether a player has just requested something. Paused players, and those that wait for new segments, ask for the playlist. */
export function isRequested(channel: string, now = Date.now()): boolean {
  return [...(parties.get(channel) ?? [])].some(([name, party]) =>
    isPolled(channel, name, party, now, WATCHING_MS),
  );
}

/** Call this when nobody remains. Players that were counted too often are forgotten, but not paused ones, which still poll. */
export function forgetParty(channel: string, key: string): void {
  const party = parties.get(channel)?.get(partyOf(key));
  if (!party) return;
  party.viewers = isPolled(channel, partyOf(key), party) ? Math.max(1, party.viewers) : 0;
}

/**
 * Returns true when one of the viewers has sent a request since the last one asked to stop, and not longer ago than `withinMs`.
 * By default, even a player whose request had to wait for a silent drive would have sent another one by then.
 */
function isPolled(
  channel: string,
  name: string,
  { stoppedAt }: Party,
  now = Date.now(),
  withinMs = DRIVE_ANSWER_LIMIT_MS + POLL_MS,
): boolean {
  const since = Math.max(stoppedAt + LATE_REQUESTS_MS, now - withinMs);
  return [...(consumers.get(channel) ?? [])].some(([key, at]) => partyOf(key) === name && at > since);
}

/** Returns true while somebody waits for the channel's first playlist. */
export function isAwaited(channel: string): boolean {
  return [...(parties.get(channel)?.values() ?? [])].some(({ waiting }) => waiting > 0);
}

/** Only a player that is playing fetches segments. It may have been paused for long, or have started before the agent. */
function noteFetch(party: Party, now: number): void {
  party.fetchedAt = now;
  if (now > party.stoppedAt + LATE_REQUESTS_MS) party.viewers = Math.max(1, party.viewers);
}

function remainingOf(channel: string, name: string, party: Party, now: number): Remaining {
  const { viewers, waiting, startedAt, stoppedAt } = party;
  if (isFetching(party, now)) return 'somebody';
  // While somebody waits, only the next moments show who has left: this one, whose connection then closes, or another one.
  if (viewers === 0 && waiting === 0) return 'nobody';
  // Whoever is left fetches the next segment soon. While the encoder is being replaced or waits for its drive, there is only
  // the playlist.
  const stream = currentStream(channel);
  const segmentMs = 1000 * (stream?.segmentSec ?? HLS_SEGMENT_SEC);
  const isReplaced = stream?.resumedAt === null && stream.replacedAt !== null;
  const isInterrupted = isReplaced || now - (stream?.lastProgressAt ?? now) > segmentMs + FETCH_MS;
  if (isInterrupted && isPolled(channel, name, party, now)) return 'somebody';
  const nextSegmentAt = Math.max(startedAt, stoppedAt, stream?.resumedAt ?? 0) + segmentMs;
  const seenBy = isInterrupted ? stoppedAt + POLL_MS : nextSegmentAt + LATE_REQUESTS_MS + FETCH_MS;
  if (now < seenBy) return 'unclear';
  return waiting > 0 ? 'somebody' : 'nobody';
}

function isFetching({ fetchedAt, stoppedAt }: Party, now: number): boolean {
  return fetchedAt > stoppedAt + LATE_REQUESTS_MS && now - fetchedAt <= WATCHING_MS;
}

function countDeparture(party: Party, sign: 'stop' | 'close', now: number): void {
  const { left, refusedAt } = party;
  const areTwoConnections = left?.sign === 'close' && sign === 'close'; // and so two viewers
  const sameViewerMs = left?.sign === sign ? REPEATED_SIGN_MS : BOTH_SIGNS_MS;
  const isSameViewer = left && !areTwoConnections && now - left.at <= sameViewerMs;
  const mayBeRefused = sign === 'stop' && now - refusedAt <= REFUSED_MS;
  const isCounted = !(isSameViewer && left.isCounted) && !mayBeRefused;
  party.left = isSameViewer ? null : { sign, at: now, isCounted };
  if (isCounted) party.viewers = Math.max(0, party.viewers - 1);
}

function partyOf(key: string): string {
  return key.startsWith('lan') ? key : 'away';
}

function partyFor(channel: string, key: string, now: number): Party {
  const all = parties.get(channel) ?? new Map<string, Party>();
  parties.set(channel, all);
  const known = all.get(partyOf(key));
  if (known) return known;
  for (const [name, { waiting, startedAt, fetchedAt }] of all)
    if (waiting === 0 && now - Math.max(startedAt, fetchedAt) > FORGET_PARTY_MS) all.delete(name);
  const never = { refusedAt: 0, startedAt: 0, fetchedAt: 0, stoppedAt: 0, left: null };
  const party = { viewers: 0, waiting: 0, ...never };
  all.set(partyOf(key), party);
  return party;
}

function isFresh(at: number, now: number): boolean {
  return now - at <= CONSUMER_WINDOW_MS;
}
