/** Tests the scheduler with real captures on a clock that jumps, as it does when a computer sleeps. */
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { expect, test, vi } from 'vitest';
import { writeJsonAtomic } from '../../src/util/atomicFile.js';
import { until } from '../household.js';
import { recordingsDir, watchable } from './files.js';
import {
  fakeClock,
  hasProblem,
  home,
  loadModules,
  MIN,
  nextPoll,
  passUntil,
  receiving,
  recorder,
  records,
  rows,
  scheduler,
  start,
} from './scheduledHome.js';

// Short film runs from minute 10 to 20, all of it within the 30 minutes of sleep. Long film runs
// until minute 100, so its rest can still be recorded.
test('after waking, records the rest of a running programme and reports a missed one as MACHINE_ASLEEP', async () => {
  const { noteResume, noteSuspend } = await import('../../src/services/core/sleepJournal.js');
  const { getInbox } = await import('../../src/services/notifications/inbox.js');
  const long = home.backend.schedules.add(600, 6000, { title: 'Long film', channel_number: '2.1' });
  const short = home.backend.schedules.add(600, 1200, { title: 'Short film' });
  await start();
  expect(scheduler.getScheduledCount()).toBe(2);

  // The journal has to hear of both ends of the sleep, with the jump of the clock between them. A
  // bare jump could not be told from a corrected clock, which other tests here play with one.
  noteSuspend();
  vi.setSystemTime(Date.now() + 30 * MIN);
  noteResume();
  await nextPoll();
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toHaveLength(1));
  vi.advanceTimersByTime(10 * MIN); // the timers of both films fire late
  await nextPoll();
  const [recording] = recorder.getActiveRecordings();
  expect(recording).toMatchObject({ scheduleId: long.id });
  expect(Math.abs((recording?.deadlineAt ?? 0) - Date.parse(long.end_time))).toBeLessThan(1000);
  // The late timer of the film must not have started it a second time.
  expect(home.backend.schedules.begun.size).toBe(1);
  expect(scheduler.getMissedSchedules()).toMatchObject([{ id: short.id, reasonCode: 'MACHINE_ASLEEP' }]);
  expect(getInbox().map(({ title }) => title)).toEqual(['KORVA missed “Short film”']);

  vi.setSystemTime(Date.parse(long.end_time)); // the computer sleeps again past the end of the programme
  vi.advanceTimersByTime(MIN / 2);
  expect(recorder.getActiveRecordings()).toEqual([]);
});

test('starts a programme on time when the computer wakes shortly before it', async () => {
  home.backend.schedules.add(600, 1200, { channel_number: '2.1' });
  await start();
  // `vi.setSystemTime` moves only the date and brings no timer closer. A timer set for 600 seconds
  // still has 600 left, while the programme begins in 5.
  vi.setSystemTime(Date.now() + 595_000);
  vi.advanceTimersByTime(10_000); // long before the next poll
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toHaveLength(1));
});

test('a programme that begins too early, because the clock is hours ahead, is recorded again at its time', async () => {
  home.backend.schedules.add(3 * 3600, 4 * 3600);
  const bootedAt = Date.now();
  // Three hours ahead, the clock shows just the start of the programme, so it is recorded at once.
  vi.setSystemTime(bootedAt + 3 * 3600_000);
  await start();
  const { filePath } = await until(() => recorder.getActiveRecordings()[0]);
  // Without a file at this point, its absence further down would prove nothing.
  await vi.waitFor(() => expect(existsSync(filePath)).toBe(true));
  // Back at the right time, the programme is three hours away again. What was captured of
  // something else is deleted, and the row ends as failed.
  vi.setSystemTime(bootedAt);
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect([rows(), existsSync(filePath)]).toEqual([['failed'], false]));
  // The failed attempt must neither begin again now nor keep the programme from being recorded
  // when its time comes.
  await nextPoll();
  expect(recorder.getActiveRecordings()).toEqual([]);
  vi.setSystemTime(bootedAt + 3 * 3600_000);
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toHaveLength(1));
});

