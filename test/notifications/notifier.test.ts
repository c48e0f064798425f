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

beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());

type Step = [at: number, act: (agent: Agent) => unknown];
interface Story {
  name: string;
  steps: Step[];
  /** The titles of the banners, in order. */
  banners: string[];
  /** The inbox at the end, newest first; read entries carry a tick. */
  inbox: string[];
}

const note = (title: string) => ({ title, body: 'Something.' });
const count = (labels: string[]) => note(`${labels.length}: ${labels.join()}`);
const once = (key: string) => (agent: Agent) => agent.fireOnce('deviceProblem', key, note(key));
const queue = (key: string) => (agent: Agent) => agent.queueOnce('missed', key, key, note(key), count);
const leak = (on: boolean, rearm?: boolean) => (agent: Agent) =>
  agent.setCondition('offline', 'leak', on, note('leak'), { allClear: note('dry'), rearm });
const restart = (agent: Agent) => agent.restart();

const stories: Story[] = [
  {
    name: 'a thing is said once in 30 days, also across a restart',
    steps: [
      [0, once('a')],
      [29 * DAY, restart],
      [29 * DAY, once('a')],
      [31 * DAY, restart],
      [31 * DAY, once('a')],
    ],
    banners: ['a', 'a'],
    inbox: ['a', 'a'],
  },
  {
    name: 'a burst becomes one banner and an entry each; what comes later starts anew',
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
    name: 'the thirteenth banner within an hour waits in the inbox',
    steps: [
      ...Array.from({ length: 13 }, (_, i): Step => [i * MIN, once(`n${i}`)]),
      [1 * HOUR, once('later')],
    ],
    banners: [...Array.from({ length: 12 }, (_, i) => `n${i}`), 'later'],
    inbox: ['later', ...Array.from({ length: 13 }, (_, i) => `n${12 - i}`)],
  },
  {
    name: 'a condition is announced once a day while it holds',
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
    name: 'without re-arming it is announced once for as long as it holds',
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
    name: 'a short condition retires its entry, and the all-clear is never filed',
    steps: [
      [0, leak(true)],
      [90 * SEC, leak(false)],
    ],
    banners: ['leak', 'dry'],
    inbox: ['✓ leak'],
  },
  {
    name: 'an entry that the user removed does not come back while its condition holds',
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
    name: 'a category that is switched off leaves no trace, but its keys are spent',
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
    name: 'read entries go after a week, unread ones stay',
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
    name: 'a full inbox gives up what was read, then what is oldest',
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

test.each(stories)('$name', async ({ steps, banners, inbox }) => {
  let agent = await startAgent();
  for (const [at, act] of steps) {
    vi.advanceTimersByTime(START + at - Date.now());
    const result = await act(agent);
    if (typeof result === 'object' && result !== null) agent = result as Agent;
  }
  expect(agent.banners()).toEqual(banners);
  expect(agent.getInbox().map((e) => (e.readAtMs === null ? e.title : `✓ ${e.title}`))).toEqual(inbox);
  expect(new Set(agent.getInbox().map((entry) => entry.id)).size).toBe(inbox.length);
});

test('a condition that lasted for days tells so in its entries, counted from its beginning', async () => {
  const agent = await startAgent();
  for (let hour = 0; hour < 49; hour += 1) {
    leak(true)(agent);
    vi.advanceTimersByTime(HOUR);
  }
  leak(false)(agent);
  const bodies = agent.getInbox().map((entry) => entry.body);
  const restated =
    'Something. This lasted 49 hr and has since been fixed, but anything due to record in that time may not have run.';
  expect(bodies).toEqual([restated, restated, restated]);
});

test('a quit delivers what still waits for company', async () => {
  const agent = await startAgent();
  agent.notifyRecordingCutShort({ recordingId: '1', title: 'News', capturedSec: 60, code: 'AGENT_SHUTDOWN' });
  agent.notifyRecordingFailed({ recordingId: '2', title: 'Film', code: 'AGENT_SHUTDOWN' });
  expect(agent.banners()).toEqual([]);
  agent.flushNotifications();
  expect(agent.banners()).toEqual(['Recording cut short: “News”', 'Recording failed: “Film”']);
  expect((await agent.restart()).unreadAlertCount()).toBe(2);
});

test('without a notification service alerts are filed as such, and the test says so', async () => {
  const agent = await startAgent();
  agent.desktop.notificationsSupported = false;
  expect(agent.fire('missed', note('a'))).toBe(false);
  expect(agent.getInbox()).toMatchObject([{ title: 'a', delivery: 'unsupported' }]);
  expect(agent.sendTestNotification()).toEqual({
    ok: false,
    reason: 'This OS build has no notification support',
  });
  expect(agent.opened).toEqual(['balloon: KORVA notifications are working']);
  expect(agent.getNotifierState()).toMatchObject({ supported: false, neverSupported: 1, unreadCount: 1 });
});

test('a desktop that refuses a banner costs neither the alert nor the agent', async () => {
  const agent = await startAgent();
  agent.desktop.notifications.show = () => {
    throw new Error('the bus is gone');
  };
  expect(agent.fire('missed', note('a'))).toBe(false);
  expect(agent.unreadAlertCount()).toBe(1);
  expect(agent.sendTestNotification()).toEqual({ ok: false, reason: 'the bus is gone' });
});

test.each([
  { platform: 'linux', body: 'Free some space. Click this to choose another drive.' },
  { platform: 'darwin', body: 'Free some space' },
])('on $platform a click does what the banner promises', async ({ platform, body }) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform as NodeJS.Platform);
  const agent = await startAgent();
  agent.fire('signInRequired', { title: 'a', body: 'Signed out!', actions: ['signin', 'details'] });
  agent.fire('diskCritical', { title: 'b', body: 'Free some space', actions: ['drive', 'dashboard'] });
  const [signedOut, diskFull] = agent.desktop.notificationsShown;
  signedOut?.onClick?.();
  diskFull?.onClick?.(); // this agent has no way to choose a drive: its details window opens
  diskFull?.onButton?.(1);
  expect(diskFull?.body).toBe(body);
  expect(diskFull?.buttons).toEqual(
    platform === 'darwin' ? ['Choose Another Drive', 'Open Dashboard'] : undefined,
  );
  expect(agent.opened).toEqual([platform === 'darwin' ? 'details' : 'signin', 'details', 'dashboard']);
});

test('of a damaged state file the sound parts are kept', async () => {
  const desktop = createFakeShell();
  const entry = { id: '1', category: 'missed', title: 'kept', body: 'b', atMs: START, delivery: 'lost' };
  const state = {
    inbox: [entry, { ...entry, category: 'constructor' }, null, { id: 2 }],
    events: [1],
    history: 'x',
  };
  writeFileSync(join(desktop.lifecycle.userDataDir, 'notify-state.json'), JSON.stringify(state));
  const agent = await startAgent(desktop);
  expect(agent.getInbox()).toMatchObject([{ title: 'kept', readAtMs: null, delivery: 'shown' }]);
  expect(agent.fireOnce('missed', '0', note('a'))).toBe(true);
  writeFileSync(join(desktop.lifecycle.userDataDir, 'notify-state.json'), '{"inbox": [');
  expect((await agent.restart()).getInbox()).toEqual([]);
});
