/** The tray icon. The desktop's tray reads it over the bus. */
import dbus from 'dbus-next';
import { errorText } from '../../util/records.js';
import { runAll } from '../listeners.js';
import type { Bitmap, ShellTray } from '../types.js';
import type { Bus } from './bus.js';
import { TrayMenu } from './menu.js';

const WATCHER = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';

type Pixmap = [width: number, height: number, data: Buffer];

export interface LinuxTray extends ShellTray {
  /** Returns false when this desktop has no tray now. The icon appears as soon as there is one. */
  connect(bus: Bus | null): Promise<boolean>;
}

export function createTray(appName: string): LinuxTray {
  const clicks: ((at: { x: number; y: number } | null) => void)[] = [];
  const menu = new TrayMenu();
  // Some desktops do not report the place of the icon. `x` is then 0, and `y` is 0 or, on MATE, the height of the panel.
  const item = new TrayItem(appName, (x, y) => runAll('tray click', clicks, x === 0 ? null : { x, y }));
  let bus: Bus | null = null;
  let trayPresent = false;
  let created = false;

  const register = () => {
    if (bus === null || !trayPresent || !created) return;
    // With only a path, the tray reads the item from the calling connection, so the item needs no bus name.
    bus
      .call(WATCHER, 'RegisterStatusNotifierItem', 's', [ITEM_PATH])
      .catch((error) => console.warn(`[shell] the tray did not take the icon: ${errorText(error)}`));
  };

  return {
    async connect(session) {
      if (session === null) return false;
      bus = session;
      bus.export(ITEM_PATH, item);
      bus.export(MENU_PATH, menu);
      // The tray may start after the agent, or restart. It forgets the icon then, so register it each time.
      await bus.watchName(WATCHER.name, (present) => {
        trayPresent = present;
        register();
      });
      return trayPresent;
    },
    isPresent: () => trayPresent,
    create({ icon, tooltip }) {
      item.setIcon(icon);
      item.setTooltip(tooltip);
      created = true;
      register();
    },
    setIcon: (icon) => item.setIcon(icon),
    setTooltip: (text) => item.setTooltip(text),
    setMenu: (build) => menu.setItems(build),
    onMenuOpen: (listener) => void menu.openListeners.push(listener),
    onClick: (listener) => void clicks.push(listener),
  };
}

class TrayItem extends dbus.interface.Interface {
  readonly Category = 'ApplicationStatus';
  readonly Id = 'korva';
  readonly Status = 'Active';
  readonly Menu = MENU_PATH;
  readonly ItemIsMenu = false;
  readonly Title: string;
  IconName = '';
  IconPixmap: Pixmap[] = [];
  ToolTip: [icon: string, pixmap: Pixmap[], title: string, text: string] = ['', [], '', ''];
  private icon: Bitmap | string | null = null;
  private readonly clicked: (x: number, y: number) => void;

  constructor(title: string, clicked: (x: number, y: number) => void) {
    super('org.kde.StatusNotifierItem');
    this.Title = title;
    this.clicked = clicked;
  }

  /** Does nothing when the icon is the same, because the desktop reads the icon again after every signal. */
  setIcon(icon: Bitmap | string): void {
    if (icon === this.icon) return;
    this.icon = icon;
    this.IconName = typeof icon === 'string' ? icon : '';
    this.IconPixmap = typeof icon === 'string' ? [] : [[icon.width, icon.height, alphaFirst(icon.data)]];
    this.NewIcon();
  }

  setTooltip(text: string): void {
    if (text === this.ToolTip[2]) return;
    this.ToolTip = ['', [], text, ''];
    this.NewToolTip();
  }

  Activate(x: number, y: number): void {
    this.clicked(x, y);
  }

  // These members are required by the interface, but not needed: the desktop shows the menu by itself.
  ContextMenu(_x: number, _y: number): void {}
  SecondaryActivate(_x: number, _y: number): void {}
  Scroll(_delta: number, _orientation: string): void {}
  NewIcon(): void {}
  NewToolTip(): void {}
}

TrayItem.configureMembers({
  properties: {
    Category: { signature: 's', access: 'read' },
    Id: { signature: 's', access: 'read' },
    Title: { signature: 's', access: 'read' },
    Status: { signature: 's', access: 'read' },
    Menu: { signature: 'o', access: 'read' },
    ItemIsMenu: { signature: 'b', access: 'read' },
    IconName: { signature: 's', access: 'read' },
    IconPixmap: { signature: 'a(iiay)', access: 'read' },
    ToolTip: { signature: '(sa(iiay)ss)', access: 'read' },
  },
  methods: {
    Activate: { inSignature: 'ii', outSignature: '' },
    ContextMenu: { inSignature: 'ii', outSignature: '' },
    SecondaryActivate: { inSignature: 'ii', outSignature: '' },
    Scroll: { inSignature: 'is', outSignature: '' },
  },
  signals: { NewIcon: { signature: '' }, NewToolTip: { signature: '' } },
});

/** Converts RGBA to ARGB, which the tray expects. */
function alphaFirst(rgba: Buffer): Buffer {
  const argb = Buffer.alloc(rgba.length);
  for (let at = 0; at < rgba.length; at += 4) {
    argb.writeUInt8(rgba.readUInt8(at + 3), at);
    rgba.copy(argb, at + 1, at, at + 3);
  }
  return argb;
}
