/** The forms in which every route of the local server answers. */
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';

/**
 * Rides on every answer. It names no allowed origin (the gate does, for each request), and the path label of the
 * agent's forwarders is not among the allowed headers: no page can send it from another site.
 */
export const CORS = {
  'Access-Control-Allow-Methods': 'GET, OPTIONS',
  'Access-Control-Allow-Headers': 'Authorization, Content-Type, Range',
  'Access-Control-Expose-Headers': 'Content-Length',
} as const;

export function json(
  res: ServerResponse,
  status: number,
  value: unknown,
  headers: OutgoingHttpHeaders = {},
): void {
  res.writeHead(status, { ...CORS, ...headers, 'Content-Type': 'application/json' });
  res.end(JSON.stringify(value));
}

export function notFound(res: ServerResponse): void {
  res.writeHead(404, CORS).end('Not found');
}

export function playlistNotReady(res: ServerResponse): void {
  res.writeHead(503, { ...CORS, 'Retry-After': '1' }).end('Playlist not ready');
}

export function internalError(res: ServerResponse): void {
  res.writeHead(500, CORS).end('Internal server error');
}

/** Logs why a route failed, and tells its caller. An answer that has begun is cut off: he would wait for its end. */
export function answerFailure(res: ServerResponse, what: string, cause: unknown, error: string): void {
  console.error(`[localServer] ${what}`, cause);
  if (!res.headersSent) json(res, 500, { error });
  else if (!res.writableEnded) res.destroy();
}

/** Refuses everything but GET and HEAD; true when it has answered. */
export function denyNonReadMethods(req: IncomingMessage, res: ServerResponse): boolean {
  if (req.method === 'GET' || req.method === 'HEAD') return false;
  methodNotAllowed(res, 'GET, HEAD, OPTIONS');
  return true;
}

export function methodNotAllowed(res: ServerResponse, allow: string): void {
  res.writeHead(405, { ...CORS, Allow: allow }).end();
}
