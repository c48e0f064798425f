/** Tests how the router's address and this computer's IPv6 address are read on each operating system. */
import type { NetworkInterfaceInfo } from 'node:os';
import { afterEach, expect, test, vi } from 'vitest';
import {
  parseDarwinV6Route,
  parseLinuxRoutes,
  parseLinuxV6Route,
  parseWindowsV6Route,
} from '../../src/services/away/defaultGateway.js';
import {
  directV6Enabled,
  isStableCandidateIpv6,
  parseIfconfigFlags,
  parseLinuxFlags,
  pickStableGlobalIpv6,
} from '../../src/services/away/directIpv6.js';

afterEach(() => vi.unstubAllEnvs());

function at(...addresses: string[]): NetworkInterfaceInfo[] {
  const facts = { netmask: '', mac: '', internal: false, cidr: null, scopeid: 0 };
  return addresses.map((address) => ({ ...facts, address, family: address.includes(':') ? 'IPv6' : 'IPv4' }));
}

const IFCONFIG = `en0: flags=8863<UP,BROADCAST,SMART,RUNNING,SIMPLEX,MULTICAST> mtu 1500
	inet6 fe80::1c2b:3a49:5867:7685%en0 prefixlen 64 secured scopeid 0x6
	inet6 2a00:1:2:3::a prefixlen 64 autoconf temporary
	inet6 2a00:1:2:3::b prefixlen 64 autoconf
	inet6 2A00:1:2:3::C prefixlen 64 autoconf secured
	inet 192.168.1.20 netmask 0xffffff00 broadcast 192.168.1.255`;
/** The fifth column has the flags: 81 permanent and temporary, a0 permanent and deprecated, 80 permanent. */
const IF_INET6 = `2a00000100020003000000000000000a 02 40 00 81     eth0
2a00000100020003000000000000000b 02 40 00 a0     eth0
2a00000100020003000000000000000c 02 40 00 80     eth0`;

test.each([
  ['macOS', parseIfconfigFlags(IFCONFIG), '2a00:1:2:3::c'],
  ['Linux', parseLinuxFlags(IF_INET6), '2a00:1:2:3::c'],
  ['a system without flags', new Map(), '2a00:1:2:3::a'],
])('chooses the stable one of several global IPv6 addresses on %s', (_system, flags, expected) => {
  const interfaces = { en0: at('fe80::1', '2a00:1:2:3::b', '2a00:1:2:3::a', '2a00:1:2:3::c') };
  expect(pickStableGlobalIpv6(interfaces, flags, null)).toBe(expected);
});

test('chooses the IPv6 address of the interface with the LAN address, else one that is not of a tunnel', () => {
  const interfaces = {
    bridge0: at('192.168.1.20', '2a00:b::1'),
    en0: at('10.0.0.5', '2a00:c::1'),
    utun3: at('2a00:a::1'),
  };
  const pick = (lanIp: string | null) => pickStableGlobalIpv6(interfaces, new Map(), lanIp);
  expect(['192.168.1.20', '172.16.0.1', null].map(pick)).toEqual(['2a00:b::1', '2a00:c::1', '2a00:c::1']);
});

test('isStableCandidateIpv6 refuses private, documentation and tunnel addresses', () => {
  const bad = [
    'fe80::1',
    'fd00::1',
    '::1',
    '2001:db8::1',
    '2001:0:a:b::1',
    '2002:c000:204::1',
    '10.0.0.1',
    '',
  ];
  expect(bad.filter(isStableCandidateIpv6)).toEqual([]);
  expect(['2001:470::1', '2a00::1%en0', '3fff::1'].filter(isStableCandidateIpv6)).toHaveLength(3);
});

test('directV6Enabled is true unless TREVIK_DIRECT_V6 turns IPv6 off', () => {
  const isOn = (value: string | undefined) => {
    vi.stubEnv('TREVIK_DIRECT_V6', value);
    return directV6Enabled();
  };
  expect([undefined, '1', 'yes', ''].map(isOn)).toEqual([true, true, true, true]);
  expect([' OFF ', 'False', '0'].map(isOn)).toEqual([false, false, false]);
});

const LINUX_ROUTES = `Iface	Destination	Gateway 	Flags	RefCnt	Use	Metric	Mask		MTU	Window	IRTT
tun0	00000000	00000000	0001	0	0	50	00000000	0	0	0
eth0	00000000	0101A8C0	0003	0	0	100	00000000	0	0	0`;
const ZEROS = '0'.repeat(32);
const linuxV6 = (nextHop: string) =>
  `${ZEROS} 00 ${ZEROS} 00 ${ZEROS} ffffffff 00000001 00000000 00200200       lo
${ZEROS} 00 ${ZEROS} 00 ${nextHop} 00000400 00000003 00000000 00000003     eth0`;

test.each([
  ['Linux', parseLinuxRoutes(LINUX_ROUTES), '192.168.1.1'],
  [
    'Linux, link-local',
    parseLinuxV6Route(linuxV6('fe80000000000000021122fffe334455')),
    'fe80::211:22ff:fe33:4455%eth0',
  ],
  ['Linux, global', parseLinuxV6Route(linuxV6('2a000001000200030000000000000001')), '2a00:1:2:3::1'],
  ['Linux, none', parseLinuxV6Route(linuxV6(ZEROS)), null],
  ['macOS, link-local', parseDarwinV6Route('    gateway: fe80::1\n  interface: en0\n'), 'fe80::1%en0'],
  ['macOS, with its zone', parseDarwinV6Route('gateway: fe80::1%en1\ninterface: en0'), 'fe80::1%en1'],
  ['macOS, global', parseDarwinV6Route('gateway: 2a00::1\ninterface: en0'), '2a00::1'],
  ['Windows, link-local', parseWindowsV6Route('fe80::1%12\r\n'), 'fe80::1%12'],
  ['Windows, global', parseWindowsV6Route('2a00::1%12'), '2a00::1'],
  ['Windows, none', parseWindowsV6Route('::%5'), null],
])('finds the default gateway on %s', (_system, found, expected) => expect(found).toBe(expected));
