/**
 * `npm run demo`: a simulated home with the agent in it, and a page to watch and record on.
 * The home runs in its own network namespace. This process forwards the browser's connections to it.
 */
import type { ChildProcess } from 'node:child_process';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { freePort } from './harness.js';
import { removeFolder } from './removeFolder.js';

const NETWORK = fileURLToPath(new URL('./ownNetwork.sh', import.meta.url));
const HOME_PROGRAM = fileURLToPath(new URL('./demo/home.ts', import.meta.url));

// Use the same ports inside and outside, because the agent checks the Host and Origin headers.
const pagePort = await freePort();
const agentPort = await freePort();

console.log(
  'Starting a simulated home: two tuner boxes, a TV provider, a backend, a desktop of its own, and the agent.',
);
console.log('Nothing of it reaches your network, your account or your keyring.');
console.log('The first start takes longer than later ones, because it makes the videos of the channels.\n');

/** The temporary folder of the home, which is deleted at the end, even if the home was stopped while it started. */
const folder = mkdtempSync(join(tmpdir(), 'demo-'));
const program = [process.execPath, '--import', 'tsx', HOME_PROGRAM, String(pagePort), String(agentPort)];
const home = spawn('unshare', ['-rnm', 'sh', NETWORK, ...program], {
  stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  env: { ...process.env, TMPDIR: folder },
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => home.kill(signal));
home.on('exit', async (code) => {
  await removeFolder(folder);
  process.exit(code ?? 1);
});

await once(home, 'message');
for (const port of [pagePort, agentPort]) forwardPort(port, home);
console.log(`\nOpen http://127.0.0.1:${pagePort}/ and pick a channel. Ctrl+C ends the home and removes it.`);

function forwardPort(port: number, inside: ChildProcess): void {
  createServer({ pauseOnConnect: true }, (socket) => {
    inside.send({ port }, socket);
  }).listen(port, '127.0.0.1');
}
