import type { NetworkInterfaceInfo } from 'node:os';
import { expect, test } from 'vitest';
import { pickLanIpv4, sameSubnet } from '../../src/services/core/lanAddress.js';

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
