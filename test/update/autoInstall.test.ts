/*
 * Tests how the installed Mac app replaces itself, from the decision through the exchange of the
 * bundle on disk to the restart. The decision is a function of plain values, the exchange works on
 * real folders, and the last tests join both with a download from a local server. The system tools
 * answer through the shared mac object, which is reset together with the bundle before each test.
 * Tests that call startMac must import the services after it, because it resets the modules and
 * earlier imports would hold separate state.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startSecureHost } from '../../household/secureHost.js';
import {
  installFromDmg,
  previousBundlePath,
  stagedBundlePath,
} from '../../src/services/update/autoInstall/bundle.js';
import type { AutoInstallInput } from '../../src/services/update/autoInstall/decision.js';
import { decideAutoInstall } from '../../src/services/update/autoInstall/decision.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { until } from '../household.js';
import { COMMIT, mac, NOT_NOTARIZED } from './macTools.js';

// The tool runner and the tests share macTools, so a change to mac in a test alters what the
// installer is told.
vi.mock('../../src/services/uptime/runTool.js', () => import('./macTools.js'));

const APPS = join(homedir(), 'Applications');
const BUNDLE = join(APPS, 'KORVA.app');
const HOUR_MS = 3_600_000;
const EXEC_PATH = process.execPath;

beforeEach(() => {
  mac.reset();
  rmSync(APPS, { recursive: true, force: true });
  mkdirSync(join(BUNDLE, 'Contents/MacOS'), { recursive: true });
  // This file marks the old bundle. Wherever it turns up after an install is where the old app has
  // gone.
  writeFileSync(join(BUNDLE, 'old'), '');
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  process.execPath = EXEC_PATH;
});

const NOW = Date.now();
/**
 * A release that has been ready for an hour, in the afternoon, in an idle household. The hour 14
 * lies outside the night window, so a row that installs must bring its own reason.
 */
const READY: AutoInstallInput = {
  ...{ enabled: true, platform: 'darwin', isPackaged: true, canDownloadInApp: true, bundleWritable: true },
  state: {
    ...{ currentVersion: '1.0.0', lastCheckAt: null, lastError: null, securityPageUrl: null },
    ...{ latest: { version: '2.0.1', pageUrl: 'x' }, minVersion: null, securityUpdate: false },
  },
  download: { phase: 'ready', version: '2.0.1' },
  ...{ readySinceMs: NOW - HOUR_MS, lastFailureMs: null, activeRecordings: 0, viewerCount: 0 },
  ...{ nextRecordingStartMs: NOW + HOUR_MS, nowMs: NOW, localHour: 14 },
};
/**
 * The running 1.0.0 is below this minimum and the offered 2.0.1 is above it, so the offer counts
 * as a security update.
 */
const SECURITY = { ...READY.state, minVersion: '1.1' };

// The window covers the hours 3 and 4, so 4:59 still installs and 5:00 does not. Three days of
// waiting or a security problem lift the limit to the night, but not the wait for recordings and
// viewers. Viewers even hold back a new download, while one in progress is reported first. The
// limits of 72 and 6 hours are inclusive: exactly 6 hours after a failure the next attempt is
// allowed.
test.each<[string, string, string, Partial<AutoInstallInput>]>([
  ['at night', 'install', 'overnight window', { localHour: 3 }],
  ['at 4:59', 'install', 'overnight window', { localHour: 4 }],
  ['at 5:00', 'none', 'waiting for 3–5 am', { localHour: 5 }],
  ['after three days', 'install', 'no overnight window for three days', { readySinceMs: NOW - 72 * HOUR_MS }],
  ['with a security problem', 'install', 'security update', { state: SECURITY }],
  [
    'during a recording',
    'none',
    'waiting: recording',
    { state: SECURITY, activeRecordings: 1, viewerCount: 1 },
  ],
  [
    'with a viewer',
    'none',
    'waiting: someone is watching',
    { state: SECURITY, viewerCount: 1, localHour: 3 },
  ],
  [
    '29 minutes before a recording',
    'none',
    'waiting: a recording starts soon',
    { state: SECURITY, nextRecordingStartMs: NOW + 29 * 60_000 },
  ],
  ['before the download', 'download', 'fetching 2.0.1', { download: { phase: 'idle', version: null } }],
  [
    'with an older version downloaded',
    'download',
    'fetching 2.0.1',
    { download: { phase: 'ready', version: '2.0.0' }, localHour: 3 },
  ],
  [
    'with an older version downloaded and a viewer',
    'none',
    'waiting: someone is watching',
    { download: { phase: 'ready', version: '2.0.0' }, viewerCount: 1 },
  ],
  [
    'during the download',
    'none',
    'download in progress',
    { download: { phase: 'verifying', version: '2.0.1' }, viewerCount: 1 },
  ],
  [
    '5 hours after a failure',
    'none',
    'waiting to retry after a failure',
    { lastFailureMs: NOW - 5 * HOUR_MS, localHour: 3 },
  ],
  [
    '6 hours after a failure',
    'install',
    'overnight window',
    { lastFailureMs: NOW - 6 * HOUR_MS, localHour: 3 },
  ],
  ['without the right to write', 'none', 'this account cannot replace the app', { bundleWritable: false }],
  ['without an image', 'none', 'this release has no Mac download', { canDownloadInApp: false }],
  ['without a newer version', 'none', 'up to date', { state: { ...READY.state, currentVersion: '2.0.1' } }],
  ['in a checkout', 'none', 'development build', { isPackaged: false }],
  ['on Linux', 'none', 'only signed macOS builds install themselves', { platform: 'linux' }],
  ['switched off', 'none', 'automatic install is off', { enabled: false, platform: 'linux' }],
])('%s the decision is "%s", with the reason "%s"', (_case, action, reason, change) => {
  expect(decideAutoInstall({ ...READY, ...change })).toEqual({ action, reason });
});

