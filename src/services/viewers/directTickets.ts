/** Checks the tickets of viewers away from home. The backend issues them. */
import { createHash, createHmac, timingSafeEqual } from 'node:crypto';
import { isRecord, textOrNull } from '../../util/records.js';
import type { BindingKind, BindingMode } from './directAddressBinding.js';
import { checkAddressBinding, localBindSwitch } from './directAddressBinding.js';

export interface TicketPayload {
  /** The viewer's user id. */
  u: string;
  /** The id of the agent for which the ticket is valid. */
  d: string;
  s: 'direct';
  /** When the ticket expires, in seconds since 1970. */
  e: number;
  /** The viewer's IPv4 and IPv6 address when the ticket was issued. */
  a?: string;
  a6?: string;
  am?: BindingMode;
}

export type TicketRefusal =
  'no_key' | 'malformed' | 'bad_signature' | 'wrong_device' | 'wrong_scope' | 'expired' | 'wrong_address';

export type TicketVerdict =
  | { ok: true; payload: TicketPayload; binding: BindingKind }
  | { ok: false; reason: TicketRefusal; binding?: 'mismatch' };

/** How long a ticket is accepted after its expiry, because clocks differ. */
export const DIRECT_TICKET_SKEW_SECONDS = 30;
const MAX_TICKET_LENGTH = 4096;
const VERSION = 'v1';
const KEY_BYTES = 32;
/** Starts every signed probe answer, so that it cannot be used as the signature of a ticket, which begins with "{". */
const PROBE_PREFIX = 'probe:';

/** Checks a ticket. Never throws. Do not send the reason to the caller, who could use it to forge a ticket. */
export function verifyDirectTicket(
  raw: unknown,
  deviceKey: Uint8Array | null | undefined,
  deviceId: string | null | undefined,
  nowSeconds = Math.floor(Date.now() / 1000),
  options: { peerAddress?: string } = {},
): TicketVerdict {
  const refused = (reason: TicketRefusal): TicketVerdict => ({ ok: false, reason });
  if (deviceKey?.length !== KEY_BYTES || !deviceId) return refused('no_key');
  if (typeof raw !== 'string' || raw.length > MAX_TICKET_LENGTH) return refused('malformed');
  const [version, encodedPayload, encodedSignature, ...more] = raw.split('.');
  if (version !== VERSION || !encodedPayload || !encodedSignature || more.length > 0)
    return refused('malformed');
  const bytes = Buffer.from(encodedPayload, 'base64url');
  if (bytes.length === 0) return refused('malformed');
  // Check the signature before reading the payload.
  if (!isSignedWith(deviceKey, bytes, Buffer.from(encodedSignature, 'base64url')))
    return refused('bad_signature');

  const claims = parseJson(bytes);
  if (!isRecord(claims)) return refused('malformed');
  const { s, e, a, a6, am } = claims;
  const user = textOrNull(claims.u);
  const device = textOrNull(claims.d);
  if (user === null || device === null || typeof s !== 'string' || !isFiniteNumber(e))
    return refused('malformed');
  if (device !== deviceId) return refused('wrong_device');
  if (s !== 'direct') return refused('wrong_scope');
  if (e + DIRECT_TICKET_SKEW_SECONDS <= nowSeconds) return refused('expired');
  if (!isTextOrAbsent(a) || !isTextOrAbsent(a6)) return refused('malformed');

  const payload: TicketPayload = { u: user, d: device, s, e };
  if (a !== undefined) payload.a = a;
  if (a6 !== undefined) payload.a6 = a6;
  if (am === 'log' || am === 'enforce') payload.am = am;
  const binding = checkAddressBinding(a, options.peerAddress, payload.am, localBindSwitch(), a6);
  if (!binding.ok) return { ok: false, reason: 'wrong_address', binding: 'mismatch' };
  return { ok: true, payload, binding: binding.kind };
}

/** Returns the key from a heartbeat reply, or null unless it is 32 bytes in base64url. */
export function decodeDeviceKey(raw: unknown): Buffer | null {
  if (typeof raw !== 'string' || !/^[\w-]{43}=?$/.test(raw)) return null;
  return Buffer.from(raw, 'base64url');
}

/** Returns whether a nonce has the allowed form. Others are not signed, so that callers cannot choose the signed text. */
export function isValidProbeNonce(nonce: unknown): nonce is string {
  return typeof nonce === 'string' && /^[\w-]{16,128}$/.test(nonce);
}

/** Returns the answer that proves to the backend that it has reached this agent. */
export function probeAnswer(deviceKey: Uint8Array, nonce: string): string {
  return createHmac('sha256', deviceKey).update(`${PROBE_PREFIX}${nonce}`).digest('hex');
}

/** Compares digests, because they always have the same length. */
function isSignedWith(key: Uint8Array, bytes: Buffer, signature: Buffer): boolean {
  const digest = (data: Buffer) => createHash('sha256').update(data).digest();
  return timingSafeEqual(digest(signature), digest(createHmac('sha256', key).update(bytes).digest()));
}

function parseJson(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    return undefined;
  }
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

const isTextOrAbsent = (value: unknown): value is string | undefined =>
  value === undefined || typeof value === 'string';
