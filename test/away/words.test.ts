import { expect, test } from 'vitest';
import type { StatusContext } from '../../src/services/away/directAccess/words.js';
import {
  blockedAttemptsWords,
  directStatusWords,
  directV6Note,
} from '../../src/services/away/directAccess/words.js';

const V6 = { status6: 'on', port6: 28_443 };

test.each<[string | null, StatusContext, string]>([
  ['on', {}, 'Direct: on'],
  ['on', { ...V6, onDemand: true }, 'Direct: on (opens when you watch away from home)'],
  ['on', { onDemand: true, open: true }, 'Direct: on (open now, someone is watching away from home)'],
  ['on', { mode: 'manual' }, 'Direct: on (port 9 stays open: you forwarded it on your router)'],
  ['no_mapping', V6, 'Direct: on (IPv6)'],
  ['cgnat', { ...V6, onDemand: true }, 'Direct: on (IPv6, opens when you watch away from home)'],
  [
    null,
    { ...V6, onDemand: true, open6: true },
    'Direct: on (IPv6, open now, someone is watching away from home)',
  ],
  [
    'cgnat',
    { ...V6, mode: 'manual' },
    'Direct: on (IPv6, port 28443 stays open: you opened it on your router)',
  ],
  ['cgnat', {}, 'Direct: blocked by your provider (shared internet address)'],
  [
    'no_mapping',
    { status6: 'checking' },
    'Direct: your router did not open the port automatically. Forward port 9 to this computer, or turn on UPnP',
  ],
  ['unknown status', {}, 'Direct: off'],
  [null, {}, 'Direct: off'],
])('describes the status "%s" with %o as "%s"', (status, context, words) => {
  expect(directStatusWords(status, 9, context)).toBe(words);
});

test('adds notes only for facts that the main line does not mention', () => {
  expect(directV6Note('on', 9, { v4On: true })).toBe('IPv6: on as well');
  expect(directV6Note('on', 9, { v4On: false })).toBeNull();
  expect(directV6Note('off', 9, { v4On: true })).toBeNull();
  expect([0, 1, 3].map(blockedAttemptsWords)).toEqual([
    null,
    '1 blocked attempt today',
    '3 blocked attempts today',
  ]);
});
