/** The simulated home of the demo, with the agent. Everything is removed at the end. */
import type { Socket } from 'node:net';
import { connect } from 'node:net';
import { startBackend } from '../backend/backend.js';
import { startDesktop } from '../desktop/desktop.js';
import { startGuideHost } from '../guideHost.js';
import { startAgent } from '../harness.js';
import { AUTHORITY_FILE, trustAuthority } from '../provider/authority.js';
import { startTunerBox } from '../tuner/box.js';
import type { BoxChannel } from '../tuner/channels.js';
import { CHANNELS } from '../tuner/channels.js';
import { addDesktop } from './desktop.js';
import { addFilms } from './films.js';
import { addPage } from './page.js';
import { addProvider } from './provider.js';

/**
 * Starts the simulated services one after another, then the agent with their addresses in its
 * environment, and opens the agent's window through the tray. Only then does it tell the parent
 * process that the home is open. From there on the parent passes in browser connections, each with
 * a port, and they are joined to the same port inside this network. A signal or the loss of the
 * parent shuts all of it down.
 */
const [pagePort = 0, agentPort = 0] = process.argv.slice(2).map(Number);

/**
 * Both boxes offer this same list, which adds channels with weak or no reception to the usual
 * ones.
 */
const channels: BoxChannel[] = [
  ...CHANNELS,
  { number: '11.1', name: 'FAR', programme: 'sd', frequencyHz: 599_000_000, reception: 'weak' },
  { number: '13.1', name: 'FARTHER', programme: 'sd', frequencyHz: 617_000_000, reception: 'none' },
  { number: '15.1', name: 'STATION', programme: 'station', frequencyHz: 635_000_000 },
];
const boxes = await Promise.all(
  ['127.1.0.1', '127.1.0.2'].map((ip) =>
    // A model whose tuners the agent knows, so that it keeps those free that can receive ATSC 3.0.
    startTunerBox({ ip, tunerCount: 4, model: 'HDFX-4K', channels, answersBroadcasts: true }),
  ),
);
const guideHost = await startGuideHost();
guideHost.boxes.push(...boxes);
const backend = await startBackend(pagePort);
backend.session.signsInByItself = true;
backend.direct.arm();
addPage({ backend, agentPort });
await addFilms({ backend, agentPort });
const provider = await addProvider(backend);
const desktop = await startDesktop();
const clickTrayIcon = await addDesktop(backend, desktop);
/**
 * Comes after the services, because its environment needs their addresses.
 */
const agent = await startAgent({
  port: agentPort,
  env: {
    ...desktop.env,
    BACKEND_URL: backend.url,
    DASHBOARD_URL: backend.url,
    TREVIK_GUIDE_HOST: guideHost.host,
    NODE_EXTRA_CA_CERTS: AUTHORITY_FILE,
    HDHOMERUN_IP: boxes.map((box) => box.ip).join(','),
  },
});
trustAuthority(agent.home);
// The tray is clicked only once the agent has logged in.
await agent.line('[main] Login completed.');
await clickTrayIcon(); // so that the demo's page shows the agent's window

// The parent accepts sockets paused, so no bytes are lost before the pipes are in place, and
// resume lets them flow.
process.on('message', ({ port }: { port: number }, socket: Socket) => {
  const inner = connect(port, '127.0.0.1');
  // Either side's failure closes the other. Without a listener, an error event would end the whole
  // home.
  inner.on('error', () => socket.destroy());
  socket.on('error', () => inner.destroy());
  socket.pipe(inner).pipe(socket);
  socket.resume();
});
process.send?.('open');

/**
 * Ctrl+C can reach this process both from the terminal and through the parent, so later calls must
 * return at once.
 */
let isShuttingDown = false;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void shutDown());
process.on('disconnect', () => void shutDown()); // the demo's main process has ended

async function shutDown(): Promise<void> {
  if (isShuttingDown) return;
  isShuttingDown = true;
  // The agent stops first, while the services it talks to still answer.
  await agent.stop();
  const services = [desktop.stop(), backend.close(), guideHost.close(), provider.close()];
  await Promise.all([...services, ...boxes.map((box) => box.close())]);
  process.exit(0);
}
