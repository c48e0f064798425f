/** Decides how long a stream keeps its tuner after its viewer has left, for a quick return. */

import { numberOrNull } from '../../../util/records.js';

export type ReleaseReason = 'release' | 'exit';

export interface WarmHold {
  warmSince: number;
  /** How long the stream is kept after `warmSince`. */
  holdMs: number;
}

const WARM_HOLD_DEFAULT_MS = 30_000;
/** Viewers who have left live TV altogether rarely return. */
const EXIT_GRACE_MS = 5000;

/**
 * Returns the longest time that a stream is kept, from the setting in seconds. With 0 every release stops the
 * stream.
 */
export function warmTtlMs(seconds: string | undefined): number {
  const value = numberOrNull(seconds) ?? -1;
  return value >= 0 ? Math.round(value * 1000) : WARM_HOLD_DEFAULT_MS;
}

export function parseReleaseReason(raw: unknown): ReleaseReason {
  return typeof raw === 'string' && raw.trim().toLowerCase() === 'exit' ? 'exit' : 'release';
}

/**
 * Returns how long a stream is kept after a release, or `stop`. When it is already being kept, a later
 * release can only shorten the time.
 */
export function warmHoldFor(release: {
  reason: ReleaseReason;
  ttlMs: number;
  current: WarmHold | null;
  now: number;
}): 'stop' | WarmHold {
  const { reason, ttlMs, current, now } = release;
  const holdMs = reason === 'exit' ? Math.min(EXIT_GRACE_MS, ttlMs) : ttlMs;
  if (holdMs <= 0) return 'stop';
  if (current === null) return { warmSince: now, holdMs };
  const { warmSince } = current;
  return { warmSince, holdMs: Math.min(warmSince + current.holdMs, now + holdMs) - warmSince };
}

export function isWarmHoldOver({ warmSince, holdMs }: WarmHold, now: number): boolean {
  return now - warmSince >= holdMs;
}
