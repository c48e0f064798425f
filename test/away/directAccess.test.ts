/** Tests direct access with a real router: which ports are open, and the state that the backend and the tray receive. */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createDirect } from '../../household/backend/direct.js';
import type { HomeNetwork } from '../../household/router/homeNetwork.js';
import {
  HOME_IP,
  HOME_IPV6,
  PUBLIC_IP,
  ROUTER_IP,
  startHomeNetwork,
} from '../../household/router/homeNetwork.js';
import { listening } from '../../src/services/away/directAccess/listener.js';
import { renewPorts } from '../../src/services/away/directAccess/reconcile.js';
import {
  applyDirectFromHeartbeat,
  forgetDirectKey,
  getDirectCredentials,
  getDirectHeartbeatBlock,
  getDirectTrayState,
  openDirectOnDemand,
  setDirectModeFromTray,
  setDirectPortFromTray,
  startDirectAccess,
  stopDirectAccess,
} from '../../src/services/away/directAccess.js';
import { directStoreDir } from '../../src/services/away/directCert.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

const MINUTE_MS = 60_000;
const PORT = 28_443;
const backend = createDirect();
let home: HomeNetwork;

const beat = (more = {}) => {
  backend.arm(more);
  return applyDirectFromHeartbeat(backend.reply);
};
const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * MINUTE_MS);
const openPorts = () => home.openPorts();
/** Returns the status that a computer on the internet receives, or 0 when it cannot connect. */
const askFromInternet = (host = PUBLIC_IP, port = PORT) =>
  home
    .onInternet('curl', '-sk', '-m5', '-o/dev/null', '-w%{http_code}', `https://${host}:${port}/direct/probe`)
    .then(Number, () => 0);

const changePublicIp = (from: string, to: string) =>
  home.onRouter('sh', '-ec', `ip address del ${from}/24 dev wan0; ip address add ${to}/24 dev wan0`);

beforeAll(async () => {
  setShell(createFakeShell());
  home = await startHomeNetwork();
});
afterAll(() => home.close());
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  await startDirectAccess();
  await setDirectModeFromTray('auto');
  await setDirectPortFromTray(PORT);
});
afterEach(async () => {
  vi.useRealTimers();
  await forgetDirectKey();
  await stopDirectAccess();
  expect(await openPorts()).toEqual([]);
});

test('opens the port for IPv4 and IPv6 and reports how it can be reached', async () => {
  expect(getDirectHeartbeatBlock()).toEqual({
    mode: 'auto',
    port: PORT,
    externalPort: null,
    method: null,
    mappingError: null,
    gatewayExternalIp: null,
    lanIp: null,
    certFingerprint256: null,
    certNotAfter: null,
    certSource: null,
    acmeState: 'off',
    onDemand: false,
    mappingOpen: false,
    lastMethod: null,
    globalIpv6: null,
    pinholeState: null,
    pinholeMethod: null,
    pinholeOpen: false,
    pinholeError: null,
    v6Port: null,
  });
  await beat({ status6: 'checking' });
  expect(await askFromInternet()).toBe(400);
  expect(await askFromInternet(`[${HOME_IPV6}]`)).toBe(400);
  expect(getDirectHeartbeatBlock()).toEqual({
    mode: 'auto',
    port: PORT,
    externalPort: PORT,
    method: 'pcp',
    mappingError: null,
    gatewayExternalIp: PUBLIC_IP,
    lanIp: HOME_IP,
    certFingerprint256: expect.stringMatching(/^([\dA-F]{2}:){31}[\dA-F]{2}$/),
    certNotAfter: expect.stringMatching(/^\d{4}-.+\.\d{3}Z$/),
    certSource: 'self-signed',
    acmeState: 'off',
    onDemand: false,
    mappingOpen: true,
    lastMethod: 'pcp',
    globalIpv6: HOME_IPV6,
    pinholeState: 'open',
    pinholeMethod: 'pcp',
    pinholeOpen: true,
    pinholeError: null,
    v6Port: PORT,
  });
  await setDirectPortFromTray(PORT + 1);
  expect(await askFromInternet()).toBe(0);
  expect(await askFromInternet(PUBLIC_IP, PORT + 1)).toBe(400);
});

