/** Counts the bad tickets of each source and blocks the sources that keep presenting them. */
import { createHash } from 'node:crypto';
import { trimMap } from '../util/trimMap.js';

export interface OffenderPolicy {
  /** Counted refusals within the window that block a source. */
  limit: number;
  windowMs: number;
  blockMs: number;
  /** The most sources that are kept with strikes, and the most with a block. */
  maxTracked: number;
}

export interface RefusalNote {
  counted: boolean;
  newlyBlocked: boolean;
  /** When the source's block ends; null when it is not blocked. */
  blockedUntil: number | null;
}

interface StrikeRecord {
  /** When the refusals were that still count, oldest first. */
  at: number[];
  /** Fingerprints of the tickets that have been counted once. */
  tickets: Set<string>;
}

/** The household is told these numbers: `remoteSafety.ts` changes with them. */
export const DEFAULT_OFFENDER_POLICY: Readonly<OffenderPolicy> = {
  limit: 10,
  windowMs: 10 * 60_000,
  blockMs: 60 * 60_000,
  maxTracked: 10_000,
};

const FORGED: readonly string[] = ['malformed', 'bad_signature'];
const OUTDATED: readonly string[] = ['expired', 'wrong_scope', 'wrong_device', 'wrong_address'];

/**
 * Every forged ticket is a strike. A ticket that the backend did issue is one only the first time: a player repeats an
 * outdated ticket until it gives up, and must not lock out its own household.
 */
export function countingFor(reason: string): 'every' | 'once_per_ticket' | 'never' {
  if (FORGED.includes(reason)) return 'every';
  return OUTDATED.includes(reason) ? 'once_per_ticket' : 'never';
}

/** Tells tickets apart without keeping them. */
export function ticketFingerprint(raw: string): string {
  return createHash('sha256').update(raw).digest('hex').slice(0, 16);
}

export class OffenderTracker {
  private readonly policy: OffenderPolicy;
  private readonly strikes = new Map<string, StrikeRecord>();
  /** By source, when its block ends. */
  private readonly blocked = new Map<string, number>();
  private day = '';
  private attempts = 0;

  constructor(policy: Partial<OffenderPolicy> = {}) {
    this.policy = { ...DEFAULT_OFFENDER_POLICY, ...policy };
  }

  /** Returns when the source's block ends, or null when it is not blocked. */
  blockedUntil(key: string, now: number): number | null {
    const until = this.blocked.get(key);
    if (until !== undefined && until > now) return until;
    this.blocked.delete(key);
    return null;
  }

  /** Takes note of a refused ticket. The refusals of an exempt source never count. */
  noteRefused(key: string, reason: string, rawTicket: string, now: number, exempt: boolean): RefusalNote {
    const counting = countingFor(reason);
    const blockedUntil = this.blockedUntil(key, now);
    const uncounted = { counted: false, newlyBlocked: false, blockedUntil };
    if (exempt || counting === 'never') return uncounted;
    if (blockedUntil !== null) {
      this.noteBlockedAttempt(now);
      return uncounted;
    }
    const { limit, blockMs, maxTracked } = this.policy;
    const record = this.strikesOf(key, now);
    if (counting === 'once_per_ticket') {
      const ticket = ticketFingerprint(rawTicket);
      if (record.tickets.has(ticket)) return uncounted;
      if (record.tickets.size < limit) record.tickets.add(ticket);
    }
    record.at.push(now);
    this.noteBlockedAttempt(now);
    if (record.at.length < limit) return { counted: true, newlyBlocked: false, blockedUntil: null };
    const until = now + blockMs;
    this.strikes.delete(key);
    this.blocked.set(key, until);
    trimMap(this.blocked, maxTracked, (end) => end > now);
    return { counted: true, newlyBlocked: true, blockedUntil: until };
  }

  /** Counts an attempt of today: a strike, or whatever a blocked source tries. */
  noteBlockedAttempt(now: number): void {
    const today = localDay(now);
    if (today !== this.day) this.attempts = 0;
    this.day = today;
    this.attempts += 1;
  }

  /** Returns the attempts since local midnight. */
  attemptsToday(now: number): number {
    return localDay(now) === this.day ? this.attempts : 0;
  }

  blockedCount(now: number): number {
    return [...this.blocked.values()].filter((until) => until > now).length;
  }

  /** The source's record without the strikes that have aged out; a new one when there is none. */
  private strikesOf(key: string, now: number): StrikeRecord {
    const { windowMs, maxTracked } = this.policy;
    const counts = (at: number) => now - at < windowMs;
    const known = this.strikes.get(key);
    if (known) {
      known.at = known.at.filter(counts);
      if (known.at.length === 0) known.tickets.clear();
      return known;
    }
    const added: StrikeRecord = { at: [], tickets: new Set() };
    this.strikes.set(key, added);
    trimMap(this.strikes, maxTracked, (record) => record === added || record.at.some(counts));
    return added;
  }
}

function localDay(ms: number): string {
  return new Date(ms).toDateString();
}
