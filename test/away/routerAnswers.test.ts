/** Tests how answers of routers are handled, including answers that the real router daemon never gives. */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PinholeRequest } from '../../src/services/away/ipv6Pinhole.js';
import { attemptPinhole, deserialisePinhole, removePinhole } from '../../src/services/away/ipv6Pinhole.js';
import type { MappingRequest } from '../../src/services/away/portMapping.js';
import { attemptMapping } from '../../src/services/away/portMapping.js';
import { isTrustedIgdHost, readServices } from '../../src/services/away/upnp.js';
import type { ScriptedRouter } from './scriptedRouter.js';
import { startScriptedRouter } from './scriptedRouter.js';

/**
 * Runs the mapping and pinhole code against a scripted router, so that a test can produce
 * refusals, silence and malformed answers at will. onMessage answers a PCP or NAT-PMP datagram, or
 * stays silent with undefined; onAction answers a UPnP action with XML, with an error code as a
 * number, or with null to leave it unconfirmed. The router records what it was asked in messages
 * and actions, and many tests check those records as well as the result. beforeEach clears the
 * records and onMessage but not onAction, so each UPnP test has to set its own.
 */
const PORT = 28_443;
const EXTERNAL_IP = '<u:NewExternalIPAddress> 5.5.5.5 </u:NewExternalIPAddress>';
let router: ScriptedRouter;

beforeAll(async () => {
  router = await startScriptedRouter();
});
afterAll(() => router.close());
beforeEach(() => {
  // Setting the length empties the array in place, so the router keeps recording into the same
  // array.
  router.messages.length = 0;
  router.actions.length = 0;
  router.onMessage = () => undefined;
});

function map(only?: MappingRequest['only'], conflictRetries?: number) {
  // Passing the service along spares the search for a router. When only is undefined, PCP, NAT-PMP
  // and UPnP are tried in turn.
  const igd = router.service('urn:schemas-upnp-org:service:WANIPConnection:1');
  const { gateway } = router;
  return attemptMapping({ gateway, internalPort: PORT, lifetimeSec: 1800, igd, only, conflictRetries });
}

function open(request: Partial<PinholeRequest>) {
  const service = router.service('urn:schemas-upnp-org:service:WANIPv6FirewallControl:1');
  const asked = {
    address: '2a00::10',
    port: PORT,
    leaseSec: 1800,
    gatewayV4: router.gateway,
    gatewayV6: null,
  };
  // The given fields come last, so a test can replace any default. With gatewayV6 left at null,
  // PCP fails with "no IPv6 router".
  return attemptPinhole({ ...asked, service, ...request });
}

/** Returns the values in their order, each once: on a busy machine, the agent repeats a request before it gets the answer. */
function distinct<T>(values: T[]): T[] {
  // A Set keeps the order of first appearance but compares buffers by identity, so callers turn
  // messages into numbers or strings first.
  return [...new Set(values)];
}

/** Returns the answer to a PCP request (RFC 6887) with this result code. */
function pcpAnswer(request: Buffer, result: number): Buffer {
  // Starts from a copy, so the nonce and ports match the request and the recorded message stays as
  // it was. 129 is the response bit 128 plus opcode 1, MAP.
  const answer = Buffer.from(request);
  answer[1] = 129;
  answer[3] = result;
  return answer;
}

/** Returns the answer to a NAT-PMP request (RFC 6886) with this result code and the external address 5.5.5.5. */
function natPmpAnswer(request: Buffer, result: number): Buffer {
  // A request of two bytes asks for the external address and gets 4 bytes after the header, 12 in
  // all. A mapping request has 12 bytes; its last 8, the ports and the lifetime, are returned as
  // granted, which makes 16.
  const content = request.length === 2 ? Buffer.from([5, 5, 5, 5]) : request.subarray(4);
  const answer = Buffer.concat([Buffer.alloc(8), content]);
  answer[1] = 128 + Number(request[1]);
  answer[3] = result;
  return answer;
}

test('attemptMapping sends nothing without a gateway', async () => {
  // The error lists the protocols in the order in which they are tried. isRefused is false because
  // no router has said no.
  const error = 'pcp: no gateway; natpmp: no gateway; upnp: no gateway';
  const attempt = await attemptMapping({ gateway: null, internalPort: PORT, lifetimeSec: 1800 });
  expect(attempt).toEqual({ ok: false, error, gatewayExternalIp: null, lanIp: null, isRefused: false });
});