test.each([
  ['PCP and NAT-PMP', { pcp: false }, 'upnp'],
  ['UPnP', { upnp: false }, 'pcp'],
])('opens the port on a router without %s', async (_what, protocols, method) => {
  await home.restartRouter(protocols);
  await beat();
  expect(await askFromInternet()).toBe(400);
  expect(getDirectHeartbeatBlock()).toMatchObject({ method, gatewayExternalIp: PUBLIC_IP });
  await stopDirectAccess();
  await home.restartRouter();
});

test('on demand, opens the port for a viewer and closes it 5 minutes after the last request', async () => {
  await home.restartRouter({ pcp: false });
  await beat({ onDemand: true });
  expect(await openPorts()).toEqual([]);
  const opened = { ok: true, method: 'upnp', externalPort: PORT, externalIp: PUBLIC_IP, closesInSec: 300 };
  expect(await openDirectOnDemand('test')).toMatchObject({ ...opened, alreadyOpen: false });
  expect(await openDirectOnDemand('test')).toMatchObject({ ...opened, alreadyOpen: true });
  expect(getDirectTrayState().words).toBe('Direct: on (open now, someone is watching away from home)');

  later(4);
  const ticket = `dt=${backend.ticket({ e: Date.now() / 1000 + 60 })}`;
  await home.onInternet('curl', '-sk', `https://${PUBLIC_IP}:${PORT}/stream/7.1/status?${ticket}`);
  later(4);
  await beat({ onDemand: true });
  expect(await openPorts()).not.toEqual([]);
  later(1.01);
  await vi.waitFor(async () => expect(await openPorts()).toEqual([]));
  expect(getDirectHeartbeatBlock()).toMatchObject({
    externalPort: PORT,
    method: null,
    onDemand: true,
    mappingOpen: false,
    lastMethod: 'upnp',
  });
  expect(getDirectTrayState().words).toBe('Direct: on (opens when you watch away from home)');

  // The second time, the agent does not search for the router.
  const log = vi.spyOn(console, 'log');
  expect(await openDirectOnDemand('test')).toMatchObject(opened);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('[fast reopen]'));
  await stopDirectAccess();
  await home.restartRouter();
});

test('does not advise to turn on UPnP when it is on, and the router is behind another one', async () => {
  await changePublicIp(PUBLIC_IP, '192.168.178.20');
  await beat({ status: 'no_mapping' });
  expect(getDirectTrayState().words).toContain(`(port ${PORT} is not reachable from the internet)`);
  await changePublicIp('192.168.178.20', PUBLIC_IP);
  await renewPorts();
});

test('after an outage, does not report the public address that the home had before', async () => {
  const reported = () => getDirectHeartbeatBlock().gatewayExternalIp;
  await beat();
  expect(reported()).toBe(PUBLIC_IP);
  await changePublicIp(PUBLIC_IP, '5.5.5.6');
  await renewPorts();
  expect(reported()).toBe('5.5.5.6');

  await beat({ onDemand: true }); // nobody watches, so the port is closed
  expect(reported()).toBe('5.5.5.6');
  await changePublicIp('5.5.5.6', PUBLIC_IP);
  await renewPorts();
  expect(reported()).toBeNull();
});

test('closes the open port when the backend switches to on demand', async () => {
  await beat();
  expect(await openPorts()).toHaveLength(2);
  await beat({ onDemand: true });
  expect(await openPorts()).toEqual([]);
});