test('a programme that seemed to be over, because the clock was hours ahead, is recorded as soon as the clock is right', async () => {
  home.backend.schedules.add(-10, 3600);
  // Three hours ahead is two hours past the end of the programme, which began ten seconds ago and
  // lasts an hour.
  vi.setSystemTime(Date.now() + 3 * 3600_000);
  await start();
  expect(recorder.getActiveRecordings()).toEqual([]);
  vi.setSystemTime(Date.now() - 3 * 3600_000);
  vi.advanceTimersByTime(5000);
  await until(() => recorder.getActiveRecordings()[0]); // the clock stands still, so this is long before the next regular poll
});

test('a recording that has run for a while goes on when the clock is set back to before its programme', async () => {
  home.backend.schedules.add(0, 3600);
  await start();
  const recording = await until(() => recorder.getActiveRecordings()[0]);
  // Makes the capture look six minutes old. A capture that has only just begun is dropped when the
  // clock turns out to have been wrong, as in the test of the clock that is hours ahead.
  recording.startedAtMonotonicMs -= 6 * MIN;
  vi.setSystemTime(Date.now() - 60 * MIN);
  vi.advanceTimersByTime(10_000);
  expect(recorder.getActiveRecordings()).toEqual([recording]);
});

test('nothing is saved of a programme that was long over, but seemed to be on because the clock was behind', async () => {
  home.backend.schedules.add(-120 * 60, -60 * 60);
  const bootedAt = Date.now();
  // The programme ran from two hours to one hour ago. With the clock 90 minutes behind, it seems
  // to be half over.
  vi.setSystemTime(bootedAt - 90 * MIN);
  await start();
  const { filePath } = await watchable();
  vi.setSystemTime(bootedAt);
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect([rows(), existsSync(filePath)]).toEqual([['failed'], false]));
});

test.each([
  ['ahead', 30],
  ['behind', -25],
])('a recording is as long as it ran when the clock was %s as it began', async (_, errorMin) => {
  // Both errors still place the start inside the programme, which runs from 30 minutes ago to an
  // hour ahead. Measured by the wrong clock, the recording would be 30 or 85 minutes long; it has
  // really run for 60.
  const film = home.backend.schedules.add(-30 * 60, 60 * 60);
  vi.setSystemTime(Date.now() + errorMin * MIN);
  await start();
  await receiving();
  vi.setSystemTime(Date.now() - errorMin * MIN);
  vi.advanceTimersByTime(5000);
  passUntil(Date.parse(film.end_time));
  vi.advanceTimersByTime(5000);
  const [outcome] = await until(() => home.outcomes.length > 0 && home.outcomes);
  expect(Math.abs((outcome?.durationSec ?? 0) - 60 * 60)).toBeLessThan(60);
});

test('a programme that the user records before its start and stops does not begin again', async () => {
  const { handleRecordingStart } = await import('../../src/services/link/tunnel/recordingCommands.js');
  const schedule = home.backend.schedules.add(600, 1200, { channel_number: '2.1' });
  await start();
  // Starts the recording ten minutes early by the command of the user, with the same schedule that
  // the timer was set for.
  await handleRecordingStart({ schedule });
  const [recording] = recorder.getActiveRecordings();
  await recorder.stopRecording(recording?.recordingId ?? '');
  vi.advanceTimersByTime(10 * MIN);
  await nextPoll();
  // The one request is that of the user. Both the timer and a poll have come since.
  expect(home.backend.received('POST /api/recordings/start')).toHaveLength(1);
});

/** Records a film from its start on, while the backend is away. */
async function recordInOutage(fault: 'down' | { status: number }) {
  // The first poll in `start` must learn of the film before the backend goes away, so it begins a
  // minute later.
  const film = home.backend.schedules.add(60, 6000, { channel_number: '2.1' });
  home.backend.schedules.startOptions.set(film.id, { commercial_detection: false });
  await start();
  home.backend.setFault('*', fault);
  vi.advanceTimersByTime(MIN);
  const recording = await receiving(film.title);
  // Without an answer from the backend there is no recording id, so the id of the schedule takes
  // its place.
  expect(recording.recordingId).toBe(film.id);
  const end = () => {
    passUntil(Date.parse(film.end_time));
    vi.advanceTimersByTime(5000);
    expect(recorder.getActiveRecordings()).toEqual([]);
  };
  return { film, recording, end };
}
/**
 * Lists the entries that are named by recording id. They show under which id a recording can be
 * found.
 */
