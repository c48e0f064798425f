/**
 * Compares the speed of the local server's file responses with a dedicated web server, for the same files and
 * clients.
 */
import { spawn, spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { SEGMENT_TYPE, serveFile, serveFileWithRange } from '../../src/services/server/localServer/files.js';
import { freePort } from '../harness.js';

const MIB = 1024 * 1024;
const SEGMENTS = 40;
const SEGMENT_BYTES = 2.5 * MIB; // two seconds of a broadcast channel
const RECORDING_MIB = 512;
const READERS = 4;
const ROUNDS = 15;

interface Request {
  path: string;
  range?: string;
}

/** Prints a row for whole segments and one for ranges of a recording. Needs `nginx` and `curl`. */
export async function benchFiles(): Promise<void> {
  if (spawnSync('nginx', ['-v']).error) {
    console.log('not measured: there is no nginx to compare with (apt-get install nginx-light)');
    return;
  }
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  chmodSync(folder, 0o755); // nginx reads the files as another user
  const server = createServer((req, res) => {
    const path = join(folder, req.url ?? '');
    void (req.headers.range
      ? serveFileWithRange(req, res, path, SEGMENT_TYPE)
      : serveFile(res, path, SEGMENT_TYPE));
  });
  const nginx = await startNginx(folder);
  try {
    const ourPort = await freePort();
    await once(server.listen(ourPort, '127.0.0.1'), 'listening');
    for (let n = 0; n < SEGMENTS; n++) writeFileSync(join(folder, `seg${n}.ts`), randomBytes(SEGMENT_BYTES));
    writeFileSync(join(folder, 'recording.ts'), randomBytes(RECORDING_MIB * MIB));

    const segments = Array.from({ length: SEGMENTS }, (_, n) => ({ path: `seg${n}.ts` }));
    const ranges = Array.from({ length: 100 }, (_, n) => {
      const first = ((n * 97) % RECORDING_MIB) * MIB;
      return { path: 'recording.ts', range: `${first}-${first + MIB - 1}` };
    });
    console.log(`whole segments: ${await compareWithNginx(nginx.port, ourPort, segments)}`);
    console.log(`1 MiB ranges: ${await compareWithNginx(nginx.port, ourPort, ranges)}`);
  } finally {
    server.close();
    server.closeAllConnections();
    await nginx.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Sends both servers the same requests in turns, and returns the result as text. Ours must run in this process. */
export async function compareWithNginx(
  nginxPort: number,
  ourPort: number,
  requests: readonly Request[],
): Promise<string> {
  const busyLoop = monitorEventLoopDelay({ resolution: 1 });
  const idleLoop = monitorEventLoopDelay({ resolution: 1 }); // the delay that other programs cause
  // Use the fastest round of each, because other programs can only make it slower.
  let [theirs, ours] = [Infinity, Infinity];
  for (let round = 0; round < ROUNDS; round++) {
    idleLoop.enable();
    theirs = Math.min(theirs, await timeReaders(nginxPort, requests));
    idleLoop.disable();
    busyLoop.enable();
    ours = Math.min(ours, await timeReaders(ourPort, requests));
    busyLoop.disable();
  }
  const [busy, idle] = [busyLoop, idleLoop].map((loop) => (loop.percentile(99) / 1e6).toFixed(1));
  const share = (theirs / ours).toFixed(2);
  return `${share} of nginx; event loop delay p99 ${busy} ms, ${idle} ms while nginx serves`;
}

/** Returns the time in milliseconds until all clients have received everything, each over one connection. */
async function timeReaders(port: number, requests: readonly Request[]): Promise<number> {
  const list = requests
    .map(({ path, range }) => {
      const lines = ['fail', 'silent', `url = "http://127.0.0.1:${port}/${path}"`, 'output = "/dev/null"'];
      return [...lines, ...(range ? [`range = "${range}"`] : [])].join('\n');
    })
    .join('\nnext\n');
  const start = performance.now();
  await Promise.all(
    Array.from({ length: READERS }, async () => {
      const curl = spawn('curl', ['-K', '-'], {
        stdio: ['pipe', 'ignore', 'inherit'],
      });
      curl.stdin.end(list);
      const [code] = await once(curl, 'close');
      if (code !== 0) throw new Error(`curl ended with ${code}`);
    }),
  );
  return performance.now() - start;
}

export async function startNginx(folder: string): Promise<{ port: number; stop(): Promise<void> }> {
  const port = await freePort();
  const temporary = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    (kind) => `${kind}_temp_path ${folder}/${kind};`,
  );
  writeFileSync(
    join(folder, 'nginx.conf'),
    // Run nginx as one process with this user: in this network namespace it cannot switch to another user.
    `daemon off; master_process off; user root; pid ${folder}/nginx.pid; events {}
     http { access_log off; sendfile on; tcp_nopush on; ${temporary.join(' ')}
       server { listen 127.0.0.1:${port}; root ${folder}; } }`,
  );
  const child = spawn('nginx', ['-e', 'stderr', '-p', folder, '-c', join(folder, 'nginx.conf')], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  await once(child, 'spawn');
  while (!(await fetch(`http://127.0.0.1:${port}/nginx.conf`).catch(() => null))) {
    if (child.exitCode !== null) throw new Error('nginx did not start');
  }
  return {
    port,
    async stop() {
      child.kill();
      if (child.exitCode === null) await once(child, 'close');
    },
  };
}
