/** The whole agent with a household's films: what the backend asks of it, and what it knows after a restart. */
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Router } from '../../household/backend/router.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { processesOf, startAgent, stopAgents } from '../../household/harness.js';
import { AUTHORITY_FILE } from '../../household/provider/authority.js';
import { removeFolder } from '../../household/removeFolder.js';
import { startSecureHost } from '../../household/secureHost.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';
import type { JsonRecord } from '../../src/util/records.js';
import type { LibraryHousehold } from '../library/libraryHousehold.js';
import { startLibraryHousehold } from '../library/libraryHousehold.js';

let household: LibraryHousehold;
let desktop: Desktop;
let subtitles: Router;
let home: string;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'lib-'));
  [household, desktop, subtitles] = await Promise.all([
    startLibraryHousehold(),
    startDesktop(['keyring']),
    startSecureHost(),
  ]);
  const keychain = createKeychain();
  await keychain.connect(desktop.bus);
  await household.backend.session.signIn(keychain);
});
afterEach(stopAgents);
afterAll(async () => {
  await Promise.all([household.close(), desktop.stop(), subtitles.close()]);
  await removeFolder(home);
});

const start = () =>
  startAgent({
    home,
    env: {
      ...desktop.env,
      BACKEND_URL: household.backend.url,
      TREVIK_SUBTITLE_HOSTS: 'subtitles.invalid, localhost',
      NODE_EXTRA_CA_CERTS: AUTHORITY_FILE,
    },
  });

const storedIn = (name: string) => readFileSync(join(home, '.trevik', name), 'utf8');

test('fetches subtitles only from the trusted service, knows the library after a restart, and quits during a scan', async () => {
  const { backend } = household;
  const films = await household.addFolder('Films');
  household.addFilm('Films/Film.2019.mkv');
  const agent = await start();
  await agent.line('[tunnel] hello_ack');
  const tunnel = backend.tunnel.sockets.at(-1);
  tunnel?.send({ type: 'library:rescan' });
  await agent.line('[tunnel] library:rescan finished (1 new, 0 removed)');

  const { port } = new URL(subtitles.url);
  const cue = '1\n00:00:01,000 --> 00:00:02,000\nBonjour\n';
  const redirect = (location: string) => ({ status: 302, headers: { location } });
  const serve = (
    path: string,
    answer: { status?: number; headers?: Record<string, string>; body?: Buffer },
  ) => subtitles.route(`GET ${path}`, () => answer, { open: true });
  serve('/cue', { body: Buffer.from(cue) });
  serve('/full', { body: Buffer.from(cue.padEnd(5 * 1024 * 1024)) });
  serve('/too-large', { body: Buffer.from(cue.padEnd(5 * 1024 * 1024 + 1)) });
  serve('/utf-16', { body: Buffer.from(cue, 'utf16le') });
  serve('/elsewhere', redirect(`https://127.0.0.1:${port}/cue`));
  serve('/unencrypted', redirect(`http://localhost:${port}/cue`));
  serve('/1', redirect('/cue'));
  serve('/2', redirect('/1'));
  serve('/3', redirect(`https://user:password@localhost:${port}/2`));
  serve('/4', redirect('/3'));

  const saved = { ok: true, subtitleId: expect.any(String) };
  const refused = (error: string) => ({ ok: false, error });
  const cases: [path: string, language: string, answer: JsonRecord, others?: JsonRecord][] = [
    ['/cue', 'fr', saved],
    ['/cue', 'fr', refused('exists')],
    ['/3', 'de', saved],
    ['/full', 'xx', { ok: true, subtitleId: null }],
    ['/4', 'it', refused('download_failed')],
    ['/missing', 'it', refused('download_failed')],
    ['/too-large', 'it', refused('too_large')],
    ['/utf-16', 'it', refused('not_text')],
    ['/elsewhere', 'it', refused('untrusted_url')],
    ['/unencrypted', 'it', refused('untrusted_url')],
    ['/cue', 'it', refused('untrusted_url'), { url: `https://not-localhost:${port}/cue` }],
    ['/cue', 'ita', refused('failed')],
    ['/cue', 'it', refused('unknown_item'), { itemId: 'unknown' }],
  ];
  for (const [index, [path, language, answer, others]] of cases.entries()) {
    const request = { requestId: `r-${index}`, itemId: backend.libraryItems.items[0]?.id, language };
    const url = `https://localhost:${port}${path}`;
    tunnel?.send({ type: 'library:subtitle_fetch', url, ...request, ...others });
    const answers = () => tunnel?.messages.filter(({ requestId }) => requestId === request.requestId);
    await vi.waitFor(() => expect(answers()).toHaveLength(1));
    const { requestId } = request;
    expect(answers(), path).toEqual([{ type: 'library:subtitle_fetch_result', requestId, ...answer }]);
  }
  const names = ['Film.2019.de.srt', 'Film.2019.fr.srt', 'Film.2019.mkv', 'Film.2019.xx.srt'];
  expect(readdirSync(films).sort()).toEqual(names);
  expect(backend.libraryItems.items[0]?.subtitles?.map((row) => row.language)).toEqual(['fr', 'de']);
  expect(subtitles.requests.every(({ headers }) => headers.authorization === undefined)).toBe(true);
  await agent.stop();

  const next = await start();
  await next.line('[libraryWarming] warmed 1 items, 2 subtitles');

  for (let n = 0; n < 200; n += 1) household.addFilm(`Films/${n}.mkv`);
  backend.tunnel.sockets.at(-1)?.send({ type: 'library:rescan' });
  const probes = () => processesOf(home).filter((command) => command.includes('ffprobe'));
  await vi.waitFor(() => expect(probes()).not.toEqual([]), { interval: 5 });
  expect(await next.stop()).toBe(0);
  expect(probes()).toEqual([]);
  expect(backend.libraryItems.items).toHaveLength(1);
});

test('plays films after a restart while the backend does not answer, but none of a folder that was disabled before', async () => {
  const { backend } = household;
  await household.addFolder('Series');
  const films = ['Films/Kept.mkv', 'Series/Disabled.mkv'].map((name) => household.addFilm(name));
  const agent = await start();
  await agent.line('[tunnel] hello_ack');
  const tunnel = backend.tunnel.sockets.at(-1);
  tunnel?.send({ type: 'library:rescan' });
  await agent.line('[tunnel] library:rescan finished');
  for (const folder of backend.library.folders.get('ann') ?? [])
    folder.enabled &&= !folder.path.endsWith('Series');
  tunnel?.send({ type: 'library:rescan' });
  await vi.waitFor(() => expect(storedIn('library-folders.json')).toContain('"enabled":false'));
  await vi.waitFor(() => expect(storedIn('library-paths.json')).toContain('Kept.mkv'));
  await agent.stop('SIGKILL');

  backend.setFault('*', 'down');
  backend.tunnel.refuseUpgrade = 503;
  const next = await start();
  const answers = films.map(async (path) => {
    const item = backend.libraryItems.items.find(({ source_path }) => source_path === path);
    const playlist = await fetch(`http://127.0.0.1:${next.port}/library/${item?.id}/stream.m3u8`);
    return playlist.status;
  });
  expect(await Promise.all(answers)).toEqual([200, 404]);
});
