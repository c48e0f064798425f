/** A desktop's tray, without a visible window. Tests can read the icon and its menu, and click on them. */
import type { Message, Variant } from 'dbus-next';
import dbus from 'dbus-next';
import type { Bus } from '../../src/shell/linux/bus.js';

const WATCHER = 'org.kde.StatusNotifierWatcher';

export interface MenuRow {
  id: number;
  label: string;
  separator: boolean;
  enabled: boolean;
  /** Null for a row without a check mark. */
  checked: boolean | null;
  rows: MenuRow[];
}

export interface TrayHost {
  /** Returns how often an icon was registered since the tray started. */
  registrations(): number;
  /** Returns a property of the icon. */
  read(property: string): Promise<unknown>;
  click(x: number, y: number): Promise<void>;
  /** Opens the menu and returns its rows. */
  openMenu(): Promise<MenuRow[]>;
  clickRow(row: MenuRow | undefined): Promise<void>;
  stop(): Promise<void>;
}

type Layout = [id: number, properties: Record<string, Variant>, children: Variant<Layout>[]];

export async function startTrayHost(bus: Bus): Promise<TrayHost> {
  const items: { name: string; path: string }[] = [];
  const take = (message: Message) => {
    if (message.interface !== WATCHER || message.member !== 'RegisterStatusNotifierItem') return false;
    items.push({ name: message.sender, path: String(message.body[0]) });
    bus.connection.send(dbus.Message.newMethodReturn(message));
    return true;
  };
  bus.connection.addMethodHandler(take);
  await bus.connection.requestName(WATCHER, 0);

  const item = () => {
    const newest = items.at(-1);
    if (newest === undefined) throw new Error('the tray has no icon');
    return newest;
  };
  const callItem = (of: string, member: string, signature = '', body: unknown[] = []) =>
    bus.call({ ...item(), interface: of }, member, signature, body);
  const read = async (property: string) => {
    const [value] = await callItem('org.freedesktop.DBus.Properties', 'Get', 'ss', [
      'org.kde.StatusNotifierItem',
      property,
    ]);
    return (value as Variant).value;
  };
  const callMenu = async (member: string, signature: string, body: unknown[]) => {
    const menu = { name: item().name, path: String(await read('Menu')), interface: 'com.canonical.dbusmenu' };
    return bus.call(menu, member, signature, body);
  };

  return {
    registrations: () => items.length,
    read,
    async click(x, y) {
      await callItem('org.kde.StatusNotifierItem', 'Activate', 'ii', [x, y]);
    },
    async openMenu() {
      await callMenu('AboutToShow', 'i', [0]);
      const [, layout] = await callMenu('GetLayout', 'iias', [0, -1, []]);
      return rowOf(layout as Layout).rows;
    },
    async clickRow(row) {
      if (row === undefined) throw new Error('the menu has no such row');
      await callMenu('Event', 'isvu', [row.id, 'clicked', new dbus.Variant('i', 0), 0]);
    },
    async stop() {
      bus.connection.removeMethodHandler(take);
      await bus.connection.releaseName(WATCHER);
    },
  };
}

function rowOf([id, properties, children]: Layout): MenuRow {
  return {
    id,
    label: String(properties.label?.value ?? ''),
    separator: properties.type?.value === 'separator',
    enabled: properties.enabled?.value !== false,
    checked: 'toggle-type' in properties ? properties['toggle-state']?.value === 1 : null,
    rows: children.map((child) => rowOf(child.value)),
  };
}
