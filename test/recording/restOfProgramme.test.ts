/** Tests what the scheduler does after a recording has ended before its programme. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { loadProgramme } from '../../household/tuner/programmes.js';
import { until } from '../household.js';
import { watchable } from './files.js';
import {
  fakeClock,
  hasProblem,
  home,
  loadModules,
  MIN,
  nextPoll,
  recorder,
  records,
  rows,
  scheduler,
  start,
} from './scheduledHome.js';

test('after a quit during a film, the next run of the agent records the rest, until the user stops it', async () => {
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  const first = await watchable();
  await recorder.salvageForShutdown(first.recordingId);
  first.process.kill();
  expect(rows()).toEqual(['partial']); // a partly recorded programme is not listed any more
  // On the fake clock a timer fires only when a test or `vi.waitFor` moves it, so the restart runs
  // on real time.
  vi.useRealTimers();
  await home.restart();
  // Points `recorder`, `scheduler` and `records` at the modules of the new run. Without this, the
  // calls below would still go to those of the old one.
  await loadModules();
  await scheduler.readSchedules();
  scheduler.startScheduler();
  const { recordingId } = await watchable();
  await recorder.stopRecording(recordingId);
  // `toMatchObject` also compares the length of an array, so the rest must not have been noted as
  // a second programme.
  expect(records.allProgrammes()).toMatchObject([{ wish: 'stopped' }]);
});

test('records the rest of a programme that the backend does not find for some seconds, as during an update', async () => {
  const { id } = home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  const { recordingId, process: ffmpeg } = await watchable();
  await recorder.salvageForShutdown(recordingId);
  ffmpeg.kill();
  const route = 'POST /api/recordings/start';
  home.backend.setFault(route, { status: 404 });
  // The first capture has made request 1, so the two refused attempts are requests 2 and 3.
  for (const starts of [2, 3]) {
    scheduler.pollScheduleNow();
    // The request is counted before its answer has been dealt with. Waiting for the end of the
    // attempt as well keeps the next poll from meeting one that is still under way.
    await until(() => home.backend.received(route).length === starts && !recorder.isStartingOrRecording(id));
  }
  home.backend.setFault(route, null);
  await nextPoll();
  await watchable();
});

test.each(['viewers', 'other recordings'])(
  'the rest of a cancelled programme takes no tuner from %s, and nobody is told that it was not recorded',
  async (users) => {
    const film = home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
    await start();
    const { recordingId, process: ffmpeg } = await watchable();
    await recorder.salvageForShutdown(recordingId);
    ffmpeg.kill();
    // Cancelled only after the capture has died, so the agent has a rest to record which the
    // backend no longer lists.
    home.backend.schedules.rows = [];
    vi.useRealTimers();
    await home.restart();
    await loadModules();
    fakeClock();
    // Imported after the restart, like the modules of `loadModules`, so that the streams and the
    // recordings belong to the same run.
    const streamer = await import('../../src/services/live/streamer.js');
    const channels = ['5.1', '7.1'];
    for (const channel_number of channels)
      if (users === 'viewers')
        await streamer.startStream(channel_number, home.box.ip, '480p', true, undefined, {
          deviceBusy: null,
        });
      else home.backend.schedules.add(0, 6000, { channel_number });
    // Other recordings use the same route, so only the requests that name the film are counted.
    const asked = () =>
      home.backend
        .received('POST /api/recordings/start')
        .filter(({ body }) => JSON.stringify(body).includes(film.id)).length;
    await scheduler.readSchedules();
    await start();
    const isRefused = (times: number) => () => asked() > times && !recorder.isStartingOrRecording(film.id);
    await until(isRefused(1));
    // Both cases add up to two, the number of own tuners in this household: two streams and no
    // recording, or two recordings and no stream.
    await until(
      () => recorder.getActiveRecordings().length + channels.filter(streamer.isStreamActive).length === 2,
    );
    await nextPoll();
    await until(isRefused(2));
    await nextPoll();
    // The one outcome is that of the first run. The refusals of the second run have added none.
    expect(home.outcomes.map(({ result }) => result)).toEqual(['partial']);
  },
);

test('the next run of the agent does not start a recording again that the user stopped at once', async () => {
  const film = home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  // An empty array is truthy too, so the first element is checked before the list is returned.
  const [recording] = await vi.waitUntil(
    () => recorder.getActiveRecordings()[0] && recorder.getActiveRecordings(),
  );
  await recorder.stopRecording(recording?.recordingId ?? '');
  expect(rows()).toEqual(['failed']); // the backend still lists the schedule
  vi.useRealTimers();
  await home.restart();
  await loadModules();
  fakeClock();
  await start();
  await nextPoll();
  // Two polls have seen the schedule in the list by now, so the stop was remembered over the
  // restart.
  expect(recorder.isStartingOrRecording(film.id)).toBe(false);
  records.noteInstant(scheduler.normalizeSchedule(film)); // the user records it after all
  await nextPoll();
  await watchable();
});

test.each([
  ['ffmpeg crashes', 'partial'],
  ['the tuner device restarts and the backend does not take the report', 'recording'],
])('records the rest of a programme when %s', async (event, status) => {
  // The expected status also selects the fault: if the report gets no answer, the row stays at
  // 'recording' although the capture has ended.
  if (status === 'recording') home.backend.setFault('POST /api/recordings/complete', 'silent');
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  const first = await watchable();
  if (event === 'ffmpeg crashes') first.process.kill('SIGKILL');
  else await home.box.powerOff().then(() => home.box.powerOn());
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toEqual([]));
  await vi.waitFor(() => expect(rows()).toEqual([status])); // a partly recorded programme is not listed any more
  await nextPoll();
  expect((await watchable()).filePath).not.toBe(first.filePath);
  await nextPoll();
  await vi.waitFor(() => expect(rows()).toEqual([status, 'recording']));
  home.backend.setFault('POST /api/recordings/complete', null);
});

test.each(['is still scheduled', 'was cancelled in the meantime'])(
  'seconds after a failure, asks the backend for the rest of a programme that %s',
  async (state) => {
    const isCancelled = state !== 'is still scheduled';
    const film = home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
    await start();
    const { process: ffmpeg } = await watchable();
    ffmpeg.kill('SIGKILL');
    await vi.waitFor(() => expect(rows()).toEqual(['partial']));
    if (isCancelled) home.backend.schedules.rows = [];
    // Five seconds are far less than the minute between polls, so the second request has to come
    // from the failure itself.
    vi.advanceTimersByTime(5000);
    const starts = () => home.backend.received('POST /api/recordings/start').length;
    await until(() => starts() === 2);
    if (!isCancelled) return void (await watchable());
    // Request 2 is refused, the poll leads to request 3, and after a further poll there is still
    // no second row.
    for (const attempts of [2, 3]) {
      await until(() => starts() === attempts && !recorder.isStartingOrRecording(film.id));
      await nextPoll();
    }
    expect([recorder.isStartingOrRecording(film.id), rows()]).toEqual([false, ['partial']]);
  },
);

test.each(['running', 'begun'] as const)(
  'records a programme, and its rest after a failure, while the list leaves out what is %s',
  async (leavesOut) => {
    home.backend.schedules.leavesOut = leavesOut;
    // Begins ten seconds ahead, so the first poll still lists it whichever kind of programme the
    // list leaves out.
    home.backend.schedules.add(10, 6000, { channel_number: '2.1' });
    await start();
    vi.advanceTimersByTime(10_000);
    const { process: ffmpeg } = await watchable();
    // This list lacks the running programme, which must not end its recording.
    await nextPoll();
    ffmpeg.kill('SIGKILL');
    await vi.waitFor(() => expect(rows()).toEqual(['partial']));
    await nextPoll();
    await watchable();
    expect(rows()).toEqual(['partial', 'recording']);
    home.backend.schedules.leavesOut = 'nothing';
  },
);

test('records the rest of a programme that the backend counts as recorded', async () => {
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  const { process: ffmpeg } = await watchable();
  // Set only now, so it meets the request for the rest and not the first one. Unlike the 404 in an
  // earlier test, this answer does not keep the rest from being recorded.
  home.backend.setFault('POST /api/recordings/start', { status: 409 });
  ffmpeg.kill('SIGKILL');
  await vi.waitFor(() => expect(rows()).toEqual(['partial']));
  await nextPoll();
  await watchable();
});

test.each(['the same', 'the next'])(
  'in %s run, records the rest of a programme when a full drive has space again, and does not report the wait',
  async (run) => {
    home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
    await start();
    const { recordingId } = await watchable();
    await recorder.abortForDiskSpace(recordingId, 1);
    // From here on, recordings belong in a folder that the test never creates, so the rest has to
    // wait until the variable is deleted.
    process.env.TREVIK_RECORDINGS_DIR = '/media/nobody/Recordings';
    const warned = vi.spyOn(console, 'warn');
    if (run === 'the next') {
      vi.useRealTimers();
      await home.restart();
      await loadModules();
      fakeClock();
      await start();
    } else {
      await nextPoll();
    }
    await vi.waitFor(() => expect(JSON.stringify(warned.mock.calls)).toContain('waits for the drive'));
    delete process.env.TREVIK_RECORDINGS_DIR;
    // One outcome and one row, both from the aborted recording: the wait has added nothing.
    expect([home.outcomes.length, rows()]).toEqual([1, ['partial']]);
    await nextPoll();
    await watchable();
  },
);

test('records a playlist that ends during the programme only once', async () => {
  const film = (await loadProgramme('hd')).between(0, 4);
  // Counts only the requests for the playlist, as those for the segment return before.
  let reads = 0;
  const server = createServer(({ url }, response) => {
    if (url === '/film.ts') return response.end(film);
    reads += 1;
    return response.end('#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXTINF:4,\nfilm.ts\n#EXT-X-ENDLIST\n');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const stream_url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/film.m3u8`;
  home.backend.schedules.add(0, 6000, { source_type: 'playlist', stream_url });
  await start();
  await vi.waitFor(() => expect(home.outcomes).toMatchObject([{ code: 'STREAM_ENDED_EARLY' }]));
  // A further read shows that the agent has looked at the playlist again. Without that, an empty
  // list of recordings could just mean that nothing has happened yet.
  const before = reads;
  await nextPoll();
  await vi.waitFor(() => expect(reads).toBeGreaterThan(before));
  expect(recorder.getActiveRecordings()).toEqual([]);
  server.close();
});

test('records the rest of a programme when the provider of its playlist numbers the segments from the beginning again', async () => {
  const film = (await loadProgramme('hd')).between(0, 4);
  let newest = 1000;
  let hasRestarted = false;
  const server = createServer(({ url }, response) => {
    if (url?.endsWith('.ts')) return response.end(film);
    // At first the playlist stands still at segment 1000. After the restart each read adds one to
    // 0, so it offers 1.ts, 2.ts and so on, far below the number that the recorder saw last.
    if (hasRestarted) newest += 1;
    const head = `#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXT-X-MEDIA-SEQUENCE:${newest}\n`;
    return response.end(`${head}#EXTINF:4,\n${newest}.ts\n`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const stream_url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/live.m3u8`;
  home.backend.schedules.add(0, 6000, { source_type: 'playlist', stream_url });
  await start();
  const { recordingId } = await watchable();
  newest = 0;
  hasRestarted = true;
  // Each try moves the clock by half a minute, until the capture has ended as partial. A failed
  // `expect` only leads to the next try.
  const pass = () => {
    vi.advanceTimersByTime(MIN / 2);
    expect(home.outcomes).toMatchObject([{ result: 'partial' }]);
  };
  await vi.waitFor(pass, { interval: 500 });
  await nextPoll();
  expect((await watchable()).recordingId).not.toBe(recordingId);
  server.close();
  // `close` alone leaves connections open that are in use, such as one of the new capture.
  server.closeAllConnections();
});

test('records the rest of a programme from the new address when the list of playlist channels was replaced', async () => {
  const film = (await loadProgramme('hd')).between(0, 4);
  const asked: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.end(film);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const channel = { source_type: 'playlist', stream_url: `${base}/old.ts` };
  home.backend.schedules.add(0, 6000, { ...channel, channel_number: '901' });
  // Number 901 ties the channel to the schedule. Its `url` differs from the address stored in the
  // schedule, so a request for /new.ts shows that the list was consulted.
  home.backend.channels.added = [{ ...channel, guide_number: '901', url: `${base}/new.ts` }];
  scheduler.startScheduler();
  await vi.waitFor(() => expect(asked).toContain('/new.ts'));
  server.close();
});

test.each([0, 1])(
  'a stop after a failure also ends the rest of the recording, %i polls later',
  async (polls) => {
    home.backend.setFault('POST /api/recordings/complete', 'silent'); // so the dashboard still shows it as running
    home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
    await start();
    const { process: ffmpeg, recordingId, scheduleId } = await watchable();
    ffmpeg.kill('SIGKILL');
    await vi.waitFor(() => expect(recorder.getActiveRecordings()).toEqual([]));
    // With one poll the rest already runs as a recording of its own, yet the stop below names the
    // first one, as the dashboard still shows it.
    if (polls > 0) await nextPoll().then(() => watchable());
    void recorder.stopRecording(recordingId);
    await nextPoll();
    expect(recorder.isStartingOrRecording(scheduleId)).toBe(false);
    home.backend.setFault('POST /api/recordings/complete', null);
  },
);

test('a stop after a failure also ends the rest of the recording while that is being started', async () => {
  home.backend.setFault('POST /api/recordings/complete', 'silent');
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  const { process: ffmpeg, recordingId, scheduleId } = await watchable();
  ffmpeg.kill('SIGKILL');
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toEqual([]));
  // Unlike `nextPoll`, this does not wait for the poll, so the test can catch the moment at which
  // the rest is being started but is not yet active.
  vi.advanceTimersByTime(MIN);
  await until(() => recorder.isStartingOrRecording(scheduleId));
  expect(recorder.getActiveRecordings()).toEqual([]);
  void recorder.stopRecording(recordingId);
  // The start under way has to be given up, and the poll after it must not begin another.
  await until(() => !recorder.isStartingOrRecording(scheduleId));
  await nextPoll();
  expect(recorder.isStartingOrRecording(scheduleId)).toBe(false);
  home.backend.setFault('POST /api/recordings/complete', null);
});

test('a channel without reception adds one failed recording, and another one only when it is received again', async () => {
  const { channels } = home.box;
  home.box.channels = channels.map((channel) => ({ ...channel, reception: 'none' }));
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  for (const attempts of [1, 2, 3]) {
    // Waiting moves the clock, so a busy computer may make further attempts meanwhile.
    await vi.waitFor(() => expect(home.outcomes.length).toBeGreaterThanOrEqual(attempts));
    await vi.waitFor(() => expect(rows()).toEqual(['failed']));
    // Restored before the third poll, so that poll finds a picture, while the polls before it add
    // outcomes but no row.
    if (attempts === 3) home.box.channels = channels;
    await nextPoll();
  }
  await watchable();
  await nextPoll();
  await vi.waitFor(() => expect(rows()).toEqual(['failed', 'recording']));
});

test.each([false, true])(
  'the rest of a programme gets its tuner back before a recording that waits for one; another tuner is free: %s',
  async (isOtherFreed) => {
    // Three programmes at once for two own tuners: two are recorded, and the one that `hasProblem`
    // returns waits.
    for (const title of ['First', 'Second', 'Third'])
      home.backend.schedules.add(0, 6000, { channel_number: '2.1', title });
    await start();
    const waiting = await hasProblem();
    await until(() => recorder.getActiveRecordings().length === 2);
    const [film, other] = recorder.getActiveRecordings();
    await watchable(film?.title);
    await nextPoll();
    await until(() => !recorder.isStartingOrRecording(waiting)); // the poll lets it look for a tuner again
    film?.process.kill('SIGKILL');
    await until(() => records.allAttempts().some(({ end }) => end === 'cutOff'));
    if (isOtherFreed) await recorder.stopRecording(other?.recordingId ?? '');
    const recorded = () => recorder.getActiveRecordings().map(({ scheduleId }) => scheduleId);
    const { getTunerStatuses } = await import('../../src/services/tuners/deviceClient.js');
    const busy = async () => (await getTunerStatuses()).filter(({ recording }) => recording).length;
    while ((await busy()) > recorded().length); // the status page is late, and the clock now skips that time
    vi.advanceTimersByTime(3000);
    // With the other tuner freed, the two are the film and the waiting programme. Otherwise they
    // are the film and the other one, and the waiting programme keeps waiting.
    await until(() => recorded().length === 2 && recorder.isStartingOrRecording(waiting) === isOtherFreed);
    expect(recorded()).toContain(film?.scheduleId);
  },
);
