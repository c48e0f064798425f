/**
 * Encodes and decodes the tunnel protocol, version 2: JSON messages, and binary frames for the bytes of a response. Used
 * by both ends. The decoders return null for invalid data instead of throwing.
 */
import type { JsonRecord } from '../../util/records.js';
import { isRecord } from '../../util/records.js';

export const TUNNEL_PROTOCOL_VERSION = 2;

export const CHUNK_MAGIC = Buffer.from('TVK2', 'latin1');
export const CHUNK_FRAME_VERSION = 1;
/**
 * The header has these fields: magic (4 bytes), version, flags, two reserved bytes, request id (16). The payload
 * follows.
 */
export const CHUNK_HEADER_SIZE = 24;
export const CHUNK_FLAG_FINAL = 0x01;
export const CHUNK_FLAG_ERROR = 0x02;

export const DEFAULT_CHUNK_SIZE = 65_536;
export const MAX_CHUNK_SIZE = 262_144;
/** How many chunks of one request may be sent before an `ack` arrives. */
export const DEFAULT_SERVER_WINDOW = 16;

export const ALLOWED_METHODS = ['GET', 'HEAD'] as const;
export const ERROR_CODES = [
  'agent_local_unreachable',
  'agent_local_4xx',
  'agent_local_5xx',
  'unsupported_method',
  'cancelled',
  'internal',
] as const;

export type Method = (typeof ALLOWED_METHODS)[number];
export type ErrorCode = (typeof ERROR_CODES)[number];
export type HeaderMap = Record<string, string>;

export type TunnelV2Message =
  | { type: 'hello'; tunnelVersion: number; agentBuild: string }
  | {
      type: 'hello_ack';
      tunnelVersion: number;
      serverChunkSize: number;
      serverWindow: number;
      /** Missing when the backend has no setting for it. */
      hlsCachedPlaylistEnabled?: boolean;
      remoteLimitsEnabled: boolean;
    }
  | { type: 'stream_request_v2'; requestId: string; method: Method; path: string; headers: HeaderMap }
  | { type: 'stream_response_head'; requestId: string; status: number; headers: HeaderMap }
  | { type: 'stream_response_end'; requestId: string; totalBytes: number }
  | { type: 'stream_response_error'; requestId: string; code: ErrorCode; message: string }
  | { type: 'ack'; requestId: string; bytesConsumed: number }
  | { type: 'cancel'; requestId: string };

export interface ChunkFrame {
  requestId: string;
  flags: number;
  /** A part of the received buffer, not a copy. */
  payload: Buffer;
}

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

export function isUuid(text: string): boolean {
  return UUID.test(text);
}

export function uuidToBytes(text: string): Buffer {
  if (!isUuid(text)) throw new Error(`tunnelV2: invalid UUID "${text}"`);
  return Buffer.from(text.replaceAll('-', ''), 'hex');
}

