/** Compares the daily work of an agent that has recorded for years with that of a new one, so that work that grows is seen. */
import type { ChildProcess } from 'node:child_process';
import { execFileSync, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { createFakeShell } from '../../src/shell/fake.js';
import type { Backend } from '../backend/backend.js';
import { startBackend } from '../backend/backend.js';
import { freePort } from '../harness.js';
import { removeFolder } from '../removeFolder.js';
import { startTunerBox } from '../tuner/box.js';
import { addFilms } from './library.js';
import { processorSec } from './live.js';

interface Size {
  recordings: number;
  schedules: number;
  films: number;
}

interface Household {
  backend: Backend;
  agent: ChildProcess;
  /** The address of the agent's local server. */
  url: string;
  /**
   * Must be called even after a failed measurement, because the agent's process, and a mount if
   * there is one, would otherwise remain.
   */
  end(): Promise<void>;
}

/**
 * With ten episodes to a show, this makes 5 shows, and the grown household has 500.
 */
const NEW: Size = { recordings: 50, schedules: 3, films: 200 };
const GROWN: Size = { recordings: 5000, schedules: 300, films: 20_000 };
/**
 * Serves both as the number of recordings in a show and as the number that deleteSeries removes.
 */
const EPISODES = 10;
const DIALOGS = 5;
/** In this time after its start, the agent has looked at all files once. */
const SETTLE_MS = 60_000;
const MINUTE_MS = 60_000;
/**
 * Forked as the agent's process. The last line of the module tells the two roles apart.
 */
const THIS_FILE = fileURLToPath(import.meta.url);

/** Prints each figure for the new household, and then for the grown one. */
export async function benchGrown(): Promise<void> {
  console.log(`with ${NEW.recordings} and with ${GROWN.recordings} recordings:`);
  await compare('own disk');
  await compare('other drive');
}

async function compare(place: 'own disk' | 'other drive'): Promise<void> {
  const homes = await Promise.all(
    [NEW, GROWN].map((size, n) => startHousehold(size, `127.1.2.${n + 1}`, place === 'other drive')),
  );
  const print = (what: string, figures: readonly unknown[], unit = '') =>
    console.log(`${place}, ${what}: ${figures.map((figure) => `${figure}${unit}`).join(' and ')}`);
  // Measures one household after the other, so that the two agents do not do the measured work at
  // the same moment.
  const inTurns = async (measure: (home: Household) => Promise<unknown>) => {
    const figures = [];
    for (const home of homes) figures.push(await measure(home));
    return figures;
  };
  try {
    await sleep(SETTLE_MS);
    const picture = await inTurns((home) => heldMs(home, '/library/recording-0/thumb.jpg?w=960'));
    print('event loop held by the first picture (50 ms allowed)', picture, ' ms');
    const dialog = await inTurns(async (home) => {
      const held = [];
      while (held.length < DIALOGS) held.push(await heldMs(home, '/recording-folders'));
      // Other work of the agent can fall into the same period and only makes a turn longer, so the
      // smallest of the five values is the closest to the cost of the request.
      return Math.min(...held);
    });
    print('event loop held by the dialog for a new recording (50 ms allowed)', dialog, ' ms');
    // Both households can share this minute, because processor time is counted for each process
    // and does not include waiting for the other.
    const minute = await Promise.all(homes.map((home) => processorTime(home, () => sleep(MINUTE_MS))));
    print('processor time of a quiet minute (twice as much allowed)', minute, ' s');
    // The sleep keeps the period at a minute or more even if the check ends early, so the figure
    // also contains the agent's ordinary work and can be compared with the quiet minute.
    const check = await Promise.all(
      homes.map((home) => processorTime(home, () => Promise.all([ask(home, 'check'), sleep(MINUTE_MS)]))),
    );
    print('processor time of a minute with the regular check of all recordings and pictures', check, ' s');
    // Runs after the other timings, because it changes the library that they measure.
    print(`deletion of ${EPISODES} episodes`, await inTurns(deleteSeries), ' s');
    print('copied diagnostics', await inTurns((home) => ask(home, 'diagnostics')));
  } finally {
    for (const home of homes) await home.end();
  }
}

async function startHousehold(size: Size, ip: string, onDrive: boolean): Promise<Household> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const recordings = join(folder, 'Trevik', 'Recordings');
  mkdirSync(recordings, { recursive: true });
  // The mount has to come before the first recording is written. Mounted later, it would hide the
  // files already in this folder.
  if (onDrive) mountDrive(folder, recordings);
  const backend = await startBackend();
  for (let n = 0; n < size.recordings; n += 1) addRecording(backend, folder, recordings, n);
  addFilms(backend, join(folder, 'Films'), size.films);
  // The times adjoin without overlapping: n = 0 gives 7200 to 10800, and n = 1 gives 10800 to
  // 14400.
  for (let n = 0; n < size.schedules; n += 1) backend.schedules.add((n + 2) * 3600, (n + 3) * 3600);
  const desktop = createFakeShell(folder);
  await backend.session.signIn(desktop.keychain);
  const box = await startTunerBox({ ip });
  const port = await freePort();
  const addresses = { BACKEND_URL: backend.url, HDHOMERUN_IP: ip, TREVIK_LOCAL_PORT: `${port}` };
  const agent = fork(THIS_FILE, ['agent'], {
    env: { ...process.env, ...addresses, HOME: folder },
    execArgv: ['--import', 'tsx'],
  });
  // The sign-in stored its secrets in this process's shell, so they are passed on as pairs. This
  // first message is also what starts runAgent in the child.
  agent.send([...desktop.secrets]);
  // Waits for `running`. From then on, each message from the agent is the answer to a task.
  await once(agent, 'message');
  return {
    backend,
    agent,
    url: `http://127.0.0.1:${port}`,
    async end() {
      agent.kill('SIGKILL');
      await Promise.all([once(agent, 'exit'), backend.close(), box.close()]);
      // The agent has ended by now, and the mount must be gone before its folder can be removed.
      if (onDrive) execFileSync('umount', ['-l', recordings]);
      await removeFolder(folder);
    },
  };
}

