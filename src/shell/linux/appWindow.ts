/** Opens windows that show one page, without the browser's tabs and address bar. */
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { JsonRecord } from '../../util/records.js';
import { asRecord } from '../../util/records.js';
import { settledWithin } from '../../util/settledWithin.js';
import { within } from '../../util/within.js';
import { runAll } from '../listeners.js';
import type { Point, Rect, ShellWindow, WindowOptions } from '../types.js';
import type { Bridge } from './bridge.js';
import { BINDING, BLUR } from './bridge.js';
import type { Browser } from './browser.js';
import { escapeMarkup } from './markup.js';
import { Page } from './page.js';
import { PAGE_ORIGIN, readPageFile } from './pageFiles.js';
import { moveWindow, readBounds, setBounds } from './windowBounds.js';
import {
  bringToUser,
  findWindow,
  fixSize,
  makePopover,
  minimizeHidden,
  setMinSize,
} from './windowManager.js';

const APPEAR_LIMIT_MS = 60_000; // the browser program starts again for it, which can take half a minute on a busy computer
const LOAD_LIMIT_MS = 10_000;
/** A slower web page loads in the visible window, because other windows wait until this one is there. */
const WEB_PAGE_LIMIT_MS = 3000;
/** On a busy computer, a window manager may need so long to minimize a window. */
const MINIMIZE_LIMIT_MS = 2000;
/** A shorter loss of the keyboard focus is no blur. */
const BLUR_MIN_MS = 100;
/** A window that is shown again has the keyboard focus after this time. */
const FOCUS_LIMIT_MS = 500;
/** A window leaves at least this much of a small screen free, for its frame. A page that needs more room scrolls. */
const SCREEN_MARGIN = { x: 80, y: 60 };

/** Opens a window, and resolves when its page is visible. */
export async function openAppWindow(
  browser: Browser,
  bridge: Bridge,
  pages: string,
  options: WindowOptions,
): Promise<ShellWindow> {
  const { targetId, page } = await openEmptyWindow(browser, options.title);
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
  const window = new AppWindow(browser, page, { targetId, windowId });
  try {
    await prepare(window, browser.pid, bridge, pages, options);
  } catch (error) {
    // Closing the window while it opens is not an error.
    if (window.isVisible()) {
      await window.close();
      throw error;
    }
  }
  return window;
}

class AppWindow implements ShellWindow {
  readonly page: Page;
  private readonly browser: Browser;
  private readonly ids: { targetId: unknown; windowId: unknown };
  /** The window's number on the X11 display; null when the window manager doesn't know it. */
  frame: number | null = null;
  private readonly closedListeners: (() => void)[] = [];
  private readonly blurListeners: (() => void)[] = [];
  private bridge: Bridge | null = null;
  private open = true;
  private visible = true;
  /** Where the window was last asked to be. */
  private place: Rect | null = null;
  private hiding: Promise<void> = Promise.resolve();
  /** When the window was last hidden and then shown, by `performance.now`. */
  private shownAt = 0;

  constructor(browser: Browser, page: Page, ids: { targetId: unknown; windowId: unknown }) {
    this.browser = browser;
    this.page = page;
    this.ids = ids;
    void page.ended.then(() => this.end());
    // When memory is short, the system ends the pages' processes first. The window would show only an error from then on.
    page.on('Inspector.targetCrashed', () => void this.close());
  }

  async show(place?: Rect): Promise<void> {
    if (place) this.place = place; // at once, so that the last of several calls counts
    if (this.open && !this.visible) {
      this.visible = true;
      this.shownAt = performance.now();
      await this.hiding;
    }
    await this.focus(); // first, because a minimized window cannot be moved
    if (place) await this.move(place);
    else void this.returnToScreen().catch(() => {}); // a web page may not answer
  }

  /** Some desktops leave a window almost out of sight when the user takes away the screen that it was on. */
  private async returnToScreen(): Promise<void> {
    const bounds = await this.readBounds();
    const size = { width: Number(bounds.width), height: Number(bounds.height) };
    const middle = Number(bounds.left) + size.width / 2;
    const free = await freeScreen(this.page);
    if (middle < free.x || middle > free.x + free.width) await this.show(centered(size, free));
  }

  workArea(at?: Point): Promise<Rect> {
    return freeScreen(this.page, at);
  }

  async hide(): Promise<void> {
    this.visible = false;
    // Wayland never shows a minimized window again.
    this.hiding = this.frame === null ? this.close() : this.minimize(this.frame);
    await this.hiding;
  }

