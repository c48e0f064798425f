/** Tests recordings of the whole agent during quits, crashes and outages. */
import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import type { RunningAgent } from '../../household/harness.js';
import { processesOf, startAgent, stopAgents } from '../../household/harness.js';
import { removeFolder } from '../../household/removeFolder.js';
import type { TunerBox } from '../../household/tuner/box.js';
import { startTunerBox } from '../../household/tuner/box.js';
import { createKeychain } from '../../src/shell/linux/keychain.js';
import { AHEAD_MS, probe } from '../recording/files.js';

/**
 * Recordings are compared with this size in bytes. A test goes on only when a file has grown past
 * it.
 */
const MIB = 1_048_576;

/**
 * All tests share these services and this home, and nothing empties the backend's recordings or
 * library between tests. Rows pile up, so each test uses titles of its own and looks for its rows
 * by them.
 */
let backend: Backend;
let desktop: Desktop;
let box: TunerBox;
let home: string;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'rec-'));
  [backend, desktop, box] = await Promise.all([
    startBackend(),
    startDesktop(['keyring']),
    startTunerBox({ ip: '127.9.0.1' }),
  ]);
  // Set before an agent starts and never reset, so the delay holds for the recordings of all tests
  // here.
  box.faults.startDelayMs = AHEAD_MS;
  const keychain = createKeychain();
  await keychain.connect(desktop.bus);
  // The keychain must be connected to the desktop's bus before the sign-in uses it. The agents get
  // the environment of the same desktop.
  await backend.session.signIn(keychain);
});
afterEach(stopAgents);
afterAll(async () => {
  await Promise.all([backend.close(), desktop.stop(), box.close()]);
  await removeFolder(home);
});

const start = (waitFor?: string) =>
  startAgent({ home, env: { ...desktop.env, BACKEND_URL: backend.url, HDHOMERUN_IP: box.ip }, waitFor });

/** Processes that the agent has told to end may end a moment after it. */
const nothingRuns = () => vi.waitFor(() => expect(processesOf(home)).toEqual([]));
/**
 * Counts by command line, within this home only. That way the crash test can still see a capture
 * whose agent is gone.
 */
const capturesRunning = () => processesOf(home).filter((command) => command.includes('-f mpegts')).length;

/** Call this while no agent runs. Otherwise the next one would record the rest of earlier programmes, too. */
function clearSchedules(): void {
  // Emptying the backend is not enough, because the agent keeps its own record of programmes in
  // its home, and that outlives a crash.
  backend.schedules.rows = [];
  const path = join(home, '.trevik', 'programmes.json');
  // Before the first agent has run in this home, there is no such record and nothing to stop.
  if (!existsSync(path)) return;
  const records = JSON.parse(readFileSync(path, 'utf8'));
  // The entries stay in the file and only their wish changes, so the next agent still finds what
  // it knew about earlier programmes.
  for (const programme of records.programmes) programme.wish = 'stopped';
  writeFileSync(path, JSON.stringify(records));
}

