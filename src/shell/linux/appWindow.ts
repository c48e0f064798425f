/** A window without bars around one page. */
import { randomUUID } from 'node:crypto';
import { asRecord } from '../../services/util/records.js';
import { within } from '../../services/util/within.js';
import { runAll } from '../listeners.js';
import type { ShellWindow, WindowOptions } from '../types.js';
import type { Bridge } from './bridge.js';
import { BINDING, BLUR } from './bridge.js';
import type { Browser } from './browser.js';
import { escapeMarkup } from './markup.js';
import { Page } from './page.js';
import { PAGE_ORIGIN, readPageFile } from './pageFiles.js';
import { shapeWindow } from './windowManager.js';

const APPEAR_LIMIT_MS = 15_000;
const LOAD_LIMIT_MS = 10_000;

export async function openAppWindow(
  browser: Browser,
  bridge: Bridge,
  pages: string,
  options: WindowOptions,
): Promise<ShellWindow> {
  const { title, width, height, content, popover = false, resizable = true } = options;
  const { targetId, page } = await openEmptyWindow(browser, title);
  const closed: (() => void)[] = [];
  const blurred: (() => void)[] = [];
  let open = true;
  let visible = true;

  const stopListening = browser.listen(({ method, params }) => {
    if (method === 'Target.detachedFromTarget' && params.sessionId === page.sessionId) end();
  });
  const end = () => {
    if (!open) return;
    open = false;
    visible = false;
    stopListening();
    runAll('window closed', closed);
  };
  void browser.ended.then(end);

  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
  const setBounds = async (bounds: Record<string, number | string>) => {
    // A window that has closed meanwhile needs no place any more.
    await browser.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {});
  };
  const focus = async () => {
    await browser.send('Target.activateTarget', { targetId }).catch(() => {});
  };

  await shapeWindow(browser.pid, title, { popover, fixedSize: resizable ? null : { width, height } });
  const { x, y } = options.position ?? (await centredPlace(page, width, height));

  // The page is laid out at its true size from the beginning, and may measure itself.
  await page.send('Emulation.setDeviceMetricsOverride', {
    width,
    height,
    deviceScaleFactor: 0,
    mobile: false,
  });
  await page.send('Page.enable');
  if ('page' in content) {
    await installBridge(page, bridge, () => visible && runAll('window blur', blurred));
    await servePageFiles(page, pages, content.imagesFrom);
    await load(page, `${PAGE_ORIGIN}/${content.page}`);
  } else {
    await load(page, content.url);
  }
  // Without a way back to the empty page, the page may also close its window by itself.
  await page.send('Page.resetNavigationHistory');
  await page.send('Emulation.clearDeviceMetricsOverride');
  await setBounds({ left: x, top: y, width, height });
  await focus();

  return {
    async show() {
      if (!visible) await setBounds({ windowState: 'normal' });
      visible = open;
      await focus();
    },
    async hide() {
      visible = false;
      await setBounds({ windowState: 'minimized' });
    },
    isVisible: () => visible,
    focus,
    setSize: (width, height) => setBounds({ width, height }),
    async close() {
      await browser.send('Target.closeTarget', { targetId }).catch(() => {});
      end();
    },
    onClosed: (listener) => void closed.push(listener),
    onBlur: (listener) => void blurred.push(listener),
    send(channel) {
      if ('page' in content) page.run(bridge.delivery({ channel })).catch(() => {});
    },
  };
}

/** The window begins with an empty page of a unique address: by it we know ours among all that open. */
async function openEmptyWindow(browser: Browser, title: string): Promise<{ targetId: string; page: Page }> {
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
  return within(APPEAR_LIMIT_MS, appeared, 'the window did not open').finally(stopListening);
}

async function centredPlace(page: Page, width: number, height: number): Promise<{ x: number; y: number }> {
  const free = asRecord(
    await page.run(
      '({ x: screen.availLeft, y: screen.availTop, w: screen.availWidth, h: screen.availHeight })',
    ),
  );
  return {
    x: Math.round(Number(free.x) + (Number(free.w) - width) / 2),
    y: Math.round(Number(free.y) + (Number(free.h) - height) / 2),
  };
}

async function installBridge(page: Page, bridge: Bridge, onBlur: () => void): Promise<void> {
  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== BINDING) return;
    if (payload === BLUR) {
      onBlur();
      return;
    }
    void bridge.take(String(payload)).then((answer) => {
      // The page may have gone before its answer came.
      if (answer) page.run(bridge.delivery(answer), Number(executionContextId)).catch(() => {});
    });
  });
  await page.send('Runtime.enable');
  await page.send('Runtime.addBinding', { name: BINDING });
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source: bridge.script(PAGE_ORIGIN) });
}

/** A page of ours lives on its own files. It cannot leave for another address either: the bridge would go with it. */
async function servePageFiles(page: Page, dir: string, imagesFrom: string | undefined): Promise<void> {
  await page.serve(async ({ url, kind }) => {
    const { origin } = new URL(url);
    if (origin === PAGE_ORIGIN) return readPageFile(dir, url, imagesFrom);
    return kind === 'Image' && origin === imagesFrom ? 'network' : null;
  });
}

/** Resolves when there is something to see; a page that takes long or fails shows that by itself. */
async function load(page: Page, url: string): Promise<void> {
  let stopListening = () => {};
  const loaded = new Promise<void>((resolve) => {
    stopListening = page.on('Page.domContentEventFired', () => resolve());
  });
  await page.send('Page.navigate', { url }).catch(() => {});
  await within(LOAD_LIMIT_MS, loaded, '')
    .catch(() => {})
    .finally(stopListening);
}
