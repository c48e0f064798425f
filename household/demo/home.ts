/** The inside of the demo: everything that a household has, started in order, and removed at the end. */
import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { connect } from 'node:net';
import { fileURLToPath } from 'node:url';
import type { Backend } from '../backend/backend.js';
import { startBackend } from '../backend/backend.js';
import { startDesktop } from '../desktop/desktop.js';
import { startAgent } from '../harness.js';
import { startTunerBox } from '../tuner/box.js';

const RECORDING_SEC = 60;

const [pagePort = 0, agentPort = 0] = process.argv.slice(2).map(Number);

const boxes = await Promise.all(
  ['127.1.0.1', '127.1.0.2'].map((ip) => startTunerBox({ ip, tunerCount: 2, answersBroadcasts: true })),
);
const backend = await startBackend(pagePort);
backend.session.signsInByItself = true;
addDemoPage(backend);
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

async function leave(): Promise<void> {
  if (leaving) return;
  leaving = true;
  await agent.stop();
  await Promise.all([desktop.stop(), backend.close(), ...boxes.map((box) => box.close())]);
  process.exit(0);
}

/** The page of the simulated dashboard, with the two questions that it asks. */
function addDemoPage({ route, recordings, schedules, tunnel }: Backend): void {
  const files = {
    'GET /': ['text/html', new URL('./player.html', import.meta.url)],
    'GET /player.js': ['text/javascript', new URL('./player.js', import.meta.url)],
    'GET /hls.js': ['text/javascript', new URL('../../node_modules/hls.js/dist/hls.min.js', import.meta.url)],
  } as const;
  for (const [name, [type, url]] of Object.entries(files)) {
    const body = readFileSync(fileURLToPath(url), 'utf8');
    route(name, () => ({ headers: { 'content-type': `${type}; charset=utf-8` }, body }), { open: true });
  }

  route(
    'GET /demo/state',
    () => ({ body: { agentPort, recordingSec: RECORDING_SEC, recordings: [...recordings.rows.values()] } }),
    { open: true },
  );
  route(
    'POST /demo/record/:channel',
    ({ params }) => {
      const channel = decodeURIComponent(params.channel ?? '');
      const schedule = schedules.add(0, RECORDING_SEC, {
        title: `A minute of ${channel}`,
        channel_number: channel,
        start_padding_min: 0,
      });
      tunnel.sockets.at(-1)?.send({ type: 'recording:start', schedule });
      return { status: 202, body: {} };
    },
    { open: true },
  );
}
