/*
 * Runs the agent's link to a relay against real relay servers and a local server that answers each
 * request with the same film. A link needs both a list of hosts and a ticket: the setup gives the
 * list, and each test sets the ticket that makes the agent dial. The agent then checks the health
 * of a relay, opens a socket with the ticket and says hello, after which the relay can request
 * streams. The relay's record of presented tickets shows how often the agent dialled and with
 * what.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import type { Relay } from '../../household/relay/relay.js';
import { startRelay } from '../../household/relay/relay.js';
import { classifyHealthFailure, hostToBase } from '../../src/services/link/relayLink/health.js';
import { HttpStatusError } from '../../src/util/httpGet.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

const film = randomBytes(3_000_000);

let relay: Relay;
let home: Household;
let link: typeof import('../../src/services/link/relayLink.js');
let requests: IncomingMessage[];

beforeEach(async () => {
  requests = [];
  relay = await startRelay();
  home = await startHousehold({
    localServer: (request, response) => {
      requests.push(request);
      response.end(film);
    },
  });
  link = await import('../../src/services/link/relayLink.js');
  link.startRelayLink();
  link.applyServerRelayHosts([relay.url]);
});

afterEach(async () => {
  // Comes first so that a test with fake timers, even a failed one, does not leave them in place
  // for the shutdown below.
  vi.useRealTimers();
  link.stopRelayLink();
  await Promise.all([relay.close(), home.close()]);
});

/** Waits until the agent has connected `count` times and said hello, and returns the last connection. */
async function attached(count = 1): Promise<FarEnd> {
  // Asks for the exact number of connections, so an unexpected extra one makes the wait fail
  // instead of passing unnoticed.
  const farEnd = await until(() => relay.sockets.length === count && relay.sockets.at(-1));
  await until(() => farEnd.messages[0]?.type === 'hello');
  return farEnd;
}

/**
 * Counts at the level of the server, so it includes connections whose upgrade was never answered
 * and which therefore are not in relay.sockets. The method is bound because it would lose its
 * server when passed on alone.
 */
const openConnections = () => promisify(relay.server.getConnections.bind(relay.server))();

test('forwards stream requests of a relay, and nothing else', async () => {
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  const farEnd = await attached();
  expect(link.getAttachedRelayHost()).toBe(relay.url);
  // A request in the older format gets no further than the agent: the local server must see only
  // /film. The path header is replaced too, so a relay cannot present its viewer as one in the
  // home network.
  farEnd.send({ type: 'stream_request', requestId: 'r', path: '/x' });
  const answer = await farEnd.request('/film', { headers: { 'x-trevik-path': 'lan' } }).answer;
  expect(answer.body.equals(film)).toBe(true);
  expect(requests.map(({ url, headers }) => [url, headers['x-trevik-path']])).toEqual([['/film', 'relay']]);

  // Without acknowledgements this response stays unfinished, so there is still an open local
  // request when the ticket is withdrawn.
  const stuck = farEnd.request('/film', { acknowledges: false });
  await until(() => stuck.frames.length > 0);
  link.setRelayTicket(undefined);
  expect(link.getAttachedRelayHost()).toBeNull();
  await until(() => requests[1]?.socket.destroyed);
  await until(() => farEnd.socket.readyState === farEnd.socket.CLOSED);
  // Still a single dial: without a ticket the agent does not connect again.
  expect(relay.presented).toHaveLength(1);
});

test('keeps the connection for new tickets, and replaces it for another account', async () => {
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  const first = await attached();
  const newest = relay.issueTicket('ann', 'den');
  // A newer ticket for the same account is only kept for the next dial. The unreadable one after
  // it must neither end the connection nor take its place, which the dial after the close shows.
  link.setRelayTicket(newest);
  link.setRelayTicket('unreadable');
  link.setRelayTicket(newest);
  await first.request('/film').answer;
  expect(relay.sockets).toHaveLength(1);
  first.socket.close();
  const { socket } = await attached(2);
  expect(relay.presented[1]).toBe(newest);
  socket.pause(); // so that it closes only after the next one has connected
  link.setRelayTicket(relay.issueTicket('ben', 'den'));
  const third = await attached(3);
  socket.resume();
  await until(() => socket.readyState === socket.CLOSED);
  await third.request('/film').answer;
  expect(link.getAttachedRelayHost()).toBe(relay.url); // closing the old connection does not affect the new one
});

test('retries after 1, 2, 4 … 30 s, and after 1 s again once a connection was accepted', async () => {
  // Date is faked together with the timers, so the time that passes when a timer is advanced
  // equals the wait that was set.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const waits: number[] = [];
  const waitForDial = async () => {
    const refused = relay.presented.length;
    // With one timer left and no relay attached, that timer must be the one for the next dial.
    // Advancing earlier could trigger a different timer.
    await until(() => vi.getTimerCount() === 1 && link.getAttachedRelayHost() === null);
    const before = Date.now();
    vi.advanceTimersToNextTimer();
    waits.push((Date.now() - before) / 1000);
    await until(() => relay.presented.length > refused);
  };
  relay.refuseUpgrade = 503;
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  await until(() => relay.presented.length === 1);
  // Six waits follow refused dials: 1, 2, 4, 8, 16 and then 30, as doubling to 32 would exceed the
  // limit. The seventh is 30 again, since it was set before the relay accepted. Only the accepted
  // connection brings the wait back to 1.
  for (let dial = 0; dial < 6; dial++) await waitForDial();
  relay.refuseUpgrade = null;
  await waitForDial();
  (await attached()).socket.terminate();
  await waitForDial();
  expect(waits).toEqual([1, 2, 4, 8, 16, 30, 30, 1]);
});

