/*
 * Runs the agent's tray, notifications, power, dialogs and opener against a simulated Linux
 * desktop that is started once and shared by the tests. Each test that needs the bus opens its own
 * connection as the agent, while `desktop.bus` plays the other side: it hosts the tray, emits
 * signals and answers method calls. Replies and signals cross a real message bus, so results are
 * polled with `vi.waitFor` rather than read at once. Services that a test adds on `desktop.bus`
 * stay there for the tests after it, so their order matters.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import type { Message, Variant } from 'dbus-next';
import dbus from 'dbus-next';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { MenuRow } from '../../household/desktop/trayHost.js';
import { startTrayHost } from '../../household/desktop/trayHost.js';
import { endProgram, startProgram } from '../../household/programs.js';
import { connectBus } from '../../src/shell/linux/bus.js';
import { createDialogs } from '../../src/shell/linux/dialogs.js';
import { createNotifications } from '../../src/shell/linux/notifications.js';
import { createOpener } from '../../src/shell/linux/opener.js';
import { createPower } from '../../src/shell/linux/power.js';
import { createTray } from '../../src/shell/linux/tray.js';
import { createWindows } from '../../src/shell/linux/windows.js';
import type { MenuItem } from '../../src/shell/types.js';

const SCREEN_SAVER = 'org.freedesktop.ScreenSaver';
let desktop: Desktop;

beforeAll(async () => {
  desktop = await startDesktop(['display', 'notifications', 'logind']);
  // The modules under test and the programs they start read `process.env`, so the variables of the
  // simulated desktop have to be in place before the first test.
  Object.assign(process.env, desktop.env);
});
afterAll(() => desktop.stop());

/** Connects to the session bus as the agent. `desktop.bus` is the connection of the simulated services. */
async function agentBus() {
  const bus = await connectBus(desktop.env.DBUS_SESSION_BUS_ADDRESS ?? null);
  if (bus === null) throw new Error('no bus');
  return bus;
}

test('waits for a session bus that answers late because the computer has just started', async () => {
  const { XDG_RUNTIME_DIR: dir = '' } = desktop.env;
  // The socket accepts the client at once but forwards nothing for three seconds. What the client
  // sends meanwhile waits in the socket, and then flows to the real bus and back. `connectBus`
  // therefore sees an open connection that stays silent, not a refused one.
  const slow = createServer((client) => {
    setTimeout(() => client.pipe(connect(join(dir, 'bus'))).pipe(client), 3000);
  });
  await once(slow.listen(join(dir, 'slow')), 'listening');
  const bus = await connectBus(`unix:path=${join(dir, 'slow')}`);
  expect(bus).not.toBeNull();
  bus?.connection.disconnect();
  slow.close();
});

test('shows the tray icon after every start of the tray, builds the menu when it opens, and reports clicks', async () => {
  const bus = await agentBus();
  const tray = createTray('KORVA');
  // No tray host runs yet, so `connect` reports false. The icon and the menu set below must still
  // appear once a host starts.
  expect(await tray.connect(bus)).toBe(false);
  const clicked: unknown[] = [];
  tray.onClick((at) => clicked.push(at));
  // The bytes are in the order red, green, blue, alpha. The tray protocol wants alpha first, so
  // [1, 2, 3, 200] has to reach the host as [200, 1, 2, 3].
  const pixel = { width: 1, height: 1, data: Buffer.from([1, 2, 3, 200]) };
  tray.create({ icon: pixel, tooltip: 'KORVA — Starting…' });
  let recordings = 0;
  // The label reads `recordings` when the function runs, not when it is passed to `setMenu`. This
  // shows at which moment the tray builds the menu.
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

  // The second round starts a new host after the first has stopped. The tray has to register with
  // it again without another call to `create`.
  for (let start = 0; start < 2; start += 1) {
    const host = await startTrayHost(desktop.bus);
    await vi.waitFor(() => expect(host.registrations()).toBe(1));
    expect(await host.read('ToolTip')).toEqual(['', [], 'KORVA — Starting…', '']);
    expect(await host.read('IconPixmap')).toEqual([[1, 1, Buffer.from([200, 1, 2, 3])]]);
    await host.click(1200, 10);
    // A host that does not know the position of the click sends zeros. Both this click and the
    // next one have to arrive as null, not as a point in the corner of the screen.
    await host.click(0, 0);
    await host.click(0, 25); // as on MATE
    recordings += 1;
    const open = await host.openMenu();
    // In the first round the menu opens with 1 recording, and the count then rises to 2. The open
    // menu must still say 1, which is `recordings - 1`. In the second round it opens with 3 and
    // the count ends at 4.
    recordings += 1;
    tray.setMenu(menu); // the menu changes while it is open
    const find = (rows: MenuRow[], label: string) => rows.find((row) => row.label === label);
    expect(open[0]).toMatchObject({ label: `● Recording — ${recordings - 1} active`, enabled: false });
    expect(open[1]?.separator).toBe(true);
    expect(find(open, 'Surround')?.checked).toBe(true);
    // In a menu label on the bus, a single underscore marks the access key, so the one in
    // `my_folder` has to be sent doubled to be shown.
    await host.clickRow(find(open, 'Open my__folder'));
    // A click reports the new state, not the old one: Surround was checked and gives false, while
    // the radio row Off was unchecked and gives true.
    await host.clickRow(find(open, 'Surround'));
    await host.clickRow(find(find(open, 'Direct')?.rows ?? [], 'Off'));
    // `splice(0)` also empties the list, so the second round compares its own clicks alone.
    expect(clicked.splice(0)).toEqual([
      { x: 1200, y: 10 },
      null,
      null,
      'folder',
      ['surround', false],
      ['off', true],
    ]);
    await host.stop();
  }
  bus.connection.disconnect();
});

