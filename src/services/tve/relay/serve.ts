/** Answers ffmpeg: the local master playlist, the rewritten media playlists, and the segments and keys that they name. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { settledWithin } from '../../../util/settledWithin.js';
import { tveNetworkIdOf } from '../../tuners/channelSourceMap.js';
import { CHECK_FAILED, DRM } from '../harvestResult.js';
import { buildLocalMaster, END_TAG, pickVariant } from '../hlsPlaylist.js';
import { hasExpired } from '../streamLife.js';
import type { UpstreamResponse } from '../tveSession.js';
import { timed } from '../tveSession.js';
import { isSameSecret, MASTER_FILE, relayPath, verifyResource } from './addresses.js';
import type { MediaKind, RelayEntry } from './entries.js';
import { entryOf, isPlaying } from './entries.js';
import { harvestNetwork } from './harvests.js';
import { readMedia } from './media.js';
import { plainReader, staysEncrypted, withPlainSegments } from './plainSegments.js';
import { depsOf, openPlaylist, STREAM_FILE, serveStream } from './playlistChannels.js';
import { prepareNetwork } from './prepare.js';
import { followLoad } from './quality.js';
import { renewAddress } from './renewal.js';
import { withSamePids } from './samePids.js';
import { findSegment } from './segments.js';
import type { RelayDeps } from './state.js';
import { relay } from './state.js';
import type { Segment } from './timeline.js';
import { onOneClock } from './timeline.js';

/** ffmpeg ends a live stream when a playlist takes 10 s. */
const PLAYLIST_PATIENCE_MS = 5000;
/** Shorter than the time after which ffmpeg ends a live stream. */
const RENEWAL_PATIENCE_MS = 8000;
const WHOLE_FILE = 'bytes=0-';
const PASSED_HEADERS = ['content-type', 'content-length', 'content-range'] as const;
const PASSED_IF_CHANGED = ['content-range'] as const;

/** Answers 404 to every request without the secret. */
export async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
  if (req.method !== 'GET') return end(res, 405);
  const [path = '', query = ''] = (req.url ?? '').split('?');
  const [, root, secret = '', id = '', file, token] = path.split('/');
  if (root !== 'tve' || relay.secret === '' || !isSameSecret(secret, relay.secret)) return end(res, 404);
  if (tveNetworkIdOf(id) !== id) return end(res, 404);
  if (file === STREAM_FILE) return serveStream(res, query);
  if (file === MASTER_FILE && query !== '') openPlaylist(id, query);
  const entry = entryOf(id);
  const deps = depsOf(entry);
  if (deps === null) return end(res, 503);
  entry.lastUse = deps.now();
  if (file === MASTER_FILE) return serveMaster(deps, res, entry);
  if (file === 'video.m3u8') return serveMedia(deps, res, entry, 'video');
  if (file === 'audio.m3u8') return serveMedia(deps, res, entry, 'audio');
  if (file === 'r' && token) return serveResource(deps, req, res, entry, token, query);
  end(res, 404);
}

async function serveMaster(deps: RelayDeps, res: ServerResponse, entry: RelayEntry): Promise<void> {
  const { id, address } = entry;
  if (entry.renditions.video === null || !isPlaying(entry, deps.now())) {
    const prepared = await prepareNetwork(id);
    if (!prepared.ok && address !== null) return void res.writeHead(302, { location: address }).end();
    if (!prepared.ok) return refuse(res, 503, prepared.detail);
  }
  if (!isPlaying(entry, deps.now())) beginAnew(entry);
  const { video, audio } = entryOf(id).renditions; // a change of sign-in may have replaced the entry
  if (video === null) return refuse(res, 503, CHECK_FAILED.detail);
  const sound = audio === null ? undefined : { rendition: audio, path: relayPath(id, 'audio.m3u8') };
  sendPlaylist(res, buildLocalMaster(video, relayPath(id, 'video.m3u8'), sound));
}

/** Returns to the best quality, and forgets the clock and the PIDs of what was played before. */
function beginAnew(entry: RelayEntry): void {
  entry.renditions.video = pickVariant(entry.variants) ?? entry.renditions.video;
  entry.timelines = { video: null, audio: null };
  entry.programs = { video: null, audio: null };
}

/**
 * While the network does not answer or is harvested again, ffmpeg gets the last good playlist, so that it continues to
 * ask.
 */