  /**
   * Resolves when the window is minimized, so that the window manager gets a later request to show it afterwards. Closes the window if
   * the window manager does not minimize it: i3 and Sway never do.
   */
  private async minimize(frame: number): Promise<void> {
    await minimizeHidden(frame);
    for (const end = Date.now() + MINIMIZE_LIMIT_MS; Date.now() < end; await sleep(20)) {
      if ((await this.readBounds()).windowState === 'minimized') return;
    }
    if (!this.visible) await this.close();
  }

  private readBounds(): Promise<JsonRecord> {
    return readBounds(this.browser, this.ids.windowId);
  }

  isVisible(): boolean {
    return this.visible;
  }

  /** Does nothing when the window was hidden in the meantime. */
  async focus(): Promise<void> {
    if (!this.visible) return;
    if (this.frame !== null) await bringToUser(this.frame);
    await this.browser.send('Target.activateTarget', { targetId: this.ids.targetId }).catch(() => {});
  }

  async close(): Promise<void> {
    await this.browser.send('Target.closeTarget', { targetId: this.ids.targetId }).catch(() => {});
    this.end();
  }

  onClosed(listener: () => void): void {
    if (this.open) this.closedListeners.push(listener);
    else queueMicrotask(listener);
  }

  onBlur(listener: () => void): void {
    this.blurListeners.push(listener);
  }

  send(channel: string): void {
    if (this.bridge) this.page.run(this.bridge.delivery({ channel })).catch(() => {});
  }

  setBounds(bounds: JsonRecord): Promise<void> {
    return setBounds(this.browser, this.ids.windowId, bounds);
  }

  /** Ends when the window is hidden or has been asked to be elsewhere. */
  private move(place: Rect): Promise<void> {
    return moveWindow(this.browser, this.ids.windowId, place, () => this.visible && this.place === place);
  }

  async installBridge(bridge: Bridge): Promise<void> {
    this.bridge = bridge;
    this.page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return;
      if (payload === BLUR) {
        void this.tellBlur();
        return;
      }
      void bridge.take(String(payload)).then((answer) => {
        // The page may have been closed before the answer was ready.
        if (answer) this.page.run(bridge.delivery(answer), Number(executionContextId)).catch(() => {});
      });
    });
    await this.page.send('Runtime.enable');
    await this.page.send('Runtime.addBinding', { name: BINDING });
    await this.page.send('Page.addScriptToEvaluateOnNewDocument', { source: bridge.script(PAGE_ORIGIN) });
  }

  /**
   * Calls the blur listeners if the page has really lost the focus. When a window is hidden and shown again at once, its
   * page reports the blur late, and other windows get the focus for a moment.
   */
  private async tellBlur(): Promise<void> {
    await sleep(Math.max(BLUR_MIN_MS, this.shownAt + FOCUS_LIMIT_MS - performance.now()));
    const hasFocus = await this.page.run('document.hasFocus()').catch(() => true); // the page may have been closed
    if (this.visible && !hasFocus) runAll('window blur', this.blurListeners);
  }

  private end(): void {
    if (!this.open) return;
    this.open = false;
    this.visible = false;
    runAll('window closed', this.closedListeners);
  }
}

async function prepare(
  window: AppWindow,
  pid: number,
  bridge: Bridge,
  pages: string,
  options: WindowOptions,
): Promise<void> {
  const { title, content, popover = false, resizable = true } = options;
  const { page } = window;
  const frame = await findWindow(pid, title, page.ended); // before the page loads and changes the title
  window.frame = frame;
  if (popover && frame !== null) await makePopover(frame);
  const free = await freeScreen(page);
  const scale = await screenScale(page);
  const width = Math.min(options.width, free.width - SCREEN_MARGIN.x);
  const height = Math.min(options.height, free.height - SCREEN_MARGIN.y);
  const { x, y } = options.position ?? centered({ width, height }, free);

  // Lay out the page at its final size from the beginning, so that it can measure itself.
  const trueSize = { width, height, deviceScaleFactor: 0, mobile: false };
  await page.send('Emulation.setDeviceMetricsOverride', trueSize);
  await page.send('Page.enable');
  if ('page' in content) {
    // Without this, the page names times as in English, because the browser knows other languages only from extra packages.
    const { locale } = new Intl.DateTimeFormat().resolvedOptions();
    await page.send('Emulation.setLocaleOverride', { locale });
    await window.installBridge(bridge);
    await servePageFiles(page, pages, content.imagesFrom);
    await load(window, `${PAGE_ORIGIN}/${content.page}`);
  } else {
    await settledWithin(load(window, content.url), WEB_PAGE_LIMIT_MS);
  }
  const cleared = page.send('Emulation.clearDeviceMetricsOverride');
  if ('page' in content) await cleared;
  else cleared.catch(() => {}); // the browser does this only after the web server has answered
  await window.setBounds({ left: x, top: y, width, height });
  // A popover has no border that the user could drag, and its page may change its size.
  if (!resizable && !popover && frame !== null) await fixSize(frame, { width, height }, scale);
  if (options.minSize && frame !== null) await setMinSize(frame, options.minSize, scale);
  await window.focus();
}

