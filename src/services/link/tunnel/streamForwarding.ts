/**
 * Forwards the requests of viewers away from home to the local server, and streams the responses back with flow
 * control.
 */
import type { IncomingMessage } from 'node:http';
import { finished } from 'node:stream/promises';
import type { JsonRecord } from '../../../util/records.js';
import { asRecord, errorText, textOrNull } from '../../../util/records.js';
import { askLocalServer, LOCAL_LIMIT_MS, NoAnswerError } from '../../viewers/localRequest.js';
import type { ErrorCode, HeaderMap } from '../tunnelV2.js';
import {
  encodeChunkFrame,
  encodeStreamResponseEnd,
  encodeStreamResponseError,
  encodeStreamResponseHead,
  isAllowedMethod,
  isUuid,
  splitIntoChunks,
} from '../tunnelV2.js';
import type { TunnelLink } from './links.js';
import { sendOn } from './links.js';

interface V2Request {
  requestId: string;
  method: string;
  path: string;
  headers: HeaderMap;
}

/**
 * Stays in `inProgress` until the response ends, fails or is cancelled. `handleAck` and
 * `handleCancel` reach a running `forward` through this object.
 */
interface V2RequestState {
  readonly requestId: string;
  readonly link: TunnelLink;
  readonly connection: AbortController;
  /** Does not change during the request, even if the far end sends new settings. */
  readonly chunkSize: number;
  /**
   * With chunks of 1000 bytes and a window of 4, reading pauses at 4000 unacknowledged bytes.
   */
  readonly windowBytes: number;
  body: IncomingMessage | null;
  /** How many bytes were sent, but not acknowledged yet. */
  bytesInFlight: number;
  /** True when the far end has cancelled the request. Nothing more is sent about it. */
  cancelled: boolean;
}

/** The requests in progress on all connections, by id. */
const inProgress = new Map<string, V2RequestState>();

/**
 * A request that `readRequest` drops gets no answer, while a refused method gets an error frame.
 * An accepted one finishes with an end or an error frame, or with silence after a cancel.
 */
export async function handleStreamRequestV2(message: JsonRecord, link: TunnelLink): Promise<void> {
  const asked = readRequest(message);
  if (asked === null) return;
  const { requestId, method, path } = asked;
  if (!isAllowedMethod(method))
    return sendOn(
      link,
      encodeStreamResponseError(requestId, 'unsupported_method', `${method} is not served`),
    );

  const state: V2RequestState = {
    requestId,
    link,
    connection: new AbortController(),
    chunkSize: link.chunkSize,
    windowBytes: link.chunkSize * link.window,
    body: null,
    bytesInFlight: 0,
    cancelled: false,
  };
  // Registered before the first await, so that an `ack`, a `cancel` or a repeated id that arrives
  // meanwhile finds the entry.
  inProgress.set(requestId, state);
  try {
    const totalBytes = await forward(asked, state);
    if (!state.cancelled) sendOn(link, encodeStreamResponseEnd(requestId, totalBytes));
  } catch (error) {
    // The abort in `cancel` can make `forward` reject, which is expected and therefore neither
    // reported nor logged.
    if (state.cancelled) return;
    const { code, message: cause } = classifyV2Error(error);
    sendOn(link, encodeStreamResponseError(requestId, code, cause));
    console.error(`[tunnel] v2 stream_request_v2 ${requestId} ${path} failed: ${code} — ${cause}`);
  } finally {
    // `cancel` has already removed its entry. The far end may have reused the id since, and
    // deleting here would then drop the state of the newer request.
    if (!state.cancelled) inProgress.delete(requestId);
  }
}

/** Called when the far end has received bytes of a response. Continues the response if it was paused. */
export function handleAck({ requestId, bytesConsumed }: JsonRecord): void {
  const state = typeof requestId === 'string' && inProgress.get(requestId);
  if (!state || typeof bytesConsumed !== 'number') return;
  // Stops at zero, so acknowledging more than was sent gives no credit for later chunks.
  state.bytesInFlight = Math.max(0, state.bytesInFlight - bytesConsumed);
  if (state.bytesInFlight < state.windowBytes) state.body?.resume();
}

