/** Opens the windows of the built agent from its tray icon, with real clicks and keys. */
import { mkdtempSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Message } from 'dbus-next';
import dbus from 'dbus-next';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { MenuRow, TrayHost } from '../../household/desktop/trayHost.js';
import { startTrayHost } from '../../household/desktop/trayHost.js';
import type { RunningAgent } from '../../household/harness.js';
import { startAgent } from '../../household/harness.js';

/**
 * The taskbar covers y from 728 to 768, and the icon at 740 lies within it.
 */
const SCREEN = { width: 1366, height: 768, taskbar: 40 };
const ICON = { x: 1300, y: 740 }; // in the taskbar
/**
 * The glance and the details window have the same title. Only this width tells them apart.
 */
const GLANCE_WIDTH = 340;
/** After this time, a click on the tray icon does not belong to the one before it. */
const NEXT_CLICK_MS = 500;

/**
 * One agent serves most of these tests, which build on each other in their order. A later test
 * replaces `desktop` and `host`, so they must be read anew each time and not be kept.
 */
let backend: Backend;
let desktop: Desktop;
let host: TrayHost;
let agent: RunningAgent;

beforeAll(async () => {
  backend = await startBackend();
  backend.session.signsInByItself = true;
  desktop = await startDesktop(['display', 'keyring'], SCREEN);
  // The tray host comes before the agent, so the agent finds a tray when it starts.
  host = await startTrayHost(desktop.bus);
  const env = { ...desktop.env, BACKEND_URL: backend.url, DASHBOARD_URL: backend.url };
  agent = await startAgent({ env });
  await agent.line('[main] Login completed.');
  await vi.waitFor(async () => expect(await places('.')).toEqual([])); // the sign-in window has closed
});
afterAll(async () => {
  // The agent stops first, while its tray, desktop and backend are still there.
  await agent.stop();
  await host.stop();
  await desktop.stop();
  await backend.close();
});

/** Returns where the visible windows with this title are. */
async function places(title: string) {
  const ids = await desktop.input('search', '--onlyvisible', '--name', title).catch(() => ''); // fails when there is none
  const texts = ids
    .split('\n')
    .filter(Boolean)
    .map((id) => desktop.input('getwindowgeometry', '--shell', id));
  return (await Promise.all(texts)).map((text) => {
    // Reads one line of the answer, such as `X=1018`. The anchor keeps `X` from matching inside
    // other names, and the minus sign allows for windows beyond the left or upper edge. A missing
    // line gives NaN, which equals no expected position.
    const value = (name: string) => Number(text.match(new RegExp(`^${name}=(-?\\d+)`, 'm'))?.[1]);
    return { x: value('X'), y: value('Y'), width: value('WIDTH'), height: value('HEIGHT') };
  });
}

const glances = async () => (await places('^KORVA$')).filter(({ width }) => width === GLANCE_WIDTH);
const WAIT = { interval: 100 };
/**
 * Waits for the exact number. For 0, it passes at once if no glance is open, so it proves a
 * closing only when one was open before.
 */
const expectGlances = (count: number) =>
  vi.waitFor(async () => expect(await glances()).toHaveLength(count), WAIT);

test('the glance opens above the tray icon, and closes on Escape, on the icon and on a click elsewhere', async () => {
  // Five clicks at the same moment must neither open several glances nor close the first one
  // again.
  await Promise.all(Array.from({ length: 5 }, () => host.click(ICON.x, ICON.y)));
  await vi.waitFor(async () => {
    const [glance, ...others] = await glances();
    expect(others).toEqual([]);
    // While there is no glance, the zeros fail the checks below and the wait tries again.
    const { x = 0, y = 0, height = 0 } = glance ?? {};
    // The glance keeps 8 pixels from the right edge and from the taskbar: 1366 - 8 - 340 = 1018
    // for its left side, and 768 - 40 - 8 = 720 for its lower edge.
    expect(x).toBe(SCREEN.width - 8 - GLANCE_WIDTH);
    expect(y + height).toBe(SCREEN.height - SCREEN.taskbar - 8);
  }, WAIT);

  // These are functions, so each way of closing runs only in its own turn, when a glance is open
  // again.
  const closings = [
    () => desktop.input('key', 'Escape'),
    () => host.click(ICON.x, ICON.y),
    () => desktop.input('mousemove', '200', '300', 'click', '1'),
  ];
  const pause = () => new Promise((resolve) => setTimeout(resolve, NEXT_CLICK_MS));
  for (const close of closings) {
    await close();
    await expectGlances(0);
    // Without this pause, the click that opens the glance could count as part of the one that
    // closed it.
    await pause();
    await host.click(ICON.x, ICON.y);
    await host.click(ICON.x, ICON.y); // a double click opens it, too
    // The next round may close the glance by a click on the icon, which must not count as part of
    // this double click.
    await pause();
    await expectGlances(1);
  }
});

