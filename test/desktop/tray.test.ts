/*
 * Tests the tray from two sides. One test starts the whole agent against a local backend and a
 * desktop with its own bus, where a tray host reads the tooltip and clicks menu rows as a real
 * panel would. The others run in this process with a fake shell, or call the functions for labels
 * and icons directly. The backend, desktop and host are started once, in that order, and stopped
 * in reverse, since the host lives on the desktop's bus.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { MenuRow, TrayHost } from '../../household/desktop/trayHost.js';
import { startTrayHost } from '../../household/desktop/trayHost.js';
import { startAgent } from '../../household/harness.js';
import { getLocalStreamToken } from '../../src/services/core/userConfig.js';
import { trayGlyphImage } from '../../src/services/desktop/trayIcons.js';
import type { TrayStatusInput } from '../../src/services/desktop/trayLabels.js';
import { trayStatusLabel, trayTooltip } from '../../src/services/desktop/trayLabels.js';
import { setAccountListeners, signOutNow } from '../../src/session/account.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

let backend: Backend;
let desktop: Desktop;
let host: TrayHost;

beforeAll(async () => {
  backend = await startBackend();
  // Completes the sign-in without a user, so the agent can get as far as showing "Online".
  backend.session.signsInByItself = true;
  // Both values below reappear in the menu: the release as "Version 9.9.9 is available", and the
  // empty catalog as "0 of 0 channels".
  backend.releases.latestRelease = { version: '9.9.9', pageUrl: 'https://elsewhere.org/' };
  backend.tve.catalog = [];
  desktop = await startDesktop(['display', 'keyring']);
  host = await startTrayHost(desktop.bus);
});
afterAll(async () => {
  await host.stop();
  await desktop.stop();
  await backend.close();
});

test('shows the tray icon of the running agent, and runs its menu actions', {
  timeout: 120_000,
}, async () => {
  // The agent gets the desktop's environment to find its bus, and the local backend for both
  // addresses. With `waitFor` null the test itself waits for the log lines it needs.
  const agent = await startAgent({
    env: { ...desktop.env, BACKEND_URL: backend.url, DASHBOARD_URL: backend.url },
    waitFor: null,
  });
  await agent.line('[main] Login completed.', 60_000);
  const tooltip = async () => JSON.stringify(await host.read('ToolTip'));
  // The tooltip travels over the bus and may lag behind the log line, so it is polled.
  await vi.waitFor(async () => expect(await tooltip()).toContain('KORVA — Online'));

  await agent.line('[main] Trevik Agent running.', 60_000);
  const text = ({ separator, label }: MenuRow) => (separator ? '---' : label);
  const recordings = `Recordings: ${agent.home}/Trevik/Recordings`;
  // The complete menu in order, with '---' for a separator. A row that is added, renamed or moved
  // has to be changed here as well.
  const rows = [
    ...['KORVA Agent', '---', '● Online', '---'],
    ...['Version 9.9.9 is available', 'Download Update…', '---'],
    ...[
      'Open Dashboard',
      'Agent Status…',
      'Rescan for Tuners',
      'TV Provider (Beta) — 0 of 0 channels',
      '---',
    ],
    ...['Hardware encoding: none found on this computer', '---', 'Surround sound (5.1)', '---'],
    ...['Direct Access', '---', recordings, 'Change Recording Folder…', 'Open Recording Folder', '---'],
    ...['Library Folders', '---', 'Sign Out', 'Quit KORVA Agent'],
  ];
  await vi.waitFor(async () => expect((await host.openMenu()).map(text)).toEqual(rows), 10_000);

  // Opens the menu anew for each look, so a check mark or label is never taken from an earlier
  // state.
  const row = async (label: string) => (await host.openMenu()).find((item) => item.label === label);
  expect(await row('● Online')).toMatchObject({ enabled: false });
  expect(await row('Sign In…')).toBeUndefined();
  expect(await row('Version 9.9.9 is available')).toMatchObject({ enabled: false });
  await host.clickRow(await row('Surround sound (5.1)'));
  // The log line shows that the click has been handled. Reading the menu before it could still
  // find the old check mark.
  await agent.line('[tray] surround sound on');
  expect(await row('Surround sound (5.1)')).toMatchObject({ checked: true });
  // Looks inside the "Direct Access" submenu, whose rows are not among those of the top level.
  const direct = async (label: string) =>
    (await row('Direct Access'))?.rows.find((item) => item.label === label);
  expect(await direct('Direct: off')).toMatchObject({ enabled: false });
  await host.clickRow(await direct('I forwarded the port myself'));
  await agent.line('[direct] mode → manual');
  expect(await direct('I forwarded the port myself')).toMatchObject({ checked: true });
  expect(
    await direct('Your forward keeps the port open all the time. Automatic opens it only while you watch.'),
  ).toBeDefined();

  await host.clickRow(await row('Quit KORVA Agent'));
  // Quitting from the menu must end the process normally, with exit code 0.
  expect(await agent.ended).toBe(0);
});

test('signing out changes the LAN token, even if the keyring cannot delete a credential', async () => {
  // A keychain that refuses every deletion, as a locked one does.
  const fake = createFakeShell();
  fake.keychain.delete = () => Promise.reject(new Error('locked'));
  setShell(fake);
  const { ACCOUNT } = await import('../../src/agent.js');
  setAccountListeners(ACCOUNT);
  const before = getLocalStreamToken();
  // The error still reaches the caller, but the token must have changed all the same, so the old
  // one is not kept just because the keyring failed.
  await expect(signOutNow()).rejects.toThrow('locked');
  expect(getLocalStreamToken()).not.toBe(before);
});

test('shows the tray icon and answers the windows while the agent still waits for the recordings drive', async () => {
  const fake = createFakeShell();
  setShell(fake);
  process.env.TREVIK_RECORDINGS_DIR = '/mnt/no such drive/Recordings';
  const { startAgent: start } = await import('../../src/agent.js');
  // Not awaited, because the start is held up by the drive and the checks have to run during that
  // time.
  void start();
  await vi.waitFor(() => expect(fake.trayLook.tooltip).toBe('KORVA — Starting…'), 10_000);
  expect(await fake.callChannel('status:details')).toHaveProperty('headline');
  fake.lifecycle.quit(); // the agent starts no further service
});

/**
 * The quiet state that the table below starts from. Each row lists only its differences.
 */
