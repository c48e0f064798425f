/** Tests the sentences that tell a person how the recorder is. */
import { expect, test } from 'vitest';
import type { HealthInput } from '../../src/services/desktop/statusSnapshot/health.js';
import {
  buildHeadline,
  buildHealth,
  buildOutlook,
  formatWhen,
  overallMark,
} from '../../src/services/desktop/statusSnapshot/health.js';
import { BACKOFF_MAX_MS, createBackoff } from '../../src/services/link/backoff.js';

/**
 * Without a zone suffix the string is read as local time, so the clock times expected below hold
 * in whatever time zone the tests run.
 */
const NOW = new Date('2026-03-03T12:00:00').getTime();
const minutes = (count: number) => count * 60_000;
/**
 * The healthy state that the cases change one part at a time. awakeSinceMs 0 means awake since
 * 1970, so the grace time after waking is long over. The null values mean that nothing is wrong or
 * that nothing was measured; without recordedBytesPerHour, the days of recording left rest on an
 * assumed rate.
 */
const fine: HealthInput = {
  signedIn: true,
  isKeyringLocked: false,
  localServerHealthy: null,
  heartbeatRunning: true,
  heartbeatLastOkAtMs: NOW,
  isOffline: false,
  awakeSinceMs: 0,
  tunnelPhase: 'connected',
  tunnelRetryInSec: null,
  tunnelKeepsFailing: false,
  deviceCount: 1,
  discoveryStatus: 'ok',
  noTunerSinceMs: null,
  blockedSinceMs: null,
  deviceName: 'Living room',
  deviceSilentSinceMs: null,
  lacksChannels: false,
  tuners: { total: 2, inUse: 0 },
  epgLastSyncAtMs: NOW,
  freeGb: 950.2,
  recordedBytesPerHour: null,
  volumeAbsentReason: null,
};
/**
 * The count and the name change together, because a name without a device would be a contradictory
 * state.
 */
const noDevice = { deviceCount: 0, deviceName: null };

// localServerHealthy is null here, so there is no Agent row; the case of a hanging server below
// brings it in. A sync at this very moment reads as 1 min ago, not 0.
test('a healthy agent has four rows, all fine', () => {
  expect(buildHealth(fine, NOW)).toEqual([
    { label: 'KORVA connection', level: 'ok', detail: 'Connected' },
    { label: 'Tuners', level: 'ok', detail: '2 free · Living room' },
    { label: 'Guide data', level: 'ok', detail: 'Synced 1 min ago' },
    { label: 'Free space', level: 'ok', detail: '950.2 GB free · about 6 days of recording' },
  ]);
});

