/** Tests when the agent accepts peer-to-peer offers, and which state the backend and the tray receive. */
import { Module } from 'node:module';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connectP2pPlayer } from '../../household/away/p2pPlayer.js';
import type { FarEnd } from '../../household/backend/farEnd.js';
import { startHomeNetwork } from '../../household/router/homeNetwork.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

let home: Household;
let p2p: typeof import('../../src/services/away/p2pAccess.js');
let direct: typeof import('../../src/services/away/directAccess.js');
let farEnd: FarEnd;

beforeEach(async () => {
  home = await startHousehold();
  p2p = await import('../../src/services/away/p2pAccess.js');
  direct = await import('../../src/services/away/directAccess.js');
  // Links the two modules: a change in direct access reaches the peer-to-peer side only through
  // this listener.
  direct.setDirectChangeListener(() => p2p.notifyP2pReadiness());
});
afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  p2p.stopP2pAccess();
  await direct.stopDirectAccess();
  await home.close();
});

/**
 * Hands over the backend's reply directly, as a heartbeat would, so no test has to wait for one.
 * The promise is not awaited, so effects that come later need until.
 */
function arm(): void {
  home.backend.direct.arm();
  void direct.applyDirectFromHeartbeat(home.backend.direct.reply);
}

/**
 * Reads the current farEnd, so after a reconnect the list covers the new tunnel only.
 */
const reported = () => farEnd.messages.filter(({ type }) => type === 'p2p_status').map(({ ready }) => ready);

/**
 * The text is deliberately not a valid offer, so even with everything allowed the answer is
 * bad_offer. Clearing the messages keeps the next call from finding this answer again, but it also
 * drops any status received so far.
 */
async function offer(requestId: unknown = 'offer-1'): Promise<unknown> {
  farEnd.send({ type: 'p2p_offer', requestId, sdp: 'no offer' });
  const answer = await until(() => farEnd.messages.find(({ type }) => type === 'p2p_answer'));
  farEnd.messages.length = 0;
  return answer;
}

test('sends p2p_status when a heartbeat allows direct access, when that expires, and on a new tunnel', async () => {
  farEnd = await home.connectTunnel();
  // setTimeout stays real, so only the date and the repeated checks are moved by hand.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  p2p.startP2pAccess();
  arm();
  await until(() => reported().at(-1) === true);
  expect(farEnd.messages.at(-1)).toEqual({
    type: 'p2p_status',
    protocol: 'p2p/1',
    ready: true,
    maxPeers: 12,
    peersPerViewer: 4,
  });
  // Moves 915,000 ms ahead: 15 minutes, after which the permission has run out, and 15 seconds
  // more for a repeated check to notice it.
  vi.advanceTimersByTime(15 * 60_000 + 15_000);
  await until(() => reported().at(-1) === false);
  // One message at the start, one after arming and one at the expiry. An unchanged state is not
  // sent again.
  expect(reported()).toEqual([false, true, false]);
  farEnd.socket.close();
  // The second tunnel begins with an empty list and must receive the state although nothing has
  // changed.
  farEnd = await until(() => home.backend.tunnel.sockets[1]);
  await until(() => reported().length === 1);
});

test('answers every offer that has a valid requestId, with the reason when it is refused', async () => {
  farEnd = await home.connectTunnel();
  p2p.startP2pAccess();
  expect(await offer()).toEqual({ type: 'p2p_answer', requestId: 'offer-1', error: 'not_armed' });
  arm();
  expect(await offer()).toMatchObject({ error: 'bad_offer' });
  p2p.setP2pEnabledFromControls(false);
  // The same bad text now gives another reason, so the switch is checked before the offer is read.
  expect(await offer()).toMatchObject({ error: 'disabled' });
  // An id that is empty, longer than 64 characters or not a string gets null, since an answer
  // could not be matched to it.
  for (const requestId of ['', 'x'.repeat(65), 5]) expect(await p2p.handleP2pOffer({ requestId })).toBeNull();
});

test('disconnects the viewers when the user disables peer-to-peer or the backend withdraws direct access', async () => {
  const network = await startHomeNetwork();
  const connect = () =>
    connectP2pPlayer(async (sdp) => String((await p2p.handleP2pOffer({ requestId: 'a', sdp }))?.sdp));
  arm();
  p2p.startP2pAccess();
  const player = await connect();
  await until(() => p2p.p2pTrayWords() === 'Peer-to-peer: on (1 viewer)');
  p2p.setP2pEnabledFromControls(false);
  await player.closed;
  expect(p2p.p2pTrayWords()).toBe('Peer-to-peer: turned off');
  p2p.setP2pEnabledFromControls(true);
  expect(p2p.p2pTrayWords()).toBe('Peer-to-peer: ready');
  const next = await connect();
  // A heartbeat reply of null withdraws the permission, and this must end a running connection
  // too, not just refuse new offers.
  await direct.applyDirectFromHeartbeat(null);
  await next.closed;
  await network.close();
});

test.each([
  ['TREVIK_P2P=0', 'env', 'disabled', 'Peer-to-peer: off'],
  ['no library', 'native', 'unavailable', 'Peer-to-peer: not available on this computer'],
])('stays unavailable for the rest of the run with %s', async (_what, reason, error, words) => {
  if (reason === 'env') vi.stubEnv('TREVIK_P2P', '0');
  else
    vi.spyOn(Module.prototype, 'require').mockImplementation(() => {
      throw new Error('no binary for this computer');
    });
  // Everything else is in favour: access is armed and the user's switch is on. Neither may
  // override the missing availability.
  arm();
  p2p.startP2pAccess();
  p2p.setP2pEnabledFromControls(true);
  expect([p2p.p2pUnavailableReason(), p2p.p2pTrayWords(), p2p.isP2pReady()]).toEqual([reason, words, false]);
  expect(await p2p.handleP2pOffer({ requestId: 'a' })).toMatchObject({ error });
});

// A value that is not a whole number or is too large falls back to the default of 12 or 4 instead
// of being cut to the maximum: 40 gives 12, not 32. The limit for one viewer never exceeds the
// total, so a total of 2 lowers 4 to 2.
test.each([
  ['', '', 12, 4],
  ['32', '9', 32, 4],
  ['40', '8', 12, 8],
  ['7.5', '1', 12, 1],
  ['2', '', 2, 2],
])(
  'reads the limits "%s" and "%s" as %i connections, %i of one viewer',
  (all, own, maxPeers, peersPerViewer) => {
    // The module is already loaded here, so the limits must be read from the environment at the
    // time of the call.
    vi.stubEnv('TREVIK_P2P_MAX_PEERS', all);
    vi.stubEnv('TREVIK_P2P_PEERS_PER_VIEWER', own);
    expect(p2p.p2pStatusMessage()).toMatchObject({ maxPeers, peersPerViewer });
  },
);
