/**
 * Connects the routes with the registry of viewers away from home: admission before a stream starts, and the
 * number of bytes sent.
 */
import type { ServerResponse } from 'node:http';
import { nextPossibleRelease } from '../../live/streamer.js';
import type { SessionKind } from '../../viewers/remoteSessions.js';
import { admitRemoteStream, expectPlaylist, noteRemoteBytes } from '../../viewers/remoteSessions.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { json } from './answers.js';

/** Reports the number of body bytes of a response when it closes, finished or not. */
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
 * Checks the limit for viewers away from home, before a playlist route starts anything. Returns true when it
 * has sent a refusal. A session that starts here ends again if the response is not a playlist.
 */
export async function denyIfOverRemoteLimit(
  res: ServerResponse,
  path: StreamPath,
  kind: SessionKind,
  target: string,
): Promise<boolean> {
  let refusal = admitRemoteStream(path, kind, target);
  // A viewer who has just left another stream may still count.
  for (let release = nextPossibleRelease(); refusal && release; release = nextPossibleRelease()) {
    await release;
    if (res.destroyed) return true;
    refusal = admitRemoteStream(path, kind, target);
  }
  if (refusal) json(res, 503, refusal, { 'Retry-After': String(refusal.retryAfterSec) });
  else {
    const settle = expectPlaylist(path, kind, target);
    res.once('close', () => settle(res.statusCode === 200 && res.writableFinished));
  }
  return refusal !== null;
}
