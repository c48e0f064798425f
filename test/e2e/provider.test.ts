/** The whole agent with a TV provider: signed in once on its own screen, then watched and recorded. */
import { execFile } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { RunningAgent } from '../../household/harness.js';
import { startAgent } from '../../household/harness.js';
import { AUTHORITY_FILE, trustAuthority } from '../../household/provider/authority.js';
import type { Provider } from '../../household/provider/site.js';
import { startProvider } from '../../household/provider/site.js';
import { removeFolder } from '../../household/removeFolder.js';
import type { JsonRecord } from '../../src/util/records.js';

vi.setConfig({ testTimeout: 400_000, hookTimeout: 400_000 });
const CHANNELS = [
  ['900', 'lake'],
  ['901', 'harbour'],
];
const WAIT = { timeout: 60_000, interval: 200 };

let home: string;
let provider: Provider;
let backend: Backend;
let desktop: Desktop;
let agent: RunningAgent;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'tv-'));
  trustAuthority(home);
  [provider, backend, desktop] = await Promise.all([
    startProvider(),
    startBackend(),
    startDesktop(['display', 'keyring']),
  ]);
  backend.session.signsInByItself = true;
  provider.set('harbour', { asks: 'in a frame' });
  backend.tve.catalog = ['lake', 'harbour'].map((id, priority) => ({
    ...{ id, name: id, priority },
    live_url: provider.pageOf(id),
  }));
  for (const [guide_number, id] of CHANNELS)
    backend.channels.added.push({ guide_number, source_type: 'tve', source_key: `tve:${id}` });
  agent = await start();
});
afterAll(async () => {
  await agent?.stop();
  await Promise.all([provider?.close(), backend?.close(), desktop?.stop()]);
  await removeFolder(home);
});

async function start(): Promise<RunningAgent> {
  const trust = { NODE_EXTRA_CA_CERTS: AUTHORITY_FILE };
  const env = { ...desktop.env, ...trust, BACKEND_URL: backend.url, DASHBOARD_URL: backend.url };
  const started = await startAgent({ home, env });
  await started.line('TV provider channels (Beta) on');
  await started.line('[tunnel] Connected to backend');
  return started;
}

/** Sends a command as the dashboard does; answers the agent's result. */
async function command(name: string): Promise<JsonRecord> {
  const requestId = `${name}-${Date.now()}`;
  const tunnel = backend.tunnel.sockets.at(-1);
  tunnel?.send({ type: 'tve:command', requestId, command: name });
  return vi.waitFor(() => {
    const result = tunnel?.messages.find((message) => message.requestId === requestId);
    if (result === undefined) throw new Error(`no answer to ${name}`);
    return result;
  }, WAIT);
}

const everyNetworkPlays = () =>
  vi.waitFor(() => {
    const found = [...backend.tve.verdicts.values()].map(({ id, status }) => [id, status]);
    expect(found).toEqual([
      ['lake', 'available'],
      ['harbour', 'available'],
    ]);
  }, WAIT);

test('one sign-in by hand makes every network of the provider a channel, also after a restart', async () => {
  expect(await command('sign_in')).toMatchObject({ ok: true, state: { signInOpen: true } });
  await vi.waitFor(
    () => expect(provider.requests.some(({ path }) => path === '/authorize')).toBe(true),
    WAIT,
  );
  const { input } = desktop;
  await vi.waitFor(
    async () => {
      await input('key', 'Tab', 'Return'); // the link to the provider
      expect(provider.requests.some(({ path }) => path === '/signin')).toBe(true);
    },
    { ...WAIT, interval: 1500 },
  );
  await vi.waitFor(
    async () => {
      await input('type', 'ann');
      await input('key', 'Tab');
      await input('type', 'secret');
      await input('key', 'Return');
      expect(provider.requests.some(({ method }) => method === 'POST')).toBe(true);
    },
    { ...WAIT, interval: 1500 },
  );
  await agent.line('sign-in walk: lake played');
  await agent.line('sign-in walk closed (2 network(s) played)');
  await everyNetworkPlays();
  await agent.stop();
  backend.tve.verdicts.clear();
  agent = await start();
  await everyNetworkPlays();
});

test('players share one page load, and recordings have no gap when the tokens of a stream expire or the network ends it', async () => {
  const before = provider.pageLoads('lake');
  const playlist = `http://127.0.0.1:${agent.port}/stream/900/playlist.m3u8?quality=480p`;
  const answers = await Promise.all(Array.from({ length: 10 }, () => fetch(playlist)));
  expect(answers.map(({ status }) => status)).toEqual(answers.map(() => 200));
  expect(provider.pageLoads('lake')).toBe(before + 1);

  provider.set('harbour', { tokenLifeMs: 25_000 });
  for (const [channel_number, id] of CHANNELS)
    backend.tunnel.sockets.at(-1)?.send({
      type: 'recording:start',
      schedule: backend.schedules.add(0, 75, {
        ...{ title: `${id} news`, channel_number, source_type: 'tve', stream_url: `tve:${id}` },
        start_padding_min: 0,
      }),
    });
  await sleep(25_000); // a network's page is loaded again after 20 s at the earliest
  provider.endStreams('lake');
  const saved = await vi.waitFor(() => {
    const rows = [...backend.recordings.rows.values()].filter(({ status }) => status === 'completed');
    expect(rows).toHaveLength(CHANNELS.length);
    return rows;
  }, 200_000);
  expect(provider.pageLoads('lake')).toBe(before + 2);
  expect(provider.pageLoads('harbour')).toBeGreaterThan(2);
  for (const { report } of saved) {
    const path = String((report as JsonRecord).file_path);
    const show = ['-show_entries', 'stream=codec_name,width,height', '-of', 'csv=p=0', path];
    expect((await promisify(execFile)('ffprobe', ['-v', 'error', ...show])).stdout).toMatch(
      /^h264,1920,1080\s+aac/m,
    );
    const [pictures, sound] = await Promise.all([timeStamps(path, 'v'), timeStamps(path, 'a')]);
    expect([pictures.steps, sound.steps]).toEqual([[3000], [1920]]); // 30 pictures a second
    expect(pictures.seconds).toBeGreaterThan(45); // one stream ended after about 30 s
  }
  expect(agent.lines.filter((line) => /token=|\/tve\/[\w-]{24}|sso=/.test(line))).toEqual([]);
});

/** `steps`: The distinct distances between the time stamps of a stream, in 1/90000 s. One when nothing is missing. */
async function timeStamps(path: string, stream: 'v' | 'a'): Promise<{ steps: number[]; seconds: number }> {
  const show = ['-select_streams', stream, '-show_entries', 'packet=pts', '-of', 'csv=p=0', path];
  const { stdout } = await promisify(execFile)('ffprobe', ['-v', 'error', ...show], { maxBuffer: 1e8 });
  const stamps = stdout
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number);
  const steps = stamps.slice(1).map((stamp, index) => stamp - (stamps[index] ?? 0));
  return { steps: [...new Set(steps)], seconds: steps.reduce((sum, step) => sum + step, 0) / 90_000 };
}