const links = () => readdirSync(recordingsDir()).filter((name) => name.endsWith('.ts'));

test.each(['while the film runs', 'after its end'])(
  'records a film during an outage of the backend, and reports it once when the backend is back %s',
  async (back) => {
    const isOver = back === 'after its end';
    const { recording, end } = await recordInOutage(isOver ? 'down' : { status: 429 });
    if (isOver) {
      end();
      await vi.waitFor(() => expect(home.outcomes).toHaveLength(1)); // the household need not wait for the backend
    }
    home.backend.setFault('*', null);
    await nextPoll();
    // Waits for the first row and takes its key, which is the id that the backend has given to the
    // recording.
    const [id = ''] = await vi.waitUntil(() => rows().length > 0 && home.backend.recordings.rows.keys());
    // The entry must move from the id of the schedule to the new one, without leaving the old name
    // behind.
    await vi.waitFor(() => expect(links()).toEqual([`${id}.ts`]));
    if (!isOver) {
      expect(recording.recordingId).toBe(id);
      end();
    }
    await vi.waitFor(() => expect(rows()).toEqual(['completed']));
    await vi.waitFor(() => expect(home.outcomes).toMatchObject([{ result: 'completed' }]));
    const { isCommercialDetectionOff } = await import('../../src/services/recording/recordingOptions.js');
    // `recordInOutage` has set this option for the film. It has to be found under the new id, too,
    // although the capture began without an answer from the backend.
    expect(isCommercialDetectionOff(id)).toBe(true);
  },
);

test.each(['the session has expired and cannot be renewed', 'the keyring is locked'])(
  'records a film while %s',
  async (problem) => {
    const { backend, desktop } = home;
    const renewals =
      problem === 'the keyring is locked' ? [] : ['POST /auth/refresh', 'POST /api/auth/agent-session'];
    backend.schedules.add(60, 6000, { channel_number: '2.1' });
    await start();
    const keyring = vi.spyOn(desktop.keychain, 'get');
    if (renewals.length === 0) keyring.mockRejectedValue(new Error('the keyring is locked'));
    else backend.session.expireAccessTokens();
    // An expired token alone would be renewed unnoticed, so both ways to renew it fail as well.
    for (const route of renewals) backend.setFault(route, { status: 503 });
    vi.advanceTimersByTime(MIN);
    await watchable();
    keyring.mockRestore();
    for (const route of renewals) backend.setFault(route, null);
    await nextPoll();
    await vi.waitFor(() => expect(rows()).toEqual(['recording']));
  },
);

test('a recording that the backend refuses after an outage continues under its first id', async () => {
  const { film, end } = await recordInOutage('down');
  home.backend.setFault('*', null);
  // Lifts the outage but lets the start be refused, which counts as an answer: the capture keeps
  // running, and the request is not repeated.
  home.backend.setFault('POST /api/recordings/start', { status: 409 });
  await nextPoll();
  await vi.waitFor(() => expect(records.isStartUnanswered(film.id)).toBe(false));
  await nextPoll();
  expect(home.backend.received('POST /api/recordings/start')).toHaveLength(2);
  end();
  await vi.waitFor(() =>
    expect(home.outcomes).toMatchObject([{ result: 'completed', recordingId: film.id }]),
  );
  expect(links()).toEqual([`${film.id}.ts`]);
});