/** Schedules a running programme, starts the agent, and waits until enough has been recorded to be kept. */
async function recordIn(title: string): Promise<{ agent: RunningAgent; file: string }> {
  clearSchedules();
  backend.schedules.add(0, 600, { title, channel_number: '2.1' });
  const agent = await start();
  const line = await agent.line(`Started: "${title}"`);
  // Takes the path between the arrow and the bracket: "→ /tmp/a/Crash.ts (" gives
  // "/tmp/a/Crash.ts".
  const file = /→ (.+\.ts) \(/.exec(line)?.[1] ?? '';
  // `statSync` throws while the file does not exist yet. The wait retries on that just as it does
  // on a file that is too small.
  await vi.waitFor(() => expect(statSync(file).size).toBeGreaterThan(MIB));
  return { agent, file };
}

/**
 * Returns the first row with this title, or undefined. It suits titles that are recorded once;
 * tests that repeat a title filter all rows instead.
 */
function rowOf(title: string) {
  return [...backend.recordings.rows.values()].find((row) => row.title === title);
}

// Three agents follow each other in one home: the first quits while the backend is silent, the
// second is killed, and the third has to tidy up after it.
test('reports a recording that a quit or a crash interrupted exactly once, and its file plays', async () => {
  const quit = await recordIn('Quit in an outage');
  backend.setFault('*', 'silent');
  expect(await quit.agent.stop()).toBe(0);
  await nothingRuns();
  backend.setFault('*', null);
  // The report of the quit got no answer, so the backend still believes that the recording runs.
  expect(rowOf('Quit in an outage')?.status).toBe('recording');

  const crash = await recordIn('Crash');
  // The agent that records "Crash" also delivers the report that the first one could not.
  await vi.waitFor(() => expect(rowOf('Quit in an outage')?.status).toBe('partial'));
  await crash.agent.stop('SIGKILL');
  // SIGKILL gives the agent no chance to end its children, so the capture outlives it. The next
  // agent has to end it.
  expect(capturesRunning()).toBe(1);

  // Only the backend's schedules are emptied here. The agent's own records stay as the crash left
  // them, because the next agent needs them to report "Crash".
  backend.schedules.rows = [];
  const last = await start();
  await vi.waitFor(() => expect(capturesRunning()).toBe(0));
  expect(rowOf('Crash')?.status).toBe('partial');
  await last.line('[reconciliation]');
  const titles = () => backend.libraryItems.items.map((item) => item.title_raw);
  // Comparing the whole list also proves the order, and that neither film was imported twice.
  await vi.waitFor(() => expect(titles()).toEqual(['Quit in an outage', 'Crash']));
  await last.stop();
  await nothingRuns();
  for (const { file } of [quit, crash]) expect(probe(file).seconds).toBeGreaterThan(1);
  // One report was lost in the outage and sent again.
  expect(backend.received('POST /api/recordings/complete')).toHaveLength(2 + 1);
});

/** Waits until the agent records all these programmes, and enough of each has been written to be kept. */
async function recorded(agent: RunningAgent, titles: string[]): Promise<void> {
  // The titles are awaited one after another although the recordings run side by side. This counts
  // on `agent.line` also finding lines that were printed during an earlier wait.
  for (const title of titles) {
    const line = await agent.line(`Started: "${title}"`);
    const file = /→ (.+\.ts) \(/.exec(line)?.[1] ?? '';
    await vi.waitFor(() => expect(statSync(file).size).toBeGreaterThan(MIB));
  }
}

/** Returns what the user was notified of. The last notifications come when the agent quits. */
const alerts = (agent: RunningAgent) => agent.lines.filter((line) => /^\[notifier\] \w+: /.test(line));

// The signal also serves as the title, which keeps the rows of the two cases apart in the shared
// backend.
test.each(['SIGTERM', 'SIGKILL'] as const)(
  'a film that ran during an outage is reported once after %s and a restart',
  async (signal) => {
    clearSchedules();
    const film = backend.schedules.add(0, 600, { title: signal, channel_number: '2.1' });
    // Only the start report fails at first, so the agent records a film for which the backend has
    // no row yet.
    backend.setFault('POST /api/recordings/start', 'down');
    const agent = await start();
    await recorded(agent, [signal]);
    // Now everything fails, so the end cannot be reported either. The next agent must deliver both
    // from what is on the disk.
    backend.setFault('*', 'down');
    await agent.stop(signal);
    // The programme is over before the restart, so the next agent has nothing left to record and
    // only reports.
    film.end_time = new Date().toISOString();
    backend.setFault('POST /api/recordings/start', null);
    backend.setFault('*', null);

    const next = await start();
    await next.line('imported "');
    await next.stop();
    const rows = [...backend.recordings.rows.values()].filter(({ title }) => title === signal);
    // The array must match in length, too, so a second row for the same film would fail here.
    expect(rows).toMatchObject([{ status: 'partial' }]);
    const item = backend.libraryItems.items.find(({ title_raw }) => title_raw === signal);
    expect(item).toMatchObject({ recording_id: rows[0]?.id });
    expect(alerts(next)).toEqual([]);
  },
);

test('after crashes and quits, both tuners record again long before the next poll, and nobody is told of a problem', async () => {
  clearSchedules();
  const titles = ['First tuner', 'Second tuner'];
  for (const title of titles) backend.schedules.add(0, 600, { title, channel_number: '2.1' });
  const statuses = () =>
    [...backend.recordings.rows.values()]
      .filter(({ title }) => titles.includes(title))
      .map(({ status }) => status);
  for (const _ of ['first crash', 'second crash']) {
    const killed = await start();
    await recorded(killed, titles);
    await killed.stop('SIGKILL');
    const killedAtStart = await start('[cleanup] Processed'); // it has reported the recordings and started no others
    await killedAtStart.stop('SIGKILL');
  }
  const agent = await start();
  await recorded(agent, titles);
  // Two rounds with two titles each left 2 × 2 = 4 partial rows, and this agent added two. The
  // rows come in the order in which they were added, so the running ones stand last.
  expect(statuses()).toEqual([...Array(4).fill('partial'), 'recording', 'recording']);
  await agent.stop();
  expect(alerts(agent)).toEqual([expect.stringContaining('2 recordings were cut short')]); // by this quit

  const impatient = await start();
  await recorded(impatient, titles);
  backend.setFault('POST /api/recordings/complete', { delayMs: 3000 }); // the quit does not wait that long
  await impatient.stop();
  // The 4 rows of the crashes, 2 of the quit before and 2 of this one make 8. The wait is needed
  // because the delayed requests may finish after the agent has ended.
  await vi.waitFor(() => expect(statuses()).toEqual(Array(8).fill('partial')));
  backend.setFault('POST /api/recordings/complete', null);
  const last = await start();
  await recorded(last, titles);
  await last.stop();
});
