import dbus from 'dbus-next';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { MenuRow } from '../../household/desktop/trayHost.js';
import { startTrayHost } from '../../household/desktop/trayHost.js';
import { connectBus } from '../../src/shell/linux/bus.js';
import { createNotifications } from '../../src/shell/linux/notifications.js';
import { createPower } from '../../src/shell/linux/power.js';
import { createTray } from '../../src/shell/linux/tray.js';
import type { MenuItem } from '../../src/shell/types.js';

const SCREEN_SAVER = 'org.freedesktop.ScreenSaver';
let desktop: Desktop;

beforeAll(async () => {
  desktop = await startDesktop(['display', 'notifications', 'logind']);
  Object.assign(process.env, desktop.env);
});
afterAll(() => desktop.stop());

/** The agent's own connection, apart from the one that the desktop's stand-ins use. */
async function agentBus() {
  const bus = await connectBus(desktop.env.DBUS_SESSION_BUS_ADDRESS ?? null);
  if (bus === null) throw new Error('no bus');
  return bus;
}

test('the tray shows the icon whenever it starts, builds the menu when it opens, and brings clicks back', async () => {
  const bus = await agentBus();
  const tray = createTray('KORVA');
  expect(await tray.connect(bus)).toBe(false);
  const clicked: unknown[] = [];
  tray.onClick((at) => clicked.push(at));
  const pixel = { width: 1, height: 1, data: Buffer.from([1, 2, 3, 200]) };
  tray.create({ icon: pixel, tooltip: 'KORVA — Starting…' });
  let recordings = 0;
  const menu = (): MenuItem[] => [
    { label: `● Recording — ${recordings} active`, enabled: false },
    { type: 'separator' },
    { label: 'Open my_folder', click: () => clicked.push('folder') },
    { type: 'checkbox', label: 'Surround', checked: true, click: (on) => clicked.push(['surround', on]) },
    {
      type: 'submenu',
      label: 'Direct',
      items: [{ type: 'radio', label: 'Off', checked: false, click: (on) => clicked.push(['off', on]) }],
    },
  ];
  tray.setMenu(menu);

  for (let start = 0; start < 2; start += 1) {
    const host = await startTrayHost(desktop.bus);
    await vi.waitFor(() => expect(host.registrations()).toBe(1));
    expect(await host.read('ToolTip')).toEqual(['', [], 'KORVA — Starting…', '']);
    expect(await host.read('IconPixmap')).toEqual([[1, 1, Buffer.from([200, 1, 2, 3])]]);
    await host.click(1200, 10);
    await host.click(0, 0);
    recordings += 1;
    const open = await host.openMenu();
    recordings += 1;
    tray.setMenu(menu); // a repaint while the menu stands open
    const find = (rows: MenuRow[], label: string) => rows.find((row) => row.label === label);
    expect(open[0]).toMatchObject({ label: `● Recording — ${recordings - 1} active`, enabled: false });
    expect(open[1]?.separator).toBe(true);
    expect(find(open, 'Surround')?.checked).toBe(true);
    await host.clickRow(find(open, 'Open my__folder'));
    await host.clickRow(find(open, 'Surround'));
    await host.clickRow(find(find(open, 'Direct')?.rows ?? [], 'Off'));
    expect(clicked.splice(0)).toEqual([
      { x: 1200, y: 10 },
      null,
      'folder',
      ['surround', false],
      ['off', true],
    ]);
    await host.stop();
  }
  bus.connection.disconnect();
});

test('a notification reads exactly as given, and its click comes back', async () => {
  const bus = await agentBus();
  const notifications = createNotifications('KORVA');
  expect(await notifications.connect(bus)).toBe(true);
  const heard: unknown[] = [];
  const body = 'Tom & Jerry <b>was</b> missed';
  notifications.show({ title: 'A & B', body, silent: true, onClick: () => heard.push('click') });

  const dunst = { name: 'org.freedesktop.Notifications', path: '/org/freedesktop/Notifications' };
  const control = { ...dunst, interface: 'org.dunstproject.cmd0' };
  const count = () =>
    desktop.bus.call({ ...dunst, interface: 'org.freedesktop.DBus.Properties' }, 'Get', 'ss', [
      control.interface,
      'displayedLength',
    ]);
  await vi.waitFor(async () => expect(await count()).toMatchObject([{ value: 1 }]));
  await desktop.bus.call(control, 'NotificationAction', 'u', [0]);
  await vi.waitFor(() => expect(heard).toEqual(['click']));
  await desktop.bus.call(control, 'NotificationCloseAll');
  const [history] = await desktop.bus.call(control, 'NotificationListHistory');
  const [shown] = history as { message: { value: string } }[];
  expect(shown?.message.value).toBe('<b>A &amp; B</b>\nTom &amp; Jerry &lt;b&gt;was&lt;/b&gt; missed');

  await desktop.end('notifications');
  await vi.waitFor(() => expect(notifications.isSupported()).toBe(false));
  expect(() => notifications.show({ title: '', body: '' })).toThrow();
  bus.connection.disconnect();
});

test('sleep waits for the listeners; the agent blocks idle sleep and never the user', async () => {
  const bus = await agentBus();
  const power = createPower();
  const heard: string[] = [];
  const logind = { name: 'org.freedesktop.login1', path: '/org/freedesktop/login1' };
  const locks = async () => {
    const [held] = await desktop.bus.call(
      { ...logind, interface: 'org.freedesktop.login1.Manager' },
      'ListInhibitors',
    );
    return (held as string[][]).map(([what, , , mode]) => `${what} ${mode}`);
  };
  const sleepSignal = (asleep: boolean) =>
    desktop.bus.call({ ...logind, interface: 'org.freedesktop.DBus.Mock' }, 'EmitSignal', 'sssav', [
      'org.freedesktop.login1.Manager',
      'PrepareForSleep',
      'b',
      [new dbus.Variant('b', asleep)],
    ]);
  power.on('suspend', () => heard.push('suspend'));
  power.on('suspend', () => {
    throw new Error('a listener that fails keeps nobody awake');
  });
  for (const event of ['resume', 'lock', 'unlock'] as const) power.on(event, () => heard.push(event));
  expect(await power.connect(bus, bus)).toBe(true);
  const letGo = power.keepRunning('Records television');
  await vi.waitFor(async () => expect((await locks()).sort()).toEqual(['idle block', 'sleep delay']));

  await sleepSignal(true);
  await vi.waitFor(async () => expect(await locks()).toEqual(['idle block']));
  expect(heard).toEqual(['suspend']);
  await sleepSignal(false);
  await vi.waitFor(async () => expect(await locks()).toContain('sleep delay'));
  expect(heard.splice(0)).toEqual(['suspend', 'resume']);

  await desktop.bus.connection.requestName(SCREEN_SAVER, 0);
  for (const locked of [true, true, false])
    desktop.bus.connection.send(dbus.Message.newSignal('/', SCREEN_SAVER, 'ActiveChanged', 'b', [locked]));
  await vi.waitFor(() => expect(heard).toEqual(['lock', 'unlock']));
  letGo();
  power.disconnect();
  await vi.waitFor(async () => expect(await locks()).toEqual([]));
  bus.connection.disconnect();
});
