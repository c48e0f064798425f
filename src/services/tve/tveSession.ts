/**
 * Sends requests to the TV networks with the cookies of the provider browser, but without the browser.
 */
import type { IncomingMessage } from 'node:http';
import * as http from 'node:http';
import * as https from 'node:https';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream';
import { createBrotliDecompress, createUnzip } from 'node:zlib';
import { shell } from '../../shell/index.js';
import type { SessionCookies } from '../../shell/types.js';
import { errorCode } from '../../util/records.js';
import { within } from '../../util/within.js';
import { isFetchableUrl } from '../tuners/channelSourceMap.js';

export interface UpstreamResponse {
  /** The status, address and headers of the last answer, after redirects. */
  status: number;
  url: string;
  headers: http.IncomingHttpHeaders;
  /** Uncompressed. The caller must read or destroy it. */
  body: Readable;
}

export type UpstreamFetch = (
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
  /** By default, the current cookies of the session. */
  cookies?: SessionCookies,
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

/** The requests do not ask for compression, but some caches answer everybody with what a browser has asked for. */
const DECODERS = new Map([
  ['gzip', createUnzip],
  ['deflate', createUnzip],
  ['br', createBrotliDecompress],
]);

/** Returns the headers of a page's request that later requests for the stream repeat. Cookies are added separately. */
export function replayHeaders(headers: Record<string, string>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).filter(([name]) => REPLAYED_HEADERS.includes(name.toLowerCase())),
  );
}

/** Sends requests with the cookies of the provider browser. */
export const sessionUpstreamFetch = createUpstreamFetch(() => shell().providerBrowser.cookies);

/** The returned function follows redirects. Every host gets its own cookies, and may set new ones. */
export function createUpstreamFetch(
  currentCookies: () => SessionCookies,
  tls: https.AgentOptions = {},
): UpstreamFetch {
  const keepAlive = { keepAlive: true }; // a new connection for each segment costs about 50% more
  const agents = { http: new http.Agent(keepAlive), https: new https.Agent({ ...keepAlive, ...tls }) };
  return async (url, headers, signal, cookies = currentCookies()) => {
    let address = url;
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      const cookie = cookies.headerFor(address);
      const body = await request(agents, address, cookie === '' ? headers : { ...headers, cookie }, signal);
      const { statusCode: status = 0, headers: answered } = body;
      cookies.keep(address, answered['set-cookie'] ?? []);
      if (status < 300 || status > 399 || answered.location === undefined)
        return { status, url: address, ...decoded(body) };
      body.destroy();
      address = new URL(answered.location, address).href;
      if (!isFetchableUrl(address)) throw new Error('redirected to an address that is not of the web');
    }
    throw new Error('too many redirects');
  };
}

/** Reads a playlist. Rejects if it does not arrive in time or is too large. */
export async function fetchText(
  fetch: UpstreamFetch,
  url: string,
  headers: Record<string, string>,
  cookies?: SessionCookies,
): Promise<FetchedText> {
  return timed(async (signal) => {
    const { status, url: finalUrl, body } = await fetch(url, headers, signal, cookies);
    if (status >= 200 && status <= 299) return { status, text: await readBody(body), finalUrl };
    body.destroy();
    return { status, text: '', finalUrl };
  });
}

/** Aborts the request and rejects if it takes too long. */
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
  agents: { http: http.Agent; https: https.Agent },
  url: string,
  headers: Record<string, string>,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  const isSecure = new URL(url).protocol === 'https:';
  const options = { headers, signal, agent: isSecure ? agents.https : agents.http };
  return new Promise((resolve, reject) => {
    let hasBegun = false;
    const call = (isSecure ? https : http).get(url, options, (response) => {
      hasBegun = true;
      resolve(response);
    });
    call.on('error', (error) => {
      // The server may close a kept connection just when the next request is sent.
      const isStale = !hasBegun && call.reusedSocket && errorCode(error) === 'ECONNRESET';
      if (isStale) request(agents, url, headers, signal).then(resolve, reject);
      else reject(error);
    });
  });
}

function decoded(response: IncomingMessage): Pick<UpstreamResponse, 'headers' | 'body'> {
  const { 'content-encoding': encoding = '', 'content-length': _, ...headers } = response.headers;
  const decoder = DECODERS.get(encoding.toLowerCase())?.();
  if (decoder === undefined) return { headers: response.headers, body: response };
  pipeline(response, decoder, () => {}); // whoever reads the decoder gets the error
  return { headers, body: decoder };
}

async function readBody(body: Readable): Promise<string> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of body as AsyncIterable<Buffer>) {
    chunks.push(chunk);
    bytes += chunk.length;
    if (bytes > MAX_PLAYLIST_BYTES) throw new Error('playlist too large'); // leaving the loop ends the connection
  }
  return Buffer.concat(chunks).toString('utf8');
}
