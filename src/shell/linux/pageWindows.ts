/** Decides which windows the pages of networks may open. */
import { setTimeout as sleep } from 'node:timers/promises';
import { asRecord } from '../../services/util/records.js';
import type { Browser } from './browser.js';

const CLOSE_TRIES = 50;
const CLOSE_RETRY_MS = 100;

/** The target ids of the pages that may open windows, each with the windows that it has opened. */
const openers = new Map<unknown, Set<string>>();

/** Closes every window that a page opens, before it loads anything. `allowWindows` makes exceptions. */
export async function guardWindows(browser: Browser): Promise<void> {
  browser.listen(({ method, params, sessionId: parent }) => {
    if (method !== 'Target.attachedToTarget' || parent !== undefined || params.waitingForDebugger !== true)
      return;
    const { targetId, openerId } = asRecord(params.targetInfo);
    const opened = openers.get(openerId);
    opened?.add(String(targetId));
    const run = () => browser.send('Runtime.runIfWaitingForDebugger', {}, String(params.sessionId));
    if (openerId === undefined || opened) run().catch(() => {});
    else void refuse(browser, String(targetId), String(params.sessionId), run);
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
