/** Sends the requests of players to the agent's local server, as if they had come over the network. */
import { EventEmitter } from 'node:events';
import type { Agent } from '../agent/program.js';

/** Who sends a request, and on which way. */
export interface Caller {
  path: 'lan' | 'p2p' | 'relay' | 'direct' | 'cloud';
  /** Tells the callers apart. */
  number: number;
}

type OnEnd = (status: number, body: string) => void;

/** What the agent gets in place of a response. */
export class Reply extends EventEmitter {
  destroyed = false;
  writableLength = 0;
  /** Called for each part of a stream. */
  onPart = () => {};
  headersSent = false;
  writableEnded = false;
  writableFinished = false;
  statusCode = 200;
  readonly req: { socket: EventEmitter };
  readonly #onEnd: OnEnd;

  constructor(req: { socket: EventEmitter }, onEnd: OnEnd) {
    super();
    this.req = req;
    this.#onEnd = onEnd;
  }

  setHeader(): this {
    return this;
  }

  writeHead(status: number): this {
    this.headersSent = true;
    this.statusCode = status;
    return this;
  }

  flushHeaders(): void {}

  write(): boolean {
    this.onPart();
    return true;
  }

  end(body = ''): void {
    this.headersSent = true;
    this.writableEnded = true;
    this.writableFinished = true;
    queueMicrotask(() => this.#onEnd(this.statusCode, body)); // over a network, no answer comes at once
    this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.emit('close');
    this.req.socket.emit('close');
  }
}

export function sendRequest(agent: Agent, caller: Caller, url: string, onEnd: OnEnd): Reply {
  const isAtHome = caller.path === 'lan';
  const headers: Record<string, string> = isAtHome
    ? { authorization: `Bearer ${agent.getLocalStreamToken()}` }
    : { 'x-trevik-path': caller.path, 'x-trevik-viewer': viewerId(caller) ?? '' };
  const request = {
    method: 'GET',
    url,
    headers,
    headersDistinct: Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, [value]])),
    socket: Object.assign(new EventEmitter(), {
      remoteAddress: addressOf(caller),
      destroy: (): void => reply.destroy(),
    }),
  };
  const reply: Reply = new Reply(request, onEnd);
  agent.handleRequest(request as never, reply as never);
  return reply;
}

/** Requests from away reach the local server from this computer, where another part of the agent forwards them. */
export function addressOf({ path, number }: Caller): string {
  return path === 'lan' && number > 0 ? `10.0.0.${number}` : '127.0.0.1';
}

/** Only peer-to-peer viewers can be told apart. */
export function viewerId({ path, number }: Caller): string | null {
  return path === 'p2p' ? `viewer-${number}` : null;
}
