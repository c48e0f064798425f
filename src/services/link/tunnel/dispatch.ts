/** Hands every message of a link to whoever answers it, if the link may ask for such a thing at all. */
import type { RawData, WebSocket } from 'ws';
import { handleP2pOffer } from '../../away/p2pAccess.js';
import { answerTveCommand } from '../../tve/tveControl.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord } from '../../util/records.js';
import { handleDirectOpen } from './directOpen.js';
import { applyHelloAck } from './helloAck.js';
import type { TunnelLink } from './links.js';
import { makeLink, sendJson } from './links.js';
import { handleRecordingStart, handleRecordingStop } from './recordingCommands.js';
import { handleAck, handleCancel, handleStreamRequestV2 } from './streamForwarding.js';
import { handleStreamRequest } from './streamRequestV1.js';

type Handler = (message: JsonRecord, link: TunnelLink) => void | Promise<void>;

const HANDLERS = new Map<unknown, Handler>([
  ['hello_ack', applyHelloAck],
  ['stream_request', handleStreamRequest],
  ['stream_request_v2', handleStreamRequestV2],
  ['ack', handleAck],
  ['cancel', handleCancel],
  ['recording:start', handleRecordingStart],
  ['recording:stop', handleRecordingStop],
  ['direct:open', handleDirectOpen],
  ['p2p_offer', answerP2pOffer],
  ['tve:command', handleTveCommand],
]);

/** A relay carries viewers' requests and has no say over this recorder. */
const RELAY_ALLOWED_TYPES: ReadonlySet<unknown> = new Set([
  'stream_request_v2',
  'hello_ack',
  'ack',
  'cancel',
]);

/** Never fails: no message can keep the next one from being handled. */
export function handleMessage(link: TunnelLink, raw: RawData): void {
  const message = parse(raw);
  if (message === null) console.warn('[tunnel] Received non-JSON message');
  else if (serves(link, message.type)) void handle(message, link);
}

/** Answers a relay's requests on the open socket. The relay link keeps the answer, to cancel them when it closes. */
export function serveRelayLink(socket: WebSocket): TunnelLink {
  const link = makeLink('relay', socket);
  socket.on('message', (raw) => handleMessage(link, raw));
  return link;
}

/** JSON that is no object counts as a message without a type. */
function parse(raw: RawData): JsonRecord | null {
  try {
    return asRecord(JSON.parse(raw.toString()));
  } catch {
    return null;
  }
}

function serves(link: TunnelLink, type: unknown): boolean {
  if (link.kind === 'cloud' || RELAY_ALLOWED_TYPES.has(type)) return true;
  const name = typeof type === 'string' ? type : JSON.stringify(type);
  console.warn(`[relay] refusing '${name}' — a relay may only ask for video`);
  return false;
}

async function answerP2pOffer(message: JsonRecord, link: TunnelLink): Promise<void> {
  const answer = await handleP2pOffer(message);
  if (answer !== null) sendJson(link, answer);
}

async function handleTveCommand(message: JsonRecord, link: TunnelLink): Promise<void> {
  const result = await answerTveCommand(message);
  if (result !== null) sendJson(link, { ...result });
}

async function handle(message: JsonRecord, link: TunnelLink): Promise<void> {
  try {
    await HANDLERS.get(message.type)?.(message, link);
  } catch (error) {
    console.error(`[tunnel] ${message.type} failed`, error);
  }
}