/** Mounts a drive at `point`. Its files are on the same disk, but the agent has a process for it. */
function mountDrive(folder: string, point: string): void {
  // An overlay needs all three folders to exist, with the upper and the work folder on one file
  // system, hence the common parent. `join()` without an argument puts the commas between them
  // that `-o` expects.
  const options = ['lowerdir', 'upperdir', 'workdir'].map((name) => {
    const path = join(folder, 'drive', name);
    mkdirSync(path, { recursive: true });
    return `${name}=${path}`;
  });
  execFileSync('mount', ['-t', 'overlay', 'drive', '-o', options.join(), point]);
}

/** Adds a recording with its second name, its import record and its picture. The user does not want its commercials found. */
function addRecording({ libraryItems }: Backend, home: string, recordings: string, n: number): void {
  // For example, n = 23 becomes `recording-23`, episode S01E23 of Show 2.
  const [id, recording_id, show] = [`recording-${n}`, randomUUID(), `Show ${Math.floor(n / EPISODES)}`];
  const source_path = join(recordings, show, `2026-01-01 - ${show} - S01E${n}.ts`);
  mkdirSync(join(recordings, show), { recursive: true });
  writeFileSync(source_path, '');
  truncateSync(source_path, 3e9); // a sparse file uses no disk space
  symlinkSync(source_path, join(recordings, `${recording_id}.ts`));
  const facts = { recording_id, is_recording: true, save_as: { commercial_detection: false } };
  libraryItems.items.push({ id, source_path, agent_id: 'device-of-ann', ...facts });

  const cache = join(home, 'Trevik', '.cache');
  const record = { version: 1, schedule_id: id, recording_id, source_path, real_path: source_path };
  writeJson(join(cache, 'library-imports'), `${id}.json`, record);
  // Read after the file has got its final size, so that the picture's record matches the file on
  // the disk.
  const { size: sourceSize, mtimeMs: sourceMtimeMs } = statSync(source_path);
  const picture = { sourceSize, sourceMtimeMs, madeAt: new Date().toISOString(), result: 'ok' };
  // Also creates the folder into which the next line writes.
  writeJson(join(cache, 'thumbs', id), 'meta.json', picture);
  writeFileSync(join(cache, 'thumbs', id, 'master.jpg'), 'picture');
}

function writeJson(folder: string, name: string, content: unknown): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), JSON.stringify(content));
}

