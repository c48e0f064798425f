/** Tells a quiet peer from a dead one. */
import type { WebSocket } from 'ws';

export const CLIENT_PING_INTERVAL_MS = 20_000;
/** Two missed pings and a grace: a computer that has just woken answers late without being gone. */
export const PONG_DEADLINE_MS = 50_000;

/** A last-seen time of 0 means that there is nobody to judge. */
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
  const silentSec = Math.round((now - lastSeenAt) / 1000);
  console.warn(`[tunnel] No answer from backend in ${silentSec}s — connection is half-open, reconnecting`);
  socket.terminate(); // a closing handshake would wait on the very path that has stopped working
  return 'terminated';
}
