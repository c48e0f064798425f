/** The whole agent behind a router that lets nobody in, watched from the internet. */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { connectP2pPlayer, offerP2p } from '../../household/away/p2pPlayer.js';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { TrayHost } from '../../household/desktop/trayHost.js';
import { startTrayHost } from '../../household/desktop/trayHost.js';
import type { RunningAgent } from '../../household/harness.js';
import { startAgent } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';
import type { HomeNetwork } from '../../household/router/homeNetwork.js';
import { startHomeNetwork } from '../../household/router/homeNetwork.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { findBrowser } from '../../src/shell/linux/browser.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';

let network: HomeNetwork;
let backend: Backend;
let desktop: Desktop;
let box: TunerBox;
let agent: RunningAgent;
let tray: TrayHost;
let browser: Browser;
let home: string;
let recordingId: string;

beforeAll(async () => {
  network = await startHomeNetwork({ pcp: false, upnp: true });
  home = mkdtempSync(join(tmpdir(), 'p2p-'));
  [backend, desktop, box] = await Promise.all([
    startBackend(),
    startDesktop(['keyring']),
    startTunerBox({ ip: '127.9.0.1', tunerCount: 4 }),
  ]);
  const keychain = createKeychain();
  await keychain.connect(desktop.bus);
  await backend.session.signIn(keychain);
  tray = await startTrayHost(desktop.bus);
  backend.direct.arm();
  backend.tunnel.helloAck = { remoteLimitsEnabled: true };
  backend.schedules.add(0, 600, { title: 'Evening', channel_number: '5.1' });
  agent = await startAgent({
    home,
    env: { ...desktop.env, BACKEND_URL: backend.url, HDHOMERUN_IP: box.ip },
  });
  const line = await agent.line('Using recording_id=');
  recordingId = /recording_id="([^"]+)/.exec(line)?.[1] ?? '';

  const onInternet = join(home, 'browser');
  const command = [...network.enterInternet, findBrowser()].join(' ');
  writeFileSync(onInternet, `#!/bin/sh\nexec ${command} "$@"\n`, { mode: 0o755 });
  // Without a STUN server the page has no address but its own, which browsers hide.
  const args = ['--no-sandbox', '--disable-features=WebRtcHideLocalIpsWithMdns'];
  browser = await chromium.launch({ executablePath: onInternet, args });
});
afterAll(async () => {
  await browser?.close();
  await agent?.stop();
  await tray?.stop();
  await Promise.all(
    [backend, desktop, box, network].map((part) => ('stop' in part ? part.stop() : part.close())),
  );
  await removeFolder(home);
});

/** Passes an offer on, as the backend does, and returns the agent's answer. */
async function signal(sdp: string, group?: string): Promise<string> {
  const requestId = randomUUID();
  const farEnd = backend.tunnel.sockets.at(-1);
  farEnd?.send({ type: 'p2p_offer', requestId, sdp, group });
  return vi.waitFor(() => {
    const answer = farEnd?.messages.find(
      (message) => message.type === 'p2p_answer' && message.requestId === requestId,
    );
    expect(answer).toHaveProperty('sdp');
    return String(answer?.sdp);
  });
}

const connect = (group: string) => connectP2pPlayer((offer) => signal(offer, group));
const ticket = () => backend.direct.ticket();

test('a browser on the internet plays a channel and reads a recording through the data channel', async () => {
  const page = await browser.newPage();
  await page.exposeFunction('signal', (offer: string) => signal(offer));
  await page.setContent('<video muted></video>');
  await page.addScriptTag({ path: 'household/away/p2pPage.js' });
  await page.addScriptTag({ path: 'node_modules/hls.js/dist/hls.js' });
  await page.evaluate(`(async () => {
    window.recorder = await connectRecorder(signal, '${ticket()}');
  })()`);

  const path = `/recording/${recordingId}/${recordingId}.ts`;
  const bytes = `recorder.ask('${path}', 'bytes=1000-99999').then(({ body }) => [...new Uint8Array(body)])`;
  const file = join(home, 'Trevik', 'Recordings', `${recordingId}.ts`);
  await vi.waitFor(() => expect(statSync(file).size).toBeGreaterThan(100_000));
  const received = Buffer.from(await page.evaluate<number[]>(bytes));
  expect(received.equals(readFileSync(file).subarray(1000, 100_000))).toBe(true);

  await page.evaluate(`(() => {
    const player = new Hls({ loader: recorder.Loader });
    player.loadSource('https://recorder.invalid/stream/5.1/playlist.m3u8');
    player.attachMedia(document.querySelector('video'));
    return document.querySelector('video').play();
  })()`);
  const time = () => page.evaluate<number>('document.querySelector("video").currentTime');
  await vi.waitFor(async () => expect(await time()).toBeGreaterThan(3));
  await page.evaluate('recorder.close()');
  await page.close();
});

test('counts two players with four connections each as two viewers, and refuses a third stream with 503', async () => {
  const groups = ['viewer-one', 'viewer-two'];
  const players = await Promise.all(groups.flatMap((group) => [group, group, group, group].map(connect)));
  const words = async () => {
    const menu = (await tray.openMenu()).find(({ label }) => label === 'Direct Access');
    return menu?.rows.map(({ label }) => label);
  };
  await vi.waitFor(async () => expect(await words()).toContain('Peer-to-peer: on (2 viewers)'));

  const [first, ...others] = players;
  for (const channel of ['5.1', '7.1'])
    expect(await first?.request(`/stream/${channel}/playlist.m3u8`, { ticket: ticket() })).toMatchObject({
      status: 200,
    });
  const third = await others.at(-1)?.request('/stream/2.1/playlist.m3u8', { ticket: ticket() });
  expect([third?.status, third?.body.toString()]).toEqual([
    503,
    expect.stringContaining('remote_stream_limit'),
  ]);
  for (const player of players) player.close();
  await vi.waitFor(async () => expect(await words()).toContain('Peer-to-peer: ready'));
});

test('a quit right after an offer reports the recording once and exits with code 0', async () => {
  await (await connectP2pPlayer(signal, { label: 'other' })).closed;
  const bad = await connectP2pPlayer(signal);
  bad.channel.sendMessageBinary(Buffer.from('x'));
  await bad.closed;

  // Packets to the rest of the internet vanish, and with them the lookups of the STUN servers' names.
  await network.onRouter('ip', 'route', 'add', 'blackhole', 'default');
  await signal((await offerP2p()).sdp);
  expect(await agent.stop()).toBe(0);
  expect(backend.received('POST /api/recordings/complete')).toHaveLength(1);
});