/** Returns the longest turn of the agent's event loop while the agent answers a request, in milliseconds. */
async function heldMs(home: Household, path: string): Promise<number> {
  // The watch starts before the request and ends only after the whole body has arrived, so the
  // turns that send the body count too.
  await ask(home, 'watchTurns');
  const answer = await fetch(home.url + path);
  await answer.arrayBuffer();
  // An error answer may take much less work, so its time must not pass for a result.
  if (!answer.ok) throw new Error(`${path} was answered with ${answer.status}`);
  return Number(await ask(home, 'longestTurn'));
}

async function deleteSeries(home: Household): Promise<string> {
  const { items, purgeQueue } = home.backend.libraryItems;
  purgeQueue.push(...items.slice(0, EPISODES));
  const startedAt = performance.now();
  await ask(home, 'purge');
  // The duration means something only if the whole queue was worked off.
  if (home.backend.libraryItems.purgeQueue.length > 0) throw new Error('not all episodes were deleted');
  return ((performance.now() - startedAt) / 1000).toFixed(1);
}

/** Returns the processor time that the agent and the processes of its drives need for the work, in seconds. */
async function processorTime({ agent }: Household, work: () => Promise<unknown>): Promise<string> {
  // The list is made once, so that both sums cover the same processes.
  const pids = [Number(agent.pid), ...childrenOf(agent.pid)];
  const sum = () => pids.map(processorSec).reduce((a, b) => a + b);
  const before = sum();
  await work();
  return (sum() - before).toFixed(1);
}

function childrenOf(parent: number | undefined): number[] {
  const children = readFileSync(`/proc/${parent}/task/${parent}/children`, 'utf8');
  // The kernel's list ends with a space: `12 15 ` splits into 12, 15 and an empty string, which
  // would become process 0 without the filter.
  return children.split(' ').filter(Boolean).map(Number);
}

/** Lets the agent do a task, and returns its answer. */
async function ask({ agent }: Household, task: string): Promise<unknown> {
  // Messages carry no number, so the next one is taken as the answer. An agent must therefore have
  // only one task at a time.
  agent.send(task);
  const [answer] = await once(agent, 'message');
  return answer;
}

async function runAgent(secrets: [string, string][]): Promise<void> {
  const desktop = createFakeShell(process.env.HOME);
  for (const [entry, secret] of secrets) desktop.secrets.set(entry, secret);
  // The shell and its secrets must be in place before startAgent runs.
  (await import('../../src/shell/index.js')).setShell(desktop);
  Object.assign(console, { log() {}, warn() {}, error() {} }); // the log in memory gets the lines all the same
  (await import('../../src/services/core/log.js')).installLogCapture();
  await (await import('../../src/agent.js')).startAgent();
  const { backfillSkipDetection } = await import('../../src/services/analysis/commercialDetector.js');
  const { runPurgeOnce } = await import('../../src/services/library/purgeWorker.js');
  const turns = { areWatched: false, longestMs: 0 };
  /** Counts processor time, because other programs on the computer delay a turn, but do not make it use more of that. */
  const watchTurn = (before = process.cpuUsage()) => {
    // setImmediate calls this once for each turn of the event loop, so the difference is the cost
    // of one turn. It is in microseconds: 12,000 user and 3,000 system make 15 ms.
    const { user, system } = process.cpuUsage(before);
    turns.longestMs = Math.max(turns.longestMs, (user + system) / 1000);
    const now = process.cpuUsage();
    if (turns.areWatched) setImmediate(watchTurn, now);
  };
  const tasks: Record<string, () => unknown> = {
    watchTurns() {
      Object.assign(turns, { areWatched: true, longestMs: 0 });
      // Without an argument the count starts now, so work done before the watch is left out.
      watchTurn();
    },
    longestTurn() {
      // The call that is already scheduled still runs, finds the flag cleared and does not
      // schedule another.
      turns.areWatched = false;
      return Math.round(turns.longestMs);
    },
    async diagnostics() {
      await desktop.callChannel('ui:copy-diagnostics');
      return desktop.clipboardText.includes('[main] Log file: ') ? 'complete' : 'without the start';
    },
    check: backfillSkipDetection,
    purge: runPurgeOnce,
  };
  // A task without a result, or an unknown one, is answered with null, because `process.send`
  // refuses undefined and ask would wait forever.
  process.on('message', async (task: string) => process.send?.((await tasks[task]?.()) ?? null));
  process.send?.('running');
}

// `once`, because only the first message holds the secrets. The later ones are tasks for the
// listener that runAgent adds.
if (process.argv[2] === 'agent') process.once('message', runAgent);
