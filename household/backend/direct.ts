/** The backend's side of direct access: it lets viewers in at a recorder, and issues their tickets. */
import { createHmac, randomBytes } from 'node:crypto';
import type { JsonRecord } from '../../src/services/util/records.js';

export interface DirectState {
  readonly deviceKey: Buffer;
  readonly deviceId: string;
  /** The `direct` member of every heartbeat reply; undefined leaves it out. */
  reply: JsonRecord | null | undefined;
  /** From the next heartbeat on the recorder lets viewers in. `more` adds members to the reply, or replaces them. */
  arm(more?: JsonRecord): void;
  /** A ticket for the armed recorder, good for an hour. `more` adds claims, or replaces them. */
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
