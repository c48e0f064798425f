/*
 * Runs the tunnel client against a simulated backend and checks when it dials, how long it waits
 * and when it leaves the connection to another agent. The tunnel and auth modules are imported
 * once the household has started, and each test ends by stopping the tunnel before the household
 * closes. Timers and the date are faked while the connections use real sockets. A test therefore
 * takes turns: it waits with `until` for real traffic to take effect, then moves the clock to make
 * the next timer fire.
 */
import { once } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FarEnd } from '../../household/backend/farEnd.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

let home: Household;
let tunnel: typeof import('../../src/services/link/tunnel.js');
let auth: typeof import('../../src/session/auth.js');

beforeEach(async () => {
  home = await startHousehold({ localServer: (_, response) => void response.end() });
  tunnel = await import('../../src/services/link/tunnel.js');
  auth = await import('../../src/session/auth.js');
  // Immediates and ticks are left out of the list, so socket traffic still gets through while the
  // clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
});

afterEach(async () => {
  // Real timers come back first, so that a timer set while stopping and closing can run without
  // anyone advancing the clock.
  vi.useRealTimers();
  tunnel.stopTunnel();
  await home.close();
});

/**
 * Wait for the announced delay before advancing the clock: time that passes before the retry timer
 * exists does not count towards it.
 */
const waits = (retryInSec: number) => until(() => tunnel.getTunnelState().retryInSec === retryInSec);
const phase = () => tunnel.getTunnelState().phase;
const dials = () => home.backend.tunnel.dials;

function noConnectionLeft(): Promise<boolean> {
  // The count arrives in a callback, so a poll may see the result of an earlier one. Infinity
  // keeps the first poll from succeeding before there is an answer.
  let open = Infinity;
  return until(() => {
    home.backend.server.getConnections((_, count) => {
      open = count;
    });
    return open === 0;
  });
}

test('doubles the reconnect delay after refused sockets, and resets it after a hello_ack', async () => {
  const { backend } = home;
  backend.tunnel.refuseSocket = { code: 1008, reason: 'not now' };
  tunnel.startTunnel();
  // The delay doubles up to 16 s, then stops at 30 instead of 32. The second 30 shows that it
  // stays there.
  for (const [index, seconds] of [1, 2, 4, 8, 16, 30, 30].entries()) {
    await waits(seconds);
    expect(dials()).toHaveLength(index + 1);
    expect(backend.received('POST /auth/refresh')).toHaveLength(index); // the token is renewed after each refusal
    // Stops 1 ms short to pin the delay exactly: for 4 s, nothing may happen at 3999 ms, and the
    // dial starts at 4000.
    vi.advanceTimersByTime(seconds * 1000 - 1);
    expect(phase()).toBe('reconnecting');
    // The last of the seven passes lifts the refusal just before the eighth dial, which becomes
    // `sockets[7]`.
    if (index === 6) backend.tunnel.refuseSocket = null;
    vi.advanceTimersByTime(1);
    expect(phase()).toBe('connecting');
  }
  const farEnd = await until(() => backend.tunnel.sockets[7]);
  await farEnd.request('/').answer; // the agent has handled the hello_ack before it
  farEnd.socket.close(1001);
  await waits(1);
});

test('reconnects within 70 s when the backend stops answering', async () => {
  const farEnd = await home.connectTunnel();
  for (let beat = 0; beat < 10; beat += 1) {
    // Listens before the clock moves, since the ping could otherwise arrive unnoticed.
    const pinged = once(farEnd.socket, 'ping');
    vi.advanceTimersByTime(20_000);
    await pinged;
    // The request follows the pong on the same socket, so once it is answered the agent has seen
    // the pong too.
    await farEnd.request('/').answer;
  }
  expect(phase()).toBe('connected');
  // A paused socket stays open but reads no pings, so the agent gets neither a pong nor a close
  // event and has to notice the silence itself.
  farEnd.socket.pause();
  vi.advanceTimersByTime(50_000);
  expect(phase()).toBe('connected');
  vi.advanceTimersByTime(20_000);
  await waits(1);
  vi.advanceTimersByTime(1000);
  await until(() => phase() === 'connected');
});