test.each([
  ['the mode "off"', () => setDirectModeFromTray('off')],
  ['the mode "manual"', () => setDirectModeFromTray('manual')],
  ['a withdrawal', () => applyDirectFromHeartbeat(null)],
  ['a sign-out', forgetDirectKey],
  ['the quit', stopDirectAccess],
])('%s closes the port for IPv4 and IPv6', async (_what, close) => {
  await beat({ status6: 'on' });
  expect(await openPorts()).not.toEqual([]);
  expect(getDirectTrayState().words).toBe('Direct: on');
  await close();
  expect(await openPorts()).toEqual([]);
  expect(getDirectTrayState().words).toMatch(/^Direct: (off|on \(port .+ stays open)/);
  expect(readdirSync(directStoreDir())).not.toContain('mapping.json');
});

test('refuses tickets at once and leaves no port open when direct access is disabled while a slow router opens the port', async () => {
  home.pauseRouter();
  const arming = beat({ status6: 'on' });
  expect(getDirectCredentials().deviceId).not.toBeNull();
  await sleep(500);
  const withdrawal = applyDirectFromHeartbeat(null);
  expect(getDirectCredentials().deviceId).toBeNull();
  await sleep(500);
  home.resumeRouter();
  await Promise.all([arming, withdrawal]);
  expect(await openPorts()).toEqual([]);
});

test.each([
  ['after 5 minutes', async () => void later(5.01)],
  [
    'when another port is opened',
    async () => {
      await setDirectPortFromTray(PORT + 1);
      await setDirectModeFromTray('auto');
      expect(await askFromInternet(PUBLIC_IP, PORT + 1)).toBe(400);
    },
  ],
])('repeats a request to close the port that the router did not receive, %s', async (_when, wait) => {
  await beat({ status6: 'on' });
  const ignoreRequests = `table inet busy { chain input {
    type filter hook input priority -1; iifname lan0 meta l4proto { tcp, udp } drop; }; }`;
  await home.onRouter('nft', ignoreRequests);
  await setDirectModeFromTray('off');
  await home.onRouter('nft', 'delete table inet busy');
  expect(await openPorts()).not.toEqual([]);
  await wait();
  await vi.waitFor(async () => expect((await openPorts()).join()).not.toContain(` ${PORT} `));
});

test('closes the port after 15 minutes without a confirmation and opens it again with the next one', async () => {
  await beat();
  later(15.01);
  await applyDirectFromHeartbeat(undefined);
  expect(getDirectCredentials().deviceId).toBeNull();
  await vi.waitFor(async () => expect(await askFromInternet()).toBe(0));
  expect(await openPorts()).toEqual([]);
  expect(getDirectTrayState().words).toBe('Direct: off');
  await beat();
  expect(await askFromInternet()).toBe(400);
});

test('does not forward the port while another program uses it, and opens it when the port is free', async () => {
  const other = createServer().listen(PORT);
  await once(other, 'listening');
  await beat();
  expect(await openPorts()).toEqual([]);
  expect(getDirectHeartbeatBlock()).toMatchObject({
    method: null,
    mappingError: `listener: port ${PORT} is in use by another program (EADDRINUSE); nothing is forwarded`,
  });
  other.close();
  later(1.01);
  await vi.waitFor(async () => expect(await askFromInternet()).toBe(400));
  expect(getDirectHeartbeatBlock().mappingError).toBeNull();
});

test('renews the forward after half of its lifetime, even if the router has restarted', async () => {
  await beat();
  await home.restartRouter();
  expect(await openPorts()).toEqual([]);
  for (let minutes = 0; minutes < 61; minutes++) {
    later(1);
    await beat();
  }
  await vi.waitFor(async () => expect(await openPorts()).not.toEqual([]));
  expect(await askFromInternet()).toBe(400);
});

test('renews the forward when the clock is set back, instead of weeks later', async () => {
  await beat();
  await home.restartRouter();
  expect(await openPorts()).toEqual([]);
  later(-30 * 24 * 60);
  await vi.waitFor(async () => expect(await openPorts()).not.toEqual([]), 20_000);
});

test('opens the ports again at once when the router has restarted and the backend no longer reaches them', async () => {
  await beat({ status6: 'on' });
  await home.restartRouter();
  expect(await openPorts()).toEqual([]);
  await beat({ status: 'blocked_inbound', status6: 'on' });
  expect(await askFromInternet()).toBe(400);
  expect(await askFromInternet(`[${HOME_IPV6}]`)).toBe(400);
});

test('opens the ports with the first heartbeat after an outage, also when they were to be renewed while the router restarted', async () => {
  await beat({ status6: 'on' });
  await home.restartRouter();
  later(3);
  await beat({ status6: 'on' });
  expect(await askFromInternet()).toBe(400);
  expect(await askFromInternet(`[${HOME_IPV6}]`)).toBe(400);

  home.pauseRouter();
  await renewPorts();
  expect(getDirectHeartbeatBlock()).toMatchObject({ mappingOpen: false, pinholeOpen: false });
  home.resumeRouter();
  await home.restartRouter();
  later(3);
  await beat({ status6: 'on' });
  expect(await askFromInternet()).toBe(400);
  expect(await askFromInternet(`[${HOME_IPV6}]`)).toBe(400);
});

test('opens the IPv6 firewall within half an hour when this computer gets its IPv6 address late', async () => {
  const address = (change: string) =>
    execFileSync('ip', ['address', change, `${HOME_IPV6}/64`, 'dev', 'eth0', 'nodad']);
  address('del');
  await beat({ status6: 'checking' });
  expect(getDirectHeartbeatBlock()).toMatchObject({ mappingOpen: true, pinholeState: 'no_address' });
  address('add');
  for (let minutes = 0; minutes < 31; minutes++) {
    later(1);
    await beat({ status6: 'checking' });
  }
  await vi.waitFor(() => expect(getDirectHeartbeatBlock().pinholeState).toBe('open'));
});

test('closes the port when the listener fails, and starts the listener again after a minute', async () => {
  await beat();
  Reflect.get(listening.listener ?? {}, 'server').emit('error', new Error('too many open files'));
  await vi.waitFor(async () => expect(await openPorts()).toEqual([]));
  expect(getDirectHeartbeatBlock()).toMatchObject({
    certFingerprint256: null,
    mappingError: `listener: port ${PORT} stopped (too many open files); nothing is forwarded`,
  });
  later(1.01);
  await vi.waitFor(async () => expect(await askFromInternet()).toBe(400));
});

test('opens the port for the new IPv4 and IPv6 addresses when those of this computer have changed', async () => {
  await beat({ status6: 'on' });
  const change = `ip address del ${HOME_IP}/24 dev eth0
    ip address add 192.168.77.20/24 dev eth0
    ip route add default via ${ROUTER_IP}
    ip address change ${HOME_IPV6}/64 dev eth0 preferred_lft 0
    ip address add 2a00:1:2:3::20/64 dev eth0 nodad`;
  execFileSync('sh', ['-ec', change]);
  expect(await askFromInternet()).toBe(0);
  later(10);
  await vi.waitFor(() => expect(getDirectHeartbeatBlock().globalIpv6).toBe('2a00:1:2:3::20'));
  await beat({ status6: 'on' });
  // The router still forwards the first port to the old address.
  const { externalPort } = getDirectHeartbeatBlock();
  expect(await askFromInternet(PUBLIC_IP, externalPort ?? 0)).toBe(400);
  expect(await askFromInternet('[2a00:1:2:3::20]')).toBe(400);
  await setDirectModeFromTray('manual'); // the user forwards the port of this computer, not the one that the router chose
  expect(getDirectTrayState().words).toContain(`port ${PORT} stays open`);
  await stopDirectAccess();
  await home.restartRouter(); // it does not let the new address close the port of the old one
});
