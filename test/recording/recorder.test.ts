/** Tests recordings from a simulated tuner box with the real ffmpeg. */
import { once } from 'node:events';
import { existsSync, mkdirSync, readlinkSync, renameSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Household } from '../household.js';
import { startHousehold } from '../household.js';
import { AHEAD_MS, files, probe, recordingsDir, watchable } from './files.js';

const TODAY = /\d{4}-\d\d-\d\d/;

let home: Household;
let recorder: typeof import('../../src/services/recording/recorder.js');
let streamer: typeof import('../../src/services/live/streamer.js');
let records: typeof import('../../src/services/recording/programmes.js');
let claims: typeof import('../../src/services/recording/deviceClaim.js');
beforeEach(async () => {
  // The box has three tuners, of which this agent uses two at a time, no matter which. A further
  // recording comes back with an empty id.
  home = await startHousehold({ tuners: 3, ownTuners: 2 });
  home.box.faults.startDelayMs = AHEAD_MS;
  // The modules are loaded after startHousehold, so that whatever they read while loading is
  // already that of the test household.
  recorder = await import('../../src/services/recording/recorder.js');
  streamer = await import('../../src/services/live/streamer.js');
  records = await import('../../src/services/recording/programmes.js');
  claims = await import('../../src/services/recording/deviceClaim.js');
});
afterEach(() => home.close());

const begun = () => [...home.backend.schedules.begun.keys()];
const row = (recordingId: string) => home.backend.recordings.rows.get(recordingId);
/**
 * Both kinds of final report count, so a recording that was reported as complete and then as
 * failed would show up as two.
 */
const ends = () =>
  ['complete', 'fail'].flatMap((end) => home.backend.received(`POST /api/recordings/${end}`));

async function tunersOfRecordings(): Promise<number> {
  // Counts the tuners that the agent itself has noted for recordings. box.busyTuners() gives the
  // view of the device instead, which includes other programs.
  const { tunerUses } = await import('../../src/services/tuners/tunerUse.js');
  return tunerUses('recording').length;
}

test('records a scheduled programme and reports its start and its end to the backend', async () => {
  const options = { save_season: 2, save_episode: 5, save_folder: 'For Ann' };
  // The start is 3 seconds away and the padding is 1/60 of a minute, one second. So the recording
  // runs from second 2 to second 14, which makes the 12 seconds expected below.
  const schedule = home.backend.schedules.add(3, 14, { channel_number: '2.1', start_padding_min: 1 / 60 });
  home.backend.schedules.startOptions.set(schedule.id, options);
  home.box.faults.startDelayMs = 0;
  home.box.faults.lineupFailures = 9; // the pre-flight check fails, but it only warns
  (await import('../../src/services/recording/scheduler.js')).startScheduler();
  await vi.waitFor(() => expect(home.outcomes).toHaveLength(1));

  const [id = ''] = begun();
  const [name = ''] = files();
  const path = join(recordingsDir(), name);
  expect(name.replace(TODAY, 'DAY')).toBe('For Ann/DAY - Evening News - S02E05.ts');
  // The link that bears the id leads to the file by a path relative to the recordings folder.
  expect(readlinkSync(join(recordingsDir(), `${id}.ts`))).toBe(name);
  const { codecs, seconds } = probe(path);
  expect(codecs).toEqual(['mpeg2video', 'ac3']);
  expect(seconds).toBeLessThan(14);
  expect(seconds).toBeGreaterThan(6); // on a busy machine ffmpeg starts some seconds late
  expect(home.outcomes).toMatchObject([{ result: 'completed', recordingId: id, scheduleId: schedule.id }]);
  // A precision of -1 allows a difference of less than 5 seconds.
  const duration_sec = expect.closeTo(12, -1); // on a busy machine ffmpeg ends some seconds late
  expect(row(id)).toMatchObject({ status: 'completed', report: { file_path: path, duration_sec } });
  expect(ends()).toHaveLength(1);
  expect(records.allAttempts().map(({ row }) => row)).toEqual(['closed']);
});

