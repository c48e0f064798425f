/** Tests the push of the tuner maker's guide to the backend, over simulated hours and days. */
import { gzipSync } from 'node:zlib';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { GuideHost } from '../../household/guideHost.js';
import { startGuideHost, xmltv } from '../../household/guideHost.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

const HOUR_MS = 3_600_000;
const MINUTE_MS = 60_000;
const FETCH = 'GET /api/xmltv';
const POST = 'POST /api/epg/agent-guide';

let home: Household;
let host: GuideHost;
let push: typeof import('../../src/services/guide/hdhrGuidePush.js');

beforeAll(async () => {
  host = await startGuideHost();
  // The module under test is imported dynamically at the end of this hook, so that it loads with
  // this variable already set. A static import would be evaluated before the hook runs.
  process.env.TREVIK_GUIDE_HOST = host.host;
  home = await startHousehold({ tuners: 2 });
  // One test moves the clock 30 days ahead, which is 720 hours. A token life of 1000 hours keeps
  // expiry out of these tests.
  home.backend.session.accessTokenLifeMs = 1000 * HOUR_MS;
  host.boxes.push(home.box);
  push = await import('../../src/services/guide/hdhrGuidePush.js');
});
beforeEach(async () => {
  // Just the date and the timeouts are simulated. Sockets keep working in real time, so requests
  // can complete while the simulated clock stands still.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  await signIn('alice');
  // Discards the requests of earlier tests, so that the counts of each test start from zero.
  traffic();
});
afterEach(() => {
  push.stopHdhrGuidePush();
  vi.useRealTimers();
  // Both hosts live as long as the file, so a fault that a failed test left behind would disturb
  // the next one.
  for (const router of [host, home.backend]) for (const route of [FETCH, POST]) router.setFault(route, null);
});
afterAll(() => Promise.all([home.close(), host.close()]));

async function signIn(account: string): Promise<void> {
  const { shell } = await import('../../src/shell/index.js');
  home.backend.session.account = account;
  await home.backend.session.signIn(shell().keychain);
}

/**
 * Holds the totals at the last call of `traffic()`. The hosts return all requests since they
 * started, and the difference gives the new ones.
 */
let seen = { fetches: 0, posts: 0 };

/** Returns what the guide host and the backend received since the last call. */
function traffic() {
  const fetches = host.received(FETCH);
  const allPosts = home.backend.received(POST);
  const posts = allPosts.slice(seen.posts);
  const newFetches = fetches.length - seen.fetches;
  seen = { fetches: fetches.length, posts: allPosts.length };
  // `channels` has one entry per post, the size of its guide, so [20, 20, 5] means three requests.
  // A post without an error adds nothing to `errors`.
  return {
    fetches: newFetches,
    channels: posts.map(({ body }) => (Array.isArray(body.guide) ? body.guide.length : null)),
    accounts: new Set(posts.map(({ account }) => account)),
    errors: posts.flatMap(({ body }) => body.error ?? []),
  };
}

/** Advances the clock to the next push and waits until it has ended. Returns the hours until that push. */
async function nextAttempt(): Promise<number> {
  const { nextRunAt } = push.getGuidePushState();
  // Without a scheduled push the wait becomes NaN, which matches none of the expected hours.
  const waitMs = (nextRunAt ?? Number.NaN) - Date.now();
  vi.advanceTimersByTime(waitMs);
  // A new time for the next run is the sign that the attempt is over, whether it succeeded or
  // failed.
  await until(() => push.getGuidePushState().nextRunAt !== nextRunAt);
  return waitMs / HOUR_MS;
}

test('waits 20 to 28 hours after a success, and 1 hour after a failure, growing to 6 hours', () => {
  // These are the two ends of what `Math.random` can return. The 8 hours of spread are 28,800,000
  // ms; times the larger value that is 28,799,999.997, so the longest wait in whole milliseconds
  // is 1 ms short of 28 hours.
  const [least, most] = [() => 0, () => 0.999_999_999_9];
  expect([push.nextSuccessDelayMs(least), push.nextSuccessDelayMs(most)]).toEqual([
    20 * HOUR_MS,
    28 * HOUR_MS - 1,
  ]);
  // The wait doubles from 1 to 2 to 4 hours; the next step would be 8 and is capped at 6.
  expect([1, 2, 3, 4, 5].map((failures) => push.retryDelayMs(failures) / HOUR_MS)).toEqual([1, 2, 4, 6, 6]);
  const now = 1_800_000_000_000;
  const first = (hoursAgo: number, random: () => number) =>
    push.initialDelayMs(now, now - hoursAgo * HOUR_MS, random);
  expect(push.initialDelayMs(now, null)).toBe(MINUTE_MS);
  // After 20 hours a push is due whatever the random value is, so 21 hours give the minimum of a
  // minute. At 19.999 hours just 3.6 s would remain, which is raised to a minute as well.
  expect([first(21, most), first(19.999, least)]).toEqual([MINUTE_MS, MINUTE_MS]);
  // A success 99 hours in the future counts as one that has just happened. Otherwise the time that
  // has passed is subtracted: 20 - 5 = 15 and 28 - 5 = 23 hours.
  expect([first(-99, least), first(5, least), first(5, most)]).toEqual([
    20 * HOUR_MS,
    15 * HOUR_MS,
    23 * HOUR_MS - 1,
  ]);
});

