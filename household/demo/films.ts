/** A folder of short films for the demo's library, and the library's routes for the demo's page. */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { DemoHome } from './page.js';

/** The picture, the tone's frequency and the codecs of each film. Browsers can play the first one without conversion. */
const FILMS = {
  'Test Card.mp4': [
    'testsrc2=s=640x360:r=25',
    440,
    '-c:v libx264 -preset veryfast -pix_fmt yuv420p -c:a aac',
  ],
  'Into the Fractal.mkv': ['mandelbrot=s=640x360:r=25', 330, '-c:v mpeg2video -b:v 2M -c:a ac3'],
  'Game of Life.mkv': [
    'life=s=320x180:r=12:mold=10:death_color=#c83232:life_color=#00ff00,scale=640:360',
    220,
    '-c:v libx264 -preset veryfast -pix_fmt yuv420p -c:a aac',
  ],
} as const;
/**
 * The generated pictures and tones have no end of their own, so this length is what lets ffmpeg
 * finish.
 */
const SECONDS = 20;
const SUBTITLE = '1\n00:00:01,000 --> 00:00:10,000\nThis is a test card.\n';

export async function addFilms({ backend }: DemoHome): Promise<void> {
  const folder = join(mkdtempSync(join(tmpdir(), 'home-')), 'Films');
  mkdirSync(folder);
  // Runs one ffmpeg for each film at the same time. If one fails, addFilms rejects and no route is
  // added.
  await Promise.all(
    Object.entries(FILMS).map(async ([name, [picture, frequency, codecs]]) => {
      const sources = ['-f', 'lavfi', '-i', picture, '-f', 'lavfi', '-i', `sine=${frequency}`];
      // The codecs are split at each space, so no option value may contain one. ffmpeg picks the
      // container by the extension of the name.
      const output = ['-t', String(SECONDS), ...codecs.split(' '), join(folder, name)];
      await promisify(execFile)('ffmpeg', ['-v', 'error', '-nostdin', ...sources, ...output]);
    }),
  );
  // Named like its film plus the language, which is how players commonly match subtitles to a
  // video.
  writeFileSync(join(folder, 'Test Card.en.srt'), SUBTITLE);
  const { library, libraryItems, session, tunnel } = backend;
  // The folder entry carries the id of the device it belongs to, derived from the session's
  // account.
  const owner = { agent_id: `device-of-${session.account}` };
  library.folders.set(session.account, [{ id: 'films', path: folder, enabled: true, ...owner }]);

  backend.route('GET /demo/library', () => ({ body: libraryItems.items }), { open: true });
  backend.route(
    'POST /demo/rescan',
    () => {
      // Goes to the newest connection. Without one nothing is sent, and the page still gets 202.
      tunnel.sockets.at(-1)?.send({ type: 'library:rescan' });
      return { status: 202, body: {} };
    },
    { open: true },
  );
}
