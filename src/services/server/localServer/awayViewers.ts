/** What every route owes the registry of away viewers: which stream a request serves, its bytes, its admission. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { SessionKind } from '../../viewers/remoteSessions.js';
import { admitRemoteStream, noteRemoteBytes, settleRemoteStream } from '../../viewers/remoteSessions.js';
import type { StreamPath } from '../../viewers/streamPath.js';
import { json } from './answers.js';
import { safeDecode } from './paths.js';

export interface StreamTarget {
  kind: SessionKind;
  /** The channel number, or the id of a recording or library item. */
  target: string;
}

/** The stream that a request belongs to. Break reads and subtitles are no video: clients ask for them without watching. */
export function streamTargetForUrl(url: string): StreamTarget | null {
  if (/^\/stream\/[^/]+\/breaks(?:[/?]|$)/.test(url)) return null;
  const channel = /^\/stream\/([^/]+)\//.exec(url)?.[1];
  const item = url.includes('/subtitles/') ? undefined : /^\/(?:recording|library)\/([^/]+)/.exec(url)?.[1];
  const target = safeDecode(channel ?? item ?? '');
  return target ? { kind: channel === undefined ? 'recording' : 'live', target } : null;
}

/** Reports the body bytes of an away answer once it closes, finished or not. */
export function accountRemoteBytes(
  req: IncomingMessage,
  res: ServerResponse,
  path: StreamPath,
  { kind, target }: StreamTarget,
  url: string,
): void {
  if (req.method === 'HEAD' || /^\/stream\/[^/]+\/(?:stop|progress|status)(?:\?|$)/.test(url)) return;
  let bytes = 0;
  const count = (chunk: unknown, encoding: unknown) => {
    if (typeof chunk === 'string') bytes += Buffer.byteLength(chunk, encoding as BufferEncoding);
    else if (chunk instanceof Uint8Array) bytes += chunk.length;
  };
  const { write, end } = res;
  res.write = (...args: unknown[]) => {
    count(args[0], args[1]);
    return Reflect.apply(write, res, args);
  };
  res.end = (...args: unknown[]) => {
    count(args[0], args[1]);
    return Reflect.apply(end, res, args);
  };
  res.once('close', () => noteRemoteBytes(path, kind, target, bytes));
}

/**
 * Asked by every playlist route before it starts anything; true when the limit has answered. A session that is
 * admitted here ends again unless the answer turns out to be a playlist.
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
    res.once('close', () =>
      settleRemoteStream(path, kind, target, res.statusCode === 200 && res.writableFinished),
    );
  }
  return refusal !== null;
}