export function bytesToUuid(bytes: Buffer, offset = 0): string {
  if (bytes.length < offset + 16) throw new Error('tunnelV2: buffer too short to hold a UUID');
  const digits = bytes.toString('hex', offset, offset + 16);
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

export function encodeChunkFrame(
  requestId: string,
  payload: Uint8Array,
  { final = false, error = false } = {},
): Buffer {
  if (payload.length > MAX_CHUNK_SIZE)
    throw new Error(`tunnelV2: chunk payload ${payload.length} exceeds MAX_CHUNK_SIZE ${MAX_CHUNK_SIZE}`);
  const id = uuidToBytes(requestId);
  const frame = Buffer.allocUnsafe(CHUNK_HEADER_SIZE + payload.length);
  frame.set(CHUNK_MAGIC, 0);
  frame[4] = CHUNK_FRAME_VERSION;
  frame[5] = (final ? CHUNK_FLAG_FINAL : 0) | (error ? CHUNK_FLAG_ERROR : 0);
  frame.writeUInt16BE(0, 6);
  frame.set(id, 8);
  frame.set(payload, CHUNK_HEADER_SIZE);
  return frame;
}

export function decodeChunkFrame(bytes: Buffer): ChunkFrame | null {
  if (bytes.length < CHUNK_HEADER_SIZE) return null;
  if (!bytes.subarray(0, 4).equals(CHUNK_MAGIC) || bytes[4] !== CHUNK_FRAME_VERSION) return null;
  return {
    requestId: bytesToUuid(bytes, 8),
    flags: bytes.readUInt8(5),
    payload: bytes.subarray(CHUNK_HEADER_SIZE),
  };
}

/** Splits a buffer into parts without copying. Returns an empty list for an empty buffer. */
export function splitIntoChunks(bytes: Buffer, chunkSize: number): Buffer[] {
  if (!(chunkSize > 0 && chunkSize <= MAX_CHUNK_SIZE))
    throw new Error(`tunnelV2: invalid chunkSize ${chunkSize}`);
  const chunks: Buffer[] = [];
  for (let at = 0; at < bytes.length; at += chunkSize) chunks.push(bytes.subarray(at, at + chunkSize));
  return chunks;
}

export function encodeHello(agentBuild: string): string {
  return encode({ type: 'hello', tunnelVersion: TUNNEL_PROTOCOL_VERSION, agentBuild });
}

export function encodeHelloAck(
  serverChunkSize = DEFAULT_CHUNK_SIZE,
  serverWindow = DEFAULT_SERVER_WINDOW,
): string {
  return JSON.stringify({
    type: 'hello_ack',
    tunnelVersion: TUNNEL_PROTOCOL_VERSION,
    serverChunkSize,
    serverWindow,
  });
}

export function encodeStreamRequestV2(
  requestId: string,
  method: string,
  path: string,
  headers: HeaderMap,
): string {
  if (!isAllowedMethod(method)) throw new Error(`tunnelV2: method "${method}" not in ALLOWED_METHODS`);
  return encode({ type: 'stream_request_v2', requestId, method, path, headers: lowercaseHeaders(headers) });
}

export function encodeStreamResponseHead(requestId: string, status: number, headers: HeaderMap): string {
  return encode({ type: 'stream_response_head', requestId, status, headers: lowercaseHeaders(headers) });
}

export function encodeStreamResponseEnd(requestId: string, totalBytes: number): string {
  return encode({ type: 'stream_response_end', requestId, totalBytes });
}

export function encodeStreamResponseError(requestId: string, code: ErrorCode, message: string): string {
  return encode({ type: 'stream_response_error', requestId, code, message });
}

export function encodeAck(requestId: string, bytesConsumed: number): string {
  return encode({ type: 'ack', requestId, bytesConsumed });
}

export function encodeCancel(requestId: string): string {
  return encode({ type: 'cancel', requestId });
}

export function decodeTunnelV2Message(text: string): TunnelV2Message | null {
  try {
    const message: unknown = JSON.parse(text);
    return isRecord(message) ? decodeRecord(message) : null;
  } catch {
    return null;
  }
}

export function isAllowedMethod(method: unknown): method is Method {
  return ALLOWED_METHODS.some((allowed) => allowed === method);
}

/** If two names differ only in case, the later one is kept. */
export function lowercaseHeaders(headers: HeaderMap): HeaderMap {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}

function encode(message: TunnelV2Message): string {
  return JSON.stringify(message);
}

function decodeRecord(message: JsonRecord): TunnelV2Message | null {
  const { type } = message;
  if (type === 'hello' || type === 'hello_ack') return decodeGreeting(type, message);
  const { requestId, method, path, status, totalBytes, code, message: cause, bytesConsumed } = message;
  if (!isText(requestId)) return null;
  const headers = isHeaderMap(message.headers) ? lowercaseHeaders(message.headers) : null;
  switch (type) {
    case 'stream_request_v2':
      return isAllowedMethod(method) && isText(path) && headers
        ? { type, requestId, method, path, headers }
        : null;
    case 'stream_response_head':
      return isNumber(status) && headers ? { type, requestId, status, headers } : null;
    case 'stream_response_end':
      return isNumber(totalBytes) ? { type, requestId, totalBytes } : null;
    case 'stream_response_error':
      return isText(code) && isText(cause)
        ? {
            type,
            requestId,
            code: ERROR_CODES.find((known) => known === code) ?? 'internal',
            message: cause,
          }
        : null;
    case 'ack':
      return isNumber(bytesConsumed) ? { type, requestId, bytesConsumed } : null;
    case 'cancel':
      return { type, requestId };
    default:
      return null;
  }
}

function decodeGreeting(type: 'hello' | 'hello_ack', message: JsonRecord): TunnelV2Message | null {
  const { tunnelVersion, agentBuild, serverChunkSize, serverWindow, hlsCachedPlaylistEnabled } = message;
  if (!isNumber(tunnelVersion)) return null;
  if (type === 'hello') return isText(agentBuild) ? { type, tunnelVersion, agentBuild } : null;
  return {
    type,
    tunnelVersion,
    serverChunkSize: isNumber(serverChunkSize) ? serverChunkSize : DEFAULT_CHUNK_SIZE,
    serverWindow: isNumber(serverWindow) ? serverWindow : DEFAULT_SERVER_WINDOW,
    ...(typeof hlsCachedPlaylistEnabled === 'boolean' && { hlsCachedPlaylistEnabled }),
    remoteLimitsEnabled: message.remoteLimitsEnabled === true,
  };
}

function isHeaderMap(value: unknown): value is HeaderMap {
  return isRecord(value) && Object.values(value).every(isText);
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number';
}
