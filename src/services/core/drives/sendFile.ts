/** Copies the content of open files piece by piece, without allocating memory for each piece. */
import { connect } from 'node:net';
import type { FilePart } from './messages.js';

/** Resolves with true when the memory of the piece can be used again, and with false when nobody wants the rest. */
export type Write = (piece: Buffer) => Promise<boolean>;

/** An open file, such as a `FileHandle`. */
export interface Reader {
  read(buffer: Buffer, offset: number, length: number, position: number): Promise<{ bytesRead: number }>;
}

/** Smaller reads would be much slower on disks and networks. */
const READ_BYTES = 1024 * 1024;
const MAX_SPARE_BUFFERS = 8;
/** Allocating memory for every read takes as long as the read itself. */
const spareBuffers: Buffer[] = [];

/** Copies a part of a file on the agent's own disk. The next piece is read while the previous one is being written. */
export async function copyDirectly(
  file: Reader,
  { first, length }: Omit<FilePart, 'file'>,
  write: Write,
): Promise<void> {
  const buffers = [takeBuffer(), takeBuffer()] as const;
  let writing = Promise.resolve(true);
  for (let sent = 0, turn = 0; sent < length; turn = 1 - turn) {
    const buffer = turn === 0 ? buffers[0] : buffers[1];
    const { bytesRead } = await file.read(buffer, 0, Math.min(length - sent, READ_BYTES), first + sent);
    if (!(await writing)) return;
    requireAll(bytesRead > 0, length - sent);
    writing = write(buffer.subarray(0, bytesRead));
    sent += bytesRead;
  }
  if (await writing) keepBuffers(...buffers);
}

/**
 * Does the same through the socket of a drive's process. A socket delivers small pieces, which are collected: each `write`
 * takes processor time.
 */
export async function copyThroughSocket(socketPath: string, part: FilePart, write: Write): Promise<void> {
  if (part.length === 0) return;
  let [filling, other] = [takeBuffer(), takeBuffer()];
  let filled = 0;
  let missing = part.length;
  let writing = Promise.resolve(true);
  const onBytes = (bytes: number) => {
    filled += bytes;
    missing -= bytes;
    if (filled < filling.length && missing > 0) return true;
    const piece = filling.subarray(0, filled);
    const isOtherFree = writing;
    writing = isOtherFree.then((goOn) => goOn && write(piece));
    void isOtherFree.then((goOn) => (goOn ? socket.resume() : socket.destroy()));
    [filling, other] = [other, filling];
    filled = 0;
    return false; // stops reading until `resume`
  };
  const socket = connect({
    path: socketPath,
    onread: { buffer: () => filling.subarray(filled), callback: onBytes },
  });
  socket.on('error', () => {}); // `close` follows
  socket.write(JSON.stringify(part));
  await new Promise((resolve) => socket.once('close', resolve));
  if (!(await writing)) return;
  keepBuffers(filling, other);
  requireAll(missing === 0, missing);
}

function requireAll(isComplete: boolean, missing: number): void {
  if (!isComplete) throw new Error(`${missing} bytes are missing`);
}

function takeBuffer(): Buffer {
  return spareBuffers.pop() ?? Buffer.allocUnsafeSlow(READ_BYTES);
}

function keepBuffers(...buffers: Buffer[]): void {
  if (spareBuffers.length < MAX_SPARE_BUFFERS) spareBuffers.push(...buffers);
}
