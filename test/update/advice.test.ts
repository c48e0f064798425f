/*
 * Checks how replies of the backend become update advice: which version is newer, whether the
 * running one is too old to be secure, what the user is told while the household is busy, and
 * which links and notes are shown. The functions are called directly with plain values, so the
 * tests need no server or shell and can run in any order. Most tables spread a small change over a
 * shared offer or state, so a row names only what differs from the normal case.
 */
import { expect, test } from 'vitest';
import { renderReleaseNotes } from '../../src/services/update/releaseNotes.js';
import type { AutoDownloadInput, UpdateState } from '../../src/services/update/updateAdvice.js';
import {
  adviseUpdate,
  formatClock,
  isBelowMinVersion,
  isNewerVersion,
  ownReleaseUrls,
  readSecurityFields,
  shouldAutoDownloadSecurityUpdate,
} from '../../src/services/update/updateAdvice.js';

/**
 * The port belongs to the expected links below, while the path /v1 does not: replacements are
 * built on the origin alone.
 */
const BACKEND = 'https://api.example.org:8443/v1';
const OFFER = { version: '9.9.9', pageUrl: 'https://api.example.org:8443/new', notes: '- Faster' };
const STATE: UpdateState = {
  ...{ currentVersion: '1.2.0', latest: null, lastCheckAt: null, lastError: null },
  ...{ minVersion: null, securityUpdate: false, securityPageUrl: 'https://api.example.org:8443/download' },
};

test.each([
  ['1.10.0', '1.9.9', true],
  ['v1.2.1', '1.2', true],
  ['1.2', '1.2.0', false],
  ['1.2.0', '1.10', false],
  ['9.9.9', '0.0.0-unknown', false],
  ['9.9.9-beta', '1.0.0', false],
  ['V2', '1', false],
  ['', '1', false],
  [9, '1', false],
])('version %j is newer than %j: %s', (latest, current, expected) => {
  expect(isNewerVersion(latest, current)).toBe(expected);
});

// A readable minimum decides alone, even against the flag: 2.0.0 meets 2.0.0 although the flag is
// set. The flag counts only when the minimum is null or unreadable, and an unknown own version is
// not reported as too old.
test.each<[string, string | null, boolean, boolean]>([
  ['2.0.0', '2.0.0', true, false],
  ['1.99.99', '2.0.0', false, true],
  ['1.0.0', 'soon', true, true],
  ['1.0.0', null, false, false],
  ['0.0.0-unknown', '9.0.0', true, false],
  ['0.0.0-unknown', null, true, false],
])(
  'version %s with the lowest secure version %s and the backend flag %s needs a security update: %s',
  (current, min, flag, expected) => {
    expect(isBelowMinVersion(current, min, flag)).toBe(expected);
  },
);

test('reads the security fields of a reply, unless it has neither', () => {
  // Null means that the reply says nothing about security. A blank minimum is different: the field
  // is there, so the result is an object with a null minimum.
  expect([null, [], {}, { latestRelease: null }].map(readSecurityFields)).toEqual([null, null, null, null]);
  expect(readSecurityFields({ minVersion: ' 2.0 ' })).toEqual({ minVersion: '2.0', securityUpdate: false });
  expect(readSecurityFields({ minVersion: '  ' })).toEqual({ minVersion: null, securityUpdate: false });
  // Only the boolean true sets the flag, not the text "true".
  expect(readSecurityFields({ securityUpdate: 'true' })).toEqual({ minVersion: null, securityUpdate: false });
});

/**
 * The expected texts call formatClock on these times, because the clock time of a UTC moment
 * depends on the time zone of the computer.
 */
const [SOON, LATER] = [Date.UTC(2026, 0, 5, 19, 30), Date.UTC(2026, 0, 5, 20, 0)];
const news = { title: 'News', endsAtMs: SOON };
const film = { title: 'Film', endsAtMs: LATER };

// An update that is not offered is reported as safe even during a recording, since nothing would
// be interrupted. A recording outranks viewers, because its end gives a time to wait for; viewers
// give none, so safeAfterMs is null. The two recordings are listed with the later one first, which
// shows that the latest end counts and not the last entry.
test.each<
  [string, Partial<UpdateState>, Parameters<typeof adviseUpdate>[0]['activeRecordings'], number, object]
>([
  [
    'an offer',
    { latest: OFFER },
    [],
    0,
    {
      headline: 'Version 9.9.9 is available',
      safeNow: true,
      pageUrl: OFFER.pageUrl,
      notesSummary: '• Faster',
    },
  ],
  [
    'an older offer',
    { latest: { ...OFFER, version: '1.1' } },
    [news],
    1,
    { updateAvailable: false, latestVersion: '1.1', headline: '', safeNow: true, notes: null },
  ],
  [
    'an unknown own version',
    { latest: OFFER, currentVersion: '0.0.0-unknown', minVersion: '9' },
    [],
    0,
    { updateAvailable: false, security: false },
  ],
  ['an offer without a page', { latest: { ...OFFER, pageUrl: '' } }, [], 0, { updateAvailable: false }],
  [
    'only a security floor',
    { minVersion: '2.0' },
    [],
    0,
    {
      headline: 'Security update available — Install now',
      latestVersion: '2.0',
      pageUrl: STATE.securityPageUrl,
      notes: null,
      security: true,
    },
  ],
  [
    'a recording and viewers',
    { latest: OFFER },
    [news],
    2,
    {
      headline: `Version 9.9.9 is available — safe to install after ${formatClock(SOON)}`,
      busyReason: `Recording News until ${formatClock(SOON)} — updating now would lose it`,
      safeNow: false,
      safeAfterMs: SOON,
    },
  ],
  [
    'two recordings',
    { latest: OFFER, minVersion: '9.9.9' },
    [film, news],
    0,
    {
      headline: `Security update available — safe to install after ${formatClock(LATER)}`,
      busyReason: `Recording 2 programs until ${formatClock(LATER)} — updating now would lose it`,
    },
  ],
  [
    'a viewer',
    { latest: OFFER },
    [],
    1,
    {
      headline: 'Version 9.9.9 is available — install when nobody is watching',
      busyReason: 'Someone is watching live TV — updating now would interrupt it',
      safeAfterMs: null,
    },
  ],
  [
    'three viewers',
    { latest: OFFER },
    [],
    3,
    { busyReason: '3 people are watching live TV — updating now would interrupt them' },
  ],
])('gives the right advice for %s', (_case, state, activeRecordings, viewerCount, expected) => {
  expect(adviseUpdate({ state: { ...STATE, ...state }, activeRecordings, viewerCount })).toMatchObject(
    expected,
  );
});