/**
 * The callback returns a reason to wait, or null to go ahead.
 */
const install = (busy: () => string | null = () => null) =>
  installFromDmg('/tmp/a.dmg', BUNDLE, '2.0.1', busy);

test('puts the new app in place and keeps the old one beside it', async () => {
  // Remains of an earlier install must not block this one or mix with its files.
  mkdirSync(join(stagedBundlePath(BUNDLE), 'left over'), { recursive: true });
  mkdirSync(join(previousBundlePath(BUNDLE), 'older'), { recursive: true });
  expect(await install()).toMatchObject({ ok: true, reason: null });
  expect(readdirSync(APPS)).toEqual(['.KORVA.app.previous', 'KORVA.app']);
  expect(readdirSync(BUNDLE)).toEqual(['Contents']);
  expect(existsSync(join(BUNDLE, 'Contents/Resources/app.archive'))).toBe(true);
  // The folder holds the app that was just replaced, and "older" is gone, so only one earlier
  // version is kept.
  expect(readdirSync(previousBundlePath(BUNDLE))).toEqual(['Contents', 'old']);
});

// Both codesign checks get the same answer in the second case, so the reason names both, joined by
// a semicolon.
test.each<[string, () => unknown, string]>([
  ['the image is gone', () => (mac.canMount = false), 'could not mount the disk image'],
  [
    'the copy was changed',
    () => (mac.answers['codesign --verify'] = { status: 1, text: 'file modified: x\n' }),
    'copy-intact: file modified: x; developer-id: file modified: x',
  ],
  [
    'the copy is not notarized',
    () => (mac.answers['spctl exec'] = NOT_NOTARIZED),
    'copy-gatekeeper: source=Unnotarized Developer ID (wanted source=Notarized Developer ID)',
  ],
])('when %s, the old app stays', async (_case, breakIt, reason) => {
  breakIt();
  expect(await install()).toMatchObject({ ok: false, reason });
  // The exact list shows that the rejected copy has been removed as well.
  expect(readdirSync(APPS)).toEqual(['KORVA.app']);
  expect(existsSync(join(BUNDLE, 'old'))).toBe(true);
});

test('moves the old app back when the new one cannot be moved into place, and waits when somebody begins to watch', async () => {
  // The installer asks the callback after it has made the copy, so deleting the copy here makes
  // the final move fail. Without the copy in place, rmSync itself would throw.
  const losesCopy = () => {
    rmSync(stagedBundlePath(BUNDLE), { recursive: true });
    return null;
  };
  expect(await install(losesCopy)).toMatchObject({
    ok: false,
    reason: expect.stringMatching(/^could not move the new app into place: ENOENT/),
  });
  // A postponed install is marked as such, so that it can be told apart from a real failure.
  expect(await install(() => 'waiting: recording')).toMatchObject({ ok: false, isPostponed: true });
  expect(readdirSync(APPS)).toEqual(['KORVA.app']);
  expect(existsSync(join(BUNDLE, 'old'))).toBe(true);
});

