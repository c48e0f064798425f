/** The whole agent while films are watched and downloaded: outages, quits and crashes. */
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { RunningAgent } from '../../household/harness.js';
import { processesOf, startAgent, stopAgents } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';
import { CONVERSION_LIMIT_MS, lengthenFilm, makeFilm } from '../library/films.js';

let backend: Backend;
let desktop: Desktop;
let home: string;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'play-'));
  [backend, desktop] = await Promise.all([startBackend(), startDesktop(['keyring'])]);
  const keychain = createKeychain();
  await keychain.connect(desktop.bus);
  await backend.session.signIn(keychain);

  const folder = join(home, 'Films');
  mkdirSync(folder);
  const short = await makeFilm(join(folder, 'short.ts'), { video: 'mpeg2', audio: 'ac3' });
  const long = await lengthenFilm(short, 120, join(folder, 'long.ts'));
  backend.library.folders.set('ann', [
    { id: 'films', agent_id: 'device-of-ann', path: folder, enabled: true },
  ]);
  backend.libraryItems.items = [
    { id: 'short', source_path: short },
    { id: 'long', source_path: long },
  ];
});
afterEach(stopAgents);
afterAll(async () => {
  await Promise.all([backend.close(), desktop.stop()]);
  await removeFolder(home);
});

async function start(): Promise<RunningAgent> {
  const agent = await startAgent({ home, env: { ...desktop.env, BACKEND_URL: backend.url } });
  await agent.line('hlsCachedPlaylistEnabled=true');
  return agent;
}

async function get({ port, lines }: RunningAgent, path: string): Promise<string> {
  const answer = await fetch(`http://127.0.0.1:${port}/library/${path}`);
  expect(answer.status, lines.findLast((line) => line.includes('library 404')) ?? path).toBe(200);
  return answer.text();
}

const cache = (...names: string[]) => join(home, 'Trevik', '.cache', ...names);
const converters = () => processesOf(home).filter((command) => command.includes(cache())).length;
/** What the agent ends on its way out ends a moment after it. */
const nothingRuns = () => vi.waitFor(() => expect(processesOf(home)).toEqual([]));

/** Has a long film converted, for watching and for taking along. */
async function convertLong(agent: RunningAgent): Promise<void> {
  await get(agent, 'long/stream.m3u8');
  await get(agent, 'long/download-720.json');
  await vi.waitFor(() => expect(converters()).toBe(2));
}

test('a film that is still being converted keeps playing at home while the tunnel is down', async () => {
  const agent = await start();
  const film = 'long/stream-t2340.m3u8';
  expect(await get(agent, film)).not.toContain('#EXT-X-ENDLIST');
  backend.tunnel.refuseUpgrade = 503;
  backend.tunnel.sockets.at(-1)?.socket.terminate();
  await agent.line('Disconnected');
  await vi.waitFor(
    async () => expect(await get(agent, film)).toContain('#EXT-X-ENDLIST'),
    CONVERSION_LIMIT_MS,
  );
  backend.tunnel.refuseUpgrade = null;
  await agent.stop();
});

test('a quit ends all conversions; after a crash, the next start deletes unfinished ones and reuses the others', async () => {
  const quit = await start();
  await get(quit, 'short/stream.m3u8');
  await vi.waitFor(
    () => expect(readdirSync(cache('hls', 'lib', 'short'))).toContain('.complete'),
    CONVERSION_LIMIT_MS,
  );
  await convertLong(quit);
  await quit.stop();
  await nothingRuns();

  const crash = await start();
  await convertLong(crash);
  await crash.stop('SIGKILL');
  expect(converters()).toBe(2);

  const last = await start();
  await vi.waitFor(() => {
    expect(converters()).toBe(0);
    expect(readdirSync(cache('hls', 'lib'))).not.toContain('long');
    expect(readdirSync(cache('downloads'))).toEqual([]);
  });
  await get(last, 'short/stream.m3u8');
  expect(last.lines.join()).not.toContain('generate start');
  await last.stop();
  await nothingRuns();
});
