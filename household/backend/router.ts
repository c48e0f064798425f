/** The HTTP server of the simulated backend: routes, access control, faults, and a list of all requests. */
import type { IncomingHttpHeaders, IncomingMessage, Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import type { SecureContextOptions } from 'node:tls';
import type { JsonRecord } from '../../src/util/records.js';
import { asRecord } from '../../src/util/records.js';

export interface BackendRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  /** The values of the path's parameters, such as `:id`. */
  params: Record<string, string>;
  raw: Buffer;
  /** The parsed JSON or form, or an empty record. */
  body: JsonRecord;
  /** The account of the access token in the request, or null. */
  account: string | null;
}

export interface Answer {
  /** 200 by default. */
  status?: number;
  headers?: Record<string, string>;
  /** A string is sent as HTML, a buffer as it is, and everything else as JSON. */
  body?: unknown;
}

/** How a route fails: it closes the connection, never answers, answers late, or gives this answer. */
export type Fault = 'down' | 'silent' | { delayMs: number } | Answer;

export interface Router {
  readonly url: string;
  /** The HTTP server, for WebSocket routes. */
  readonly server: Server;
  /** All requests, including those that got no answer. */
  readonly requests: BackendRequest[];
  /**
   * Adds a route such as `GET /api/things/:id`, or replaces the one with this name. It answers 401 without a valid access
   * token, unless it is `open`.
   */
  route(
    name: string,
    handler: (request: BackendRequest) => Answer | Promise<Answer>,
    options?: { open?: boolean },
  ): void;
  /** Sets the fault of a route, or of all routes with "*". Null removes it. */
  setFault(name: string, fault: Fault | null): void;
  /** Returns the requests to a route, oldest first. */
  received(name: string): BackendRequest[];
  /** Returns the account of an access token. The session routes set this function. */
  accountOf: (accessToken: string) => string | null;
  close(): Promise<void>;
}

interface Route {
  name: string;
  matches: RegExp;
  open: boolean;
  handler: (request: BackendRequest) => Answer | Promise<Answer>;
}

/** With a certificate, the server uses https. */
export async function startRouter(port = 0, certificate?: SecureContextOptions): Promise<Router> {
  const routes: Route[] = [];
  const faults = new Map<string, Fault>();
  const requests: BackendRequest[] = [];
  const arrivals = new Map<string, BackendRequest[]>();

  const listener = (incoming: IncomingMessage, response: ServerResponse) => {
    answer(incoming, response).catch((error: unknown) => {
      if (!response.headersSent) send(response, { status: 500, body: { error: String(error) } });
    });
  };
  const server = certificate ? createHttpsServer(certificate, listener) : createServer(listener);

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await readRequest(incoming, router.accountOf);
    requests.push(request);
    const called = `${request.method} ${request.path}`;
    const route = routes.find((candidate) => candidate.matches.test(called));
    if (route) {
      request.params = { ...route.matches.exec(called)?.groups };
      const earlier = arrivals.get(route.name);
      if (earlier) earlier.push(request);
      else arrivals.set(route.name, [request]);
    }
    const fault = faults.get(route?.name ?? called) ?? faults.get('*');
    if (fault === 'down') return void incoming.socket.destroy();
    if (fault === 'silent') return;
    if (fault && 'delayMs' in fault) await delay(fault.delayMs);
    else if (fault) return send(response, fault);

    if (!route) return send(response, { status: 404, body: { error: 'no such route' } });
    if (!route.open && request.account === null)
      return send(response, { status: 401, body: { error: 'not signed in' } });
    send(response, await route.handler(request));
  }

  const connections = new Set<Socket>();
  server.on('connection', (connection: Socket) => {
    connections.add(connection.once('close', () => connections.delete(connection)));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  const router: Router = {
    url: `${certificate ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`,
    server,
    requests,
    route(name, handler, { open = false } = {}) {
      const pattern = name.replace(/[.*+?^$()|[\]\\]/g, '\\$&').replace(/:(\w+)/g, '(?<$1>[^/]+)');
      const older = routes.findIndex((route) => route.name === name);
      const route = { name, matches: new RegExp(`^${pattern}$`), open, handler };
      routes.splice(older < 0 ? routes.length : older, 1, route);
    },
    setFault: (name, fault) => void (fault === null ? faults.delete(name) : faults.set(name, fault)),
    received: (name) => [...(arrivals.get(name) ?? [])],
    accountOf: () => null,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const connection of connections) connection.destroy(); // including WebSockets
      }),
  };
  return router;
}

async function readRequest(
  incoming: IncomingMessage,
  accountOf: Router['accountOf'],
): Promise<BackendRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  const raw = Buffer.concat(chunks);
  const url = new URL(incoming.url ?? '/', 'http://backend');
  const token = /^Bearer (.+)$/.exec(incoming.headers.authorization ?? '')?.[1];
  return {
    method: incoming.method ?? 'GET',
    path: url.pathname,
    query: url.searchParams,
    headers: incoming.headers,
    params: {},
    raw,
    body: parseBody(incoming.headers['content-type'] ?? '', raw),
    account: token === undefined ? null : accountOf(token),
  };
}

function parseBody(type: string, raw: Buffer): JsonRecord {
  if (type.startsWith('application/x-www-form-urlencoded'))
    return Object.fromEntries(new URLSearchParams(raw.toString()));
  return type.startsWith('application/json') && raw.length > 0 ? asRecord(JSON.parse(raw.toString())) : {};
}

function send(response: ServerResponse, { status = 200, headers = {}, body }: Answer): void {
  const isPage = typeof body === 'string' || Buffer.isBuffer(body);
  response.writeHead(status, { 'content-type': isPage ? 'text/html' : 'application/json', ...headers });
  response.end(isPage || body === undefined ? body : JSON.stringify(body));
}
