/**
 * Keeps the sessions of viewers away from home. Each of their streams uses the upload of the home connection, and a live
 * one also a tuner. So the number of sessions is limited, and a session ends when its player is silent or stands still.
 */
import { config } from '../../config.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import type { AwayPath, StreamPath } from './streamPath.js';

export type SessionKind = 'live' | 'recording';

export interface RemoteStreamRefusal {
  error: string;
  code: 'remote_stream_limit';
  limit: number;
  retryAfterSec: number;
}

export interface RemoteSessionInfo {
  path: AwayPath;
  kind: SessionKind;
  target: string;
  ageSec: number;
  sinceRequestSec: number;
  sinceProgressSec: number;
  positionSec: number | null;
  bytes: number;
}

export interface RemoteUsageDay {
  /** The local date, such as "2026-03-01". */
  day: string;
  cloudBytes: number;
  relayBytes: number;
  directBytes: number;
  p2pBytes: number;
}

export interface RemoteSweepResult {
  expired: string[];
  killed: string[];
  unreapable: string[];
}

/** The functions of the live streams that are needed here. */
export interface LiveStreams {
  isActive(channel: string): boolean;
  isBreakWatched(channel: string): boolean;
  /** Returns who has requested the channel lately, except `key`. A key is a path, or "p2p:" and the viewer's id. */
  otherConsumers(channel: string, key: string): string[];
  release(channel: string): void;
  stop(channel: string): void;
}

interface RemoteSession {
  key: string;
  path: AwayPath;
  kind: SessionKind;
  target: string;
  firstSeen: number;
  lastRequest: number;
  lastPositionSec: number;
  lastProgressAt: number;
  bytes: number;
  warnedNoClient: boolean;
  /** The number of playlist requests that have not been answered yet. */
  pending: number;
  served: boolean;
}

const DEFAULT_MAX_REMOTE_STREAMS = 2;
const LAN_ACTIVE_MS = 60_000;
/** When a refused player may try again. */
const RETRY_AFTER_SEC = 15;
/** How long a session must be silent, when its channel has ended, before another viewer can take its place. */
const ENDED_CHANNEL_SILENCE_MS = 20_000;
/** Smaller changes of the position do not count as progress: a paused player reports slightly different positions. */
const PROGRESS_STEP_SEC = 0.5;
const MAX_USAGE_DAYS = 3;
const SWITCH_LOG_INTERVAL_MS = 60_000;
const MAX_SWITCH_LOG_KEYS = 200;

const sessions = new Map<string, RemoteSession>();
const usageByDay = new Map<string, RemoteUsageDay>();
/** When a player at home last requested a stream. Also kept while the limits are off, for when they are switched on. */
const lanTouch = new Map<string, number>();
const lastSwitchLogAt = new Map<string, number>();
let remoteLimitsEnabled = false;
/** Runs as long as there are sessions. */
const sweeps = createRepeatedTask(sweepRemoteSessions, {
  everyMs: config.remoteSweepMs,
  failure: '[remoteSessions] sweep failed',
});
let streams: LiveStreams | null = null;

export function setLiveStreams(live: LiveStreams): void {
  streams = live;
}

/** Sets the backend's switch. While it is off, sessions are not counted, refused or ended. */
export function setRemoteLimitsEnabled(enabled: boolean): void {
  if (enabled === remoteLimitsEnabled) return;
  remoteLimitsEnabled = enabled;
  console.log(`[remoteSessions] remote limits ${enabled ? 'ENABLED' : 'disabled'}`);
  if (enabled) return;
  sessions.clear();
  sweeps.stop();
}

/**
 * Registers a request for an away stream. Returns a refusal when the limit is reached, but never for a running
 * session.
 */
export function admitRemoteStream(
  path: StreamPath,
  kind: SessionKind,
  target: string,
  now = Date.now(),
): RemoteStreamRefusal | null {
  if (path === 'lan' || !remoteLimitsEnabled) return null;
  const key = sessionKey(path, kind, target);
  const known = sessions.get(key);
  if (known) {
    known.lastRequest = now;
    return null;
  }
  // The same stream on another path is the same viewer: the player has switched to this path.
  const moved = sessionOf(kind, target);
  const limit = getMaxRemoteStreams();
  if (moved) sessions.delete(moved.key);
  else {
    if (sessions.size >= limit) forgetEndedChannels(now);
    if (sessions.size >= limit) return refusal(limit);
  }
  sessions.set(key, {
    firstSeen: now,
    lastPositionSec: -1,
    lastProgressAt: now,
    warnedNoClient: false,
    served: false,
    ...moved,
    key,
    path,
    kind,
    target,
    lastRequest: now,
    bytes: 0,
    pending: 0,
  });
  sweeps.start();
  if (moved) logMove(moved.key, key, path, limit, now);
  else console.log(`[remoteSessions] admitted ${key} (${sessions.size}/${limit})`);
  return null;
}

