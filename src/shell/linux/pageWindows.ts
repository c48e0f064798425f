/** The windows of the provider browser: one for the hidden pages, and those that the pages open. */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { asRecord } from '../../util/records.js';
import type { Browser } from './browser.js';
import { Page } from './page.js';
import { moveWindow, setBounds } from './windowBounds.js';
import { bringToUser, findWindow, hideFromTaskbar, minimizeHidden } from './windowManager.js';

const CLOSE_TRIES = 50;
const CLOSE_RETRY_MS = 100;
/** The place and size of a window that a page opens. */
const OPENED_WINDOW = { x: 60, y: 60, width: 1000, height: 600 };

/** The beginning of the address of the page that keeps the window for the hidden pages open. */
export const KEEPER_ADDRESS = 'data:text/html,<title>KORVA</title>';
const KEEPER_TITLE = 'KORVA - Chromium';

/** The target ids of the pages that may open windows, each with the windows that it has opened. */
const openers = new Map<unknown, Set<string>>();

/**
 * Opens a minimised window, because hidden pages are background tabs and need one. From then on, closes every window that
 * a page opens, before it loads anything. `allowWindows` makes exceptions.
 */
export async function prepareWindows(browser: Browser): Promise<void> {
  let keeperWindow: unknown;
  let keeperAddress = '';
  let keeperFrame: number | null = null;
  const tabs = new Set<string>();

  async function openKeeperWindow(): Promise<void> {
    keeperAddress = `${KEEPER_ADDRESS}<!--${randomUUID()}-->`;
    const { targetId } = await browser.send('Target.createTarget', {
      url: keeperAddress,
      newWindow: true,
      windowState: 'minimized',
      focus: false,
    });
    keeperWindow = (await browser.send('Browser.getWindowForTarget', { targetId })).windowId;
    await browser.send('Browser.setWindowBounds', {
      windowId: keeperWindow,
      bounds: { windowState: 'minimized' },
    });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const { ended } = new Page(browser, String(sessionId));
    ended
      .then(async () => {
        if (!browser.isOver) await openKeeperWindow(); // the user has closed it together with a tab
      })
      .catch(() => {});
    keeperFrame = await findWindow(browser.pid, KEEPER_TITLE, ended);
    if (keeperFrame !== null) await hideFromTaskbar(keeperFrame);
  }

  /** A window that a page opens without a size becomes a tab beside the hidden pages. Shows them while it is open. */
  async function showOpened(targetId: string, sessionId: string): Promise<void> {
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    if (windowId !== keeperWindow) return enlargeWindow(browser, targetId);
    tabs.add(targetId);
    await setBounds(browser, windowId, { windowState: 'normal' });
    if (keeperFrame !== null) await bringToUser(keeperFrame);
    await enlargeWindow(browser, targetId);
    await new Page(browser, sessionId).ended;
    tabs.delete(targetId);
    if (tabs.size > 0) return;
    if (keeperFrame === null) await setBounds(browser, windowId, { windowState: 'minimized' });
    else await minimizeHidden(keeperFrame);
  }

  await openKeeperWindow();
  browser.listen(({ method, params, sessionId: parent }) => {
    if (method !== 'Target.attachedToTarget' || parent !== undefined || params.waitingForDebugger !== true)
      return;
    const { targetId, openerId, type, url } = asRecord(params.targetInfo);
    const [target, session] = [String(targetId), String(params.sessionId)];
    const run = () => browser.send('Runtime.runIfWaitingForDebugger', {}, session);
    if (type !== 'page') return void run().catch(() => {}); // a service worker, which its pages wait for
    const opened = openers.get(openerId);
    // With the first window after the last was closed, the browser restores the pages that were open there.
    const isOldPage = /^http/.test(String(url)) || String(url).startsWith(KEEPER_ADDRESS);
    if (openerId === undefined && isOldPage && url !== keeperAddress)
      return void closeTarget(browser, target);
    if (openerId !== undefined && !opened) return void refuse(browser, target, session, run);
    run().catch(() => {});
    if (!opened) return;
    opened.add(target);
    showOpened(target, session).catch(() => {}); // it may have closed already
  });
  await browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
  });
}

/** Lets a page open windows. The returned function ends that, and closes the windows that are still open. */
export function allowWindows(browser: Browser, targetId: string): () => void {
  const opened = new Set<string>();
  openers.set(targetId, opened);
  return () => {
    openers.delete(targetId);
    for (const window of opened) void closeTarget(browser, window);
  };
}

/** Makes the window that a page has opened large enough for its own page. Every new window of the browser has one pixel. */
export async function enlargeWindow(browser: Browser, targetId: string): Promise<void> {
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
  await moveWindow(browser, windowId, OPENED_WINDOW);
}

/** Closes a page. Repeats this until the page is gone, because the browser may report a page as closed and keep it. */
export async function closeTarget(browser: Browser, targetId: string): Promise<void> {
  for (let tries = 0; tries < CLOSE_TRIES; tries += 1) {
    await browser.send('Target.closeTarget', { targetId }).catch(() => {});
    const isThere = await browser.send('Target.getTargetInfo', { targetId }).then(
      () => true,
      () => false,
    );
    if (!isThere) return;
    await sleep(CLOSE_RETRY_MS, undefined, { ref: false });
  }
}

/**
 * Closes a window that a page has opened. The opening page is blocked until the window runs, so the window is started
 * first, without access to the network.
 */
async function refuse(
  browser: Browser,
  targetId: string,
  sessionId: string,
  run: () => Promise<unknown>,
): Promise<void> {
  await browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }, sessionId).catch(() => {});
  await run().catch(() => {});
  await closeTarget(browser, targetId);
}
