/** Measures how fast a recording is sent to a peer-to-peer player. This file is also the program of the player. */
import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { PeerConnection } from 'node-datachannel';
import { P2P_MAX_MESSAGE_BYTES } from '../../src/services/away/p2pProtocol.js';
import { createP2pServer } from '../../src/services/away/p2pServer.js';
import { LOCAL_PORT } from '../../src/services/core/localPort.js';
import { SEGMENT_TYPE, serveFile } from '../../src/services/server/localServer/files.js';
import { connectP2pPlayer } from '../away/p2pPlayer.js';
import { createDirect } from '../backend/direct.js';
import { startHomeNetwork } from '../router/homeNetwork.js';
import { fastest } from './fastest.js';

const MIB = 1024 * 1024;
const FILM_BYTES = 16 * MIB;
const HIGH_WATER_BYTES = MIB;
const LOW_WATER_BYTES = MIB / 4;
const ROUNDS = 40;
const THIS_FILE = fileURLToPath(import.meta.url);

/** Prints the speed from the file to the player, and compares it with the speed of the WebRTC library alone. */
export async function benchP2p(): Promise<void> {
  const network = await startHomeNetwork(); // the library does not connect over the loopback interface
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const film = join(folder, 'film.ts');
  writeFileSync(film, randomBytes(FILM_BYTES));
  const localServer = createServer((_, response) => void serveFile(response, film, SEGMENT_TYPE));
  await once(localServer.listen(LOCAL_PORT, '127.0.0.1'), 'listening');

  const backend = createDirect();
  const server = createP2pServer({ getCredentials: () => backend });
  const player = fork(THIS_FILE, [backend.ticket()], { execArgv: ['--import', 'tsx'] });
  try {
    const answer = await server.answer((await once(player, 'message'))[0], null, null);
    player.send(answer.ok ? answer.sdp : '');
    const bare = new PeerConnection('bare', { iceServers: [], maxMessageSize: P2P_MAX_MESSAGE_BYTES });
    player.send(await answerBare(bare, (await once(player, 'message'))[0]));
    await once(player, 'message');
    const send = async (by: 'agent' | 'bare') => {
      player.send(by);
      await once(player, 'message');
    };
    const [agentMs = 0, bareMs = 0] = await fastest(ROUNDS, [() => send('agent'), () => send('bare')]);
    const speed = Math.round(FILM_BYTES / 1000 / agentMs);
    console.log(
      `a recording over a data channel: ${speed} MB/s, ${(bareMs / agentMs).toFixed(2)} of the library alone`,
    );
    bare.close();
  } finally {
    server.close();
    localServer.close();
    player.kill();
    await network.close();
    rmSync(folder, { recursive: true });
  }
}

/** Answers each request with the size of a film, by repeating one message. The send buffer has the agent's limits. */
async function answerBare(connection: PeerConnection, offer: string): Promise<string> {
  connection.onDataChannel((channel) => {
    channel.onClosed(() => {});
    channel.setBufferedAmountLowThreshold(LOW_WATER_BYTES);
    let id = 0;
    let left = 0;
    const message = Buffer.alloc(P2P_MAX_MESSAGE_BYTES);
    const send = () => {
      while (left > 0 && channel.bufferedAmount() <= HIGH_WATER_BYTES) {
        channel.sendMessageBinary(message);
        left -= message.length;
        if (left <= 0) channel.sendMessage(JSON.stringify({ t: 'end', id, n: FILM_BYTES }));
      }
    };
    channel.onBufferedAmountLow(send);
    channel.onMessage((request) => {
      id = JSON.parse(String(request)).id;
      message.writeUInt32BE(id);
      left = FILM_BYTES;
      send();
    });
  });
  const gathered = new Promise<void>((resolve) =>
    connection.onGatheringStateChange((state) => state === 'complete' && resolve()),
  );
  connection.setRemoteDescription(offer, 'offer');
  await gathered;
  return connection.localDescription()?.sdp ?? '';
}

/**
 * Requests the film from the agent or from the bare library, as the benchmark demands, and reports when it has
 * arrived.
 */
async function runPlayer(ticket: string): Promise<void> {
  const connect = () =>
    connectP2pPlayer(async (offer) => {
      process.send?.(offer);
      const [answer] = await once(process, 'message');
      return answer;
    });
  const players = { agent: await connect(), bare: await connect() };
  process.on('message', async (by: 'agent' | 'bare') => {
    const { body } = await players[by].request('/recording/film/film.ts', { ticket });
    process.send?.(body.length);
  });
  process.send?.('ready');
}

if (process.argv[1] === THIS_FILE) await runPlayer(process.argv[2] ?? '');