test('does not start a recording again whose start the backend has registered although its answer was lost', async () => {
  const { schedules, recordings, route } = home.backend;
  // The start of this one never reaches the backend. That of the other is registered, but its
  // answer gets lost.
  const unheard = schedules.add(0, 6000, { title: 'Film', channel_number: '2.1' });
  const { title } = schedules.add(0, 6000, { channel_number: '2.2' });
  let isOutage = true;
  // During the outage both starts are answered with 502, but only the other programme gets a row,
  // r-0. When the film is asked for again, there is one row, so it becomes r-1.
  route('POST /api/recordings/start', ({ body }) => {
    const recording_id = `r-${recordings.rows.size}`;
    const isUnheard = body.schedule_id === unheard.id;
    if (!isOutage || !isUnheard) recordings.begin(recording_id, isUnheard ? unheard.title : title);
    return isOutage ? { status: 502 } : { body: { recording_id } };
  });
  await start();
  const [film, news] = await Promise.all([watchable('Film'), watchable()]);
  isOutage = false;
  home.backend.setFault('GET /api/recordings', 'down');
  await nextPoll();
  await until(() => home.backend.received('GET /api/recordings').length === 2);
  home.backend.setFault('GET /api/recordings', null);
  await nextPoll();
  await vi.waitFor(() => expect(film.recordingId).toBe('r-1'));
  await nextPoll();
  await vi.waitFor(() => expect(news.recordingId).toBe('r-0'));
  // A third row would mean that the registered start had been repeated.
  expect(rows()).toEqual(['recording', 'recording']);
});

test('an agent that starts during an outage of the backend records what was scheduled before', async () => {
  home.backend.schedules.add(0, 6000, { title: 'Film', channel_number: '2.1', end_padding_min: 5 });
  home.backend.schedules.add(600, 1200);
  await start();
  const { deadlineAt } = await watchable('Film');
  vi.useRealTimers();
  await home.restart();
  await loadModules();
  home.backend.setFault('*', 'down');
  scheduler.startScheduler();
  // The backend cannot have supplied this deadline, which includes the five minutes of padding, so
  // it stems from what the first run has kept.
  expect(Math.abs((await watchable('Film')).deadlineAt - deadlineAt)).toBeLessThan(1000);
  expect(scheduler.getScheduledCount()).toBe(1);
  expect(scheduler.getMissedSchedules()).toEqual([]);
  home.backend.setFault('*', null);
});

test('an agent that starts while the backend is silent soon records what is on', async () => {
  const film = home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  await watchable();
  vi.useRealTimers();
  await home.restart();
  await loadModules();
  fakeClock();
  // A silent backend gives no answer at all, so requests hang where those to a backend that is
  // down would fail.
  home.backend.setFault('*', 'silent');
  scheduler.startScheduler();
  vi.advanceTimersByTime(5000);
  await until(() => recorder.isStartingOrRecording(film.id), 12_000); // the request for the list takes longer
  home.backend.setFault('*', null);
});

test('an agent on standby that starts during an outage leaves the tuners to the other agent', async () => {
  const { applyClaimResponse } = await import('../../src/services/recording/deviceClaim.js');
  applyClaimResponse([{ hdhomerunId: home.box.deviceId, granted: false }], true);
  home.backend.schedules.add(600, 1200, { channel_number: '2.1' });
  await start();
  vi.useRealTimers();
  await home.restart();
  await loadModules();
  expect(scheduler.getUpcomingSchedules()).toEqual([]);
});

test('a sign-out removes the schedules, which would be recorded while the backend is away', async () => {
  const { id } = home.backend.schedules.add(600, 1200);
  await start();
  const { ACCOUNT } = await import('../../src/agent.js');
  const { setAccountListeners, signOutNow } = await import('../../src/session/account.js');
  // The test runs the scheduler without the rest of the agent, so it has to register the listeners
  // itself to make the sign-out reach the scheduler.
  setAccountListeners(ACCOUNT);
  await signOutNow();
  expect([scheduler.getScheduledCount(), records.findProgramme(id)]).toEqual([0, undefined]);
});

