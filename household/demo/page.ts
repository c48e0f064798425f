/** Serves the demo's page at `/`, and answers its requests. */
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Backend } from '../backend/backend.js';
import { addAwayRoutes } from './away.js';

/**
 * Registers the page's routes on the simulated backend, so page and backend share one origin.
 * Static files are read into memory once, while the JSON routes read the backend's state at each
 * request. A recording is requested by adding a schedule and announcing it to the agent through
 * the tunnel. All these routes are open.
 */
export interface DemoHome {
  backend: Backend;
  agentPort: number;
}

const FOLDER = new URL('./page/', import.meta.url);
const HLS_LIBRARY = new URL('../../node_modules/hls.js/dist/hls.min.js', import.meta.url);
const RECORDING_SEC = 60;

export function addPage(home: DemoHome): void {
  const { backend, agentPort } = home;
  serveFile('GET /', 'text/html', new URL('index.html', FOLDER));
  serveFile('GET /hls.js', 'text/javascript', HLS_LIBRARY);
  // A new module in the folder gets its route without a change here: dom.js is served as
  // /page/dom.js. Since files are read at the start, an edit shows only after a restart.
  for (const name of readdirSync(fileURLToPath(FOLDER)).filter((name) => name.endsWith('.js')))
    serveFile(`GET /page/${name}`, 'text/javascript', new URL(name, FOLDER));
  backend.route('GET /demo/state', () => ({ body: { agentPort } }), { open: true });
  backend.route('GET /demo/channels', () => ({ body: backend.channels.added }), { open: true });
  addRecordingRoutes(home);
  addAwayRoutes(backend);

  function serveFile(route: string, type: string, url: URL): void {
    const body = readFileSync(fileURLToPath(url), 'utf8');
    backend.route(route, () => ({ headers: { 'content-type': `${type}; charset=utf-8` }, body }), {
      open: true,
    });
  }
}

function addRecordingRoutes({ backend }: DemoHome): void {
  const { recordings, schedules, channels, tunnel } = backend;
  backend.route('GET /demo/recordings', () => ({ body: [...recordings.rows.values()] }), { open: true });
  backend.route(
    'POST /demo/record/:channel',
    ({ params }) => {
      const channel = decodeURIComponent(params.channel ?? '');
      // Only added channels have an entry here. For others, spreading undefined adds no source
      // fields to the schedule.
      const source = channels.added.find(({ guide_number }) => guide_number === channel);
      const schedule = schedules.add(0, RECORDING_SEC, {
        ...(source && { source_type: source.source_type, stream_url: source.source_key }),
        title: `A minute of ${channel}`,
        channel_number: channel,
        start_padding_min: 0,
      });
      // Sent to the newest connection. Without one the schedule is still stored and the answer is
      // still 202.
      tunnel.sockets.at(-1)?.send({ type: 'recording:start', schedule });
      return { status: 202, body: {} };
    },
    { open: true },
  );
}