test('the rows of an open menu keep working while the menu changes hundreds of times', async () => {
  const bus = await agentBus();
  const tray = createTray('KORVA');
  await tray.connect(bus);
  tray.create({ icon: 'icon.png', tooltip: '' });
  const clicked: string[] = [];
  let discovered = 0;
  const menu = (): MenuItem[] => [
    { label: `Scanning… ${discovered} discovered`, click: () => clicked.push(`scan ${discovered}`) },
    ...Array.from({ length: 40 }, (_, n) => ({ label: `Row ${n}`, click: () => clicked.push(`row ${n}`) })),
    { type: 'checkbox', label: 'Surround', checked: false, click: (on) => clicked.push(`surround ${on}`) },
  ];
  tray.setMenu(menu);
  const host = await startTrayHost(desktop.bus);
  await vi.waitFor(() => expect(host.registrations()).toBe(1));
  const open = await host.openMenu();
  // The counter in this loop is the variable that the menu's label and its first click handler
  // read. It ends at 301, because the last increment happens before the condition fails.
  for (discovered = 1; discovered <= 300; discovered += 1) await host.openMenu();
  // These rows come from the menu opened before the 300 rebuilds, so their ids must still lead to
  // a handler. Row 0 is the scan, rows 1 to 40 are `Row 0` to `Row 39`, and row 41 is the
  // checkbox.
  for (const row of [open[0], open[40], open[41]]) await host.clickRow(row);
  expect(clicked).toEqual(['scan 301', 'row 39', 'surround true']);

  const path = { name: bus.connection.name, path: '/MenuBar', interface: 'com.canonical.dbusmenu' };
  const updates: unknown[] = [];
  await desktop.bus.onSignal(path, 'LayoutUpdated', (revision) => updates.push(revision));
  // All 50 changes happen without a pause, and they must be merged into two signals instead of
  // flooding the host. The length is checked again after the menu has been opened, which would
  // reveal a late third signal.
  for (let n = 0; n < 50; n += 1) tray.setMenu(() => [{ label: `Change ${n}` }]);
  await vi.waitFor(() => expect(updates).toHaveLength(2), 5000);
  expect(await host.openMenu()).toMatchObject([{ label: 'Change 49' }]);
  expect(updates).toHaveLength(2);
  await host.stop();
  bus.connection.disconnect();
});

test('the tray can still be changed after the message bus has ended', async () => {
  const bus = await agentBus();
  const tray = createTray('KORVA');
  await tray.connect(bus);
  tray.create({ icon: 'icon.png', tooltip: 'KORVA — Online' });
  // From here on the calls have no bus to reach. The test has no expectation of its own: it passes
  // if none of them throws.
  bus.connection.disconnect();
  tray.setIcon('other.png');
  tray.setTooltip('KORVA — Recording (1 active)');
  tray.setMenu(() => [{ label: 'KORVA Agent' }]);
});

