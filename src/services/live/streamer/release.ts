/**
 * Stops live streams: on request, some time after their viewers have left, or when somebody else needs the
 * tuner.
 */
import { config } from '../../../config.js';
import { numberOrNull } from '../../../util/records.js';
import { createRepeatedTask } from '../../../util/repeatedTask.js';
import { DriveSilentError } from '../../core/drives.js';
import { stopProcess } from '../../media/platform.js';
import type { TunerUser } from '../../tuners/tunerUse.js';
import { endRemoteSession, setLiveStreams } from '../../viewers/remoteSessions.js';
import { trackPossibleRelease } from '../possibleReleases.js';
import { PREWARM_MAX_MS, prewarmCapReached } from '../prewarm.js';
import { dropRawFeeds } from '../rawPassthrough.js';
import { isTakingOver, isTunerShortage, shortageOf } from './admission.js';
import { discardStreamFolder, isNearlyFull, rememberStream } from './liveBuffer.js';
import {
  cancelRetry,
  channelsWithPendingRetry,
  currentStream,
  forgetStartFailures,
  getPendingRetry,
  recordStartFailure,
} from './startFailures.js';
import type { LiveStreamEntry } from './state.js';
import {
  activeStreams,
  demandOf,
  isBreakWatched,
  isInterrupted,
  isWarm,
  trackClosingEncoder,
} from './state.js';
import {
  forgetParty,
  isAwaited,
  isAwayConsumer,
  noteStop,
  otherStreamConsumers,
  whoRemains,
} from './streamConsumers.js';
import type { TouchKind } from './streamLiveness.js';
import { applyTouch } from './streamLiveness.js';
import { SHORT_WINDOW_SEC } from './timeshiftWindow.js';
import type { ReleaseReason } from './warmHold.js';
import { isWarmHoldOver, warmHoldFor, warmTtlMs } from './warmHold.js';

export const WARM_STREAM_TTL_MS = warmTtlMs(config.warmStreamTtlSec);
const IDLE_TIMEOUT_MS = 20_000;
const CLEANUP_INTERVAL_MS = 10_000;
/** Timers may fire slightly early; without this margin the stream would not be due yet. */
const REAP_MARGIN_MS = 25;
/**
 * A working encoder ends faster. One whose tuner has stopped sending would keep the tuner for another 10 s,
 * but a recording that needs it gives up after two. Killing the encoder does no harm, because segments only
 * get their final name when they are complete.
 */
const ENCODER_GRACE_MS = 500;
/**
 * How long a playlist may bring nothing new. When a provider restarts its stream, the segments can be numbered from the
 * beginning again, and ffmpeg then waits several minutes for higher numbers. It gives up a silent tuner sooner by itself.
 */
const PLAYLIST_STALL_MS = 60_000;
const BREAK_WATCH_DEFAULT_SEC = 900;
const BREAK_WATCH_MIN_SEC = 10;
const BREAK_WATCH_MAX_SEC = 1800;

/** Looks for idle streams. Runs as long as there are streams. */
const cleanup = createRepeatedTask(
  () => {
    reapIdleStreams();
    void shortenBuffers();
  },
  { everyMs: CLEANUP_INTERVAL_MS, failure: '[streamer] cleanup failed' },
);

setLiveStreams({
  isActive: (channel) => activeStreams.has(channel),
  isBreakWatched: isChannelBreakWatched,
  otherConsumers: otherStreamConsumers,
  release: (channel) => releaseStream(channel),
  stop: stopStream,
});

/** Notes a request for a channel. Only requests that prove a viewer extend the stream's life. */
export function touchStream(channel: string, kind: TouchKind = 'viewer'): void {
  const entry = activeStreams.get(channel);
  if (!entry) return;
  const now = Date.now();
  const touch = applyTouch(entry, kind, now);
  if (touch.ignored) {
    if (!isWarm(entry) || entry.warmPollLogged) return;
    entry.warmPollLogged = true;
    console.log(
      `[streamer:${channel}] released stream is still being polled for its playlist but no media is being fetched — not counted as a viewer`,
    );
    return;
  }
  if (touch.reclaimed) {
    console.log(
      `[streamer:${channel}] warm stream reclaimed by a viewer after ${seconds(now, entry.warmSince)}s`,
    );
  }
  entry.lastAccess = touch.state.lastAccess;
  entry.warmSince = touch.state.warmSince;
  entry.warmPollLogged = false;
  forgetStartFailures(channel);
}

/** Stops a channel's stream. Its tuner counts as free immediately. */
export function stopStream(channel: string): void {
  const retry = getPendingRetry(channel);
  cancelRetry(channel);
  const entry = activeStreams.get(channel);
  if (!entry) {
    if (retry) discardStreamFolder(channel, retry.entry.hlsDir);
    return;
  }
  entry.intentionalStop = true;
  // An encoder that is asked to end before its first picture adds an empty segment to the playlist, which stays there
  // when the channel continues in another quality.
  if (entry.startupWatchdog !== null) entry.process.kill('SIGKILL');
  clearStartupWatchdog(entry);
  activeStreams.delete(channel);
  if (entry.viaRaw) dropRawFeeds(channel);
  entry.tunerUse?.leave();
  rememberStream(channel, entry);
  trackClosingEncoder(entry.hlsDir, stopEncoder(channel, entry));
  console.log(`[streamer] Stopped stream for channel ${channel}`);
}

