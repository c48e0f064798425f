/**
 * Sends requests to the local server like a real client: from any local address, with any headers, and
 * possibly aborted.
 */
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import { request } from 'node:http';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import type { AwayPath } from '../../src/services/viewers/streamPath.js';

export interface Answer {
  status: number;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

export interface Question {
  method?: string;
  /** The source address, which must belong to this computer. */
  from?: string;
  /** A list sends the header several times. */
  headers?: Record<string, string | string[] | undefined>;
  body?: string;
}

/** Resolves with the response's head. The caller reads or closes the body. */
export function open(path: string, { method, from, headers, body }: Question = {}): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const options = { host: '127.0.0.1', port: LOCAL_PORT, path, method, headers, agent: false };
    request({ ...options, localAddress: from }, resolve)
      .on('error', reject)
      .end(body);
  });
}

/** Returns the complete response. Rejects when the connection ends early. */
export async function ask(path: string, question?: Question): Promise<Answer> {
  const response = await open(path, question);
  const chunks: Buffer[] = [];
  for await (const chunk of response) chunks.push(chunk);
  return { status: response.statusCode ?? 0, headers: response.headers, body: Buffer.concat(chunks) };
}

/** Asks as one of the agent's own forwarders, which repeat what viewers away from home want. */
export function from(path: AwayPath): Question {
  return { headers: { 'x-trevik-path': path } };
}

/** The status and the JSON body of an answer, or its text. */
export async function read(path: string, question?: Question): Promise<{ status: number; body: unknown }> {
  const { status, headers, body } = await ask(path, question);
  const isJson = headers['content-type'] === 'application/json';
  return { status, body: isJson ? JSON.parse(body.toString()) : body.toString() };
}
