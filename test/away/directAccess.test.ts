/** The controller against a real router: what is open there, and what the backend and the household are told. */
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { createServer } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createDirect } from '../../household/backend/direct.js';
import type { HomeNetwork } from '../../household/router/homeNetwork.js';
import { HOME_IP, HOME_IPV6, PUBLIC_IP, startHomeNetwork } from '../../household/router/homeNetwork.js';
import { listening } from '../../src/services/away/directAccess/listener.js';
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
/** The status with which the recorder answers a computer on the internet; 0 when it cannot be reached. */
const askFromInternet = (host = PUBLIC_IP, port = PORT) =>
  home
    .onInternet('curl', '-sk', '-m5', '-o/dev/null', '-w%{http_code}', `https://${host}:${port}/direct/probe`)
    .then(Number, () => 0);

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

test('an armed recorder is reachable from the internet over both families, and says how', async () => {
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
])('a router without %s opens its port all the same', async (_what, protocols, method) => {
  await home.restartRouter(protocols);
  await beat();
  expect(await askFromInternet()).toBe(400);
  expect(getDirectHeartbeatBlock()).toMatchObject({ method, gatewayExternalIp: PUBLIC_IP });
  await stopDirectAccess();
  await home.restartRouter();
});

test('on demand the router is closed until the backend announces a viewer, and five minutes after the last request', async () => {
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

  // The second time there is no search for the router.
  const log = vi.spyOn(console, 'log');
  expect(await openDirectOnDemand('test')).toMatchObject(opened);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('[fast reopen]'));
  await stopDirectAccess();
  await home.restartRouter();
});

test('on demand switched on while the port is open closes it', async () => {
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
])('%s closes the router over both families', async (_what, close) => {
  await beat({ status6: 'on' });
  expect(await openPorts()).not.toEqual([]);
  await close();
  expect(await openPorts()).toEqual([]);
  expect(readdirSync(directStoreDir())).not.toContain('mapping.json');
});

test('a withdrawal while the router is slow to grant the port refuses tickets at once and leaves nothing open', async () => {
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

test('without a confirmation for 15 minutes the port closes, and opens again with the next one', async () => {
  await beat();
  later(15.01);
  await applyDirectFromHeartbeat(undefined);
  expect(getDirectCredentials().deviceId).toBeNull();
  await vi.waitFor(async () => expect(await askFromInternet()).toBe(0));
  expect(await openPorts()).toEqual([]);
  await beat();
  expect(await askFromInternet()).toBe(400);
});

test('a port that another program holds is not forwarded, and taken over when it is free', async () => {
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

test('half way through its lease a forward is renewed, also by a router that has forgotten it', async () => {
  await beat();
  await home.restartRouter();
  expect(await openPorts()).toEqual([]);
  for (let minutes = 0; minutes < 61; minutes += 10) {
    later(10);
    await beat();
  }
  await vi.waitFor(async () => expect(await openPorts()).not.toEqual([]));
  expect(await askFromInternet()).toBe(400);
});

test('a listener that fails takes its forward with it and comes back a minute later', async () => {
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
