/**
 * Keeps a WebSocket to the backend open while the user is signed in. The backend sends commands and the requests of
 * viewers away from home through it.
 */
import type { WebSocket } from 'ws';
import { config } from '../../config.js';
import {
  forgetRejectedAgentCredential,
  getAgentCredential,
  getToken,
  isAuthDead,
  jwtClaims,
  jwtSub,
  refreshToken,
} from '../../session/auth.js';
import { p2pStatusMessage, setP2pStatusSink } from '../away/p2pAccess.js';
import { forgetHlsCachedPlaylist } from '../core/hlsCachedPlaylist.js';
import { replaceCopiedAgentId } from '../core/userConfig.js';
import { mayRecordFrom, standbyLabel } from '../recording/deviceClaim.js';
import { getPrimaryDevice, getPrimarySilentSince } from '../tuners/deviceClient.js';
import { readLastKnownIps } from '../tuners/lastKnownDevices.js';
import { BACKOFF_MAX_MS, backendBackoff } from './backoff.js';
import { keepAlive } from './keepalive.js';
import { handleMessage } from './tunnel/dispatch.js';
import type { TunnelLink } from './tunnel/links.js';
import { dialSocket, makeLink, sendJson, sendOn } from './tunnel/links.js';
import { cancelLinkRequests } from './tunnel/streamForwarding.js';
import { encodeHello } from './tunnelV2.js';

export { serveRelayLink } from './tunnel/dispatch.js';
export type { TunnelLink } from './tunnel/links.js';
export { dialSocket } from './tunnel/links.js';
export { cancelLinkRequests } from './tunnel/streamForwarding.js';

export interface TunnelState {
  phase: 'stopped' | 'signedOut' | 'connected' | 'reconnecting' | 'connecting';
  /** The full delay of the pending reconnect, or null when none is pending. */
  retryInSec: number | null;
}

const NO_TOKEN_RETRY_MS = 10_000;
const TOKEN_EXPIRY_MARGIN_MS = 60_000;
const REJECTED_TOKEN_CODE = 1008;
const INVALID_CREDENTIAL_REASON = 'Invalid recorder credential';
/** The close code when a connection ends without a closing handshake, such as after a network failure. */
const BROKEN_CODE = 1006;
/** When a connection ends so soon after the backend has accepted it, another agent has probably replaced it. */
const CONTESTED_LIFE_MS = 10_000;
/** Agents that replace each other's connections for longer have the same id. Others hear in time which of them is on standby. */
const CONTEST_MS = 180_000;
/** By then, an agent that has taken a new id also knows whether it is on standby. */
const LONG_CONTEST_MS = 2 * CONTEST_MS;
/** How long an agent that gives way leaves the connection to the one that has replaced it. */
const GIVE_WAY_MS = 30 * 60_000;

let stopped = true;
/** True while the user is signed out. No connection attempts are made then. */
let parkedForAuth = false;
/** Counts connection attempts and stops. If it changes during an attempt, that attempt is abandoned. */
let latestDial = 0;
let socket: WebSocket | null = null;
/** The account for which the socket was opened. */
let dialledAccount: string | null = null;
let dialledCredential: string | null = null;
/** Since when each connection has been replaced soon after it was accepted; null when the last one was not. */
let contestedSinceMs: number | null = null;
/** When a connection was last replaced soon after it was accepted. */
let replacedAtMs = 0;
/** True after this agent and one in another home have replaced each other's connections for too long. */
let hasLostContest = false;
/** True when the backend had accepted the last connection before it ended. The work that waits for a connection is then done. */
let wasAccepted = false;
let reconnect: { timer: NodeJS.Timeout; delayMs: number } | null = null;

export function startTunnel(): void {
  if (!stopped) return;
  stopped = false;
  parkedForAuth = false;
  backendBackoff.reset();
  void connect();
}

export function stopTunnel(): void {
  stopped = true;
  latestDial += 1;
  clearReconnect();
  forgetSocket()?.close();
  console.log('[tunnel] Stopped.');
}

/** Called when the session works again. Connects, unless there is a connection or a pending reconnect. */
export function resumeTunnelAfterAuth(): void {
  if (stopped) return;
  if (parkedForAuth) console.log('[tunnel] Auth restored — resuming connection attempts.');
  parkedForAuth = false;
  backendBackoff.reset();
  // Replace an attempt that has already started, because it may use the old token.
  if (socket === null && reconnect === null) void connect();
}

