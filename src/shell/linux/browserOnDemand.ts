/** Runs a browser only while something needs it. */
import { platformEnv } from '../../config.js';
import { asRecord } from '../../util/records.js';
import { NoDisplayError } from '../types.js';
import type { Browser } from './browser.js';

export interface BrowserOnDemand {
  /** Returns the browser, which is started if necessary. Rejects with `NoDisplayError` when there is no display. */
  use(): Promise<Browser>;
  /** Returns the browser if it is running or starting, or null. */
  current(): Promise<Browser> | null;
  /** Ends the browser, and then runs `afterwards`. Until that is done, no new browser starts. */
  end(afterwards?: () => Promise<void>): Promise<void>;
}

interface Options {
  /** Starts a browser that attaches to its pages automatically, so that open pages can be counted. */
  start(): Promise<Browser>;
  /** How long the browser keeps running after its last page has closed. */
  idleLimitMs: number;
  /** The beginning of the address of a page that is always open, and does not keep the browser running. */
  ownPage?: string;
  /** Called before an idle browser is ended. */
  beforeIdleEnd?(browser: Browser): Promise<void>;
}

export function createBrowserOnDemand({
  start,
  idleLimitMs,
  ownPage,
  beforeIdleEnd,
}: Options): BrowserOnDemand {
  let running: Promise<Browser> | null = null;
  let leaving: Promise<void> | null = null;
  let idle: NodeJS.Timeout | undefined;
  let postponeEnd = () => {};

  async function end(afterwards = async () => {}): Promise<void> {
    clearTimeout(idle);
    postponeEnd = () => {}; // the old browser's timer would also end the next one, if that needs long to start
    const ending = running?.then((browser) => browser.close()).catch(() => {});
    running = null; // so that `current` does not return it any more
    const left = Promise.all([ending, leaving?.catch(() => {})]).then(afterwards);
    leaving = left;
    try {
      await left;
    } finally {
      if (leaving === left) leaving = null;
    }
  }

  function endWhenIdle(browser: Browser): void {
    const pages = new Set<unknown>();
    const wait = () => {
      clearTimeout(idle);
      if (pages.size > 0) return;
      idle = setTimeout(async () => {
        await beforeIdleEnd?.(browser).catch(() => {});
        if (pages.size === 0) await end();
      }, idleLimitMs).unref();
    };
    browser.listen(({ method, params, sessionId }) => {
      if (sessionId !== undefined) return; // the event is about a frame or worker of a page
      const { type, url } = asRecord(params.targetInfo);
      const address = String(url);
      // Service workers run until the browser ends, and the browser's own pages are never closed.
      const isCounted =
        type === 'page' && !address.startsWith('chrome') && !(ownPage && address.startsWith(ownPage));
      if (method === 'Target.attachedToTarget' && isCounted) pages.add(params.sessionId);
      else if (method !== 'Target.detachedFromTarget' || !pages.delete(params.sessionId)) return;
      wait();
    });
    wait();
    postponeEnd = wait;
  }

  return {
    async use() {
      if (!hasDisplay()) throw new NoDisplayError();
      while (leaving !== null) await leaving.catch(() => {});
      if (running === null) {
        const starting = start();
        running = starting;
        const forget = () => {
          if (running === starting) running = null;
        };
        starting.then((browser) => {
          void browser.ended.then(forget);
          endWhenIdle(browser);
        }, forget);
      }
      postponeEnd();
      return running;
    },
    current: () => running,
    end,
  };
}

export function hasDisplay(): boolean {
  return Boolean(platformEnv.DISPLAY || platformEnv.WAYLAND_DISPLAY);
}
