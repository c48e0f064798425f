/** Remembers how channels failed to start: a few failures in a row and a channel rests, a short one is tried again. */
import { TunerUse } from '../../tuners/tunerUse.js';
import type { LiveStreamEntry } from './state.js';

export interface StartFailure {
  at: number;
  /** Shown to viewers. */
  reason: string;
  /** Failures in a row that count. */
  count: number;
  /** 0 when the channel may be started. */
  cooldownUntil: number;
}

/** A start that will be tried again by itself; its viewer goes on waiting, and its folder stays. */
export interface PendingRetry {
  /** The stream that failed; what becomes of it until then holds for the next one. */
  entry: LiveStreamEntry;
  since: number;
  /** Other viewers count the tuner that it waits for. */
  tunerUse: TunerUse | null;
}

const FAILURE_THRESHOLD = 3;
const COOLDOWN_MS = 60_000;

const recentStartFailures = new Map<string, StartFailure>();
const pendingRetries = new Map<string, PendingRetry>();

/**
 * How often a start was repeated because a tuner that changes hands was not free yet. The device lets it go
 * a moment after its last connection closed, so a refusal until then says nothing about the channel.
 */
export const handoverRetries = new Map<string, number>();

export function recordStartFailure(channel: string, reason: string, countTowardCooldown = true): void {
  const previous = recentStartFailures.get(channel);
  const now = Date.now();
  let count = previous?.count ?? 0;
  let cooldownUntil = previous?.cooldownUntil ?? 0;
  if (countTowardCooldown) {
    count += 1;
    cooldownUntil = count >= FAILURE_THRESHOLD ? now + COOLDOWN_MS : 0;
  }
  recentStartFailures.set(channel, { at: now, reason, count, cooldownUntil });
  handoverRetries.delete(channel);
  if (countTowardCooldown && cooldownUntil !== 0) {
    console.error(
      `[streamer:${channel}] ${count} consecutive start failures — refusing new attempts for ${COOLDOWN_MS / 1000}s`,
    );
  }
}

export function getRecentStartFailure(channel: string): StartFailure | null {
  return recentStartFailures.get(channel) ?? null;
}

export function forgetStartFailures(channel: string): void {
  recentStartFailures.delete(channel);
}

/** The answer makes the attempt, unless the channel was started or given up meanwhile. */
export function scheduleRetry(channel: string, entry: LiveStreamEntry, attempt: () => void): () => void {
  const tunerUse = entry.tunerUse && new TunerUse(entry.tunerUse.user);
  const retry = { entry, since: Date.now(), tunerUse };
  cancelRetry(channel);
  pendingRetries.set(channel, retry);
  return () => {
    if (pendingRetries.get(channel) !== retry) return;
    pendingRetries.delete(channel);
    attempt();
    tunerUse?.leave();
  };
}

export function getPendingRetry(channel: string): PendingRetry | null {
  return pendingRetries.get(channel) ?? null;
}

export function cancelRetry(channel: string): void {
  pendingRetries.get(channel)?.tunerUse?.leave();
  pendingRetries.delete(channel);
}

export function channelsWithPendingRetry(): string[] {
  return [...pendingRetries.keys()];
}