// A link needs HTTPS and an own host to be kept. A subdomain matches in any letter case, but
// nottrevik.invalid does not, because the match must begin at a dot. A foreign installer link is
// rebuilt from the version, and becomes null for a test version.
test.each([
  [
    'a page on another host',
    { pageUrl: 'https://elsewhere.org/x' },
    { pageUrl: 'https://api.example.org:8443/download' },
  ],
  [
    'a page on an own domain',
    { pageUrl: 'https://www.TREVIK.invalid/x' },
    { pageUrl: 'https://www.TREVIK.invalid/x' },
  ],
  [
    'a page on an own domain without encryption',
    { pageUrl: 'http://trevik.invalid/x' },
    { pageUrl: 'https://api.example.org:8443/download' },
  ],
  [
    'a page on a host that ends like an own domain',
    { pageUrl: 'https://nottrevik.invalid/' },
    { pageUrl: 'https://api.example.org:8443/download' },
  ],
  [
    'an installer on another host',
    { version: '2.0.1', downloadUrl: 'https://elsewhere.org/a.dmg' },
    { downloadUrl: 'https://api.example.org:8443/download/mac/2.0.1/KORVA-2.0.1-arm64.dmg' },
  ],
  [
    'an installer of a test version on another host',
    { version: '2.0.1-beta', downloadUrl: 'https://elsewhere.org/a.dmg' },
    { downloadUrl: null },
  ],
  ['no installer', { downloadUrl: null }, { downloadUrl: null, notes: '- Faster' }],
])('replaces only links of an offer that lead to foreign hosts: %s', (_case, change, expected) => {
  expect(ownReleaseUrls({ ...OFFER, ...change }, BACKEND)).toMatchObject(expected);
});

/**
 * The case in which the download starts: 1.2.0 runs, 2.0 is required and 9.9.9 is offered. An
 * earlier failure and an attempt for 9.9.8 do not prevent it.
 */
const SECURITY: AutoDownloadInput = {
  state: { ...STATE, latest: OFFER, minVersion: '2.0' },
  ...{ safeNow: true, canDownloadInApp: true, downloadPhase: 'failed', alreadyStartedFor: '9.9.8' },
};
test.each<[string, boolean, Partial<AutoDownloadInput>]>([
  ['a secure offer', true, {}],
  ['only the backend flag', true, { state: { ...SECURITY.state, minVersion: null, securityUpdate: true } }],
  ['no security problem', false, { state: { ...SECURITY.state, minVersion: '1.2' } }],
  ['no offer', false, { state: { ...SECURITY.state, latest: null } }],
  ['an offer that is not secure itself', false, { state: { ...SECURITY.state, minVersion: '10' } }],
  ['a busy household', false, { safeNow: false }],
  ['no installer', false, { canDownloadInApp: false }],
  ['a finished download', false, { downloadPhase: 'ready' }],
  ['a second try for the same version', false, { alreadyStartedFor: '9.9.9' }],
])('with %s, a security update is downloaded by itself: %s', (_case, expected, change) => {
  expect(shouldAutoDownloadSecurityUpdate({ ...SECURITY, ...change })).toBe(expected);
});

const COMMIT = '0123456789abcdef0123456789abcdef01234567';
// The notes are split into a summary for the user and the provenance of the build, and a part
// without text is null. Collapsed blocks, sign-offs and the sentence about the build go to the
// provenance. Links keep only their text, and runs of blank lines shrink to one.
test.each<[string, string, string | null, string | null]>([
  ['blank', ' \n\n', null, null],
  [
    'a single sentence about the build',
    `Built from \`trevik-builds/trevik-agent@${COMMIT}\`, signed and notarized.`,
    null,
    `Built from ${COMMIT}, signed and notarized.`,
  ],
  [
    'a collapsed block',
    `## What’s new\n- **Faster** start\n* Fixes\n\n<details>\n<summary>Build provenance</summary>\n\nCommit: \`${COMMIT}\`\n</details>`,
    'What’s new\n• Faster start\n• Fixes',
    `Build provenance\n\nCommit: ${COMMIT}`,
  ],
  [
    'links to the release host',
    '\n\nSee [the guide](https://docs.code-forge.invalid/a).\n\n\n\nBy @trevik-builds on CodeForge https://code-forge.invalid/trevik-builds/x\nSigned-off by Ann\nMore',
    'See the guide.\n\nBy on release host\nMore',
    'Signed-off by Ann',
  ],
])('shortens release notes: %s', (_case, notes, summary, provenance) => {
  expect(renderReleaseNotes(notes)).toEqual({ summary, provenance });
});
