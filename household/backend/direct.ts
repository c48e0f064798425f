/** The backend's part of direct access: it enables it for an agent, and issues tickets for viewers. */
import { createHmac, randomBytes } from 'node:crypto';
import type { JsonRecord } from '../../src/services/util/records.js';

export interface DirectState {
  readonly deviceKey: Buffer;
  readonly deviceId: string;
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

export function mintTicket(deviceKey: Buffer, payload: unknown): string {
  const bytes = Buffer.from(JSON.stringify(payload));
  const signature = createHmac('sha256', deviceKey).update(bytes);
  return `v1.${bytes.toString('base64url')}.${signature.digest('base64url')}`;
}