// Many cases sit on both sides of a limit. A heartbeat may be exactly 5 min old, and a tuner gets
// 150 s before its silence turns from unknown to bad. Offline time counts from the later of the
// last heartbeat and the wake-up: 480 min without a heartbeat but awake for 6 reads as 6 min. A
// guide of 2851 min is 47.5 h old and reads as 2 days, so ages are rounded. 2.15 and 2.14 GB both
// print as 2.1 but differ in level, so the level must come from the unrounded number.
test.each<[string, Partial<HealthInput>, string, string, string]>([
  ['a heartbeat 5 min old', { heartbeatLastOkAtMs: NOW - minutes(5) }, 'KORVA connection', 'ok', 'Connected'],
  [
    'a heartbeat 5 min and 1 ms old',
    { heartbeatLastOkAtMs: NOW - minutes(5) - 1 },
    'KORVA connection',
    'bad',
    'Offline for 5 min',
  ],
  [
    'a computer that woke 5 min ago',
    { heartbeatLastOkAtMs: NOW - minutes(480), awakeSinceMs: NOW - minutes(5) },
    'KORVA connection',
    'warn',
    'Connecting…',
  ],
  [
    'a computer that woke 6 min ago and has had no heartbeat since',
    { heartbeatLastOkAtMs: NOW - minutes(480), awakeSinceMs: NOW - minutes(6) },
    'KORVA connection',
    'bad',
    'Offline for 6 min',
  ],
  [
    'a clock that was set back after the computer woke',
    { awakeSinceMs: NOW + minutes(60) },
    'KORVA connection',
    'ok',
    'Connected',
  ],
  ['no heartbeat yet', { heartbeatLastOkAtMs: null }, 'KORVA connection', 'warn', 'Connecting…'],
  [
    'an agent that started 6 min ago without a connection',
    { heartbeatLastOkAtMs: null, isOffline: true, awakeSinceMs: NOW - minutes(6) },
    'KORVA connection',
    'bad',
    'Offline for 6 min',
  ],
  [
    'a tunnel that connects again in 8 s',
    { tunnelPhase: 'reconnecting', tunnelRetryInSec: 8 },
    'KORVA connection',
    'warn',
    'Reconnecting in 8s',
  ],
  [
    'a computer that is not signed in',
    { signedIn: false, heartbeatLastOkAtMs: null },
    'KORVA connection',
    'unknown',
    'Sign in to enable remote viewing',
  ],
  ['two recordings', { tuners: { total: 2, inUse: 2 } }, 'Tuners', 'ok', '2 of 2 in use · Living room'],
  [
    'a network blocked for 149 s',
    { ...noDevice, discoveryStatus: 'blocked', blockedSinceMs: NOW - 149_999 },
    'Tuners',
    'unknown',
    'Still looking for your tuner…',
  ],
  [
    'a network blocked for 150 s',
    { ...noDevice, discoveryStatus: 'blocked', blockedSinceMs: NOW - 150_000 },
    'Tuners',
    'bad',
    'Can’t check for a tuner — no access to the local network',
  ],
  [
    'a search that found nothing',
    { ...noDevice, discoveryStatus: 'none', noTunerSinceMs: NOW - 150_000 },
    'Tuners',
    'bad',
    'No HDHomeRun found on this network',
  ],
  [
    'a tuner that has not answered for 149 s',
    { deviceSilentSinceMs: NOW - 149_999 },
    'Tuners',
    'unknown',
    'Still looking for your tuner — nothing has answered yet',
  ],
  [
    'a tuner that has not answered for 150 s',
    { deviceSilentSinceMs: NOW - 150_000 },
    'Tuners',
    'bad',
    'Your HDHomeRun does not answer',
  ],
  [
    'a tuner without channels',
    { lacksChannels: true },
    'Tuners',
    'warn',
    'Your HDHomeRun lists no channels yet',
  ],
  ['a guide 30 h old', { epgLastSyncAtMs: NOW - minutes(1800) }, 'Guide data', 'ok', 'Synced 30 hr ago'],
  [
    'a guide 2 days old',
    { epgLastSyncAtMs: NOW - minutes(2851) },
    'Guide data',
    'warn',
    'Last synced 2 days ago',
  ],
  [
    '2.15 GB of free space',
    { freeGb: 2.15 },
    'Free space',
    'warn',
    'Under an hour of recording left (2.1 GB)',
  ],
  [
    '2.14 GB of free space',
    { freeGb: 2.14 },
    'Free space',
    'bad',
    'Under an hour of recording left (2.1 GB)',
  ],
  ['5.37 GB of free space', { freeGb: 5.37 }, 'Free space', 'ok', 'Under an hour of recording left (5.4 GB)'],
  [
    'an unplugged drive',
    { volumeAbsentReason: 'drive not mounted' },
    'Free space',
    'bad',
    'Recording drive not mounted',
  ],
  ['a server that hangs', { localServerHealthy: false }, 'Agent', 'bad', 'Not responding on this PC'],
])('has the right row for %s', (_, change, label, level, detail) => {
  // The row is found by its label because the Agent row, when present, could shift positions. If
  // no row has the label, the result is undefined and the match fails.
  const row = buildHealth({ ...fine, ...change }, NOW).find((item) => item.label === label);
  // Compares only level and detail, so a row may also carry advice in its action field.
  expect(row).toMatchObject({ level, detail });
});

