/** What the agent can still do while a drive with films, recordings or live streams does not answer. */
import { execFile } from 'node:child_process';
import { lookup } from 'node:dns/promises';
import { statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../household.js';
import type { LibraryHousehold } from '../library/libraryHousehold.js';
import { startLibraryHousehold } from '../library/libraryHousehold.js';
import type { TestDrive } from '../silentDrive.js';
import { canMountDrives, mountDrive } from '../silentDrive.js';

let home: LibraryHousehold;
let nas: string;
let drive: TestDrive;
let recorder: typeof import('../../src/services/recording/recorder.js');
let folders: typeof import('../../src/services/core/recordingsDir.js');

beforeEach(async () => {
  home = await startLibraryHousehold(undefined, { tuners: 3, localServer: true });
  nas = join(home.root, 'nas');
  // The drive is mounted before its folder and films are added, so that they lie on it and not on
  // the disk below.
  drive = await mountDrive(nas);
  recorder = await import('../../src/services/recording/recorder.js');
  folders = await import('../../src/services/core/recordingsDir.js');
  for (const name of ['Films', 'nas/Films']) await home.addFolder(name);
  home.addFilm('Films/own.mkv');
  // With the film on the household's own disk this makes nine, the number that the last test
  // expects a full scan to create.
  for (let n = 0; n < 8; n += 1) home.addFilm(`nas/Films/${n}.mkv`);
});
afterEach(async () => {
  delete process.env.TREVIK_LIVE_BUFFER_DIR;
  // The drive answers again before the household closes, so that work still waiting for it cannot
  // hold up the closing. It is unplugged last, after the household has finished.
  drive.wake();
  await home.close();
  drive.unplug();
});

/**
 * The port is read at each call, so it may be set after this module has loaded.
 */
const ask = (path: string) => fetch(`http://127.0.0.1:${process.env.TREVIK_LOCAL_PORT}${path}`);
const film = (name: string) => {
  // The id comes from the items the backend holds, so a scan must have run before a film can be
  // asked for.
  const item = home.backend.libraryItems.items.find(({ source_path }) => source_path.endsWith(name));
  return `/library/${item?.id}`;
};

/** Records a programme into the given folder, and waits until the file grows. */
async function record(title: string, folder: string): Promise<void> {
  await folders.setRecordingsDir(folder);
  const id = await home.record({ title });
  const recording = recorder.getActiveRecordings().find(({ recordingId }) => recordingId === id);
  // Without a matching recording the path is empty, and the next expectation fails instead of the
  // wait below running on.
  const path = recording?.filePath ?? '';
  expect(path).toContain(folder);
  // A missing file counts as size 0. More than 1 MiB must be written, which shows that data really
  // arrives in the folder.
  await until(() => (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 1_048_576);
}

async function stopRecordings(): Promise<void> {
  await Promise.all(
    recorder.getActiveRecordings().map(({ recordingId }) => recorder.stopRecording(recordingId)),
  );
}

/** Starts to play a film that is too large for the buffers between the drive and the player. */
async function startPlaying(): Promise<Response> {
  // The film grows to 300 MB without that much data being written. The change goes through the
  // inner path of the drive rather than its mount point.
  truncateSync(join(drive.inside, 'Films/0.mkv'), 300_000_000);
  return ask(film('nas/Films/0.mkv'));
}

/** `start` runs before the drive falls silent, and returns what happens then. That may wait until the drive is back. */
const SITUATIONS: Record<string, () => Promise<() => Promise<unknown>>> = {
  async 'two recordings end on it'() {
    for (const title of ['News', 'Film']) await record(title, join(nas, 'Recordings'));
    return async () => {
      await stopRecordings();
      // Both recordings must still report their outcome, even if that is possible only after the
      // drive has come back.
      await until(() => home.outcomes.length === 2);
    };
  },
  async 'the details window lists its recordings'() {
    await record('News', join(nas, 'Recordings'));
    // The recordings have ended before the drive falls silent, so only the listing has to deal
    // with it.
    await stopRecordings();
    const { getDetailsSnapshot } = await import('../../src/services/desktop/statusSnapshot.js');
    return () => getDetailsSnapshot({ signedIn: true });
  },
  async 'eight of its films are being probed'() {
    const { runMediaProcess } = await import('../../src/services/media/mediaProcess.js');
    const films = [0, 1, 2, 3, 4, 5, 6, 7].map((n) => join(nas, `Films/${n}.mkv`));
    return () =>
      Promise.all(films.map((path) => runMediaProcess('ffprobe', [path], { timeLimitMs: 30_000 })));
  },
  async 'a player plays one of its films, and others ask for another one and for the free space'() {
    const playing = await startPlaying();
    // The response has begun before the silence, and its body is read during it. The full length
    // proves that playback continues after the pause without losing anything.
    return async () => {
      const others = Promise.all([film('nas/Films/1.mkv'), '/storage/summary'].map(ask));
      expect((await playing.arrayBuffer()).byteLength).toBe(300_000_000);
      await others;
    };
  },
  async 'live streams have their buffer on it'() {
    // The folder is set before the first request, so that the stream starts with its buffer on the
    // drive.
    process.env.TREVIK_LIVE_BUFFER_DIR = join(nas, 'LiveBuffer');
    const playlist = '/stream/7.1/playlist.m3u8';
    expect((await ask(playlist)).status).toBe(200);
    return () => ask(playlist);
  },
};

test.runIf(canMountDrives()).each(Object.entries(SITUATIONS))(
  'plays and records on other disks while a drive is silent and %s',
  async (_, start) => {
    await home.scan();
    // What the situation needs from the drive is prepared while it still answers. The returned
    // function is called only after silence.
    const continueSilently = await start();
    drive.silence();
    // This is not awaited yet, because it may finish only after the drive wakes.
    const work = continueSilently();
    // In Node, lookup and file operations share one small pool of threads. If calls stuck on the
    // drive filled it, the lookup would hang here. Starting a process and answering a request must
    // work as well.
    await Promise.all([lookup('localhost'), promisify(execFile)('true'), ask('/health')]);
    expect((await (await ask(film('Films/own.mkv'))).arrayBuffer()).byteLength).toBeGreaterThan(0);
    // A new recording on another disk must start and grow while the drive is still silent.
    await record('On time', join(home.root, 'Recordings'));

    drive.wake();
    await work;
    // The agent notices that the drive is back a moment after it.
    await vi.waitFor(async () => expect((await ask(film('nas/Films/2.mkv'))).status).toBe(200));
  },
);

test.runIf(canMountDrives())('cancels a scan at once while it waits for a silent drive', async () => {
  const scanner = await import('../../src/services/library/libraryScanner.js');
  drive.silence();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }); // so that the agent never stops waiting for the drive
  // The scan is left running, since it can end only through the cancellation below.
  const scan = scanner.startScan();
  await until(() => scanner.getScanState().phase === 'walking');
  await promisify(execFile)('true'); // meanwhile, the scan asks the drive
  scanner.cancelScan();
  // The drive is still silent here, so the scan must resolve without an answer from it.
  expect(await scan).toMatchObject({ cancelled: true });
  vi.useRealTimers();

  drive.wake();
  // The cancelled scan leaves nothing behind that blocks the next one, which finds one film on the
  // own disk and eight on the drive.
  expect(await home.scan()).toMatchObject({ cancelled: false, created: 9 });
});
