/*
 * Signs tickets with a random device key and follows them through verifyDirectTicket: form and
 * signature, then the claims, then the address the viewer connects from. mint() makes a ticket,
 * and verdictOn() reduces the verdict to one word, the binding of an accepted ticket or the reason
 * of a refusal, so one table can hold both outcomes. Other tests cover the helpers for addresses,
 * device keys and probe nonces.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { afterEach, expect, test } from 'vitest';
import { bindingPrefix } from '../../src/services/viewers/directAddressBinding.js';
import {
  decodeDeviceKey,
  isValidProbeNonce,
  probeAnswer,
  verifyDirectTicket,
} from '../../src/services/viewers/directTickets.js';
import { isLocalAddress, normaliseAddress } from '../../src/util/ipAddress.js';

const KEY = randomBytes(32);
const DEVICE = 'device-1';
const NOW = 1_800_000_000;
const GOOD = { u: 'viewer', d: DEVICE, s: 'direct', e: NOW + 600 };

// The address check reads this variable, so a value left behind would change the outcome of later
// tests.
afterEach(() => {
  delete process.env.TREVIK_DIRECT_BIND;
});

/**
 * The signature covers the JSON bytes and not their base64 text, so padding leaves it valid. A
 * payload of the wrong kind is signed properly too, which lets it reach the checks behind the
 * signature.
 */
function mint(payload: unknown, { key = KEY, version = 'v1', padding = '' } = {}): string {
  const bytes = Buffer.from(JSON.stringify(payload));
  const signature = createHmac('sha256', key).update(bytes).digest('base64url');
  return [version, bytes.toString('base64url') + padding, signature].join('.');
}

const verdictOn = (ticket: unknown, peerAddress?: string) => {
  const verdict = verifyDirectTicket(ticket, KEY, DEVICE, NOW, { peerAddress });
  return verdict.ok ? verdict.binding : verdict.reason;
};

// Rows with more than one wrong claim fix the order of the checks: device before scope, scope
// before expiry. The rows at the limits show that a ticket of 4096 characters still reaches the
// signature check, and that a ticket is accepted for less than 30 s after its expiry.
test.each([
  ['all claims', 'unbound', mint(GOOD)],
  ['padded base64', 'unbound', mint(GOOD, { padding: '==' })],
  ['no text', 'malformed', undefined],
  ['only two dots', 'malformed', '..'],
  ['another version', 'malformed', mint(GOOD, { version: 'v2' })],
  ['a fourth part', 'malformed', `${mint(GOOD)}.x`],
  ['4097 characters', 'malformed', mint(GOOD).padEnd(4097, 'A')],
  ['4096 characters', 'bad_signature', mint(GOOD).padEnd(4096, 'A')],
  ['a foreign key', 'bad_signature', mint(GOOD, { key: randomBytes(32) })],
  ['a short signature', 'bad_signature', mint(GOOD).slice(0, -20)],
  ['a list as payload', 'malformed', mint([])],
  ['an expiry in text', 'malformed', mint({ ...GOOD, e: String(GOOD.e) })],
  ['no viewer', 'malformed', mint({ ...GOOD, u: '' })],
  ['an address that is no text', 'malformed', mint({ ...GOOD, a: null })],
  ['a wrong device, scope and expiry', 'wrong_device', mint({ ...GOOD, d: 'other', s: 'admin', e: 0 })],
  ['a wrong scope and expiry', 'wrong_scope', mint({ ...GOOD, s: 'admin', e: 0 })],
  ['an expiry 29 s ago', 'unbound', mint({ ...GOOD, e: NOW - 29 })],
  ['an expiry 30 s ago', 'expired', mint({ ...GOOD, e: NOW - 30 })],
])('the check of a ticket with %s ends with %s', (_what, outcome, ticket) => {
  expect(verdictOn(ticket)).toBe(outcome);
});

test('refuses every ticket without a complete key and a device id', () => {
  // A key of 31 bytes is treated like a missing one.
  for (const [key, device] of [
    [null, DEVICE],
    [KEY.subarray(1), DEVICE],
    [KEY, ''],
  ] as const) {
    expect(verifyDirectTicket(mint(GOOD), key, device, NOW)).toEqual({ ok: false, reason: 'no_key' });
  }
});