test('the menu opens one details window, and the port from the prompt stands in the menu', async () => {
  const find = (rows: MenuRow[] | undefined, label: string) =>
    rows?.find((row) => row.label.startsWith(label));
  const details = find(await host.openMenu(), 'Agent Status');
  // The glance is still open from the end of the test before, so this shows that the menu closed
  // it.
  await expectGlances(0); // the menu takes the place of the glance
  await Promise.all(Array.from({ length: 5 }, () => host.clickRow(details)));
  await vi.waitFor(async () => expect(await places('^KORVA$')).toHaveLength(1), WAIT);

  // Opens the menu anew for each look, because rows that were read earlier do not show a later
  // change.
  const direct = async () => find(await host.openMenu(), 'Direct Access')?.rows;
  await vi.waitFor(
    async () => {
      // Each attempt first checks whether the one before it worked. It ends the wait only when the
      // menu shows the new port and the prompt is gone.
      const isChanged = find(await direct(), 'Port: 40000') !== undefined;
      const isPromptOpen = (await places('^Direct access port$')).length > 0;
      if (isChanged && !isPromptOpen) return;
      // A prompt that is still open from the last attempt is used again, so at most one is
      // expected below.
      if (!isPromptOpen) await host.clickRow(find(await direct(), 'Change Port'));
      await vi.waitFor(async () => expect(await places('^Direct access port$')).toHaveLength(1), WAIT);
      // The prompt may close now: with `--sync`, xdotool would wait for it forever.
      await desktop.input('search', '--name', '^Direct access port$', 'windowactivate').catch(() => '');
      // Selects the old port, so that typing replaces it and does not add to it.
      await desktop.input('key', 'ctrl+a');
      await desktop.input('type', '40000');
      await desktop.input('key', 'Return');
      // On a busy machine the details window may take the focus late, and with it some of the keys.
      throw new Error('the port has not changed yet');
    },
    { ...WAIT, interval: 1000 },
  );
  // Only the details window is left. The search fails while a window disappears.
  await vi.waitFor(async () => expect(await places('.')).toHaveLength(1), WAIT);
  expect(await places('^KORVA$')).toHaveLength(1);
});

test('after a logout and a login, a second launch brings the tray icon and the window to the new desktop', async () => {
  await host.stop();
  await desktop.stop();
  // The agent still runs with the environment of the old desktop. It can learn of the new one only
  // from the second launch, which shares its home.
  desktop = await startDesktop(['display', 'keyring'], SCREEN);
  host = await startTrayHost(desktop.bus);
  const launch = await startAgent({ home: agent.home, env: desktop.env, waitFor: null });
  expect(await launch.ended).toBe(0);
  // Checked without a wait, so the icon must be registered by the time the launch has ended.
  expect(host.registrations()).toBe(1);
  await vi.waitFor(async () => expect(await places('^KORVA$')).toHaveLength(1), WAIT);
});

test('without a tray, a second launch opens the glance; with one, it brings the details window', async () => {
  // Such a launch finds the running agent through the shared home, hands over to it and exits with
  // 0.
  const open = async () => {
    const launch = await startAgent({ home: agent.home, env: desktop.env, waitFor: null });
    expect(await launch.ended).toBe(0);
  };
  await host.stop();
  await open();
  await expectGlances(1);
  // Assigned to the shared variable, so that the end of the tests stops this host and not the old
  // one.
  host = await startTrayHost(desktop.bus);
  await open();
  await expectGlances(0); // it closes when another window gets the focus
});

test('an agent without a session bus makes way for the one that the user opens on the desktop', async () => {
  // A home of its own keeps these two agents apart from the one that the other tests share.
  const home = mkdtempSync(join(tmpdir(), 'agent-'));
  const first = await startAgent({ home }); // as cron starts it
  const second = await startAgent({ home, env: desktop.env });
  // Here the older agent gives way, unlike in the other tests, where the second launch exits.
  expect(await first.ended).toBe(0);
  await second.stop();
});

test('a desktop without Chromium gets a notification that names it', async () => {
  const { connection } = desktop.bus;
  const titles: unknown[] = [];
  // Plays the notification service with the two methods it is asked for: an empty list of
  // capabilities, and 1 as the id of each notification.
  const answers = new Map<string | undefined, [signature: string, body: unknown[]]>([
    ['GetCapabilities', ['as', [[]]]],
    ['Notify', ['u', [1]]],
  ]);
  connection.addMethodHandler((call: Message) => {
    const answer = answers.get(call.member);
    // False leaves calls to other methods to the other handlers of this connection.
    if (answer === undefined) return false;
    // The fourth argument of `Notify` is the summary, which is the title that the user sees.
    if (call.member === 'Notify') titles.push(call.body[3]);
    connection.send(dbus.Message.newMethodReturn(call, ...answer));
    return true;
  });
  // The name is requested only after the handler is in place, so that no early call goes
  // unanswered.
  await connection.requestName('org.freedesktop.Notifications', 0);
  // The agent searches for programs in this folder alone, and Chromium is not in it.
  const PATH = mkdtempSync(join(tmpdir(), 'programs-'));
  symlinkSync('/usr/bin/setpriv', join(PATH, 'setpriv')); // starts the agent
  const other = await startAgent({ env: { ...desktop.env, PATH } });
  await vi.waitFor(() => expect(titles).toContain('KORVA needs Chromium'));
  await other.stop();
});
