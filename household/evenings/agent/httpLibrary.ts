/** Stands in for the HTTP client library, whose requests then reach the simulated backend. */

export interface SentRequest {
  method: string;
  url: string;
  token: string | null;
  body: unknown;
  timeoutMs: number;
}

/** Returns null when there is no answer. */
export type Send = (request: SentRequest) => Promise<{ status: number; data: unknown } | null>;

interface Options {
  method?: string;
  url?: string;
  baseURL?: string;
  data?: unknown;
  timeout?: number;
  headers?: Map<string, string> | Record<string, string>;
  validateStatus?: (status: number) => boolean;
}

type Step = (value: unknown) => unknown;

export function createHttpLibrary(send: Send) {
  const isAxiosError = (error: unknown) => error instanceof Error && 'isAxiosError' in error;

  async function exchange(value: unknown): Promise<unknown> {
    const config = value as Options & { headers: Map<string, string> };
    const { method = 'GET', url = '', data, timeout = 0, headers } = config;
    const token = headers.get('Authorization')?.replace('Bearer ', '') ?? null;
    const answer = await send({ method: method.toUpperCase(), url, token, body: data, timeoutMs: timeout });
    const response = answer && { ...answer, config, headers: {} };
    const isGood = config.validateStatus ?? ((status: number) => status >= 200 && status < 300);
    if (response !== null && isGood(response.status)) return response;
    const message = response === null ? 'no answer' : `status ${response.status}`;
    throw Object.assign(new Error(message), { isAxiosError: true, config, response });
  }

  function create(defaults: Options = {}) {
    const before: Step[] = [];
    const after: [Step | undefined, Step | undefined][] = [];
    const request = (options: Options) => {
      const { headers = {} } = options;
      const entries = headers instanceof Map ? headers : Object.entries(headers);
      let result: Promise<unknown> = Promise.resolve({ ...defaults, ...options, headers: new Map(entries) });
      for (const step of before) result = result.then(step);
      result = result.then(exchange);
      for (const [done, failed] of after) result = result.then(done, failed);
      return result;
    };
    const withoutBody = (method: string) => (url: string, options?: Options) =>
      request({ ...options, method, url });
    const withBody = (method: string) => (url: string, data?: unknown, options?: Options) =>
      request({ ...options, method, url, data });
    return {
      request,
      get: withoutBody('GET'),
      delete: withoutBody('DELETE'),
      post: withBody('POST'),
      put: withBody('PUT'),
      patch: withBody('PATCH'),
      interceptors: {
        request: { use: (step: Step) => before.push(step) },
        response: { use: (done?: Step, failed?: Step) => after.push([done, failed]) },
      },
    };
  }

  return { create, isAxiosError };
}
