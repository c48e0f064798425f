/*
 * Checks the small decisions of the uptime services at their limits: age of a build, wording of
 * durations, limits of the journal, entries for Linux desktops and waking on Windows. Most tests
 * pass fixed values to a function and compare the result. The tests for Linux write real files
 * below the home folder and depend on `APPIMAGE`, which is removed after each test.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, expect, test } from 'vitest';
import { assessStaleness, describeDuration, warnIfStale } from '../../src/services/uptime/buildIdentity.js';
import { clampExitJournalLimit, parseExitJournalLine } from '../../src/services/uptime/exitJournal.js';
import {
  ensureLinuxAppEntry,
  ensureLinuxAutostart,
  quoteExecArg,
} from '../../src/services/uptime/linuxAutostart.js';
import { assessWakeCapability, parseWakeTimerSetting } from '../../src/services/uptime/wakeCapability.js';

afterEach(() => void delete process.env.APPIMAGE);

// Times are in milliseconds and the lag is in seconds: a build at 61,000 against a start at 0
// gives 61. The same commit, an older build or a missing stamp gives 0, which also means not
// stale.
test.each([
  ['a newer build of other code', 61, { installedBuiltAt: 61_000, installedCommit: 'b' }],
  ['a newer build of the same code', 0, { installedBuiltAt: 61_000, installedCommit: 'a' }],
  ['an older build', 0, { installedBuiltAt: -5, installedCommit: 'b' }],
  ['no stamp', 0, { installedBuiltAt: null, installedCommit: null }],
])('with %s on disk, the running agent is outdated by %i s', (_case, behindSec, installed) => {
  expect(assessStaleness({ startedAt: 0, runningCommit: 'a', ...installed })).toMatchObject({
    stale: behindSec > 0,
    behindSec,
  });
});

test('describeDuration uses one unit', () => {
  // Rounding goes from unit to unit. 5369 seconds are 89.48 minutes, so 89 minutes; 5370 are 89.5,
  // so 90 minutes, and 90 / 60 = 1.5 gives 2 hours, although 5370 seconds are only 1.49 hours. In
  // the same way 35.5 hours become 36, and 36 / 24 = 1.5 gives 2 days.
  const words = [-3, 1, 89, 90, 5369, 5370, 35.5 * 3600, 129_600].map(describeDuration);
  expect(words).toEqual([
    '0 seconds',
    '1 second',
    '89 seconds',
    '2 minutes',
    '89 minutes',
    '2 hours',
    '2 days',
    '2 days',
  ]);
});

test('warns once for each newer build', () => {
  const warned: unknown[] = [];
  const warn = console.warn;
  console.warn = (line: unknown) => void warned.push(line);
  const identity = (installedBuiltAt: string, stale = true) =>
    warnIfStale({ installedBuiltAt, stale, staleReason: installedBuiltAt } as Parameters<
      typeof warnIfStale
    >[0]);
  for (const build of ['one', 'one', 'two']) identity(build);
  // A state that is not stale makes the agent forget the build, so `two` is reported again: one,
  // two and two make three warnings.
  identity('two', false);
  identity('two');
  // Restored before the expectation, so that a failure does not leave the console replaced.
  console.warn = warn;
  expect(warned).toHaveLength(3);
});

test('parses lines of the exit journal, and limits the number of entries', () => {
  const line = '2026-01-05T03:04:05.006Z pid=412 signal=SIGTERM';
  expect(parseExitJournalLine(line)).toMatchObject({
    ts: '2026-01-05T03:04:05.006Z',
    reason: 'signal=SIGTERM',
  });
  expect(parseExitJournalLine('yesterday pid=1 x').ts).toBeNull();
  // Fractions are cut off, so 0.5 becomes 0 and falls back to the default 20, while 2.9 gives 2.
  // `1e3` is read as 1000 and limited to 200, and `0x10` as 16.
  const limits = [null, ' ', 'abc', '0.5', '2.9', ' 7 ', '1e3', '0x10'].map(clampExitJournalLimit);
  expect(limits).toEqual([20, 20, 20, 20, 2, 7, 200, 16]);
});

test('starts at login from the current AppImage, unless the user has switched it off', () => {
  // Without `APPIMAGE` there is no path that could be started, so nothing is written.
  expect(ensureLinuxAutostart().action).toBe('skipped');
  process.env.APPIMAGE = '/apps/KORVA 1.AppImage';
  const file = join(homedir(), '.config/autostart/korva.desktop');
  expect(ensureLinuxAutostart()).toMatchObject({ action: 'written', file });
  expect(ensureLinuxAutostart().action).toBe('unchanged');
  expect(readFileSync(file, 'utf8')).toContain('Exec="/apps/KORVA 1.AppImage"\n');
  process.env.APPIMAGE = '/apps/KORVA 2.AppImage';
  expect(ensureLinuxAutostart().action).toBe('updated');
  // The switch is recognised despite its lower-case key, the spaces and the capitals. The file
  // then stays as it is, even though it does not name the current AppImage.
  writeFileSync(file, '[Desktop Entry]\nhidden = TRUE\n');
  expect(ensureLinuxAutostart().action).toBe('left-disabled');
  // Two layers of escaping meet here: a dollar sign or quote gets two backslashes, a single
  // backslash becomes four, and a percent sign is doubled because it would otherwise start a field
  // code.
  expect(quoteExecArg('/a$b"c\\d%20')).toBe(String.raw`"/a\\$b\\"c\\\\d%%20"`);
});

test('adds an app menu entry with an icon, unless the user has changed it', () => {
  process.env.APPIMAGE = '/apps/KORVA.AppImage';
  const icon = join(dirname(fileURLToPath(import.meta.url)), '../../assets/icon.png');
  const data = join(homedir(), '.local/share');
  const file = join(data, 'applications/korva.desktop');
  mkdirSync(dirname(file), { recursive: true });
  // The entry has no `X-KORVA-Managed` line, so it belongs to the user, and not even the icon is
  // installed.
  writeFileSync(file, '[Desktop Entry]\nName=Telly\n');
  expect(ensureLinuxAppEntry(icon).action).toBe('left-user-edited');
  expect(existsSync(join(data, 'icons'))).toBe(false);
  // The marker alone is enough for the entry to be rewritten.
  writeFileSync(file, 'X-KORVA-Managed=true\n');
  expect(ensureLinuxAppEntry(icon).action).toBe('updated');
  expect(readFileSync(join(data, 'icons/hicolor/512x512/apps/korva.png'))).toEqual(readFileSync(icon));
});

/**
 * The second list also has a standby state, which must not be counted because it is under the
 * heading of unavailable ones.
 */
