/**
 * Sends the playlist of a converted video. While the conversion runs, players take the growing playlist for live TV, and
 * would start near its end.
 */
import { trimMap } from '../../../util/trimMap.js';
import { readFile } from '../../core/drives.js';
import { firstHeader } from '../../viewers/streamPath.js';
import { sendPlaylist } from './files.js';
import type { RouteRequest } from './route.js';

interface Opening {
  openedAtMs: number;
  lastRequestMs: number;
}

/** Browsers, phones and TVs start here. Some of their players ignore 0. */
const START_TAG = '#EXT-X-START:TIME-OFFSET=0.001';
/** These players ignore the tag, and always start three or four segments before the end. */
const IGNORES_START_TAG = /^(?:Lavf|libmpv|VLC|GStreamer)\b/;
const OPENING_SEGMENTS = 3;
/** Some of them request the playlist twice when they open a video. */
const OPENING_MS = 3000;
const MAX_OPENINGS = 100;

/** When the players that ignore the tag opened a growing playlist. */
const openings = new Map<string, Opening>();

/** `segmentPrefix` is put before the segment names, so that the player requests this variant's segments. */
export async function sendConvertedPlaylist(
  { req, res, consumer }: RouteRequest,
  path: string,
  segmentPrefix = '',
): Promise<void> {
  let playlist = await readFile(path, 'utf8');
  if (!playlist.includes('#EXT-X-ENDLIST')) {
    playlist = playlist.replace('\n', `\n${START_TAG}\n`);
    const program = firstHeader(req, 'user-agent') ?? '';
    if (IGNORES_START_TAG.test(program) && isOpening(`${consumer} ${program} ${path}`, reloadMsOf(playlist)))
      playlist = firstSegments(playlist);
  }
  if (segmentPrefix === '') return sendPlaylist(res, playlist);
  sendPlaylist(res, playlist.replace(/^seg_\d+\.ts$/gm, `${segmentPrefix}$&`), {
    'Cache-Control': 'no-cache',
  });
}

/** Returns false for a player that is already playing, and only asks for new segments. */
function isOpening(player: string, reloadMs: number, now = Date.now()): boolean {
  const last = openings.get(player);
  const isReload = last !== undefined && now - last.lastRequestMs < reloadMs;
  const openedAtMs = isReload ? last.openedAtMs : now;
  openings.set(player, { openedAtMs, lastRequestMs: now });
  trimMap(openings, MAX_OPENINGS, ({ lastRequestMs }) => now - lastRequestMs < reloadMs);
  return now - openedAtMs < OPENING_MS;
}

/** Returns the longest time between two requests of a player that needs new segments. It depends on their duration. */
function reloadMsOf(playlist: string): number {
  return 2000 * Number(/^#EXT-X-TARGETDURATION:(\d+)/m.exec(playlist)?.[1] ?? 10);
}

function firstSegments(playlist: string): string {
  return playlist
    .split(/(?<=^seg_\d+\.ts\n)/m)
    .slice(0, OPENING_SEGMENTS)
    .join('');
}