test('requests six ports over PCP with the same nonce while all are taken, then tries NAT-PMP', async () => {
  // The first byte is the protocol version, 2 for PCP and 0 for NAT-PMP, so one handler can refuse
  // the first and grant the second.
  router.onMessage = (message) => (message[0] === 2 ? pcpAnswer(message, 11) : natPmpAnswer(message, 0));
  const attempt = await map();
  expect(attempt).toMatchObject({ ok: true, mapping: { method: 'natpmp', externalPort: PORT } });
  const asked = router.messages.filter((message) => message[0] === 2);
  // The suggested external port is at byte 42 of a PCP MAP request. The differences 0 to 5 are the
  // first port and five retries.
  expect(distinct(asked.map((message) => message.readUInt16BE(42) - PORT))).toEqual([0, 1, 2, 3, 4, 5]);
  // Bytes 24 to 35 hold the nonce. One distinct value means that all six requests used the same
  // one.
  expect(distinct(asked.map((message) => message.toString('hex', 24, 36)))).toHaveLength(1);
});

test.each([
  [
    'pcp',
    'an answer to another request',
    (m: Buffer) => pcpAnswer(m.fill(1, 24, 36), 0),
    /no answer from 127/,
    null,
    false,
  ],
  ['pcp', 'version 0', (m: Buffer) => natPmpAnswer(m, 1), /gateway speaks NAT-PMP, not PCP$/, null, false],
  ['pcp', 'an unknown result', (m: Buffer) => pcpAnswer(m, 99), /PCP result 99$/, null, true],
  [
    'natpmp',
    'a refusal',
    (m: Buffer) => natPmpAnswer(m, m.length > 2 ? 2 : 0),
    /Not Authorized\/Refused$/,
    '5.5.5.5',
    true,
  ],
  [
    'natpmp',
    'no address',
    (m: Buffer) => natPmpAnswer(m, 3),
    /NAT-PMP external address: Network Failure$/,
    null,
    true,
  ],
] as const)(
  '%s fails when the router answers with %s',
  async (only, _what, onMessage, error, gatewayExternalIp, isRefused) => {
    router.onMessage = onMessage;
    const attempt = await map(only, 0);
    expect(attempt).toEqual({
      ok: false,
      error: expect.stringMatching(error),
      gatewayExternalIp,
      lanIp: '127.0.0.1',
      isRefused,
    });
  },
);

test('cancels a NAT-PMP request that the router does not answer', async () => {
  // Answers only the two-byte request for the external address, so the attempt gets as far as the
  // mapping request and then meets silence.
  router.onMessage = (message) => (message.length === 2 ? natPmpAnswer(message, 0) : undefined);
  expect(await map('natpmp')).toMatchObject({ ok: false });
  const asked = () => router.messages.filter(({ length }) => length > 2); // without those for the external address
  const lifetimes = () => distinct(asked().map((message) => message.readUInt32BE(8)));
  // Byte 8 holds the lifetime, and a lifetime of 0 deletes a mapping. The cancellation may arrive
  // after map() has returned, so the check is repeated.
  await vi.waitFor(() => expect(lifetimes()).toEqual([1800, 0]));
});

test.each([
  ['only permanent leases', 725, 'UPnP router offers only permanent mappings (refused)'],
  ['a conflict', 729, `UPnP 729 for port ${PORT}; ports ${PORT}–${PORT} all taken`],
  ['any other error', 501, 'UPnP AddPortMapping error 501'],
])('reports %s from UPnP without the text that the router sent', async (_what, code, error) => {
  // The other actions get a text without an internal client, so the port looks free and the
  // attempt goes on to AddPortMapping.
  router.onAction = (action) => (action === 'AddPortMapping' ? code : EXTERNAL_IP);
  const addresses = { gatewayExternalIp: '5.5.5.5', lanIp: '127.0.0.1' };
  const expected = { ok: false, error: `upnp: ${error}`, ...addresses, isRefused: true };
  expect(await map('upnp', 0)).toEqual(expected);
  // After a clear refusal nothing was opened, so no DeletePortMapping may follow.
  expect(router.actions.at(-1)).toBe('AddPortMapping');
});

