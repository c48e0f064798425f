/** Tests a channel from the first request to the running picture. */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser, Page } from 'playwright-core';
import { chromium } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import { addPage } from '../../household/demo/page.js';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { findBrowser } from '../../src/shell/linux/browser.js';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { addUnknownTrack, CONVERSION_LIMIT_MS, makeFilm } from '../library/films.js';
import { ask } from './client.js';

/** About ten seconds of an SD channel, which become two segments. */
const RECORDED_BYTES = 2_000_000;

/**
 * One household with two tuners serves all tests of the file, because it is started only once. A
 * test that changes a fault must set it back, or the next test starts with it.
 */
let home: Household;
/**
 * Only the types are imported here. The modules themselves are loaded in beforeAll after the
 * household has started, whereas an ordinary import would load them before it exists.
 */
let recorder: typeof import('../../src/services/recording/recorder.js');
let streamer: typeof import('../../src/services/live/streamer.js');
let browser: Browser;
beforeAll(async () => {
  home = await startHousehold({ tuners: 2, localServer: true });
  recorder = await import('../../src/services/recording/recorder.js');
  streamer = await import('../../src/services/live/streamer.js');
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
});
// A stream left over from one test would otherwise occupy one of the two tuners in the next.
afterEach(() => home.freeTuners());
afterAll(async () => {
  // The question marks matter when beforeAll failed halfway: what was never started is then
  // undefined.
  await browser?.close();
  await home?.close();
});

/**
 * The page comes from the given backend but talks to the agent at LOCAL_PORT, so the choice of
 * backend decides the origin that the agent sees. The caller closes the page.
 */
async function openPlayer(dashboard: Backend) {
  addPage({ backend: dashboard, agentPort: LOCAL_PORT });
  const page = await browser.newPage();
  await page.goto(dashboard.url);
  return page;
}

const timeOf = (page: Page) => page.evaluate<number>('document.querySelector("video").currentTime');

test('the dashboard plays a channel, but the same page from another origin gets nothing', async () => {
  const page = await openPlayer(home.backend);
  await page.getByRole('button', { name: '5.1 LAKE', exact: true }).click();
  await vi.waitFor(async () => expect(await timeOf(page)).toBeGreaterThan(0.5));
  const before = await timeOf(page);
  // Two more seconds show that the picture keeps running and did not stop after the first frames.
  await vi.waitFor(async () => expect(await timeOf(page)).toBeGreaterThan(before + 2));
  // More channels, one after another, than there are tuners.
  for (const name of ['7.1 HILL', '2.1 HOME-HD']) {
    // With 5.1 this makes three channels for two tuners, so the last one depends on a tuner that
    // an earlier channel has given back.
    await page.getByRole('button', { name, exact: true }).click();
    await vi.waitFor(async () => expect(await page.getByRole('status').textContent()).toBe(''));
  }
  await page.close();

  // A second backend listens on another port and is therefore another origin, although page and
  // agent are the same.
  const stranger = await startBackend();
  const refused = await openPlayer(stranger);
  await vi.waitFor(async () =>
    expect(await refused.getByRole('status').textContent()).toContain('Failed to fetch'),
  );
  expect(await refused.getByText('LAKE').count()).toBe(0);
  await refused.close();
  await stranger.close();
});

