/** Captures from a simulated tuner box by the real ffmpeg. */
import { existsSync, readlinkSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Household } from './household.js';
import { files, probe, recordingsDir, startHousehold } from './household.js';

const MIB = 1_048_576;
const TODAY = /\d{4}-\d\d-\d\d/;

process.setMaxListeners(0); // each test is a new run of the agent in this process
let home: Household;
beforeEach(async () => {
  vi.resetModules();
  home = await startHousehold();
});
afterEach(() => home.close());

const soon = { timeout: 20_000, interval: 20 };
const begun = () => [...home.backend.schedules.begun.keys()];
const row = (recordingId: string) => home.backend.recordings.rows.get(recordingId);
const ends = () =>
  ['complete', 'fail'].flatMap((end) => home.backend.received(`POST /api/recordings/${end}`));

/** A capture that has written enough to be worth keeping. */
async function watchable(title = 'Evening News') {
  return vi.waitFor(() => {
    const recording = home.recorder.getActiveRecordings().find((active) => active.title === title);
    if (!recording || statSync(recording.filePath).size < MIB) throw new Error('not yet');
    return recording;
  }, soon);
}

async function tunersOfRecordings(): Promise<number> {
  const { tunerUses } = await import('../../src/services/tuners/tunerUse.js');
  return tunerUses('recording').length;
}

test('a programme on the schedule becomes a file, and the backend hears of its start and its end', async () => {
  const options = { save_season: 2, save_episode: 5, save_folder: 'For Ann' };
  const schedule = home.backend.schedules.add(3, 14, { channel_number: '2.1', start_padding_min: 1 / 60 });
  home.backend.schedules.startOptions.set(schedule.id, options);
  home.box.faults.lineupFailures = 9; // the pre-flight fails, and only advises
  home.scheduler.startScheduler();
  await vi.waitFor(() => expect(home.outcomes).toHaveLength(1), soon);

  const [id = ''] = begun();
  const [name = ''] = files();
  const path = join(recordingsDir(), name);
  expect(name.replace(TODAY, 'DAY')).toBe('For Ann/DAY - Evening News - S02E05.ts');
  expect(readlinkSync(join(recordingsDir(), `${id}.ts`))).toBe(path);
  const { codecs, seconds } = probe(path);
  expect(codecs).toEqual(['mpeg2video', 'ac3']);
  expect(Math.abs(seconds - 12)).toBeLessThan(2);
  expect(home.outcomes).toMatchObject([{ result: 'completed', recordingId: id, scheduleId: schedule.id }]);
  expect(row(id)).toMatchObject({ status: 'completed', report: { file_path: path, duration_sec: 12 } });
  expect(ends()).toHaveLength(1);
  expect(home.notes.notedCaptures().size).toBe(0);
});

test('starts in one second share the tuners, never a file; a playlist channel needs none', async () => {
  const playlist = { source_type: 'playlist', stream_url: `http://${home.box.ip}:5004/tuner2/v2.1` };
  await Promise.all([home.record(), home.record(), home.record(), home.record(playlist)]);
  const captures = home.recorder.getActiveRecordings();
  expect(new Set(captures.map(({ filePath }) => filePath)).size).toBe(3);
  expect(home.outcomes).toMatchObject([{ result: 'prevented', code: 'NO_TUNER_AVAILABLE' }]);
  await vi.waitFor(() => expect(home.box.busyTuners()).toEqual([0, 1, 2]), soon);
  expect(await tunersOfRecordings()).toBe(2);
  expect(home.box.log.filter(({ kind }) => kind === 'refuse')).toEqual([]);
});

test('a recording outranks a live stream, and never another recording', async () => {
  const { streamer, box } = home;
  await home.record();
  streamer.startStream('7.1', box.ip, '480p', true, undefined, { deviceBusy: new Set() });
  await home.record();
  expect(streamer.isStreamActive('7.1')).toBe(false);
  expect(home.recorder.getActiveRecordings()).toHaveLength(2);
  await home.record();
  expect(home.outcomes).toMatchObject([{ result: 'prevented' }]);
});

test('a live stream gives way also where another program at home took the rest of the device', async () => {
  const { streamer, box } = home;
  for (const tuner of [0, 1]) box.occupy(tuner, '5.1');
  const watch = () => streamer.startStream('7.1', box.ip, '480p', true, undefined, { deviceBusy: null });
  watch();
  await vi.waitFor(() => expect(box.busyTuners()).toEqual([0, 1, 2]), soon);
  await home.record();
  await vi.waitFor(() => expect(streamer.isStreamActive('7.1')).toBe(false), soon);
  expect(watch).toThrow('All tuners in use'); // its player asks again at once
  await watchable();
});

