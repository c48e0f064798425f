/** Tells a quiet peer from a dead one, on every socket that this agent keeps open. */
import type { WebSocket } from 'ws';

const CLIENT_PING_INTERVAL_MS = 20_000;
/** Two missed pings and a grace: a computer that has just woken answers late without being gone. */
const PONG_DEADLINE_MS = 50_000;

export interface KeepaliveOptions {
  /** Begins the log line about a peer that has gone silent. */
  tag: string;
  name: string;
  onPing?: () => void;
}

/** For a socket that has opened, until it closes. */
export function keepAlive(socket: WebSocket, { tag, name, onPing }: KeepaliveOptions): void {
  let lastSeenAt = Date.now();
  const noteSignOfLife = () => {
    lastSeenAt = Date.now();
  };
  socket.on('ping', noteSignOfLife);
  socket.on('pong', noteSignOfLife);
  socket.on('message', noteSignOfLife); // a busy link's pongs are late
  const pulses = setInterval(() => {
    const pulse = keepalivePulse(socket, lastSeenAt, PONG_DEADLINE_MS);
    if (pulse === 'ping') onPing?.();
    if (pulse !== 'terminated') return;
    const silentSec = Math.round((Date.now() - lastSeenAt) / 1000);
    console.warn(`${tag} No answer from ${name} in ${silentSec}s — connection is half-open, reconnecting`);
  }, CLIENT_PING_INTERVAL_MS).unref();
  socket.on('close', () => clearInterval(pulses));
}

/** Exactly the deadline is not yet too late. A last-seen time of 0 means that there is nobody to judge. */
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
  socket.terminate(); // a closing handshake would wait on the very path that has stopped working
  return 'terminated';
}