test('deletes a UPnP forward that the router has not confirmed, but never the forward of another computer', async () => {
  // Without a confirmation the router may still have added the forward, so the agent has to delete
  // it to be sure.
  router.onAction = (action) => (action === 'AddPortMapping' ? null : EXTERNAL_IP);
  expect(await map('upnp', 0)).toMatchObject({ ok: false, error: 'upnp: request failed' });
  expect(router.actions.slice(-2)).toEqual(['AddPortMapping', 'DeletePortMapping']);

  router.actions.length = 0;
  router.onAction = () => `${EXTERNAL_IP}<NewInternalClient>192.168.1.9</NewInternalClient>`;
  const error = `upnp: UPnP 718 for port ${PORT}; ports ${PORT}–${PORT} all taken`;
  expect(await map('upnp', 0)).toMatchObject({ ok: false, error, gatewayExternalIp: '5.5.5.5' });
  // The exact list shows that neither AddPortMapping nor DeletePortMapping was sent, so the other
  // computer's forward is left alone.
  expect(router.actions).toEqual(['GetExternalIPAddress', 'GetSpecificPortMappingEntry']);
});

test('ignores an external address from UPnP that is no IP address', async () => {
  // The router's text must not be passed on as an address. The mapping itself is still good, so
  // only externalIp becomes null.
  router.onAction = () => '<NewExternalIPAddress>ask http://evil.example</NewExternalIPAddress>';
  expect(await map('upnp')).toMatchObject({ ok: true, mapping: { externalIp: null } });
});

test.each([
  ['192.168.1.1', '192.168.1.1', true],
  ['192.168.1.66', '192.168.1.66', false], // another device at home
  ['192.168.1.1', '192.168.1.66', false], // another device names the gateway
  ['192.168.1.66', '192.168.1.1', false], // the gateway names another device
  ['router.example', 'router.example', false],
])('a search answer that names %s and comes from %s is trusted: %s', (host, sender, trusted) => {
  // The named host and the sender must both equal the gateway's address. A host name fails even
  // when both agree.
  expect(isTrustedIgdHost(host, sender, '192.168.1.1')).toBe(trusted);
});

test('ignores services in a description whose commands would go to another host', () => {
  const service = (type: string, url: string) =>
    `<service><serviceType>${type}</serviceType><SCPDURL>/x</SCPDURL><controlURL>${url}</controlURL></service>`;
  // The three control URLs are a relative one, an absolute one with another port on the same host,
  // and one on another host.
  const services = [
    service('a:1', '/a'),
    service('b:2', 'http://192.168.1.1:99/b'),
    service('c:1', 'http://10.0.0.1/c'),
  ];
  const read = (base: string) =>
    readServices({
      location: 'http://192.168.1.1:80/desc.xml',
      xml: `${base}<list>${services.join('')}</list>`,
    });
  // The relative URL is resolved against URLBase and gets port 5000, while b keeps its own port
  // 99. The version is the number at the end of the type.
  expect(read('<URLBase>http://192.168.1.1:5000/</URLBase>')).toEqual([
    { serviceType: 'a:1', controlUrl: 'http://192.168.1.1:5000/a', version: 1 },
    { serviceType: 'b:2', controlUrl: 'http://192.168.1.1:99/b', version: 2 },
  ]);
  // A URLBase on another host takes the relative service a with it. Service b survives because its
  // absolute URL still names the host of the description.
  expect(read('<URLBase>http://10.0.0.1/</URLBase>').map(({ serviceType }) => serviceType)).toEqual(['b:2']);
  // Without a URLBase, the description's own location is the base. Port 80 disappears because it
  // is the default for http.
  expect(read('').map(({ controlUrl }) => controlUrl)).toContain('http://192.168.1.1/a');
});

/**
 * Routers write booleans in several ways, and both "1" and "True" must count as yes.
 */
const ALLOWS = '<FirewallEnabled>1</FirewallEnabled><InboundPinholeAllowed>True</InboundPinholeAllowed>';

