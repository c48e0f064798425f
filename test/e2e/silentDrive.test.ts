/** Runs and ends the whole agent while a drive does not answer. */
import { mkdirSync, mkdtempSync, readdirSync, statSync, symlinkSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { processesOf, startAgent, stopAgents } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';
import type { LibraryHousehold } from '../library/libraryHousehold.js';
import { startLibraryHousehold } from '../library/libraryHousehold.js';
import { canMountDrives, mountDrive } from '../silentDrive.js';

/**
 * Both tests share the household and its backend. The second one makes a home of its own, so
 * `home` belongs to the first.
 */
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

// Skipped on computers that cannot mount such a drive.
test.runIf(canMountDrives())('ends at once while a player waits for a film on a silent drive', async () => {
  const { backend, root } = household;
  // The agent sees the drive at `nas` below the root. `drive.inside` leads to the same files from
  // behind, so the test can change them there.
  const drive = await mountDrive(join(root, 'nas'));
  onTestFinished(() => drive.unplug());
  await household.addFolder('nas/Films');
  household.addFilm('nas/Films/Film.mkv');
  const agent = await startAgent({ home, env: { ...desktop.env, BACKEND_URL: backend.url } });
  // The message below goes to the newest socket, which must have completed its greeting first.
  await agent.line('[tunnel] hello_ack');
  backend.tunnel.sockets.at(-1)?.send({ type: 'library:rescan' });
  // The film's address needs the id of its library item, which exists only after this scan.
  await agent.line('[tunnel] library:rescan finished (1 new, 0 removed)');
  // Nobody reads the body of the answer below, and 300 MB do not fit into the socket buffers. The
  // transfer is therefore still open when the drive falls silent.
  truncateSync(join(drive.inside, 'Films/Film.mkv'), 300_000_000);
  const url = `http://127.0.0.1:${agent.port}/library/${backend.libraryItems.items[0]?.id}`;
  const film = await fetch(url);
  expect(film.status).toBe(200);

  drive.silence();
  // These requests fail when the agent ends under them. The catch turns that into a result, so
  // that waiting for them cannot fail the test.
  const others = [url, `${url}/stream.m3u8`].map((address) => fetch(address).catch(() => null));
  expect(await agent.stop()).toBe(0);
  await Promise.all(others);
  // A process that is stuck in a read may be unable to end until the drive answers, so the drive
  // wakes before the check.
  drive.wake();
  await vi.waitFor(() => expect(processesOf(home)).toEqual([]));
});

test.runIf(canMountDrives())(
  'starts, records, reports and ends while ~/Trevik leads to a silent drive, and writes its journals when that answers',
  async () => {
    const { backend, root } = household;
    const [drive, box] = await Promise.all([
      mountDrive(join(root, 'usb')),
      startTunerBox({ ip: '127.9.0.2' }),
    ]);
    const ownHome = mkdtempSync(join(tmpdir(), 'linked-'));
    // The drive goes first: the home holds a link into it, and a silent drive could hold up the
    // cleaning.
    onTestFinished(async () => {
      drive.unplug();
      await Promise.all([box.close(), removeFolder(ownHome)]);
    });
    // Folder and link are made before the drive falls silent, since the agent must meet a link
    // that already leads to a drive without an answer.
    mkdirSync(join(drive.inside, 'Trevik'));
    symlinkSync(join(root, 'usb/Trevik'), join(ownHome, 'Trevik'));
    backend.schedules.add(0, 600, { title: 'News', channel_number: '2.1' });
    drive.silence();
    // The recordings go to a folder outside the link, so they can be written while everything
    // below `~/Trevik` hangs.
    const agent = await startAgent({
      home: ownHome,
      env: {
        ...{ ...desktop.env, BACKEND_URL: backend.url, HDHOMERUN_IP: box.ip },
        TREVIK_RECORDINGS_DIR: join(ownHome, 'Recordings'),
      },
    });
    await agent.line('[tunnel] hello_ack');
    const file = /→ (.+\.ts) \(/.exec(await agent.line('Started: "News"'))?.[1] ?? '';
    await vi.waitFor(() => expect(statSync(file).size).toBeGreaterThan(1_048_576));
    // The first test records nothing, so the first row is that of "News". The object is kept, and
    // the waits below see its status change.
    const [row] = backend.recordings.rows.values();
    backend.tunnel.sockets.at(-1)?.send({ type: 'recording:stop', recording_id: row?.id });
    await vi.waitFor(() => expect(row?.status).toBe('partial'));
    await vi.waitFor(() => expect(backend.libraryItems.items.at(-1)?.title_raw).toBe('News'));
    drive.wake();
    const journal = join(drive.inside, 'Trevik/.cache/library-imports');
    // The film was imported while the drive was silent, so its one entry must have been held back
    // until now.
    await vi.waitFor(() => expect(readdirSync(journal)).toHaveLength(1));
    // Silent once more, so that the quit, too, has to manage without the drive.
    drive.silence();
    expect(await agent.stop()).toBe(0);
  },
);
