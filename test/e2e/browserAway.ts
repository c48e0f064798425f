/** Plays a channel in a browser on a page of the dashboard, then requests it from a page of another site. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { chromium } from 'playwright-core';
import { PROD_ORIGINS } from '../../src/services/viewers/browserOrigins.js';
import { findBrowser } from '../../src/shell/linux/browser.js';

/**
 * Takes the playlist's address and the ticket from the command line, in that order.
 */
const [playlist = '', ticket = ''] = process.argv.slice(2);
/**
 * The player's source is put into the page itself, so the page has no script to fetch.
 */
const hls = readFileSync(createRequire(import.meta.url).resolve('hls.js/dist/hls.min.js'), 'utf8');
const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });

async function open(origin: string) {
  const context = await browser.newContext({ ignoreHTTPSErrors: true });
  const page = await context.newPage();
  const body = `<video id="video" muted></video><script>${hls}</script>`;
  // Answers the request inside the browser, so the page has the given origin without any server
  // being contacted there.
  await page.route(`${origin}/`, (route) => route.fulfill({ contentType: 'text/html', body }));
  await page.goto(`${origin}/`);
  return page;
}

const dashboard = await open(PROD_ORIGINS[0] ?? '');
// Passed as text because it runs in the page. `JSON.stringify` quotes the values, and the ticket
// goes along as a header on each request of the player.
await dashboard.evaluate(`{
  const authorize = (xhr) => xhr.setRequestHeader('Authorization', ${JSON.stringify(`Bearer ${ticket}`)});
  const player = new Hls({ xhrSetup: authorize, manifestLoadPolicy: { default: {
    maxTimeToFirstByteMs: 40_000, maxLoadTimeMs: 60_000, timeoutRetry: null, errorRetry: null } } });
  player.on(Hls.Events.ERROR, (_, error) => { if (error.fatal) window.failure = error.details; });
  player.loadSource(${JSON.stringify(playlist)});
  player.attachMedia(video);
  video.play();
}`);
// Ends at the first fatal error or after more than one second of playback, so a failure is
// reported at once instead of running into the time limit.
await dashboard.waitForFunction('window.failure || video.currentTime > 1', null, { timeout: 120_000 });
const failure = await dashboard.evaluate('window.failure');

const stranger = await open('https://evil.example');
/**
 * The ticket is in the address here, so the request is a simple one without extra headers.
 */
const url = JSON.stringify(`${playlist}?dt=${ticket}`);
/**
 * Yields the text if the browser lets the other site read the answer, and 'nothing' if the request
 * is rejected.
 */
const read = await stranger.evaluate(`fetch(${url}).then((answer) => answer.text(), () => 'nothing')`);
await browser.close();
// One line of JSON for the caller, where a null failure means that the channel played.
console.log(JSON.stringify({ failure: failure ?? null, strangerReads: read }));