test('settles a recording that a crash left behind as soon as the backend answers, even without a new connection', async () => {
  const { reconcileActiveRecordings } = await import(
    '../../src/services/recording/recordingReconciliation.js'
  );
  // Builds what a crash leaves behind: an open row at the backend and an attempt that is no longer
  // tracked and points to a file that does not exist.
  home.backend.recordings.begin('r-1', 'News');
  const attempt = records.beginAttempt(records.programmeOf(scheduler.normalizeSchedule({ id: 's-1' })));
  attempt.recordingId = 'r-1';
  attempt.row = 'open';
  records.noteFile(attempt, `${recordingsDir()}/gone.ts`);
  records.stopTracking(attempt);
  home.backend.setFault('*', 'down');
  // This try comes too early to settle anything, and the test does not repeat it. The polls have
  // to do it.
  await reconcileActiveRecordings();
  home.backend.setFault('*', null);
  vi.setSystemTime(Date.now() + MIN);
  await start();
  await vi.waitFor(() => expect(rows()).toEqual(['failed']));
});

test('delivers a report that the backend has not accepted at the next poll, even without a new connection', async () => {
  const { completionReport } = await import('../../src/services/recording/recorder/pendingCompletions.js');
  home.backend.recordings.begin('r-1', 'News');
  const report = completionReport('r-1', `${recordingsDir()}/News.ts`, 1_048_576, 60);
  const journal = `${homedir()}/Trevik/.cache/pending-completions`;
  // Writes the report as an earlier run would have left it. The file has to be there before the
  // first poll, which delivers it.
  writeJsonAtomic(`${journal}/r-1.json`, { version: 1, ...report, firstAttemptAt: new Date().toISOString() });
  await start();
  await vi.waitFor(() => expect(rows()).toEqual(['completed']));
});

test('reports a failed recording again at the next poll if the backend did not accept the first report', async () => {
  home.backend.schedules.add(0, 50, { channel_number: '2.1' });
  home.backend.setFault('POST /api/recordings/fail', { status: 503 });
  // A plain file takes this name in the recordings folder, so the recording cannot be saved there.
  writeFileSync(`${recordingsDir()}/Evening News`, 'in the way');
  await start();
  await until(() => home.backend.received('POST /api/recordings/fail').length === 1);
  home.backend.setFault('POST /api/recordings/fail', null);
  // The minute takes the clock past the end of the programme, which lasts 50 seconds. So the row
  // fails because of the repeated report and not because of a new attempt.
  await nextPoll();
  await vi.waitFor(() => expect(rows()).toEqual(['failed']));
});

test('reports a recording as failed soon after its end when somebody has deleted its file', async () => {
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  const recording = await until(() => recorder.getActiveRecordings()[0]);
  await until(() => existsSync(recording.filePath));
  vi.advanceTimersByTime(2000);
  // The recorder has to know of the file before it is deleted. Otherwise this would look like a
  // capture that never received anything.
  await until(() => recording.isFileMade);
  rmSync(recording.filePath);
  await recorder.stopRecording(recording.recordingId);
  await nextPoll();
  await vi.waitFor(() => expect(rows()).toEqual(['failed']));
});

test('records a film to its end when the guide or the user changes its times before it or while it runs', async () => {
  const film = home.backend.schedules.add(300, 6000, { channel_number: '2.1' });
  // Changes the row that the backend serves, so the agent learns of it with the next poll.
  const move = (minutes: number, more = {}) => {
    const later = (time: string) => new Date(Date.parse(time) + minutes * MIN).toISOString();
    Object.assign(film, { start_time: later(film.start_time), end_time: later(film.end_time), ...more });
  };
  const deadline = () => recorder.getActiveRecordings()[0]?.deadlineAt ?? 0;
  const endsOnTime = (paddingMin: number) =>
    expect(Math.abs(deadline() - Date.parse(film.end_time) - paddingMin * MIN)).toBeLessThan(1000);
  await start();
  // The start moves from minute 5 to minute 65.
  move(60, { end_padding_min: 5 });
  await nextPoll();
  // This leads to minute 31. The timer for minute 5 must have been replaced.
  vi.advanceTimersByTime(30 * MIN);
  expect(home.backend.received('POST /api/recordings/start')).toEqual([]);
  // An answer that is no list must not remove the timer, which is due at minute 65 while the clock
  // goes to 66.
  home.backend.setFault('GET /api/recordings/pending', { body: '<h1>Back soon</h1>' });
  vi.advanceTimersByTime(35 * MIN);
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toHaveLength(1));
  endsOnTime(5);

  home.backend.setFault('GET /api/recordings/pending', null);
  move(0, { end_padding_min: 45 });
  await nextPoll();
  endsOnTime(45);
  // The start goes to minute 125, but the running recording only gets the later end and is not
  // begun twice.
  move(60); // the new start lies ahead
  await nextPoll();
  endsOnTime(45);
  expect(home.backend.schedules.begun.size).toBe(1);

  move(600); // too late for the running recording
  await nextPoll();
  // The deadline has stayed where it was. After it, the programme is scheduled again with a timer
  // for its new time.
  vi.setSystemTime(deadline());
  vi.advanceTimersByTime(5000);
  expect(recorder.getActiveRecordings()).toEqual([]);
  await nextPoll();
  expect(scheduler.getScheduledCount()).toBe(1);
});