const CALM: TrayStatusInput = {
  unread: 0,
  authDead: false,
  state: 'online',
  activeRecordings: 0,
  standby: null,
};
const STANDBY = 'Standby — Attic is the recorder';

// The rows fix which fact wins. Active recordings hide the standby and even a locked keyring, but
// the state 'recording' with a count of 0 does not hide a needed sign-in. Standby comes before an
// error. Unread alerts are added to the tooltip alone, never to the menu row.
test.each<[Partial<TrayStatusInput>, string, string]>([
  [{}, 'KORVA — Online', '● Online'],
  [{ unread: 1 }, 'KORVA — 1 unread alert · Online', '● Online'],
  [
    { unread: 3, state: 'recording', activeRecordings: 2, standby: STANDBY },
    'KORVA — 3 unread alerts · Recording (2 active)',
    '● Recording — 2 active',
  ],
  [{ authDead: true, state: 'recording' }, 'KORVA — Sign in required', '● Sign in required'],
  [{ authDead: true, isKeyringLocked: true }, 'KORVA — Keyring is locked', '● Keyring is locked'],
  [
    { authDead: true, isKeyringLocked: true, state: 'recording', activeRecordings: 1 },
    'KORVA — Recording (1 active)',
    '● Recording — 1 active',
  ],
  [{ standby: STANDBY, state: 'error' }, `KORVA — ${STANDBY}`, `● ${STANDBY}`],
  [{ isOffline: true }, 'KORVA — Offline', '● Offline'],
  [{ state: 'error' }, 'KORVA — Error (check agent status)', '● Error'],
])('with %o the tray says "%s"', (change, tooltip, row) => {
  expect(trayTooltip({ ...CALM, ...change })).toBe(tooltip);
  expect(trayStatusLabel({ ...CALM, ...change })).toBe(row);
});

test('draws a white dot for unread alerts beside the status shape', () => {
  const { width, data } = trayGlyphImage('ok', true);
  // Four bytes per pixel, row after row: the pixel (26, 5) starts at byte (5 × width + 26) × 4.
  const pixel = (x: number, y: number) => [...data.subarray((y * width + x) * 4, (y * width + x + 1) * 4)];
  // The white dot lies at the upper right, the green status shape covers (16, 16), and the lower
  // left corner stays fully transparent.
  expect(pixel(26, 5)).toEqual([255, 255, 255, 255]);
  expect(pixel(16, 16)).toEqual([34, 197, 94, 255]);
  expect(pixel(0, 31)).toEqual([0, 0, 0, 0]);
  expect(trayGlyphImage('ok').data.subarray(0, data.length)).not.toEqual(data);
});
