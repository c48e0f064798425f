/** Measures how fast a viewer away from home can be served. The other end runs this same file in a separate process. */
import type { ChildProcess } from 'node:child_process';
import { fork } from 'node:child_process';
import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import type { WebSocket } from 'ws';
import { WebSocketServer } from 'ws';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { dialSocket, serveRelayLink } from '../../src/services/link/tunnel.js';
import {
  DEFAULT_CHUNK_SIZE,
  decodeChunkFrame,
  encodeAck,
  encodeChunkFrame,
  encodeStreamRequestV2,
} from '../../src/services/link/tunnelV2.js';
import { fastest } from './fastest.js';

const MIB = 1024 * 1024;
const FILM_BYTES = 128 * MIB;
const MAX_UNSENT_BYTES = 4 * MIB;
const ROUNDS = 10;
const THIS_FILE = fileURLToPath(import.meta.url);

/**
 * Prints a row for the tunnel's frames compared with plain `ws`, and one for a film that is forwarded from a local
 * server.
 */
export async function benchLink(): Promise<void> {
  const film = randomBytes(FILM_BYTES);
  const localServer = createServer((_, response) => void response.end(film));
  await once(localServer.listen(LOCAL_PORT, '127.0.0.1'), 'listening');

  const farEnd = fork(THIS_FILE, { execArgv: ['--import', 'tsx'] });
  // The first message from the far end is its port. It has to be consumed here, because speeds()
  // takes the next message as the arrival of a film.
  const [port] = await once(farEnd, 'message');
  const dial = async () => {
    const socket = dialSocket(`ws://127.0.0.1:${port}`, {});
    await once(socket, 'open');
    return socket;
  };
  const [socket, bareSocket] = [await dial(), await dial()];
  // Only this socket gets the agent's side of the tunnel, which answers the stream requests of the
  // far end. The other one stays a plain connection for comparison.
  serveRelayLink(socket);
  const requestId = randomUUID();
  // Encoded once and sent again for each piece, so the bare measurement has frames of the same
  // size but no cost for encoding them.
  const sameFrame = encodeChunkFrame(requestId, film.subarray(0, DEFAULT_CHUNK_SIZE));
  try {
    const [bare, frames] = await speeds(farEnd, [
      () => sendFilm(film, bareSocket, () => sameFrame),
      () => sendFilm(film, socket, (piece) => encodeChunkFrame(requestId, piece)),
    ]);
    console.log(`chunk frames through one socket: ${frames} MB/s (400 are wanted; ws alone sends ${bare})`);
    const [whole] = await speeds(farEnd, [() => farEnd.send('film')]);
    console.log(`a film from the local server through the tunnel: ${whole} MB/s`);
  } finally {
    socket.terminate();
    bareSocket.terminate();
    localServer.close();
    farEnd.kill();
  }
}

/** Returns the speed of each function in MB/s. */
async function speeds(farEnd: ChildProcess, ways: (() => unknown)[]): Promise<number[]> {
  const untilArrived = ways.map((send) => async () => {
    // Listening starts before sending, because the far end may report the arrival while send() is
    // still running, and once() would miss an event that was already emitted.
    const arrived = once(farEnd, 'message');
    await send();
    await arrived;
  });
  // Bytes per millisecond divided by 1000 are MB/s. A film of 134,217,728 bytes that takes 250 ms
  // gives 537.
  return (await fastest(ROUNDS, untilArrived)).map((ms) => Math.round(FILM_BYTES / 1000 / ms));
}

async function sendFilm(film: Buffer, socket: WebSocket, frameOf: (piece: Buffer) => Buffer): Promise<void> {
  for (let at = 0; at < film.length; at += DEFAULT_CHUNK_SIZE) {
    const frame = frameOf(film.subarray(at, at + DEFAULT_CHUNK_SIZE));
    // Below the limit, frames are queued without waiting. Above it, the loop waits until this
    // frame has been written, so that the film does not pile up in memory as unsent data.
    if (socket.bufferedAmount < MAX_UNSENT_BYTES) socket.send(frame);
    else await new Promise((resolve) => socket.send(frame, resolve));
  }
}

/** Acknowledges all received data, and reports when it has the size of a film. */
async function runFarEnd(): Promise<void> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  server.on('connection', (socket) => {
    // Counted for each connection, so the two sockets do not mix their totals.
    let bytes = 0;
    socket.on('message', (raw: Buffer, isBinary) => {
      const frame = isBinary && decodeChunkFrame(raw);
      if (!frame) return;
      socket.send(encodeAck(frame.requestId, frame.payload.length));
      bytes += frame.payload.length;
      // The count is never reset, so each further multiple of the film's size means one more film.
      // This needs a chunk size that divides FILM_BYTES evenly: the bare way sends a full chunk
      // for the last piece too, and a total that steps over the multiple would leave speeds()
      // waiting.
      if (bytes % FILM_BYTES === 0) process.send?.('arrived');
    });
    // Any message from the parent starts a film, whatever its text. The listener is added for each
    // connection, so the request goes out on both sockets, with a new id each time.
    process.on('message', () => socket.send(encodeStreamRequestV2(randomUUID(), 'GET', '/', {})));
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server, 'listening');
  process.send?.((server.address() as AddressInfo).port);
}

if (process.argv[1] === THIS_FILE) await runFarEnd();
