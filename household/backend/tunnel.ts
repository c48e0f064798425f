/** The backend's end of the agents' tunnels: one socket an account, a newer one closes the older. */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { encodeHelloAck } from '../../src/services/link/tunnelV2.js';
import type { JsonRecord } from '../../src/services/util/records.js';
import type { FarEnd } from './farEnd.js';
import { serveFarEnd } from './farEnd.js';
import type { Router } from './router.js';
import type { SessionState } from './session.js';

export interface TunnelState {
  /** What became of every upgrade that an agent asked for, oldest first. */
  readonly dials: { account: string | null; credential: string | null; atMs: number }[];
  /** The sockets that were taken, oldest first; closed ones too. */
  readonly sockets: FarEnd[];
  /** In place of taking the next upgrades: an HTTP status, or no word at all. */
  refuseUpgrade: number | 'silent' | null;
  /** Takes the next sockets and closes them at once. */
  refuseSocket: { code: number; reason: string } | null;
  /** Fields added to the `hello_ack`; null for a backend that never sends one. */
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
