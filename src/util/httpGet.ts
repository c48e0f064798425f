/** Sends small HTTP requests to devices and hosts. Uses no proxy and follows no redirects. */
import * as http from 'node:http';
import * as https from 'node:https';

const MAX_BYTES = 8 * 1024 * 1024;

/** Thrown when the answer has a status outside 2xx. */
export class HttpStatusError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`answered with HTTP status ${status}`);
    this.status = status;
  }
}

export interface HttpAnswer {
  status: number;
  text: string;
}

export interface HttpOptions {
  method?: string;
  headers?: http.OutgoingHttpHeaders;
  body?: string;
  /** The time limit for the request and the whole response. */
  timeoutMs: number;
  maxBytes?: number;
}

/** Returns the response, whatever its status. Rejects on a timeout or a network error, which keeps its error code. */
export function httpRequest(
  url: string,
  { method, headers, body, timeoutMs, maxBytes = MAX_BYTES }: HttpOptions,
): Promise<HttpAnswer> {
  return new Promise((resolve, reject) => {
    const { request: open } = new URL(url).protocol === 'https:' ? https : http;
    const request = open(url, { agent: false, method, headers }, (response) => {
      const chunks: Buffer[] = [];
      let bytes = 0;
      response.on('data', (chunk: Buffer) => {
        bytes += chunk.length;
        if (bytes > maxBytes) return give(new Error(`answered with more than ${maxBytes} bytes`));
        chunks.push(chunk);
      });
      response.on('end', () =>
        resolve({ status: response.statusCode ?? 0, text: Buffer.concat(chunks).toString('utf8') }),
      );
      response.on('error', give);
    });
    const timer = setTimeout(() => {
      give(Object.assign(new Error(`no answer within ${timeoutMs} ms`), { code: 'ETIMEDOUT' }));
    }, timeoutMs);
    const give = (error: Error) => {
      reject(error);
      request.destroy();
    };
    request.on('error', give);
    request.on('close', () => clearTimeout(timer));
    request.end(body);
  });
}

/** Returns the body of a 2xx response. Rejects with `HttpStatusError` for another status, and whenever `httpRequest` rejects. */
export async function httpGetText(url: string, timeoutMs: number, maxBytes?: number): Promise<string> {
  const { status, text } = await httpRequest(url, { timeoutMs, maxBytes });
  if (status < 200 || status > 299) throw new HttpStatusError(status);
  return text;
}

/** Like `httpGetText`, and returns the parsed JSON, or undefined when the body is not JSON. */
export async function httpGetJson(url: string, timeoutMs: number): Promise<unknown> {
  const text = await httpGetText(url, timeoutMs);
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
