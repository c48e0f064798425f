/** The dashboard's page for watching and recording, at `/`. */
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Backend } from '../backend/backend.js';

/**
 * Also the minute that the recording's title speaks of. Change both together.
 */
const RECORDING_SEC = 60;

/** The page's files, and the two questions that it asks. */
export function addPlayerPage({ route, recordings, schedules, tunnel }: Backend, agentPort: number): void {
  const files = {
    'GET /': ['text/html', new URL('./player.html', import.meta.url)],
    'GET /player.js': ['text/javascript', new URL('./player.js', import.meta.url)],
    'GET /hls.js': ['text/javascript', new URL('../../node_modules/hls.js/dist/hls.min.js', import.meta.url)],
  } as const;
  for (const [name, [type, url]] of Object.entries(files)) {
    // Read once, when the routes are added. A missing file therefore fails here and not at the
    // first visit, and an edited file is served after a restart.
    const body = readFileSync(fileURLToPath(url), 'utf8');
    route(name, () => ({ headers: { 'content-type': `${type}; charset=utf-8` }, body }), { open: true });
  }

  // The rows are copied into a new array for each request, so the page's polling sees the current
  // status.
  route('GET /demo/state', () => ({ body: { agentPort, recordings: [...recordings.rows.values()] } }), {
    open: true,
  });
  route(
    'POST /demo/record/:channel',
    ({ params }) => {
      // The page encodes the channel number for the path, so it is decoded before it is stored.
      const channel = decodeURIComponent(params.channel ?? '');
      const schedule = schedules.add(0, RECORDING_SEC, {
        title: `A minute of ${channel}`,
        channel_number: channel,
        start_padding_min: 0,
      });
      // Tells the newest connection in the list to start. With no connection nothing is sent, and
      // the answer is still 202.
      tunnel.sockets.at(-1)?.send({ type: 'recording:start', schedule });
      return { status: 202, body: {} };
    },
    { open: true },
  );
}
