/** Sends files: whole, by byte range, and playlists that ffmpeg may be rewriting at this very moment. */
import { closeSync, fstatSync, open, read, readFileSync } from 'node:fs';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { promisify } from 'node:util';
import { errorText } from '../../util/records.js';
import { firstHeader } from '../../viewers/streamPath.js';
import { CORS, notFound } from './answers.js';

export type PlaylistOutcome = 'served' | 'missing' | 'torn';

export const PLAYLIST_TYPE = 'application/vnd.apple.mpegurl';
export const SEGMENT_TYPE = 'video/MP2T';

/** Small reads leave most of a disk's and a network's speed unused. */
const READ_BYTES = 1024 * 1024;
const MAX_SPARE_BUFFERS = 8;
/** Used again and again: fresh memory for every read costs as much as the reading. */
const spareBuffers: Buffer[] = [];

const openAsync = promisify(open);
const readAsync = promisify(read);

interface OpenFile {
  path: string;
  fd: number;
  size: number;
}

export function serveFile(res: ServerResponse, path: string, contentType: string): Promise<void> {
  return serveFileWithHeaders(res, path, contentType, {});
}

export async function serveFileWithHeaders(
  res: ServerResponse,
  path: string,
  contentType: string,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  const file = await openFile(path);
  if (file === null) return notFound(res);
  res.writeHead(200, { ...CORS, ...headers, 'Content-Type': contentType, 'Content-Length': file.size });
  await sendBytes(res, file, 0, file.size);
}

/** One range or the whole file. A range that reaches past the end is refused, not cut to fit. */
export async function serveFileWithRange(
  req: IncomingMessage,
  res: ServerResponse,
  path: string,
  contentType: string,
): Promise<void> {
  const file = await openFile(path);
  if (file === null) return notFound(res);
  const { size } = file;
  const wanted = firstHeader(req, 'range');
  const range = wanted ? parseRange(wanted, size) : { first: 0, last: size - 1 };
  if (range === null) {
    res.writeHead(416, { ...CORS, 'Content-Range': `bytes */${size}` }).end();
    return closeSync(file.fd);
  }
  const length = range.last - range.first + 1;
  res.writeHead(wanted ? 206 : 200, {
    ...CORS,
    'Content-Type': contentType,
    ...(wanted && { 'Content-Range': `bytes ${range.first}-${range.last}/${size}` }),
    'Accept-Ranges': 'bytes',
    'Content-Length': length,
  });
  await sendBytes(res, file, range.first, length);
}

/**
 * Judges and sends the same single read: between two reads the writer may have replaced the file. The rewrite sees
 * whole playlists only, and says null for one that must not be served yet; that counts as torn.
 */
export function servePlaylistOnce(
  res: ServerResponse,
  path: string,
  rewrite: (playlist: string) => string | null = (playlist) => playlist,
): PlaylistOutcome {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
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

/** Only opening and reading wait for the disk. What an open file answers at once costs less here than a detour. */
async function openFile(path: string): Promise<OpenFile | null> {
  let fd: number;
  try {
    fd = await openAsync(path, 'r');
  } catch {
    return null; // missing, unreadable or gone: all one to the caller
  }
  const stats = fstatSync(fd);
  if (stats.isFile()) return { path, fd, size: stats.size };
  closeSync(fd);
  return null;
}

function parseRange(header: string, size: number): { first: number; last: number } | null {
  const match = /^bytes=(\d+)-(\d*)$/.exec(header.trim());
  if (!match) return null;
  const first = Number(match[1]);
  const last = match[2] ? Number(match[2]) : size - 1;
  return first <= last && last < size ? { first, last } : null;
}

/**
 * Sends exactly the announced bytes, however much a running recording grows meanwhile, and closes the file. When the
 * file turns out shorter the connection is cut: a player would wait for the rest for ever.
 */
async function sendBytes(res: ServerResponse, file: OpenFile, first: number, length: number): Promise<void> {
  try {
    if (res.req.method !== 'HEAD') await copyBytes(res, file.fd, first, length);
    res.end();
  } catch (error) {
    console.warn(`[localServer] sending ${file.path} ended early: ${errorText(error)}`);
    res.destroy();
  } finally {
    closeSync(file.fd);
  }
}

/** Reads the next piece while the one before is on its way out. */
async function copyBytes(res: ServerResponse, fd: number, first: number, length: number): Promise<void> {
  const buffers = [takeBuffer(), takeBuffer()] as const;
  let sending = Promise.resolve(true);
  for (let sent = 0, turn = 0; sent < length; turn = 1 - turn) {
    const buffer = turn === 0 ? buffers[0] : buffers[1];
    const { bytesRead } = await readAsync(fd, buffer, 0, Math.min(length - sent, READ_BYTES), first + sent);
    if (!(await sending)) return;
    if (bytesRead === 0) throw new Error(`${length - sent} bytes are missing`);
    sending = writeOut(res, buffer.subarray(0, bytesRead));
    sent += bytesRead;
  }
  if ((await sending) && spareBuffers.length < MAX_SPARE_BUFFERS) spareBuffers.push(...buffers);
}

/**
 * True when the piece has left and its memory may be used again, false when the viewer has. The socket tells, not the
 * response: one that still waits behind another on its connection never hears of the end.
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

function takeBuffer(): Buffer {
  return spareBuffers.pop() ?? Buffer.allocUnsafeSlow(READ_BYTES);
}
