/** Plays recordings by their ids, also while they are being written. */
import { readFile, stat } from 'node:fs/promises';
import { getRecordingsDir } from '../../core/paths.js';
import { ensurePlaylist, getSegmentPath } from '../../library/hlsCache.js';
import { flatLinkPathOf } from '../../recording/recorder/captureFile.js';
import { getActiveRecordings } from '../../recording/recorder.js';
import { isSafeMediaId } from '../../util/mediaId.js';
import { json, notFound } from './answers.js';
import { denyIfOverRemoteLimit } from './awayViewers.js';
import { SEGMENT_TYPE, sendPlaylist, serveFileWithRange } from './files.js';
import { containedPath } from './paths.js';
import type { RouteRequest } from './route.js';

/** Declared for a finished recording: its real length is not known without reading it. */
const ANY_LENGTH_SEC = 99_999;

export async function recordingPlaylist({ res, params, path }: RouteRequest): Promise<void> {
  const [id] = params;
  if (!isSafeMediaId(id)) return json(res, 400, { error: 'Bad recording id' });
  if (denyIfOverRemoteLimit(res, path, 'recording', id)) return;
  const file = flatLinkPathOf(getRecordingsDir(), id);
  const isThere = file !== null && (await stat(file).catch(() => null)) !== null;
  if (!isThere) return notFound(res);
  try {
    const cached = await ensurePlaylist(id);
    if (cached !== null) return sendPlaylist(res, await readFile(cached.playlistPath, 'utf8'));
  } catch (error) {
    console.error(`[localServer] cached playlist failed for ${id} — falling back to synthetic`, error);
  }
  sendPlaylist(res, wholeFilePlaylist(id, declaredSeconds(id)));
}

export function cachedSegment({ req, res, params }: RouteRequest): void | Promise<void> {
  const [id, name = ''] = params;
  if (!isSafeMediaId(id)) return json(res, 400, { error: 'Bad recording id' });
  const segment = getSegmentPath(id, name);
  return segment === null ? notFound(res) : serveFileWithRange(req, res, segment, SEGMENT_TYPE);
}

/** The playlist names its recording's file, which stands in the recordings folder under the recording's id. */
export function recordingFile({ req, res, params }: RouteRequest): void | Promise<void> {
  const file = containedPath(getRecordingsDir(), params[1] ?? '');
  return file === null ? notFound(res) : serveFileWithRange(req, res, file, SEGMENT_TYPE);
}

/** One entry for the whole file: a player can always play it, though not jump by segments. */
function wholeFilePlaylist(id: string, seconds: number): string {
  return [
    '#EXTM3U',
    '#EXT-X-VERSION:3',
    `#EXT-X-TARGETDURATION:${seconds}`,
    '#EXT-X-MEDIA-SEQUENCE:0',
    `#EXTINF:${seconds},`,
    `${id}.ts`,
    '#EXT-X-ENDLIST',
  ].join('\n');
}

/** A recording in progress will be as long as planned, or is longer already. */
function declaredSeconds(id: string): number {
  const recording = getActiveRecordings().find(({ recordingId }) => recordingId === id);
  if (!recording) return ANY_LENGTH_SEC;
  const endMs = Math.max(recording.deadlineAt, Date.now());
  return Math.max(1, Math.ceil((endMs - recording.startedAt.getTime()) / 1000));
}