test.each([
  [{ a: '198.51.100.7' }, '198.51.100.200', 'match'],
  [{ a: '198.51.100.7' }, '::ffff:198.51.100.9', 'match'],
  [{ a: '198.51.100.7' }, '198.51.101.1', 'wrong_address'],
  [{ a: '198.51.100.7', am: 'LOG' }, '198.51.101.1', 'wrong_address'],
  [{ a: '198.51.100.7', am: 'log' }, '198.51.101.1', 'mismatch_logged'],
  [{ a: '198.51.100.7' }, '100.64.0.9', 'peer_local'],
  [{ a: '198.51.100.7' }, '', 'peer_local'],
  [{ a: '198.51.100.7' }, undefined, 'not_checked'],
  [{ a: '198.51.100.7' }, '2001:db8::1', 'family_differs'],
  [{ a: '198.51.100.7', a6: '2001:db8:1234:5600::1' }, '2001:db8:1234:56ff::9', 'match'],
  [{ a6: '2001:db8:1234:5600::1' }, '2001:db8:1234:5700::1', 'wrong_address'],
  [{ a: 'somewhere' }, '198.51.101.1', 'claim_unreadable'],
])('the address check of a ticket for %j that is presented from %j ends with %s', (claims, peer, outcome) => {
  expect(verdictOn(mint({ ...GOOD, ...claims }), peer)).toBe(outcome);
});

test('TREVIK_DIRECT_BIND switches off or loosens the address check', () => {
  const ticket = mint({ ...GOOD, a: '198.51.100.7' });
  process.env.TREVIK_DIRECT_BIND = ' False ';
  expect(verdictOn(ticket, '198.51.101.1')).toBe('disabled');
  process.env.TREVIK_DIRECT_BIND = 'log';
  expect(verdictOn(ticket, '198.51.101.1')).toBe('mismatch_logged');
});

test('normalises addresses, and reduces them to their network for the log', () => {
  expect(normaliseAddress(' [2001:DB8::1%en0] ')).toBe('2001:db8::1');
  for (const no of ['192.0.2.01', 'example.org', '192.168.1.300', 7]) expect(normaliseAddress(no)).toBeNull();
  expect(bindingPrefix('198.51.100.77')).toBe('v4:198.51.100.0/24');
  expect(bindingPrefix('2001:db8::1')).toBe('v6:2001:db8:0:0::/56');
  expect(bindingPrefix('64:ff9b::192.0.2.1')).toBe('v6:64:ff9b:0:0::/56');
  const local = [
    '100.64.0.0',
    '100.127.255.255',
    '172.31.255.1',
    '::',
    '::1',
    'febf::1',
    'fd12::1',
    '0.0.0.0',
  ];
  const publicOnes = ['100.63.255.255', '100.128.0.0', '172.15.0.1', '::2', 'fec0::1', 'nothing'];
  expect(local.filter(isLocalAddress)).toEqual(local);
  expect(publicOnes.filter(isLocalAddress)).toEqual([]);
});

test('accepts only device keys and probe nonces in the right form', () => {
  const text = KEY.toString('base64url');
  expect(decodeDeviceKey(text)).toEqual(KEY);
  expect(decodeDeviceKey(`${text}=`)).toEqual(KEY);
  // 32 bytes make 43 base64url characters, with at most one padding sign. The bad texts have 42 or
  // 44 characters, two padding signs, or a + that base64url does not use.
  for (const bad of [text.slice(1), `${text}A`, `${text}==`, `+${text.slice(1)}`, null])
    expect(decodeDeviceKey(bad)).toBeNull();
  expect(
    ['a'.repeat(15), 'a'.repeat(129), `${'a'.repeat(20)}.`, undefined].filter(isValidProbeNonce),
  ).toEqual([]);
  expect(probeAnswer(KEY, 'a'.repeat(16))).toMatch(/^[0-9a-f]{64}$/);
});