test.each([0, 2])(
  'two recordings give their tuners to the next two as those programmes begin, with %i minutes of padding',
  async (padding) => {
    home.box.occupy(2, '7.1'); // leaves a box with two tuners
    const row = { channel_number: '2.1', start_padding_min: padding, end_padding_min: padding };
    for (const title of ['First', 'Second']) home.backend.schedules.add(0, 600, { ...row, title });
    for (const title of ['Third', 'Fourth']) home.backend.schedules.add(600, 1200, { ...row, title });
    const nine = Date.now() + 10 * MIN;
    const wait = (minutes: number) => {
      passUntil(nine + minutes * MIN);
      vi.advanceTimersByTime(5000);
    };
    await start();
    await Promise.all([receiving('First'), receiving('Second')]);
    if (padding > 0) {
      // At minute 8 the second pair wants to begin, but the first pair has padding until minute
      // 12. It must not lose its tuners yet.
      wait(-padding);
      await nextPoll(); // finds no tuner
      expect(home.outcomes).toEqual([]);
    }
    // At minute 10 the programmes themselves begin, which outranks the padding of the others.
    wait(0);
    await Promise.all([watchable('Third'), watchable('Fourth')]);
    expect(home.outcomes.map(({ result }) => result)).toEqual(['completed', 'completed']);
    expect(home.backend.received('POST /api/recordings/fail')).toEqual([]);
    expect(rows()).toEqual(['completed', 'completed', 'recording', 'recording']);
  },
);

test('reports a programme as missed because no tuner became free', async () => {
  home.backend.schedules.add(0, 50, { channel_number: '2.1' });
  // These two recordings hold both of the agent's own tuners.
  await Promise.all([home.record(), home.record()]);
  await start();
  await hasProblem();
  // A minute is more than the 50 seconds of the programme, so its end has passed and the miss is
  // final.
  await nextPoll();
  expect(scheduler.getMissedSchedules()).toMatchObject([{ reasonCode: 'NO_TUNER_AVAILABLE' }]);
});

test('reports a programme as missed because the agent was signed out', async () => {
  home.backend.setFault('POST /api/recordings/start', { status: 401 });
  home.backend.schedules.add(0, 50);
  await start();
  await hasProblem();
  await nextPoll();
  expect(scheduler.getMissedSchedules()).toMatchObject([{ reasonCode: 'SIGNED_OUT' }]);
});

/** Keeps all tuners busy with other programs, and waits until a recording has been refused. */
async function refuseRecording(): Promise<() => void> {
  // Takes the function that frees the first tuner. The other two stay busy.
  const [giveBack] = [0, 1, 2].map((tuner) => home.box.occupy(tuner, '5.1'));
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  // The recording has to be seen first, because the list is empty before it begins as well.
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toHaveLength(1));
  await vi.waitFor(() => expect(recorder.getActiveRecordings()).toEqual([]));
  return giveBack ?? (() => {});
}