/**
 * Call this before the playlist of an admitted request is sent, and the returned function afterwards, with whether it
 * was sent. A session that never gets a playlist ends. A newer session of the same viewer is not affected.
 */
export function expectPlaylist(
  path: StreamPath,
  kind: SessionKind,
  target: string,
): (served: boolean) => void {
  const session = sessions.get(sessionKey(path, kind, target));
  if (!session) return () => {};
  session.pending += 1;
  return (served) => {
    session.pending -= 1;
    session.served ||= served;
    if (session.served || session.pending > 0 || sessions.get(session.key) !== session) return;
    sessions.delete(session.key);
    console.log(`[remoteSessions] ${session.key} got no playlist — slot released`);
  };
}

/**
 * Counts the bytes of a session and of the day. They do not keep the session alive: an unwatched player still loads
 * segments.
 */
export function noteRemoteBytes(
  path: StreamPath,
  kind: SessionKind,
  target: string,
  bytes: number,
  now = Date.now(),
): void {
  if (path === 'lan' || !remoteLimitsEnabled || !(bytes > 0)) return;
  const day = localDay(now);
  const usage = usageByDay.get(day) ?? { day, cloudBytes: 0, relayBytes: 0, directBytes: 0, p2pBytes: 0 };
  usage[`${path}Bytes`] += bytes;
  usageByDay.set(day, usage);
  for (const old of getRemoteUsage().slice(0, -MAX_USAGE_DAYS)) usageByDay.delete(old.day);
  const session = sessions.get(sessionKey(path, kind, target));
  if (session) session.bytes += bytes;
}

/** Stores the position that a player reports. Returns false when there is no such session. */
export function noteRemoteProgress(
  path: StreamPath,
  kind: SessionKind,
  target: string,
  positionSec: number,
  now = Date.now(),
): boolean {
  const session = sessions.get(sessionKey(path, kind, target));
  if (!session) return false;
  session.lastRequest = now;
  if (Math.abs(positionSec - session.lastPositionSec) >= PROGRESS_STEP_SEC) {
    session.lastPositionSec = positionSec;
    session.lastProgressAt = now;
  }
  return true;
}

/** Ends the session on whichever path it is, because a player can report its stop on another path than the video. */
export function endRemoteSession(kind: SessionKind, target: string): void {
  const key = sessionOf(kind, target)?.key ?? '';
  if (sessions.delete(key)) console.log(`[remoteSessions] client stopped ${key} (${sessions.size} left)`);
}

/** Notes that a player at home uses the stream. It is then not stopped when an away session ends. */
export function noteLanRequest(kind: SessionKind, target: string, now = Date.now()): void {
  for (const [key, at] of lanTouch) if (now - at > LAN_ACTIVE_MS) lanTouch.delete(key);
  lanTouch.set(targetKey(kind, target), now);
}

/** Ends sessions whose player has been silent too long, and stops live streams whose players stand still. */
export function sweepRemoteSessions(now = Date.now()): RemoteSweepResult {
  const result: RemoteSweepResult = { expired: [], killed: [], unreapable: [] };
  if (!remoteLimitsEnabled) return result;
  for (const session of [...sessions.values()]) {
    const silentMs = now - session.lastRequest;
    if (silentMs > config.remoteSessionIdleMs) {
      sessions.delete(session.key);
      result.expired.push(session.key);
      const seconds = Math.round(silentMs / 1000);
      console.log(`[remoteSessions] ${session.key} made no request for ${seconds}s — slot released`);
    } else if (session.kind === 'live' && now - session.lastProgressAt > config.remoteNoProgressMs) {
      result[endStandstill(session, now)].push(session.key);
    }
  }
  if (sessions.size === 0) sweeps.stop();
  return result;
}

export function getRemoteSessionsInfo(now = Date.now()): RemoteSessionInfo[] {
  const since = (at: number) => Math.round((now - at) / 1000);
  return [...sessions.values()].map((session) => ({
    path: session.path,
    kind: session.kind,
    target: session.target,
    ageSec: since(session.firstSeen),
    sinceRequestSec: since(session.lastRequest),
    sinceProgressSec: since(session.lastProgressAt),
    positionSec: session.lastPositionSec < 0 ? null : session.lastPositionSec,
    bytes: session.bytes,
  }));
}

