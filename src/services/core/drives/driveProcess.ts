/**
 * The process of one drive: does the agent's file work there. When the drive stops answering, only this process waits.
 * Nothing here may read the drive synchronously, because the process must always notice that the agent has ended.
 */
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import promises from 'node:fs/promises';
import type { Socket } from 'node:net';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorCode, errorText } from '../../../util/records.js';
import { readMounts } from '../mounts.js';
import type { Answer, FilePart, OpenedFile, Question } from './messages.js';
import { packResult, placeCall, requireMounted } from './messages.js';
import { copyDirectly } from './sendFile.js';

process.chdir('/'); // so that the drive of the agent's working folder can be removed
const [device = ''] = process.argv.slice(2);
const openFiles = new Map<number, FileHandle>();
let lastFile = 0;
/** The folder of the socket, which only this user may enter; null before the first film. */
let socketFolder: string | null = null;
let listening: Promise<string> | null = null;

process.on('message', (question: Question) => {
  void answer(question).then((reply) => process.send?.(reply));
});
process.on('disconnect', () => {
  if (socketFolder !== null) rmSync(socketFolder, { recursive: true, force: true });
  process.kill(process.pid, 'SIGKILL'); // a normal exit would wait for the drive
});
// The end of a session sends these to all processes, but the agent still finishes its recordings. It ends this process.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});

/**
 * Returns the path of the socket that sends films. They must not travel as messages: in a large agent, clearing the memory would
 * then take ten times as long. Created when it is needed, because a full temporary folder must not matter to other calls.
 */
function listen(): Promise<string> {
  if (socketFolder !== null && !existsSync(socketFolder)) {
    socketFolder = null; // somebody has cleaned up the temporary folder
    listening = null;
  }
  listening ??= startListening().catch((error: unknown) => {
    listening = null; // there may be space again later
    throw error;
  });
  return listening;
}

async function startListening(): Promise<string> {
  socketFolder ??= await promises.mkdtemp(join(tmpdir(), 'drive-'));
  const path = join(socketFolder, 'socket');
  const server = createServer((socket) => {
    socket.on('error', () => {}); // the player has left
    socket.once('data', (text) => {
      void sendFile(JSON.parse(text.toString()), socket).finally(() => socket.end());
    });
  });
  await once(server.listen(path), 'listening');
  return path;
}

async function answer({ id, call, args }: Question): Promise<Answer> {
  try {
    if (call === 'close') return { id, value: await closeFile(Number(args[0])) };
    readMounts(); // the agent may have seen a change that this process has not
    const { mount, path, args: placed } = await placeCall(call, args, readLink, device);
    requireMounted(device, { call, args }); // checked last, because the drive may have gone while a link was read
    if (!mount.isOwn && mount.device !== device) return { id, moved: placed };
    if (call === 'open') return { id, value: await openFile(path) };
    const result: unknown = await Reflect.apply(promises[call], promises, placed);
    return { id, value: packResult(result) };
  } catch (error) {
    return { id, error: { message: errorText(error), code: errorCode(error) } };
  }
}

async function openFile(path: string): Promise<OpenedFile> {
  const socketPath = await listen();
  const handle = await promises.open(path);
  const stats = await handle.stat();
  lastFile += 1;
  openFiles.set(lastFile, handle);
  return { file: lastFile, socketPath, size: stats.size, isFile: stats.isFile() };
}

/** Never rejects: if the file is too short or cannot be read, the agent misses the rest. */
async function sendFile(part: FilePart, socket: Socket): Promise<void> {
  const handle = openFiles.get(part.file);
  const write = (piece: Buffer) =>
    new Promise<boolean>((resolve) => socket.write(piece, (error) => resolve(!error)));
  await (handle && copyDirectly(handle, part, write).catch(() => {}));
}

async function closeFile(file: number): Promise<void> {
  const handle = openFiles.get(file);
  openFiles.delete(file);
  await handle?.close();
}

async function readLink(path: string): Promise<string | null> {
  const stats = await promises.lstat(path).catch(() => null);
  return stats?.isSymbolicLink() ? promises.readlink(path) : null;
}
