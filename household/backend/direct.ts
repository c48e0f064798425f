/** The backend's part of direct access: it enables it for an agent, and issues tickets for viewers. */
import { createHmac, randomBytes } from 'node:crypto';
import type { JsonRecord } from '../../src/util/records.js';
import type { Authority } from '../authority/authority.js';
import type { Answer, BackendRequest, Router } from './router.js';

export interface DirectState {
  readonly deviceKey: Buffer;
  readonly deviceId: string;
  /** The certificate authority for the recorders' names. The backend publishes TXT records at its name server. */
  authority: Authority | null;
  /** The `direct` member of every heartbeat reply. Undefined leaves it out. */
  reply: JsonRecord | null | undefined;
  /** Enables direct access from the next heartbeat on. `more` adds members to the reply, or replaces them. */
  arm(more?: JsonRecord): void;
  /** Returns a ticket that is valid for an hour. `more` adds claims, or replaces them. */
  ticket(more?: JsonRecord): string;
}

export function createDirect(): DirectState {
  const state: DirectState = {
    deviceKey: randomBytes(32),
    deviceId: 'recorder-1',
    authority: null,
    reply: undefined,
    arm(more = {}) {
      const { deviceKey, deviceId } = state;
      state.reply = {
        armed: true,
        deviceKey: deviceKey.toString('base64url'),
        deviceId,
        status: 'on',
        ...more,
      };
    },
    ticket(more = {}) {
      const expiry = Math.floor(Date.now() / 1000) + 3600;
      return mintTicket(state.deviceKey, { u: 'viewer', d: state.deviceId, s: 'direct', e: expiry, ...more });
    },
  };
  return state;
}

export function addAcmeRoutes(router: Router, direct: DirectState): void {
  const change = async (
    { headers, body }: BackendRequest,
    act: (authority: Authority, name: string) => Promise<void>,
  ): Promise<Answer> => {
    if (headers['x-agent-credential'] === undefined) return { status: 403, body: { error: 'no recorder' } };
    if (direct.authority === null) return { status: 503, body: { error: 'no authority' } };
    await act(direct.authority, String(body.name));
    return { status: 204 };
  };
  const route = '/api/agent/direct/acme-challenge';
  router.route(`POST ${route}`, (request) =>
    change(request, (authority, name) => authority.publishTxt(name, String(request.body.value))),
  );
  router.route(`DELETE ${route}`, (request) =>
    change(request, (authority, name) => authority.removeTxt(name)),
  );
}

export function mintTicket(deviceKey: Buffer, payload: unknown): string {
  const bytes = Buffer.from(JSON.stringify(payload));
  const signature = createHmac('sha256', deviceKey).update(bytes);
  return `v1.${bytes.toString('base64url')}.${signature.digest('base64url')}`;
}
