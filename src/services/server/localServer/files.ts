/** Sends complete files, byte ranges, and playlists that ffmpeg may be rewriting at the same time. */
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { errorText } from '../../../util/records.js';
import type { OpenFile } from '../../core/drives.js';
import { openFile, readFile } from '../../core/drives.js';
import { firstHeader } from '../../viewers/streamPath.js';
import { CORS, notFound } from './answers.js';

export type PlaylistOutcome = 'served' | 'missing' | 'torn';

export const PLAYLIST_TYPE = 'application/vnd.apple.mpegurl';
export const SEGMENT_TYPE = 'video/MP2T';

export function serveFile(res: ServerResponse, path: string, contentType: string): Promise<void> {
  return serveFileWithHeaders(res, path, contentType, {});
}

export async function serveFileWithHeaders(
  res: ServerResponse,
  path: string,
  contentType: string,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  const file = await openFile(path).catch(() => null);
  if (file === null) return notFound(res);
  res.writeHead(200, { ...CORS, ...headers, 'Content-Type': contentType, 'Content-Length': file.size });
  await sendBytes(res, path, file, 0, file.size);
}

/**
 * Sends a byte range or the whole file. A range that ends past the end of the file is refused, not shortened.
 */
export async function serveFileWithRange(
  req: IncomingMessage,
  res: ServerResponse,
  path: string,
  contentType: string,
): Promise<void> {
  const file = await openFile(path).catch(() => null);
  if (file === null) return notFound(res);
  const { size } = file;
  const wanted = firstHeader(req, 'range');
  const range = wanted ? parseRange(wanted, size) : { first: 0, last: size - 1 };
  if (range === null) {
    res.writeHead(416, { ...CORS, 'Content-Range': `bytes */${size}` }).end();
    return file.close();
  }
  const length = range.last - range.first + 1;
  res.writeHead(wanted ? 206 : 200, {
    ...CORS,
    'Content-Type': contentType,
    ...(wanted && { 'Content-Range': `bytes ${range.first}-${range.last}/${size}` }),
    'Accept-Ranges': 'bytes',
    'Content-Length': length,
  });
  await sendBytes(res, path, file, range.first, length);
}

/**
 * Reads a playlist once, checks it and sends it; a second read might return another version. `rewrite` gets
 * complete playlists only and returns null when the playlist must not be sent yet, which counts as torn.
 */
export async function servePlaylistOnce(
  res: ServerResponse,
  path: string,
  rewrite: (playlist: string) => string | null = (playlist) => playlist,
): Promise<PlaylistOutcome> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch {
    return 'missing';
  }
  if (!text.startsWith('#EXTM3U') || !text.endsWith('\n')) {
    const bytes = Buffer.byteLength(text);
    console.warn(`[playlist-race] torn read on ${path} (${bytes} bytes) — refusing to serve`);
    return 'torn';
  }
  const playlist = rewrite(text);
  if (playlist === null) return 'torn';
  sendPlaylist(res, playlist);
  return 'served';
}

export function sendPlaylist(res: ServerResponse, playlist: string, headers: OutgoingHttpHeaders = {}): void {
  const content = { 'Content-Type': PLAYLIST_TYPE, 'Content-Length': Buffer.byteLength(playlist) };
  res.writeHead(200, { ...CORS, ...headers, ...content }).end(playlist);
}

function parseRange(header: string, size: number): { first: number; last: number } | null {
  const match = /^bytes=(\d+)-(\d*)$/.exec(header.trim());
  if (!match) return null;
  const first = Number(match[1]);
  const last = match[2] ? Number(match[2]) : size - 1;
  return first <= last && last < size ? { first, last } : null;
}

/**
 * Sends exactly the announced number of bytes, even if the file is growing, and closes it. If the file is
 * shorter, closes the connection, because the player would wait for the rest.
 */
async function sendBytes(
  res: ServerResponse,
  path: string,
  file: OpenFile,
  first: number,
  length: number,
): Promise<void> {
  try {
    if (res.req.method !== 'HEAD') await file.copy(first, length, (piece) => writeOut(res, piece));
    res.end();
  } catch (error) {
    console.warn(`[localServer] sending ${path} ended early: ${errorText(error)}`);
    res.destroy();
  } finally {
    await file.close();
  }
}

/**
 * Sends a piece. Resolves with true when its buffer can be reused, and with false when the client has left.
 * It listens to the socket, because a response that waits behind another on the same connection gets no
 * event.
 */
function writeOut(res: ServerResponse, piece: Buffer): Promise<boolean> {
  const { socket } = res.req;
  if (socket.destroyed) return Promise.resolve(false);
  return new Promise((resolve) => {
    const onClose = () => resolve(false);
    socket.once('close', onClose);
    res.write(piece, (error) => {
      socket.off('close', onClose);
      resolve(!error);
    });
  });
}
