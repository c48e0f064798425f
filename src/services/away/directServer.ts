/**
 * The HTTPS server that can be reached from the internet. It forwards requests for the listed media to the local server
 * when they have a valid ticket, and refuses all others as early as possible.
 */
import { once } from 'node:events';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import type { Server } from 'node:https';
import { createServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { isLocalAddress, normaliseAddress } from '../../util/ipAddress.js';
import { errorCode, errorText } from '../../util/records.js';
import { DEV_ORIGINS, PROD_ORIGINS } from '../viewers/browserOrigins.js';
import type { DirectCredentials } from '../viewers/callerGate.js';
import { isValidProbeNonce, probeAnswer } from '../viewers/directTickets.js';
import { isHomeNetworkAddress } from '../viewers/homeNetwork.js';
import { askLocalServer } from '../viewers/localRequest.js';
import { firstHeader } from '../viewers/streamPath.js';
import { createSourceBuckets, sourceKey } from './admission.js';
import { DEFAULT_OFFENDER_POLICY, OffenderTracker } from './directOffenders.js';
import type { AwayTarget } from './directRoutes.js';
import { forwardableStreamQuery, readAwayTarget } from './directRoutes.js';
import type { TicketCheck, TicketCounts } from './ticketCheck.js';
import { countUnder, createTicketCheck } from './ticketCheck.js';

export interface DirectServerOptions extends Partial<DirectServerLimits> {
  port: number;
  /** The private key and the certificate chain as PEM. */
  keyPem: string;
  certPem: string;
  /** Returns what tickets are checked against. Called for every request. */
  getCredentials(): DirectCredentials;
  /** Called for every request with a valid ticket, and for every piece of its response. */
  onActivity?(): void;
  /** Called when a source has just been blocked. */
  onBlocked?(): void;
  /** Called when the server fails or closes unexpectedly. */
  onFatal?(error: Error): void;
  /** Returns addresses outside the home network that are never blocked. */
  extraExemptAddresses?(): (string | null)[];
  /** Allows requests from the pages of a local dashboard. */
  devOrigins?: boolean;
}

export interface DirectServerLimits {
  ratePerSec: number;
  rateBurst: number;
  perSourceSockets: number;
  maxSockets: number;
  handshakeTimeoutMs: number;
  headersTimeoutMs: number;
  requestTimeoutMs: number;
  idleTimeoutMs: number;
  badTicketLimit: number;
  badTicketWindowMs: number;
  lockoutMs: number;
}

export interface DirectListener {
  readonly port: number;
  /** Closes the server and all its connections. */
  close(): Promise<void>;
  /** Sets the certificate for new connections. */
  setCertificate(keyPem: string, certPem: string): void;
  stats(): DirectServerStats;
}

/** The numbers since the server started. */
export interface DirectServerStats extends TicketCounts {
  /** Requests that were answered by the local server. */
  served: number;
  probes: number;
  notFound: number;
  rateLimited: number;
  lockedOut: number;
  ticketChecks: number;
  upstreamErrors: number;
  /** Connections that were closed before the TLS handshake. */
  refusedConnections: number;
  blockedAttemptsToday: number;
  blockedSources: number;
}

const DEFAULT_LIMITS: Readonly<DirectServerLimits> = {
  ratePerSec: 20,
  rateBurst: 60,
  perSourceSockets: 8,
  maxSockets: 64,
  handshakeTimeoutMs: 10_000,
  headersTimeoutMs: 5000,
  requestTimeoutMs: 10_000,
  idleTimeoutMs: 30_000,
  badTicketLimit: DEFAULT_OFFENDER_POLICY.limit,
  badTicketWindowMs: DEFAULT_OFFENDER_POLICY.windowMs,
  lockoutMs: DEFAULT_OFFENDER_POLICY.blockMs,
};
/** How many connections viewers behind one router may have together. Each browser opens up to 6. */
const MAX_VIEWER_SOCKETS = 24;
const DEADLINE_CHECK_MS = 1000;
const LOWEST_TLS = 'TLSv1.2';
const METHODS: readonly (string | undefined)[] = ['GET', 'HEAD', 'OPTIONS'];

const FORWARDED_HEADERS = [
  'range',
  'if-range',
  'if-none-match',
  'if-modified-since',
  'accept',
  'user-agent',
] as const;
const DROPPED_RESPONSE_HEADERS = [
  'connection',
  'keep-alive',
  'transfer-encoding',
  'access-control-allow-origin',
  'access-control-allow-methods',
  'access-control-allow-headers',
  'access-control-expose-headers',
];

/** Starts the server. Rejects with the system's error when the port cannot be opened. */
export async function startDirectServer(options: DirectServerOptions): Promise<DirectListener> {
  const listener = new Listener(options);
  await listener.listen();
  return listener;
}

class Listener implements DirectListener {
  port = 0;
  private readonly options: DirectServerOptions;
  private readonly limits: DirectServerLimits;
  private readonly server: Server;
  private readonly offenders: OffenderTracker;
  private readonly takeToken: (source: string, now: number) => boolean;
  private readonly checkTicket: TicketCheck;
  private readonly origins: readonly string[];
  /** The source of each open connection. */
  private readonly sockets = new Map<Socket, string>();
  /** The sources that have sent a valid ticket. They are deleted with their last connection. */
  private readonly viewers = new Set<string>();
  private readonly counters: Omit<DirectServerStats, 'blockedAttemptsToday' | 'blockedSources'> = {
    served: 0,
    probes: 0,
    notFound: 0,
    rateLimited: 0,
    lockedOut: 0,
    ticketChecks: 0,
    rejected: {},
    upstreamErrors: 0,
    refusedConnections: 0,
    binding: {},
  };

  constructor(options: DirectServerOptions) {
    this.options = options;
    const limits = { ...DEFAULT_LIMITS, ...options };
    this.limits = limits;
    this.offenders = new OffenderTracker({
      limit: limits.badTicketLimit,
      windowMs: limits.badTicketWindowMs,
      blockMs: limits.lockoutMs,
    });
    this.takeToken = createSourceBuckets(limits);
    this.checkTicket = createTicketCheck('direct', options.getCredentials, this.counters);
    this.origins = options.devOrigins ? [...PROD_ORIGINS, ...DEV_ORIGINS] : PROD_ORIGINS;
    this.server = createServer({
      key: options.keyPem,
      cert: options.certPem,
      minVersion: LOWEST_TLS,
      handshakeTimeout: limits.handshakeTimeoutMs,
      headersTimeout: limits.headersTimeoutMs,
      requestTimeout: limits.requestTimeoutMs,
      keepAliveTimeout: limits.idleTimeoutMs,
      connectionsCheckingInterval: Math.min(DEADLINE_CHECK_MS, limits.headersTimeoutMs),
      requireHostHeader: false, // otherwise Node.js answers such requests itself
    });
    this.server.setTimeout(limits.idleTimeoutMs);
    this.server.prependListener('connection', (socket: Socket) => this.admit(socket)); // runs before the TLS handshake
    this.server.on('clientError', (_error, socket) => socket.destroy()); // otherwise Node.js answers incomplete requests
    // Without a listener for the last two events, Node.js answers requests with an "Expect" header itself.
    for (const event of ['request', 'checkContinue', 'checkExpectation'])
      this.server.on(event, (req: IncomingMessage, res: ServerResponse) => {
        this.handle(req, res).catch((error: unknown) => {
          console.error('[direct] a request failed', error);
          res.destroy();
        });
      });
  }

  async listen(): Promise<void> {
    const bind = (host: string) =>
      once(this.server.listen({ port: this.options.port, host, ipv6Only: false }), 'listening').then(
        () => host,
      );
    const host = await bind('::').catch((error: unknown) => {
      if (!['EAFNOSUPPORT', 'EADDRNOTAVAIL'].includes(errorCode(error) ?? '')) throw error;
      return bind('0.0.0.0'); // this computer has no IPv6
    });
    this.port = (this.server.address() as AddressInfo).port;
    this.server.on('error', this.onError);
    this.server.on('close', this.onClose);
    console.log(`[direct] listening on https://[${host}]:${this.port}`);
  }

  async close(): Promise<void> {
    this.server.off('close', this.onClose);
    const closed = new Promise<void>((resolve) => this.server.close(() => resolve()));
    for (const socket of this.sockets.keys()) socket.destroy(); // otherwise idle connections delay the close for seconds
    await closed;
  }

  setCertificate(keyPem: string, certPem: string): void {
    this.server.setSecureContext({ key: keyPem, cert: certPem, minVersion: LOWEST_TLS });
  }

  stats(): DirectServerStats {
    const now = Date.now();
    return {
      ...structuredClone(this.counters),
      blockedAttemptsToday: this.offenders.attemptsToday(now),
      blockedSources: this.offenders.blockedCount(now),
    };
  }

  private readonly onError = (error: Error): void => {
    console.error(`[direct] listener failed: ${error.message}`);
    this.options.onFatal?.(error);
  };

  private readonly onClose = (): void => this.options.onFatal?.(new Error('listener closed unexpectedly'));

  /** Closes a new connection when its source is blocked, has too many connections or sends too many requests. */
  private admit(socket: Socket): void {
    const now = Date.now();
    const source = sourceKey(socket.remoteAddress);
    const isBlocked = this.offenders.blockedUntil(source, now) !== null;
    if (isBlocked) this.offenders.noteBlockedAttempt(now);
    const maxSockets = this.viewers.has(source) ? MAX_VIEWER_SOCKETS : this.limits.perSourceSockets;
    const isFull = this.socketsOf(source).length >= maxSockets;
    if (isBlocked || isFull || !this.takeToken(source, now) || !this.makeRoom()) {
      this.counters.refusedConnections += 1;
      socket.destroy();
      return;
    }
    this.sockets.set(socket, source);
    socket.once('close', () => {
      this.sockets.delete(socket);
      if (this.socketsOf(source).length === 0) this.viewers.delete(source);
    });
  }

  /**
   * Closes a connection if there are too many for a new one: the oldest of the source that has the most. Returns false
   * when all belong to viewers. Otherwise a few strangers with silent connections could keep viewers out.
   */
  private makeRoom(): boolean {
    if (this.sockets.size < this.limits.maxSockets) return true;
    const strangers = [...new Set(this.sockets.values())].filter((source) => !this.viewers.has(source));
    const [most = []] = strangers
      .map((source) => this.socketsOf(source))
      .sort((one, other) => other.length - one.length);
    const [oldest] = most;
    if (!oldest) return false;
    this.sockets.delete(oldest); // its `close` event comes later
    oldest.destroy();
    return true;
  }

  private socketsOf(source: string): Socket[] {
    return [...this.sockets].filter(([, other]) => other === source).map(([socket]) => socket);
  }

  private async handle(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const { counters } = this;
    const now = Date.now();
    const source = sourceKey(req.socket.remoteAddress);
    const blockedUntil = this.offenders.blockedUntil(source, now);
    if (blockedUntil !== null) {
      counters.lockedOut += 1;
      this.offenders.noteBlockedAttempt(now);
      return this.answer(res, 429, { 'retry-after': String(Math.ceil((blockedUntil - now) / 1000)) });
    }
    if (!this.takeToken(source, now)) {
      counters.rateLimited += 1;
      return this.answer(res, 429, { 'retry-after': '1' });
    }
    const target = readAwayTarget(req.url ?? '');
    if (target === null || !METHODS.includes(req.method)) {
      counters.notFound += 1;
      return this.answer(res, 404);
    }
    if (req.method === 'OPTIONS') return this.answer(res, 204); // browsers send preflight requests without a ticket
    if (target.kind === 'probe') return this.answerProbe(res, target.query.get('n'));
    counters.ticketChecks += 1;
    if (!this.hasValidTicket(req, target, source)) return this.answer(res, 401);
    this.viewers.add(source);
    this.options.onActivity?.();
    await this.forward(req, res, target);
  }

  /** Answers the backend's check. The dashboard sends no nonce: it only tests whether there is any answer. */
  private answerProbe(res: ServerResponse, nonce: string | null): void {
    this.counters.probes += 1;
    const { deviceKey } = this.options.getCredentials();
    if (!isValidProbeNonce(nonce)) this.answer(res, 400);
    else if (deviceKey === null) this.answer(res, 404);
    else
      this.answer(res, 200, { 'content-type': 'text/plain; charset=utf-8' }, probeAnswer(deviceKey, nonce));
  }

  /** Returns whether the request has a valid ticket. */
  private hasValidTicket(req: IncomingMessage, { query }: AwayTarget, source: string): boolean {
    const bearer = /^Bearer(?: (.*))?$/.exec(req.headers.authorization ?? '');
    const ticket = bearer ? bearer[1]?.trim() : query.get('dt'); // for players that cannot send headers
    if (!ticket) {
      countUnder(this.counters.rejected, 'missing');
      return false;
    }
    const peer = normaliseAddress(req.socket.remoteAddress) ?? 'unknown';
    const refusal = this.checkTicket(ticket, peer);
    if (refusal !== null) this.noteRefused(source, refusal, ticket, peer);
    return refusal === null;
  }

  private noteRefused(source: string, reason: string, ticket: string, peer: string): void {
    const exempt =
      isLocalAddress(peer) ||
      isHomeNetworkAddress(peer) || // such as a player with a global IPv6 address
      this.options.extraExemptAddresses?.().some((address) => normaliseAddress(address) === peer) === true;
    if (!this.offenders.noteRefused(source, reason, ticket, Date.now(), exempt).newlyBlocked) return;
    const { badTicketLimit, badTicketWindowMs, lockoutMs } = this.limits;
    console.warn(
      `[direct] ${source} presented ${badTicketLimit} refused tickets in ${badTicketWindowMs / 60_000} min (last: ${reason}) — blocked for ${lockoutMs / 60_000} min`,
    );
    this.options.onBlocked?.();
  }

  private async forward(
    req: IncomingMessage,
    res: ServerResponse,
    { path, query }: AwayTarget,
  ): Promise<void> {
    const passedOn = forwardableStreamQuery(query);
    const target = passedOn === '' ? path : `${path}?${passedOn}`;
    const headers: Record<string, string> = {};
    for (const name of FORWARDED_HEADERS) {
      const value = firstHeader(req, name);
      if (value !== undefined) headers[name] = value;
    }
    const viewer = new AbortController();
    const cancel = () => viewer.abort();
    // The response does not report a disconnect while the viewer's earlier requests are still being answered.
    req.socket.setMaxListeners(0).once('close', cancel);
    try {
      const request = { method: req.method ?? 'GET', path: target, headers };
      const answer = await askLocalServer('direct', request, viewer.signal);
      // When the local server breaks off, `pipeline` closes the viewer's connection, too. That is not the viewer's doing.
      answer.once('error', () => req.socket.off('close', cancel));
      this.counters.served += 1;
      const passedBack = Object.entries(answer.headers).filter(
        ([name]) => !DROPPED_RESPONSE_HEADERS.includes(name),
      );
      res.writeHead(answer.statusCode ?? 502, {
        ...Object.fromEntries(passedBack),
        ...this.corsHeaders(req),
      });
      answer.on('data', () => this.options.onActivity?.()); // a download can take hours
      await pipeline(answer, res);
    } catch (error) {
      if (viewer.signal.aborted) return;
      this.counters.upstreamErrors += 1;
      console.warn(`[direct] loopback forward ${target} failed: ${errorText(error)}`);
      if (res.headersSent) res.destroy();
      else this.answer(res, 502);
    } finally {
      req.socket.off('close', cancel);
    }
  }

  private answer(res: ServerResponse, status: number, headers: OutgoingHttpHeaders = {}, body = ''): void {
    res.writeHead(status, {
      ...this.corsHeaders(res.req),
      'cache-control': 'no-store',
      'content-length': Buffer.byteLength(body),
      ...headers,
    });
    res.end(body);
  }

  private corsHeaders({ headers: { origin } }: IncomingMessage): OutgoingHttpHeaders {
    if (origin === undefined || !this.origins.includes(origin)) return { vary: 'Origin' };
    return {
      vary: 'Origin',
      'access-control-allow-origin': origin,
      'access-control-allow-methods': 'GET, HEAD, OPTIONS',
      'access-control-allow-headers': 'Authorization, Range',
      'access-control-expose-headers': 'Content-Length, Content-Range',
      'access-control-max-age': '600',
    };
  }
}
