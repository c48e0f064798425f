/** A player away from home that uses a WebRTC data channel. */
import type { DataChannel } from 'node-datachannel';
import { PeerConnection } from 'node-datachannel';
import type { AgentFrame } from '../../src/services/away/p2pProtocol.js';
import {
  decodeChunk,
  P2P_CHANNEL_LABEL,
  P2P_PROTOCOL,
  parseAgentFrame,
} from '../../src/services/away/p2pProtocol.js';
import { errorText } from '../../src/util/records.js';

const MAX_TRIES = 5;

type MessageListener = Parameters<DataChannel['onMessage']>[0];

export interface P2pPlayer {
  readonly channel: DataChannel;
  /** All received messages, oldest first. For a chunk, only the length of its payload. */
  readonly received: (AgentFrame | { t: 'chunk'; id: number; bytes: number })[];
  /** Sends a request and resolves with the agent's response. Rejects when the connection ends first. */
  request(path: string, request: P2pRequest): Promise<P2pResponse>;
  /** Resolves when the agent has ended the connection. */
  readonly closed: Promise<void>;
  close(): void;
}

export interface P2pRequest {
  ticket: string;
  id?: number;
  method?: string;
  headers?: Record<string, string>;
}

export interface P2pResponse {
  status: number;
  headers: Record<string, string>;
  body: Buffer;
  /** Why the request failed, or null when it was answered. */
  error: string | null;
}

export interface P2pPlayerOptions {
  label?: string;
  protocol?: string;
}

export interface P2pOffer {
  readonly sdp: string;
  readonly connection: PeerConnection;
  readonly channel: DataChannel;
}

/** Creates a player's connection and its offer, for which there is no answer yet. */
export async function offerP2p({
  label = P2P_CHANNEL_LABEL,
  protocol = P2P_PROTOCOL,
}: P2pPlayerOptions = {}): Promise<P2pOffer> {
  const connection = new PeerConnection('player', { iceServers: [] });
  const gathered = new Promise<void>((resolve) =>
    connection.onGatheringStateChange((state) => state === 'complete' && resolve()),
  );
  const channel = connection.createDataChannel(label, { protocol });
  await gathered;
  return { sdp: connection.localDescription()?.sdp ?? '', connection, channel };
}

/** Connects to an agent. `signal` sends an offer to the agent, as the backend does, and returns its answer. */
export async function connectP2pPlayer(
  signal: (offer: string) => Promise<string>,
  options?: P2pPlayerOptions,
): Promise<P2pPlayer> {
  const received: P2pPlayer['received'] = [];
  const waiting = new Map<number, { response: P2pResponse; pieces: Buffer[]; done(): void }>();
  let nextId = 1;
  const onMessage: MessageListener = (message) => {
    if (typeof message === 'string') {
      const frame = parseAgentFrame(message);
      if (frame) take(frame);
      return;
    }
    const chunk = decodeChunk(Buffer.from(message as Buffer));
    if (!chunk) return;
    received.push({ t: 'chunk', id: chunk.id, bytes: chunk.payload.length });
    waiting.get(chunk.id)?.pieces.push(chunk.payload);
  };

  function take(frame: AgentFrame): void {
    received.push(frame);
    const entry = waiting.get(frame.id);
    if (!entry) return;
    if (frame.t !== 'end') entry.response.status = frame.s;
    if (frame.t === 'head') entry.response.headers = frame.h;
    if (frame.t === 'err') entry.response.error = frame.e;
    if (frame.t !== 'head') entry.done();
  }

  let link: Awaited<ReturnType<typeof openChannel>> = null;
  for (let tries = 0; link === null; tries++) {
    if (tries === MAX_TRIES) throw new Error('the library could not connect');
    link = await openChannel(signal, onMessage, options);
  }
  const { connection, channel, closed } = link;

  return {
    channel,
    received,
    closed,
    request(path, { ticket, id = nextId++, method, headers }) {
      return new Promise((resolve, reject) => {
        const response: P2pResponse = { status: 0, headers: {}, body: Buffer.alloc(0), error: null };
        const pieces: Buffer[] = [];
        const done = () => {
          waiting.delete(id);
          resolve({ ...response, body: Buffer.concat(pieces) });
        };
        waiting.set(id, { response, pieces, done });
        void closed.then(() => reject(new Error('the connection has ended')));
        channel.sendMessage(JSON.stringify({ t: 'req', id, m: method, p: path, h: headers, tk: ticket }));
      });
    },
    close: () => connection.close(),
  };
}

/**
 * Returns null when the library has failed to connect. On a busy machine, the offering side sometimes rejects the agent's
 * certificate, because it checks the certificate before it has stored the answer. The next offer then works.
 */
async function openChannel(
  signal: (offer: string) => Promise<string>,
  onMessage: MessageListener,
  options?: P2pPlayerOptions,
): Promise<{ connection: PeerConnection; channel: DataChannel; closed: Promise<void> } | null> {
  const { sdp, connection, channel } = await offerP2p(options);
  channel.onMessage(onMessage); // the agent can close the channel as soon as it is open
  const opened = new Promise<void>((resolve) => channel.onOpen(resolve));
  const closed = new Promise<void>((resolve) => channel.onClosed(resolve)).then(() => connection.close());
  const failed = new Promise<null>((resolve) =>
    connection.onStateChange((state) => state === 'failed' && resolve(null)),
  );
  const answer = await signal(sdp);
  try {
    connection.setRemoteDescription(answer, 'answer');
  } catch (error) {
    // The agent may have closed the connection before the library has read the whole answer.
    if (!errorText(error).includes('without ICE transport')) throw error;
  }
  if ((await Promise.race([opened, closed, failed])) !== null) return { connection, channel, closed };
  connection.close();
  return null;
}
