/*
 * Runs the whole verification of a disk image against fake macOS tools, and then some of its
 * single checks on plain values. The tests spoil one property of a sound image, call `verify`, and
 * compare the exact reason text. Mounting and copying use real folders, so the tests can also see
 * whether anything is left behind. Everything depends on the shared `mac` object being reset
 * before each test.
 */
import { mkdirSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  allPassed,
  checkCommit,
  checkGatekeeper,
  checkVersion,
  parseAdvertisedCommit,
} from '../../src/services/update/appArtifactChecks.js';
import { verifyDmg } from '../../src/services/update/updateVerify.js';
import { ACCEPTED, AD_HOC, COMMIT, mac, NOT_NOTARIZED, signatureReport, TEAM } from './macTools.js';

// Vitest moves this call above the imports, so `updateVerify` already gets the fake `runTool`. The
// factory returns the same module from which `mac` is imported here, so changes to `mac` reach the
// fake.
vi.mock('../../src/services/uptime/runTool.js', () => import('./macTools.js'));

beforeEach(() => {
  mac.reset();
  // Temporary folders go to a folder of their own, where a leftover can be found by listing it.
  process.env.TMPDIR = join(homedir(), 'tmp');
  mkdirSync(process.env.TMPDIR, { recursive: true });
});

/**
 * No file has to exist at this path, since the fake `attach` looks only at the mount folder. The
 * version has a leading `v` while the bundle says `2.0.1`, and the two must still match.
 */
const verify = (commit: string | null = COMMIT) => verifyDmg('/tmp/KORVA.dmg', { version: 'v2.0.1', commit });

test('a sound disk image passes all checks', async () => {
  const { ok, reason, findings } = await verify();
  expect([ok, reason]).toEqual([true, null]);
  // The list is compared in order, so it also fixes the sequence of the checks.
  expect(findings.map(({ name, detail }) => [name, detail])).toEqual([
    ['dmg-gatekeeper', 'source=Notarized Developer ID'],
    ['developer-id', `Developer ID Application: Trevik (${TEAM})`],
    ['hardened-runtime', '0x10000(runtime)'],
    ['identity-requirement', `anchor apple generic + leaf[subject.OU]=${TEAM}`],
    ['stapled', 'stapler validate passed'],
    ['app-gatekeeper', 'source=Notarized Developer ID'],
    ['version', '2.0.1'],
    ['commit', COMMIT],
  ]);
});

const notOurs = {
  status: 3,
  text: 'test-requirement: code failed to satisfy specified code requirement(s)\n',
};
const missing = { status: 2, text: 'xcode-select: error: unable to get active developer directory\n' };

