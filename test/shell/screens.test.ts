/*
 * Starts a headless browser with two simulated screens side by side and checks that `freeScreen`
 * returns the area of the one that contains a given point. The test creates a tab, attaches to it,
 * and wraps the resulting session in a `Page`.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { freeScreen } from '../../src/shell/linux/appWindow.js';
import { Browser } from '../../src/shell/linux/browser.js';
import { Page } from '../../src/shell/linux/page.js';
import { PAGE_ORIGIN } from '../../src/shell/linux/pageFiles.js';

test('finds the screen with the tray icon when there are two', async () => {
  const flags = ['--headless', '--ozone-platform=headless', '--screen-info={1280x800}{1600x900}'];
  const browser = await Browser.start(join(homedir(), 'browser'), flags);
  onTestFinished(() => browser.close());
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page = new Page(browser, String(sessionId));
  // Must come before the navigation: the test itself answers the requests for `PAGE_ORIGIN`.
  await page.serve(async () => ({ status: 200, headers: [], body: Buffer.from(' ') }));
  await page.send('Page.navigate', { url: PAGE_ORIGIN });
  const left = { x: 0, y: 0, width: 1280, height: 800 };
  // The first screen ends at x = 1280, so 1200 lies on it and 1300 on the second.
  expect(await freeScreen(page, { x: 1200, y: 790 })).toEqual(left);
  expect(await freeScreen(page, { x: 1300, y: 790 })).toEqual({ x: 1280, y: 0, width: 1600, height: 900 });
});
