/** Tests port forwards and pinholes with a real router daemon, by connecting from the simulated internet. */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { HomeNetwork } from '../../household/router/homeNetwork.js';
import {
  HOME_IP,
  HOME_IPV6,
  PUBLIC_IP,
  ROUTER_IP,
  ROUTER_IPV6,
  startHomeNetwork,
} from '../../household/router/homeNetwork.js';
import { readStableGlobalIpv6 } from '../../src/services/away/directIpv6.js';
import {
  attemptPinhole,
  defaultGatewayV6,
  deserialisePinhole,
  removePinhole,
  renewPinhole,
  serialisePinhole,
} from '../../src/services/away/ipv6Pinhole.js';
import { pcpMap } from '../../src/services/away/pcp.js';
import type { MappingRequest } from '../../src/services/away/portMapping.js';
import {
  attemptMapping,
  defaultGateway,
  deserialiseMapping,
  removeMapping,
  serialiseMapping,
} from '../../src/services/away/portMapping.js';
import { discoverIgd } from '../../src/services/away/upnp.js';

/**
 * Checks port forwards and IPv6 pinholes against a running router daemon by their effect: a test
 * asks for an opening, connects to it from the simulated internet, removes it, and then expects
 * openPorts() to be empty. One listener on PORT answers for all tests, and the router is restarted
 * before each of them, so no mapping carries over. Tests that add addresses or adapters to this
 * computer remove them again in a finally block, because later tests use the same network.
 */
const PORT = 28_443;
const NEIGHBOUR_IP = '192.168.77.11';
const gateway = { host: ROUTER_IP };
const POSER_URL = 'http://192.168.77.66:8080';
/** Simulates another device in the home network that pretends to be the router. */
const POSING_DEVICE = `
  const ip = '192.168.77.66';
  require('child_process').execFileSync('ip', ['address', 'add', ip + '/24', 'dev', 'lan0']);
  const seen = { searches: 0, requests: 0 };
  const search = require('dgram').createSocket({ type: 'udp4', reuseAddr: true });
  const answer = require('dgram').createSocket('udp4').bind(0, ip);
  search.on('message', (_, { port, address }) => {
    seen.searches++;
    answer.send('HTTP/1.1 200 OK\\r\\nLOCATION: ${POSER_URL}/\\r\\n\\r\\n', port, address);
  });
  search.bind(1900, () => search.addMembership('239.255.255.250', ip));
  require('http').createServer(({ url }, response) => {
    if (url === '/end') process.exit();
    if (url !== '/seen') seen.requests++;
    response.end(JSON.stringify(seen));
  }).listen(8080, ip);
`;
const run = promisify(execFile);
/**
 * Ends each connection right after the greeting, which lets the cat command in reached() finish.
 */
const listener = createServer((socket) => socket.end('hello from home'));
let home: HomeNetwork;

beforeAll(async () => {
  home = await startHomeNetwork();
  // Listening on "::" accepts IPv4 connections as well, so the same listener serves forwards and
  // pinholes.
  await once(listener.listen(PORT, '::'), 'listening');
});
beforeEach(() => home.restartRouter()); // a repeated test would otherwise ask a daemon that no longer answers
afterAll(async () => {
  listener.close();
  await home.close();
});

/**
 * Returns the mapping itself on success and the whole failed attempt otherwise. Callers tell them
 * apart by a property that only one of them has, "method" or "error".
 */
async function mapped(request: Partial<MappingRequest>) {
  const attempt = await attemptMapping({ gateway, internalPort: PORT, lifetimeSec: 1800, ...request });
  return attempt.ok ? attempt.mapping : attempt;
}

/** Returns what a computer on the internet receives from a port, or "nothing" if it cannot connect. */
function reached(ip: string, port = PORT): Promise<string> {
  // /dev/tcp is a feature of bash, so sh would not do. The limit of ten seconds is for a firewall
  // that drops packets silently. A timeout and a refused connection both end as "nothing".
  const read = `cat </dev/tcp/${ip}/${port}`;
  return home.onInternet('timeout', '10', 'bash', '-c', read).catch(() => 'nothing');
}