/** Makes this process the installed agent of a Mac at 2:50 in the morning, which the backend offers a release. */
async function startMac() {
  const host = await startSecureHost();
  host.route('GET /a.dmg', () => ({ body: Buffer.from('image') }), { open: true });
  const desktop = createFakeShell();
  vi.stubEnv('BACKEND_URL', host.url);
  vi.stubEnv('TREVIK_LAUNCHD', undefined);
  // Modules imported from here on are new copies that see the variables set above. The shell must
  // therefore be set through a new import too.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  process.execPath = join(BUNDLE, 'Contents/MacOS/KORVA');
  // Only intervals and the date are faked. Timeouts, network and file work go on in real time, so
  // a download can finish while the clock stands still.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'], now: new Date(2026, 0, 5, 2, 50) });
  const updater = await import('../../src/services/update/updater.js');
  const download = await import('../../src/services/update/updateDownload.js');
  // The verification compares the image with the commit named in the notes and fails if they name
  // none.
  const notes = `Commit: ${COMMIT}`;
  updater.applyReleaseFromHeartbeat({
    version: '2.0.1',
    pageUrl: '',
    notes,
    downloadUrl: `${host.url}/a.dmg`,
  });
  return { host, desktop, updater, download };
}

test('downloads an offered release, installs it at night, and exits with code 75 to be started again', async () => {
  const { host, desktop, download } = await startMac();
  const bin = join(homedir(), 'bin');
  const log = join(bin, 'log');
  mkdirSync(bin);
  // These scripts log their calls in place of the real commands. The one for sleep returns at
  // once, and launchctl fails so that the restart has to fall back to open.
  for (const [name, script] of Object.entries({ sleep: '', launchctl: 'exit 113', open: '' })) {
    writeFileSync(join(bin, name), `#!/bin/sh\necho ${name} "$@" >> ${log}\n${script}\n`);
    chmodSync(join(bin, name), 0o755);
  }
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  const journal = await import('../../src/services/uptime/exitJournal.js');
  journal.setExitJournalPath(join(desktop.lifecycle.userDataDir, 'exit-reasons.log'));
  const { startAutoInstall, stopAutoInstall } = await import('../../src/services/update/autoInstall.js');

  startAutoInstall();
  // The clock reaches 2:55, where the download starts, since fetching does not wait for the night.
  await vi.advanceTimersByTimeAsync(300_000);
  await until(() => download.getDownloadStatus().phase === 'ready');
  // It is now 2:59:59 and the image is ready, but the window is still closed. One more second
  // makes it 3:00, and the install begins.
  await vi.advanceTimersByTimeAsync(299_000);
  expect(desktop.exitCode).toBeNull();
  await vi.advanceTimersByTimeAsync(1000);
  await until(() => desktop.exitCode !== null);
  expect(desktop.exitCode).toBe(75);
  expect(journal.readExitJournal().entries[0]?.reason).toBe('restart after installing 2.0.1');
  // The restart commands run in a process of their own, so the log may fill only after the exit
  // has been recorded.
  await until(() => existsSync(log) && readFileSync(log, 'utf8').includes('open'));
  expect(readFileSync(log, 'utf8')).toBe(
    `sleep 4\nlaunchctl kickstart gui/${process.getuid?.()}/com.trevik.agent\nopen ${BUNDLE}\n`,
  );
  stopAutoInstall();
  await host.close();
});

test('downloads a security update by itself, once for each version, and never installs it', async () => {
  const { host, desktop, updater, download } = await startMac();
  (await import('../../src/services/update/securityDownload.js')).startSecurityDownload();
  const phase = () => download.getDownloadStatus().phase;
  updater.applySecurityFromHeartbeat({ minVersion: '0.0.1' });
  expect(phase()).toBe('idle');
  updater.applySecurityFromHeartbeat({ minVersion: '2.0' });
  await until(() => phase() === 'ready');
  // After the reset the phase is idle again, so only the memory of the version already tried can
  // stop a second download. The phase would change at once if one started.
  download.resetUpdateDownload();
  updater.applySecurityFromHeartbeat({ minVersion: '2.0' });
  expect(phase()).toBe('idle');
  expect(desktop.opened).toEqual([]);
  expect(existsSync(join(BUNDLE, 'old'))).toBe(true);
  await host.close();
});

test('the tray menu of a Mac opens the details window for a download, and switches automatic installs', async () => {
  const { host, desktop } = await startMac();
  const { updateRows } = await import('../../src/services/desktop/updateMenu.js');
  const { getAutoInstallUpdates } = await import('../../src/services/core/userConfig.js');
  // Reads the rows anew for each click, since they depend on the current state. A label that is
  // not found does nothing, so the checks after the click must notice it.
  const click = (label: string) => {
    const row = updateRows().find((item) => 'label' in item && item.label === label);
    if (row && 'click' in row) row.click?.(false);
  };
  click('Download Update…');
  expect(desktop.openWindows.map(({ options }) => options.content)).toMatchObject([{ page: 'details.html' }]);
  expect(desktop.opened).toEqual([]);
  click('Install Updates Automatically');
  expect(getAutoInstallUpdates()).toBe(false);
  await host.close();
});