export function stopAllStreams(): void {
  for (const channel of [...activeStreams.keys(), ...channelsWithPendingRetry()]) stopStream(channel);
  cleanup.stop();
}

/**
 * Keeps a stream for a quick return after its viewer has left. It is the first to stop when a tuner is needed. `consumer` is
 * the key of the viewer: while others watch the stream, nothing changes.
 */
export function releaseStream(
  channel: string,
  reason: ReleaseReason = 'release',
  consumer: string | null = null,
): void {
  const leftAt = Date.now();
  if (consumer === null) {
    keepForReturn(channel, reason, leftAt);
    return;
  }
  noteStop(channel, consumer);
  trackPossibleRelease(() => {
    const others = whoRemains(channel, consumer);
    if (others === 'nobody') {
      forgetParty(channel, consumer);
      if (isAwayConsumer(consumer)) endRemoteSession('live', channel);
    }
    const remaining = others === 'nobody' ? whoRemains(channel) : others;
    if (remaining === 'somebody')
      console.log(`[streamer] A viewer has left channel ${channel} — others are still watching`);
    else if (remaining === 'nobody') keepForReturn(channel, reason, leftAt);
    return remaining !== 'unclear';
  });
}

/**
 * Called when a viewer who waited for the channel to start has closed the connection. A start that nobody
 * waits for any more goes on, but gives way to whoever needs its tuner.
 */
export function releaseStart(channel: string): void {
  const entry = currentStream(channel);
  if (!entry || entry.prewarm || isWarm(entry) || whoRemains(channel) !== 'nobody') return;
  console.log(
    `[streamer] Nobody waits for channel ${channel} any more — it gives way if its tuner is needed`,
  );
  holdWarm(entry, Date.now());
  ensureCleanupTimer();
}

/** Returns the description of a stream for `tunerUse`. */
export function tunerUserOf(channel: string, entry: LiveStreamEntry): TunerUser {
  return {
    purpose: 'live',
    channel,
    label: `live ${channel}`,
    demand() {
      const demand = demandOf(entry);
      // If the channel has broken off, or its last viewer may just have left, a recording takes this tuner before those that are
      // surely watched.
      return isInterrupted(entry) || whoRemains(channel) === 'unclear' ? { ...demand, since: 0 } : demand;
    },
    isTakingOver: () => isTakingOver(channel),
    giveUp(reason) {
      const { by, since } = demandOf(entry);
      if (by !== 'viewer') {
        const idle = seconds(Date.now(), since);
        console.log(`[streamer] Reclaiming warm channel ${channel} (idle ${idle}s) — ${reason}`);
      } else if (entry.startupWatchdog !== null || isAwaited(channel)) {
        recordStartFailure(channel, shortageOf(channel).message, false); // what its viewers are told
      }
      stopStream(channel);
    },
  };
}

export function clampBreakWatchSec(raw: unknown): number {
  const asked = numberOrNull(raw) ?? BREAK_WATCH_DEFAULT_SEC;
  return Math.min(BREAK_WATCH_MAX_SEC, Math.max(BREAK_WATCH_MIN_SEC, Math.round(asked)));
}

/**
 * Keeps a running channel tuned for `ttlSec`, even if nobody watches. `noViewer` marks a stream that was
 * started only for this purpose: it gives way as soon as somebody needs its tuner.
 */
export function setBreakWatch(channel: string, ttlSec: number, { noViewer = false } = {}): boolean {
  const entry = currentStream(channel);
  if (!entry) return false;
  const now = Date.now();
  entry.breakWatchUntil = now + ttlSec * 1000;
  if (noViewer && !isWarm(entry)) holdWarm(entry, now);
  ensureCleanupTimer();
  reapIn(ttlSec * 1000);
  return true;
}

/** Ends the break watch; the usual rules apply again. Returns false when there was none. */
export function clearBreakWatch(channel: string): boolean {
  const entry = activeStreams.get(channel);
  if (!entry || entry.breakWatchUntil === null) return false;
  entry.breakWatchUntil = null;
  reapIn(0);
  return true;
}

export function isChannelBreakWatched(channel: string): boolean {
  const entry = activeStreams.get(channel);
  return entry !== undefined && isBreakWatched(entry);
}

export function ensureCleanupTimer(): void {
  cleanup.start();
}

export function clearStartupWatchdog(entry: LiveStreamEntry): void {
  if (entry.startupWatchdog !== null) clearInterval(entry.startupWatchdog);
  entry.startupWatchdog = null;
}

