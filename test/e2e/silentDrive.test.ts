/** Ends the whole agent while a drive does not answer. */
import { mkdtempSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { processesOf, startAgent, stopAgents } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';
import type { LibraryHousehold } from '../library/libraryHousehold.js';
import { startLibraryHousehold } from '../library/libraryHousehold.js';
import { canMountDrives, mountDrive } from '../silentDrive.js';

let household: LibraryHousehold;
let desktop: Desktop;
let home: string;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'nas-'));
  [household, desktop] = await Promise.all([startLibraryHousehold(), startDesktop(['keyring'])]);
  const keychain = createKeychain();
  await keychain.connect(desktop.bus);
  await household.backend.session.signIn(keychain);
});
afterEach(stopAgents);
afterAll(async () => {
  await Promise.all([household.close(), desktop.stop()]);
  await removeFolder(home);
});

test.runIf(canMountDrives())('ends at once while a player waits for a film on a silent drive', async () => {
  const { backend, root } = household;
  const drive = await mountDrive(join(root, 'nas'));
  onTestFinished(() => drive.unplug());
  await household.addFolder('nas/Films');
  household.addFilm('nas/Films/Film.mkv');
  const agent = await startAgent({ home, env: { ...desktop.env, BACKEND_URL: backend.url } });
  await agent.line('[tunnel] hello_ack');
  backend.tunnel.sockets.at(-1)?.send({ type: 'library:rescan' });
  await agent.line('[tunnel] library:rescan finished (1 new, 0 removed)');
  truncateSync(join(drive.inside, 'Films/Film.mkv'), 300_000_000);
  const url = `http://127.0.0.1:${agent.port}/library/${backend.libraryItems.items[0]?.id}`;
  const film = await fetch(url);
  expect(film.status).toBe(200);

  drive.silence();
  const others = [url, `${url}/stream.m3u8`].map((address) => fetch(address).catch(() => null));
  expect(await agent.stop()).toBe(0);
  await Promise.all(others);
  drive.wake();
  await vi.waitFor(() => expect(processesOf(home)).toEqual([]));
});
