/** Checks every request and passes it to its route. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import {
  consumerKey,
  isM3uStreamActive,
  isPrewarmUrl,
  liveMediaChannel,
  noteStreamConsumer,
} from '../../live/streamer.js';
import { compositeHasM3uSlot } from '../../multiview/compositor.js';
import { noteLanRequest } from '../../viewers/remoteSessions.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { resolveStreamPath, resolveViewer } from '../../viewers/streamPath.js';
import { CORS, denyNonReadMethods, internalError, notFound } from './answers.js';
import { accountRemoteBytes } from './awayViewers.js';
import { admitBrowser, authorize } from './gate.js';
import { pathnameOf, safeDecode } from './paths.js';
import { denyPlaylistSource } from './playlistSources.js';
import type { Route } from './route.js';
import { ROUTES } from './routeTable.js';

/** Handles every request, even if its path, headers or body are malformed. */
export function handleRequest(req: IncomingMessage, res: ServerResponse): void {
  dispatch(req, res).catch((error: unknown) => {
    console.error(`[localServer] ${req.method} ${pathnameOf(req.url ?? '')} failed`, error);
    if (res.headersSent) res.destroy();
    else internalError(res);
  });
}

async function dispatch(req: IncomingMessage, res: ServerResponse): Promise<void> {
  const target = req.url ?? '/';
  const browser = admitBrowser(req, res);
  if (browser === null) return;
  if (req.method === 'OPTIONS') return answerPreflight(res, target);
  const url = authorize(req, res, target, browser.loopbackTrusted);
  if (url === null) return;

  const path = resolveStreamPath(req);
  const viewer = resolveViewer(req, path);
  const consumer = consumerKey(path, viewer, req.socket.remoteAddress);
  const pathname = pathnameOf(url);
  const query = new URLSearchParams(url.slice(pathname.length));
  const [route, params] = findRoute(pathname, query.size > 0);
  if (!route || !params || (route.notOverRelay && path === 'relay')) return notFound(res);
  const liveChannel = liveMediaChannel(url);
  if (liveChannel !== null && denyPlaylistSource(res, path, isM3uStreamActive(liveChannel))) return;
  if (route.multiview && denyPlaylistSource(res, path, compositeHasM3uSlot())) return;
  // A pre-warm request is not a viewer yet.
  if (!isPrewarmUrl(url)) {
    // A reader of the raw stream, which can be the channel's own encoder, does not watch the encoded one.
    if (liveChannel !== null && !pathname.endsWith('/raw.ts'))
      noteStreamConsumer(liveChannel, consumer, { segment: /[^/]+\.ts$/.exec(pathname)?.[0] });
    noteViewing(res, route, params[0] ?? '', path);
  }
  if (route.readOnly && denyNonReadMethods(req, res)) return;
  await route.handler({ req, res, params, query, path, viewer, consumer });
}

/**
 * Answers a preflight request, for which browsers send no credential. One route accepts more methods than
 * GET.
 */
function answerPreflight(res: ServerResponse, target: string): void {
  const methods = /^\/stream\/[^/]+\/breaks\/watch(?:\?|$)/.test(target)
    ? { 'Access-Control-Allow-Methods': 'GET, POST, DELETE, OPTIONS' }
    : {};
  res.writeHead(204, { ...CORS, ...methods }).end();
}

/**
 * Finds the route for a path. Control characters are refused: no valid path contains them, and a line break
 * could forge log lines.
 */
function findRoute(pathname: string, hasQuery: boolean): [Route?, string[]?] {
  for (const route of ROUTES) {
    const match = hasQuery && !route.query ? null : route.pattern.exec(pathname);
    if (!match) continue;
    const params = match.slice(1).map((group) => safeDecode(group ?? ''));
    const readable = route.checksId || params.every((param) => param !== null && !/\p{Cc}/u.test(param));
    return readable ? [route, params.map((param) => param ?? '')] : [];
  }
  return [];
}

function noteViewing(res: ServerResponse, { stream, media }: Route, target: string, path: StreamPath): void {
  if (stream === undefined) return;
  if (path === 'lan') noteLanRequest(stream, target);
  else if (media) accountRemoteBytes(res, path, stream, target);
}
