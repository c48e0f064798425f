import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RecordingOutcome } from '../../src/services/recording/outcome.js';
import { normalizeSchedule } from '../../src/services/recording/schedule.js';
import type { Agent } from './agent.js';
import { startAgent } from './agent.js';

const MIN = 60_000;
const DAY = 24 * 60 * MIN;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const outcome: RecordingOutcome = {
  recordingId: 'r1',
  scheduleId: 's1',
  title: '<b>News & more</b>',
  channelNumber: '5.1',
  startedAtMs: 0,
  filePath: '/recordings/news.ts',
  result: 'completed',
  durationSec: 5430,
  sizeBytes: 4.2e9,
  willBeRetried: false,
};

/** Returns a function that ends an attempt to record a programme, as the recorder does. */
function followRecorder(agent: Agent): (outcome: RecordingOutcome) => void {
  const id = `s-${Math.random()}`;
  const programme = agent.programmeOf(normalizeSchedule({ id }));
  agent.startNotificationWiring();
  return (ended) => {
    const attempt = agent.beginAttempt(programme);
    attempt.end = 'cutOff';
    attempt.endedAtMs = Date.now();
    agent.emit('outcome', { ...ended, scheduleId: id });
  };
}

test.each<[string, Partial<RecordingOutcome>, string, string]>([
  ['completed', {}, 'Recorded “<b>News & more</b>”', '1 hr 31 min · 4.2 GB · Ready to watch.'],
  [
    'cut short',
    { result: 'partial', code: 'FFMPEG_EXIT', durationSec: 90, expectedSec: 3600 },
    'Recording cut short: “<b>News & more</b>”',
    'Saved 2 min of 1 hr. The recording stopped unexpectedly. What was captured is watchable.',
  ],
  [
    'cut short by a quit',
    { result: 'partial', code: 'AGENT_SHUTDOWN', durationSec: 7, expectedSec: 7 },
    'Recording cut short: “<b>News & more</b>”',
    'Saved 7 sec. KORVA was closed while it was recording. What was captured is watchable.',
  ],
  [
    'failed',
    { result: 'failed', code: 'SPAWN_FAILED' },
    'Recording failed: “<b>News & more</b>”',
    'KORVA couldn’t start recording at all. Nothing was saved.',
  ],
  [
    'not started without a free tuner',
    { result: 'prevented', code: 'NO_TUNER_AVAILABLE', willBeRetried: true },
    'Couldn’t record “<b>News & more</b>”',
    'Your HDHomeRun can only record a few shows at once, and every tuner was busy.',
  ],
  [
    'not started without its drive',
    { result: 'prevented', code: 'RECORDINGS_VOLUME_ABSENT', willBeRetried: true },
    'Recording failed: “<b>News & more</b>”',
    'The recordings drive wasn’t connected. Nothing was saved.',
  ],
])('notifies of a recording once: %s', async (_, change, title, body) => {
  const agent = await startAgent();
  agent.setCategoryEnabled('recordingCompleted', true);
  const recorder = followRecorder(agent);
  recorder({ ...outcome, ...change });
  vi.advanceTimersByTime(MIN);
  // The next attempt has another recording id.
  recorder({ ...outcome, ...change, recordingId: change.willBeRetried ? 'r2' : 'r1' });
  vi.advanceTimersByTime(MIN);
  expect(agent.desktop.notificationsShown).toHaveLength(1);
  const [banner] = agent.desktop.notificationsShown;
  expect(banner?.title).toBe(title);
  expect(banner?.body.startsWith(body)).toBe(true);
  expect(agent.unreadAlertCount()).toBe(change.result === undefined ? 0 : 1);
});

test('says once that a recording was cut short, and never that nothing was saved when its rest fails', async () => {
  const agent = await startAgent();
  const recorder = followRecorder(agent);
  for (const result of ['partial', 'failed', 'partial'] as const)
    recorder({ ...outcome, result, code: 'FFMPEG_EXIT', recordingId: result, willBeRetried: true });
  vi.advanceTimersByTime(MIN);
  expect(agent.desktop.notificationsShown).toMatchObject([
    { title: 'Recording cut short: “<b>News & more</b>”' },
  ]);
});