test('reports a programme as missed because its TV provider channel needed a sign-in', async () => {
  const { setTveRelayBase } = await import('../../src/services/tuners/channelSourceMap.js');
  const { setTveWarmUp } = await import('../../src/services/recording/preFlight.js');
  setTveRelayBase('http://127.0.0.1:1/tve/secret');
  setTveWarmUp(async () => ({ code: 'TVE_SIGN_IN_REQUIRED', message: 'Sign in again' }));
  home.backend.schedules.add(-10, 60, { source_type: 'tve', stream_url: 'tve:lake' });
  await start();
  await vi.waitFor(() => expect(rows()).toEqual(['failed']));
  // Two polls take two minutes, and the programme ends after one.
  await nextPoll();
  await nextPoll();
  expect(scheduler.getMissedSchedules()).toMatchObject([{ reasonCode: 'TVE_SIGN_IN_REQUIRED' }]);
});

test('a recording that finds a tuner at the next poll continues as if it had not been refused', async () => {
  const giveBack = await refuseRecording();
  giveBack();
  await nextPoll();
  await vi.waitFor(() => expect(home.box.openStreams()).toBe(1));
  // No failure was reported, and the backend has just the one row.
  expect([home.outcomes, rows()]).toEqual([[], ['recording']]);
});

test('a refused recording begins as soon as another one is stopped, also when the refusal was reported', async () => {
  const [id] = await Promise.all([home.record({}, 6000), home.record({}, 6000)]);
  home.backend.schedules.add(0, 6000, { title: 'Film', channel_number: '2.2' });
  await start();
  await hasProblem();
  await nextPoll();
  await vi.waitFor(() => expect(home.outcomes).toMatchObject([{ code: 'NO_TUNER_AVAILABLE' }]));
  // No poll is awaited after this, so the freed tuner itself has to start the film.
  await recorder.stopRecording(id);
  await watchable('Film');
});

test('a recording that has waited for a tuner and is then refused by the backend waits for the next poll', async () => {
  const [id] = await Promise.all([home.record({}, 6000), home.record({}, 6000)]);
  const film = home.backend.schedules.add(0, 6000, { title: 'Film', channel_number: '2.2' });
  await start();
  await hasProblem();
  // Set once the film already waits, so that the refusal meets the attempt that the freed tuner
  // brings about.
  home.backend.setFault('POST /api/recordings/start', { status: 409 });
  const starts = () => home.backend.received('POST /api/recordings/start').length;
  const before = starts();
  await recorder.stopRecording(id);
  await until(() => starts() > before && !recorder.isStartingOrRecording(film.id));
  // A second request would mean that the agent keeps trying while the tuner is free.
  expect(starts()).toBe(before + 1);
});

test('a recording that was stopped while it waited for a tuner does not begin', async () => {
  const giveBack = await refuseRecording();
  const [id = ''] = home.backend.recordings.rows.keys();
  await recorder.stopRecording(id);
  // With a tuner free again, only the stop keeps the recording from beginning.
  giveBack();
  await nextPoll();
  await nextPoll();
  expect([home.box.openStreams(), rows()]).toEqual([0, ['failed']]);
});

test('a refused recording is reported once when the next poll finds no tuner either, and still begins later', async () => {
  const giveBack = await refuseRecording();
  await nextPoll();
  await vi.waitFor(() => expect(rows()).toEqual(['failed']));
  // The failure is known by now. This poll finds no tuner again and must not report it twice.
  await nextPoll();
  giveBack();
  const { isTunerAvailable } = await import('../../src/services/tuners/deviceClient.js');
  await vi.waitFor(async () => expect(await isTunerAvailable()).toBe(true)); // the status page is late
  await nextPoll();
  await watchable();
  await nextPoll();
  expect(home.outcomes).toMatchObject([{ result: 'prevented', code: 'NO_TUNER_AVAILABLE' }]);
  await vi.waitFor(() => expect(rows()).toEqual(['failed', 'recording']));
});

