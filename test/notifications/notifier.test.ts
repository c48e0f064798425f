/*
 * Checks when the notifier shows a banner, what it keeps in the inbox and what survives a restart.
 * Most rules are told as stories: timed steps on a fake clock, followed by the expected banners
 * and inbox titles. One loop plays all stories, and a step that restarts the agent hands its
 * successor to the steps after it. The tests below the stories cover longer texts, quitting,
 * desktops that cannot notify, clicks and damaged files.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeShell } from '../../src/shell/fake.js';
import type { Agent } from './agent.js';
import { startAgent } from './agent.js';

const SEC = 1000;
const MIN = 60 * SEC;
const HOUR = 60 * MIN;
const DAY = 24 * HOUR;
const START = Date.UTC(2030, 0, 7);

// Timers and clock are both fake, so weeks pass at once and only when a test advances them.
beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());

/**
 * `at` is counted in milliseconds from START and must not decrease from one step to the next.
 * `act` may return a new agent, or a promise of one, which then replaces the current one.
 */
type Step = [at: number, act: (agent: Agent) => unknown];
interface Story {
  name: string;
  steps: Step[];
  /** The titles of the banners, in order. */
  banners: string[];
  /** The titles in the inbox at the end, latest first. Read entries begin with a tick. */
  inbox: string[];
}

const note = (title: string) => ({ title, body: 'Something.' });
/**
 * Titles a combined banner: the labels a, b and c give "3: a,b,c".
 */
const count = (labels: string[]) => note(`${labels.length}: ${labels.join()}`);
/**
 * The key is also the title, so the expected lists show which key has fired.
 */
const once = (key: string) => (agent: Agent) => agent.fireOnce('deviceProblem', key, note(key));
/**
 * Every queued notification shares the category "missed" and the same `count`, so those close in
 * time can be combined.
 */
const queue = (key: string) => (agent: Agent) => agent.queueOnce('missed', key, key, note(key), count);
/**
 * Starts or ends one condition. The end shows "dry" as a banner, but the stories expect no inbox
 * entry for it. Without `rearm`, the notifier's default applies.
 */
const leak = (on: boolean, rearm?: boolean) => (agent: Agent) =>
  agent.setCondition('offline', 'leak', on, note('leak'), { allClear: note('dry'), rearm });
const restart = (agent: Agent) => agent.restart();

/**
 * Some times lie just beside a limit. The one-time "a" fires on days 0, 31 and 62, but not on days
 * 29 and 60, each 29 days after a banner. In the queue, a, b and c fall into the 8 s that begin
 * with "a", the second "a" is a duplicate, and "d" at 9 s begins a new group. A last step that
 * does nothing lets the time run on. The full inbox holds 100 entries: "n98" pushes out "read",
 * although "oldest" is older, and "newest" then pushes out "oldest".
 */
