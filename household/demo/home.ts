/** The simulated home of the demo, with the agent. Everything is removed at the end. */
import type { Socket } from 'node:net';
import { connect } from 'node:net';
import { startBackend } from '../backend/backend.js';
import { startDesktop } from '../desktop/desktop.js';
import { startAgent } from '../harness.js';
import { startTunerBox } from '../tuner/box.js';
import { addPage } from './page.js';

const [pagePort = 0, agentPort = 0] = process.argv.slice(2).map(Number);

const boxes = await Promise.all(
  ['127.1.0.1', '127.1.0.2'].map((ip) => startTunerBox({ ip, tunerCount: 2, answersBroadcasts: true })),
);
const backend = await startBackend(pagePort);
backend.session.signsInByItself = true;
addPage({ backend, agentPort });
const desktop = await startDesktop();
const agent = await startAgent({
  port: agentPort,
  env: {
    ...desktop.env,
    BACKEND_URL: backend.url,
    DASHBOARD_URL: backend.url,
    HDHOMERUN_IP: boxes.map((box) => box.ip).join(','),
  },
});
await agent.line('[main] Login completed.');

process.on('message', ({ port }: { port: number }, socket: Socket) => {
  const inner = connect(port, '127.0.0.1');
  inner.on('error', () => socket.destroy());
  socket.on('error', () => inner.destroy());
  socket.pipe(inner).pipe(socket);
  socket.resume();
});
process.send?.('open');

let leaving = false;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void leave());
process.on('disconnect', () => void leave()); // the demo's main process has ended

async function leave(): Promise<void> {
  if (leaving) return;
  leaving = true;
  await agent.stop();
  await Promise.all([desktop.stop(), backend.close(), ...boxes.map((box) => box.close())]);
  process.exit(0);
}
