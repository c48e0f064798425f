/**
 * The browser for the pages of TV networks, with a process and a profile of its own. Its cookies are kept in memory when
 * the process ends, for requests without the browser and for the next process.
 */

import { existsSync } from 'node:fs';
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { platformEnv } from '../../config.js';
import { writeJsonAtomic } from '../../util/atomicFile.js';
import { createTaskQueue } from '../../util/taskQueue.js';
import { SharedCookies } from '../cookies.js';
import type { HiddenPage, PageWatcher, ShellProviderBrowser } from '../types.js';
import { Browser } from './browser.js';
import { readCookies, writeCookies } from './browserCookies.js';
import { createBrowserOnDemand } from './browserOnDemand.js';
import { Page } from './page.js';
import { watchTraffic } from './pageTraffic.js';
import { closeTarget, KEEPER_ADDRESS, prepareWindows } from './pageWindows.js';
import { openWalkWindow } from './walkWindow.js';

const IDLE_LIMIT_MS = 40_000;
/** The size that a hidden page is told it has. Players choose their video quality by it. */
const HIDDEN_SIZE = { width: 1280, height: 720, deviceScaleFactor: 1, mobile: false };
const FLAGS = [
  '--mute-audio',
  '--autoplay-policy=no-user-gesture-required',
  '--disable-popup-blocking',
  '--disk-cache-dir=/dev/null', // the addresses of a network's streams contain tokens, which must not get into a file
  // Keep the player in a hidden page running at full speed.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
];
const PREFERENCES = {
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false, // do not offer to store the password of the user's provider
  history: { saving_disabled: true }, // sign-in pages pass on tokens in their addresses
  profile: { cookie_controls_mode: 2 }, // allow third-party cookies: many sign-in pages are frames of another site
  session: { restore_on_startup: 1 }, // keep cookies without an expiry, because many sign-ins depend on one
};

export interface LinuxProviderBrowser extends ShellProviderBrowser {
  /** `keyring`: there is a keyring, so the browser can encrypt its cookies. */
  connect(keyring: boolean): void;
  disconnect(): Promise<void>;
}

/** `folder` is where the profile is stored. */
export function createProviderBrowser(folder: string, idleLimitMs = IDLE_LIMIT_MS): LinuxProviderBrowser {
  const enqueue = createTaskQueue();
  let keepsProfile = false;
  /** The folder of a temporary profile in memory. It is used when there is no keyring, and deleted when the agent ends. */
  let memoryProfile: string | null = null;
  let cookies = createCookies();

  const onDemand = createBrowserOnDemand({
    idleLimitMs,
    ownPage: KEEPER_ADDRESS,
    async start() {
      if (!keepsProfile) memoryProfile ??= await createMemoryProfile();
      else if (memoryProfile !== null) await leaveMemoryProfile();
      return startBrowser(memoryProfile ?? folder, cookies);
    },
    beforeIdleEnd: syncCookies,
  });

  /** Creates an empty cookie store. New cookies of requests without the browser are also added to the running browser. */
  function createCookies(): SharedCookies {
    return new SharedCookies((kept) => {
      const running = onDemand.current();
      running?.then((browser) => writeCookies(browser, kept)).catch(() => {});
    });
  }

  async function syncCookies(): Promise<void> {
    const store = cookies; // `clear` replaces it, and the new one must not get the cookies of the old browser
    const browser = await onDemand.current()?.catch(() => null);
    if (browser) await store.takeOver(() => readCookies(browser));
  }

  async function dropMemoryProfile(): Promise<void> {
    const dropped = memoryProfile;
    memoryProfile = null;
    if (dropped !== null) await removeProfile(dropped);
  }

  /** Called when the keyring has started after the browser. The stored profile has the sign-ins of earlier runs. */
  async function leaveMemoryProfile(): Promise<void> {
    if (existsSync(folder)) {
      cookies.forget();
      cookies = createCookies();
    }
    await dropMemoryProfile();
  }

  return {
    connect(keyring) {
      keepsProfile = keyring;
    },
    disconnect: () => onDemand.end(dropMemoryProfile),
    get cookies() {
      return cookies;
    },
    syncCookies,
    async openHidden(url, watcher) {
      const browser = await onDemand.use();
      try {
        return await openHiddenPage(browser, url, watcher);
      } catch (error) {
        if (!browser.isOver) throw error;
        return openHiddenPage(await onDemand.use(), url, watcher); // the browser ended while the page opened
      }
    },
    // Open windows one after the other, because `findWindow` identifies a new window as the newest one.
    openWalk: (options) => enqueue(async () => openWalkWindow(await onDemand.use(), options)),
    async clear() {
      cookies.forget();
      cookies = createCookies();
      await onDemand.end(async () => {
        await dropMemoryProfile();
        await removeProfile(folder);
      });
    },
  };
}

async function startBrowser(profile: string, cookies: SharedCookies): Promise<Browser> {
  const preferences = join(profile, 'Default', 'Preferences');
  if (!existsSync(preferences)) writeJsonAtomic(preferences, PREFERENCES, { secret: true });
  // The browser restores its session, which would also open the previous pages again. A file in place of the folder also
  // keeps it from storing the addresses of the current pages.
  const sessions = join(profile, 'Default', 'Sessions');
  await rm(sessions, { recursive: true, force: true });
  await writeFile(sessions, '');
  const browser = await Browser.start(profile, FLAGS);
  try {
    await prepareWindows(browser);
    await browser.send('Browser.grantPermissions', { permissions: [] }); // refuses every permission without asking the user
    await browser.send('Browser.setDownloadBehavior', { behavior: 'deny' });
    await writeCookies(browser, await cookies.all());
    return browser;
  } catch (error) {
    await browser.close();
    throw error;
  }
}

async function openHiddenPage(browser: Browser, url: string, watcher: PageWatcher): Promise<HiddenPage> {
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', background: true });
  let stopWatching = () => {};
  const close = () => {
    stopWatching();
    void closeTarget(browser, String(targetId));
  };
  try {
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const page = new Page(browser, String(sessionId));
    // Close message boxes: the user cannot see them, and they would bring the page to the front.
    page.on('Page.javascriptDialogOpening', () => {
      page.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
    });
    await page.send('Page.enable');
    await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    await page.send('Emulation.setDeviceMetricsOverride', HIDDEN_SIZE);
    stopWatching = await watchTraffic(browser, String(targetId), String(sessionId), watcher);
    page.send('Page.navigate', { url }).catch(() => {}); // the watcher is told about a failure
  } catch (error) {
    close();
    throw error;
  }
  return { close };
}

/** Creates the folder of a temporary profile, and deletes the folders of agents that were killed. */
async function createMemoryProfile(): Promise<string> {
  const memory = platformEnv.XDG_RUNTIME_DIR ?? '/dev/shm';
  for (const name of await readdir(memory)) {
    const pid = /^provider-browser-(\d+)-/.exec(name)?.[1];
    if (pid === undefined || existsSync(`/proc/${pid}`)) continue;
    await rm(join(memory, name), { recursive: true }).catch(() => {}); // it may belong to another user
  }
  return mkdtemp(join(memory, `provider-browser-${process.pid}-`));
}

/** Deletes a profile. Retries, because deleting can fail for a moment after the browser was killed. */
async function removeProfile(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
}
