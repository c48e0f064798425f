/** Tests which signal values the backend receives from a simulated household. */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

const ROUTE = 'POST /system/tuner-signals';

let home: Household;
let poller: typeof import('../../src/services/guide/signalPoller.js');

beforeAll(async () => {
  home = await startHousehold({ tuners: 2 });
  poller = await import('../../src/services/guide/signalPoller.js');
});
afterEach(() => {
  // Runs before the real timers return, because the simulated `clearInterval` has to remove an
  // interval that the simulated `setInterval` made.
  poller.stopSignalPoller();
  vi.useRealTimers();
});
afterAll(() => home.close());

const posts = () => home.backend.received(ROUTE).map(({ body }) => body);

/** Advances the clock in steps of 10 s until the backend has received another post, and returns its body. */
async function nextPost() {
  const before = posts().length;
  // Each check fires the poller's simulated interval, while the requests themselves need real time
  // between the checks.
  await until(() => {
    vi.advanceTimersByTime(10_000);
    return posts().length > before;
  });
  return posts()[before];
}

test('posts the signal of tuners in use, nothing while all are idle, and new values after a failed post', async () => {
  // The date stays real, so two samples taken one after the other carry different times.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  poller.startSignalPoller();
  // Lets a status read pass while both tuners are idle. The first post must then contain just the
  // tuner that is occupied afterwards.
  await until(() => home.box.log.some(({ path }) => path === '/status.json'));
  const release = home.box.occupy(1, '5.1');
  const row = {
    hdhomerunId: home.box.deviceId,
    tunerIndex: 1,
    channelVct: '5.1',
    channelName: 'LAKE',
    isRecording: false,
    signalStrengthPct: 92,
    signalQualityPct: 88,
    symbolQualityPct: 100,
    frequencyHz: 509_000_000,
    targetIp: '192.168.1.77',
    networkRateBps: 5_000_000,
    sampledAt: expect.any(String),
  };
  expect(await nextPost()).toEqual({ signals: [row] });
  // The backend still records a request that it answers with 500, so `nextPost` can return the
  // refused body.
  home.backend.setFault(ROUTE, { status: 500 });
  const refused = await nextPost();
  home.backend.setFault(ROUTE, null);
  // The post after the failure has to carry a new sample instead of sending the refused one again.
  const next = await nextPost();
  expect(next).toEqual({ signals: [row] });
  expect(next).not.toEqual(refused); // `sampledAt` differs
  release();
});