test('shows the exact text of a notification, and reports a click on it', async () => {
  const bus = await agentBus();
  const notifications = createNotifications('KORVA');
  expect(await notifications.connect(bus)).toBe(true);
  const heard: unknown[] = [];
  const body = 'Tom & Jerry <b>was</b> missed';
  notifications.show({ title: 'A & B', body, silent: true, onClick: () => heard.push('click') });

  const dunst = { name: 'org.freedesktop.Notifications', path: '/org/freedesktop/Notifications' };
  const control = { ...dunst, interface: 'org.dunstproject.cmd0' };
  // Asks dunst, the notification service used here, how many notifications are on screen. The
  // property comes back as a variant inside the reply's argument list, hence the match on `[{
  // value: 1 }]`.
  const count = () =>
    desktop.bus.call({ ...dunst, interface: 'org.freedesktop.DBus.Properties' }, 'Get', 'ss', [
      control.interface,
      'displayedLength',
    ]);
  await vi.waitFor(async () => expect(await count()).toMatchObject([{ value: 1 }]));
  await desktop.bus.call(control, 'NotificationAction', 'u', [0]);
  await vi.waitFor(() => expect(heard).toEqual(['click']));
  // Closing the notification moves it to dunst's history, where its final text can be read.
  await desktop.bus.call(control, 'NotificationCloseAll');
  const [history] = await desktop.bus.call(control, 'NotificationListHistory');
  const [shown] = history as { message: { value: string } }[];
  // The `<b>` of the body arrives escaped, so the user sees it as typed. The one real markup is
  // the pair around the title. An ampersand escaped twice would show up here as `&amp;amp;`.
  expect(shown?.message.value).toBe('<b>A &amp; B</b>\nTom &amp; Jerry &lt;b&gt;was&lt;/b&gt; missed');

  await desktop.end('notifications');
  // The end of the service is noticed through the bus, a moment later. After that, `show` must
  // throw instead of losing the notification silently.
  await vi.waitFor(() => expect(notifications.isSupported()).toBe(false));
  expect(() => notifications.show({ title: '', body: '' })).toThrow();
  bus.connection.disconnect();
});