function centered({ width, height }: { width: number; height: number }, free: Rect): Rect {
  const x = Math.round(free.x + (free.width - width) / 2);
  const y = Math.round(free.y + (free.height - height) / 2);
  return { x, y, width, height };
}

/** Opens a window with an empty page. The page's unique address identifies the new window among all others. */
export async function openEmptyWindow(
  browser: Browser,
  title: string,
): Promise<{ targetId: string; page: Page }> {
  const address = `data:text/html;charset=utf-8,${encodeURIComponent(`<title>${escapeMarkup(title)}</title><!--${randomUUID()}-->`)}`;
  let stopListening = () => {};
  const appeared = new Promise<{ targetId: string; page: Page }>((resolve) => {
    stopListening = browser.listen(({ method, params }) => {
      const target = asRecord(params.targetInfo);
      if (method !== 'Target.attachedToTarget' || target.url !== address) return;
      resolve({ targetId: String(target.targetId), page: new Page(browser, String(params.sessionId)) });
    });
  });
  browser.openAppWindow(address);
  const ended = browser.ended.then(() => Promise.reject(new Error('the browser ended')));
  const opened = Promise.race([appeared, ended]);
  return within(APPEAR_LIMIT_MS, opened, 'the window did not open').finally(stopListening);
}

/**
 * Returns the part of a screen that no taskbar covers: of the screen with the point `at`, by default of the page's. Only the
 * agent's own pages may ask for another screen than theirs.
 */
export async function freeScreen(page: Page, at?: Point): Promise<Rect> {
  const permission = { permission: { name: 'window-management' }, setting: 'granted', origin: PAGE_ORIGIN };
  if (at) await page.send('Browser.setPermission', permission);
  const { x, y, width, height } = asRecord(
    await page.run(`(async (at) => {
      const { screens } = at && screen.isExtended ? await getScreenDetails() : { screens: [] };
      const isInside = (value, start, length) => value >= start && value < start + length;
      const { availLeft: x, availTop: y, availWidth: width, availHeight: height } =
        screens.find((one) => isInside(at.x, one.left, one.width) && isInside(at.y, one.top, one.height)) ?? screen;
      return { x, y, width, height };
    })(${JSON.stringify(at)})`),
  );
  return { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
}

/** Returns how many pixels of the screen one pixel of the page has. It is 2 on many screens with a high resolution. */
export async function screenScale(page: Page): Promise<number> {
  return Number(await page.run('devicePixelRatio'));
}

/**
 * Lets the page load only the agent's own files. It cannot navigate elsewhere, where another page would get the
 * bridge.
 */
async function servePageFiles(page: Page, dir: string, imagesFrom: string | undefined): Promise<void> {
  await page.serve(async ({ url, kind }) => {
    const { origin } = new URL(url);
    if (origin === PAGE_ORIGIN) return readPageFile(dir, url, imagesFrom);
    return kind === 'Image' && origin === imagesFrom ? 'network' : null;
  });
}

/**
 * Removes the empty page from the window's history. Only then may the new page close its window by itself. The browser
 * refuses this during a navigation, such as the redirect of a user who is already signed in at the dashboard.
 */
async function forgetEmptyPage(window: AppWindow): Promise<void> {
  for (const end = Date.now() + LOAD_LIMIT_MS; window.isVisible() && Date.now() < end; await sleep(50)) {
    const done = await window.page.send('Page.resetNavigationHistory').catch(() => null);
    if (done !== null) return;
  }
}

/** Resolves when the page has content, or after a time limit: the browser then shows what is wrong. */
async function load(window: AppWindow, url: string): Promise<void> {
  const { page } = window;
  let stopListening = () => {};
  const loaded = new Promise<void>((resolve) => {
    stopListening = page.on('Page.domContentEventFired', () => resolve());
  });
  page.send('Page.navigate', { url }).catch(() => {}); // answered only after the server has answered
  await settledWithin(loaded, LOAD_LIMIT_MS);
  stopListening();
  await forgetEmptyPage(window);
}