async function serveMedia(
  deps: RelayDeps,
  res: ServerResponse,
  entry: RelayEntry,
  kind: MediaKind,
): Promise<void> {
  entry.lastPlaylistRequest = deps.now();
  if (!entry.renditions[kind]?.uri) return end(res, 404);
  const reading = readMedia(deps, entry, kind).then((media) => {
    if (media.state === 'expired') void harvestNetwork(entry.id, media.why);
    return media.state;
  });
  const canWait = entry.lastPlaylists[kind] === null || (await settledWithin(reading, PLAYLIST_PATIENCE_MS));
  if (canWait && (await reading) === 'drm') return refuse(res, 403, DRM.detail);
  const playlist = entry.lastPlaylists[kind];
  if (playlist === null) return end(res, 502);
  // A server that restarts is back after some seconds. After a longer time, the recorder begins anew, with the address that the
  // household's playlist has now.
  const isAway = hasExpired(null, entry.lastGoodAt[kind], deps.now());
  const hasEnded = entry.address !== null && entry.lastFailure !== null && isAway;
  sendPlaylist(res, withPlainSegments(entry, playlist) + (hasEnded ? `${END_TAG}\n` : ''));
}

async function serveResource(
  deps: RelayDeps,
  req: IncomingMessage,
  res: ServerResponse,
  entry: RelayEntry,
  token: string,
  query: string,
): Promise<void> {
  const url = verifyResource(entry.id, token);
  if (url === null) return end(res, 404);
  const { range } = req.headers;
  const load = (address: string) => {
    const asked = range === undefined || range === WHOLE_FILE ? entry.headers : { ...entry.headers, range };
    return timed((signal) => deps.fetch(address, asked, signal, entry.cookies));
  };
  const segment = findSegment(entry, url);
  const askedAt = deps.now();
  let upstream: UpstreamResponse;
  let toPlain: Awaited<ReturnType<typeof plainReader>>;
  try {
    toPlain = await plainReader(deps, entry, query);
    upstream = await load(url);
    if (!isFound(upstream) && hasExpired(upstream, entry.lastGoodAt.video, deps.now())) {
      const renewal = renewAddress(deps, entry, url, `segment ${upstream.status}`);
      const renewed = (await settledWithin(renewal, RENEWAL_PATIENCE_MS)) ? await renewal : null;
      if (renewed !== null && renewed !== url) {
        upstream.body.destroy();
        upstream = await load(renewed);
      }
    }
  } catch {
    return end(res, 502);
  }
  const { status, headers: answered, body } = upstream;
  if (!isFound(upstream)) {
    body.destroy();
    return end(res, status === 404 ? 404 : 502);
  }
  const received = segment?.kind === 'video' ? followLoad(deps, entry, segment, body, askedAt) : body;
  const data = toPlain === null ? received : toPlain(received);
  // Another recording or viewer may already have read a newer playlist, which no longer has the segment.
  const kind = segment?.kind ?? (entry.renditions.audio === null ? 'video' : null);
  const isReadable = kind !== null && !staysEncrypted(entry.lastPlaylists[kind] ?? '');
  const isUnchanged = toPlain === null && !isReadable;
  const passed = (isUnchanged ? PASSED_HEADERS : PASSED_IF_CHANGED).flatMap((name) => {
    const value = answered[name];
    return value === undefined ? [] : [[name, value] as const];
  });
  res.writeHead(status, { 'cache-control': 'no-store', ...Object.fromEntries(passed) });
  // If one side closes its connection, the other one is closed too. By itself, a generator would first wait for more data.
  res.once('close', () => body.destroy());
  await pipeline(isReadable ? forOneStream(entry, kind, segment, data) : data, res).catch(() => {});
}

/** Gives a segment the same PIDs and the same clock as the segments before it. */
function forOneStream(
  entry: RelayEntry,
  kind: MediaKind,
  segment: Segment | null,
  data: AsyncIterable<Buffer>,
): AsyncGenerator<Buffer> {
  const { programs, timelines } = entry;
  const samePids = withSamePids(programs, kind, data);
  // If the relay cannot read both picture and sound, it must not change the clock of only one of them.
  const isReadable = Object.values(entry.lastPlaylists).every((text) => !staysEncrypted(text ?? ''));
  return segment !== null && isReadable ? onOneClock(timelines, segment, samePids) : samePids;
}

function isFound({ status }: UpstreamResponse): boolean {
  return status === 200 || status === 206;
}

function sendPlaylist(res: ServerResponse, text: string): void {
  res.writeHead(200, { 'content-type': 'application/vnd.apple.mpegurl', 'cache-control': 'no-store' });
  res.end(text);
}

function refuse(res: ServerResponse, status: number, detail: string): void {
  res.writeHead(status, { 'content-type': 'text/plain' }).end(detail);
}

function end(res: ServerResponse, status: number): void {
  res.writeHead(status).end();
}
