/** Shows message boxes in small windows of the agent, and the desktop's folder chooser. */
import { randomUUID } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import type { Variant } from 'dbus-next';
import dbus from 'dbus-next';
import { platformEnv } from '../../config.js';
import { errorText } from '../../util/records.js';
import type { ShellDialogs, ShellWindow } from '../types.js';
import { Bridge } from './bridge.js';
import type { Bus } from './bus.js';
import { bringToUser, findWindow } from './windowManager.js';
import type { LinuxWindows } from './windows.js';

const PORTAL = 'org.freedesktop.portal.Desktop';
const PORTAL_PATH = '/org/freedesktop/portal/desktop';
/** The bus starts the folder chooser at its first use, which can take long on a slow computer. */
const CHOOSER_START_LIMIT_MS = 30_000;
const BOX = { width: 440, height: 200 };
/** The part of the screen's height that a box leaves free. A text that is longer scrolls. */
const SCREEN_MARGIN = 60;

export interface LinuxDialogs extends ShellDialogs {
  /** False when this desktop has no folder chooser. */
  connect(bus: Bus | null): Promise<boolean>;
}

export function createDialogs(appName: string, windows: LinuxWindows): LinuxDialogs {
  let session: Bus | null = null;
  const dialogs: LinuxDialogs = {
    async connect(bus) {
      session = bus;
      return bus?.offers(PORTAL) ?? false;
    },
    async showMessage(box) {
      const closed = box.cancelId ?? 0;
      const bridge = new Bridge();
      bridge.setMembers([
        { name: 'getMessage', channel: 'message:get', kind: 'invoke' },
        { name: 'setHeight', channel: 'message:height', kind: 'send' },
        { name: 'answer', channel: 'message:answer', kind: 'send' },
      ]);
      try {
        bridge.on('message:get', () => ({ ...box, defaultId: box.defaultId ?? 0 }));
        const answered = new Promise<number>((resolve) =>
          bridge.on('message:answer', (id) => resolve(Number(id))),
        );
        const content = { page: 'message.html' };
        const opening = windows.openWith(bridge, { title: box.title ?? appName, ...BOX, content });
        bridge.on('message:height', (height) => {
          void opening.then((window) => fit(window, Number(height))).catch(() => {}); // the user may have closed the box
        });
        const window = await opening;
        const dismissed = new Promise<number>((resolve) => window.onClosed(() => resolve(closed)));
        const answer = await Promise.race([answered, dismissed]);
        await window.close();
        return box.buttons[answer] === undefined ? closed : answer;
      } catch (error) {
        console.warn(`[shell] a message could not be shown (${box.message}): ${errorText(error)}`);
        return closed;
      }
    },
    async pickFolder({ title, startIn }) {
      let address: string | null;
      try {
        if (session === null) throw new Error('no session bus');
        address = await askPortal(session, title, startIn);
      } catch (error) {
        console.warn(`[shell] this desktop offers no folder chooser: ${errorText(error)}`);
        await dialogs.showMessage({
          type: 'error',
          message: 'This desktop offers no folder chooser',
          detail:
            'Install xdg-desktop-portal with the part for your desktop, sign in to the desktop again, and try once more.',
          buttons: ['OK'],
        });
        return null;
      }
      if (address === null || address.startsWith('file:')) return address && fileURLToPath(address);
      // GNOME also offers shares that only its own programs can open, and only until the next restart.
      await dialogs.showMessage({
        type: 'error',
        message: 'Only your file manager can open this folder',
        detail: `${address} is not mounted on this computer. Mount it, for example with a line in /etc/fstab, and choose the folder where it appears.`,
        buttons: ['OK'],
      });
      return null;
    },
  };
  return dialogs;
}

/** Makes a box as high as its text, but not higher than the screen. */
async function fit(window: ShellWindow, wantedHeight: number): Promise<void> {
  const area = await window.workArea();
  const height = Math.min(wantedHeight, area.height - SCREEN_MARGIN);
  await window.show({
    x: Math.round(area.x + (area.width - BOX.width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width: BOX.width,
    height,
  });
}

/** With X11, GNOME opens only the first chooser after the login above the other windows. */
async function bringChooser(title: string, answered: Promise<unknown>): Promise<void> {
  const window = await findWindow(null, title, answered);
  if (window !== null) await bringToUser(window);
}

/** Returns the address of the chosen folder, or null when the user cancels. */
async function askPortal(bus: Bus, title: string, startIn: string): Promise<string | null> {
  // The answer is a signal of an object whose name the caller chooses, so that the listener can be added before the call.
  const token = `korva_${randomUUID().replaceAll('-', '')}`;
  const sender = bus.connection.name.slice(1).replaceAll('.', '_');
  const request = {
    name: PORTAL,
    path: `${PORTAL_PATH}/request/${sender}/${token}`,
    interface: 'org.freedesktop.portal.Request',
  };
  let answer: (values: unknown[]) => void = () => {};
  const answered = new Promise<unknown[]>((resolve) => {
    answer = resolve;
  });
  const stopListening = await bus.onSignal(request, 'Response', (...values) => answer(values));
  try {
    const chooser = { name: PORTAL, path: PORTAL_PATH, interface: 'org.freedesktop.portal.FileChooser' };
    const options = {
      handle_token: new dbus.Variant('s', token),
      directory: new dbus.Variant('b', true),
      current_folder: new dbus.Variant('ay', Buffer.from(`${startIn}\0`)),
    };
    await bus.call(chooser, 'OpenFile', 'ssa{sv}', ['', title, options], CHOOSER_START_LIMIT_MS);
    if (platformEnv.XDG_SESSION_TYPE !== 'wayland') void bringChooser(title, answered);
    const [outcome, results] = await answered;
    const { uris } = results as { uris?: Variant<string[]> };
    return (outcome === 0 && uris?.value[0]) || null;
  } finally {
    stopListening();
  }
}
