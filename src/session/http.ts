/** Sends HTTP requests to the backend, with errors that are safe to log. No other module uses the HTTP client library. */
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import type { AxiosInstance, CreateAxiosDefaults } from 'axios';
import axios, { isAxiosError } from 'axios';
import { platformEnv } from '../config.js';
import type { JsonRecord } from '../util/records.js';
import { asRecord, textOrNull } from '../util/records.js';

export interface HttpAnswer {
  status: number;
  body: JsonRecord;
}

/**
 * How long all connections of this process try one address of a host before the next. With the 250 ms of Node.js, a home
 * without IPv6 could not reach a host that has it while the line is busy: the last address, which is tried longer, is then
 * an IPv6 address.
 */
const ADDRESS_LIMIT_MS = 2000;
setDefaultAutoSelectFamilyAttemptTimeout(ADDRESS_LIMIT_MS);

export function createHttpClient(defaults: CreateAxiosDefaults): AxiosInstance {
  const client = axios.create(hasSocksProxy() ? { ...defaults, proxy: false } : defaults);
  client.interceptors.response.use(undefined, (error: unknown) => Promise.reject(withoutSecrets(error)));
  return client;
}

/** Returns any answer, whatever its status. Rejects only when no answer comes in time. */
export async function askBackend(
  method: 'GET' | 'POST',
  url: string,
  options: { body?: JsonRecord; headers?: Record<string, string>; timeoutMs: number },
): Promise<HttpAnswer> {
  const { status, data } = await sessionClient.request<unknown>({
    method,
    url,
    data: options.body,
    headers: options.headers,
    timeout: options.timeoutMs,
  });
  return { status, body: asRecord(data) };
}

/** Returns the status of the answer to a failed request, or null when there was no answer. */
export function failedStatus(error: unknown): number | null {
  return (isAxiosError(error) && error.response?.status) || null;
}

/**
 * Returns true when another attempt may succeed: there was no answer, the session was invalid, or the backend
 * had a problem.
 */
export function isWorthRepeating(status: number | null): boolean {
  return status === null || [401, 402, 429].includes(status) || (status >= 500 && status <= 599);
}

/** Returns the JSON of the answer to a failed request, or an empty record. */
export function failedBody(error: unknown): JsonRecord {
  return asRecord(isAxiosError(error) ? error.response?.data : null);
}

/** Returns a header of the answer to a failed request, or null. The name is in lower case. */
export function failedHeader(error: unknown, name: string): string | null {
  return textOrNull(isAxiosError(error) ? error.response?.headers[name] : null);
}

/** Returns the backend's message about a failed request, or else the client's. */
export function failureMessage(error: unknown): string {
  const body = failedBody(error);
  const texts = [body.error, body.message, error instanceof Error ? error.message : error];
  return texts.find((text) => typeof text === 'string' && text !== '')?.toString() ?? 'unknown error';
}

// Session requests have secrets in their bodies. Following a redirect would send these to another server.
const sessionClient = createHttpClient({ maxRedirects: 0, validateStatus: () => true });

/** Returns true when the environment names a SOCKS proxy. The HTTP client cannot use one, and would never reach the backend. */
function hasSocksProxy(): boolean {
  const { https_proxy, HTTPS_PROXY, all_proxy, ALL_PROXY } = platformEnv;
  return /^socks/i.test(https_proxy || HTTPS_PROXY || all_proxy || ALL_PROXY || '');
}

/**
 * Hides the request and the response, which contain tokens, when the error is printed or turned into JSON. Code can
 * still read them.
 */
function withoutSecrets(error: unknown): unknown {
  if (!isAxiosError(error)) return error;
  for (const name of ['config', 'request', 'response'] as const)
    Object.defineProperty(error, name, { value: error[name], enumerable: false, configurable: true });
  const { message, code, response } = error;
  const toJSON = () => ({ message, code, status: response?.status });
  return Object.defineProperty(error, 'toJSON', { value: toJSON, enumerable: false, configurable: true });
}