test('a capture is reported once, on whatever roads it ends; what there is of it plays', async () => {
  await Promise.all([home.record({ title: 'Killed' }), home.record({ title: 'Stopped' })]);
  const killed = await watchable('Killed');
  const stopped = await watchable('Stopped');
  const { abortForDiskSpace, salvageForShutdown, stopRecording } = home.recorder;
  killed.process.kill('SIGKILL');
  stopped.process.kill('SIGKILL');
  await new Promise((resolve) => stopped.process.once('exit', resolve));
  for (const end of [stopRecording, salvageForShutdown, stopRecording]) void end(stopped.recordingId);
  void abortForDiskSpace(stopped.recordingId, 1);
  await vi.waitFor(() => expect(home.outcomes).toHaveLength(2), soon);
  await home.close();

  const codes = Object.fromEntries(home.outcomes.map(({ title, result, code }) => [title, [result, code]]));
  expect(codes).toEqual({ Killed: ['partial', 'FFMPEG_EXIT'], Stopped: ['partial', 'STOPPED_EARLY'] });
  expect(ends()).toHaveLength(2);
  for (const { recordingId, filePath } of [killed, stopped]) {
    expect(row(recordingId)?.status).toBe('partial');
    expect(probe(filePath).seconds).toBeGreaterThan(0);
  }
});

test('a capture that the computer slept through is not whole', async () => {
  const { noteResume, noteSuspend } = await import('../../src/services/core/sleepJournal.js');
  await home.record();
  const { recordingId } = await watchable();
  vi.useFakeTimers({ toFake: ['Date'] });
  noteSuspend();
  vi.setSystemTime(Date.now() + 280_000);
  noteResume();
  await home.recorder.stopRecording(recordingId);
  vi.useRealTimers();
  expect(home.outcomes).toMatchObject([{ result: 'partial', code: 'STOPPED_EARLY' }]);
  expect(row(recordingId)?.report?.duration_sec).toBeLessThan(100);
});

test.each([
  ['a tuner that was free a moment ago', 1],
  ['the last tuner, which is just being let go', 3],
])('%s', async (_, taken) => {
  const { box } = home;
  const giveBack = Array.from({ length: taken }, (_, tuner) => box.occupy(tuner, '7.1'));
  const { getTunerStatuses } = await import('../../src/services/tuners/deviceClient.js');
  if (taken === 3) {
    await vi.waitFor(async () => {
      expect((await getTunerStatuses()).every(({ recording }) => recording)).toBe(true);
    }, soon);
  }
  await home.record();
  await vi.waitFor(() => expect(box.log.some(({ kind }) => kind === 'refuse')).toBe(true), soon);
  if (taken === 3) giveBack[2]?.();
  await watchable();
  expect(box.busyTuners()).toContain(2);
});

test('a start that fails half-way leaves no tuner taken and no row open', async () => {
  writeFileSync(join(recordingsDir(), 'Evening News'), 'in the way');
  await expect(home.record()).rejects.toThrow('EEXIST');
  expect(await tunersOfRecordings()).toBe(0);
  expect(home.outcomes).toMatchObject([{ result: 'failed', code: 'SPAWN_FAILED' }]);
  expect(begun().map((id) => row(id)?.status)).toEqual(['failed']);
});

test('a programme of another agent is left to it, without a word to the backend', async () => {
  home.claims.applyClaimResponse([{ hdhomerunId: home.box.deviceId, granted: false }], false);
  await home.record();
  expect([begun(), ends(), home.outcomes]).toEqual([[], [], []]);
  const [schedule] = home.backend.schedules.rows;
  expect(home.recorder.wasLeftToAnotherAgent(schedule?.id ?? '')).toBe(true);
});

test('overtime moves the deadline, up to its cap; a capture without a picture leaves nothing behind', async () => {
  await home.record();
  const [recording] = home.recorder.getActiveRecordings();
  if (!recording) throw new Error('nothing records');
  const { scheduleId, recordingId, deadlineAt, scheduleEndMs, filePath } = recording;
  const extendTo = (minutes: number) =>
    home.recorder.updateRecordingDeadline(scheduleId, scheduleEndMs + minutes * 60_000);
  const moved = [-10, Number.NaN, 30, 30, 180, 240].map((minutes) => [
    extendTo(minutes),
    (recording.deadlineAt - deadlineAt) / 60_000,
  ]);
  expect(moved).toEqual([
    [false, 0],
    [false, 0],
    [true, 30],
    [false, 30],
    [true, 130],
    [false, 130],
  ]);
  const noted = home.notes.notedCaptures().get(recordingId);
  expect(noted?.endMs).toBe(recording.scheduleEndMs); // by it a crash would be judged
  await home.recorder.stopRecording(recordingId);
  expect(row(recordingId)?.status).toBe('failed');
  expect(existsSync(filePath)).toBe(false);
});