test('completes a recording under its new path when the user renames its file and its folder meanwhile', async () => {
  const id = await home.record({ title: 'News' });
  const recording = await watchable('News');
  // After the renames the old path leads nowhere, so the recorder must have noted the identity of
  // the file before.
  await vi.waitFor(() => expect(recording.fileId).toBeTruthy());
  const oldPath = recording.filePath;
  const folder = join(recordingsDir(), 'Renamed');
  renameSync(dirname(oldPath), folder);
  renameSync(join(folder, basename(oldPath)), join(folder, 'Monday.ts'));
  await recorder.stopRecording(id);
  const path = join(folder, 'Monday.ts');
  expect(home.outcomes).toMatchObject([{ filePath: path, code: 'STOPPED_EARLY' }]);
  expect(row(id)).toMatchObject({ report: { file_path: path } });
  expect(readlinkSync(join(recordingsDir(), `${id}.ts`))).toBe(join('Renamed', 'Monday.ts'));
});

test('a recording never gets the path of an earlier one whose file the user has renamed, because the library still knows it by that path', async () => {
  const first = await home.record({ title: 'News' });
  const { filePath } = await watchable('News');
  await recorder.stopRecording(first);
  // The old path is free on the disk again, so a check of the disk alone would hand it out a
  // second time. Hence the (2) below.
  renameSync(filePath, join(dirname(filePath), 'Our favourite.ts'));
  await home.record({ title: 'News' });
  expect(basename((await watchable('News')).filePath).replace(TODAY, 'DAY')).toBe('DAY - News (2).ts');
});

test.runIf(process.platform === 'linux')(
  'completes a recording whose file the user moves out of the recordings folder, and ends one whose file is deleted, so that its rest gets another file',
  async () => {
    const { followMovedFile } = await import('../../src/services/recording/recorder/movedFile.js');
    const id = await home.record({ title: 'News' });
    const recording = await watchable('News');
    await vi.waitFor(() => expect(recording.fileId).toBeTruthy());
    const path = join(recordingsDir(), '..', 'Monday.ts');
    renameSync(recording.filePath, path);
    expect(await followMovedFile(recording)).toBe(true);
    await recorder.stopRecording(id);
    expect(home.outcomes).toMatchObject([{ filePath: path, code: 'STOPPED_EARLY' }]);
    expect(row(id)).toMatchObject({ report: { file_path: path } });

    await home.record({ title: 'Deleted' });
    const deleted = await watchable('Deleted');
    await vi.waitFor(() => expect(deleted.fileId).toBeTruthy());
    const trash = join(recordingsDir(), '..', '.Trash-1000');
    mkdirSync(trash);
    // File managers on Linux delete by moving a file into such a trash folder. The file still
    // exists after that, just as the one moved out above, so followMovedFile has to tell the two
    // apart by where they went.
    renameSync(deleted.filePath, join(trash, 'Deleted.ts'));
    expect(await followMovedFile(deleted)).toBe(false);
    await vi.waitFor(() => expect(home.outcomes).toHaveLength(2));
    expect(home.outcomes[1]).toMatchObject({ result: 'failed', willBeRetried: true });
  },
);

test('simultaneous recordings get separate tuners and files, and a playlist channel needs no tuner', async () => {
  // The address leads to tuner 2 of the same box. So the box sees three busy tuners while the
  // agent counts two for its recordings, and one of the three plain recordings gets none.
  const playlist = { source_type: 'playlist', stream_url: `http://${home.box.ip}:5004/tuner2/v2.1` };
  await Promise.all([home.record(), home.record(), home.record(), home.record(playlist)]);
  const captures = recorder.getActiveRecordings();
  expect(new Set(captures.map(({ filePath }) => filePath)).size).toBe(3);
  await vi.waitFor(() => expect(home.box.busyTuners()).toEqual([0, 1, 2]));
  expect(await tunersOfRecordings()).toBe(2);
  expect(home.box.log.filter(({ kind }) => kind === 'refuse')).toEqual([]);
});

test('a recording takes the tuner of a live stream, but not of another recording', async () => {
  const { box } = home;
  await home.record();
  await streamer.startStream('7.1', box.ip, '480p', true, undefined, { deviceBusy: new Set() });
  await home.record();
  expect(streamer.isStreamActive('7.1')).toBe(false);
  expect(recorder.getActiveRecordings()).toHaveLength(2);
  // Both tuners now belong to recordings, and a recording does not displace another one, so this
  // one gets no id.
  expect(await home.record()).toBe('');
  expect(recorder.getActiveRecordings()).toHaveLength(2);
});

