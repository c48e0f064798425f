/** Opens the agent's windows. They show its own pages, which can call the agent, or web pages, which cannot. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../util/atomicFile.js';
import { asRecord } from '../../util/records.js';
import { createTaskQueue } from '../../util/taskQueue.js';
import type { ShellWindow, ShellWindows, WindowOptions } from '../types.js';
import { openAppWindow } from './appWindow.js';
import { Bridge } from './bridge.js';
import { Browser, NO_KEYRING } from './browser.js';
import { createBrowserOnDemand, hasDisplay } from './browserOnDemand.js';
import { Page } from './page.js';
import { PAGE_ORIGIN, PAGES } from './pageFiles.js';
import { enlargeWindow } from './pageWindows.js';

const IDLE_LIMIT_MS = 600_000; // the browser needs half a gigabyte of memory, but the clipboard is lost when it ends

export interface LinuxWindows extends ShellWindows {
  /** Returns false when there is no display. `keyring`: there is a keyring, so the browser can encrypt its cookies. */
  connect(keyring: boolean): boolean;
  disconnect(): Promise<void>;
  /** Like `open`, with a separate bridge for this page. */
  openWith(bridge: Bridge, options: WindowOptions): Promise<ShellWindow>;
  writeClipboard(text: string): Promise<void>;
}

/** `profile` is the folder of the browser's profile, and `pages` the folder of the agent's pages. */
export function createWindows(profile: string, pages = PAGES): LinuxWindows {
  const ownBridge = new Bridge();
  const enqueue = createTaskQueue();
  let keepsSignIns = false;
  const browser = createBrowserOnDemand({
    start: () => startBrowser(profile, !keepsSignIns),
    idleLimitMs: IDLE_LIMIT_MS,
  });

  // Open windows one after the other, because `findWindow` identifies a new window as the newest one.
  const openWith = (bridge: Bridge, options: WindowOptions) =>
    enqueue(async () => openAppWindow(await browser.use(), bridge, pages, options));

  return {
    connect(keyring) {
      keepsSignIns = keyring;
      return hasDisplay();
    },
    disconnect: () => browser.end(),
    setBridge: (members) => ownBridge.setMembers(members),
    handle: (channel, handler) => ownBridge.on(channel, handler),
    listen: (channel, listener) => ownBridge.on(channel, listener),
    open: (options) => openWith(ownBridge, options),
    openWith,
    writeClipboard: async (text) => writeClipboard(await browser.use(), text),
  };
}

async function startBrowser(profile: string, privately: boolean): Promise<Browser> {
  const file = join(profile, 'Default', 'Preferences');
  if (!existsSync(file)) {
    // With the desktop's window frames, a window has the size of its page, and a popover can have no frame.
    const preferences = { browser: { custom_chrome_frame: false }, credentials_enable_service: false };
    writeJsonAtomic(file, preferences, { secret: true });
  }
  // Without a keyring the browser would store its cookies unencrypted.
  const browser = await Browser.start(profile, privately ? ['--incognito', NO_KEYRING] : []);
  // A sign-in page may open windows, for example to sign in with an account of another company.
  browser.listen(({ method, params }) => {
    const { targetId, openerId } = asRecord(params.targetInfo);
    if (method !== 'Target.attachedToTarget' || openerId === undefined) return;
    enlargeWindow(browser, String(targetId)).catch(() => {}); // it may have closed already
    // Some of these windows wait for this command before they load, although the browser does not report it.
    browser.send('Runtime.runIfWaitingForDebugger', {}, String(params.sessionId)).catch(() => {});
  });
  await browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  return browser;
}

/** Copies the text to the clipboard from a hidden page. */
async function writeClipboard(browser: Browser, text: string): Promise<void> {
  const { targetId } = await browser.send('Target.createTarget', {
    url: 'about:blank',
    hidden: true,
    background: true,
  });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page = new Page(browser, String(sessionId));
  try {
    await page.serve(async () => ({ status: 200, headers: [], body: Buffer.from(' ') }));
    await page.send('Page.navigate', { url: PAGE_ORIGIN });
    await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    await page.run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  } finally {
    await browser.send('Target.closeTarget', { targetId }).catch(() => {});
  }
}
