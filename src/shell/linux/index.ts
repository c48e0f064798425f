/** The Linux desktop: display, message buses and everything that the agent reaches through them. */

import { join } from 'node:path';
import { platformEnv } from '../../config.js';
import { createLifecycle } from '../lifecycle.js';
import type { Shell } from '../types.js';
import { findBrowser, hasSandbox } from './browser.js';
import { hasDisplay } from './browserOnDemand.js';
import type { Bus } from './bus.js';
import { connectBus, sessionAddress, systemAddress } from './bus.js';
import { createDialogs } from './dialogs.js';
import { createKeychain } from './keychain.js';
import { createNotifications } from './notifications.js';
import { createOpener } from './opener.js';
import { createPower } from './power.js';
import { createProviderBrowser } from './providerBrowser.js';
import { timeZone } from './timeZone.js';
import { createTray } from './tray.js';
import { createWindows } from './windows.js';

const APP_NAME = 'KORVA';
/** Many desktops have only another browser. Without this notification, a click on the tray icon would do nothing at all. */
const BROWSER_NEEDED = {
  title: 'KORVA needs Chromium',
  body: 'Install the package “chromium”, then click the KORVA icon. Until then, KORVA can’t open its windows or sign in.',
};

/** The environment variables that lead to the user's desktop. After a logout and a login, they can have new values. */
const DESKTOP_VARIABLES = [
  'DISPLAY',
  'WAYLAND_DISPLAY',
  'XAUTHORITY',
  'XDG_CURRENT_DESKTOP',
  'XDG_SESSION_TYPE',
  'XDG_RUNTIME_DIR',
  'DBUS_SESSION_BUS_ADDRESS',
] as const;

export function createLinuxShell(): Shell {
  const lifecycle = createLifecycle(APP_NAME, { connect, disconnect, address, moveTo });
  const windows = createWindows(join(lifecycle.userDataDir, 'browser'));
  const providerBrowser = createProviderBrowser(join(lifecycle.userDataDir, 'provider-browser'));
  const dialogs = createDialogs(APP_NAME, windows);
  const power = createPower();
  const tray = createTray(APP_NAME);
  const notifications = createNotifications(APP_NAME);
  const keychain = createKeychain();
  const { connect: connectOpener, opener } = createOpener();
  let session: Bus | null = null;

  async function connect(): Promise<string[]> {
    timeZone.start();
    const { APPIMAGE } = platformEnv;
    const sandbox = hasSandbox() ? 'on' : 'off, since the agent runs as root';
    console.log(
      `[main] Linux: ${APPIMAGE ? `AppImage ${APPIMAGE}` : 'not an AppImage'}, page sandbox ${sandbox}`,
    );
    const [bus, system] = await Promise.all([connectBus(sessionAddress()), connectBus(systemAddress())]);
    session = bus;
    connectOpener(session);
    const keyring = keychain.connect(session).catch(() => false);
    void keyring.then(providerBrowser.connect);
    keychain.onOpened(() => {
      // The keyring may have started after the agent. The browsers use it from their next start on.
      providerBrowser.connect(true);
      windows.connect(true);
    });
    // Otherwise no window would open before the user has unlocked the keyring for the browser, too.
    keychain.onLocked(() => windows.connect(false));
    const parts: [name: string, present: boolean | Promise<boolean>][] = [
      ['display', keyring.then(windows.connect)],
      ['browser', findBrowser() !== null],
      ['session bus', session !== null],
      ['keychain', keyring],
      ['notifications', notifications.connect(session)],
      ['tray', tray.connect(session)],
      ['folder chooser', dialogs.connect(session)],
      ['sleep signals', power.connect(system, session)],
    ];
    const found = await Promise.all(parts.map(([, present]) => Promise.resolve(present).catch(() => false)));
    const missing = parts.flatMap(([name], index) => (found[index] ? [] : [name]));
    if (hasDisplay() && missing.includes('browser') && notifications.isSupported())
      notifications.show(BROWSER_NEEDED);
    return missing;
  }

  async function moveTo(address: string): Promise<void> {
    // Started without a session bus, as by cron, this agent cannot read the stored sign-in. The new program takes its place.
    if (session === null) return lifecycle.quit();
    const variables = new URLSearchParams(address);
    for (const name of DESKTOP_VARIABLES) {
      const value = variables.get(name);
      if (value) platformEnv[name] = value;
      else delete platformEnv[name];
    }
    await session?.moveTo(sessionAddress()).catch(() => {}); // this desktop has ended, too
  }

  async function disconnect(): Promise<void> {
    timeZone.stop();
    power.disconnect();
    await Promise.all([notifications.delivered(), windows.disconnect(), providerBrowser.disconnect()]);
  }

  function address(): string | null {
    if (!hasDisplay() || sessionAddress() === null) return null;
    const variables = new URLSearchParams();
    for (const name of DESKTOP_VARIABLES) variables.set(name, platformEnv[name] ?? '');
    return variables.toString();
  }

  const clipboard = { writeText: windows.writeClipboard };
  return {
    lifecycle,
    power,
    tray,
    windows,
    dialogs,
    notifications,
    keychain,
    clipboard,
    opener,
    providerBrowser,
  };
}