test('plays a finished MPEG-2 recording in the browser from its start, and jumps to a later second', async () => {
  (await import('../../src/services/core/hlsCachedPlaylist.js')).setHlsCachedPlaylist(true);
  home.box.faults.startDelayMs = -15_000; // the recording is complete at once
  const id = await home.record({ channel_number: '2.2', title: 'Home Movie' });
  // HEAD returns the size without the content. While the header is missing, Number gives NaN,
  // which is not greater than anything, so the wait goes on.
  const size = async () =>
    (await ask(`/recording/${id}/${id}.ts`, { method: 'HEAD' })).headers['content-length'];
  await vi.waitFor(async () => expect(Number(await size())).toBeGreaterThan(RECORDED_BYTES));
  await recorder.stopRecording(id);
  home.box.faults.startDelayMs = 0;
  const page = await openPlayer(home.backend);
  await page.getByRole('button', { name: 'Home Movie' }).click();
  // The expression runs in the page and must give exactly true; a value that is merely truthy
  // keeps the wait going.
  const isSo = (what: string) =>
    vi.waitFor(async () => expect(await page.evaluate(what)).toBe(true), CONVERSION_LIMIT_MS);
  // One played range that starts below 1 means that playback began at the start of the recording
  // and not near its end.
  await isSo('video.played.length === 1 && video.played.start(0) < 1');
  // A video also advances without sound, so the decoded audio bytes are checked separately.
  await isSo('video.webkitAudioDecodedByteCount > 0');
  await isSo('video.duration > 8'); // the second segment is converted
  // The jump itself only sets 6.5. Passing 7 needs half a second of real playback from there.
  await page.evaluate('video.currentTime = 6.5');
  await isSo('video.currentTime > 7');
  await page.close();
});

test('the browser plays films with AAC sound for unusual speakers, and with sound that ffmpeg does not know', async () => {
  (await import('../../src/services/core/hlsCachedPlaylist.js')).setHlsCachedPlaylist(true);
  const { addLibraryFolder } = await import('../../src/services/library/libraryFolders.js');
  const { registerLocalItem } = await import('../../src/services/library/libraryMaps.js');
  const folder = mkdtempSync(join(tmpdir(), 'films-'));
  await addLibraryFolder(folder);
  const surround = await makeFilm(join(folder, 'surround.mp4'), { layout: '5.1(side)' });
  registerLocalItem('surround', surround);
  registerLocalItem('phone', await addUnknownTrack(surround, join(folder, 'phone.mp4')));
  const page = await openPlayer(home.backend);
  for (const id of ['surround', 'phone']) {
    const playlist = `http://127.0.0.1:${LOCAL_PORT}/library/${id}/stream.m3u8`;
    // The braces discard what play returns, so evaluate does not wait for it.
    await page.evaluate(`import('/page/player.js').then(({ play }) => { play('${id}', '${playlist}'); })`);
    const isPlaying = `video.currentTime > 1 && video.webkitAudioDecodedByteCount > 0`;
    await vi.waitFor(async () => expect(await page.evaluate(isPlaying)).toBe(true), CONVERSION_LIMIT_MS);
  }
  await page.close();
});

test('a hundred requests while the encoder starts, restarts and stops all get a playable playlist', async () => {
  // The 25 requests of a round start 150 ms apart, the last after 3.6 seconds. Requests 0 to 14
  // ask for 480p, and from request 15, at 2.25 seconds, the quality is 720p.
  const start = async (index: number) => {
    await delay(index * 150);
    const quality = index < 15 ? '480p' : '720p'; // this restarts the encoder for all viewers
    const master = await ask(`/stream/2.2/playlist.m3u8?quality=${quality}`);
    // In a master playlist the lines without a leading # are addresses, so the expression picks
    // the first variant.
    const variant = await ask(`/stream/2.2/${/^[^#].*/m.exec(master.body.toString())?.[0]}`);
    return [master, variant] as const;
  };
  for (let round = 0; round < 4; round += 1) {
    for (const [master, variant] of await Promise.all(
      Array.from({ length: 25 }, (_, index) => start(index)),
    )) {
      expect([master.status, variant.status]).toEqual([200, 200]);
      const lines = variant.body.toString().split('\n');
      // The address of a segment stands on the line after its #EXTINF. If that line were missing,
      // the entry would be undefined and fail the pattern below.
      const entries = lines.flatMap((line, at) => (line.startsWith('#EXTINF') ? [lines[at + 1]] : []));
      expect(entries.length).toBeGreaterThan(2);
      for (const entry of entries) expect(entry).toMatch(/^stream\d+\.ts$/);
    }
    // Stopping here makes the next round begin with a new start of the encoder. Four rounds of 25
    // give the hundred requests.
    streamer.stopStream('2.2');
  }
});