test('reconnects within 70 s when the relay stops answering', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  const { socket } = await attached();
  // A paused socket no longer reads, so the relay answers nothing while the connection itself
  // stays open. The agent can notice this only by the missing answers.
  socket.pause();
  vi.advanceTimersByTime(70_000);
  await until(() => link.getAttachedRelayHost() === null);
  // One second is the first retry wait, which applies because the connection had been accepted.
  vi.advanceTimersByTime(1000);
  await attached(2);
});

test('does not use a refused ticket again, but a newer one', async () => {
  const warn = vi.spyOn(console, 'warn');
  link.setRelayTicket('v1.e30.forged');
  await until(() => warn.mock.calls.length === 1);
  link.applyServerRelayHosts([relay.url, 'other']); // must not connect with the refused ticket
  link.setRelayTicket('v1.e30.forged too');
  await until(() => relay.presented.length === 2);
  const newer = relay.issueTicket('ann', 'den'); // arrives before the refusal
  link.setRelayTicket(newer);
  await attached();
  // Each forged ticket was presented once. The refusal of the second must not count against the
  // newer ticket that was set in the meantime.
  expect(relay.presented).toEqual(['v1.e30.forged', 'v1.e30.forged too', newer]);
});

test('leaves no connection open when the ticket is withdrawn while connecting', async () => {
  // The relay leaves the upgrade unanswered, which holds the agent in the middle of connecting
  // while the ticket is withdrawn.
  relay.refuseUpgrade = 'silent';
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  await until(() => relay.presented.length === 1);
  link.setRelayTicket(null);
  await vi.waitFor(async () => expect(await openConnections()).toBe(0));

  const warn = vi.spyOn(console, 'warn');
  relay.refuseUpgrade = null;
  link.setRelayTicket('no\nheader'); // not a valid header, so the attempt fails at once
  await until(() => warn.mock.calls.length === 1);
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  await attached();
});

test('does not connect to a relay that is removed from the list during the health check', async () => {
  const other = await startRelay();
  relay.route(
    'GET /health',
    () => {
      // Changes the list while the agent waits for this very answer. The relay then reports that
      // it is well, but it is no longer listed, so the agent must not present a ticket to it.
      link.applyServerRelayHosts([other.url]);
      return { body: { ok: true } };
    },
    { open: true },
  );
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  await until(() => other.presented.length === 1);
  expect(relay.presented).toEqual([]);
  await other.close();
});

test('connects to the first relay that is healthy and not full', async () => {
  const [unwell, full] = [await startRelay(), await startRelay()];
  // The text 'true' is not the boolean true, so this relay counts as unwell although it answers
  // with status 200.
  unwell.health = { ok: 'true' };
  full.health = { attachments: 10, maxAttachments: 10 };
  const warn = vi.spyOn(console, 'warn');
  // The order matters, since the agent tries hosts from the front: https to a plain HTTP port, an
  // unwell relay, a full one with 10 of 10 places taken, and finally the good one. Only the first
  // two cause a warning.
  link.applyServerRelayHosts([relay.url.replace('http', 'https'), unwell.url, full.url, relay.url]);
  link.setRelayTicket(relay.issueTicket('ann', 'den'));
  await attached();
  expect(link.getAttachedRelayHost()).toBe(relay.url);
  expect(warn.mock.calls.flat()).toEqual([
    expect.stringContaining('answered PLAINTEXT HTTP on https://'),
    expect.stringContaining('/health answered 200 but did not say ok:true'),
  ]);
  relay.sockets[0]?.socket.close();
  await attached(2);
  expect(warn).toHaveBeenCalledTimes(2); // the same failures are not logged again
  await Promise.all([unwell.close(), full.close()]);
});

const failure = (code: string, message = '') => Object.assign(new Error(message), { code });
// One code can have several causes: with EPROTO the message decides, where "wrong version number"
// points to a server that speaks no TLS and a handshake alert to one that does but refused.
test.each([
  [failure('DEPTH_ZERO_SELF_SIGNED_CERT'), 'tls_untrusted'],
  [
    failure('EPROTO', 'write EPROTO 80:error:0A00010B:SSL routines:ssl3_get_record:wrong version number'),
    'tls_to_plaintext',
  ],
  [
    failure('ERR_SSL_PACKET_LENGTH_TOO_LONG', 'error:0A0000C6:SSL routines::packet length too long'),
    'tls_to_plaintext',
  ],
  [
    failure(
      'EPROTO',
      'write EPROTO 80:error:0A000410:SSL routines:ssl3_read_bytes:sslv3 alert handshake failure',
    ),
    'tls_handshake',
  ],
  [
    failure('ERR_SSL_TLSV13_ALERT_CERTIFICATE_REQUIRED', 'tlsv13 alert certificate required'),
    'tls_handshake',
  ],
  [failure('ETIMEDOUT'), 'timeout'],
  [failure('EAI_AGAIN'), 'dns'],
  [new HttpStatusError(502), 'bad_status'],
  [failure('ECONNREFUSED'), 'unreachable'],
])('classifies the error %j as %s', (error, expected) => {
  expect(classifyHealthFailure(error)).toBe(expected);
});

test('hostToBase accepts a host with or without a scheme', () => {
  // A host without a scheme gets https. A given scheme is kept as written, even in capitals, and
  // slashes at the end are removed.
  expect([' h ', 'HTTP://h:80//'].map(hostToBase)).toEqual(['https://h', 'HTTP://h:80']);
});
