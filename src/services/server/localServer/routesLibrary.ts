/** Serves the household's library: films, series and imported recordings. */
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { contentTypeForPath } from '../../../util/contentTypeForPath.js';
import { isSafeMediaId } from '../../../util/mediaId.js';
import { frameFor } from '../../analysis/episodeFrames.js';
import { readFile } from '../../core/drives.js';
import { downloadPath, isDownloadQuality, requestDownload } from '../../library/downloadCache.js';
import type { CachedPlaylist } from '../../library/hlsCache.js';
import {
  cacheIdFor,
  ensurePlaylist,
  getSegmentPath,
  isInUse,
  normalizeCaps,
  PROFILE_FILENAME,
  renditionOf,
  sendToViewer,
} from '../../library/hlsCache.js';
import { subtitleAsUtf8 } from '../../library/subtitleText.js';
import { firstHeader } from '../../viewers/streamPath.js';
import { CORS, internalError, json, notFound } from './answers.js';
import { denyIfOverRemoteLimit } from './awayViewers.js';
import { sendConvertedPlaylist } from './convertedPlaylist.js';
import { SEGMENT_TYPE, serveFile, serveFileWithHeaders, serveFileWithRange } from './files.js';
import { isGoneFromLibrary, resolveLibraryItemPath, resolveLibrarySubtitlePath } from './libraryFiles.js';
import type { RouteRequest } from './route.js';

type Handler = (request: RouteRequest) => Promise<void>;

/** The requested conversion: the codecs to leave unchanged, and the second from which to start. */
interface Variant {
  caps: string;
  offsetSec: number;
}

export const libraryPlaylist = guarded('library remux', (request) => {
  const [, seconds] = request.params;
  return servePlaylist(request, { caps: '', offsetSec: Number(seconds) });
});

export const librarySegment = guarded('library segment handler', (request) => {
  const [, seconds, name = ''] = request.params;
  return serveSegment(request, name, { caps: '', offsetSec: Number(seconds) });
});

/** Serves a conversion for players that decode more than H.264 and AAC: its playlist, profile and segments. */
export const directPlay = guarded('direct play', async (request) => {
  const [, caps = '', name = ''] = request.params;
  const variant = { caps, offsetSec: 0 };
  if (normalizeCaps(caps) !== caps) notFound(request.res);
  else if (name === '.m3u8') await servePlaylist(request, variant);
  else if (name === '.json') await serveProfile(request, variant);
  else await serveSegment(request, name.slice(1), variant);
});

/** Serves the unchanged file, for players that can play its container. */
export const libraryFile = guarded('library direct handler', async ({ req, res, params }) => {
  const [itemId = ''] = params;
  const path = await resolveLibraryItemPath(itemId);
  if (path === null) notFound(res);
  else await sendToViewer('lib', itemId, () => serveFileWithRange(req, res, path, contentTypeForPath(path)));
});

export const librarySubtitle = guarded('library subtitle handler', async ({ res, params }) => {
  const [itemId = '', subtitleId = ''] = params;
  const path = await resolveLibrarySubtitlePath(itemId, subtitleId);
  if (path === null) return notFound(res);
  const text = subtitleAsUtf8(await readFile(path));
  const content = { 'Content-Type': 'text/plain; charset=utf-8', 'Content-Length': text.length };
  res.writeHead(200, { ...CORS, ...content }).end(text);
});

export const libraryDownload = guarded('download route', async ({ req, res, params }) => {
  const [itemId = '', quality = '', form] = params;
  const source = await resolveLibraryItemPath(itemId);
  if (source === null || !isDownloadQuality(quality)) return notFound(res);
  const download = await requestDownload(itemId, quality, source);
  if (form === 'json') json(res, 200, download);
  else if (download.state !== 'ready') json(res, 409, { error: 'not_ready', ...download });
  else await serveFileWithRange(req, res, downloadPath(itemId, quality), 'video/mp4');
});

