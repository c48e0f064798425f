/** How long a stream that its viewer left keeps its tuner, for a quick return. */

import { numberOrNull } from '../../util/records.js';

export type ReleaseReason = 'release' | 'exit';

export interface WarmHold {
  warmSince: number;
  /** Counted from `warmSince`. */
  holdMs: number;
}

const WARM_HOLD_DEFAULT_MS = 30_000;
/** Who has left live TV altogether comes back seldom. */
const EXIT_GRACE_MS = 5000;

/** The longest hold from its setting in seconds; 0 turns every release into a stop. */
export function warmTtlMs(seconds: string | undefined): number {
  const value = numberOrNull(seconds) ?? -1;
  return value >= 0 ? Math.round(value * 1000) : WARM_HOLD_DEFAULT_MS;
}

export function parseReleaseReason(raw: unknown): ReleaseReason {
  return typeof raw === 'string' && raw.trim().toLowerCase() === 'exit' ? 'exit' : 'release';
}

/** The hold after a release. A stream that is warm already keeps its clock: a later release only shortens it. */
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