// Uses the real backoff, so the test also covers when keepsFailing changes: not after the first
// attempt, but once the delay has reached its maximum, and no longer after a reset.
test('after several failed attempts to connect the tunnel, no longer says that it will recover within a minute', () => {
  const backoff = createBackoff();
  // Reads keepsFailing anew at each call, so the advice follows the current state of the backoff.
  // The connection row is the first one because the input gives no Agent row.
  const advice = () => {
    const tunnel = { tunnelPhase: 'reconnecting', tunnelKeepsFailing: backoff.keepsFailing() };
    return buildHealth({ ...fine, ...tunnel }, NOW)[0]?.action;
  };
  backoff.next();
  expect(advice()).toContain('within a minute');
  // The empty body is intended: each call to next counts as one more failed attempt, and the loop
  // ends when the returned delay reaches the maximum.
  while (backoff.next() < BACKOFF_MAX_MS);
  expect(advice()).toBe('Recording and watching at home are unaffected.');
  backoff.reset();
  expect(advice()).toContain('within a minute');
});

// The order of precedence shows in the combined cases. Being signed out wins over a running
// recording, and an unseen failure turns a recording from 'recording' into 'warn'. When both the
// tuner and the connection fail, the headline names the tuner, since without it nothing records
// from the antenna, while an outage still lets scheduled recordings start. Unseen failures are
// appended to another message, or become the headline if there is none. A heartbeat at 0 is
// decades old and therefore counts as offline.
test.each<
  [Partial<HealthInput>, { unread?: number; recording?: number; isUnknown?: boolean }, string, string]
>([
  [{ signedIn: false }, { recording: 1 }, 'signedOut', 'Sign in to start recording'],
  [{ isKeyringLocked: true }, {}, 'warn', 'The keyring of this computer is locked'],
  [{}, { recording: 1, unread: 1 }, 'warn', 'Recording now · 1 earlier failure you have not seen'],
  [{}, { recording: 2 }, 'recording', 'Recording 2 shows'],
  [{}, { unread: 2 }, 'warn', '2 things failed and you have not seen them'],
  [
    { heartbeatLastOkAtMs: 0 },
    { unread: 3 },
    'bad',
    'KORVA is unreachable — scheduled recordings still start · 3 earlier failures you have not seen',
  ],
  [{ heartbeatLastOkAtMs: 0 }, { recording: 1 }, 'bad', 'Still recording — KORVA is unreachable'],
  [
    { heartbeatLastOkAtMs: 0, ...noDevice, discoveryStatus: 'none' },
    {},
    'bad',
    'No tuner found on this network',
  ],
  [{ deviceSilentSinceMs: 1 }, {}, 'bad', 'Your HDHomeRun does not answer'],
  [{ lacksChannels: true }, {}, 'warn', 'Your HDHomeRun lists no channels yet'],
  [{ freeGb: 3 }, { unread: 1 }, 'warn', 'Storage is filling up · 1 earlier failure you have not seen'],
  [{ tunnelPhase: 'signedOut' }, {}, 'warn', 'Recording fine — sign in to watch from away'],
  [{ tunnelPhase: 'stopped' }, {}, 'warn', 'Recording fine — no remote viewing'],
  [{}, {}, 'ok', 'Ready — nothing is scheduled to record yet'],
  [{}, { isUnknown: true }, 'ok', 'The recording schedule is not known yet'],
])(
  'with the state %o and %o, the mark is %s and the headline "%s"',
  (change, { unread = 0, recording = 0, isUnknown = false }, mark, headline) => {
    const health = buildHealth({ ...fine, ...change }, NOW);
    // overallMark takes the sign-in state apart from the rows, so the default must repeat the
    // value in the healthy input.
    const overall = overallMark(change.signedIn ?? true, health, unread, recording);
    // With nothing planned, isScheduleKnown alone decides between an empty schedule and one that
    // has not been loaded.
    const idle = { next: null, scheduledCount: 0, isScheduleKnown: !isUnknown };
    expect(overall).toBe(mark);
    // Array(2) has a length but no shows in it, so these headlines can depend only on the number
    // of recordings.
    expect(buildHeadline(overall, Array(recording), health, unread, idle)).toBe(headline);
  },
);

