/** Compares the speed of the agent with nginx, for the same requests. */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { IntervalHistogram } from 'node:perf_hooks';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { fastest } from './fastest.js';

export interface Request {
  url: string;
  range?: string;
  header?: string;
}

const CLIENTS = 4;
const ROUNDS = 15;

let clientsSoFar = 0;

export function nginxIsMissing(): boolean {
  if (!spawnSync('nginx', ['-v']).error) return false;
  console.log('not measured: there is no nginx to compare with (apt-get install nginx-light)');
  return true;
}

/** Starts nginx with this `server` block, which must listen on the port at 127.0.0.1. Returns a function that stops it. */
export async function startNginx(folder: string, port: number, server: string): Promise<() => Promise<void>> {
  const temporary = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    (kind) => `${kind}_temp_path ${folder}/${kind};`,
  );
  writeFileSync(
    join(folder, 'nginx.conf'),
    // Run nginx as one process with this user: in this network namespace it cannot switch to another user.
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

/** Prints how fast this process answers the requests, compared with nginx. */
export async function compareWithNginx(
  name: string,
  ports: { nginx: number; ours: number },
  requestsTo: (port: number) => Request[],
): Promise<void> {
  const busyLoop = monitorEventLoopDelay({ resolution: 1 });
  const idleLoop = monitorEventLoopDelay({ resolution: 1 }); // the delay that other programs cause
  const [theirs = 0, ours = Infinity] = await fastest(ROUNDS, [
    () => sendRequests(requestsTo(ports.nginx), idleLoop),
    () => sendRequests(requestsTo(ports.ours), busyLoop),
  ]);
  const [busy, idle] = [busyLoop, idleLoop].map((loop) => (loop.percentile(99) / 1e6).toFixed(1));
  console.log(
    `${name}: ${(theirs / ours).toFixed(2)} of nginx; event loop delay p99 ${busy} ms, ${idle} ms while nginx serves`,
  );
}

/**
 * Resolves when all clients have received everything. Each client has its own address, because the direct listener limits
 * the requests of one address.
 */
async function sendRequests(requests: readonly Request[], loop: IntervalHistogram): Promise<void> {
  const list = requests
    .map(({ url, ...options }) => {
      const more = Object.entries(options).map(([name, value]) => `${name} = "${value}"`);
      return ['fail', 'silent', 'insecure', `url = "${url}"`, 'output = "/dev/null"', ...more].join('\n');
    })
    .join('\nnext\n');
  const clients = Array.from({ length: CLIENTS }, () => {
    const address = `127.2.${clientsSoFar >> 8}.${clientsSoFar++ & 255}`;
    return spawn('curl', ['--interface', address, '-K', '-'], { stdio: ['pipe', 'ignore', 'inherit'] });
  });
  loop.enable(); // only now, because starting a process blocks the event loop for milliseconds
  await Promise.all(
    clients.map(async (curl) => {
      curl.stdin.end(list);
      const [code] = await once(curl, 'close');
      if (code !== 0) throw new Error(`curl ended with ${code}`);
    }),
  );
  loop.disable();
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
