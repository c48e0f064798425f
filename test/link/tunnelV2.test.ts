/*
 * Checks the tunnel's wire format on plain bytes and strings, without a connection: binary frames
 * that carry pieces of a body, and JSON messages for everything around them. The two directions
 * treat bad input differently. In the cases here, encoders throw, because the mistake lies with
 * the caller, while decoders return null, so that a bad frame from the other side raises no
 * exception.
 */
import { describe, expect, test } from 'vitest';
import {
  bytesToUuid,
  decodeChunkFrame,
  decodeTunnelV2Message,
  encodeChunkFrame,
  encodeHelloAck,
  encodeStreamRequestV2,
  encodeStreamResponseHead,
  MAX_CHUNK_SIZE,
  splitIntoChunks,
  uuidToBytes,
} from '../../src/services/link/tunnelV2.js';

const ID = '00112233-4455-6677-8899-aabbccddeeff';

test('encodes and decodes a chunk frame', () => {
  const frame = encodeChunkFrame(ID.toUpperCase(), Buffer.from('body'), { error: true });
  // The flags sit in byte 5, where an error alone gives 2. The id fills bytes 8 to 23 and the
  // payload starts at 24. Its bytes carry no case, so the id comes back in lower case.
  expect(frame.toString('hex')).toBe(
    `54564b3201020000${ID.replaceAll('-', '')}${Buffer.from('body').toString('hex')}`,
  );
  expect(decodeChunkFrame(frame)).toEqual({ requestId: ID, flags: 2, payload: Buffer.from('body') });

  const odd = Buffer.from(frame.subarray(0, 24));
  // Overwrites bytes 5 to 7: unknown flag bits are passed on as they are, and the two bytes after
  // them are ignored. A bare header of 24 bytes is a valid frame with an empty payload.
  odd.set([0xf4, 9, 9], 5);
  expect(decodeChunkFrame(odd)).toEqual({ requestId: ID, flags: 0xf4, payload: Buffer.alloc(0) });
});

test('returns null for invalid frames, and throws for payloads and ids that cannot be encoded', () => {
  const frame = encodeChunkFrame(ID, Buffer.alloc(MAX_CHUNK_SIZE));
  expect(decodeChunkFrame(frame.subarray(0, 23))).toBeNull();
  for (const at of [0, 1, 2, 3, 4]) {
    // Copies the bytes, because `subarray` shares its memory with `frame` and the damage would
    // carry over to the next pass.
    const broken = Buffer.from(frame.subarray(0, 30));
    broken.writeUInt8(broken.readUInt8(at) + 1, at);
    expect(decodeChunkFrame(broken)).toBeNull();
  }
  expect(() => encodeChunkFrame(ID, Buffer.alloc(MAX_CHUNK_SIZE + 1))).toThrow(
    'tunnelV2: chunk payload 262145 exceeds MAX_CHUNK_SIZE 262144',
  );
  for (const bad of [ID.replaceAll('-', ''), `{${ID}}`, `${ID}0`, ID.slice(1), ID.replace('f', 'g')])
    expect(() => uuidToBytes(bad)).toThrow(`tunnelV2: invalid UUID "${bad}"`);
  // From offset 5, a buffer of 20 bytes has 15 left, one too few for an id.
  expect(() => bytesToUuid(Buffer.alloc(20), 5)).toThrow('buffer too short');
});

test('splits a body into chunks', () => {
  const sizes = (bytes: number, chunkSize: number) =>
    splitIntoChunks(Buffer.alloc(bytes), chunkSize).map(({ length }) => length);
  expect(sizes(65_537, 65_536)).toEqual([65_536, 1]);
  // An empty body gives no chunks at all, not a single empty one.
  expect(sizes(0, 65_536)).toEqual([]);
  for (const size of [0, -1, Number.NaN, MAX_CHUNK_SIZE + 1])
    expect(() => sizes(1, size)).toThrow(`tunnelV2: invalid chunkSize ${size}`);
});

test('encodes messages with the type first and header names in lower case', () => {
  // The comparison is between texts, so the order of the properties counts. Header values keep
  // their case.
  expect(encodeStreamResponseHead('r', 206, { 'Content-Range': 'B', ETag: 'x' })).toBe(
    '{"type":"stream_response_head","requestId":"r","status":206,"headers":{"content-range":"B","etag":"x"}}',
  );
  expect(encodeHelloAck()).toBe(
    '{"type":"hello_ack","tunnelVersion":2,"serverChunkSize":65536,"serverWindow":16}',
  );
  expect(() => encodeStreamRequestV2('r', 'POST', '/', {})).toThrow(
    'tunnelV2: method "POST" not in ALLOWED_METHODS',
  );
});

describe('decoding a message', () => {
  const request = { type: 'stream_request_v2', requestId: 'r', method: 'GET', path: '/', headers: {} };
  const greeting = { type: 'hello_ack', tunnelVersion: 2 };
  // The values a greeting gets when it leaves them out. `hlsCachedPlaylistEnabled` has no default
  // here and stays undefined, which `toEqual` treats as absent.
  const plain = { ...greeting, serverChunkSize: 65_536, serverWindow: 16, remoteLimitsEnabled: false };
  const failure = { type: 'stream_response_error', requestId: 'r', message: 'm' };

  // Optional fields of the wrong type fall back to the default: the text '9' gives a window of 16.
  // The number 0 has the right type and is kept.
  test.each<[object, object]>([
    [
      { ...request, headers: { Range: 'b' }, more: 1 },
      { ...request, headers: { range: 'b' } },
    ],
    [greeting, plain],
    [{ ...greeting, hlsCachedPlaylistEnabled: 'false', remoteLimitsEnabled: 'true' }, plain],
    [
      { ...greeting, serverChunkSize: 0, serverWindow: '9', hlsCachedPlaylistEnabled: false },
      { ...plain, serverChunkSize: 0, hlsCachedPlaylistEnabled: false },
    ],
    [
      { ...failure, code: 'cancelled' },
      { ...failure, code: 'cancelled' },
    ],
    [
      { ...failure, code: 'new_word' },
      { ...failure, code: 'internal' },
    ],
  ])('reads %j as %j', (sent, read) => expect(decodeTunnelV2Message(JSON.stringify(sent))).toEqual(read));

  // A wrong type in a required field voids the whole message, unlike in the optional fields above.
  test.each([
    'no JSON',
    'null',
    '[]',
    '{}',
    '"hello"',
    JSON.stringify({ ...greeting, tunnelVersion: '2' }),
    JSON.stringify({ ...request, method: 'get' }),
    JSON.stringify({ ...request, headers: { range: 5 } }),
    JSON.stringify({ type: 'ack', requestId: 'r', bytesConsumed: '5' }),
    JSON.stringify({ type: 'cancel' }),
    JSON.stringify({ type: 'recording:start', requestId: 'r' }),
  ])('returns null for %s', (text) => expect(decodeTunnelV2Message(text)).toBeNull());
});