test('delays sleep until the listeners have run, and only prevents the sleep of an idle computer', async () => {
  const bus = await agentBus();
  const power = createPower();
  const heard: string[] = [];
  const logind = { name: 'org.freedesktop.login1', path: '/org/freedesktop/login1' };
  const locks = async () => {
    const [held] = await desktop.bus.call(
      { ...logind, interface: 'org.freedesktop.login1.Manager' },
      'ListInhibitors',
    );
    // Each row lists what is locked, who holds it, why, and the mode. The two middle fields are
    // skipped, which leaves texts such as `sleep delay`.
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
  // This listener throws after the first one has run. The delay lock must be released all the
  // same, or logind would hold up the sleep until its own time limit.
  power.on('suspend', () => {
    throw new Error('a failing listener must not keep the computer awake');
  });
  for (const event of ['resume', 'lock', 'unlock'] as const) power.on(event, () => heard.push(event));
  expect(await power.connect(bus, bus)).toBe(true);
  const allowSleep = power.preventSleep('Records television');
  // The delay lock is held from the moment of connecting, to win time for the listeners. The idle
  // lock comes from `preventSleep`. It stays during the sleep below, since it does not stop a user
  // who suspends the computer.
  await vi.waitFor(async () => expect((await locks()).sort()).toEqual(['idle block', 'sleep delay']));

  await sleepSignal(true);
  await vi.waitFor(async () => expect(await locks()).toEqual(['idle block']));
  expect(heard).toEqual(['suspend']);
  // After waking, the delay lock has to be taken anew, because the old one was given up to let the
  // computer sleep.
  await sleepSignal(false);
  await vi.waitFor(async () => expect(await locks()).toContain('sleep delay'));
  expect(heard.splice(0)).toEqual(['suspend', 'resume']);

  await desktop.bus.connection.requestName(SCREEN_SAVER, 0);
  // The screen saver reports `true` twice, but a repeated state is not a change, so the listeners
  // hear one `lock` and one `unlock`.
  for (const locked of [true, true, false])
    desktop.bus.connection.send(dbus.Message.newSignal('/', SCREEN_SAVER, 'ActiveChanged', 'b', [locked]));
  await vi.waitFor(() => expect(heard).toEqual(['lock', 'unlock']));
  allowSleep();
  // `allowSleep` gives back the idle lock and `disconnect` the delay lock. The list is empty only
  // when both have worked.
  power.disconnect();
  await vi.waitFor(async () => expect(await locks()).toEqual([]));
  bus.connection.disconnect();
});

/** Simulates a service of the desktop with one method. Returns the arguments of all calls. */
async function standIn(
  name: string,
  member: string,
  signature: string,
  answer: (call: Message) => unknown[],
) {
  // The caller gets this very array, still empty, and it grows with each later call. The handler
  // is never removed, and it matches the member alone, whatever name or path was addressed.
  const calls: unknown[][] = [];
  desktop.bus.connection.addMethodHandler((call: Message) => {
    if (call.member !== member) return false;
    calls.push(call.body);
    desktop.bus.connection.send(dbus.Message.newMethodReturn(call, signature, answer(call)));
    return true;
  });
  // The name is claimed after the handler is in place, so a client that reacts to the new name at
  // once already finds an answer.
  await desktop.bus.connection.requestName(name, 0);
  return calls;
}

test('notices a service that starts while the agent is busy', async () => {
  const bus = await agentBus();
  const { connection } = bus;
  const call = connection.call.bind(connection);
  // Provokes a race in `watchName`. The question about the owner goes out first, and then the name
  // is claimed, so the answer may still say that nobody owns it. If that answer were handled after
  // the signal, it would overwrite the newer state.
  connection.call = (message) => {
    const answer = call(message);
    if (message.member === 'GetNameOwner') {
      void desktop.bus.connection.requestName('org.example.Late', 0);
      // The value equals the expected 0 and nobody wakes the thread, so this blocks the whole
      // event loop for 200 ms.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200); // the answer and the signal arrive together
    }
    return answer;
  };
  const seen: boolean[] = [];
  await bus.watchName('org.example.Late', (present) => void seen.push(present));
  // An earlier `false` is allowed. What counts is that the last report is `true`.
  await vi.waitFor(() => expect(seen.at(-1)).toBe(true));
  connection.disconnect();
});

test('asks the power manager of each desktop not to send the idle computer to sleep', async () => {
  const bus = await agentBus();
  const power = createPower();
  await power.connect(null, bus);
  // The request is made before any service exists, so it has to be remembered and sent when one
  // appears.
  const allowSleep = power.preventSleep('Records television');
  const asked = await standIn('org.gnome.SessionManager', 'Inhibit', 'u', () => [7]);
  await vi.waitFor(() => expect(asked).toEqual([['KORVA', 0, 'Records television', 4]]));
  // The same connection claims a second name, and the handler from above answers for it too. That
  // is why this call, with two arguments instead of four, lands in `asked[1]`.
  await desktop.bus.connection.requestName('org.freedesktop.PowerManagement', 0);
  await vi.waitFor(() => expect(asked[1]).toEqual(['KORVA', 'Records television']));
  // The number 7 is what `Inhibit` returned. It has to come back here, as it tells the session
  // manager which request ends.
  const released = await standIn('org.gnome.SessionManager', 'Uninhibit', '', () => []);
  allowSleep();
  await vi.waitFor(() => expect(released).toEqual([[7]]));
  bus.connection.disconnect();
});

test('pickFolder returns the chosen folder, or null when the user cancels, and brings a chooser that is out of sight', async () => {
  const bus = await agentBus();
  const windows = createWindows('unused');
  const dialogs = createDialogs('KORVA', windows);
  expect(await dialogs.connect(bus)).toBe(false);
  let message: unknown;
  // Takes the place of the agent's own message window: it fetches the message as the page would,
  // and then fails as if the user had closed the window. `pickFolder` has to turn that into null.
  windows.openWith = async (bridge) => {
    message = await bridge.take(JSON.stringify({ call: 1, channel: 'message:get' }));
    throw new Error('the user closed it');
  };
  expect(await dialogs.pickFolder({ title: '', startIn: '/' })).toBeNull();
  expect(message).toMatchObject({ value: { message: 'This desktop offers no folder chooser' } });

  // One answer is used for each call: a folder, a cancellation (code 1), and a network address
  // that is no local path. The fourth call finds the list empty, so its chooser stays open.
  const answers: [number, Record<string, Variant>][] = [
    [0, { uris: new dbus.Variant('as', ['file:///mnt/my%20drive']) }],
    [1, {}],
    [0, { uris: new dbus.Variant('as', ['smb://nas/tv']) }],
  ];
  const asked = await standIn('org.freedesktop.portal.Desktop', 'OpenFile', 'o', ({ sender, body }) => {
    // The portal derives the path of a request from the caller's bus name and token: `:1.42` with
    // token `t` gives `.../request/1_42/t`. The client can thus listen before it calls, and needs
    // to, as the answer comes first here.
    const path = `/org/freedesktop/portal/desktop/request/${sender.slice(1).replaceAll('.', '_')}/${body[2].handle_token.value}`;
    const request = 'org.freedesktop.portal.Request';
    // Send the answer before the call returns, which is the earliest possible moment.
    for (const values of answers.splice(0, 1))
      desktop.bus.connection.send(dbus.Message.newSignal(path, request, 'Response', 'ua{sv}', values));
    return [path];
  });
  const options = { title: 'Choose Recording Folder', startIn: '/home/ann/Trevik' };
  expect(await dialogs.pickFolder(options)).toBe('/mnt/my drive');
  expect(await dialogs.pickFolder(options)).toBeNull();
  expect(await dialogs.pickFolder(options)).toBeNull();
  expect(message).toMatchObject({ value: { message: 'Only your file manager can open this folder' } });
  expect(asked[0]).toMatchObject(['', options.title, { directory: { value: true } }]);

  // A plain window with the dialog's title plays the chooser, since the portal is simulated and
  // draws nothing.
  const window = ['ffplay', '-f', 'lavfi', 'color=s=200x100', '-window_title', options.title];
  const chooser = startProgram(window, { env: process.env, stdio: 'ignore' });
  // The search fails while no window matches, so the same function serves to wait for the window
  // and, through `rejects`, for its disappearance.
  const isVisible = () => desktop.input('search', '--onlyvisible', '--name', options.title);
  await vi.waitFor(isVisible);
  await desktop.input('search', '--name', options.title, 'windowminimize');
  await vi.waitFor(() => expect(isVisible()).rejects.toThrow());
  // The promise stays pending, so it must not be awaited. The chooser has to be brought back while
  // the dialog is still open.
  void dialogs.pickFolder(options); // the user has not answered yet
  await vi.waitFor(isVisible);
  await endProgram(chooser);
  bus.connection.disconnect();
});

test('opens web addresses in the user’s browser and shows files in their folder, and opens no other addresses', async () => {
  const { connect, opener } = createOpener();
  const bus = await agentBus();
  connect(bus);
  const home = process.env.HOME ?? '';
  const log = join(home, 'opened');
  const apps = join(home, '.local/share/applications');
  for (const dir of [apps, join(home, '.config')]) mkdirSync(dir, { recursive: true });
  // This script plays the browser and appends the address it receives to a log. The desktop entry
  // and the list below make it the handler for https.
  writeFileSync(join(home, 'taker'), `#!/bin/sh\necho "$1" >> ${log}\n`, { mode: 0o755 });
  writeFileSync(
    join(apps, 'taker.desktop'),
    `[Desktop Entry]\nType=Application\nName=T\nExec=${home}/taker %u\n`,
  );
  const chosen = '[Default Applications]\nx-scheme-handler/https=taker.desktop\n';
  writeFileSync(join(home, '.config/mimeapps.list'), chosen);
  // The `&` and `$(id)` would change if a shell interpreted the address, so the log must contain
  // them unaltered.
  expect(await opener.openExternal('https://dashboard.trevik.invalid/?a=1&b=$(id)')).toBe(true);
  expect(await opener.openExternal('file:///etc/passwd')).toBe(false);
  // The browser is started in the background.
  await vi.waitFor(() =>
    expect(readFileSync(log, 'utf8')).toBe('https://dashboard.trevik.invalid/?a=1&b=$(id)\n'),
  );

  const shown = await standIn('org.freedesktop.FileManager1', 'ShowItems', '', () => []);
  expect(await opener.revealFile('/mnt/My show #1.ts')).toBe(true);
  // The space and the `#` have to be encoded. A bare `#` would start a fragment and cut the file
  // name short.
  expect(shown).toEqual([[['file:///mnt/My%20show%20%231.ts'], '']]);
  bus.connection.disconnect();
});

test('lets a browser that is already open come to the front on GNOME with Wayland', async () => {
  const bin = join(process.env.HOME ?? '', 'bin');
  const log = join(bin, 'token');
  mkdirSync(bin);
  // This script comes first in PATH and replaces the real `xdg-open`. It records the activation
  // token from its environment, with which a window may ask to come to the front under Wayland.
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$XDG_ACTIVATION_TOKEN" > ${log}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  vi.stubEnv('XDG_SESSION_TYPE', 'wayland');
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'ubuntu:GNOME');
  expect(await createOpener().opener.openExternal('https://dashboard.trevik.invalid/')).toBe(true);
  expect(readFileSync(log, 'utf8')).toMatch(/^korva-\S+_TIME\d+\n$/);
  vi.unstubAllEnvs();
});
