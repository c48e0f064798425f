/**
 * Who is watching away from home. Every away stream is one more upload out of one home connection, and a live one
 * holds a tuner: this registry limits them, forgets those that went silent and stops those that nobody watches.
 */
import { config } from '../../config.js';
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
  /** The local date, year-month-day. */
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

/** What the registry asks of the live streams. */
export interface LiveStreams {
  isActive(channel: string): boolean;
  isBreakWatched(channel: string): boolean;
  /** Consumer keys (a path, or "p2p:" and a viewer) that fetched the channel lately, without the given one. */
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
  /** Playlist requests that have not been answered yet. */
  pending: number;
  served: boolean;
}

const DEFAULT_MAX_REMOTE_STREAMS = 2;
const LAN_ACTIVE_MS = 60_000;
/** Long enough against a hammering retry loop, short enough to get in soon after another device has stopped. */
const RETRY_AFTER_SEC = 15;
/** A session whose channel has ended is forgotten this early when somebody else needs its place. */
const ENDED_CHANNEL_SILENCE_MS = 20_000;
/** A paused player's position wobbles by less than this. */
const PROGRESS_STEP_SEC = 0.5;
const MAX_USAGE_DAYS = 3;
const SWITCH_LOG_INTERVAL_MS = 60_000;
const MAX_SWITCH_LOG_KEYS = 200;

const sessions = new Map<string, RemoteSession>();
const usageByDay = new Map<string, RemoteUsageDay>();
/** Kept with the limits off too: switching them on in mid-show must not take a full living room for an empty one. */
const lanTouch = new Map<string, number>();
const lastSwitchLogAt = new Map<string, number>();
let remoteLimitsEnabled = false;
let sweepTimer: NodeJS.Timeout | null = null;
let streams: LiveStreams | null = null;

export function setLiveStreams(live: LiveStreams): void {
  streams = live;
}

/** The backend's switch. While it is off, nobody is counted, refused or stopped. */
export function setRemoteLimitsEnabled(enabled: boolean): void {
  if (enabled === remoteLimitsEnabled) return;
  remoteLimitsEnabled = enabled;
  console.log(`[remoteSessions] remote limits ${enabled ? 'ENABLED' : 'disabled'}`);
  if (enabled) return;
  sessions.clear();
  stopSweeping();
}

/** Lets an away stream start, or says why not. Whoever is watching already is never refused. */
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
  // The same stream by another way is the same viewer, whose player fell back without saying goodbye.
  const moved = [...sessions.values()].find((other) => other.kind === kind && other.target === target);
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
  startSweeping();
  if (moved) logMove(moved.key, key, path, limit, now);
  else console.log(`[remoteSessions] admitted ${key} (${sessions.size}/${limit})`);
  return null;
}

/**
 * Follows an admitted request; the answer is told whether it got its playlist. A session that never got one is no
 * viewer and gives its place back, but only its own: the viewer may have stopped and begun anew meanwhile.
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

/** Bytes count for the day and the session, but keep neither alive: a forgotten player fetches segments for ever. */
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

/** The player's position; false when there is no session that it could belong to. */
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

export function endRemoteSession(path: StreamPath, kind: SessionKind, target: string): void {
  const key = sessionKey(path, kind, target);
  if (sessions.delete(key)) console.log(`[remoteSessions] client stopped ${key} (${sessions.size} left)`);
}

/** Somebody at home is watching: such a stream is never stopped from here. */
export function noteLanRequest(kind: SessionKind, target: string, now = Date.now()): void {
  for (const [key, at] of lanTouch) if (now - at > LAN_ACTIVE_MS) lanTouch.delete(key);
  lanTouch.set(targetKey(kind, target), now);
}

/** One look at all sessions: the silent are forgotten, live streams that stand still for nobody are stopped. */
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
  if (sessions.size === 0) stopSweeping();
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

/** The running totals of the latest days, oldest first; a lost heartbeat loses nothing. */
export function getRemoteUsage(): RemoteUsageDay[] {
  return [...usageByDay.values()].sort((a, b) => (a.day < b.day ? -1 : 1)).map((usage) => ({ ...usage }));
}

export function getMaxRemoteStreams(): number {
  const limit = Math.floor(Number(config.maxRemoteStreams));
  return Number.isFinite(limit) && limit > 0 ? limit : DEFAULT_MAX_REMOTE_STREAMS;
}

/** The calendar date on the household's own clock. */
export function localDay(atMs: number): string {
  const date = new Date(atMs);
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

/** Decides about a live session whose position has stood still for too long, and says on which list it belongs. */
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

/** One stream serves everybody who watches a channel. */
function whyLeftRunning({ path, target }: RemoteSession, now: number): string | null {
  const atHome = lanTouch.get(targetKey('live', target));
  if (atHome !== undefined && now - atHome <= LAN_ACTIVE_MS) return 'LAN viewer present';
  if (!streams?.isActive(target)) return 'already stopped';
  const elsewhere = streams.otherConsumers(target, path).some((consumer) => consumer.split(':')[0] !== path);
  return elsewhere ? 'viewer on another path' : null;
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

/** Two viewers of one channel on two paths hand their session back and forth: one line a minute is enough. */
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

function startSweeping(): void {
  sweepTimer ??= setInterval(sweepRemoteSessions, config.remoteSweepMs).unref();
}

function stopSweeping(): void {
  if (sweepTimer) clearInterval(sweepTimer);
  sweepTimer = null;
}
