/**
 * Starts and stops the peer-to-peer server as the user chooses, and reports its state to the backend and the tray. It
 * accepts the tickets of direct access, so both are allowed by the same heartbeat reply.
 */
import { config } from '../../config.js';
import type { JsonRecord } from '../../util/records.js';
import { errorText, numberOrNull } from '../../util/records.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { getP2pEnabled, setP2pEnabled } from '../core/userConfig.js';
import { getDirectCredentials } from './directAccess.js';
import { P2P_PROTOCOL } from './p2pProtocol.js';
import type { P2pServer, P2pStats } from './p2pServer.js';
import { createP2pServer, DEFAULT_MAX_PEERS, P2P_PEERS_PER_VIEWER } from './p2pServer.js';
import { loadWebRtcModule } from './webRtc.js';

/** Why peer-to-peer is not available in this run: the environment disables it, or the library cannot be loaded. */
export type P2pUnavailable = 'env' | 'native';

const READINESS_POLL_MS = 15_000;

let server: P2pServer | null = null;
let disabled: P2pUnavailable | null = null;
/** The state in the last message to the backend. */
let toldReady = false;
/** Needed because direct access can expire without an event. */
const readinessPoll = createRepeatedTask(notifyP2pReadiness, {
  everyMs: READINESS_POLL_MS,
  firstAfterMs: 0,
  failure: '[p2p] the readiness could not be reported',
});
let sendStatus: (message: JsonRecord) => void = () => {};
let trayListener = () => {};

export function startP2pAccess(): void {
  if (server || disabled) return;
  if (!getP2pEnabled()) {
    console.log('[p2p] off (turned off on this recorder)');
    return;
  }
  if (config.p2p === '0') {
    disabled = 'env';
    console.log('[p2p] off (TREVIK_P2P=0)');
    return;
  }
  if (loadWebRtcModule() === null) {
    disabled = 'native';
    return;
  }
  server = createP2pServer({
    getCredentials: getDirectCredentials,
    maxPeers: maxPeers(),
    maxPeersPerViewer: peersPerViewer(),
    onChange: tellTray,
  });
  console.log(
    `[p2p] ready to answer (${P2P_PROTOCOL}, up to ${maxPeers()} peers, ${peersPerViewer()} per viewer)`,
  );
  readinessPoll.start();
}

/** Closes all connections. */
export function stopP2pAccess(): void {
  readinessPoll.stop();
  server?.close();
  server = null;
}

/** Returns the answer for the backend, or null when the offer has no valid id to answer to. */
export async function handleP2pOffer(message: JsonRecord): Promise<JsonRecord | null> {
  const { requestId, sdp, iceServers, group } = message;
  if (typeof requestId !== 'string' || requestId === '' || requestId.length > 64) return null;
  const answer = { type: 'p2p_answer', requestId };
  if (!server || !getP2pEnabled())
    return { ...answer, error: disabled === 'native' ? 'unavailable' : 'disabled' };
  try {
    const result = await server.answer(sdp, iceServers, group);
    return { ...answer, ...(result.ok ? { sdp: result.sdp } : { error: result.error }) };
  } catch (error) {
    console.warn(`[p2p] answering failed: ${errorText(error)}`);
    return { ...answer, error: 'internal' };
  }
}

export function p2pStatusMessage(): JsonRecord {
  return {
    type: 'p2p_status',
    protocol: P2P_PROTOCOL,
    ready: isP2pReady(),
    maxPeers: maxPeers(),
    peersPerViewer: peersPerViewer(),
  };
}

/** Sets the function that sends a message to the backend. */
export function setP2pStatusSink(send: (message: JsonRecord) => void): void {
  sendStatus = send;
}

/** Reports to the backend and the tray whether offers are accepted. Without `force`, only if that has changed. */
export function notifyP2pReadiness(force = false): void {
  const ready = isP2pReady();
  if (!force && ready === toldReady) return;
  toldReady = ready;
  if (!ready) server?.disconnectAll('direct access is not allowed'); // otherwise a download could continue for hours
  try {
    sendStatus(p2pStatusMessage());
  } catch {
    // every new tunnel sends the status again
  }
  tellTray();
}

/** Sets the function that is called when the state or the number of viewers may have changed. */
export function setP2pTrayListener(listener: () => void): void {
  trayListener = listener;
}

export function p2pTrayWords(): string {
  if (disabled === 'native') return 'Peer-to-peer: not available on this computer';
  if (disabled !== 'env' && !getP2pEnabled()) return 'Peer-to-peer: turned off';
  if (!isP2pReady()) return 'Peer-to-peer: off';
  const viewers = getP2pStats()?.viewersNow ?? 0;
  if (viewers === 0) return 'Peer-to-peer: ready';
  return `Peer-to-peer: on (${viewers} ${viewers === 1 ? 'viewer' : 'viewers'})`;
}

/** Stores the user's choice. Disabling peer-to-peer disconnects its viewers. */
export function setP2pEnabledFromControls(enabled: boolean): void {
  setP2pEnabled(enabled);
  console.log(`[p2p] switch → ${enabled ? 'on' : 'off'}`);
  if (enabled) startP2pAccess();
  else stopP2pAccess();
  notifyP2pReadiness(true);
}

export function isP2pSwitchOn(): boolean {
  return getP2pEnabled();
}

export function p2pUnavailableReason(): P2pUnavailable | null {
  return disabled;
}

export function getP2pStats(): P2pStats | null {
  return server?.stats() ?? null;
}

/** Returns whether offers are accepted now. */
export function isP2pReady(): boolean {
  const { deviceKey, deviceId } = getDirectCredentials();
  return server !== null && getP2pEnabled() && deviceKey !== null && deviceId !== null;
}

function tellTray(): void {
  try {
    trayListener();
  } catch (error) {
    console.warn('[p2p] the change could not be shown', error);
  }
}

function maxPeers(): number {
  return wholeNumber(config.p2pMaxPeers, 32) ?? DEFAULT_MAX_PEERS;
}

/** Returns the maximum number of connections of one viewer. */
export function peersPerViewer(): number {
  const wanted = wholeNumber(config.p2pPeersPerViewer, 8) ?? P2P_PEERS_PER_VIEWER;
  return Math.min(wanted, maxPeers());
}

function wholeNumber(text: string | undefined, max: number): number | null {
  const number = numberOrNull(text);
  return number !== null && Number.isInteger(number) && number >= 1 && number <= max ? number : null;
}