test.each(['pcp', 'natpmp', 'upnp'] as const)(
  'forwards a port with %s, and closes it again with the mapping read from its stored text',
  async (only) => {
    expect(await defaultGateway()).toBe(ROUTER_IP);
    const mapping = await mapped({ only });
    if ('error' in mapping) throw new Error(mapping.error);
    const granted = {
      method: only,
      externalPort: PORT,
      lifetimeSec: 1800,
      externalIp: PUBLIC_IP,
      lanIp: HOME_IP,
    };
    expect(mapping).toMatchObject(granted);
    expect(await reached(PUBLIC_IP)).toBe('hello from home');
    const { igd, pcpNonce } = mapping;
    // Asking again with the same igd and nonce renews the mapping. All fields but the lifetime
    // must stay equal, so the router must not take its own earlier forward for a conflict and move
    // on to PORT + 1.
    expect(await mapped({ only, igd, pcpNonce, lifetimeSec: 3600 })).toEqual({
      ...mapping,
      lifetimeSec: 3600,
    });

    const stored = deserialiseMapping(serialiseMapping(mapping));
    expect(stored).toEqual(mapping);
    // Removes the forward with the copy read from text, which proves that the text holds all that
    // is needed to close it, such as the nonce for PCP.
    if (stored) await removeMapping(stored);
    await removeMapping(mapping); // closing it again is no error
    expect(await home.openPorts()).toEqual([]);
    expect(await reached(PUBLIC_IP)).toBe('nothing');
  },
);

test.each(['pcp', 'upnp'] as const)(
  'leaves no port open when the router carries out a %s request after the agent has given up',
  async (only) => {
    // The search needs an answer, so it has to happen before the router is paused. Otherwise the
    // UPnP case would fail in the search and never request a port.
    const igd = only === 'upnp' ? await discoverIgd(ROUTER_IP) : null;
    home.pauseRouter();
    expect(await mapped({ only, igd })).toMatchObject({ ok: false });
    home.resumeRouter();
    // Serves as a barrier: once this request for another port is answered, the router has also
    // dealt with the late request and with its cancellation.
    const next = await mapped({ only, igd, internalPort: PORT + 1 }); // the router answers in order
    if ('method' in next) await removeMapping(next);
    // The first element makes sure that the barrier request was really granted. Without an answer
    // to it, an empty list of ports would prove nothing.
    expect([next, await home.openPorts()]).toMatchObject([{ method: only }, []]);
  },
);

test('finds the router with UPnP when this computer sends multicast messages to another adapter, such as that of a virtual machine', async () => {
  // The route sends all multicast traffic to virtual0, where no router listens. The search
  // therefore has to choose the adapter that faces the gateway by itself. With -e, the shell stops
  // at the first command that fails.
  const change = `ip link add virtual0 type veth peer name virtual1
    ip address add 192.168.56.1/24 dev virtual0
    ip link set virtual0 up
    ip link set virtual1 up
    ip route add 224.0.0.0/4 dev virtual0`;
  await run('sh', ['-ec', change]);
  try {
    expect(await discoverIgd(ROUTER_IP)).toMatchObject({ version: 2 });
  } finally {
    // Deleting one end of a veth pair also removes the other end, the address and the multicast
    // route.
    await run('ip', ['link', 'del', 'virtual0']);
  }
});

test('UPnP uses the next public port when the first is forwarded to another computer', async () => {
  // This computer takes on the neighbour's address too, so that the PCP request can come from it
  // and the router forwards PORT to an address other than HOME_IP.
  await run('ip', ['address', 'add', `${NEIGHBOUR_IP}/24`, 'dev', 'eth0']);
  const neighbour = { clientIp: NEIGHBOUR_IP, bindClient: true, nonce: randomBytes(12), lifetimeSec: 1800 };
  await pcpMap(gateway, { ...neighbour, internalPort: PORT, externalPort: PORT });
  try {
    // Without retries only one port is tried, so the range in the message begins and ends with
    // PORT.
    expect(await mapped({ only: 'upnp', conflictRetries: 0 })).toEqual({
      ok: false,
      error: `upnp: UPnP 718 for port ${PORT}; ports ${PORT}–${PORT} all taken`,
      gatewayExternalIp: PUBLIC_IP,
      lanIp: HOME_IP,
      isRefused: true,
    });
    // With the default number of retries, the conflict on 28443 leads on to 28444.
    expect(await mapped({ only: 'upnp' })).toMatchObject({ externalPort: PORT + 1 });
    expect(await reached(PUBLIC_IP, PORT + 1)).toBe('hello from home');
  } finally {
    await run('ip', ['address', 'del', `${NEIGHBOUR_IP}/24`, 'dev', 'eth0']);
    await home.restartRouter();
  }
});

