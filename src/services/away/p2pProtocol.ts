/**
 * The protocol "p2p/1" between a player away from home and this agent: the messages on their WebRTC data channel, and the
 * offer that sets up the connection.
 */

import type { JsonRecord } from '../../util/records.js';
import { isRecord } from '../../util/records.js';

export const P2P_PROTOCOL = 'p2p/1';
export const P2P_CHANNEL_LABEL = 'korva';
/** The default of RFC 8841, which all players support. */
export const P2P_MAX_MESSAGE_BYTES = 65_536;
/** The length of the request id at the start of every chunk. */
export const P2P_CHUNK_HEADER_BYTES = 4;
export const P2P_DEFAULT_CHUNK_BYTES = P2P_MAX_MESSAGE_BYTES - P2P_CHUNK_HEADER_BYTES;

const MAX_ID = 2 ** 31 - 1;
const MAX_PATH_CHARS = 2048;
const MAX_TICKET_CHARS = 4096;
const MAX_CLIENT_FRAME_CHARS = MAX_PATH_CHARS + MAX_TICKET_CHARS + 256;
const MAX_OFFER_CHARS = 20_000;
const MAX_ICE_SERVERS = 4;

/** The request headers that a player may send, with their allowed values. */
const P2P_REQUEST_HEADERS: ReadonlyMap<string, RegExp> = new Map([
  ['range', /^bytes=(?:\d{1,15}-\d{0,15}|-\d{1,15})$/],
]);
/** The response headers that are sent to the player. */
export const P2P_RESPONSE_HEADERS = [
  'content-type',
  'content-length',
  'content-range',
  'accept-ranges',
  'cache-control',
] as const;

export interface RequestFrame {
  t: 'req';
  id: number;
  m: 'GET' | 'HEAD';
  /** Path and query. */
  p: string;
  h: Record<string, string>;
  /** The viewer's ticket. */
  tk: string;
}
/** Cancels a request. The agent then sends nothing more for it. */
export interface CancelFrame {
  t: 'cancel';
  id: number;
}
export type ClientFrame = RequestFrame | CancelFrame;

/** The status and headers of a response. Its body follows in chunks. */
export interface HeadFrame {
  t: 'head';
  id: number;
  s: number;
  h: Record<string, string>;
}
/** Ends a response. `n` is the length of its body. */
export interface EndFrame {
  t: 'end';
  id: number;
  n: number;
}
/** Reports that a request has failed, before or after its head was sent. */
export interface ErrorFrame {
  t: 'err';
  id: number;
  s: number;
  e: string;
}
export type AgentFrame = HeadFrame | EndFrame | ErrorFrame;

/** Parses a player's message. Returns null if it is not a valid frame. */
export function parseClientFrame(text: string): ClientFrame | null {
  if (text.length > MAX_CLIENT_FRAME_CHARS) return null;
  const frame = parseFrame(text);
  if (frame === null) return null;
  const { t, id, p, tk, m = 'GET', h } = frame;
  if (t === 'cancel') return { t, id };
  if (t !== 'req' || (m !== 'GET' && m !== 'HEAD')) return null;
  if (!isText(p, MAX_PATH_CHARS) || !isText(tk, MAX_TICKET_CHARS)) return null;
  const headers = readHeaders(h ?? {});
  return headers && { t, id, m, p, h: headers, tk };
}

/** Parses the agent's message, for players in tests. Returns null if it is not a valid frame. */
export function parseAgentFrame(text: string): AgentFrame | null {
  const frame = parseFrame(text);
  if (frame === null) return null;
  const { t, id, s, h, n, e } = frame;
  if (t === 'end' && typeof n === 'number') return { t, id, n };
  if (typeof s !== 'number') return null;
  if (t === 'err') return { t, id, s, e: typeof e === 'string' ? e : '' };
  if (t !== 'head' || !isRecord(h)) return null;
  const headers = Object.entries(h).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  return { t, id, s, h: Object.fromEntries(headers) };
}

export function encodeChunk(id: number, payload: Uint8Array): Buffer {
  const message = Buffer.allocUnsafe(P2P_CHUNK_HEADER_BYTES + payload.length);
  message.writeUInt32BE(id);
  message.set(payload, P2P_CHUNK_HEADER_BYTES);
  return message;
}

/** Parses a chunk, for players in tests. */
export function decodeChunk(message: Buffer): { id: number; payload: Buffer } | null {
  if (message.length < P2P_CHUNK_HEADER_BYTES) return null;
  const id = message.readUInt32BE();
  return isId(id) ? { id, payload: message.subarray(P2P_CHUNK_HEADER_BYTES) } : null;
}

export type OfferVerdict =
  | { ok: true; sdp: string }
  | { ok: false; reason: 'empty' | 'too_large' | 'not_sdp' | 'not_datachannel_only' };

/** Accepts only offers of a single data channel. Removes their TCP candidates. */
export function sanitizeOffer(offer: unknown): OfferVerdict {
  if (typeof offer !== 'string' || offer === '') return { ok: false, reason: 'empty' };
  if (offer.length > MAX_OFFER_CHARS) return { ok: false, reason: 'too_large' };
  if (!offer.startsWith('v=0')) return { ok: false, reason: 'not_sdp' };
  const lines = offer.split(/\r?\n/);
  const [media = '', ...more] = lines.filter((line) => line.startsWith('m='));
  if (more.length > 0 || !/^m=application \d+ (?:UDP\/)?DTLS\/SCTP webrtc-datachannel/.test(media))
    return { ok: false, reason: 'not_datachannel_only' };
  const kept = lines.filter((line) => !/^a=candidate:.* tcp /i.test(line));
  return { ok: true, sdp: kept.join('\r\n') };
}

/** Returns the valid STUN servers in an offer, or null when there are none. */
export function sanitizeIceServers(servers: unknown): string[] | null {
  if (!Array.isArray(servers)) return null;
  const usable = servers
    .filter((server) => typeof server === 'string')
    .filter((server) => /^stun:[A-Za-z0-9.-]{1,253}(?::\d{1,5})?$/.test(server));
  return usable.length > 0 ? usable.slice(0, MAX_ICE_SERVERS) : null;
}

/** Returns the viewer's id in an offer, or null when it is missing or invalid. */
export function sanitizeGroup(group: unknown): string | null {
  return typeof group === 'string' && /^[\w-]{8,64}$/.test(group) ? group : null;
}

function parseFrame(text: string): (JsonRecord & { id: number }) | null {
  try {
    const frame: unknown = JSON.parse(text);
    return isRecord(frame) && isId(frame.id) ? { ...frame, id: frame.id } : null;
  } catch {
    return null;
  }
}

/** Leaves out unknown headers. Returns null if a known header has an invalid value. */
function readHeaders(headers: unknown): Record<string, string> | null {
  if (!isRecord(headers)) return null;
  const accepted: Record<string, string> = {};
  for (const [key, value] of Object.entries(headers)) {
    const name = key.toLowerCase();
    const form = P2P_REQUEST_HEADERS.get(name);
    if (form === undefined) continue;
    if (typeof value !== 'string' || !form.test(value)) return null;
    accepted[name] = value;
  }
  return accepted;
}

function isId(id: unknown): id is number {
  return typeof id === 'number' && Number.isInteger(id) && id >= 1 && id <= MAX_ID;
}

function isText(value: unknown, maxChars: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxChars;
}
