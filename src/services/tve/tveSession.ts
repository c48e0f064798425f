/**
 * Reads from the TV networks in the provider's browser session: with the cookies of the sign-in, but without the browser.
 */
import type { IncomingMessage } from 'node:http';
import * as http from 'node:http';
import * as https from 'node:https';
import { shell } from '../../shell/index.js';
import { isFetchableUrl } from '../tuners/channelSourceMap.js';
import { errorCode } from '../util/records.js';
import { within } from '../util/within.js';

export interface UpstreamResponse {
  /** The status, address and headers of the last answer, after redirects. */
  status: number;
  url: string;
  headers: http.IncomingHttpHeaders;
  /** Must be read or destroyed. */
  body: IncomingMessage;
}

export type UpstreamFetch = (
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
) => Promise<UpstreamResponse>;

export interface FetchedText {
  status: number;
  /** Empty unless the status is 2xx. */
  text: string;
  /** Where the request ended after redirects. */
  finalUrl: string;
}

const UPSTREAM_TIMEOUT_MS = 15_000;
const MAX_PLAYLIST_BYTES = 2 * 1024 * 1024; // a live window is far smaller
const MAX_REDIRECTS = 10;
const REPLAYED_HEADERS = ['referer', 'origin', 'user-agent', 'accept-language'];

const keepAlive = { keepAlive: true }; // a new connection for each segment would cost half as much again
const agents = { http: new http.Agent(keepAlive), https: new https.Agent(keepAlive) };

/** Those headers of a page's request that later requests for the same stream repeat. Cookies come from the session. */
export function replayHeaders(headers: Record<string, string>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).filter(([name]) => REPLAYED_HEADERS.includes(name.toLowerCase())),
  );
}

/** Follows redirects; every host on the way gets its own cookies, and sets them. */
export async function sessionUpstreamFetch(
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
): Promise<UpstreamResponse> {
  const { cookies } = shell().providerBrowser;
  let address = url;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const cookie = cookies.headerFor(address);
    const body = await request(address, cookie === '' ? headers : { ...headers, cookie }, signal);
    const { statusCode: status = 0, headers: answered } = body;
    cookies.keep(address, answered['set-cookie'] ?? []);
    if (status < 300 || status > 399 || answered.location === undefined)
      return { status, url: address, headers: answered, body };
    body.destroy();
    address = new URL(answered.location, address).href;
    if (!isFetchableUrl(address)) throw new Error('redirected to an address that is not of the web');
  }
  throw new Error('too many redirects');
}

/** Reads a playlist whole. Rejects when it does not arrive in time or is too large. */
export async function readText(
  fetch: UpstreamFetch,
  url: string,
  headers: Record<string, string>,
): Promise<FetchedText> {
  return timed(async (signal) => {
    const { status, url: finalUrl, body } = await fetch(url, headers, signal);
    if (status >= 200 && status <= 299) return { status, text: await readBody(body), finalUrl };
    body.destroy();
    return { status, text: '', finalUrl };
  });
}

/** Aborts the request, and rejects, when the work takes longer than an upstream answer may. */
export async function timed<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const abort = new AbortController();
  try {
    return await within(UPSTREAM_TIMEOUT_MS, work(abort.signal), 'upstream timed out');
  } catch (error) {
    abort.abort();
    throw error;
  }
}

function request(
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const isSecure = new URL(url).protocol === 'https:';
  const options = { headers, signal, agent: isSecure ? agents.https : agents.http };
  return new Promise((resolve, reject) => {
    const call = (isSecure ? https : http).get(url, options, resolve).on('error', (error) => {
      // A server may close a kept connection in the very moment in which the next request leaves.
      const isStale = call.reusedSocket && errorCode(error) === 'ECONNRESET';
      if (isStale) request(url, headers, signal).then(resolve, reject);
      else reject(error);
    });
  });
}

async function readBody(body: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of body as AsyncIterable<Buffer>) {
    chunks.push(chunk);
    bytes += chunk.length;
    if (bytes > MAX_PLAYLIST_BYTES) throw new Error('playlist too large'); // leaving the loop ends the connection
  }
  return Buffer.concat(chunks).toString('utf8');
}
