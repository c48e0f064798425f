/** Measures how long an open details window blocks the agent's event loop when the drive has many recordings. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { createFakeShell } from '../../src/shell/fake.js';

const RECORDINGS = 10_000;
const SHOWS = 400;
const SNAPSHOTS = 50;
/** How often the window requests a snapshot while an update is being downloaded. */
const INTERVAL_MS = 800;
const THIS_FILE = fileURLToPath(import.meta.url);

export async function benchDesktop(): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    for (let n = 0; n < RECORDINGS; n += 1) {
      const show = `Show ${n % SHOWS}`;
      const folder = join(home, 'Recordings', show);
      mkdirSync(folder, { recursive: true });
      const path = join(folder, `2026-01-01 - ${show} - S01E${n} - Part ${n}.ts`);
      writeFileSync(path, '');
      truncateSync(path, 3e9); // a sparse file uses no disk space
    }
    const env = { ...process.env, HOME: home, TREVIK_RECORDINGS_DIR: join(home, 'Recordings') };
    const agent = fork(THIS_FILE, ['agent'], { env, execArgv: ['--import', 'tsx'] });
    const [code] = await once(agent, 'exit');
    if (code !== 0) throw new Error(`the agent's process ended with ${code}`);
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}

async function benchSnapshots(): Promise<void> {
  (await import('../../src/shell/index.js')).setShell(createFakeShell());
  const { getDetailsSnapshot } = await import('../../src/services/desktop/statusSnapshot.js');
  const loop = monitorEventLoopDelay({ resolution: 1 });
  let heldMs = 0;
  let listed = 0;
  for (let n = 0; n < SNAPSHOTS; n += 1) {
    loop.reset();
    loop.enable(); // only for the snapshots, because other programs delay the event loop, too
    const { library } = await getDetailsSnapshot({ signedIn: true });
    loop.disable();
    heldMs = Math.max(heldMs, loop.max / 1e6);
    listed = library?.totalRecordings ?? 0; // the first snapshots do not wait for the list
    await sleep(INTERVAL_MS);
  }
  if (listed !== RECORDINGS) throw new Error('recordings are missing');
  console.log(
    `details of ${RECORDINGS} recordings every ${INTERVAL_MS} ms: event loop held for at most ${heldMs.toFixed(0)} ms (50 ms allowed)`,
  );
}

if (process.argv[2] === 'agent') {
  await benchSnapshots();
  process.exit(0);
}