/** The picture that stands for the item. */
export const thumbnail = guarded(
  'thumb',
  async ({ req, res, params, query }) => {
    const [itemId = ''] = params;
    if (!isSafeMediaId(itemId)) return notFound(res);
    const frame = await frameFor(itemId, query.get('w'), resolveLibraryItemPath);
    if (frame.kind !== 'file') return answerWithoutFrame(res, frame.kind);
    const headers = { ETag: frame.etag, 'Cache-Control': 'private, max-age=86400' };
    if (firstHeader(req, 'if-none-match') === frame.etag) res.writeHead(304, { ...CORS, ...headers }).end();
    else await serveFileWithHeaders(res, frame.path, 'image/jpeg', headers);
  },
  internalError,
);

function answerWithoutFrame(res: ServerResponse, reason: 'busy' | 'none' | 'recording'): void {
  if (reason === 'busy') {
    res.writeHead(503, { ...CORS, 'Retry-After': '60', 'Cache-Control': 'no-store' }).end('Busy');
    return;
  }
  const caching = reason === 'recording' ? 'no-store' : 'private, max-age=3600';
  res.writeHead(404, { ...CORS, 'Cache-Control': caching }).end('No frame');
}

/** Returns a handler that logs its failures. By default it answers them like a missing item, so only the log names them. */
function guarded(what: string, handler: Handler, answerFailure = notFound): Handler {
  return async (request) => {
    const { res, params } = request;
    try {
      await handler(request);
    } catch (error) {
      console.error(`[localServer] ${what} failed for ${params[0]}`, error);
      if (!res.headersSent) answerFailure(res);
      else if (!res.writableEnded) res.destroy();
    }
  };
}

async function servePlaylist(request: RouteRequest, variant: Variant): Promise<void> {
  const { res, params, path } = request;
  const [itemId = ''] = params;
  if (await denyIfOverRemoteLimit(res, path, 'recording', itemId)) return;
  const cached = await ensureVariant(itemId, variant);
  if (cached === null) notFound(res);
  else await sendConvertedPlaylist(request, cached.playlistPath, segmentPrefix(variant));
}

async function serveProfile({ res, params }: RouteRequest, variant: Variant): Promise<void> {
  const cached = await ensureVariant(params[0] ?? '', variant);
  if (cached === null) notFound(res);
  else await serveFile(res, join(cached.cacheDir, PROFILE_FILENAME), 'application/json');
}

/** Checks the item for every segment, because its folder may have been disabled since the conversion. */
async function serveSegment(
  { req, res, params }: RouteRequest,
  name: string,
  variant: Variant,
): Promise<void> {
  const [itemId = ''] = params;
  const cacheId = cacheIdFor(itemId, variant.caps, variant.offsetSec);
  const isWatched = isInUse(renditionOf('lib', cacheId));
  const isAllowed =
    (isWatched && (await isGoneFromLibrary(itemId))) || (await resolveLibraryItemPath(itemId)) !== null;
  const segment = isAllowed ? await getSegmentPath(cacheId, name, 'lib') : null;
  if (segment === null) notFound(res);
  else await serveFileWithRange(req, res, segment, SEGMENT_TYPE);
}

async function ensureVariant(itemId: string, { caps, offsetSec }: Variant): Promise<CachedPlaylist | null> {
  if (await isGoneFromLibrary(itemId)) {
    const watched = await ensurePlaylist(itemId, 'lib', null, caps, offsetSec);
    if (watched !== null) return watched;
  }
  const source = await resolveLibraryItemPath(itemId);
  return source === null ? null : ensurePlaylist(itemId, 'lib', source, caps, offsetSec);
}

/** Returns what to put before the segment names in a playlist, so that the player requests this variant's segments. */
function segmentPrefix({ caps, offsetSec }: Variant): string {
  if (caps !== '') return `direct-${caps}_`;
  return offsetSec > 0 ? `t${offsetSec}_` : '';
}