test('posts a guide of 45 channels in three requests, and only once a day even if the agent restarts', async () => {
  // The list stays in place for the later tests, one of which again expects posts of 20, 20 and 5
  // channels.
  home.box.channels = Array.from({ length: 45 }, (_, index) => ({
    number: `${index + 2}.1`,
    name: `Station ${index}`,
    programme: 'sd',
    frequencyHz: 473_000_000,
  }));
  push.startHdhrGuidePush();
  expect(await nextAttempt()).toBe(1 / 60);
  expect(traffic()).toMatchObject({ fetches: 1, channels: [20, 20, 5], errors: [] });
  expect(push.getGuidePushState()).toMatchObject({ lastChannels: 45, lastSkipReason: null });
  // Ten restarts of 1.9 hours add up to 19 hours, just less than the shortest wait of 20, so none
  // of them may cause a fetch.
  for (let restart = 0; restart < 10; restart++) {
    push.stopHdhrGuidePush();
    push.startHdhrGuidePush();
    vi.advanceTimersByTime(1.9 * HOUR_MS);
  }
  expect(traffic().fetches).toBe(0);
  await nextAttempt();
  expect(traffic()).toMatchObject({ fetches: 1, channels: [20, 20, 5] });
});

test('pushes the whole guide again a minute after another account signs in, even during a push', async () => {
  push.startHdhrGuidePush();
  await push.guidePushSignedIn(); // the same account: nothing to do
  expect(await nextAttempt()).toBeGreaterThan(19);
  traffic();

  await signIn('bob');
  await push.guidePushSignedIn();
  expect(push.getGuidePushState().lastSuccessAt).toBeNull();
  // The delay keeps the first post open long enough for another account to sign in during the
  // push.
  home.backend.setFault(POST, { delayMs: 200 });
  // Not awaited yet: the sign-in below has to happen while this attempt is running.
  const attempt = nextAttempt();
  await until(() => home.backend.received(POST).length > seen.posts);
  await signIn('carol');
  await push.guidePushSignedIn();
  expect(await attempt).toBe(1 / 60);
  // The push began for one account and ended for the other. It therefore does not count as a
  // success, and the whole guide follows a minute later for the new account alone.
  expect(traffic().accounts).toEqual(new Set(['bob', 'carol']));
  expect(push.getGuidePushState().lastSuccessAt).toBeNull();
  home.backend.setFault(POST, null);
  expect(await nextAttempt()).toBe(1 / 60);
  expect(traffic()).toMatchObject({ channels: [20, 20, 5], accounts: new Set(['carol']) });
  expect(await nextAttempt()).toBeGreaterThan(19);
});

test('pushes the guide a minute after the start when another account has signed in since the last push', async () => {
  push.startHdhrGuidePush();
  await nextAttempt();
  push.stopHdhrGuidePush();
  await signIn('dave');
  push.startHdhrGuidePush();
  // The start notices the other account asynchronously and then forgets the last success. Reading
  // the schedule earlier could return the wait for the old account.
  await until(() => push.getGuidePushState().lastSuccessAt === null);
  traffic();
  expect(await nextAttempt()).toBe(1 / 60);
  expect(traffic().accounts).toEqual(new Set(['dave']));
});

test('does not post a guide that ends in the middle, and fetches it again after an hour', async () => {
  await signIn('erin');
  push.startHdhrGuidePush();
  // An account that has not been used before makes a push due in a minute, whatever success the
  // previous test left behind. The tests below begin in the same way.
  await push.guidePushSignedIn();
  // Cuts off the last 5000 characters, and with them the end of the document. The failure is
  // reported in a post with an empty guide, hence the single 0 in `channels`.
  host.setFault(FETCH, { body: xmltv(home.box.channels, Date.now() / 1000).slice(0, -5000) });
  await nextAttempt();
  expect(traffic()).toMatchObject({
    channels: [0],
    errors: ['guide fetch failed: the guide is incomplete'],
  });
  host.setFault(FETCH, null);
  expect(await nextAttempt()).toBe(1);
  expect(push.getGuidePushState().lastSkipReason).toBeNull();
});

test('does not read a guide that is far too large', async () => {
  await signIn('frank');
  push.startHdhrGuidePush();
  await push.guidePushSignedIn();
  // 33 MiB of zeros shrink to a small body, so the limit of 32 MiB (33,554,432 bytes) must apply
  // to the unpacked size.
  const body = gzipSync(Buffer.alloc(33 * 1024 * 1024));
  host.setFault(FETCH, { headers: { 'content-encoding': 'gzip' }, body });
  await nextAttempt();
  expect(traffic().errors).toEqual(['guide fetch failed: maxContentLength size of 33554432 exceeded']);
});

