/**
 * Converts the segments of networks that send fragmented MP4 to transport streams. MP4 describes its pictures in an
 * initialisation section, and ffmpeg uses only the first one of a stream. Adverts with another one would be unreadable, and so
 * would be the whole programme after a start during an advert.
 */
import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { startMediaProcess } from '../../media/mediaProcess.js';
import { timed } from '../tveSession.js';
import { EXTENSION, verifyResource } from './addresses.js';
import type { RelayEntry } from './entries.js';
import type { RelayDeps } from './state.js';

const MAP_TAG = /^#EXT-X-MAP:.*\/r\/([^?]+)/;
/** ffmpeg is given neither keys nor parts of files, so such streams stay as they are. */
const NOT_CONVERTED = /^#EXT-X-KEY:.*METHOD=(?!NONE)|BYTERANGE/m;
const CONVERT = [
  ...'-hide_banner -loglevel error -copyts -i pipe:0 -map 0:v? -map 0:a? -c copy'.split(' '),
  ...'-muxdelay 0 -muxpreload 0 -mpegts_flags +initial_discontinuity -f mpegts pipe:1'.split(' '),
];

/** Takes a rewritten playlist. If its segments are MP4, returns it with addresses at which the relay converts them. */
export function asTransportStream(entry: RelayEntry, playlist: string): string {
  if (NOT_CONVERTED.test(playlist)) return playlist;
  let section = '';
  const lines = playlist.split('\n').flatMap((line) => {
    const [, token] = MAP_TAG.exec(line) ?? [];
    if (token !== undefined) {
      section = token.slice(token.lastIndexOf('.') + 1); // the whole token could make the address too long for ffmpeg
      if (!entry.initSections.has(section)) entry.initSections.set(section, { token, data: null });
      return [];
    }
    return section === '' || line === '' || line.startsWith('#')
      ? line
      : line.replace(EXTENSION, `?${section}.ts`);
  });
  return lines.join('\n');
}

/**
 * Takes the query of a segment's address. Returns the segment's initialisation section, or null if it has none. Rejects if the
 * section cannot be loaded.
 */
export async function initSectionOf(
  deps: RelayDeps,
  entry: RelayEntry,
  query: string,
): Promise<Buffer | null> {
  const section = entry.initSections.get(query.slice(0, -'.ts'.length));
  const url = section && verifyResource(entry.id, section.token);
  if (!url) return null;
  // Kept, because its token may expire before those of its segments are renewed.
  section.data ??= timed(async (signal) => {
    const { status, body } = await deps.fetch(url, entry.headers, signal);
    if (status === 200) return buffer(body);
    body.destroy();
    throw new Error(`initialisation section ${status}`);
  });
  return section.data.catch((error: unknown) => {
    section.data = null;
    throw error;
  });
}

/** Returns the segment as a transport stream. */
export function convert(initSection: Buffer, segment: Readable): Readable {
  const child = startMediaProcess('ffmpeg', CONVERT, { stdio: 'pipe' });
  const { stdin, stdout } = child;
  if (stdin === null || stdout === null) throw new Error('ffmpeg has no pipes');
  child.on('error', () => {}); // its output closes too
  stdout.once('close', () => child.kill('SIGKILL')); // it would wait for a segment that does not arrive
  stdin.write(initSection);
  pipeline(segment, stdin).catch(() => {});
  return stdout;
}
