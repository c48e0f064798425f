/*
 * Checks callers of the local server from three sides: whether an address belongs to the home
 * network, whether the requested host is a name or address of this computer, and whether a browser
 * page's origin may send requests. Most lists of good and bad values are filtered through the
 * check and compared as a whole, so a failure shows which values were judged differently.
 */
import { expect, test } from 'vitest';
import { localServerOrigins, originVerdict } from '../../src/services/viewers/browserOrigins.js';
import { isAcceptableHost, ownHostNames } from '../../src/services/viewers/callerGate.js';
import type { InterfaceList } from '../../src/services/viewers/homeNetwork.js';
import { isHomeNetworkAddress } from '../../src/services/viewers/homeNetwork.js';

function own(...cidrs: string[]): InterfaceList {
  const facts = { netmask: '', mac: '', internal: false, scopeid: 0 };
  return {
    eth0: cidrs.map((cidr) => {
      const address = cidr.replace(/\/.*/, '');
      return cidr.includes(':')
        ? { ...facts, address, cidr, family: 'IPv6' as const }
        : { ...facts, address, cidr: cidr.includes('/') ? cidr : null, family: 'IPv4' as const };
    }),
  };
}

test.each([
  { at: own(), home: '192.168.1.20 10.9.8.7 172.31.255.1 169.254.3.4 127.0.0.2', away: '172.32.0.1 0.0.0.0' },
  { at: own(), home: '::ffff:192.168.1.20 ::FFFF:10.0.0.5', away: '::ffff:c0a8:114 :: 100.64.1.1' },
  { at: own(), home: 'fe80::1%en0 fe80::abcd fd12:3456::1 ::1', away: 'fec0::1 localhost 192.168.1.300' },
  { at: own('100.101.102.103'), home: '100.101.102.103', away: '100.101.102.104' },
  { at: own('203.0.113.7/24'), home: '203.0.113.99', away: '203.0.114.1' },
  { at: own('203.0.113.7/0'), home: '203.0.113.7', away: '198.51.100.1' },
  { at: own('2001:db8:1:2::10/64'), home: '2001:db8:1:2:aaaa::1', away: '2001:db8:1:3::1' },
  { at: own('2001:db8:1:2::10/128'), home: '2001:db8:1:2:aaaa::1', away: '2001:db8:1:3::1' },
  { at: own('2001:db8:1:2::10/0'), home: '2001:db8:1:2:aaaa::1', away: '2001:db9::1' },
  { at: own('fe80::5/64'), home: 'fe80::1', away: '2001:db8::1' },
])('counts the addresses $home as at home, and $away as away', ({ at, home, away }) => {
  const isHome = (address: string) => isHomeNetworkAddress(address, at);
  expect(home.split(' ').filter(isHome)).toEqual(home.split(' '));
  expect(away.split(' ').filter(isHome)).toEqual([]);
  expect(isHome('')).toBe(false);
});

test('accepts only requests to names and addresses of this computer', () => {
  const names = () => ownHostNames('Den-Mac.lan.', 'Living Room');
  const good =
    '[::1]:8089|127.0.0.1:8089|localhost.|LOCALHOST:8089|fe80::1%en0|den-mac.lan|den-mac|DEN-MAC.local:8089';
  const bad = 'evil.example:8089|other.local|[::1|localhost.evil.example|127.0.0.1.evil.example';
  expect(good.split('|').filter((host) => isAcceptableHost(host, names))).toEqual(good.split('|'));
  expect(bad.split('|').filter((host) => isAcceptableHost(host, names))).toEqual([]);
  expect(isAcceptableHost(undefined)).toBe(true);
  expect([...ownHostNames('', 'den')]).toEqual(['den', 'den.local']);
});

test('allows only the dashboard to send requests from a browser', () => {
  // The first entry is reduced to its origin, without the path. A URL parser reads localhost: in
  // the second as a scheme, which gives the text null as origin.
  const allowed = localServerOrigins(['https://dash.example/some/page', 'localhost:3000', ''], false);
  expect(originVerdict('https://dash.example', allowed)).toBe('allowed');
  // A dashboard address without "https://" must not allow sandboxed pages, whose origin is "null".
  for (const origin of ['null', 'http://localhost:3000', 'https://dash.example.evil'])
    expect(originVerdict(origin, allowed)).toBe('foreign');
  expect(originVerdict(undefined, allowed)).toBe('none');
  // Here the flag admits the origin and not the list, which is empty. With false above, the same
  // origin was foreign.
  expect(originVerdict('http://localhost:3000', localServerOrigins([], true))).toBe('allowed');
});