/**
 * Called after a sign-in. Reconnects if it was another account, because the backend assigns a socket to an account only
 * when it opens. Returns whether it reconnects.
 */
export async function followSignedInAccount(): Promise<boolean> {
  if (stopped || socket === null) return false;
  const account = jwtSub(await getValidToken());
  if (account === null || socket === null || account === dialledAccount) return false;
  console.log(
    '[tunnel] Signed in as a different account — redialling so the backend files this recorder under it',
  );
  redial('account changed');
  return true;
}

/** Called after a sign-out. Closes the socket, because the old account must not send commands to this agent any more. */
export function disconnectAccount(): void {
  if (!stopped) redial('signed out'); // also replaces an attempt that uses the old account's token
}

export function getTunnelState(): TunnelState {
  if (stopped) return { phase: 'stopped', retryInSec: null };
  if (parkedForAuth) return { phase: 'signedOut', retryInSec: null };
  if (socket !== null && socket.readyState === socket.OPEN) return { phase: 'connected', retryInSec: null };
  if (reconnect !== null) return { phase: 'reconnecting', retryInSec: Math.round(reconnect.delayMs / 1000) };
  return { phase: 'connecting', retryInSec: null };
}

function redial(why: string): void {
  forgetSocket()?.close(1000, why);
  clearReconnect();
  parkedForAuth = false;
  backendBackoff.reset();
  void connect();
}

/** Connects to the backend. Never rejects: a failure schedules the next attempt. */
async function connect(tokenRejected = false): Promise<void> {
  if (stopped || parkedForAuth) return;
  latestDial += 1;
  const dial = latestDial;
  try {
    if (tokenRejected) {
      console.log('[tunnel] Token rejected by server, refreshing...');
      const renewed = await refreshToken();
      if (dial !== latestDial) return;
      if (!renewed && isAuthDead())
        return park('Token refresh failed and auth is dead — PARKED until sign-in.');
    }
    const token = await getValidToken();
    const credential = await getAgentCredential();
    if (dial !== latestDial) return;
    if (token === null) {
      if (isAuthDead()) return park('Not signed in — PARKED until sign-in.');
      console.warn('[tunnel] No auth token — retrying in 10 s');
      return connectAfter(NO_TOKEN_RETRY_MS);
    }
    console.log('[tunnel] Connecting to backend…');
    socket = dialSocket(
      buildTunnelUrl(token),
      credential === null ? {} : { 'X-Agent-Credential': credential },
    );
    dialledAccount = jwtSub(token);
    dialledCredential = credential;
    serve(socket);
  } catch (error) {
    if (dial !== latestDial) return;
    const delayMs = backendBackoff.next();
    console.error(`[tunnel] Could not dial — trying again in ${delayMs / 1000}s`, error);
    connectAfter(delayMs, tokenRejected);
  }
}

function serve(opened: WebSocket): void {
  const link = makeLink('cloud', opened);
  opened.on('open', () => {
    console.log('[tunnel] Connected to backend');
    sendOn(link, encodeHello(config.agentVersion));
    setP2pStatusSink((status) => sendJson(link, status));
    sendJson(link, p2pStatusMessage());
    keepAlive(opened, {
      tag: '[tunnel]',
      name: 'backend',
      onPing: () => console.log('[tunnel] client ping'),
    });
  });
  opened.on('ping', () => console.log('[tunnel] ping received'));
  opened.on('message', (raw) => handleMessage(link, raw));
  opened.on('error', (error) => {
    if (opened === socket) console.error('[tunnel] Error:', error.message);
  });
  opened.on('close', (code, reason) => {
    cancelLinkRequests(link);
    if (opened === socket) followLoss(link, code, reason.toString());
    else if (!stopped)
      console.log(`[tunnel] Superseded socket closed (code=${code}) — the current connection stays up`);
  });
}

function followLoss(link: TunnelLink, code: number, reason: string): void {
  socket = null; // the backend's settings still count, or no film would play at home during an outage
  followContest(link, code);
  wasAccepted = link.acceptedAtMs !== null;
  const tokenRejected = code === REJECTED_TOKEN_CODE;
  if (tokenRejected && reason === INVALID_CREDENTIAL_REASON) {
    console.warn(
      '[tunnel] Recorder credential refused (revoked) — forgetting it; reconnecting with the session.',
    );
    forgetAgentCredential(dialledCredential);
  }
  if (tokenRejected && isAuthDead()) {
    park(
      'Token rejected (1008) and auth is dead — PARKED. No further connection attempts until sign-in succeeds.',
    );
    return;
  }
  const delayMs = isLeftToRecorder() ? BACKOFF_MAX_MS : backendBackoff.next();
  console.log(
    `[tunnel] Disconnected (code=${code} reason=${reason || 'none'}) — reconnecting in ${delayMs / 1000}s`,
  );
  connectAfter(delayMs, tokenRejected);
}