test('sends no HTTP request to another device that answers the UPnP search', async () => {
  // With UPnP off in the real router, the posing device is the only one that answers the search.
  await home.restartRouter({ upnp: false });
  // Stays pending until the posing device exits, so it is not awaited here. The program adds its
  // own address to the router's LAN adapter.
  const ended = home.onRouter(process.execPath, '-e', POSING_DEVICE);
  const seen = async () => (await fetch(`${POSER_URL}/seen`)).json();
  // Repeats the fetch until the posing device is listening. Requests for /seen are left out of its
  // count, so they do not disturb the check below.
  await vi.waitFor(seen);
  const error = 'upnp: an SSDP answer named a host other than the gateway (ignored)';
  expect(await mapped({ only: 'upnp' })).toMatchObject({ error });
  // Two searches show that the device was asked and could answer. Zero requests show that its
  // LOCATION was never fetched.
  expect(await seen()).toEqual({ searches: 2, requests: 0 });
  // The device exits without a response, so the fetch fails, and the catch then waits for the
  // process to end.
  await fetch(`${POSER_URL}/end`).catch(() => ended);
  await home.restartRouter();
});

test('opens a pinhole to the stable IPv6 address, and closes it with the pinhole read from its stored text', async () => {
  // The kernel marks an address without a preferred lifetime as deprecated. In alphabetical order it would come first.
  await run('ip', ['address', 'add', '2a00:1:2:3::1:1/64', 'dev', 'eth0', 'preferred_lft', '0', 'nodad']);
  const address = await readStableGlobalIpv6(HOME_IP);
  expect([address, await defaultGatewayV6()]).toEqual([HOME_IPV6, ROUTER_IPV6]);
  const request = {
    address,
    port: PORT,
    leaseSec: 1800,
    gatewayV4: gateway,
    gatewayV6: { host: ROUTER_IPV6 },
  };

  // Shows that the firewall blocks the port at first. Otherwise the later success could not be
  // credited to the pinhole.
  expect(await reached(HOME_IPV6)).toBe('nothing');
  const attempt = await attemptPinhole(request);
  // This router daemon refuses pinholes over UPnP.
  expect(attempt).toMatchObject({ ok: true, attempts: { upnp: 'refused', pcp: 'ok' } });
  if (!attempt.ok) return;
  expect(await reached(HOME_IPV6)).toBe('hello from home');
  const stored = deserialisePinhole(serialisePinhole(attempt.pinhole));
  expect(stored).toEqual(attempt.pinhole);
  if (stored) await removePinhole(stored);
  // The router may take a moment to close the pinhole, so the check is repeated.
  await vi.waitFor(async () => expect(await home.openPorts()).toEqual([]));
});

test('leaves no pinhole open when the router opens it after the agent has given up', async () => {
  const request = { address: HOME_IPV6, leaseSec: 1800, gatewayV4: null, gatewayV6: { host: ROUTER_IPV6 } };
  home.pauseRouter();
  expect(await attemptPinhole({ ...request, port: PORT })).toMatchObject({ ok: false });
  home.resumeRouter();
  // As with the forwards, the answer to this request shows that the router has finished the late
  // one before it.
  const next = await attemptPinhole({ ...request, port: PORT + 1 }); // the router answers in order
  if (!next.ok) throw new Error(next.error);
  await removePinhole(next.pinhole);
  await vi.waitFor(async () => expect(await home.openPorts()).toEqual([]));
});

test('closes a renewed pinhole on a router that refuses to delete it', async () => {
  const request = { address: HOME_IPV6, port: PORT, leaseSec: 1800, gatewayV4: null };
  const attempt = await attemptPinhole({ ...request, gatewayV6: { host: ROUTER_IPV6 }, only: 'pcp' });
  if (!attempt.ok) throw new Error(attempt.error);
  const renewed = await renewPinhole(attempt.pinhole, 3600);
  expect(renewed).toEqual({ ...attempt.pinhole, lifetimeSec: 3600 });
  await removePinhole(renewed);
  // The wait lasts about a second by default, far less than the renewed lease of 3600 seconds, so
  // the pinhole cannot have just expired.
  await vi.waitFor(async () => expect(await home.openPorts()).toEqual([]));
});
