/** Tests the warnings about recordings that will not work. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ScheduleRow } from '../../household/backend/schedules.js';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';

/** Runs during each wait of the tested code, which does not really wait. */
const meanwhile = vi.hoisted(() => ({ run: async () => {} }));
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<typeof import('node:timers/promises')>()),
  setTimeout: () => meanwhile.run(),
}));

let home: Household;
let scheduler: typeof import('../../src/services/recording/scheduler.js');
let streamer: typeof import('../../src/services/live/streamer.js');
let preFlight: typeof import('../../src/services/recording/preFlight.js');
let inbox: typeof import('../../src/services/notifications/inbox.js');
beforeEach(async () => {
  home = await startHousehold({ tuners: 3 });
  scheduler = await import('../../src/services/recording/scheduler.js');
  streamer = await import('../../src/services/live/streamer.js');
  preFlight = await import('../../src/services/recording/preFlight.js');
  inbox = await import('../../src/services/notifications/inbox.js');
});
afterEach(() => home.close());

const check = (row: Partial<ScheduleRow>) =>
  preFlight.runPreFlight(scheduler.normalizeSchedule(home.backend.schedules.add(300, 900, row)));
const warned = () =>
  home.backend.received('POST /api/recordings/preflight-warn').map(({ body }) => body.error_code);

test('reports an unreachable tuner until the check of a recording that needs a tuner succeeds', async () => {
  const playlist = { source_type: 'playlist', stream_url: 'https://tv.example/live.m3u8' };
  await home.box.powerOff();
  await check({});
  expect(warned()).toEqual(['DEVICE_UNREACHABLE']);
  await check(playlist);
  await home.box.powerOn();
  expect(inbox.getInbox()).toMatchObject([
    { title: 'KORVA can’t find your HDHomeRun tuner', readAtMs: null },
  ]);
  await check({});
  expect(warned()).toHaveLength(1);
  expect(inbox.unreadAlertCount()).toBe(0);
});

test('warns of nothing when another agent of the household records, also if this one finds no tuner device', async () => {
  const { applyClaimResponse } = await import('../../src/services/recording/deviceClaim.js');
  const { setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  applyClaimResponse([{ hdhomerunId: home.box.deviceId, granted: false }], false);
  await home.box.powerOff();
  await check({});
  await check({ source_type: 'playlist' });
  setCachedDevices([]);
  await check({});
  const { findProgramme } = await import('../../src/services/recording/programmes.js');
  const { id } = home.backend.schedules.add(-60, 900);
  scheduler.startScheduler();
  await vi.waitFor(() => expect(findProgramme(id)?.problem).toBe('DEVICE_UNREACHABLE'));
  expect([warned(), inbox.getInbox()]).toEqual([[], []]);
});

test('does not report a problem that disappears within a minute', async () => {
  await home.box.powerOff();
  meanwhile.run = () => home.box.powerOn();
  await check({});
  expect([warned(), inbox.getInbox()]).toEqual([[], []]);
});

test.each([
  ['CHANNEL_UNAVAILABLE', { channel_number: '99.1' }],
  ['NO_STREAM_URL', { source_type: 'playlist' }],
  ['DRM_UNSUPPORTED', { source_type: 'playlist', drm: true }],
])('warns with %s before a recording with %j', async (code, row) => {
  await check(row);
  expect(warned()).toEqual([code]);
});

test('withdraws the alert about a missing channel when the programme is recorded after a channel scan', async () => {
  const { startNotificationWiring } = await import('../../src/services/recording/notifyWiring.js');
  startNotificationWiring();
  const row = { id: 'film', channel_number: '2.7' };
  await check(row);
  expect(inbox.getInbox()).toMatchObject([{ title: 'Channel 2.7 isn’t available' }]);
  home.box.channels = home.box.channels.map((channel) => ({ ...channel, number: '2.7' }));
  await home.record(row);
  await vi.waitFor(() => expect(inbox.getInbox()).toEqual([]));
});

test('counts a tuner that this agent uses for live TV as free, but not those of a second device', async () => {
  const { getCachedDevices, setCachedDevices } = await import('../../src/services/tuners/deviceCache.js');
  setCachedDevices([...getCachedDevices(), { ip: '127.0.0.99', DeviceID: 'SECOND', TunerCount: 2 }]);
  for (const tuner of [0, 1, 2]) home.box.occupy(tuner, '7.1');
  const { isTunerAvailable } = await import('../../src/services/tuners/deviceClient.js');
  await vi.waitFor(async () => expect(await isTunerAvailable()).toBe(false));
  await check({});
  await streamer.startStream('7.1', home.box.ip, '480p', true, undefined, { deviceBusy: new Set() });
  await check({});
  streamer.stopAllStreams();
  expect(warned()).toEqual(['NO_TUNER_AVAILABLE']);
});

test('warns of busy tuners only if other recordings use them and do not end in time', async () => {
  const { isTunerAvailable } = await import('../../src/services/tuners/deviceClient.js');
  for (const title of ['One', 'Two', 'Three']) await home.record({ title }, 3000);
  await vi.waitFor(async () => expect(await isTunerAvailable()).toBe(false));
  await check({});
  expect(warned()).toEqual(['NO_TUNER_AVAILABLE']);
  await check({ id: home.backend.schedules.rows[0]?.id }); // the second check may come after the recording's start
  expect(warned()).toHaveLength(1);
  await home.freeTuners();
  for (const title of ['One', 'Two', 'Three']) await home.record({ title }, 320);
  await vi.waitFor(async () => expect(await isTunerAvailable()).toBe(false));
  await check({});
  expect(warned()).toHaveLength(1);
});
