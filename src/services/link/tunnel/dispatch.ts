/** Passes every message of the backend or a relay to its handler, if the sender is allowed to send it. */
import type { RawData, WebSocket } from 'ws';
import type { JsonRecord } from '../../../util/records.js';
import { asRecord } from '../../../util/records.js';
import { handleP2pOffer } from '../../away/p2pAccess.js';
import { requestRescan } from '../../library/libraryScanner.js';
import { answerSubtitleFetch } from '../../library/subtitleFetch.js';
import { answerTveCommand } from '../../tve/tveControl.js';
import { answerRecorderCommand } from '../recorderControls.js';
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
  ['library:rescan', handleLibraryRescan],
  ['library:subtitle_fetch', answerWith(answerSubtitleFetch)],
  ['recording:start', handleRecordingStart],
  ['recording:stop', handleRecordingStop],
  ['direct:open', handleDirectOpen],
  ['p2p_offer', answerWith(handleP2pOffer)],
  ['tve:command', answerWith(answerTveCommand)],
  ['recorder:command', answerWith(answerRecorderCommand)],
]);

/** The messages that a relay may send. It may forward the requests of viewers, but not send commands. */
const RELAY_ALLOWED_TYPES: ReadonlySet<unknown> = new Set([
  'stream_request_v2',
  'hello_ack',
  'ack',
  'cancel',
]);

/** Handles a message. Never throws. */
export function handleMessage(link: TunnelLink, raw: RawData): void {
  const message = parse(raw);
  if (message === null) console.warn('[tunnel] Received non-JSON message');
  else if (serves(link, message.type)) void handle(message, link);
}

/** Answers the requests of a relay on an open socket. Returns the link, with which they can be cancelled. */
export function serveRelayLink(socket: WebSocket): TunnelLink {
  const link = makeLink('relay', socket);
  socket.on('message', (raw) => handleMessage(link, raw));
  return link;
}

/** Returns null for invalid JSON, and an empty record for JSON that is not an object. */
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

async function handle(message: JsonRecord, link: TunnelLink): Promise<void> {
  try {
    await HANDLERS.get(message.type)?.(message, link);
  } catch (error) {
    console.error(`[tunnel] ${message.type} failed`, error);
  }
}

/** Passes the whole message to a service and sends back the record that it returns, if any. */
function answerWith(service: (message: JsonRecord) => Promise<object | null>): Handler {
  return async (message, link) => {
    const answer = await service(message);
    if (answer !== null) sendJson(link, { ...answer });
  };
}

async function handleLibraryRescan(): Promise<void> {
  const { created, removed } = await requestRescan();
  console.log(`[tunnel] library:rescan finished (${created} new, ${removed} removed)`);
}
