/** Sends complete files, byte ranges, and playlists that ffmpeg may be rewriting at the same time. */
import { closeSync, fstatSync, open, read, readFileSync } from 'node:fs';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { promisify } from 'node:util';
import { onDrive } from '../../../util/onDrive.js';
import { errorText } from '../../../util/records.js';
import { firstHeader } from '../../viewers/streamPath.js';
import { CORS, notFound } from './answers.js';

export type PlaylistOutcome = 'served' | 'missing' | 'torn';

export const PLAYLIST_TYPE = 'application/vnd.apple.mpegurl';
export const SEGMENT_TYPE = 'video/MP2T';

/** Smaller reads would be much slower on disks and networks. */
const READ_BYTES = 1024 * 1024;
const MAX_SPARE_BUFFERS = 8;
/** How many reads run at a time on one drive. */
const DRIVE_READS = 2;
/** Buffers for reuse, because allocating memory for every read takes as long as the read itself. */
const spareBuffers: Buffer[] = [];

const openAsync = promisify(open);
const readAsync = promisify(read);

interface OpenFile {
  path: string;
  fd: number;
  size: number;
  /** The device number of its drive. */
  drive: number;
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

/**
 * Sends a byte range or the whole file. A range that ends past the end of the file is refused, not shortened.
 */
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
 * Reads a playlist once, checks it and sends it; a second read might return another version. `rewrite` gets
 * complete playlists only and returns null when the playlist must not be sent yet, which counts as torn.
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

/**
 * Opens a file. Only opening and reading are asynchronous, because the other calls on an open file return
 * immediately.
 */
async function openFile(path: string): Promise<OpenFile | null> {
  let fd: number;
  try {
    fd = await openAsync(path, 'r');
  } catch {
    return null; // the file is missing or cannot be read
  }
  const stats = fstatSync(fd);
  if (stats.isFile()) return { path, fd, size: stats.size, drive: stats.dev };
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
 * Sends exactly the announced number of bytes, even if the file is growing, and closes it. If the file is
 * shorter, closes the connection, because the player would wait for the rest.
 */
async function sendBytes(res: ServerResponse, file: OpenFile, first: number, length: number): Promise<void> {
  try {
    if (res.req.method !== 'HEAD') await copyBytes(res, file, first, length);
    res.end();
  } catch (error) {
    console.warn(`[localServer] sending ${file.path} ended early: ${errorText(error)}`);
    res.destroy();
  } finally {
    closeSync(file.fd);
  }
}

/** Copies the bytes; the next piece is read while the previous one is being sent. */
async function copyBytes(
  res: ServerResponse,
  { fd, drive }: OpenFile,
  first: number,
  length: number,
): Promise<void> {
  const buffers = [takeBuffer(), takeBuffer()] as const;
  let sending = Promise.resolve(true);
  for (let sent = 0, turn = 0; sent < length; turn = 1 - turn) {
    const buffer = turn === 0 ? buffers[0] : buffers[1];
    const wanted = Math.min(length - sent, READ_BYTES);
    const { bytesRead } = await onDrive(
      drive,
      () => readAsync(fd, buffer, 0, wanted, first + sent),
      DRIVE_READS,
    );
    if (!(await sending)) return;
    if (bytesRead === 0) throw new Error(`${length - sent} bytes are missing`);
    sending = writeOut(res, buffer.subarray(0, bytesRead));
    sent += bytesRead;
  }
  if ((await sending) && spareBuffers.length < MAX_SPARE_BUFFERS) spareBuffers.push(...buffers);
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

function takeBuffer(): Buffer {
  return spareBuffers.pop() ?? Buffer.allocUnsafeSlow(READ_BYTES);
}
