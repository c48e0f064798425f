/** Sends pings on the agent's WebSockets, and closes a connection whose peer does not answer. */
import type { WebSocket } from 'ws';

const CLIENT_PING_INTERVAL_MS = 20_000;
/** Allows for two lost pings, and some time for a peer that answers late. */
const PONG_DEADLINE_MS = 50_000;

export interface KeepaliveOptions {
  /** The beginning of the log lines, such as "[tunnel]". */
  tag: string;
  name: string;
  onPing?: () => void;
}

/** Checks an open socket until it closes. */
export function keepAlive(socket: WebSocket, { tag, name, onPing }: KeepaliveOptions): void {
  let lastSeenAt = Date.now();
  const noteSignOfLife = () => {
    lastSeenAt = Date.now();
  };
  socket.on('ping', noteSignOfLife);
  socket.on('pong', noteSignOfLife);
  socket.on('message', noteSignOfLife); // pongs are late when much data is being received
  const pulses = setInterval(() => {
    const pulse = keepalivePulse(socket, lastSeenAt, PONG_DEADLINE_MS);
    if (pulse === 'ping') onPing?.();
    if (pulse !== 'terminated') return;
    const silentSec = Math.round((Date.now() - lastSeenAt) / 1000);
    console.warn(`${tag} No answer from ${name} in ${silentSec}s — connection is half-open, reconnecting`);
  }, CLIENT_PING_INTERVAL_MS).unref();
  socket.on('close', () => clearInterval(pulses));
}

/**
 * Returns whether the peer has been silent for longer than the deadline. A `lastSeenAt` of 0 means that there is no
 * peer.
 */
export function peerIsDead(now: number, lastSeenAt: number, deadlineMs: number): boolean {
  return lastSeenAt > 0 && now - lastSeenAt > deadlineMs;
}

export function keepalivePulse(
  socket: WebSocket,
  lastSeenAt: number,
  deadlineMs: number,
  now = Date.now(),
): 'idle' | 'ping' | 'terminated' {
  if (socket.readyState !== socket.OPEN) return 'idle';
  if (!peerIsDead(now, lastSeenAt, deadlineMs)) {
    socket.ping();
    return 'ping';
  }
  socket.terminate(); // `close` would wait for an answer, which cannot arrive
  return 'terminated';
}
