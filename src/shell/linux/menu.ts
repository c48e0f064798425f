/** The tray menu. The desktop reads it over the bus, shows it, and reports the clicks. */
import type { Variant } from 'dbus-next';
import dbus from 'dbus-next';
import { errorText } from '../../util/records.js';
import { runAll } from '../listeners.js';
import type { MenuItem } from '../types.js';

type Properties = Record<string, Variant>;
type Layout = [id: number, properties: Properties, children: Variant[]];
type MenuEvent = [id: number, event: string, data: Variant, time: number];

const ROOT_ID = 0;
const REMEMBERED_CLICKS = 1000;
const MIN_UPDATE_INTERVAL_MS = 500;

export class TrayMenu extends dbus.interface.Interface {
  readonly Version = 3;
  readonly Status = 'normal';
  readonly TextDirection = 'ltr';
  readonly IconThemePath: string[] = [];

  private build: () => MenuItem[] = () => [];
  private revision = 1;
  private lastId = ROOT_ID;
  private root: Layout = [ROOT_ID, {}, []];
  private items = new Map<number, Layout>();
  /** The ids by the items' keys. An item that looks the same after a change keeps its id. */
  private ids = new Map<string, number>();
  private earlierIds = new Map<string, number>();
  /**
   * The action of each item, by id. The actions of earlier items are kept, so that a click in a menu that was open
   * during a change still works.
   */
  private readonly clicks = new Map<number, () => void>();
  /** Set after each update. Until it ends, the desktop hears of no other change. */
  private updateTimer: NodeJS.Timeout | null = null;
  /** True when the items have changed since the last update. */
  private hasChanged = false;

  readonly openListeners: (() => void)[] = [];

  constructor() {
    super('com.canonical.dbusmenu');
  }

  /** Tells the desktop about the change at once, or soon when there are many changes. */
  setItems(build: () => MenuItem[]): void {
    this.build = build;
    if (this.updateTimer !== null) {
      this.hasChanged = true;
      return;
    }
    this.hasChanged = false;
    this.rebuild();
    this.LayoutUpdated();
    this.updateTimer = setTimeout(() => {
      this.updateTimer = null;
      if (this.hasChanged) this.setItems(this.build);
    }, MIN_UPDATE_INTERVAL_MS).unref();
  }

  GetLayout(parent: number, depth: number, _names: string[]): [number, Layout] {
    const layout = this.items.get(parent) ?? this.root;
    return [this.revision, depth === 0 ? [layout[0], layout[1], []] : layout];
  }

  GetGroupProperties(ids: number[], _names: string[]): [number, Properties][] {
    const chosen = ids.length === 0 ? [...this.items.keys()] : ids;
    return chosen.flatMap((id) => {
      const item = this.items.get(id);
      return item ? [[id, item[1]]] : [];
    });
  }

  GetProperty(id: number, name: string): Variant {
    const value = this.items.get(id)?.[1][name];
    if (value === undefined)
      throw new dbus.DBusError('org.freedesktop.DBus.Error.InvalidArgs', 'no such property');
    return value;
  }

  Event(id: number, event: string, _data: Variant, _time: number): void {
    const click = this.clicks.get(id);
    if (event === 'clicked' && click) runAll('menu', [click]);
  }

  EventGroup(events: MenuEvent[]): number[] {
    for (const event of events) this.Event(...event);
    return events
      .map(([id]) => id)
      .filter((id) => id !== ROOT_ID && !this.clicks.has(id) && !this.items.has(id));
  }

  /** Called just before the menu opens. Rebuilds the menu, so that it shows the current state. */
  AboutToShow(id: number): boolean {
    if (id !== ROOT_ID) return false;
    runAll('menu open', this.openListeners);
    this.rebuild();
    return true;
  }

  AboutToShowGroup(ids: number[]): [number[], number[]] {
    return [ids.filter((id) => this.AboutToShow(id)), []];
  }

  LayoutUpdated(): [number, number] {
    return [this.revision, ROOT_ID];
  }

  private rebuild(): void {
    let built: MenuItem[];
    try {
      built = this.build();
    } catch (error) {
      console.error(`[shell] the tray menu could not be built: ${errorText(error)}`);
      return;
    }
    this.revision += 1;
    this.items = new Map();
    this.earlierIds = this.ids;
    this.ids = new Map();
    const rows = built.map((item) => this.layoutOf(item, ''));
    this.root = [ROOT_ID, { 'children-display': text('submenu') }, rows];
    this.items.set(ROOT_ID, this.root);
    for (const id of this.clicks.keys()) {
      if (this.clicks.size <= REMEMBERED_CLICKS) break;
      this.clicks.delete(id);
    }
  }

  /** `parent` is the key of the submenu that contains the item. */
  private layoutOf(item: MenuItem, parent: string): Variant<Layout> {
    const key = this.keyOf(item, parent);
    const id = this.earlierIds.get(key) ?? ++this.lastId;
    this.ids.set(key, id);
    const properties: Properties = {};
    let children: Variant[] = [];
    if (item.type === 'separator') {
      properties.type = text('separator');
    } else {
      properties.label = text(item.label.replaceAll('_', '__')); // a single underscore would mark a shortcut key
      properties.enabled = new dbus.Variant('b', item.enabled ?? true);
    }
    if ('items' in item) {
      properties['children-display'] = text('submenu');
      children = item.items.map((child) => this.layoutOf(child, key));
    } else if ('checked' in item) {
      const { type, checked, click } = item;
      properties['toggle-type'] = text(type === 'radio' ? 'radio' : 'checkmark');
      properties['toggle-state'] = new dbus.Variant('i', checked ? 1 : 0);
      if (click) this.setClick(id, () => click(type === 'radio' || !checked));
    } else if ('click' in item && item.click) {
      this.setClick(id, item.click);
    }
    const layout: Layout = [id, properties, children];
    this.items.set(id, layout);
    return new dbus.Variant('(ia{sv}av)', layout);
  }

  /** Returns a key that is the same as long as the item looks the same. */
  private keyOf(item: MenuItem, parent: string): string {
    const look = item.type === 'separator' ? '' : item.label;
    let key = `${parent}/${item.type} ${look} ${'checked' in item && item.checked}`;
    while (this.ids.has(key)) key += '+';
    return key;
  }

  /** The latest actions are at the end of the map, because the first ones are forgotten first. */
  private setClick(id: number, click: () => void): void {
    this.clicks.delete(id);
    this.clicks.set(id, click);
  }
}

function text(value: string): Variant<string> {
  return new dbus.Variant('s', value);
}

TrayMenu.configureMembers({
  properties: {
    Version: { signature: 'u', access: 'read' },
    Status: { signature: 's', access: 'read' },
    TextDirection: { signature: 's', access: 'read' },
    IconThemePath: { signature: 'as', access: 'read' },
  },
  methods: {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    GetProperty: { inSignature: 'is', outSignature: 'v' },
    Event: { inSignature: 'isvu', outSignature: '' },
    EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
  },
  signals: { LayoutUpdated: { signature: 'ui' } },
});