test.each([
  ['on standby', []],
  ['that owns only the second tuner device', [{ hdhomerunId: 'second', granted: true }]],
])(
  "an agent %s leaves the connection to the household's recorder until it is the recorder itself",
  async (_, others) => {
    const { applyClaimResponse } = await import('../../src/services/recording/deviceClaim.js');
    const { getHlsCachedPlaylistEnabled } = await import('../../src/services/core/hlsCachedPlaylist.js');
    const { setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
    setCachedDevices([{ DeviceID: 'box', ip: '127.0.0.9' }]);
    const claim = (granted: boolean) =>
      applyClaimResponse([{ hdhomerunId: 'box', granted, ownerAgentLabel: 'Den' }, ...others], false);
    const replace = (farEnd: FarEnd) => farEnd.socket.close(1000, 'replaced');
    replace(await home.connectTunnel());
    await waits(1);
    vi.advanceTimersByTime(1000);
    const second = await until(() => home.backend.tunnel.sockets[1]);
    await second.request('/').answer;
    // The first replacement, before any claim result, led to a normal retry after 1 s. With the
    // device refused, the same close leads to a 30 s wait.
    claim(false);
    replace(second);
    await waits(30);
    // Ten minutes are long enough for twenty waits of 30 s, yet no dial may come of them; the
    // count of three at the end confirms it.
    vi.advanceTimersByTime(600_000);
    expect(phase()).toBe('reconnecting');
    expect(getHlsCachedPlaylistEnabled()).toBe(true); // otherwise its films would not play
    claim(true);
    vi.advanceTimersByTime(30_000);
    await until(() => phase() === 'connected');
    expect(dials()).toHaveLength(3);
  },
);

test('an agent away from home leaves the connection to the one that has replaced it, until its tuner device answers', async () => {
  const { setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  const { writeLastKnownDevices } = await import('../../src/services/tuners/lastKnownDevices.js');
  const box = { DeviceID: 'box', ip: '127.0.0.9' };
  // The device is merely remembered here. It enters the device cache further down, and the next 30
  // s check then reconnects.
  writeLastKnownDevices([box]);
  const farEnd = await home.connectTunnel();
  await farEnd.request('/').answer;
  farEnd.socket.close(1000, 'replaced');
  await waits(30);
  vi.advanceTimersByTime(600_000);
  expect(phase()).toBe('reconnecting');
  setCachedDevices([box]);
  vi.advanceTimersByTime(30_000);
  await until(() => phase() === 'connected');
});

test.each([
  ['takes a new id if its home folder is a copy', 'elsewhere', true, true],
  [
    'keeps its id in its own home folder, and leaves the connection to the other agent',
    undefined,
    true,
    false,
  ],
  ['leaves the connection to the other agent sooner if it has no tuner', undefined, false, false],
])('an agent whose connection is replaced again and again %s', async (_, folder, hasTuner, isNew) => {
  const { changeUserConfig, getAgentId } = await import('../../src/services/core/userConfig.js');
  const { setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  setCachedDevices(hasTuner ? [{ DeviceID: 'box', ip: '127.0.0.9' }] : []);
  const before = getAgentId();
  // A recorded folder that differs from the real one is how the agent recognises that its home
  // folder was copied.
  if (folder !== undefined) changeUserConfig({ agentIdFolder: folder });
  const { sockets } = home.backend.tunnel;
  await home.connectTunnel();
  // One round of the contest: the connection lives for `lifeSec`, is replaced, and the announced
  // delay runs out. It looks for the open socket because the list also keeps the closed ones.
  const replaceAfterSec = async (lifeSec: number, retryInSec: number) => {
    const farEnd = await until(() => sockets.find(({ socket }) => socket.readyState === socket.OPEN));
    await farEnd.request('/').answer; // the agent has handled the hello_ack before it
    vi.advanceTimersByTime(lifeSec * 1000);
    farEnd.socket.close(1000, 'replaced');
    await waits(retryInSec);
    vi.advanceTimersByTime(retryInSec * 1000);
  };
  for (let count = 1; count <= 20; count += 1) await replaceAfterSec(8, 1);
  expect(getAgentId()).toBe(before);
  // An agent with a tuner holds out for 40 quick replacements, one without for 20. The next
  // replacement after that brings the 30 s wait, unless the agent has taken a new id.
  for (let count = 1; hasTuner && count <= 20; count += 1) await replaceAfterSec(8, 1);
  expect(getAgentId() !== before).toBe(isNew);
  if (!isNew) {
    await replaceAfterSec(8, 30);
    // The round above already used 30 s, so this makes 1730 s without a dial. Another 100 s pass
    // the half hour, and the agent tries again.
    vi.advanceTimersByTime(1_700_000);
    expect([phase(), tunnel.isLeftToRecorder()]).toEqual(['reconnecting', true]); // the window says "Connected"
    vi.advanceTimersByTime(100_000);
    await replaceAfterSec(1, 30); // the other agent still needs the connection
    vi.advanceTimersByTime(1_800_000);
  }
  await until(() => phase() === 'connected');
  // The dial under a new id carries no credential, while an agent that kept its id still sends
  // one.
  expect(dials().at(-1)?.credential === null).toBe(isNew);
});

test('retries after refused connections, but not after a stop', async () => {
  const { backend } = home;
  tunnel.startTunnel();
  tunnel.stopTunnel(); // while the connection attempt still reads its token
  for (const [index, status] of [401, 503].entries()) {
    backend.tunnel.refuseUpgrade = status;
    tunnel.startTunnel();
    await waits(1);
    // The exact count also shows that the start stopped right away never dialled, and that no
    // retry ran in the minute after a stop.
    expect(dials()).toHaveLength(index + 1);
    tunnel.stopTunnel();
    vi.advanceTimersByTime(60_000);
  }
  // The backend leaves the upgrade unanswered, so the stop falls in the middle of the handshake.
  // The connection must close although no WebSocket came of it.
  backend.tunnel.refuseUpgrade = 'silent';
  tunnel.startTunnel();
  await until(() => dials().length === 3);
  tunnel.stopTunnel();
  expect(phase()).toBe('stopped');
  await noConnectionLeft();
  expect(backend.tunnel.sockets).toHaveLength(0);
});

test('forgets a revoked recorder credential and reconnects without it', async () => {
  home.backend.session.credentials.clear();
  tunnel.startTunnel();
  await waits(1);
  // The clock may move only after the credential is gone, or the second dial could still send it.
  await until(() => !home.desktop.secrets.has('Trevik Agent/agent_credential'));
  vi.advanceTimersByTime(1000);
  await until(() => phase() === 'connected');
  expect(dials().map(({ account, credential }) => [account, credential !== null])).toEqual([
    ['ann', true],
    ['ann', false],
  ]);
});

test('makes no connection attempts while signed out, until the next sign-in', async () => {
  const { backend, desktop } = home;
  desktop.secrets.clear();
  tunnel.startTunnel();
  await waits(10);
  // Refreshes fail without a stored token; after enough of them the session counts as dead. The
  // pending 10 s retry then ends in `signedOut` instead of another wait.
  while (!auth.isAuthDead()) await auth.refreshToken();
  vi.advanceTimersByTime(10_000);
  await until(() => phase() === 'signedOut');
  // The asynchronous variant lets promises settle between timers, so a retry hidden behind an
  // awaited step would show up as a dial.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(dials()).toEqual([]);
  await backend.session.signIn(desktop.keychain);
  tunnel.resumeTunnelAfterAuth();
  await until(() => phase() === 'connected');
  expect(dials()).toHaveLength(1);
});

test('closes the connection at a sign-out, and reconnects after the next sign-in', async () => {
  const { backend, desktop } = home;
  const { socket } = await home.connectTunnel();
  await auth.clearToken();
  tunnel.disconnectAccount();
  await until(() => socket.readyState === socket.CLOSED && phase() === 'signedOut');
  await backend.session.signIn(desktop.keychain);
  tunnel.resumeTunnelAfterAuth();
  await until(() => phase() === 'connected');
  expect(dials()).toHaveLength(2);
});

test('reconnects for the account that signed in last, also during a connection attempt', async () => {
  const { backend, desktop } = home;
  const signIn = async (account: string) => {
    backend.session.account = account;
    await backend.session.signIn(desktop.keychain);
    tunnel.resumeTunnelAfterAuth();
    return tunnel.followSignedInAccount();
  };
  const read = desktop.keychain.get;
  let goOn = () => {};
  // Holds the first read of the credential until `goOn` is called, and puts the original function
  // back at once so that later reads pass.
  desktop.keychain.get = async (service, account) => {
    if (account === 'agent_credential') {
      desktop.keychain.get = read;
      await new Promise<void>((resolve) => {
        goOn = resolve;
      });
    }
    return read(service, account);
  };
  tunnel.startTunnel();
  await until(() => desktop.keychain.get === read); // the connection attempt has read ann's token by now
  // Ben signs in while the attempt still holds ann's token. The final list has no dial for ann, so
  // that attempt must be dropped before it reaches the backend.
  expect(await signIn('ben')).toBe(false);
  goOn();
  await until(() => phase() === 'connected');
  expect(await signIn('ben')).toBe(false);
  expect(await signIn('cleo')).toBe(true);
  const [first] = backend.tunnel.sockets;
  // A socket that has already closed emits no further event, and waiting for one would hang.
  if (first?.socket.readyState !== first?.socket.CLOSED)
    expect((await once(first?.socket ?? process, 'close')).map(String)).toEqual(['1000', 'account changed']);
  await until(() => phase() === 'connected');
  expect(dials().map(({ account }) => account)).toEqual(['ben', 'cleo']);
});