// A calm hour expects no line at all, because the headline already covers it; willRecord is then
// undefined, not false. An outage keeps willRecord true, but a missing tuner, missing channels or
// too little space makes it false. A standby text wins over the local trouble and gives true, as
// another agent does the recording.
test.each<
  [
    string,
    Partial<HealthInput>,
    { next?: boolean; recording?: number; standby?: string; isUnknown?: boolean },
    string,
    boolean?,
  ]
>([
  ['a calm hour', {}, { next: true }, ''],
  ['a recording', {}, { next: true, recording: 1 }, '“Late Film” records at 7:30 PM', true],
  ['an outage', { heartbeatLastOkAtMs: 0 }, { next: true }, '“Late Film” records at 7:30 PM', true],
  ['a recording without another plan', {}, { recording: 1 }, 'Nothing else is scheduled to record', false],
  [
    'the first start without the backend',
    { heartbeatLastOkAtMs: null },
    { isUnknown: true },
    'The recording schedule is not known yet',
    false,
  ],
  [
    'a missing tuner',
    { ...noDevice, discoveryStatus: 'none' },
    { next: true },
    'Nothing can record from the antenna until the tuner is found',
    false,
  ],
  [
    'a tuner without channels',
    { lacksChannels: true },
    { next: true },
    'Nothing can record from the antenna until its channels are scanned',
    false,
  ],
  ['little space', { freeGb: 3 }, { next: true }, '“Late Film” will not record until space is freed', false],
  [
    'little space while another agent records',
    { freeGb: 3 },
    { next: true, standby: 'Standby — Attic is the recorder' },
    'Standby — Attic is the recorder',
    true,
  ],
  [
    'a journey while another agent records at home',
    { ...noDevice, discoveryStatus: 'none' },
    { next: true, standby: 'Standby — Attic is the recorder' },
    'Standby — Attic is the recorder',
    true,
  ],
  [
    'an unplugged drive',
    { volumeAbsentReason: 'away' },
    {},
    'No recording can start until the drive is reconnected',
    false,
  ],
])('during %s, the line below the headline says what comes next', (_, change, plan, text, willRecord) => {
  const health = buildHealth({ ...fine, ...change }, NOW);
  const recordings = Array(plan.recording ?? 0);
  const next = plan.next ? { title: 'Late Film', effStartMs: Date.parse('2026-03-03T19:30:00') } : null;
  // Signed in and without unseen failures, so the mark depends only on the rows and the
  // recordings.
  const overall = overallMark(true, health, 0, recordings.length);
  const { standby, isUnknown } = plan;
  // The count follows next, so that the plan never names a show while claiming that none is
  // scheduled.
  const idle = { next, scheduledCount: next ? 1 : 0, isScheduleKnown: !isUnknown, standby };
  const outlook = buildOutlook(overall, recordings, health, idle, NOW);
  // Newer Unicode data puts a narrow no-break space before PM, older data a plain one; replacing
  // it makes both equal. Replacing the first one is enough, as a line holds at most one time.
  expect(outlook?.text.replace('\u202f', ' ') ?? '').toBe(text);
  expect(outlook?.willRecord).toBe(willRecord);
});

// Calendar days count, not hours: 12:05 AM is only 12 h 5 min after noon and still reads as
// tomorrow. Five days ahead gets the weekday, but 10 March is a Tuesday like 3 March, so a weekday
// would be ambiguous and the date appears. \s accepts both the plain and the narrow space.
test.each([
  ['2026-03-03T19:30:00', /^at 7:30\sPM$/],
  ['2026-03-04T00:05:00', /^tomorrow at 12:05\sAM$/],
  ['2026-03-08T19:30:00', /^Sunday at 7:30\sPM$/],
  ['2026-03-10T19:30:00', /^Mar 10 at 7:30\sPM$/],
])('on 3 March, the time %s reads %s', (time, words) => {
  expect(formatWhen(new Date(time).getTime(), NOW)).toMatch(words);
});
