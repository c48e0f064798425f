/** Serves recordings by their ids, even while they are being recorded. */
import { isSafeMediaId } from '../../../util/mediaId.js';
import { resolveRecordingsDir } from '../../core/paths.js';
import { ensurePlaylist, getSegmentPath, sendToViewer } from '../../library/hlsCache.js';
import { findRecording } from '../../library/importedRecordings.js';
import { getActiveRecordings } from '../../recording/recorder.js';
import { json, notFound } from './answers.js';
import { denyIfOverRemoteLimit } from './awayViewers.js';
import { sendConvertedPlaylist } from './convertedPlaylist.js';
import { SEGMENT_TYPE, sendPlaylist, serveFileWithRange } from './files.js';
import { containedPath } from './paths.js';
import type { RouteRequest } from './route.js';

/** The declared duration of a finished recording. Finding the real one would require reading the file. */
const ANY_LENGTH_SEC = 99_999;

export async function recordingPlaylist(request: RouteRequest): Promise<void> {
  const { res, params, path } = request;
  const [id] = params;
  if (!isSafeMediaId(id)) return json(res, 400, { error: 'Bad recording id' });
  if (await denyIfOverRemoteLimit(res, path, 'recording', id)) return;
  if ((await findRecording(id)) === null) return notFound(res);
  try {
    const cached = await ensurePlaylist(id);
    if (cached !== null) return await sendConvertedPlaylist(request, cached.playlistPath);
  } catch (error) {
    console.error(`[localServer] cached playlist failed for ${id} — falling back to synthetic`, error);
  }
  sendPlaylist(res, wholeFilePlaylist(id, declaredSeconds(id)));
}

export async function cachedSegment({ req, res, params }: RouteRequest): Promise<void> {
  const [id, name = ''] = params;
  if (!isSafeMediaId(id)) return json(res, 400, { error: 'Bad recording id' });
  const segment = await getSegmentPath(id, name);
  return segment === null ? notFound(res) : serveFileWithRange(req, res, segment, SEGMENT_TYPE);
}

/** Serves the file that the playlist names. Other files in the recordings folder can be requested by their names. */
export async function recordingFile({ req, res, params }: RouteRequest): Promise<void> {
  const [id, name = ''] = params;
  const isNamedById = isSafeMediaId(id) && name === `${id}.ts`;
  const file = isNamedById ? await findRecording(id) : containedPath(resolveRecordingsDir(), name);
  if (file === null) return notFound(res);
  await sendToViewer('rec', id ?? '', () => serveFileWithRange(req, res, file, SEGMENT_TYPE));
}

/**
 * Returns a playlist with the whole file as a single entry. Every player can play it, but cannot jump between
 * segments.
 */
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

/** Returns the planned duration of a running recording, or its current one if that is longer. */
function declaredSeconds(id: string): number {
  const recording = getActiveRecordings().find(({ recordingId }) => recordingId === id);
  if (!recording) return ANY_LENGTH_SEC;
  const endMs = Math.max(recording.deadlineAt, Date.now());
  return Math.max(1, Math.ceil((endMs - recording.startedAt.getTime()) / 1000));
}
