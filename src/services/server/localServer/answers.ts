/** Defines the standard responses of the local server. */
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';

/**
 * Sent with every response. The allowed origin is added by the gate for each request. The header that marks
 * the agent's own forwarders is not allowed here, so that no website can send it.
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

/**
 * Logs why a route failed and answers with status 500. If the response has already begun, closes the
 * connection, because the caller would wait for the rest.
 */
export function answerFailure(res: ServerResponse, what: string, cause: unknown, error: string): void {
  console.error(`[localServer] ${what}`, cause);
  if (!res.headersSent) json(res, 500, { error });
  else if (!res.writableEnded) res.destroy();
}

/** Refuses all methods except GET and HEAD. Returns true when it has sent the refusal. */
export function denyNonReadMethods(req: IncomingMessage, res: ServerResponse): boolean {
  if (req.method === 'GET' || req.method === 'HEAD') return false;
  methodNotAllowed(res, 'GET, HEAD, OPTIONS');
  return true;
}

export function methodNotAllowed(res: ServerResponse, allow: string): void {
  res.writeHead(405, { ...CORS, Allow: allow }).end();
}
