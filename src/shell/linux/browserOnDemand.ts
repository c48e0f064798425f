/** Runs a browser only while something needs it. */
import { platformEnv } from '../../config.js';
import type { JsonRecord } from '../../services/util/records.js';
import { asRecord } from '../../services/util/records.js';
import { NoDisplayError } from '../types.js';
import type { Browser } from './browser.js';

export interface BrowserOnDemand {
  /** Starts the browser or returns the running one. Rejects with `NoDisplayError` where there is no display. */
  use(): Promise<Browser>;
  /** The browser that runs or starts, or null. */
  current(): Promise<Browser> | null;
  /** Ends the browser. The next one starts only after `afterwards` is done. */
  end(afterwards?: () => Promise<void>): Promise<void>;
}

interface Options {
  /** Starts a browser that reports its pages: they attach by themselves. */
  start(): Promise<Browser>;
  /** How long the browser stays after its last page has closed. */
  idleLimitMs: number;
  /** Runs before an idle browser is ended. */
  beforeIdleEnd?(browser: Browser): Promise<void>;
}

export function createBrowserOnDemand({ start, idleLimitMs, beforeIdleEnd }: Options): BrowserOnDemand {
  let running: Promise<Browser> | null = null;
  let leaving: Promise<void> | null = null;
  let idle: NodeJS.Timeout | undefined;
  let postponeEnd = () => {};

  async function end(afterwards = async () => {}): Promise<void> {
    clearTimeout(idle);
    const ending = running?.then((browser) => browser.close()).catch(() => {});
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
      if (sessionId !== undefined) return; // a page's own frames and workers
      if (method === 'Target.attachedToTarget' && isWebPage(params)) pages.add(params.sessionId);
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

/** The browser's own surfaces attach too, and stay. */
function isWebPage({ targetInfo }: JsonRecord): boolean {
  return !String(asRecord(targetInfo).url).startsWith('chrome');
}
