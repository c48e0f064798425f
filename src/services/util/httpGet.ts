/** Small exchanges with devices and hosts: straight to the address, whatever proxy the environment names, and never redirected. */
import * as http from 'node:http';
import * as https from 'node:https';

const MAX_BYTES = 8 * 1024 * 1024;

/** The other side is there and answered, with a status outside 2xx. */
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
  /** For the whole exchange. */
  timeoutMs: number;
  maxBytes?: number;
}

/** Returns an answer of any status that arrives whole within the time; a failure of the network keeps its error code. */
export function httpExchange(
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

/** The body of a 2xx answer that arrives whole within the time; a failure of the network keeps its error code. */
export async function httpGetText(url: string, timeoutMs: number, maxBytes?: number): Promise<string> {
  const { status, text } = await httpExchange(url, { timeoutMs, maxBytes });
  if (status < 200 || status > 299) throw new HttpStatusError(status);
  return text;
}
/** The same for a JSON body; undefined when the body is no JSON. */
export async function httpGetJson(url: string, timeoutMs: number): Promise<unknown> {
  const text = await httpGetText(url, timeoutMs);
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
