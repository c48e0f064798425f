/** A dedicated web server to compare with, and readers that fetch the same things from it and from the agent. */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';

export interface Request {
  url: string;
  range?: string;
  header?: string;
}

const READERS = 4;
const ROUNDS = 15;

let readersSoFar = 0;

export function nginxIsMissing(): boolean {
  if (!spawnSync('nginx', ['-v']).error) return false;
  console.log('not measured: there is no nginx to compare with (apt-get install nginx-light)');
  return true;
}

/** Serves what `server` says, in the words of its settings, on this port of 127.0.0.1. Returns what stops it. */
export async function startNginx(folder: string, port: number, server: string): Promise<() => Promise<void>> {
  const temporary = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    (kind) => `${kind}_temp_path ${folder}/${kind};`,
  );
  writeFileSync(
    join(folder, 'nginx.conf'),
    // One process under its own user: in a network of its own a program can become nobody else.
    `daemon off; master_process off; user root; pid ${folder}/nginx.pid; events {}
     http { access_log off; sendfile on; tcp_nopush on; ${temporary.join(' ')} server { ${server} } }`,
  );
  const child = spawn('nginx', ['-e', 'stderr', '-p', folder, '-c', join(folder, 'nginx.conf')], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  await once(child, 'spawn');
  while (!(await isListening(port))) {
    if (child.exitCode !== null) throw new Error('nginx did not start');
    await sleep(10);
  }
  return async () => {
    child.kill();
    if (child.exitCode === null) await once(child, 'close');
  };
}

/** Prints how fast this process serves the requests beside nginx, which gets them in turns. */
export async function compareWithNginx(
  name: string,
  ports: { nginx: number; ours: number },
  requestsTo: (port: number) => Request[],
): Promise<void> {
  const busyLoop = monitorEventLoopDelay({ resolution: 1 });
  const idleLoop = monitorEventLoopDelay({ resolution: 1 }); // what the rest of the computer does to the figure
  // The fastest round of each counts: whatever else runs on the computer only adds.
  let [theirs, ours] = [Infinity, Infinity];
  for (let round = 0; round < ROUNDS; round++) {
    idleLoop.enable();
    theirs = Math.min(theirs, await timeReaders(requestsTo(ports.nginx)));
    idleLoop.disable();
    busyLoop.enable();
    ours = Math.min(ours, await timeReaders(requestsTo(ports.ours)));
    busyLoop.disable();
  }
  const [busy, idle] = [busyLoop, idleLoop].map((loop) => (loop.percentile(99) / 1e6).toFixed(1));
  console.log(
    `${name}: ${(theirs / ours).toFixed(2)} of nginx; event loop delay p99 ${busy} ms, ${idle} ms while nginx serves`,
  );
}

/** Milliseconds until every reader has fetched everything, each over one connection and from an address of its own. */
async function timeReaders(requests: readonly Request[]): Promise<number> {
  const list = requests
    .map(({ url, ...options }) => {
      const more = Object.entries(options).map(([name, value]) => `${name} = "${value}"`);
      return ['fail', 'silent', 'insecure', `url = "${url}"`, 'output = "/dev/null"', ...more].join('\n');
    })
    .join('\nnext\n');
  const start = performance.now();
  await Promise.all(
    Array.from({ length: READERS }, async () => {
      const address = `127.2.${readersSoFar >> 8}.${readersSoFar++ & 255}`;
      const curl = spawn('curl', ['--interface', address, '-K', '-'], {
        stdio: ['pipe', 'ignore', 'inherit'],
      });
      curl.stdin.end(list);
      const [code] = await once(curl, 'close');
      if (code !== 0) throw new Error(`curl ended with ${code}`);
    }),
  );
  return performance.now() - start;
}

function isListening(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.on('error', () => resolve(false));
    socket.on('connect', () => {
      socket.destroy();
      resolve(true);
    });
  });
}
