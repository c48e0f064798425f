/**
 * The other end of an agent's WebSocket, at the backend or a relay. It sends the requests of viewers and receives the
 * responses.
 */
import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { HeaderMap, TunnelV2Message } from '../../src/services/link/tunnelV2.js';
import {
  decodeChunkFrame,
  decodeTunnelV2Message,
  encodeAck,
  encodeCancel,
  encodeStreamRequestV2,
} from '../../src/services/link/tunnelV2.js';
import type { JsonRecord } from '../../src/util/records.js';
import { asRecord } from '../../src/util/records.js';

export interface AwayAnswer {
  status: number;
  headers: HeaderMap;
  body: Buffer;
}

/** A viewer's request in progress. */
export interface AwayRequest {
  readonly requestId: string;
  /** Null until the head of the response has arrived. */
  status: number | null;
  /** The payload length of every frame so far. */
  readonly frames: number[];
  /** Rejects with the code and message of a `stream_response_error`, or when the socket closes. */
  readonly answer: Promise<AwayAnswer>;
  ack(bytes: number): void;
  cancel(): void;
}

export interface RequestOptions {
  method?: string;
  headers?: HeaderMap;
  /** Set this to false for a viewer that never acknowledges received data. */
  acknowledges?: boolean;
}

export interface FarEnd {
  readonly socket: WebSocket;
  /** All text messages of the agent, oldest first. */
  readonly messages: JsonRecord[];
  send(message: JsonRecord): void;
  request(path: string, options?: RequestOptions): AwayRequest;
}

interface Waiting {
  request: AwayRequest;
  acknowledges: boolean;
  headers: HeaderMap;
  pieces: Buffer[];
  resolve(answer: AwayAnswer): void;
  reject(error: Error): void;
}

export function serveFarEnd(socket: WebSocket): FarEnd {
  const waiting = new Map<string, Waiting>();
  const messages: JsonRecord[] = [];

  socket.on('message', (raw: Buffer, isBinary) => {
    if (isBinary) return takeFrame(raw);
    messages.push(asRecord(JSON.parse(raw.toString())));
    const message = decodeTunnelV2Message(raw.toString());
    if (message !== null) takeMessage(message);
  });
  socket.on('error', () => {}); // a `close` event follows
  socket.on('close', () => {
    for (const { reject } of waiting.values()) reject(new Error('the socket closed'));
    waiting.clear();
  });

  function takeFrame(raw: Buffer): void {
    const frame = decodeChunkFrame(raw);
    const entry = frame && waiting.get(frame.requestId);
    if (!frame || !entry) return;
    entry.request.frames.push(frame.payload.length);
    entry.pieces.push(frame.payload);
    if (entry.acknowledges) entry.request.ack(frame.payload.length);
  }

  function takeMessage(message: TunnelV2Message): void {
    const entry = 'requestId' in message && waiting.get(message.requestId);
    if (!entry) return;
    if (message.type === 'stream_response_head') {
      entry.request.status = message.status;
      entry.headers = message.headers;
      return;
    }
    waiting.delete(message.requestId);
    const body = Buffer.concat(entry.pieces);
    const { status } = entry.request;
    if (message.type === 'stream_response_error')
      entry.reject(new Error(`${message.code}: ${message.message}`));
    else if (message.type === 'stream_response_end' && message.totalBytes === body.length && status !== null)
      entry.resolve({ status, headers: entry.headers, body });
    else entry.reject(new Error(`${body.length} bytes came before ${JSON.stringify(message)}`));
  }

  return {
    socket,
    messages,
    send: (message) => socket.send(JSON.stringify(message)),
    request(path, { method = 'GET', headers = {}, acknowledges = true } = {}) {
      const requestId = randomUUID();
      let settle: Pick<Waiting, 'resolve' | 'reject'> | undefined;
      const answer = new Promise<AwayAnswer>((resolve, reject) => {
        settle = { resolve, reject };
      });
      answer.catch(() => {}); // nobody awaits the answer to a cancelled request
      const request: AwayRequest = {
        requestId,
        status: null,
        frames: [],
        answer,
        ack: (bytes) => socket.send(encodeAck(requestId, bytes)),
        cancel: () => socket.send(encodeCancel(requestId)),
      };
      if (settle) waiting.set(requestId, { request, acknowledges, headers: {}, pieces: [], ...settle });
      socket.send(encodeStreamRequestV2(requestId, method, path, headers));
      return request;
    },
  };
}
