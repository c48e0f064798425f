/** Measures a large library. The agent runs in its own process, so that only its work is measured. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { createFakeShell } from '../../src/shell/fake.js';
import type { Backend } from '../backend/backend.js';
import { startBackend } from '../backend/backend.js';

const FILES = 20_000;
/**
 * With 500 films in a folder, the 20,000 films fill folders 0 to 39: film 499 is the last one in
 * folder 0, and film 500 is the first one in folder 1.
 */
const FILES_PER_FOLDER = 500;
const FILM_BYTES = 200_000;
const GUARD_CALLS = 2000;
const IDLE_LIMIT_MS = 20_000;
const THIS_FILE = fileURLToPath(import.meta.url);

/** Prints the duration of a scan without changes, and of the check whether a file is one of the agent's recordings. */
export async function benchLibrary(): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'bench-'));
  const backend = await startBackend();
  try {
    addFilms(backend, join(home, 'Films'), FILES);
    const desktop = createFakeShell(home);
    await backend.session.signIn(desktop.keychain);
    // HOME and the backend's address must be in the environment before the child starts, because
    // the agent's modules are loaded there and not in this process.
    const env = { ...process.env, HOME: home, BACKEND_URL: backend.url };
    const agent = fork(THIS_FILE, { env, execArgv: ['--import', 'tsx'] });
    // The secrets are sent as an array of pairs, because the default JSON serialization between
    // processes would turn a Map into an empty object. This message is also what starts the
    // measurement in the child.
    agent.send([...desktop.secrets]);
    // The code is null if a signal ended the child, so that case also counts as a failure.
    const [code] = await once(agent, 'exit');
    if (code !== 0) throw new Error(`the agent's process ended with ${code}`);
  } finally {
    await backend.close();
    rmSync(home, { recursive: true, force: true });
  }
}

/** Creates files that use no disk space, and adds them to the library. */
export function addFilms({ library, libraryItems }: Backend, films: string, count: number): void {
  const owner = { agent_id: 'device-of-ann' };
  library.folders.set('ann', [{ id: 'films', path: films, enabled: true, ...owner }]);
  for (let n = 0; n < count; n += 1) {
    const folder = join(films, String(Math.floor(n / FILES_PER_FOLDER)));
    // The folder is made when its first film is reached, at n = 0, 500, 1000 and so on. The
    // recursive option also creates the films folder itself on the first pass.
    if (n % FILES_PER_FOLDER === 0) mkdirSync(folder, { recursive: true });
    const source_path = join(folder, `Film ${n}.mkv`);
    writeFileSync(source_path, '');
    // Extending the empty file gives it the same length as the size_bytes of its item. Keep the
    // two equal, because benchScan expects a scan that finds nothing to change.
    truncateSync(source_path, FILM_BYTES);
    const facts = { size_bytes: FILM_BYTES, duration_seconds: 60 };
    libraryItems.items.push({ id: `item-${n}`, source_path, ...facts, ...owner });
  }
}

async function benchScan(print: typeof console.log): Promise<void> {
  // Imported here and not at the top of the file, so that the module loads after runAgent has set
  // the shell.
  const { startScan } = await import('../../src/services/library/libraryScanner.js');
  const loop = monitorEventLoopDelay({ resolution: 1 });
  const start = performance.now();
  loop.enable();
  const { scanned, created, removed, error } = await startScan();
  const took = performance.now() - start;
  // The histogram counts in nanoseconds, hence the division by 1e6. The value must be read before
  // the reset below, which clears it for the idle measurement.
  const heldMs = (loop.max / 1e6).toFixed(0);
  // A scan that skipped files or changed the library would give a meaningless duration, so it
  // fails the benchmark instead of being printed.
  if (scanned !== FILES || created + removed > 0) throw new Error(error ?? 'the scan found changes');
  loop.reset();
  await sleep(Math.min(took, IDLE_LIMIT_MS)); // measures the delay that other programs cause
  const idleMs = (loop.max / 1e6).toFixed(0);
  loop.disable();
  print(
    `scan of ${FILES} unchanged files: ${(took / 1000).toFixed(0)} s, event loop held for at most ${heldMs} ms (100 ms allowed), ${idleMs} ms while idle`,
  );
}

async function benchGuard(home: string, print: typeof console.log): Promise<void> {
  const { assertOwnRecording, saveImportRecord } = await import(
    '../../src/services/library/importedRecordings.js'
  );
  const path = join(home, 'Recording.ts');
  writeFileSync(path, '');
  const fastest: number[] = [];
  for (const imports of [10, 5000]) {
    for (let n = 0; n < imports; n += 1) {
      // Only record 0 points to the file that is checked. The other records name files that are
      // not created here and serve to make the set larger.
      const real_path = n === 0 ? path : join(home, `${n}.ts`);
      const ids = { schedule_id: `s-${n}`, recording_id: `r-${n}`, item_id: `i-${n}` };
      const programme = { program_title: 'News', channel_number: '7.1', imported_at: '' };
      saveImportRecord({ version: 1, ...ids, ...programme, source_path: real_path, real_path });
    }
    let best = Infinity;
    for (let call = 0; call < GUARD_CALLS; call += 1) {
      const start = performance.now();
      await assertOwnRecording(path);
      // The fastest of the 2000 calls is kept, which leaves out pauses such as garbage collection.
      best = Math.min(best, performance.now() - start);
    }
    // Converts milliseconds to whole microseconds: 0.042 ms becomes 42. The order of the loop
    // decides the index, so entry 0 belongs to 10 imports and entry 1 to 5000.
    fastest.push(Math.round(best * 1000));
  }
  print(`check of an own recording: ${fastest[1]} µs with 5000 imports on record, ${fastest[0]} µs with 10`);
}

async function runAgent(secrets: [string, string][]): Promise<void> {
  const home = process.env.HOME ?? '';
  const desktop = createFakeShell(home);
  for (const [entry, secret] of secrets) desktop.secrets.set(entry, secret);
  (await import('../../src/shell/index.js')).setShell(desktop);
  const print = console.log;
  console.log = () => {};
  await benchScan(print);
  await benchGuard(home, print);
  // Ends the process even if the agent still has timers or connections open. benchLibrary waits
  // for this exit, and an error thrown earlier ends the process with another code.
  process.exit(0);
}

// True in the forked child only, where this file is the program that was started. A plain import
// of the module does not start an agent.
if (process.argv[1] === THIS_FILE) process.once('message', runAgent);
