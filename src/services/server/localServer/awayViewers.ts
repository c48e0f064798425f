/** What the routes owe the registry of away viewers: admission before a stream starts, and the bytes that went out. */
import type { ServerResponse } from 'node:http';
import type { SessionKind } from '../../viewers/remoteSessions.js';
import { admitRemoteStream, expectPlaylist, noteRemoteBytes } from '../../viewers/remoteSessions.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { json } from './answers.js';

/** Reports the body bytes of an away answer once it closes, finished or not. */
export function accountRemoteBytes(
  res: ServerResponse,
  path: StreamPath,
  kind: SessionKind,
  target: string,
): void {
  if (res.req.method === 'HEAD') return;
  let bytes = 0;
  const count = (chunk: unknown) => {
    if (typeof chunk === 'string') bytes += Buffer.byteLength(chunk);
    else if (chunk instanceof Uint8Array) bytes += chunk.length;
  };
  const { write, end } = res;
  res.write = (...args: unknown[]) => {
    count(args[0]);
    return Reflect.apply(write, res, args);
  };
  res.end = (...args: unknown[]) => {
    count(args[0]);
    return Reflect.apply(end, res, args);
  };
  res.once('close', () => noteRemoteBytes(path, kind, target, bytes));
}

/**
 * Asked by every playlist route before it starts anything; true when the limit has answered. A session that begins
 * here ends again unless the answer turns out to be a playlist.
 */
export function denyIfOverRemoteLimit(
  res: ServerResponse,
  path: StreamPath,
  kind: SessionKind,
  target: string,
): boolean {
  const refusal = admitRemoteStream(path, kind, target);
  if (refusal) json(res, 503, refusal, { 'Retry-After': String(refusal.retryAfterSec) });
  else {
    const settle = expectPlaylist(path, kind, target);
    res.once('close', () => settle(res.statusCode === 200 && res.writableFinished));
  }
  return refusal !== null;
}
