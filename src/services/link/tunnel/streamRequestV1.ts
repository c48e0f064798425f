/** Answers version 1 of the forwarded requests, where the whole response is sent in one message. */
import { setTimeout as delay } from 'node:timers/promises';
import type { JsonRecord } from '../../../util/records.js';
import { errorText, textOrNull } from '../../../util/records.js';
import { askLocalServer, LOCAL_LIMIT_MS } from '../../viewers/localRequest.js';
import type { TunnelLink } from './links.js';
import { sendJson } from './links.js';

/**
 * A null status means that there is no usable answer: `failure` is for the log, and `told` is what
 * the far end gets to read.
 */
type LocalAnswer = { status: number; body: Buffer } | { status: null; failure: string; told: string };

/** A channel that has just been tuned has no playlist yet. The local server answers 404, so the request is repeated. */
const PLAYLIST_RETRY_ATTEMPTS = 8;
/**
 * Eight attempts have seven pauses between them, so the pauses add up to 14 seconds at most.
 */
const PLAYLIST_RETRY_DELAY_MS = 2000;
const MAX_ANSWER_BYTES = 256_000_000;

export async function handleStreamRequest(message: JsonRecord, link: TunnelLink): Promise<void> {
  const requestId = textOrNull(message.requestId);
  const askedPath = textOrNull(message.path);
  if (requestId === null || askedPath === null)
    return console.warn('[tunnel] stream_request missing requestId or path');
  if (!askedPath.startsWith('/'))
    return console.warn('[tunnel] stream_request dropped: its path does not begin with "/"');

  const path = withQuality(askedPath, textOrNull(message.quality));
  // Looks only at the part before the query: `/a/live.m3u8?x=1` is a playlist,
  // `/a/1.ts?from=b.m3u8` is not.
  const isPlaylist = /^[^?]*\.m3u8(\?|$)/.test(path);
  const answer = await (isPlaylist ? fetchPlaylist(path) : fetchLocal(path));
  sendJson(link, { type: 'stream_response', requestId, ...describe(answer, isPlaylist) });
  const failure = failureOf(answer);
  if (failure !== null) console.error(`[tunnel] stream_request failed for ${path}`, failure);
}

/** Adds the quality to the path of a live playlist. */
function withQuality(path: string, quality: string | null): string {
  // A quality already in the path wins over the one in the message. Otherwise `720p` is appended
  // as `?quality=720p`, or as `&quality=720p` after an existing query.
  const knowsQualities = path.startsWith('/stream/') && path.includes('.m3u8') && !path.includes('quality=');
  if (quality === null || !knowsQualities) return path;
  return `${path}${path.includes('?') ? '&' : '?'}quality=${encodeURIComponent(quality)}`;
}

async function fetchPlaylist(path: string): Promise<LocalAnswer> {
  for (let attempt = 1; ; attempt += 1) {
    const answer = await fetchLocal(path);
    // A failure without a status is retried like a 404. Another status, such as 500, is returned
    // at once.
    const mayCome = answer.status === null || answer.status === 404;
    if (!mayCome || attempt === PLAYLIST_RETRY_ATTEMPTS) return answer;
    console.log(`[tunnel] Waiting for playlist (attempt ${attempt}/${PLAYLIST_RETRY_ATTEMPTS})`);
    // An unreferenced timer does not keep the process alive during the wait.
    await delay(PLAYLIST_RETRY_DELAY_MS, undefined, { ref: false });
  }
}

async function fetchLocal(path: string): Promise<LocalAnswer> {
  const none = (failure: string, told: string): LocalAnswer => ({ status: null, failure, told });
  try {
    const asked = { method: 'GET', path, headers: {} };
    // This time limit also covers reading the body, because the signal stays active after the head
    // has arrived.
    const answer = await askLocalServer('cloud', asked, AbortSignal.timeout(LOCAL_LIMIT_MS));
    const pieces: Buffer[] = [];
    const announced = Number(answer.headers['content-length'] ?? 0);
    let bytes = 0;
    for await (const piece of answer) {
      bytes += piece.length;
      // The announced length refuses a large answer at its first piece, before much is held in
      // memory. Without that header the running count decides. Returning from the loop also
      // destroys the stream.
      if (Math.max(bytes, announced) > MAX_ANSWER_BYTES)
        return none(`more than ${MAX_ANSWER_BYTES} bytes`, 'Answer too large for this connection');
      pieces.push(piece);
    }
    return { status: answer.statusCode ?? 0, body: Buffer.concat(pieces) };
  } catch (error) {
    return none(errorText(error), 'Local server unreachable');
  }
}

/**
 * A missing answer becomes a 502 with a JSON error. Bodies travel as base64, because the message
 * itself is JSON text.
 */
function describe(answer: LocalAnswer, isPlaylist: boolean): JsonRecord {
  if (answer.status === null) {
    const body = Buffer.from(JSON.stringify({ error: answer.told })).toString('base64');
    return { status: 502, contentType: 'application/json', body };
  }
  const mediaType = isPlaylist ? 'application/vnd.apple.mpegurl' : 'video/MP2T';
  return {
    status: answer.status,
    contentType: failureOf(answer) === null ? mediaType : 'application/octet-stream',
    body: answer.body.toString('base64'),
  };
}

/**
 * Returns null for success, which means 200 to 299. `describe` relies on this too, so that an
 * error page is not labelled as video or as a playlist.
 */
function failureOf(answer: LocalAnswer): string | null {
  if (answer.status === null) return answer.failure;
  return answer.status >= 200 && answer.status <= 299 ? null : `answered with HTTP status ${answer.status}`;
}
