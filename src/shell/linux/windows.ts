/** Our windows: pages of our own with the bridge, web pages without it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../services/util/atomicFile.js';
import { createTaskQueue } from '../../services/util/taskQueue.js';
import type { ShellWindow, ShellWindows, WindowOptions } from '../types.js';
import { openAppWindow } from './appWindow.js';
import { Bridge } from './bridge.js';
import { Browser } from './browser.js';
import { createBrowserOnDemand, hasDisplay } from './browserOnDemand.js';
import { Page } from './page.js';
import { PAGE_ORIGIN, PAGES } from './pageFiles.js';

const IDLE_LIMIT_MS = 600_000; // the browser costs half a gigabyte, but it also holds what was copied

export interface LinuxWindows extends ShellWindows {
  /** False where there is no display. `keyring`: the browser can lock its sign-ins away. */
  connect(keyring: boolean): boolean;
  disconnect(): Promise<void>;
  /** Like `open`, for a page that speaks over a bridge of its own. */
  openWith(bridge: Bridge, options: WindowOptions): Promise<ShellWindow>;
  writeClipboard(text: string): Promise<void>;
}

/** `profile` is the browser's folder, `pages` that of our pages. */
export function createWindows(profile: string, pages = PAGES): LinuxWindows {
  const ownBridge = new Bridge();
  const enqueue = createTaskQueue();
  let keepsSignIns = false;
  const browser = createBrowserOnDemand({
    start: () => startBrowser(profile, !keepsSignIns),
    idleLimitMs: IDLE_LIMIT_MS,
  });

  // One after the other: the window manager's side of a new window is known by its being the newest.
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
  const preferences = join(profile, 'Default', 'Preferences');
  if (!existsSync(preferences)) {
    // With the desktop's own frames a window is as large as its page, and a popover can go without.
    const wishes = { browser: { custom_chrome_frame: false }, credentials_enable_service: false };
    writeJsonAtomic(preferences, wishes, { secret: true });
  }
  // Without a keyring the browser would write its sign-ins where anybody can read them.
  const browser = await Browser.start(profile, privately ? ['--incognito'] : []);
  await browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  return browser;
}

/** A page that nobody sees puts the text on the clipboard; the browser hands it on from there. */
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