test('reports a failure only if the next attempt fails, too', async () => {
  const agent = await startAgent();
  const recorder = followRecorder(agent);
  const failure = { ...outcome, result: 'failed', code: 'FFMPEG_FAILED', willBeRetried: true } as const;
  for (const count of [0, 1, 1]) {
    recorder(failure);
    vi.advanceTimersByTime(MIN);
    expect(agent.desktop.notificationsShown).toHaveLength(count);
  }
});

test('combines six missed recordings into one banner that names five, with an inbox entry each', async () => {
  const agent = await startAgent();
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
  expect(agent.getInbox()[0]).toMatchObject({
    title: 'KORVA missed “F”',
    body: 'KORVA doesn’t know why this recording was missed. Nothing was recorded.',
    occurredAtMs: 70,
  });
});

test('withdraws the alert about a missed programme that is recorded after all, and tells of a later miss', async () => {
  const agent = await startAgent();
  const miss = (scheduleId: string) => {
    agent.notifyMissed({ scheduleId, title: 'News', channelNumber: '5.1' });
    vi.advanceTimersByTime(MIN);
  };
  miss('yesterday');
  miss('today');
  agent.withdrawMissed('today', 'News');
  expect(agent.getInbox()).toHaveLength(1);
  miss('yesterday');
  expect(agent.getInbox()).toHaveLength(1);
  miss('today');
  expect(agent.getInbox()).toHaveLength(2);
  agent.notifyMissed({ scheduleId: 'now', title: 'News', channelNumber: '5.1' });
  agent.withdrawMissed('now', 'News'); // before its banner is shown
  vi.advanceTimersByTime(MIN);
  expect([agent.getInbox().length, agent.desktop.notificationsShown.length]).toEqual([2, 3]);
});

test('names the free and the needed space when the drive is almost full', async () => {
  const agent = await startAgent();
  agent.notifyDiskCritical(true, { freeGb: 3.14, neededGb: 6.4, forTitle: 'Film' });
  agent.notifyDiskCritical(true, { freeGb: 3, neededGb: 6 });
  expect(agent.getNotifierState().holding).toEqual(['Low disk space']);
  agent.notifyDiskCritical(false, { freeGb: 90, neededGb: 6 });
  expect(agent.desktop.notificationsShown.map((banner) => banner.body)).toEqual([
    'Only 3.1 GB free and “Film” needs about 6 GB. Free up space or choose another drive. Click this to choose another drive.',
    'There’s enough room for upcoming recordings.',
  ]);
});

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
  for (let passed = 0; passed < days * DAY; passed += 10 * MIN) {
    agent.syncSeriesProblems(problems);
    vi.advanceTimersByTime(10 * MIN);
  }
}

test('notifies of a series problem twice, a week apart, and again after a new cause or a relapse', async () => {
  let agent = await startAgent();
  report(agent, [series('no-upcoming-airings')], 6);
  agent = await agent.restart();
  expect(agent.getNotifierState().holding).toEqual(['A series has nothing upcoming in the guide']);
  report(agent, [series('no-upcoming-airings')], 30);
  expect(agent.banners()).toEqual(Array(2).fill('Nothing is scheduled for “Lost?”'));
  report(agent, [series('channel-missing')], 1);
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
  expect(agent.getNotifierState().holding).toEqual([]);
  agent.setCategoryEnabled('seriesProblem', true);
  report(agent, [series('capture-failing'), series('odd', '8', 'Who')], 1);
  expect(agent.banners()).toEqual(['KORVA couldn’t schedule “Lost?”', '2 series need attention']);
  expect(agent.desktop.notificationsShown[1]?.body).toContain('each one. Lost?, Who. Click');
});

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
  expect(agent.seriesProblemBody(series(status))).toMatch(body);
});
