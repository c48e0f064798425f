/** The backend's end of the tunnels. Each account has one socket, and a new one closes the old one. */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { encodeHelloAck } from '../../src/services/link/tunnelV2.js';
import type { JsonRecord } from '../../src/util/records.js';
import type { FarEnd } from './farEnd.js';
import { serveFarEnd } from './farEnd.js';
import type { Router } from './router.js';
import type { SessionState } from './session.js';

export interface TunnelState {
  /** All connection attempts of agents, oldest first. */
  readonly dials: { account: string | null; credential: string | null; atMs: number }[];
  /** All accepted sockets, oldest first, including closed ones. */
  readonly sockets: FarEnd[];
  /** If set, the next connection attempts get this HTTP status, or no answer. */
  refuseUpgrade: number | 'silent' | null;
  /** If set, the next sockets are accepted and closed immediately. */
  refuseSocket: { code: number; reason: string } | null;
  /** Fields that are added to the `hello_ack`. With null, none is sent. */
  helloAck: JsonRecord | null;
}

const PATH = '/agent/tunnel';

export function addTunnelRoute(router: Router, session: SessionState): TunnelState {
  const state: TunnelState = {
    dials: [],
    sockets: [],
    refuseUpgrade: null,
    refuseSocket: null,
    helloAck: { hlsCachedPlaylistEnabled: true },
  };
  const server = new WebSocketServer({ noServer: true });
  const current = new Map<string, FarEnd>();

  router.server.on('upgrade', (request: IncomingMessage, connection: Duplex, head: Buffer) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://backend');
    if (pathname !== PATH) return;
    connection.on('error', () => {});
    const account = router.accountOf(searchParams.get('token') ?? '');
    const credential = request.headers['x-agent-credential']?.toString() ?? null;
    state.dials.push({ account, credential, atMs: Date.now() });
    if (state.refuseUpgrade === 'silent') return void connection.resume().on('end', () => connection.end());
    if (state.refuseUpgrade !== null)
      return void connection.end(`HTTP/1.1 ${state.refuseUpgrade} Refused\r\nConnection: close\r\n\r\n`);

    server.handleUpgrade(request, connection, head, (socket) => {
      const farEnd = serveFarEnd(socket);
      state.sockets.push(farEnd);
      if (state.refuseSocket) return socket.close(state.refuseSocket.code, state.refuseSocket.reason);
      if (credential !== null && !session.credentials.has(credential))
        return socket.close(1008, 'Invalid recorder credential');
      if (account === null) return socket.close(1008, 'Invalid token');
      current.get(account)?.socket.close(1000, 'replaced');
      current.set(account, farEnd);
      socket.once('message', () => {
        if (state.helloAck) farEnd.send({ ...JSON.parse(encodeHelloAck()), ...state.helloAck });
      });
    });
  });
  return state;
}
