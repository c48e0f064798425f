/** Owns the HTTP client library for everything that is sent to the backend, and makes its errors safe to log. */
import type { AxiosInstance, CreateAxiosDefaults } from 'axios';
import axios, { isAxiosError } from 'axios';
import type { JsonRecord } from '../services/util/records.js';
import { asRecord, textOrNull } from '../services/util/records.js';

export interface HttpAnswer {
  status: number;
  body: JsonRecord;
}

export function createHttpClient(defaults: CreateAxiosDefaults): AxiosInstance {
  const client = axios.create(defaults);
  client.interceptors.response.use(undefined, (error: unknown) => Promise.reject(withoutSecrets(error)));
  return client;
}

/** Every status is an answer; only where none comes in time it rejects. */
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

/** The status that a failed request was answered with; null when no answer came. */
export function failedStatus(error: unknown): number | null {
  return (isAxiosError(error) && error.response?.status) || null;
}

/** The JSON that a failed request was answered with; empty when there was none. */
export function failedBody(error: unknown): JsonRecord {
  return asRecord(isAxiosError(error) ? error.response?.data : null);
}

/** A header of the answer to a failed request, by its lower-case name; null when there was none. */
export function failedHeader(error: unknown, name: string): string | null {
  return textOrNull(isAxiosError(error) ? error.response?.headers[name] : null);
}

/** What the backend says about a failed request, else what the client says. */
export function failureMessage(error: unknown): string {
  const body = failedBody(error);
  const texts = [body.error, body.message, error instanceof Error ? error.message : error];
  return texts.find((text) => typeof text === 'string' && text !== '')?.toString() ?? 'unknown error';
}

// Session requests carry secrets in their bodies: a redirect must not take those anywhere else.
const sessionClient = createHttpClient({ maxRedirects: 0, validateStatus: () => true });

/**
 * The request and the answer hold tokens. They stay within reach of code, but no longer show
 * when the error is printed, alone or as a part of something else, or turned into JSON.
 */
function withoutSecrets(error: unknown): unknown {
  if (!isAxiosError(error)) return error;
  for (const name of ['config', 'request', 'response'] as const)
    Object.defineProperty(error, name, { value: error[name], enumerable: false, configurable: true });
  const { message, code, response } = error;
  const toJSON = () => ({ message, code, status: response?.status });
  return Object.defineProperty(error, 'toJSON', { value: toJSON, enumerable: false, configurable: true });
}
