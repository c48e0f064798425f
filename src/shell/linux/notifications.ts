/** Shows desktop notifications, and handles clicks on them and on their buttons. */
import type { Variant } from 'dbus-next';
import dbus from 'dbus-next';
import { errorText } from '../../util/records.js';
import { runAll } from '../listeners.js';
import type { DesktopNotification, ShellNotifications } from '../types.js';
import type { Bus } from './bus.js';
import { escapeMarkup } from './markup.js';

const SERVER = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};
const CLICK = 'default'; // the interface's name for a click on the notification itself

export interface LinuxNotifications extends ShellNotifications {
  /** Returns false when this desktop cannot show notifications. */
  connect(bus: Bus | null): Promise<boolean>;
  /** Resolves when the desktop has received all notifications. A quit waits for this, or its last ones would be lost. */
  delivered(): Promise<unknown>;
}

export function createNotifications(appName: string): LinuxNotifications {
  const shown = new Map<unknown, DesktopNotification>();
  const sending = new Set<Promise<void>>();
  let server: Bus | null = null;
  let isPresent = false;
  let startsOnCall = false;

  const answer = (id: unknown, action: unknown) => {
    const notification = shown.get(id);
    const click = () =>
      action === CLICK ? notification?.onClick?.() : notification?.onButton?.(Number(action));
    runAll('notification', [click]);
  };

  const send = async (bus: Bus, notification: DesktopNotification) => {
    const [abilities] = await bus.call(SERVER, 'GetCapabilities');
    const can = (ability: string) => Array.isArray(abilities) && abilities.includes(ability);
    const { title, body, silent, buttons = [], onClick } = notification;
    const actions = [
      ...(onClick ? [CLICK, 'Open'] : []),
      ...buttons.flatMap((label, index) => [String(index), label]),
    ];
    const hints: Record<string, Variant> = { 'desktop-entry': new dbus.Variant('s', 'korva') };
    if (silent) hints['suppress-sound'] = new dbus.Variant('b', true);
    const text = can('body-markup') ? escapeMarkup(body) : body;
    const [id] = await bus.call(SERVER, 'Notify', 'susssasa{sv}i', [
      appName,
      0,
      '',
      title,
      text,
      can('actions') ? actions : [],
      hints,
      -1,
    ]);
    shown.set(id, notification);
  };

  return {
    async connect(bus) {
      if (bus === null) return false;
      server = bus;
      await bus.onSignal(SERVER, 'ActionInvoked', answer);
      await bus.onSignal(SERVER, 'NotificationClosed', (id) => void shown.delete(id));
      startsOnCall = await bus.starts(SERVER.name);
      // At login the agent may start before the desktop's notification service.
      await bus.watchName(SERVER.name, (present) => {
        isPresent = present;
        shown.clear(); // a new notification service reuses the ids
      });
      return isPresent || startsOnCall;
    },
    isSupported: () => isPresent || startsOnCall,
    show(notification) {
      if (server === null || !(isPresent || startsOnCall))
        throw new Error('this desktop cannot show notifications');
      const sent = send(server, notification)
        .catch((error) => console.warn(`[shell] a notification was not shown: ${errorText(error)}`))
        .finally(() => sending.delete(sent));
      sending.add(sent);
    },
    delivered: () => Promise.all(sending),
  };
}
