/** Measures the playback of films. The agent runs in a separate process, because its modules read HOME only once. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { freePort } from '../harness.js';

const PROGRAM = fileURLToPath(new URL('./playbackProgram.ts', import.meta.url));

/** Prints how soon films can play, how fast segments are sent, and how long a cache sweep blocks the event loop. */
export async function benchPlayback(): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'bench-'));
  chmodSync(home, 0o755); // nginx reads the files as another user
  const [backendPort, localPort] = [await freePort(), await freePort()];
  const addresses = {
    BACKEND_URL: `http://127.0.0.1:${backendPort}`,
    TREVIK_LOCAL_PORT: String(localPort),
  };
  const program = spawn(process.execPath, ['--import', 'tsx', PROGRAM], {
    stdio: 'inherit',
    env: { ...process.env, ...addresses, HOME: home },
  });
  const [code] = await once(program, 'close');
  rmSync(home, { recursive: true, force: true });
  if (code !== 0) throw new Error(`the agent's process ended with ${code}`);
}
