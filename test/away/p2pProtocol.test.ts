/*
 * Tests the functions that read and clean what a peer sends: request frames as JSON, body chunks
 * as bytes, and offers as SDP text. They are called directly, without a connection. Bad input must
 * come back as null, or as a reason in the case of an offer, and not as an exception.
 */
import { expect, test } from 'vitest';
import {
  decodeChunk,
  encodeChunk,
  parseClientFrame,
  sanitizeGroup,
  sanitizeIceServers,
  sanitizeOffer,
} from '../../src/services/away/p2pProtocol.js';

const REQUEST = { t: 'req', id: 1, p: '/stream/5.1/playlist.m3u8', tk: 'ticket' };
/**
 * Starts from a valid request, so each case breaks only the fields it names.
 */
const read = (changes: object) => parseClientFrame(JSON.stringify({ ...REQUEST, ...changes }));

test('reads a request frame without method or headers, and ignores unknown headers', () => {
  expect(read({})).toEqual({ ...REQUEST, m: 'GET', h: {} });
  // The highest id is 2147483647. One more is refused below.
  expect(read({ m: 'HEAD', h: null, id: 2 ** 31 - 1 })).toMatchObject({ m: 'HEAD', h: {} });
  // Header names match in any case and come out in lower case. The entry "constructor" must not
  // match a property that objects inherit.
  const h = { Range: 'bytes=5-', 'If-Range': 'x', cookie: 1, constructor: 'x' };
  expect(read({ h })).toMatchObject({ h: { range: 'bytes=5-' } });
  // A cancel frame needs only its id, so the wrong type of p does no harm.
  expect(read({ t: 'cancel', p: 5 })).toEqual({ t: 'cancel', id: 1 });
});

test.each([
  ...[0, -1, 2 ** 31, 1.5, '1', null].map((id) => ({ id })),
  ...[null, 'get', 'POST'].map((m) => ({ m })),
  ...['bytes=0-1,3-4', 'bytes=1234567890123456-', 'items=0-1', 'bytes=-', 5].map((range) => ({
    h: { range },
  })),
  ...[{ t: 'REQ' }, { h: [] }, { p: '' }],
])('refuses a request frame with %o', (changes) => expect(read(changes)).toBeNull());

// Unknown fields are otherwise ignored, but they still count towards the size of the whole frame.
test.each([
  ['path', { p: 'x'.repeat(2049) }],
  ['ticket', { tk: 'x'.repeat(4097) }],
  ['unknown field', { x: 'x'.repeat(6400) }],
])('refuses a request frame whose %s is too long', (_, changes) => expect(read(changes)).toBeNull());

test('refuses a frame that is not a JSON object', () => {
  expect(['', '[]', '5', 'null', '{"t":'].map(parseClientFrame)).toEqual([null, null, null, null, null]);
});

test('writes the request id in front of a chunk as four bytes', () => {
  // The highest byte comes first: 256 becomes 0, 0, 1, 0, followed by the two letters.
  expect(encodeChunk(256, Buffer.from('ab'))).toEqual(Buffer.from([0, 0, 1, 0, 97, 98]));
  expect(decodeChunk(encodeChunk(1, Buffer.alloc(0)))).toEqual({ id: 1, payload: Buffer.alloc(0) });
  // Refused are a header of three bytes, the id 0 and an id with the top bit set, which is above
  // the highest one.
  for (const bad of ['000001', '00000000', '80000001'])
    expect(decodeChunk(Buffer.from(bad, 'hex'))).toBeNull();
});

test('accepts only offers of one data channel, and removes their TCP candidates', () => {
  const data = 'm=application 9 UDP/DTLS/SCTP webrtc-datachannel';
  const [udp, tcp] = ['udp 1', 'TCP 2'].map((via) => `a=candidate:1 1 ${via} 192.0.2.1 9 typ host`);
  const offer = ['v=0', data, udp, tcp, ''].join('\n');
  // The TCP line is removed whatever its case, and bare line feeds become CRLF.
  expect(sanitizeOffer(offer)).toEqual({ ok: true, sdp: ['v=0', data, udp, ''].join('\r\n') });
  // An offer without any media section gets the same reason as one with an additional audio
  // section.
  const reasons = [null, 'x', 'v=0', `v=0\n${data}\nm=audio 9`, `v=0\n${data}`.padEnd(20_001)].map(
    sanitizeOffer,
  );
  expect(reasons).toMatchObject(
    ['empty', 'not_sdp', 'not_datachannel_only', 'not_datachannel_only', 'too_large'].map((reason) => ({
      reason,
    })),
  );
});

test('takes at most four plain STUN servers and a well-formed group from an offer', () => {
  const stun = Array.from('12345', (n) => `stun:${n}.example:3478`);
  const others = ['turn:a.example', 'stun:user@a.example', 'stun:a.example?x', 5];
  // Unsuitable entries are skipped before counting, so the first four good ones remain and the
  // fifth is dropped.
  expect(sanitizeIceServers([...others, ...stun])).toEqual(stun.slice(0, 4));
  // The result is null, not an empty list, when nothing usable is left or the value is no array.
  expect([others, 'stun:a.example', undefined].map(sanitizeIceServers)).toEqual([null, null, null]);
  expect(['viewer_1', 'viewer1', 'viewer/1', 'v'.repeat(65), 5].map(sanitizeGroup)).toEqual([
    'viewer_1',
    null,
    null,
    null,
    null,
  ]);
});
