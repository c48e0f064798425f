/*
 * Sends start and stop commands for recordings through the tunnel and follows them through the
 * recorder, the scheduler and the tuner search to the outcomes that the backend receives. Each
 * test gets a new household with two tuners, and the service modules with state are imported only
 * after it has started. Where the scheduler takes part, the tests wait for its first poll before
 * they send a command, and then call further polls themselves instead of waiting for them. The
 * last test needs no tunnel: it calculates lengths from a fixed time.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { instantDurationMs, instantSchedule } from '../../src/services/link/tunnel/recordingCommands.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

let home: Household;

beforeEach(async () => {
  home = await startHousehold({ tuners: 2 });
});
afterEach(() => home.close());

test('starts and stops a recording by commands of the backend, but not of a relay', async () => {
  const backend = await home.connectTunnel();
  const relay = await home.attachRelay();
  const schedule = home.backend.schedules.add(-60, 600, { channel_number: '2.1' });
  relay.send({ type: 'recording:start', schedule });
  // A bufferedAmount of zero means that the relay's socket has handed over its queued bytes, so
  // the command is no longer waiting on the sending side.
  await until(() => relay.socket.bufferedAmount === 0);
  expect(home.backend.schedules.begun.size).toBe(0);

  // The first two starts differ from the valid one in a single field each: one is marked as
  // protected, the other has no channel. The recording that appears must be the one on channel
  // 2.1.
  backend.send({ type: 'recording:start', schedule: { ...schedule, drm: true } });
  backend.send({ type: 'recording:start', schedule: { ...schedule, channel_number: null } });
  backend.send({ type: 'recording:start', schedule });
  const { getActiveRecordings } = await import('../../src/services/recording/recorder.js');
  const recording = await until(() => getActiveRecordings()[0]);
  expect(recording).toMatchObject({ scheduleId: schedule.id, channelNumber: '2.1' });
  expect(Math.abs(recording.deadlineAt - Date.parse(schedule.end_time))).toBeLessThan(1000);

  // A stop without a recordingId names no recording. The one after it does, and a single outcome
  // is expected.
  backend.send({ type: 'recording:stop' });
  backend.send({ type: 'recording:stop', recordingId: recording.recordingId });
  await until(() => home.outcomes.length === 1);
  expect(home.backend.schedules.begun.size).toBe(1);
});

test('an instant recording without a free tuner is reported and starts later, also if the backend does not list it', async () => {
  const scheduler = await import('../../src/services/recording/scheduler.js');
  const recorder = await import('../../src/services/recording/recorder.js');
  const { findProgramme } = await import('../../src/services/recording/programmes.js');
  const backend = await home.connectTunnel();
  const schedule = home.backend.schedules.add(-60, 600, { channel_number: '2.1', end_time: undefined });
  // With an empty list from the backend, the later start can only come from what the recorder
  // itself has kept of the command.
  home.backend.route('GET /api/recordings/pending', () => ({ body: { schedules: [] } }));
  scheduler.startScheduler();
  await until(scheduler.getLastPollAt);

  // Two recordings of an hour take both tuners, so the instant one finds none free.
  await home.record({ channel_number: '5.1' }, 3600);
  const other = await home.record({ channel_number: '7.1' }, 3600);
  backend.send({ type: 'recording:start', schedule });
  await until(() => findProgramme(schedule.id)?.problem === 'NO_TUNER_AVAILABLE');
  // The failed start has to be over before the poll, or the schedule would still count as
  // starting.
  await until(() => !recorder.isStartingOrRecording(schedule.id));
  scheduler.pollScheduleNow();
  await until(() => home.outcomes.length === 1);
  expect(home.outcomes).toMatchObject([{ result: 'prevented', code: 'NO_TUNER_AVAILABLE' }]);
  // Frees one tuner. No further command or manual poll follows, so the recorder has to start the
  // waiting schedule by itself.
  await recorder.stopRecording(other);
  await until(() => recorder.getActiveRecordings().some(({ scheduleId }) => scheduleId === schedule.id));
});

test('an instant recording without a known tuner device starts a search, and begins when the device is found', async () => {
  const scheduler = await import('../../src/services/recording/scheduler.js');
  const discovery = await import('../../src/services/tuners/discovery.js');
  const { getPrimaryDevice } = await import('../../src/services/tuners/deviceClient.js');
  const { getActiveRecordings, stopRecording } = await import('../../src/services/recording/recorder.js');
  const backend = await home.connectTunnel();
  scheduler.startScheduler();
  await until(scheduler.getLastPollAt);
  const schedule = home.backend.schedules.add(-60, 600, { channel_number: '2.1' });
  backend.send({ type: 'recording:start', schedule });
  // The same schedule is recorded and stopped once first. An earlier stop by the user must not
  // block the new command for it further down.
  const { recordingId } = await until(() => getActiveRecordings()[0]);
  await stopRecording(recordingId); // the user changes their mind below
  await home.box.powerOff();
  discovery.startDiscoveryRetry((await discovery.runDiscovery()).status);
  // Makes sure that the device is really forgotten, since otherwise the second command would start
  // without any search.
  expect(getPrimaryDevice()).toBeNull();
  await home.box.powerOn();
  // From here on the backend no longer lists the schedule, so the recording below can only result
  // from the command.
  home.backend.route('GET /api/recordings/pending', () => ({ body: { schedules: [] } }));
  backend.send({ type: 'recording:start', schedule });
  await until(() => getPrimaryDevice() !== null);
  scheduler.pollScheduleNow();
  await until(() => getActiveRecordings().length === 1);
  // Ends the repeated search, so that it does not run on after the test.
  discovery.stopDiscoveryRetry();
});

test('lists a programme that the user records at once, so that a failure costs only a part of it', async () => {
  const { getUpcomingSchedules } = await import('../../src/services/recording/scheduler.js');
  const { getActiveRecordings } = await import('../../src/services/recording/recorder.js');
  const backend = await home.connectTunnel();
  const schedule = home.backend.schedules.add(60, 600, { channel_number: '2.1' });
  // Without start padding the programme has not begun yet, although its recording already runs. It
  // must stay listed as upcoming, so that it can still be started at its proper time if this
  // recording fails.
  backend.send({ type: 'recording:start', schedule: { ...schedule, start_padding_min: 0 } });
  await until(() => getActiveRecordings().length === 1);
  expect(getUpcomingSchedules()).toMatchObject([{ id: schedule.id }]);
});

test('an instant recording ends after the programme and its padding', () => {
  const now = Date.parse('2026-03-01T20:00:00Z');
  const row = { id: 's', title: 'News', channel_number: '5.1', season: 3 };
  // Uses one fixed time both for building the schedule and for measuring it, so the results are
  // exact minutes.
  const minutes = (more: object) =>
    instantDurationMs(instantSchedule({ ...row, ...more }, now), now) / 60_000;
  expect(minutes({ end_time: '2026-03-01T20:30:00Z', end_padding_min: 0 })).toBe(30);
  // The end is also read under the name endTime, and a missing end padding counts as 5 minutes: 30
  // + 5 = 35.
  expect(minutes({ endTime: '2026-03-01T20:30:00Z' })).toBe(35);
  // 19:50 plus 5 minutes is 19:55, which is already past at 20:00. The length is then raised to
  // one minute instead of being negative.
  expect(minutes({ end_time: '2026-03-01T19:50:00Z' })).toBe(1);
  // An end that cannot be read is treated like a missing one: 60 minutes, with no padding added.
  expect(minutes({ end_time: 'soon' })).toBe(60);
  expect(minutes({})).toBe(60);
  expect(instantSchedule(row, now)).toMatchObject({ startPaddingSec: 120, seasonNumber: undefined });
  // A padding of 0 is a real choice and must not be replaced by the default of 120 seconds.
  expect(instantSchedule({ ...row, start_padding_min: 0 }, now).startPaddingSec).toBe(0);
});
