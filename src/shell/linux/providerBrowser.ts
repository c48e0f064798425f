/** The browser for the pages of TV networks. */
import { rm } from 'node:fs/promises';
import { SharedCookies } from '../cookies.js';
import type { ShellProviderBrowser } from '../types.js';
import { NoDisplayError } from '../types.js';

/** `profile` is the browser's folder. */
export function createProviderBrowser(profile: string): ShellProviderBrowser {
  let cookies = new SharedCookies();
  return {
    get cookies() {
      return cookies;
    },
    async openHidden() {
      throw new NoDisplayError();
    },
    async openWalk() {
      throw new NoDisplayError();
    },
    async syncCookies() {},
    async clear() {
      cookies.forget();
      cookies = new SharedCookies();
      await rm(profile, { recursive: true, force: true });
    },
  };
}
