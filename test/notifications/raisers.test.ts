/*
 * Checks the functions that turn events of recordings, the drive and series into notifications:
 * their wording, and when a repeated event stays silent. Each test starts an agent on a simulated
 * desktop, raises events, and advances the fake clock so that waiting banners are shown. It then
 * compares the banners, which only grow in number, with the inbox, whose entries can be corrected
 * or withdrawn.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Agent } from './agent.js';
import { startAgent } from './agent.js';

const MIN = 60_000;
const DAY = 24 * 60 * MIN;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The markup in the title must come through unchanged here, as the simulated desktop receives
 * plain text.
 */
const film = { recordingId: 'r1', scheduleId: 's1', title: '<b>News & more</b>' };
type Raise = (agent: Agent) => void;

// Each row has a name, the event, the title and the beginning of the body. The figures show the
// rounding: 5430 s are 90.5 min and become "1 hr 31 min", 90 s become "2 min", 7 s stay seconds,
// and 4.2e9 bytes are 4.2 GB, counted in powers of ten.
test.each<[string, Raise, string, string]>([
  [
    'completed',
    (agent) => agent.notifyRecordingCompleted({ ...film, durationSec: 5430, sizeBytes: 4.2e9 }),
    'Recorded “<b>News & more</b>”',
    '1 hr 31 min · 4.2 GB · Ready to watch.',
  ],
  [
    'cut short',
    (agent) =>
      agent.notifyRecordingCutShort({ ...film, capturedSec: 90, expectedSec: 3600, code: 'FFMPEG_EXIT' }),
    'Recording cut short: “<b>News & more</b>”',
    'Saved 2 min of 1 hr. The recording stopped unexpectedly. What was captured is watchable.',
  ],
  [
    'cut short by a quit',
    (agent) => agent.notifyRecordingCutShort({ ...film, capturedSec: 7, code: 'AGENT_SHUTDOWN' }),
    'Recording cut short: “<b>News & more</b>”',
    'Saved 7 sec. KORVA was closed while it was recording. What was captured is watchable.',
  ],
  [
    'failed',
    (agent) => agent.notifyRecordingFailed({ ...film, code: 'SPAWN_FAILED' }),
    'Recording failed: “<b>News & more</b>”',
    'KORVA couldn’t start recording at all. Nothing was saved.',
  ],
  [
    'not started without a free tuner',
    (agent) => agent.notifyTunerConflict(film),
    'Couldn’t record “<b>News & more</b>”',
    'Your HDHomeRun can only record a few shows at once, and every tuner was busy.',
  ],
  [
    'not started without its drive',
    (agent) => agent.notifyRecordingFailed({ ...film, code: 'RECORDINGS_VOLUME_ABSENT' }),
    'Recording failed: “<b>News & more</b>”',
    'The recordings drive wasn’t connected. Nothing was saved.',
  ],
  [
    'missed because the sign-in at the TV provider had expired',
    (agent) => agent.notifyMissed({ ...film, channelNumber: '900', reasonCode: 'TVE_SIGN_IN_REQUIRED' }),
    'KORVA missed “<b>News & more</b>”',
    'Channel 900 needed your TV provider sign-in again. Nothing was recorded.',
  ],
  [
    'missed because its channel is encrypted',
    (agent) => agent.notifyMissed({ ...film, channelNumber: '9.1', reasonCode: 'DRM_UNSUPPORTED' }),
    'KORVA missed “<b>News & more</b>”',
    'Channel 9.1 is encrypted, so KORVA can’t record it. Nothing was recorded.',
  ],
])('notifies of a recording once: %s', async (what, raise, title, body) => {
  const agent = await startAgent();
  // Switched on explicitly, so that the row about a completed recording gets its banner.
  agent.setCategoryEnabled('recordingCompleted', true);
  // A minute is longer than notifications wait to be combined. The second event therefore comes
  // after the first banner, and has to be recognised as a repetition.
  for (const _ of ['first', 'second']) {
    raise(agent);
    vi.advanceTimersByTime(MIN);
  }
  expect(agent.desktop.notificationsShown).toHaveLength(1);
  const [banner] = agent.desktop.notificationsShown;
  expect(banner?.title).toBe(title);
  // Only the beginning is compared, because a hint about what a click does can follow.
  expect(banner?.body.startsWith(body)).toBe(true);
  // A completed recording is good news and does not count as an unread alert.
  expect(agent.unreadAlertCount()).toBe(what === 'completed' ? 0 : 1);
});