// The second column holds functions because the table is built before `beforeEach` runs: a change
// made directly in the table would be undone by the reset. Several failed checks are joined with
// `; ` in the order of the checks, so the ad-hoc signature gives three parts and the foreign team
// two, as its runtime flag is still set. The row without any tools gives only the first reason, so
// nothing after a failed check of the image itself is reported.
test.each<[string, () => unknown, string]>([
  [
    'an image that is not notarized',
    () => (mac.answers['spctl open'] = NOT_NOTARIZED),
    'dmg-gatekeeper: source=Unnotarized Developer ID (wanted source=Notarized Developer ID)',
  ],
  ['an image that cannot be mounted', () => (mac.canMount = false), 'mount: could not mount the disk image'],
  ['a link to an app', () => (mac.isLink = true), 'contents: the image does not hold exactly one .app'],
  ['two apps', () => mac.contents.push('Other.app'), 'contents: the image does not hold exactly one .app'],
  [
    'an ad-hoc signature',
    () => (mac.answers['codesign -dvvv'] = AD_HOC),
    'developer-id: Signature=adhoc; hardened-runtime: runtime flag not set; identity-requirement: designated requirement is pinned to a cdhash',
  ],
  [
    'the signature of another team',
    () => (mac.answers['codesign -dvvv'] = signatureReport('Z9')),
    `developer-id: authority is not team ${TEAM}: Developer ID Application: Trevik (Z9); identity-requirement: designated requirement does not name the team OU`,
  ],
  [
    'names that only look like our signature',
    () => (mac.answers['codesign --verify'] = notOurs),
    `developer-id: ${notOurs.text.trim()}`,
  ],
  [
    'no valid ticket',
    () => (mac.answers['xcrun stapler'] = { status: 65, text: '' }),
    'stapled: stapler validate rejected the bundle',
  ],
  [
    'no ticket, where the stapler is not installed',
    () => {
      // Both changes are needed: without the stapler the verification falls back to looking for
      // the ticket file, and that file must be absent too.
      mac.answers['xcode-select -p'] = missing;
      mac.hasTicket = false;
    },
    'stapled: the bundle carries no ticket',
  ],
  [
    'an app that is not notarized',
    () => (mac.answers['spctl install'] = NOT_NOTARIZED),
    'app-gatekeeper: source=Unnotarized Developer ID (wanted source=Notarized Developer ID)',
  ],
  [
    'another version',
    () => (mac.answers.PlistBuddy = { status: 0, text: '2.0.0\n' }),
    'version: bundle is 2.0.0, expected v2.0.1',
  ],
  ['another commit', () => (mac.commit = 'abcdef0'), `commit: bundle says abcdef0, expected ${COMMIT}`],
  ['no commit', () => (mac.commit = null), 'commit: the bundle carries no build-info commit'],
  [
    'none of the tools',
    () => (mac.answers = {} as typeof mac.answers),
    'dmg-gatekeeper: source=<none> (wanted source=Notarized Developer ID)',
  ],
])('a disk image with %s fails, and is released', async (_case, breakIt, reason) => {
  // Runs after the reset, so exactly one case is spoiled at a time.
  breakIt();
  expect(await verify()).toMatchObject({ ok: false, reason });
  // The volume must be detached on every failing path, also when the image held no usable app.
  expect(mac.mounted.size).toBe(0);
  // This catches mount folders and copies of the app that stay behind after a failure.
  expect(readdirSync(join(homedir(), 'tmp'))).toEqual([]);
});

test('accepts a quoted team id, and an unchecked ticket where the stapler is not installed', async () => {
  // The requirement may write the OU with or without quotes, and both forms name the same team.
  mac.answers['codesign -dvvv'] = signatureReport(TEAM, `"${TEAM}"`);
  // Here the developer tools exist but the stapler is not found. The ticket file is present, so
  // the check passes, but its detail says that nobody validated it.
  mac.answers['xcrun --find'] = { status: 72, text: '' };
  const { ok, findings } = await verify();
  expect(ok).toBe(true);
  expect(findings).toContainEqual({ name: 'stapled', ok: true, detail: 'ticket present, not validated' });
});

test('a name chosen by the maker of an app cannot pass for the verdict of Gatekeeper', () => {
  const verdict = 'source=Notarized Developer ID';
  // The first name puts the verdict in the line of the path, and the second has line breaks that
  // make it a line of its own. The real source is the last line in both, and it says only
  // `Developer ID`.
  for (const text of [
    `${verdict}.app: accepted\nsource=Developer ID\n`,
    `a\n${verdict}\n.app: accepted\nsource=Developer ID\n`,
  ])
    expect(checkGatekeeper('x', { status: 0, text }).ok).toBe(false);
  // The right text is not enough: the exit status has to be 0 as well.
  expect(checkGatekeeper('x', { ...ACCEPTED, status: 3 }).ok).toBe(false);
  // An empty list must fail explicitly, because `every` on an empty array returns true.
  expect(allPassed([])).toBe(false);
});

test('compares commits and versions in all their spellings', () => {
  expect(checkCommit(COMMIT.slice(0, 7).toUpperCase(), COMMIT).ok).toBe(true);
  // The commit starts with 0123456, so this differs only in the seventh character.
  expect(checkCommit('0123457', COMMIT).ok).toBe(false);
  expect(checkCommit(COMMIT, null).detail).toBe('nothing advertised a commit to compare against');
  expect(checkVersion('V2.0.1 ', '2.0.1').ok).toBe(true);
  expect(checkVersion(null, '2.0.1').detail).toBe('the bundle declares no version');
  // The full commit on the second line wins over the short one before it. With the first line
  // alone, the short one is used, and a word such as `soon` is not taken for a commit.
  const notes = `Built from x/trevik-agent@\`abcdef0\`.\n> - Commit: \`${COMMIT}\``;
  expect([notes, notes.split('\n')[0], 'Commit: soon', null].map(parseAdvertisedCommit)).toEqual([
    COMMIT,
    'abcdef0',
    null,
    null,
  ]);
});