/**
 * Ends a contest with another agent of the account. If this one runs from a copy of another computer's home folder, it gets an id
 * of its own: with one id, both agents count as the household's recorder and record every programme twice. If the contest goes on,
 * both are recorders, such as in two homes, and this one leaves the connection to the other.
 */
function followContest({ acceptedAtMs }: TunnelLink, code: number): void {
  const now = Date.now();
  const isContested = acceptedAtMs !== null && now - acceptedAtMs < CONTESTED_LIFE_MS && code !== BROKEN_CODE;
  contestedSinceMs = isContested ? (contestedSinceMs ?? now) : null;
  if (contestedSinceMs === null) {
    if (acceptedAtMs !== null) hasLostContest = false; // the other agent has left the connection to this one
    return;
  }
  replacedAtMs = now;
  // The credential was issued for the old id. The session continues without it.
  if (now - contestedSinceMs >= CONTEST_MS && replaceCopiedAgentId())
    forgetAgentCredential(dialledCredential);
  // An agent without a tuner gives way first, because viewers could only watch films through it.
  const limitMs = getPrimaryDevice() === null ? CONTEST_MS : LONG_CONTEST_MS;
  if (now - contestedSinceMs >= limitMs) hasLostContest = true;
}

/**
 * Returns true while this agent leaves the connection to the household's recorder, because it is on standby or away from home, or to
 * the recorder of another home. The backend keeps one connection per account, so a new one would end that of the other agent, and
 * with it the streams of viewers away from home.
 */
export function isLeftToRecorder(): boolean {
  const givesWay =
    Math.abs(Date.now() - replacedAtMs) < GIVE_WAY_MS && (hasLostContest || isAwayFromTuners());
  // With several tuner devices, an agent that owns only one of the others is not on standby, but does not record either.
  const mayRecord = standbyLabel() === null && mayRecordFrom(getPrimaryDevice()?.DeviceID).allowed;
  return wasAccepted && (givesWay || !mayRecord);
}

/** Returns true when the household has a tuner device, but it does not answer here. */
function isAwayFromTuners(): boolean {
  const isFound = getPrimaryDevice() !== null && getPrimarySilentSince() === null;
  return !isFound && readLastKnownIps().length > 0;
}

function park(why: string): void {
  parkedForAuth = true;
  console.warn(`[tunnel] ${why}`);
}

function forgetAgentCredential(credential: string | null): void {
  forgetRejectedAgentCredential(credential).catch((error: unknown) =>
    console.error('[tunnel] The credential could not be forgotten', error),
  );
}

function connectAfter(delayMs: number, tokenRejected = false): void {
  const timer = setTimeout(() => {
    reconnect = null;
    if (isLeftToRecorder()) connectAfter(BACKOFF_MAX_MS, tokenRejected);
    else void connect(tokenRejected);
  }, delayMs).unref();
  reconnect = { timer, delayMs };
}

function clearReconnect(): void {
  clearTimeout(reconnect?.timer);
  reconnect = null;
}

/** Removes the socket, and resets the account's settings that came through it. Returns the socket, which may still be open. */
function forgetSocket(): WebSocket | null {
  const forgotten = socket;
  socket = null;
  forgetHlsCachedPlaylist();
  return forgotten;
}

/** Returns the access token, which is renewed first if it expires soon. */
async function getValidToken(): Promise<string | null> {
  const token = await getToken();
  const { exp } = jwtClaims(token);
  if (typeof exp !== 'number' || exp * 1000 >= Date.now() + TOKEN_EXPIRY_MARGIN_MS) return token;
  console.log('[tunnel] Token expired, refreshing...');
  await refreshToken();
  return getToken();
}

function buildTunnelUrl(token: string): string {
  const base = config.backendUrl.replace(/^http/, 'ws'); // https becomes wss
  return `${base}/agent/tunnel?token=${encodeURIComponent(token)}`;
}