const stories: Story[] = [
  {
    name: 'shows a one-time notification once in 30 days, with and without a restart',
    steps: [
      [0, once('a')],
      [29 * DAY, restart],
      [29 * DAY, once('a')],
      [31 * DAY, restart],
      [31 * DAY, once('a')],
      [60 * DAY, once('a')],
      [62 * DAY, once('a')],
    ],
    banners: ['a', 'a', 'a'],
    inbox: ['a', 'a', 'a'],
  },
  {
    name: 'combines notifications within 8 s into one banner, with an inbox entry each',
    steps: [
      [0, queue('a')],
      [3 * SEC, queue('b')],
      [7 * SEC, queue('c')],
      [7 * SEC, queue('a')],
      [9 * SEC, queue('d')],
      [1 * MIN, () => {}],
    ],
    banners: ['3: a,b,c', 'd'],
    inbox: ['d', 'c', 'b', 'a'],
  },
  {
    name: 'adds the thirteenth notification of an hour only to the inbox',
    steps: [
      ...Array.from({ length: 13 }, (_, i): Step => [i * MIN, once(`n${i}`)]),
      [1 * HOUR, once('later')],
    ],
    banners: [...Array.from({ length: 12 }, (_, i) => `n${i}`), 'later'],
    inbox: ['later', ...Array.from({ length: 13 }, (_, i) => `n${12 - i}`)],
  },
  {
    name: 'notifies of a condition once a day while it lasts',
    steps: [
      [0, leak(true)],
      [23 * HOUR, leak(true)],
      [25 * HOUR, restart],
      [25 * HOUR, leak(true)],
      [26 * HOUR, leak(true)],
    ],
    banners: ['leak', 'leak'],
    inbox: ['leak', 'leak'],
  },
  {
    name: 'notifies of a condition only once with rearm: false',
    steps: [
      [0, leak(true, false)],
      [8 * DAY, leak(true, false)],
      [9 * DAY, leak(false)],
      [9 * DAY, leak(false)],
      [9 * DAY, leak(true, false)],
    ],
    banners: ['leak', 'dry', 'leak'],
    inbox: ['leak', 'leak'],
  },
  {
    name: 'marks the entry of a short condition as read, and adds no entry for its end',
    steps: [
      [0, leak(true)],
      [90 * SEC, leak(false)],
    ],
    banners: ['leak', 'dry'],
    inbox: ['✓ leak'],
  },
  {
    name: 'does not add a removed entry again while the condition lasts',
    steps: [
      [0, leak(true)],
      [1 * HOUR, (agent) => agent.dismissInbox()],
      [25 * HOUR, leak(true)],
      [50 * HOUR, leak(true)],
      [51 * HOUR, leak(false)],
      [52 * HOUR, leak(true)],
    ],
    banners: ['leak', 'dry', 'leak'],
    inbox: ['leak'],
  },
  {
    name: 'shows and stores nothing for a category that is switched off, also not later',
    steps: [
      [0, (agent) => agent.setCategoryEnabled('deviceProblem', false)],
      [0, once('a')],
      [1 * HOUR, (agent) => agent.setCategoryEnabled('deviceProblem', true)],
      [1 * HOUR, once('a')],
    ],
    banners: [],
    inbox: [],
  },
  {
    name: 'removes read entries after a week and keeps unread ones',
    steps: [
      [0, once('old')],
      [0, (agent) => agent.markInboxRead()],
      [1 * HOUR, once('unread')],
      [7 * DAY, () => {}],
    ],
    banners: ['old', 'unread'],
    inbox: ['unread'],
  },
  {
    name: 'removes read entries first, then the oldest ones, when the inbox is full',
    steps: [
      [0, once('oldest')],
      [1 * HOUR, once('read')],
      [
        1 * HOUR,
        (agent) => agent.markInboxRead(agent.getInbox().flatMap((e) => (e.title === 'read' ? e.id : []))),
      ],
      ...Array.from({ length: 99 }, (_, i): Step => [(i + 2) * HOUR, once(`n${i}`)]),
      [102 * HOUR, once('newest')],
    ],
    banners: ['oldest', 'read', ...Array.from({ length: 99 }, (_, i) => `n${i}`), 'newest'],
    inbox: ['newest', ...Array.from({ length: 99 }, (_, i) => `n${98 - i}`)],
  },
];

test.each(stories.map((story) => [story.name, story] as const))(
  '%s',
  async (_, { steps, banners, inbox }) => {
    let agent = await startAgent();
    for (const [at, act] of steps) {
      // Advances by the difference to the step's own time. Steps with the same time advance by 0
      // and run one after the other.
      vi.advanceTimersByTime(START + at - Date.now());
      const result = await act(agent);
      // Any object counts as the restarted agent, so a step must not return another kind of
      // object.
      if (typeof result === 'object' && result !== null) agent = result as Agent;
    }
    expect(agent.banners()).toEqual(banners);
    // Unread entries have null as `readAtMs`, and the others get the tick that the stories use.
    expect(agent.getInbox().map((e) => (e.readAtMs === null ? e.title : `✓ ${e.title}`))).toEqual(inbox);
    // Entries with equal titles still need their own ids, also when they were added after a
    // restart.
    expect(new Set(agent.getInbox().map((entry) => entry.id)).size).toBe(inbox.length);
  },
);

test('adds the whole duration of a condition to all of its entries when it ends', async () => {
  const agent = await startAgent();
  // The condition is reported at hours 0 to 48 and ends at hour 49. One notification a day makes
  // three entries, from hours 0, 24 and 48.
  for (let hour = 0; hour < 49; hour += 1) {
    leak(true)(agent);
    vi.advanceTimersByTime(HOUR);
  }
  leak(false)(agent);
  const bodies = agent.getInbox().map((entry) => entry.body);
  const restated =
    'Something. This lasted 49 hr and has since been fixed, but anything due to record in that time may not have run.';
  // All three entries name the full 49 hours, not the time since each was added.
  expect(bodies).toEqual([restated, restated, restated]);
});