test.each([
  [
    'is encrypted',
    'DRM_UNSUPPORTED',
    'Channel 9.1 is encrypted, so KORVA can’t record it. Nothing was recorded.',
  ],
  [
    'has no reception',
    'NO_SIGNAL',
    'The channel came through with no picture — usually a weak antenna signal. Nothing was saved.',
  ],
])('says that the channel %s when nothing could be recorded', async (_, reasonCode, body) => {
  const { getInbox } = await import('../../src/services/notifications/inbox.js');
  // The reason selects the setup: all channels without reception, or channel 9.1 with the
  // reception left as it is.
  const hasSignal = reasonCode !== 'NO_SIGNAL';
  if (!hasSignal) home.box.channels = home.box.channels.map((one) => ({ ...one, reception: 'none' }));
  home.backend.schedules.add(-10, 60, { channel_number: hasSignal ? '9.1' : '2.1' });
  await start();
  await vi.waitFor(() => expect(rows()).toEqual(['failed']));
  await nextPoll();
  await nextPoll();
  expect(scheduler.getMissedSchedules()).toMatchObject([{ reasonCode }]);
  await vi.waitFor(() => expect(getInbox()).toMatchObject([{ body }]));
});

test('waits for an unreachable tuner device without reporting a failure, and reports a miss at the end', async () => {
  await home.box.powerOff();
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  // Ends after 90 seconds, so two polls take the clock past it, while the film is still on when
  // the device returns.
  home.backend.schedules.add(0, 90, { title: 'Over too soon', channel_number: '2.2' });
  await start();
  await nextPoll();
  await nextPoll();
  expect(scheduler.getMissedSchedules()).toMatchObject([{ reasonCode: 'DEVICE_UNREACHABLE' }]);
  await home.box.powerOn();
  await vi.waitFor(() => expect(home.box.openStreams()).toBe(1)); // long before the next poll
  expect([home.outcomes, rows()]).toEqual([[], ['recording']]);
  const { getInbox } = await import('../../src/services/notifications/inbox.js');
  const told = ['KORVA missed “Over too soon”', 'KORVA can’t find your HDHomeRun tuner'];
  await vi.waitFor(() => expect(getInbox().map(({ title }) => title)).toEqual(told));
});

test('a recording without a known tuner device does not wait for the next search', async () => {
  const { runDiscovery, startDiscoveryRetry } = await import('../../src/services/tuners/discovery.js');
  await home.box.powerOff();
  // The search needs real time. The clock is faked again before the retry is set, so that its
  // timer waits for the test.
  vi.useRealTimers();
  const { status } = await runDiscovery();
  fakeClock();
  startDiscoveryRetry(status);
  await home.box.powerOn();
  home.backend.schedules.add(0, 6000, { channel_number: '2.1' });
  await start();
  const { getPrimaryDevice } = await import('../../src/services/tuners/deviceClient.js');
  await until(() => getPrimaryDevice() !== null); // `vi.waitFor` would advance the clock to the next search
  await nextPoll();
  await watchable();
});

test('sets and cancels timers with the list, keeps them during an outage, and does not start a recording weeks early', async () => {
  const { rows, add } = home.backend.schedules;
  const soon = add(600, 1200);
  // `setTimeout` cannot wait longer than about 24.8 days and fires at once if asked to. Thirty
  // days are beyond that, so no timer may be set yet.
  add(30 * 86_400, 31 * 86_400);
  // This end cannot be read as a time, so the row gets no timer.
  add(900, 1200, { end_time: 'soon' });
  await start();
  expect(scheduler.getScheduledCount()).toBe(1);
  expect(scheduler.getUpcomingSchedules(1)).toMatchObject([{ id: soon.id }]);

  home.backend.setFault('GET /api/recordings/pending', { status: 500 });
  const lastPollAt = scheduler.getLastPollAt();
  vi.advanceTimersByTime(MIN);
  // `nextPoll` cannot be used here, as it waits for a new poll time, which a failed poll does not
  // set.
  await vi.waitFor(() => expect(home.backend.received('GET /api/recordings/pending')).toHaveLength(2));
  expect(scheduler.getScheduledCount()).toBe(1);
  expect(scheduler.getLastPollAt()).toBe(lastPollAt);

  home.backend.setFault('GET /api/recordings/pending', null);
  // Removes the first schedule, `soon`, as a cancellation would.
  rows.splice(0, 1);
  await nextPoll();
  expect(scheduler.getScheduledCount()).toBe(0);
  expect(home.backend.received('POST /api/recordings/start')).toEqual([]);
});