test('a recording whose drive is not connected takes no tuner from a viewer', async () => {
  const watched = ['7.1', '5.1'];
  for (const channel of watched)
    await streamer.startStream(channel, home.box.ip, '480p', true, undefined, { deviceBusy: null });
  process.env.TREVIK_RECORDINGS_DIR = '/media/nobody/Recordings';
  // The variable is removed even if the recording throws, or the tests after this one would look
  // for the absent drive too.
  await home.record().finally(() => delete process.env.TREVIK_RECORDINGS_DIR);
  expect(home.outcomes).toMatchObject([{ code: 'RECORDINGS_VOLUME_ABSENT' }]);
  // The viewers hold both tuners of the agent, so one of them would have lost its stream if a
  // tuner had been taken before the drive was checked.
  expect(watched.filter(streamer.isStreamActive)).toEqual(watched);
});

test('a recording takes the tuner of a player that decodes the channel itself', async () => {
  const raw = await import('../../src/services/live/rawPassthrough.js');
  const server = createServer((_, response) => {
    // The first player gets 7.1 and, because that session then exists, the second gets 5.1. For
    // this the players have to be started one after the other.
    const channel = raw.hasRawSession('7.1') ? '5.1' : '7.1';
    void raw.serveRawStream(response, channel, home.box.ip, { admit: () => streamer.admitRawTuner(channel) });
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const watch = () => fetch(`http://127.0.0.1:${port}/`);
  const players = [await watch(), await watch()];
  expect(home.box.openStreams()).toBe(2);
  await home.record();
  await watchable();
  expect([raw.hasRawSession('7.1'), raw.hasRawSession('5.1')]).toEqual([false, true]);
  // Until here, because a response that is garbage-collected closes its connection.
  for (const { body } of players) await body?.cancel();
  server.closeAllConnections();
  server.close();
});

test('a live stream gives way to a recording when other programs use the remaining tuners', async () => {
  const { box } = home;
  for (const tuner of [0, 1]) box.occupy(tuner, '5.1');
  const watch = () => streamer.startStream('7.1', box.ip, '480p', true, undefined, { deviceBusy: null });
  await watch();
  await vi.waitFor(() => expect(box.busyTuners()).toEqual([0, 1, 2]));
  await home.record();
  await vi.waitFor(() => expect(streamer.isStreamActive('7.1')).toBe(false));
  // If this succeeded, the player could take the tuner back before the recording has opened it.
  await expect(watch()).rejects.toThrow('All tuners in use'); // its player asks for the stream again immediately
  await watchable();
});

test.each([
  ['keep their tuner while the other agent records', ['2.1', '5.1'], true],
  ['give way when the other agent has no tuner for its recording', ['5.1', '7.1'], false],
])('the viewers of an agent on standby %s', async (_, others, isKept) => {
  const { box } = home;
  const { readDeviceBusy } = await import('../../src/services/recording/recorder/tunerSlot.js');
  // Others take tuners 0 and 1, and the live stream gets the last one. If one of the two plays
  // 2.1, the channel of the schedule below, the other agent counts as recording it, and the
  // viewers stay. With 5.1 and 7.1 nobody records 2.1, so the live stream has to go.
  for (const [tuner, channel] of others.entries()) box.occupy(tuner, channel);
  const watch = () => streamer.startStream('7.1', box.ip, '480p', true, undefined, { deviceBusy: null });
  await watch();
  // The decision depends on what the device reports, so all three tuners must be seen as busy
  // first.
  await vi.waitFor(async () => expect(await readDeviceBusy()).toHaveProperty('size', 3));
  claims.applyClaimResponse([{ hdhomerunId: box.deviceId, granted: false }], false);
  await home.record({ channel_number: '2.1' });
  expect(streamer.isStreamActive('7.1')).toBe(isKept);
  if (!isKept) await expect(watch()).rejects.toThrow('All tuners in use');
});

test('reports each capture once, however often it is ended, and its file plays', async () => {
  await Promise.all([home.record({ title: 'Killed' }), home.record({ title: 'Stopped' })]);
  const killed = await watchable('Killed');
  const stopped = await watchable('Stopped');
  const { abortForDiskSpace, salvageForShutdown, stopRecording } = recorder;
  killed.process.kill('SIGKILL');
  stopped.process.kill('SIGKILL');
  await new Promise((resolve) => stopped.process.once('exit', resolve));
  // The calls are not awaited, so they overlap. The first one sets the reason, STOPPED_EARLY, and
  // the later ones, also the one for disk space, must not lead to a second report.
  for (const end of [stopRecording, salvageForShutdown, stopRecording]) void end(stopped.recordingId);
  void abortForDiskSpace(stopped.recordingId, 1);
  await vi.waitFor(() => expect(home.outcomes).toHaveLength(2));
  // The reports are counted only after the household has closed, so that a late second one would
  // be noticed. afterEach then closes it once more.
  await home.close();

  const codes = Object.fromEntries(home.outcomes.map(({ title, result, code }) => [title, [result, code]]));
  expect(codes).toEqual({ Killed: ['partial', 'FFMPEG_EXIT'], Stopped: ['partial', 'STOPPED_EARLY'] });
  expect(ends()).toHaveLength(2);
  for (const { recordingId, filePath } of [killed, stopped]) {
    expect(row(recordingId)?.status).toBe('partial');
    expect(probe(filePath).seconds).toBeGreaterThan(0);
  }
});

test('stops a recording that is still being started, even before its id is known here', async () => {
  let answer = () => {};
  home.backend.route('POST /api/recordings/start', async () => {
    // From here on the backend has the row, but its answer is held back until answer() is called.
    // Meanwhile the agent cannot know which of its starts this id belongs to.
    home.backend.recordings.begin('r-1', 'Evening News');
    await new Promise<void>((resolve) => {
      answer = resolve;
    });
    return { body: { recording_id: 'r-1' } };
  });
  const started = home.record();
  await vi.waitFor(() => expect(row('r-1')).toBeDefined());
  // There is no capture yet that this could end, so the stop has to be remembered until the answer
  // brings the id. Then the row fails and the tuner is released.
  await recorder.stopRecording('r-1');
  answer();
  await started;
  await vi.waitFor(() => expect(row('r-1')?.status).toBe('failed'));
  expect(recorder.getActiveRecordings()).toEqual([]);
  expect(await tunersOfRecordings()).toBe(0);
});

test('the time before a station comes on the air counts as missing, not as recorded', async () => {
  home.box.faults.lostChannels = ['2.1'];
  const id = await home.record({}, 3600);
  const [recording] = recorder.getActiveRecordings();
  if (!recording) throw new Error('nothing records');
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.setSystemTime(Date.now() + 280_000);
  // Only Date is faked, so the monotonic start is moved back by the same 280 seconds. Otherwise
  // the two clocks would disagree about how long the recording has been running.
  recording.startedAtMonotonicMs -= 280_000;
  home.box.faults.lostChannels = [];
  await watchable();
  await vi.waitFor(() => expect(recording.isFileMade).toBe(true));
  await recorder.stopRecording(id);
  vi.useRealTimers();
  // By both clocks more than 280 seconds have passed, so a duration below 250 shows that the wait
  // for the station was taken off.
  expect(row(id)?.report?.duration_sec).toBeLessThan(250);
  expect(row(id)?.report?.partial_reason).toMatch(/the first ~\d+s are missing/);
});

test('reports a recording as partial when the computer slept during it', async () => {
  const { noteResume, noteSuspend } = await import('../../src/services/core/sleepJournal.js');
  await home.record();
  const { recordingId } = await watchable();
  vi.useFakeTimers({ toFake: ['Date'] });
  // The journal gets a suspend and a resume that are 280 seconds apart by the faked Date, while
  // hardly any real time passes. A duration below 100 shows that the sleep is not counted.
  noteSuspend();
  vi.setSystemTime(Date.now() + 280_000);
  noteResume();
  await recorder.stopRecording(recordingId);
  vi.useRealTimers();
  expect(home.outcomes).toMatchObject([{ result: 'partial', code: 'STOPPED_EARLY' }]);
  expect(row(recordingId)?.report?.duration_sec).toBeLessThan(100);
});

test.each([
  ['records when the device refuses a tuner that was free a moment ago', 1, 1],
  ['records when the last tuner becomes free after the first refusal', 3, 1],
  ['records when the last tuner becomes free at the last refusal', 3, 3],
])('%s', async (_, taken, refusals) => {
  const { box } = home;
  // occupy returns a function that frees the tuner again. With one tuner taken, the test goes on
  // at once, while the agent may still believe that tuner to be free. With three it first waits
  // until the agent sees them all as busy.
  const giveBack = Array.from({ length: taken }, (_, tuner) => box.occupy(tuner, '7.1'));
  const { getTunerStatuses } = await import('../../src/services/tuners/deviceClient.js');
  if (taken === 3) {
    await vi.waitFor(async () => {
      expect((await getTunerStatuses()).every(({ recording }) => recording)).toBe(true);
    });
  }
  await home.record();
  const refused = () => box.log.filter(({ kind }) => kind === 'refuse').length;
  // Looks every 5 ms, because the tuner has to be given back right after the awaited refusal,
  // before the recording tries again or gives up.
  await vi.waitFor(() => expect(refused()).toBe(refusals), { interval: 5 });
  if (taken === 3) giveBack[2]?.();
  await watchable();
  expect(box.busyTuners()).toContain(2);
});

test('a channel without reception is not reported as a lack of tuners', async () => {
  const logged = [vi.spyOn(console, 'warn'), vi.spyOn(console, 'error')];
  home.box.channels = home.box.channels.map((channel) => ({ ...channel, reception: 'none' }));
  const id = await home.record();
  await vi.waitFor(() => expect(row(id)?.status).toBe('failed'));
  expect(home.outcomes).toMatchObject([{ code: 'FFMPEG_FAILED' }]);
  // The outcome, the row at the backend and the logged warnings and errors are searched as one
  // text, so a misleading word in any of them is found.
  const told = [home.outcomes, row(id), logged.map(({ mock }) => mock.calls)];
  expect(JSON.stringify(told)).not.toMatch(/busy|in use|no tuner/i);
});

test('a failed start releases its tuner and its row', async () => {
  // A file has the name of the folder for the show, so making the folder fails with EEXIST. By
  // then the row exists at the backend, which is why it has to be failed.
  writeFileSync(join(recordingsDir(), 'Evening News'), 'in the way');
  await expect(home.record()).rejects.toThrow('EEXIST');
  expect(await tunersOfRecordings()).toBe(0);
  expect(home.outcomes).toMatchObject([{ result: 'failed', code: 'SPAWN_FAILED' }]);
  expect(begun().map((id) => row(id)?.status)).toEqual(['failed']);
});

test('records nothing that the backend refuses', async () => {
  home.backend.setFault('POST /api/recordings/start', { status: 409 });
  expect(await home.record()).toBe('');
  expect([await tunersOfRecordings(), ends(), home.outcomes]).toEqual([0, [], []]);
});

test('leaves a programme to another agent without telling the backend', async () => {
  claims.applyClaimResponse([{ hdhomerunId: home.box.deviceId, granted: false }], false);
  await home.record();
  expect([begun(), ends(), home.outcomes]).toEqual([[], [], []]);
  const [schedule] = home.backend.schedules.rows;
  // toMs is null because the time of the other agent has begun but not ended.
  expect(records.findProgramme(schedule?.id ?? '')?.byAnother).toMatchObject([{ toMs: null }]);
});

test('overtime extends a recording up to its cap, and a capture without a picture leaves no file', async () => {
  await home.record();
  const [recording] = recorder.getActiveRecordings();
  if (!recording) throw new Error('nothing records');
  const { scheduleId, recordingId, deadlineAt, filePath } = recording;
  const extendTo = (minutes: number) => {
    const effEndMs = deadlineAt + minutes * 60_000;
    return recorder.updateRecordingDeadline(scheduleId, {
      startMs: 0,
      endMs: effEndMs,
      effStartMs: 0,
      effEndMs,
    });
  };
  // The minutes count from the original deadline, not from the last one. An earlier or invalid end
  // changes nothing, and the same end a second time reports no change. 180 is cut to the cap,
  // which lies 130 minutes after the deadline, so 240 moves nothing more.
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
  // After a crash the recording would be compared with this end.
  expect(records.findAttempt(recordingId)?.attempt.endMs).toBe(deadlineAt + 240 * 60_000);
  // The test has not waited for a picture, so there is nothing worth keeping: the row fails and
  // the file is gone.
  await recorder.stopRecording(recordingId);
  expect(row(recordingId)?.status).toBe('failed');
  expect(existsSync(filePath)).toBe(false);
});