/** Returns the total bytes of each of the latest days, oldest first. */
export function getRemoteUsage(): RemoteUsageDay[] {
  return [...usageByDay.values()].sort((a, b) => (a.day < b.day ? -1 : 1)).map((usage) => ({ ...usage }));
}

export function getMaxRemoteStreams(): number {
  const limit = Math.floor(Number(config.maxRemoteStreams));
  return Number.isFinite(limit) && limit > 0 ? limit : DEFAULT_MAX_REMOTE_STREAMS;
}

/** Returns the local date, such as "2026-03-01". */
export function localDay(atMs: number): string {
  const date = new Date(atMs);
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

/** Handles a live session whose position has not changed for too long. Returns the list of the result for it. */
function endStandstill(session: RemoteSession, now: number): keyof RemoteSweepResult {
  const { key, target } = session;
  const minutes = Math.round((now - session.lastProgressAt) / 60_000);
  if (session.lastPositionSec < 0) {
    if (!session.warnedNoClient) {
      session.warnedNoClient = true;
      console.warn(
        `[remoteSessions] ${key} has never reported a position after ${minutes}m — the client half is not running, so this stream will NOT be reaped. Bytes are still counted and the concurrency limit still applies.`,
      );
    }
    return 'unreapable';
  }
  sessions.delete(key);
  const spared = whyLeftRunning(session, now);
  if (spared !== null) {
    console.log(
      `[remoteSessions] ${key} no progress for ${minutes}m — remote session ended, stream left running (${spared})`,
    );
    return 'expired';
  }
  if (streams?.isBreakWatched(target)) {
    console.log(`[remoteSessions] ${key} no progress for ${minutes}m — kept warm for a break watch`);
    streams.release(target);
    return 'expired';
  }
  console.warn(
    `[remoteSessions] ${key} no progress for ${minutes}m — stopping stream and releasing its tuner`,
  );
  streams?.stop(target);
  return 'killed';
}

/** Returns why the stream of an ended session continues, such as for other viewers of the channel, or null. */
function whyLeftRunning({ path, target }: RemoteSession, now: number): string | null {
  const atHome = lanTouch.get(targetKey('live', target));
  if (atHome !== undefined && now - atHome <= LAN_ACTIVE_MS) return 'LAN viewer present';
  if (!streams?.isActive(target)) return 'already stopped';
  const elsewhere = streams.otherConsumers(target, path).some((consumer) => consumer.split(':')[0] !== path);
  return elsewhere ? 'viewer on another path' : null;
}

/** A stream has one session for all its viewers. */
function sessionOf(kind: SessionKind, target: string): RemoteSession | undefined {
  return [...sessions.values()].find((session) => session.kind === kind && session.target === target);
}

function forgetEndedChannels(now: number): void {
  for (const { key, kind, target, lastRequest } of [...sessions.values()]) {
    if (kind !== 'live' || now - lastRequest < ENDED_CHANNEL_SILENCE_MS || streams?.isActive(target))
      continue;
    sessions.delete(key);
    console.log(`[remoteSessions] ${key} forgotten: its channel no longer runs`);
  }
}

function refusal(limit: number): RemoteStreamRefusal {
  return {
    error: `Your home connection is already sending ${limit} streams away from home. Stop watching on one of the other devices, or watch this on your home Wi-Fi where there's no limit.`,
    code: 'remote_stream_limit',
    limit,
    retryAfterSec: RETRY_AFTER_SEC,
  };
}

/** Logs a move at most once a minute, because two viewers of one channel on two paths move the session back and forth. */
function logMove(from: string, to: string, path: AwayPath, limit: number, now: number): void {
  const before = lastSwitchLogAt.get(to);
  if (before !== undefined && now - before < SWITCH_LOG_INTERVAL_MS) return;
  lastSwitchLogAt.set(to, now);
  if (lastSwitchLogAt.size > MAX_SWITCH_LOG_KEYS) lastSwitchLogAt.clear();
  console.log(`[remoteSessions] ${from} moved to ${path} — same slot (${sessions.size}/${limit})`);
}

function sessionKey(path: StreamPath, kind: SessionKind, target: string): string {
  return `${path}:${targetKey(kind, target)}`;
}

function targetKey(kind: SessionKind, target: string): string {
  return `${kind === 'live' ? 'live' : 'rec'}:${target}`;
}
