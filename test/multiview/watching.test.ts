/** Tests the multiview in a browser, on the demo's page. */
import type { Browser, Page } from 'playwright-core';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { addPage } from '../../household/demo/page.js';
import { FLASHING_CHANNELS } from '../../household/tuner/channels.js';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { findBrowser } from '../../src/shell/linux/browser.js';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { endMultiview } from './end.js';

/**
 * For steps that depend on the tuners, the encoder or the player. The limits of the tests are
 * longer, so that a failed step reports its own expectation.
 */
const WAIT = { timeout: 100_000, interval: 500 };

let home: Household;
let browser: Browser;
beforeAll(async () => {
  // Four channels at once need all four tuners, and the second test relies on there being no spare
  // one.
  home = await startHousehold({ tuners: 4, localServer: true });
  home.box.channels = FLASHING_CHANNELS;
  await home.restart(); // the agent reads the channels anew
  addPage({ backend: home.backend, agentPort: LOCAL_PORT });
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
});
afterAll(async () => {
  // The start may have failed before `browser` or `home` was set, hence the optional calls.
  await browser?.close();
  await endMultiview();
  await home?.close();
});

test('shows each channel in its place, and a click on one brings its sound without stopping the picture', async () => {
  const page = await browser.newPage();
  await page.goto(home.backend.url);
  const startedAt = performance.now();
  const button = page.getByRole('button', { name: 'Four channels at once' });
  await button.click();
  await vi.waitFor(async () => {
    // On a busy machine, the first segments can take longer than the agent lets a player wait.
    if ((await page.getByRole('status').textContent())?.includes('does not play')) await button.click();
    expect(await timeOf(page)).toBeGreaterThan(0);
  }, WAIT);
  console.log(`played after ${((performance.now() - startedAt) / 1000).toFixed(1)} s`);
  await vi.waitFor(async () => {
    // The order is top left, top right, bottom left, bottom right, so the colours also prove the
    // place of each channel. Polling allows for tiles that do not show their colour yet.
    expect(await coloursOf(page)).toEqual(['red', 'green', 'blue', 'grey']);
  }, WAIT);
  // A string is evaluated inside the page, where `video` is a global name.
  expect(await page.evaluate('[video.videoWidth, video.videoHeight]')).toEqual([1920, 1080]);

  const { width = 0, height = 0 } = (await page.locator('video').boundingBox()) ?? {};
  const sounds: string[] = [];
  // The requests reveal which sound the player loads: "seg_slot3_12.ts" gives "slot3". Requests
  // for other files do not match and are ignored.
  page.on('request', (request) => {
    const sound = /seg_(slot\d)_\d+\.ts$/.exec(request.url())?.[1];
    if (sound !== undefined) sounds.push(sound);
  });
  // Tiles count from 0, row by row, so the lower right corner is tile 3 and the upper right one is
  // tile 1.
  for (const [tile, x, y] of [
    [3, 0.9, 0.9],
    [1, 0.9, 0.1],
  ] as const) {
    // Read before the click, so that the 4 s further on cover the change of sound as well.
    const before = await timeOf(page);
    await page.locator('video').click({ position: { x: width * x, y: height * y } });
    await vi.waitFor(() => expect(sounds.at(-1)).toBe(`slot${tile}`), WAIT);
    await vi.waitFor(async () => expect(await timeOf(page)).toBeGreaterThan(before + 4), WAIT);
    // Tile 3 carries channel 24.1 and tile 1 carries 22.1.
    expect(await page.getByRole('heading', { name: `You hear 2${tile + 1}.1` }).count()).toBe(1);
    expect(await page.evaluate('video.paused')).toBe(false);
  }
  await page.close();
}, 400_000); // a browser is slow on a busy machine

test('a page that is left frees the tuners of its four channels, and a channel plays again when there are too few for them', async () => {
  // The agent runs in this process, so the test can ask its module directly whether the composite
  // is active.
  const { isCompositeActive } = await import('../../src/services/multiview/compositor.js');
  const page = await browser.newPage();
  await page.goto(home.backend.url);
  const button = page.getByRole('button', { name: 'Four channels at once' });
  await button.click();
  await vi.waitFor(() => expect(isCompositeActive()).toBe(true), WAIT);
  // The reload gives the page no chance to end the multiview by a click. The agent has to notice
  // by itself that nobody watches.
  await page.reload();
  await vi.waitFor(() => expect(isCompositeActive()).toBe(false), WAIT);

  // The recording keeps one tuner of four. The refusal below speaks of 3 free ones, so the tuner
  // of the watched channel 21.1 does not count as taken.
  await home.record({ channel_number: '22.1' });
  await page.getByRole('button', { name: '21.1' }).click();
  await vi.waitFor(async () => expect(await timeOf(page)).toBeGreaterThan(0), WAIT);
  await button.click();
  const refusal = page.getByText('Composite needs 4 tuners but only 3 are free');
  await refusal.waitFor();
  // First below 1 s and then above it: the position has gone back to the start, and the picture
  // moves on from there.
  await vi.waitFor(async () => expect(await timeOf(page)).toBeLessThan(1), WAIT); // the channel starts anew
  await vi.waitFor(async () => expect(await timeOf(page)).toBeGreaterThan(1), WAIT);
  // The message must outlast the restart of the channel, or the user would not learn why the
  // multiview did not come.
  expect(await refusal.count()).toBe(1);
}, 200_000);

/**
 * Defined below the tests that use it, which works because they run only after the whole module
 * has been evaluated.
 */
const timeOf = (page: Page) => page.evaluate<number>('video.currentTime');

/** Returns the colour in the middle of each quarter of the picture. */
function coloursOf(page: Page): Promise<string[]> {
  // Shrinks the picture to 4 by 4 pixels and reads the corner ones. A pixel whose strongest and
  // weakest parts differ by less than 40 has no colour: (128, 128, 128) is grey, as 128 lies
  // between 60 and 200. (200, 30, 30) differs by 170, and red is the strongest.
  return page.evaluate(`(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4, height: 4 });
    const context = canvas.getContext('2d');
    context.drawImage(video, 0, 0, 4, 4);
    return [[0, 0], [3, 0], [0, 3], [3, 3]].map(([x, y]) => {
      const [red, green, blue] = context.getImageData(x, y, 1, 1).data;
      const strongest = Math.max(red, green, blue);
      if (strongest - Math.min(red, green, blue) < 40) return strongest > 200 ? 'white' : strongest < 60 ? 'black' : 'grey';
      return strongest === red ? 'red' : strongest === green ? 'green' : 'blue';
    });
  })()`);
}