test('shows waiting notifications when the agent quits', async () => {
  const agent = await startAgent();
  agent.notifyRecordingCutShort({ recordingId: '1', title: 'News', capturedSec: 60, code: 'AGENT_SHUTDOWN' });
  agent.notifyRecordingFailed({ recordingId: '2', title: 'Film', code: 'AGENT_SHUTDOWN' });
  // Both still wait to be combined with others of their kind, so nothing is on the screen yet.
  expect(agent.banners()).toEqual([]);
  agent.flushNotifications();
  // The flush needs no timer. A cut short and a failed recording stay separate banners, because
  // they are not of one kind.
  expect(agent.banners()).toEqual(['Recording cut short: “News”', 'Recording failed: “Film”']);
  // The new agent knows the entries only from the stored state, so they were saved as well as
  // shown.
  expect((await agent.restart()).unreadAlertCount()).toBe(2);
});

test('adds alerts to the inbox on a desktop without notifications, and the test notification reports it', async () => {
  const agent = await startAgent();
  agent.desktop.notificationsSupported = false;
  // False means that no banner was shown. The alert is still stored, with the reason in
  // `delivery`.
  expect(agent.fire('missed', note('a'))).toBe(false);
  expect(agent.getInbox()).toMatchObject([{ title: 'a', delivery: 'unsupported' }]);
  expect(agent.sendTestNotification()).toEqual({
    ok: false,
    reason: 'This OS build has no notification support',
  });
  expect(agent.opened).toEqual(['balloon: KORVA notifications are working']);
  // Both counts are 1, so the test notification is neither an inbox entry nor counted as an alert.
  expect(agent.getNotifierState()).toMatchObject({ supported: false, neverSupported: 1, unreadCount: 1 });
});

test('keeps the alert in the inbox when the desktop refuses the notification', async () => {
  const agent = await startAgent();
  // Replaced after the start, to imitate a desktop that fails only when a banner is to be shown.
  agent.desktop.notifications.show = () => {
    throw new Error('the bus is gone');
  };
  // The error must not reach the caller, who gets false as on a desktop without notifications.
  expect(agent.fire('missed', note('a'))).toBe(false);
  expect(agent.unreadAlertCount()).toBe(1);
  expect(agent.sendTestNotification()).toEqual({ ok: false, reason: 'the bus is gone' });
});

test.each([
  { platform: 'linux', body: 'Free some space. Click this to choose another drive.' },
  { platform: 'darwin', body: 'Free some space' },
])('on $platform, a click runs the action that the text names', async ({ platform, body }) => {
  // Set before the agent starts, so that modules which look at the platform while loading see it
  // too.
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform as NodeJS.Platform);
  const agent = await startAgent();
  agent.fire('signInRequired', { title: 'a', body: 'Signed out!', actions: ['signin', 'details'] });
  agent.fire('diskCritical', { title: 'b', body: 'Free some space', actions: ['drive', 'dashboard'] });
  const [signedOut, diskFull] = agent.desktop.notificationsShown;
  // On Linux the click runs the first action and the text says so. On macOS the actions have
  // buttons, and a click on the banner itself opens the details.
  signedOut?.onClick?.();
  diskFull?.onClick?.(); // without a function to choose a drive, the details window opens
  // Button indexes follow the order of `actions`, so 1 is the dashboard.
  diskFull?.onButton?.(1);
  expect(diskFull?.body).toBe(body);
  expect(diskFull?.buttons).toEqual(
    platform === 'darwin' ? ['Choose Another Drive', 'Open Dashboard'] : undefined,
  );
  expect(agent.opened).toEqual([platform === 'darwin' ? 'details' : 'signin', 'details', 'dashboard']);
});

test('keeps the valid entries of a damaged state file', async () => {
  const desktop = createFakeShell();
  const entry = { id: '1', category: 'missed', title: 'kept', body: 'b', atMs: START, delivery: 'lost' };
  // Only the first entry is usable. "constructor" is a name that every plain object inherits, so a
  // careless lookup of categories would accept it. The last entry has a number as its id and lacks
  // the other fields.
  const state = {
    inbox: [entry, { ...entry, category: 'constructor' }, null, { id: 2 }],
    events: [1],
    history: 'x',
  };
  writeFileSync(join(desktop.lifecycle.userDataDir, 'notify-state.json'), JSON.stringify(state));
  const agent = await startAgent(desktop);
  // The missing `readAtMs` becomes null, and the unknown delivery "lost" becomes "shown".
  expect(agent.getInbox()).toMatchObject([{ title: 'kept', readAtMs: null, delivery: 'shown' }]);
  // The stored history is the string "x", which has a character at index 0. Were it used as a
  // table, the key "0" would seem to have fired already.
  expect(agent.fireOnce('missed', '0', note('a'))).toBe(true);
  // Cut off in the middle, so it cannot be parsed at all. The agent must still start, with an
  // empty inbox.
  writeFileSync(join(desktop.lifecycle.userDataDir, 'notify-state.json'), '{"inbox": [');
  expect((await agent.restart()).getInbox()).toEqual([]);
});