test('pushes the next guide a day after a clock that was weeks ahead has been set back', async () => {
  const rightTime = Date.now();
  // The push below records its success under this wrong time, 30 days ahead of the right one.
  vi.setSystemTime(rightTime + 30 * 24 * HOUR_MS);
  await signIn('grace');
  push.startHdhrGuidePush();
  await push.guidePushSignedIn();
  await nextAttempt();
  vi.setSystemTime(rightTime);
  vi.advanceTimersByTime(5000); // the clock is checked in this interval
  push.stopHdhrGuidePush();
  vi.advanceTimersByTime(15 * HOUR_MS);
  push.startHdhrGuidePush(); // the time while the computer was off counts
  const hours = await nextAttempt();
  // After 15 of the 20 to 28 hours, between 5 and 13 remain.
  expect([hours >= 5, hours < 13]).toEqual([true, true]);
});

test('fetches no guide for a new device without channels, and fetches it a minute after it has some', async () => {
  const { getCachedLineup, setCachedLineup } = await import('../../src/services/tuners/deviceCache.js');
  const lineup = getCachedLineup();
  await signIn('heidi');
  push.startHdhrGuidePush();
  await push.guidePushSignedIn();
  // An empty lineup ends the attempt without a fetch and without an error report, so it is not
  // treated as a failed fetch.
  setCachedLineup([]);
  await nextAttempt();
  expect(traffic()).toMatchObject({ fetches: 0, errors: [] });
  setCachedLineup(lineup);
  expect(await nextAttempt()).toBeLessThanOrEqual(1 / 60);
  expect(traffic().fetches).toBe(1);
});

test('pushes the guide a minute after the tuner lists other channels, also when that was while the agent was off', async () => {
  const { getCachedLineup, setCachedLineup } = await import('../../src/services/tuners/deviceCache.js');
  const lineup = getCachedLineup();
  const [first, ...others] = lineup;
  await signIn('ivan');
  push.startHdhrGuidePush();
  await push.guidePushSignedIn();
  await nextAttempt();
  vi.advanceTimersByTime(HOUR_MS);
  setCachedLineup(lineup.map((row) => ({ ...row, SignalStrength: 50 }))); // read again, with another signal
  // One hour of at least 20 has passed, so about 19 remain. A changed signal value must not count
  // as a changed lineup, which would bring the push forward to a minute.
  expect(await nextAttempt()).toBeGreaterThan(18);
  setCachedLineup(others);
  expect(await nextAttempt()).toBe(1 / 60);
  push.stopHdhrGuidePush();
  // The new name is set while the push is stopped, so the start has to compare the lineup with the
  // one of the last push.
  setCachedLineup(first ? [{ ...first, GuideName: 'NEW' }, ...others] : []);
  push.startHdhrGuidePush();
  expect(await nextAttempt()).toBe(1 / 60);
  // The changed lineup is remembered after its push; otherwise a push would follow every minute.
  expect(await nextAttempt()).toBeGreaterThan(19);
  setCachedLineup(lineup);
});

test('retries once with a fresh DeviceAuth when the guide host refuses it, and never logs or reports it', async () => {
  const printed = (['log', 'warn', 'error'] as const).map((name) => vi.spyOn(console, name));
  await signIn('bob');
  push.startHdhrGuidePush();
  await push.guidePushSignedIn();
  const { deviceAuth } = home.box;
  // The first refusal also replaces the device's value, so the refresh finds a new one and the
  // retry is refused too: two fetches. At the next attempt the refresh finds the value that was
  // just used, so there is no retry. The body echoes the old value, to check that error texts do
  // not carry it into the log.
  host.route(
    FETCH,
    () => {
      home.box.deviceAuth = 'household-auth-2';
      return { status: 403, body: `unknown: ${deviceAuth}` };
    },
    { open: true },
  );
  await nextAttempt();
  const { fetches, errors } = traffic();
  expect(fetches).toBe(2);
  expect(errors).toEqual([
    'guide fetch failed: Request failed with status code 403 after DeviceAuth refresh',
  ]);
  expect(await nextAttempt()).toBe(1);
  expect(traffic()).toMatchObject({
    fetches: 1,
    errors: [expect.stringContaining('(DeviceAuth is current — not a rotation)')],
  });
  host.setFault(FETCH, { status: 500 });
  // These 2 hours follow the second refusal. The error 500 then gets a single fetch, because a
  // fresh DeviceAuth is tried for refusals alone.
  expect(await nextAttempt()).toBe(2);
  expect(traffic().fetches).toBe(1);
  expect(JSON.stringify(printed.map((spy) => spy.mock.calls))).not.toContain('household-auth');
});