test('corrects what was saved of a recording, without a second banner', async () => {
  const agent = await startAgent();
  // Reports how many minutes of a one-hour recording were saved.
  const tell = (recordingId: string, min: number) =>
    agent.notifyRecordingCutShort({ ...film, recordingId, capturedSec: min * 60, expectedSec: 3600 });
  tell('r1', 20);
  tell('r1', 30); // before its banner is shown
  vi.advanceTimersByTime(MIN);
  // The banner has been shown by now, so this report must not bring another.
  tell('r1', 40);
  agent.dismissInbox();
  vi.advanceTimersByTime(MIN);
  tell('r2', 10);
  vi.advanceTimersByTime(MIN);
  tell('r1', 50); // the user has removed this alert
  vi.advanceTimersByTime(MIN);
  // Reduces a body to its first words, such as "Saved 30 min", because the rest does not matter
  // here.
  const saved = ({ body }: { body: string }) => /^Saved \d+ min/.exec(body)?.[0];
  // The banner of "r1" names 30 minutes, as the second report replaced the first while it waited.
  // The reports of 40 and 50 minutes have none.
  expect(agent.desktop.notificationsShown.map(saved)).toEqual(['Saved 30 min', 'Saved 10 min']);
  expect(agent.getInbox().map(saved)).toEqual(['Saved 10 min']);
});

test('combines six missed recordings into one banner that names five, with an inbox entry each', async () => {
  const agent = await startAgent();
  // The character code serves as the time of the broadcast, so "A" has 65 and "F" has 70. No
  // reason is given, which leads to the text that admits this.
  for (const id of ['A', 'B', 'C', 'D', 'E', 'F'])
    agent.notifyMissed({ scheduleId: id, title: id, channelNumber: '5.1', airedAtMs: id.charCodeAt(0) });
  vi.advanceTimersByTime(MIN);
  expect(agent.desktop.notificationsShown).toMatchObject([
    {
      title: 'KORVA missed 6 recordings',
      body: expect.stringMatching(/^A, B, C, D, E and 1 more — nothing/),
    },
  ]);
  expect(agent.getInbox()).toHaveLength(6);
  // The latest entry comes first, so this is "F". It keeps its own title and time although the
  // banner was combined.
  expect(agent.getInbox()[0]).toMatchObject({
    title: 'KORVA missed “F”',
    body: 'KORVA doesn’t know why this recording was missed. Nothing was recorded.',
    occurredAtMs: 70,
  });
});

test('withdraws the alert about a missed programme that is recorded after all, and tells of a later miss', async () => {
  const agent = await startAgent();
  // The minute lets the banner appear, so each miss is complete before the next step.
  const miss = (scheduleId: string) => {
    agent.notifyMissed({ scheduleId, title: 'News', channelNumber: '5.1' });
    vi.advanceTimersByTime(MIN);
  };
  miss('yesterday');
  miss('today');
  // Both alerts have the same title, so only the id can tell which one to remove.
  agent.withdrawLoss({ kind: 'missed', id: 'today' }, 'News');
  expect(agent.getInbox()).toHaveLength(1);
  // This alert was not withdrawn, so the same miss is no news.
  miss('yesterday');
  expect(agent.getInbox()).toHaveLength(1);
  // Withdrawing also forgets that the miss was told. Otherwise this later one would stay silent.
  miss('today');
  expect(agent.getInbox()).toHaveLength(2);
  agent.notifyMissed({ scheduleId: 'now', title: 'News', channelNumber: '5.1' });
  agent.withdrawLoss({ kind: 'missed', id: 'now' }, 'News'); // before its banner is shown
  vi.advanceTimersByTime(MIN);
  // Three banners: "yesterday" once and "today" twice. "now" was withdrawn while it waited and
  // leaves no trace in either list.
  expect([agent.getInbox().length, agent.desktop.notificationsShown.length]).toEqual([2, 3]);
});

test('finds the alerts about programmes that an earlier version has recorded, and does not tell of them again', async () => {
  let agent = await startAgent();
  agent.notifyMissed({ scheduleId: 'missed', title: 'News', channelNumber: '5.1' });
  agent.notifyRecordingCutShort({ recordingId: 'r1', title: 'Film', capturedSec: 90 });
  vi.advanceTimersByTime(MIN);
  // A programme of 30 minutes that ended half an hour ago.
  const [start_time, end_time] = [-60, -30].map((min) => new Date(Date.now() + min * MIN).toISOString());
  const attempt = { recordingId: 'r1', row: 'closed', end: 'cutOff', file: '/tv/a.ts' };
  // The file begins with the programme and ends 50 minutes ago, which makes the "10 min of 30 min"
  // expected below.
  const part = { ...attempt, begunAtMs: Date.now() - 60 * MIN, keptUntilMs: Date.now() - 50 * MIN };
  // The kind of loss is also the schedule's id. For "News" this matches the alert raised above
  // with the id "missed", while "Film" shares the recording id "r1" with its alert.
  const recordOf = (title: string, toldLoss: string, attempts: object[]) => ({
    schedule: { id: toldLoss, title, start_time, end_time },
    ...{ knownSinceMs: 1, wish: 'listed', toldLoss, attempts },
  });
  const programmes = [recordOf('News', 'missed', []), recordOf('Film', 'cutShort', [part])];
  mkdirSync(join(homedir(), '.trevik'), { recursive: true });
  // Written before the restart, so that the new agent finds the programmes when it loads.
  writeFileSync(join(homedir(), '.trevik', 'programmes.json'), JSON.stringify({ version: 1, programmes }));
  agent = await agent.restart();
  agent.tellOfLosses();
  vi.advanceTimersByTime(MIN);
  // Still the two banners from before the restart: `tellOfLosses` recognises both losses as told.
  expect(agent.desktop.notificationsShown).toHaveLength(2);
  // The entry for "Film" now has the length from the programme's record, in place of the 90 s
  // reported at first.
  expect(agent.getInbox().map(({ body }) => body)).toEqual([
    expect.stringContaining('Saved 10 min of 30 min'),
    expect.stringContaining('Nothing was recorded'),
  ]);
});

