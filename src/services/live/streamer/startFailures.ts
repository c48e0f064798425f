/**
 * Counts the failed starts of each channel. After a few in a row the channel has a cooldown. Also keeps the
 * starts that will be retried.
 */
import { getPrimaryDevice } from '../../tuners/deviceCache.js';
import { TunerUse } from '../../tuners/tunerUse.js';
import type { LiveStreamEntry } from './state.js';
import { activeStreams } from './state.js';

export interface StartFailure {
  at: number;
  /** The reason, as viewers see it. */
  reason: string;
  /** The number of consecutive failures. */
  count: number;
  /** The end of the cooldown; 0 when the channel may be started. */
  cooldownUntil: number;
  /** The address of the primary device at that time. */
  deviceIp: string | undefined;
}

/** A failed start that will be retried automatically. Its viewers keep waiting, and its folder is kept. */
export interface PendingRetry {
  /** The stream that failed. Changes to it, such as a viewer who leaves, apply to the retry. */
  entry: LiveStreamEntry;
  since: number;
  /** The tuner that the retry waits for. It counts as taken for other viewers. */
  tunerUse: TunerUse | null;
}

const FAILURE_THRESHOLD = 3;
const COOLDOWN_MS = 60_000;

const recentStartFailures = new Map<string, StartFailure>();
const pendingRetries = new Map<string, PendingRetry>();

export function recordStartFailure(channel: string, reason: string, countTowardCooldown = true): void {
  const previous = getRecentStartFailure(channel);
  const now = Date.now();
  let count = previous?.count ?? 0;
  let cooldownUntil = previous?.cooldownUntil ?? 0;
  if (countTowardCooldown) {
    count += 1;
    cooldownUntil = count >= FAILURE_THRESHOLD ? now + COOLDOWN_MS : 0;
  }
  recentStartFailures.set(channel, {
    at: now,
    reason,
    count,
    cooldownUntil,
    deviceIp: getPrimaryDevice()?.ip,
  });
  if (countTowardCooldown && cooldownUntil !== 0) {
    console.error(
      `[streamer:${channel}] ${count} consecutive start failures — refusing new attempts for ${COOLDOWN_MS / 1000}s`,
    );
  }
}

/** Returns null when another device, or the device at another address, may send the channel by now. */
export function getRecentStartFailure(channel: string): StartFailure | null {
  const failure = recentStartFailures.get(channel);
  return failure && failure.deviceIp === getPrimaryDevice()?.ip ? failure : null;
}

export function forgetStartFailures(channel: string): void {
  recentStartFailures.delete(channel);
}

/**
 * Registers a retry and returns the function that performs it. The function does nothing when the channel has
 * been started or given up in the meantime. The retry stays registered until the channel starts or `cancelRetry` is called;
 * `isWanted` returns true until then.
 */
export function scheduleRetry(
  channel: string,
  entry: LiveStreamEntry,
  attempt: (isWanted: () => boolean) => void,
): () => void {
  const retry = { entry, since: Date.now(), tunerUse: entry.tunerUse && new TunerUse(entry.tunerUse.user) };
  cancelRetry(channel);
  pendingRetries.set(channel, retry);
  const isWanted = () => pendingRetries.get(channel) === retry;
  return () => {
    if (isWanted()) attempt(isWanted);
  };
}

export function getPendingRetry(channel: string): PendingRetry | null {
  return pendingRetries.get(channel) ?? null;
}

/** Returns the channel's running stream, or the one that will be retried. */
export function currentStream(channel: string): LiveStreamEntry | undefined {
  return activeStreams.get(channel) ?? getPendingRetry(channel)?.entry;
}

export function cancelRetry(channel: string): void {
  pendingRetries.get(channel)?.tunerUse?.leave();
  pendingRetries.delete(channel);
}

export function channelsWithPendingRetry(): string[] {
  return [...pendingRetries.keys()];
}
