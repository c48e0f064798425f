/**
 * A simulated relay. Agents connect to it with a ticket of the backend, and it forwards the requests of viewers to
 * them.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { WebSocketServer } from 'ws';
import { encodeHelloAck } from '../../src/services/link/tunnelV2.js';
import type { JsonRecord } from '../../src/util/records.js';
import type { FarEnd } from '../backend/farEnd.js';
import { serveFarEnd } from '../backend/farEnd.js';
import type { Router } from '../backend/router.js';
import { startRouter } from '../backend/router.js';

export interface Relay extends Router {
  /** Returns a ticket, as the backend issues it for an agent. */
  issueTicket(account: string, recorder: string): string;
  /** All tickets with which agents tried to connect, oldest first. */
  readonly presented: string[];
  /** All accepted sockets, oldest first, including closed ones. */
  readonly sockets: FarEnd[];
  /** Fields that replace the real ones in the answer of `/health`. */
  health: JsonRecord;
  /** If set, the next connection attempts get this HTTP status, or no answer. */
  refuseUpgrade: number | 'silent' | null;
}

export async function startRelay(): Promise<Relay> {
  const router = await startRouter();
  const key = randomBytes(32);
  const sign = (payload: string) => createHmac('sha256', key).update(payload).digest('base64url');
  const isOurs = (ticket: string) => {
    const [version, payload = '', signature] = ticket.split('.');
    return version === 'v1' && signature === sign(payload);
  };

  const relay: Relay = Object.assign(router, {
    presented: [],
    sockets: [],
    health: {},
    refuseUpgrade: null,
    issueTicket(account: string, recorder: string) {
      const payload = { u: account, d: recorder, jti: randomBytes(8).toString('hex') };
      const encoded = Buffer.from(JSON.stringify(payload)).toString('base64url');
      return `v1.${encoded}.${sign(encoded)}`;
    },
  });
  const attachments = () => relay.sockets.filter(({ socket }) => socket.readyState === socket.OPEN).length;
  relay.route('GET /health', () => ({ body: { ok: true, attachments: attachments(), ...relay.health } }), {
    open: true,
  });

  const server = new WebSocketServer({
    server: relay.server,
    path: '/attach',
    verifyClient({ req }, decide) {
      const ticket = req.headers.authorization?.replace('Bearer ', '') ?? '';
      relay.presented.push(ticket);
      if (relay.refuseUpgrade === 'silent')
        return void req.socket.resume().once('end', () => req.socket.destroy());
      const status = relay.refuseUpgrade ?? (isOurs(ticket) ? null : 401);
      if (status === null) decide(true);
      else decide(false, status);
    },
  });
  server.on('connection', (socket) => {
    const farEnd = serveFarEnd(socket);
    relay.sockets.push(farEnd);
    socket.once('message', () => socket.send(encodeHelloAck()));
  });
  return relay;
}
