/** The HTTP client for all calls of the services to the backend. It adds the access token, and renews an expired one. */
import type { AxiosError, AxiosRequestConfig, AxiosResponse, InternalAxiosRequestConfig } from 'axios';
import { config } from '../config.js';
import { getToken, jwtSub, noteTokenAccepted, refreshToken, setTokenChangeListener } from './auth.js';
import { createHttpClient, failedStatus } from './http.js';

type Answer = Promise<AxiosResponse<unknown>>;

export interface RequestOptions extends AxiosRequestConfig {
  /** The request is only sent for this account. If another one has signed in, it rejects as if there was no answer. */
  account?: string | null;
}

/**
 * Paths are relative to the backend's origin. A status outside 2xx rejects; `failedStatus` returns it from the error. A web
 * page in place of the answer rejects as if there was none.
 */
export interface ApiClient {
  get(path: string, options?: AxiosRequestConfig): Answer;
  post(path: string, body?: unknown, options?: RequestOptions): Answer;
  put(path: string, body?: unknown, options?: AxiosRequestConfig): Answer;
  patch(path: string, body?: unknown, options?: AxiosRequestConfig): Answer;
  delete(path: string, options?: AxiosRequestConfig): Answer;
}

type SentRequest = InternalAxiosRequestConfig &
  Pick<RequestOptions, 'account'> & { token?: string | null; replayed?: boolean };

const TIMEOUT_MS = 15_000;

let client: ApiClient | null = null;

export function getApiClient(): ApiClient {
  client ??= createApiClient();
  return client;
}

/** Makes the next caller create a new client. Pending requests finish on the old one. */
export function resetApiClient(): void {
  client = null;
}

setTokenChangeListener(resetApiClient);

function createApiClient(): ApiClient {
  const http = createHttpClient({
    baseURL: config.backendUrl,
    timeout: TIMEOUT_MS,
    sensitiveHeaders: ['X-Agent-Credential'], // not sent along when another host redirects the request, like the token
  });

  http.interceptors.request.use(async (request: SentRequest) => {
    request.token = await getToken();
    if (request.account && request.token !== null && jwtSub(request.token) !== request.account)
      throw new Error(`another account is signed in than the one that ${request.url} is for`);
    if (request.token === null) request.headers.delete('Authorization');
    else request.headers.set('Authorization', `Bearer ${request.token}`);
    return request;
  });

  http.interceptors.response.use(
    (response) => {
      const request: SentRequest = response.config;
      if (isWebPage(response.data)) {
        console.error(`[api] a web page came in place of the answer to ${request.url}`);
        throw new Error('a web page came in place of the backend’s answer');
      }
      if (request.token) noteTokenAccepted();
      return response;
    },
    async (error: AxiosError) => {
      const request: SentRequest | undefined = error.config;
      const status = failedStatus(error);
      if (status === 401 && request && !request.replayed && (await renewToken(request))) {
        console.log(`[api] 401 on ${request.url} — refreshed token, retrying`);
        const replay: SentRequest = { ...request, replayed: true };
        return http.request(replay);
      }
      console.error(`[api] ${status ?? 'ERR'} ${request?.url}`, error.message);
      throw error;
    },
  );
  return http;
}

/**
 * Returns true for a page such as the "Back soon" of the backend's provider or the sign-in of a hotel's network. These come
 * with status 200, and the backend has not received the request.
 */
function isWebPage(data: unknown): boolean {
  return typeof data === 'string' && data.trimStart().startsWith('<');
}

async function renewToken({ url, token: refused }: SentRequest): Promise<boolean> {
  try {
    const token = await getToken();
    // When many requests fail together, the first one renews the token for the others. But if another account has
    // signed in since, the request must not be repeated for that account.
    if (token !== null && token !== refused) return !refused || jwtSub(token) === jwtSub(refused);
    if (await refreshToken()) return true;
    console.warn(`[api] 401 on ${url} — token refresh failed`);
  } catch (error) {
    console.error('[api] Token refresh threw', error);
  }
  return false;
}
