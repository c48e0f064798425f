import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test } from 'vitest';
import { leadingToRouter, pickLanIpv4, sameSubnet } from '../../src/services/core/lanAddress.js';
import {
  parseDarwinAdapters,
  parseLinuxAdapters,
  parseWindowsAdapters,
} from '../../src/services/core/routerAdapters.js';

const at = (address: string, mac = 'a4:83:e7:00:00:01', netmask = '255.255.255.0') => {
  const entry: NetworkInterfaceInfo = { address, mac, netmask, family: 'IPv4', internal: false, cidr: null };
  return [entry];
};
const wifi = { 'Wi-Fi': at('10.0.0.101') };

test.each([
  [
    "prefers an address in a tuner's network",
    { docker0: at('10.1.0.1', '02:42:0a'), ...wifi },
    ['10.1.0.9'],
    '10.1.0.1',
  ],
  [
    'skips a virtual adapter, known by its MAC address',
    { Ethernet: at('192.168.56.1', '0A:00:27:00:00:05'), ...wifi },
    [],
    '10.0.0.101',
  ],
  ['skips a virtual adapter, known by its name', { tailscale0: at('100.64.0.7'), ...wifi }, [], '10.0.0.101'],
  [
    'prefers other addresses to a self-assigned one',
    { eth0: at('169.254.10.20'), ...wifi },
    [],
    '10.0.0.101',
  ],
  [
    'prefers a self-assigned address to a virtual adapter',
    { eth0: at('169.254.10.20'), virbr0: at('192.168.122.1') },
    [],
    '169.254.10.20',
  ],
  ['prefers a private address to a public one', { eth0: at('203.0.113.5'), ...wifi }, [], '10.0.0.101'],
  ["keeps the system's order otherwise", { eth0: at('192.168.1.5'), ...wifi }, ['172.16.0.1'], '192.168.1.5'],
  ['returns undefined without a network', { lo: [{ ...at('127.0.0.1')[0], internal: true }] }, [], undefined],
])('%s', (_, interfaces, nearIps, expected) => {
  expect(pickLanIpv4(interfaces as NodeJS.Dict<NetworkInterfaceInfo[]>, nearIps)).toBe(expected);
});

test('compares networks by at most 24 bits', () => {
  expect(sameSubnet('192.168.1.10', '192.168.1.77', '255.255.255.255')).toBe(true);
  expect(sameSubnet('192.168.1.10', '192.168.2.10', 'unreadable')).toBe(false);
  expect(sameSubnet('172.16.5.5', '172.16.200.1', '255.255.0.0')).toBe(true);
  expect(sameSubnet('host', '172.16.200.1', '255.255.0.0')).toBe(false);
});

test('an address that leads to a router is real and private', () => {
  const { 'Wi-Fi': home } = wifi;
  const interfaces = {
    ...wifi,
    eth0: at('169.254.10.20'), // a tuner is plugged in here
    lte0: at('203.0.113.5'),
    tailscale0: at('10.0.0.7'),
  };
  const found = leadingToRouter(interfaces, ['lte0', 'tailscale0', 'Wi-Fi']);
  expect(found).toEqual({ 'Wi-Fi': home, lte0: [], tailscale0: [] });
});

test.each([
  [
    'Linux',
    parseLinuxAdapters(`Iface	Destination	Gateway 	Flags	RefCnt	Use	Metric	Mask		MTU	Window	IRTT
tun0	00000000	00000000	0001	0	0	50	00000000	0	0	0
wlan0	00000000	0101A8C0	0003	0	0	600	00000000	0	0	0
wlan0	0001A8C0	00000000	0001	0	0	600	00FFFFFF	0	0	0
`),
    ['wlan0'],
  ],
  [
    'macOS',
    parseDarwinAdapters(`Routing tables

Internet:
Destination        Gateway            Flags               Netif Expire
default            192.168.1.1        UGScg                 en0
default            link#22            UCSIg           bridge100      !
127                127.0.0.1          UCS                   lo0
192.168.1          link#12            UCS                   en0      !
`),
    ['en0'],
  ],
  [
    'an older macOS',
    parseDarwinAdapters('default            192.168.1.1        UGSc           72        0     en1\n'),
    ['en1'],
  ],
  [
    'Windows',
    parseWindowsAdapters('0.0.0.0 VPN\r\n192.168.1.1 Connexion réseau sans fil\r\n'),
    ['Connexion réseau sans fil'],
  ],
])('finds the adapters that lead to a router on %s', (_, found, expected) => expect(found).toEqual(expected));
