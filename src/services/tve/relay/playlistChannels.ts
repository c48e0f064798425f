/**
 * Lets the relay carry playlist channels, too. What the page of a network is for its stream, the address in the household's
 * playlist is for such a channel: it leads to the current stream when the tokens of the last one have expired.
 */
import { createHash } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { SharedCookies } from '../../../shell/cookies.js';
import { isPlaylistUrl, PLAYER_HEADERS } from '../../../util/webSource.js';
import type { HarvestResult, HarvestTarget } from '../harvestResult.js';
import { failure } from '../harvestResult.js';
import {
  classifyEncryption,
  isMasterPlaylist,
  MAX_RECORD_HEIGHT,
  parseMasterPlaylist,
  pickVariant,
} from '../hlsPlaylist.js';
import { playlistState } from '../streamLife.js';
import { createUpstreamFetch, fetchText } from '../tveSession.js';
import { channelFile, MASTER_FILE } from './addresses.js';
import { carryStream } from './connections.js';
import type { RelayEntry } from './entries.js';
import { dropEntry, entryOf, isPlaying } from './entries.js';
import type { RelayDeps } from './state.js';
import { relay } from './state.js';

/** The name in the relay of a channel that has no playlist. */
export const STREAM_FILE = 'stream.ts';
/** The length of the longest address that ffmpeg accepts. */
const MAX_ADDRESS_CHARS = 4000;
/** The relay's address of a segment contains the provider's one, and is longer by a third. */
const MAX_SEGMENT_ADDRESS_CHARS = 2800;
const NOT_CARRIED = failure('no_stream', 'The address has no live stream that the relay can carry.');

const cookies = new SharedCookies();
const channels: RelayDeps = {
  harvest: findStream,
  // ffmpeg does not check the certificates of playlist channels either, and those of many providers are not valid.
  fetch: createUpstreamFetch(() => cookies, { rejectUnauthorized: false }),
  target: (id) => ({ id, liveUrl: entryOf(id).address ?? '' }),
  onVerdict() {},
  now: () => Date.now(),
};

/** Returns what the relay needs to carry the entry's stream. Null for TV networks while their channels are off. */
export function depsOf({ address }: RelayEntry): RelayDeps | null {
  return address === null ? relay.deps : channels;
}

/** Returns the channel's address in the relay, or null if ffmpeg has to read the channel without it. */
export function relayAddress(base: string, url: string): string | null {
  if (url.startsWith(base)) return null;
  const id = `playlist-${createHash('sha256').update(url).digest('hex').slice(0, 16)}`;
  const address = `${base}/${id}/${channelFile(isPlaylistUrl(url) ? MASTER_FILE : STREAM_FILE, url)}`;
  return address.length > MAX_ADDRESS_CHARS ? null : address;
}

/** Sends a plain transport stream to an ffmpeg. */
export function serveStream(reader: ServerResponse, query: string): void {
  carryStream(channels.fetch, Buffer.from(query, 'base64url').toString(), reader);
}

/** Called when an ffmpeg begins to read a playlist. Unless another one reads it, its stream is found anew. */
export function openPlaylist(id: string, query: string): void {
  const known = entryOf(id);
  if (known.lastFailure !== null || !isPlaying(known, channels.now())) dropEntry(known);
  entryOf(id).address = Buffer.from(query, 'base64url').toString();
}

async function findStream({ liveUrl }: HarvestTarget): Promise<HarvestResult> {
  const ownCookies = cookies.copy();
  const { text, finalUrl } = await fetchText(channels.fetch, liveUrl, PLAYER_HEADERS, ownCookies);
  let media = { status: 200, text };
  if (isMasterPlaylist(text)) {
    const best = pickVariant(parseMasterPlaylist(text, finalUrl).variants, Number.POSITIVE_INFINITY);
    if (best === null || (best.height ?? 0) > MAX_RECORD_HEIGHT) return NOT_CARRIED;
    media = await fetchText(channels.fetch, best.uri, PLAYER_HEADERS, ownCookies);
  }
  const encryption = classifyEncryption(`${text}\n${media.text}`);
  const isTooLong = media.text.split('\n').some((line) => line.length > MAX_SEGMENT_ADDRESS_CHARS);
  if (playlistState(media) !== 'live' || encryption === 'drm' || isTooLong) return NOT_CARRIED;
  // Without the redirects, because some providers count each new one as another viewer.
  return {
    ok: true,
    masterUrl: finalUrl,
    masterBase: finalUrl,
    masterText: text,
    headers: PLAYER_HEADERS,
    cookies: ownCookies,
    encryption,
  };
}
