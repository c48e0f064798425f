/** Runs the agent behind a real router, and players on the internet that connect directly to it. */
import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Authority } from '../../household/authority/authority.js';
import { startAuthority } from '../../household/authority/authority.js';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { startAgent, stopAgents } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';
import type { HomeNetwork } from '../../household/router/homeNetwork.js';
import { HOME_IPV6, PUBLIC_IP, startHomeNetwork } from '../../household/router/homeNetwork.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';
import { asRecord } from '../../src/util/records.js';

const MIB = 1_048_576;
const BROWSER = fileURLToPath(new URL('./browserAway.ts', import.meta.url));
const DIRECT_ID = '0123456789abcdef'.repeat(2);
const film = randomBytes(20 * MIB);

let network: HomeNetwork;
let backend: Backend;
let desktop: Desktop;
let box: TunerBox;
let authority: Authority;
let home: string;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'away-'));
  [network, backend, desktop, box, authority] = await Promise.all([
    startHomeNetwork(),
    startBackend(),
    startDesktop(['keyring']),
    startTunerBox({ ip: '127.9.0.1' }),
    startAuthority(),
  ]);
  backend.direct.authority = authority;
  const keychain = createKeychain();
  await keychain.connect(desktop.bus);
  await backend.session.signIn(keychain);
  const recordings = join(home, 'Trevik', 'Recordings');
  mkdirSync(recordings, { recursive: true });
  writeFileSync(join(recordings, 'film-1.ts'), film);
});
afterEach(stopAgents);
afterAll(async () => {
  await Promise.all([backend.close(), desktop.stop(), box.close(), network.close(), authority.stop()]);
  await removeFolder(home);
});

const start = () => {
  const trust = { NODE_EXTRA_CA_CERTS: authority.trustFile };
  return startAgent({
    home,
    env: { ...desktop.env, ...trust, BACKEND_URL: backend.url, HDHOMERUN_IP: box.ip },
  });
};
const directPort = () => asRecord(backend.received('POST /system/heartbeat').at(-1)?.body.direct).port;
const rangeFromInternet = async (from: string, first: number, last: number) => {
  const request = `curl -sk -r ${first}-${last} -H 'Authorization: Bearer ${backend.direct.ticket()}'`;
  const url = `https://${from}:${directPort()}/recording/film-1/film-1.ts`;
  return (await network.onInternet('sh', '-c', `${request} ${url} | sha256sum`)).slice(0, 64);
};

test('serves live channels and recordings to players on the internet from the first heartbeat on, and closes the port at the end', async () => {
  const acme = { enabled: true, directoryUrl: authority.directoryUrl };
  backend.direct.arm({ status6: 'checking', directId: DIRECT_ID, acme });
  const agent = await start();
  await agent.line('opened an IPv6 pinhole');
  for (const address of [PUBLIC_IP, `[${HOME_IPV6}]`])
    for (const [first, last] of [
      [0, 999],
      [7 * MIB + 3, 15 * MIB],
      [20 * MIB - 1, 20 * MIB - 1],
    ] as const) {
      const expected = createHash('sha256')
        .update(film.subarray(first, last + 1))
        .digest('hex');
      expect(await rangeFromInternet(address, first, last)).toBe(expected);
    }

  const playlist = `https://${PUBLIC_IP}:${directPort()}/stream/5.1/playlist.m3u8`;
  const ticket = backend.direct.ticket();
  const authorization = `Authorization: Bearer ${ticket}`;
  // On a busy machine, the channel may start later than the listener closes silent connections. Players ask again then.
  await vi.waitFor(() => network.onInternet('curl', '-skf', '-H', authorization, playlist));
  const output = ['-map', 'v', '-t', '3', '-f', 'framecrc', '-'];
  const frames = await network.onInternet(
    'ffmpeg',
    '-v',
    'error',
    '-headers',
    `${authorization}\r\n`,
    '-i',
    playlist,
    ...output,
  );
  expect(frames.match(/^0,/gm)?.length).toBeGreaterThan(60);

  const report = await network.onInternet(process.execPath, '--import', 'tsx', BROWSER, playlist, ticket);
  expect(JSON.parse(report)).toEqual({ failure: null, strangerReads: 'nothing' });

  await agent.line('now serving the acme certificate');
  const handshake = `openssl s_client -connect ${PUBLIC_IP}:${directPort()} </dev/null 2>/dev/null`;
  const certificate = await network.onInternet(
    'sh',
    '-c',
    `${handshake} | openssl x509 -noout -ext subjectAltName`,
  );
  expect(certificate).toContain(`DNS:*.${DIRECT_ID}.`);
  expect(await agent.stop()).toBe(0);
  expect(await network.openPorts()).toEqual([]);
}, 300_000);

test('a player that connects directly and reports each stop through the tunnel can change the channel repeatedly', async () => {
  backend.tunnel.helloAck = { remoteLimitsEnabled: true };
  backend.direct.arm({ status6: 'checking' });
  const agent = await start();
  await agent.line('opened an IPv6 pinhole');
  const tunnel = await vi.waitUntil(() => backend.tunnel.sockets.at(-1));
  const authorization = `Authorization: Bearer ${backend.direct.ticket()}`;
  // More channels than there are tuners, and than may be sent away from home at the same time.
  for (const channel of ['5.1', '7.1', '2.2']) {
    const playlist = `https://${PUBLIC_IP}:${directPort()}/stream/${channel}/playlist.m3u8`;
    const ask = ['-sk', '-o', '/dev/null', '-w', '%{http_code}', '-H', authorization, playlist];
    expect(await vi.waitFor(() => network.onInternet('curl', ...ask))).toBe('200');
    expect((await tunnel.request(`/stream/${channel}/stop`).answer).status).toBe(200);
  }
  await agent.stop();
}, 300_000);

test('opens the port when the backend asks for it, also after a restart of the router, and at the next start closes one that a crash has left open', async () => {
  backend.direct.arm({ onDemand: true, status6: 'checking' });
  const agent = await start();
  await agent.line('[direct] listening');
  const announceViewer = async () => {
    const tunnel = await vi.waitUntil(() => backend.tunnel.sockets.at(-1));
    await vi.waitUntil(() => tunnel.messages.some(({ type }) => type === 'hello'));
    tunnel.send({ type: 'direct:open', requestId: 'r1', reason: 'viewer_start' });
    const answer = await vi.waitUntil(() =>
      tunnel.messages.find(({ type }) => type === 'direct:open_result'),
    );
    expect(answer).toMatchObject({
      requestId: 'r1',
      ok: true,
      externalIp: PUBLIC_IP,
      closesInSec: 300,
      v6Ok: true,
    });
    expect(await network.openPorts()).not.toEqual([]);
    return tunnel;
  };
  expect(await network.openPorts()).toEqual([]);
  const tunnel = await announceViewer();
  await agent.line('(viewer_start)');

  await network.restartRouter();
  expect(await network.openPorts()).toEqual([]);
  tunnel.socket.terminate();
  await vi.waitUntil(() => backend.tunnel.sockets.at(-1) !== tunnel);
  await announceViewer();

  await agent.stop('SIGKILL');
  expect(await network.openPorts()).not.toEqual([]);
  const next = await start();
  await next.line('left by the previous run');
  await next.line('[direct] listening');
  expect(await network.openPorts()).toEqual([]);
  await next.stop();
});