// When the firewall is off, the attempt ends at once with not_needed, even if the router says so
// only by error 702 to AddPinhole. In the other cases it goes on to PCP, which adds "no IPv6
// router" to the error because open() passes no IPv6 gateway.
test.each([
  [
    'is off',
    () => '<FirewallEnabled>0</FirewallEnabled>',
    'not_needed',
    'the router says its IPv6 firewall is off',
  ],
  [
    'reports that it is off only when a pinhole is requested',
    (a: string) => (a === 'AddPinhole' ? 702 : ALLOWS),
    'not_needed',
    'the router says its IPv6 firewall is off',
  ],
  [
    'does not allow pinholes',
    () => ALLOWS.replace('True', '0'),
    'not_allowed',
    'UPnP the router does not allow inbound pinholes; pcp: no IPv6 router',
  ],
  [
    'has no room',
    (a: string) => (a === 'AddPinhole' ? 701 : ALLOWS),
    'refused',
    'UPnP AddPinhole error 701; pcp: no IPv6 router',
  ],
  [
    'returns no pinhole id',
    () => `${ALLOWS}<UniqueID></UniqueID>`,
    'absent',
    'UPnP AddPinhole answered without a UniqueID; pcp: no IPv6 router',
  ],
])('attemptPinhole fails when the firewall %s', async (_what, onAction, state, error) => {
  router.onAction = onAction;
  expect(await open({})).toMatchObject({ ok: false, state, error: `upnp: ${error}` });
});

test('limits the lease of a UPnP pinhole to a day, and succeeds in removing one that the router no longer has', async () => {
  const leases: unknown[] = [];
  router.onAction = (action, body) => {
    // Code 704 means that the router has no such pinhole. The removal has reached its goal then,
    // so it must not throw.
    if (action === 'DeletePinhole') return 704;
    // slice(1) keeps only the captured digits. Requests without a LeaseTime give no match and add
    // nothing.
    leases.push(...(/<LeaseTime>(\d+)/.exec(body)?.slice(1) ?? []));
    return `${ALLOWS}<UniqueID>0</UniqueID>`;
  };
  const attempt = await open({ leaseSec: 200_000 });
  // The requested 200000 seconds are cut to 86400, in the request as well as in the result. The id
  // 0 is a valid one, so code that tests it for truthiness would lose this pinhole.
  expect([attempt, leases]).toMatchObject([
    { ok: true, pinhole: { uniqueId: 0, lifetimeSec: 86_400 } },
    ['86400'],
  ]);
  if (attempt.ok) await removePinhole(attempt.pinhole);
  expect(router.actions.at(-1)).toBe('DeletePinhole');
});

test('deletes a PCP pinhole at once when the router grants another port', async () => {
  router.onMessage = (message) => {
    const answer = pcpAnswer(message, 0);
    // Byte 42 of the answer is the external port that the router assigned, here 9000 instead of
    // 28443. A pinhole does not translate ports, so this grant is of no use.
    answer.writeUInt16BE(9000, 42);
    return answer;
  };
  const gatewayV6 = { host: '::1', port: router.gateway.port };
  const attempt = await open({ address: '::1', gatewayV6, only: 'pcp' });
  const error = 'pcp: PCP the router offered a different port (IPv6 translation)';
  expect(attempt).toEqual({ ok: false, attempts: { pcp: 'error' }, state: 'absent', error });
  // Byte 4 of a PCP request holds the lifetime. The 1800 is the request and the 0 after it the
  // deletion.
  expect(distinct(router.messages.map((message) => message.readUInt32BE(4)))).toEqual([1800, 0]);
});

test('deserialisePinhole returns null for a text that is not a pinhole', () => {
  const good = { method: 'pcp', address: '2a00::1', port: 8443 };
  // A text without a nonce is accepted, and the missing value is filled in as null.
  expect(deserialisePinhole(JSON.stringify(good))).toMatchObject({ ...good, pcpNonce: null });
  // Each entry spoils one field of the good text: a method that cannot open pinholes, a missing
  // address, and a port that is no whole number.
  for (const bad of [{ method: 'natpmp' }, { address: null }, { port: 8443.5 }])
    expect(deserialisePinhole(JSON.stringify({ ...good, ...bad }))).toBeNull();
  // Text that breaks off in the middle must give null too, instead of the exception from
  // JSON.parse.
  expect(deserialisePinhole('{"method":')).toBeNull();
});