function keepForReturn(channel: string, reason: ReleaseReason, leftAt: number): void {
  const entry = currentStream(channel);
  const now = Date.now();
  if (entry && isBreakWatched(entry, now)) {
    if (!isWarm(entry)) {
      holdWarm(entry, now);
      console.log(`[streamer] Channel ${channel} released — kept for its break watch`);
    }
    ensureCleanupTimer();
    return;
  }
  // A stream that has not started yet is not kept. One that continues in its folder at another quality has
  // started: others may be watching it.
  if (!entry?.hasSegments) {
    stopStream(channel);
    return;
  }
  const { warmSince, warmHoldMs } = entry;
  const current = warmSince === null ? null : { warmSince, holdMs: warmHoldMs };
  const hold = warmHoldFor({ reason, ttlMs: WARM_STREAM_TTL_MS, current, now: leftAt });
  if (hold === 'stop') {
    stopStream(channel);
    return;
  }
  entry.warmSince = hold.warmSince;
  entry.warmHoldMs = hold.holdMs;
  const leftMs = Math.max(0, hold.warmSince + hold.holdMs - now);
  if (current === null || hold.holdMs < current.holdMs) {
    const how = reason === 'exit' ? ' (exit)' : '';
    const tuner = entry.tunerUse?.tuner ?? null;
    const where = tuner === null ? '' : ` on tuner${tuner}`;
    console.log(
      `[streamer] Channel ${channel} released${how} — holding warm for ${Math.round(leftMs / 1000)}s${where}`,
    );
  }
  ensureCleanupTimer();
  reapIn(leftMs);
}

function reapIdleStreams(): void {
  const now = Date.now();
  for (const [channel, entry] of [...activeStreams]) {
    if (entry.startupWatchdog !== null) continue; // `supervision.ts` stops it if necessary
    const why = reasonToReap(channel, entry, now);
    if (why !== null) {
      console.log(`[streamer] Channel ${channel} ${why} — reaping`);
      stopStream(channel);
    } else if (!entry.consumesTuner && now - (entry.lastProgressAt ?? now) > PLAYLIST_STALL_MS) {
      console.warn(`[streamer:${channel}] the playlist brings nothing new — ending FFmpeg`);
      entry.process.kill('SIGKILL'); // no `stopStream`: its viewers continue in the same folder
    }
  }
  if (activeStreams.size === 0) cleanup.stop();
}

function reasonToReap(channel: string, entry: LiveStreamEntry, now: number): string | null {
  const { warmSince, warmHoldMs: holdMs } = entry;
  const watched = isBreakWatched(entry, now);
  if (warmSince !== null) {
    const over = isWarmHoldOver({ warmSince, holdMs }, now) && !watched;
    return over ? `warm for ${seconds(now, warmSince)}s with no viewer` : null;
  }
  if (entry.prewarm && prewarmCapReached(entry.prewarmSince, now)) {
    return `pre-warmed for over ${PREWARM_MAX_MS / 1000}s with no real request`;
  }
  if (now - entry.lastAccess <= IDLE_TIMEOUT_MS || isAwaited(channel)) return null;
  if (!watched) return `idle for ${seconds(now, entry.lastAccess)}s`;
  holdWarm(entry, now);
  console.log(`[streamer] Channel ${channel} idle — held warm for a break watch`);
  return null;
}

/**
 * Restarts a stream with a shorter buffer when the drive is nearly full. On a full drive, ffmpeg empties the playlist,
 * and no recording could start. One stream at a time, because its old segments may be all the space that is needed.
 */
async function shortenBuffers(): Promise<void> {
  const [longest] = [...activeStreams]
    .filter(([, { windowSec, startupWatchdog }]) => windowSec > SHORT_WINDOW_SEC && startupWatchdog === null)
    .sort(([, a], [, b]) => a.createdAt - b.createdAt);
  if (!longest) return;
  const [channel, entry] = longest;
  try {
    if (!(await isNearlyFull(entry.hlsDir))) return;
    const minutes = SHORT_WINDOW_SEC / 60;
    console.warn(`[streamer:${channel}] the drive is nearly full — viewers can only go back ${minutes} min`);
    await entry.restart(() => activeStreams.get(channel) === entry);
  } catch (error) {
    // A silent drive or a lack of tuners is no fault: the next look tries again.
    if (!(error instanceof DriveSilentError || isTunerShortage(error)))
      console.error(`[streamer:${channel}] the buffer could not be shortened`, error);
  }
}

async function stopEncoder(channel: string, { process, hlsDir }: LiveStreamEntry): Promise<void> {
  if ((await stopProcess(process, { gracefulMs: ENCODER_GRACE_MS })) === 'abandoned') {
    console.error(
      `[streamer] ffmpeg for channel ${channel} survived the stop ladder — tuner may stay held until the process exits`,
    );
  }
  discardStreamFolder(channel, hlsDir);
}

function holdWarm(entry: LiveStreamEntry, now: number): void {
  entry.warmSince = now;
  entry.warmHoldMs = WARM_STREAM_TTL_MS;
}

function reapIn(ms: number): void {
  setTimeout(reapIdleStreams, ms + REAP_MARGIN_MS).unref();
}

function seconds(now: number, since: number | null): number {
  return Math.round((now - (since ?? now)) / 1000);
}