const SLEEP_STATES = `The following sleep states are available on this system:
    Standby (S3)
    Hibernate
    Fast Startup

The following sleep states are not available on this system:
    Standby (S0 Low Power Idle)
        The system firmware does not support this standby state.
`;
/**
 * Only the value for mains power varies. The one for battery stays 0, and the first case below is
 * still `available`.
 */
const setting = (value: string) =>
  `  Current AC Power Setting Index: ${value}\r\n  Current DC Power Setting Index: 0x0\r\n`;

// The values 1, 0 and 2 lead to the first three verdicts, with or without the `0x` form. In the
// last case the timers are missing too, yet the verdict is about the sleep states, so those are
// judged first.
test.each([
  ['timers on', 'available', SLEEP_STATES, setting('0x00000001')],
  ['timers off', 'wake-timers-disabled', SLEEP_STATES, setting('0x00000000')],
  ['important timers only', 'wake-timers-important-only', SLEEP_STATES, setting('2')],
  ['no setting', 'probe-failed', SLEEP_STATES, ''],
  ['another language', 'no-wakeable-sleep-state', 'Die folgenden Standbymodusfunktionen', ''],
])('waking from sleep on Windows with %s: %s', (_case, expected, states, timers) => {
  // The runner is called for two queries, and the first argument `/a` marks the one for sleep
  // states.
  const verdict = assessWakeCapability('win32', (_command, args) => (args[0] === '/a' ? states : timers));
  expect(verdict.available ? 'available' : verdict.reason).toBe(expected);
  // `Fast Startup` is in the available list too, but it is not a state from which a timer can wake
  // the machine.
  if (verdict.available) expect(verdict.sleepStates).toEqual(['Standby (S3)', 'Hibernate']);
});

test('returns probe-failed when powercfg cannot run', () => {
  // An exception from the runner must end as a verdict that carries its message, and not reach the
  // caller.
  const verdict = assessWakeCapability('win32', () => {
    throw new Error('not found');
  });
  expect(verdict).toMatchObject({ reason: 'probe-failed', detail: expect.stringContaining('not found') });
  expect(parseWakeTimerSetting('nothing')).toBeNull();
});
