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

const WAIT = { timeout: 100_000, interval: 500 };

let home: Household;
let browser: Browser;
beforeAll(async () => {
  home = await startHousehold({ tuners: 4, localServer: true });
  home.box.channels = FLASHING_CHANNELS;
  await home.restart(); // the agent reads the channels anew
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
});
afterAll(async () => {
  await browser?.close();
  await endMultiview();
  await home?.close();
});

test('shows each channel in its place, and a click on one brings its sound without stopping the picture', async () => {
  addPage({ backend: home.backend, agentPort: LOCAL_PORT });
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
    expect(await coloursOf(page)).toEqual(['red', 'green', 'blue', 'grey']);
  }, WAIT);
  expect(await page.evaluate('[video.videoWidth, video.videoHeight]')).toEqual([1920, 1080]);

  const { width = 0, height = 0 } = (await page.locator('video').boundingBox()) ?? {};
  const sounds: string[] = [];
  page.on('request', (request) => {
    const sound = /seg_(slot\d)_\d+\.ts$/.exec(request.url())?.[1];
    if (sound !== undefined) sounds.push(sound);
  });
  for (const [tile, x, y] of [
    [3, 0.9, 0.9],
    [1, 0.9, 0.1],
  ] as const) {
    const before = await timeOf(page);
    await page.locator('video').click({ position: { x: width * x, y: height * y } });
    await vi.waitFor(() => expect(sounds.at(-1)).toBe(`slot${tile}`), WAIT);
    await vi.waitFor(async () => expect(await timeOf(page)).toBeGreaterThan(before + 4), WAIT);
    expect(await page.getByRole('heading', { name: `You hear 2${tile + 1}.1` }).count()).toBe(1);
    expect(await page.evaluate('video.paused')).toBe(false);
  }
}, 400_000); // a browser is slow on a busy machine

const timeOf = (page: Page) => page.evaluate<number>('video.currentTime');

/** Returns the colour in the middle of each quarter of the picture. */
function coloursOf(page: Page): Promise<string[]> {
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