test('names the free and the needed space when the drive is almost full', async () => {
  const agent = await startAgent();
  agent.notifyDiskCritical(true, { freeGb: 3.14, neededGb: 6.4, forTitle: 'Film' });
  // The shortage is already known, so new figures bring no second banner.
  agent.notifyDiskCritical(true, { freeGb: 3, neededGb: 6 });
  expect(agent.getNotifierState().holding).toEqual(['Low disk space']);
  agent.notifyDiskCritical(false, { freeGb: 90, neededGb: 6 });
  // 3.14 GB is shown with one decimal, and the need of 6.4 GB as a whole number. The second banner
  // is the all-clear.
  expect(agent.desktop.notificationsShown.map((banner) => banner.body)).toEqual([
    'Only 3.1 GB free and “Film” needs about 6 GB. Free up space or choose another drive. Click this to choose another drive.',
    'There’s enough room for upcoming recordings.',
  ]);
});

/**
 * Builds a series as the heartbeat reports it, with the defaults that most tests share. Noon UTC
 * is still Mar 5 from UTC−12 to UTC+11, so the date in the texts does not depend on the machine's
 * time zone there.
 */
const series = (status: string, ruleId = '7', title = 'Lost?') => ({
  ruleId,
  title,
  status,
  detail: null,
  lastExpandedAt: '2030-03-05T12:00:00Z',
  seriesMode: 'new_only',
  channelNumber: '5.1',
});

/** Reports the same problems every 10 minutes for a number of days, as the heartbeat does. */
function report(agent: Agent, problems: ReturnType<typeof series>[], days: number): void {
  // One day is 144 reports. An empty list is a report too, and means that no series has a problem
  // any more.
  for (let passed = 0; passed < days * DAY; passed += 10 * MIN) {
    agent.syncSeriesProblems(problems);
    vi.advanceTimersByTime(10 * MIN);
  }
}

test('notifies of a series problem twice, a week apart, and again after a new cause or a relapse', async () => {
  let agent = await startAgent();
  report(agent, [series('no-upcoming-airings')], 6);
  // On day 6, between the two banners, so the second one depends on what was stored.
  agent = await agent.restart();
  expect(agent.getNotifierState().holding).toEqual(['A series has nothing upcoming in the guide']);
  report(agent, [series('no-upcoming-airings')], 30);
  // One banner at the start and one a week later, then none for the rest of the 36 days.
  expect(agent.banners()).toEqual(Array(2).fill('Nothing is scheduled for “Lost?”'));
  report(agent, [series('channel-missing')], 1);
  // One day without the problem ends it, so the same cause counts as new afterwards.
  report(agent, [], 1);
  expect(agent.getNotifierState().holding).toEqual([]);
  report(agent, [series('no-upcoming-airings')], 1);
  expect(agent.banners().slice(2)).toEqual([
    'KORVA can’t find the channel for “Lost?”',
    'Nothing is scheduled for “Lost?”',
  ]);
});

test('notifies of a series problem later if its category was switched off', async () => {
  const agent = await startAgent();
  report(agent, [series('booking-failed')], 1);
  agent.setCategoryEnabled('seriesProblem', false);
  report(agent, [series('capture-failing')], 1);
  // A problem in a category that is off is not held as notified. This is why it can still be told
  // later.
  expect(agent.getNotifierState().holding).toEqual([]);
  agent.setCategoryEnabled('seriesProblem', true);
  report(agent, [series('capture-failing'), series('odd', '8', 'Who')], 1);
  // The first series had been silent while the category was off. Now it shares a banner with the
  // second one.
  expect(agent.banners()).toEqual(['KORVA couldn’t schedule “Lost?”', '2 series need attention']);
  expect(agent.desktop.notificationsShown[1]?.body).toContain('each one. Lost?, Who. Click');
});

// The patterns fix the order of the sentences: what to do, what is wrong, since when nothing was
// added, and a closing remark. The unknown status "odd" gets a general text that ends with the
// date.
test.each([
  [
    'all-conflicted',
    /^If the clash .* instead\. Every upcoming .* recording\. Nothing has .* Mar 5\. Cancelling /,
  ],
  ['no-upcoming-airings', /^Open the .* too\. No new episodes .* guide\. Nothing .* Mar 5\. Some channels /],
  ['channel-missing', /^Channel 5\.1 wasn't in .* to do\. Nothing has .* Mar 5\. The guide lists /],
  ['odd', /what the problem is\. Nothing has been added to your schedule since Mar 5\.$/],
])('the advice for the series problem %s', async (status, body) => {
  const agent = await startAgent();
  // Asks for the text directly, so neither the clock nor a banner is involved.
  expect(agent.seriesProblemBody(series(status))).toMatch(body);
});