export function handleCancel({ requestId }: JsonRecord): void {
  const state = typeof requestId === 'string' && inProgress.get(requestId);
  if (!state) return;
  cancel(state);
  console.log(`[tunnel] v2 cancelled requestId=${requestId}`);
}

/** Called when a connection is closed. Cancels the requests that arrived on it. */
export function cancelLinkRequests(link: TunnelLink): void {
  // Deleting the current entry of a Map during the iteration skips none of the others.
  for (const state of inProgress.values()) if (state.link === link) cancel(state);
}

/**
 * A failure counts as unreachable only if the local server did not begin an answer. A response
 * that breaks off midway is `internal`.
 */
export function classifyV2Error(failure: unknown): { code: ErrorCode; message: string } {
  const code = failure instanceof NoAnswerError ? 'agent_local_unreachable' : 'internal';
  return { code, message: errorText(failure) };
}

/**
 * The flag is set before the abort, because the code that the abort sets off reads it to stay
 * silent.
 */
function cancel(state: V2RequestState): void {
  state.cancelled = true;
  inProgress.delete(state.requestId);
  state.connection.abort();
}

function readRequest(message: JsonRecord): V2Request | null {
  const requestId = textOrNull(message.requestId);
  const method = textOrNull(message.method);
  const path = textOrNull(message.path);
  if (requestId === null || method === null || path === null) {
    console.warn('[tunnel] stream_request_v2 missing requestId/method/path');
    return null;
  }
  const refusal = refusalOf(requestId, path);
  if (refusal !== null) {
    console.warn(`[tunnel] stream_request_v2 dropped: ${refusal}`);
    return null;
  }
  const headers: HeaderMap = {};
  for (const [name, value] of Object.entries(asRecord(message.headers)))
    if (typeof value === 'string') headers[name] = value;
  return { requestId, method, path, headers };
}

/**
 * Returns null if the request may go on. A duplicate id must not replace the running entry, or
 * acks and cancels would reach the wrong response.
 */
function refusalOf(requestId: string, path: string): string | null {
  if (!isUuid(requestId)) return 'its requestId is no UUID, so no frame could name it';
  if (inProgress.has(requestId)) return `requestId=${requestId} is still in progress`;
  return path.startsWith('/') ? null : 'its path does not begin with "/"';
}

/** Returns the number of bytes in the response. */
async function forward(asked: V2Request, state: V2RequestState): Promise<number> {
  const { requestId, link, connection } = state;
  // Limits only the wait for the head of the answer. The timer is cleared after that, since a
  // video may stream for far longer.
  const limit = setTimeout(
    () => connection.abort(new Error(`no answer within ${LOCAL_LIMIT_MS} ms`)),
    LOCAL_LIMIT_MS,
  );
  const body = await askLocalServer(link.kind, asked, connection.signal).finally(() => clearTimeout(limit));
  state.body = body;
  sendOn(link, encodeStreamResponseHead(requestId, body.statusCode ?? 0, headersOf(body)));

  let totalBytes = 0;
  body.on('data', (delivery: Buffer) => {
    if (state.cancelled) return;
    for (const piece of splitIntoChunks(delivery, state.chunkSize))
      sendOn(link, encodeChunkFrame(requestId, piece));
    totalBytes += delivery.length;
    state.bytesInFlight += delivery.length;
    // A delivery is sent whole even if it passes the window. With 3000 bytes in flight and a
    // window of 4000, 2500 more make 5500, and reading stops until acks bring the count below
    // 4000.
    if (state.bytesInFlight >= state.windowBytes) body.pause();
  });
  // Rejects if the connection breaks early, so a truncated response leads to an error frame and
  // not to an end frame.
  await finished(body);
  return totalBytes;
}

function headersOf(answer: IncomingMessage): HeaderMap {
  const headers: HeaderMap = {};
  for (const [name, value] of Object.entries(answer.headers))
    if (value !== undefined) headers[name] = Array.isArray(value) ? value.join(', ') : value;
  return headers;
}
