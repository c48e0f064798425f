/**
 * Shows a network's page below a bar of the agent. These are two windows that look and act like one, because a
 * network's page can refuse to be shown inside another page.
 */
import { asRecord } from '../../util/records.js';
import { settledWithin } from '../../util/settledWithin.js';
import type { WalkOptions, WalkWindow } from '../types.js';
import { freeScreen, openEmptyWindow, screenScale } from './appWindow.js';
import type { Browser } from './browser.js';
import { watchTraffic } from './pageTraffic.js';
import { allowWindows, closeTarget } from './pageWindows.js';
import { findWindow, joinWindows, setMinSize } from './windowManager.js';

const TITLE_BAR_HEIGHT = 40; // more than most desktops need
const CLOSE_LIMIT_MS = 5000;

/** Resolves when the window is visible. */
export async function openWalkWindow(browser: Browser, options: WalkOptions): Promise<WalkWindow> {
  const { title, barHeight, barLinkPrefix, watcher } = options;
  const bar = await openEmptyWindow(browser, title);
  // Both windows get the same title, so the bar's window must be found before the second one is
  // opened. `findWindow` remembers what it returned, and its next call then yields the network's
  // window.
  const barWindow = await findWindow(browser.pid, title, bar.page.ended);
  const network = await openEmptyWindow(browser, title);
  const networkWindow = await findWindow(browser.pid, title, network.page.ended);
  // Collects what has to be ended once the windows are gone, in the order in which it was set up.
  const undo: (() => void)[] = [];
  // The end of either page closes both targets, so neither half stays open alone.
  const closed = Promise.race([bar.page.ended, network.page.ended]).then(async () => {
    await Promise.all([bar, network].map(({ targetId }) => closeTarget(browser, targetId)));
  });
  try {
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: bar.targetId });
    const free = await freeScreen(bar.page);
    const bounds = {
      width: Math.min(options.width, free.width),
      height: Math.min(options.height, free.height - TITLE_BAR_HEIGHT),
    };
    // Centres the pair in the free area, less the title bar. With 1920 × 1040 free at 0, 0 and a
    // wanted size of 1200 × 800, `left` is 360 and `top` is 100.
    const left = Math.round(free.x + (free.width - bounds.width) / 2);
    const top = Math.round(free.y + (free.height - TITLE_BAR_HEIGHT - bounds.height) / 2);
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { ...bounds, left, top } });
    // Without a window manager both are null, and the windows stay separate with their normal
    // frames.
    if (barWindow !== null && networkWindow !== null) {
      const scale = await screenScale(network.page);
      await setMinSize(barWindow, { width: options.minWidth, height: options.minHeight }, scale);
      // `joinWindows` counts in pixels of the screen: a bar of 48 at a scale of 1.5 covers the top
      // 72.
      undo.push(await joinWindows(barWindow, networkWindow, Math.round(barHeight * scale)));
    }
    undo.push(allowWindows(browser, network.targetId));
    undo.push(await watchTraffic(browser, network.targetId, network.page.sessionId, watcher));

    await bar.page.send('Emulation.setScriptExecutionDisabled', { value: true });
    bar.page.on('Fetch.requestPaused', ({ requestId, request }) => {
      const { url } = request as { url: string };
      // A response without content (204) does not change the bar.
      bar.page.send('Fetch.fulfillRequest', { requestId, responseCode: 204 }).catch(() => {});
      options.onBarLink(url.slice(barLinkPrefix.length));
    });
    // Enabled after the handler is in place, because a paused request waits until it is answered.
    await bar.page.send('Fetch.enable', { patterns: [{ urlPattern: `${barLinkPrefix}*` }] });
  } catch (error) {
    // Closing the bar is enough, as `closed` then takes the network's window with it.
    await closeTarget(browser, bar.targetId);
    throw error;
  } finally {
    // Runs after success and failure alike, so a setup that stops halfway still ends the steps it
    // had finished.
    void closed.then(() => {
      for (const end of undo) end();
    });
  }

  const focus = async () => {
    const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId: bar.targetId });
    if (asRecord(bounds).windowState === 'minimized')
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    // The network's window comes last, so it ends up in front with the focus.
    for (const { targetId } of [bar, network])
      await browser.send('Target.activateTarget', { targetId }).catch(() => {});
  };
  await focus();
  return {
    async setBar(html) {
      // Unencoded, a `#` in the HTML would cut off the rest of the page.
      const url = `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
      await bar.page.send('Page.navigate', { url }).catch(() => {});
    },
    load: (url) => void network.page.send('Page.navigate', { url }).catch(() => {}),
    focus,
    async close() {
      void closeTarget(browser, bar.targetId);
      await settledWithin(closed, CLOSE_LIMIT_MS);
    },
    onClosed: (listener) => void closed.then(listener),
  };
}
