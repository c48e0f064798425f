/** Counts the invalid tickets of each source, and blocks a source that sends many. */
import { createHash } from 'node:crypto';
import { trimMap } from '../../util/trimMap.js';
import { localDay } from '../viewers/remoteSessions.js';

export interface OffenderPolicy {
  /** The number of counted refusals within the window after which a source is blocked. */
  limit: number;
  windowMs: number;
  blockMs: number;
  /** The maximum number of sources with counted refusals, and also of blocked sources. */
  maxTracked: number;
}

export interface RefusalNote {
  counted: boolean;
  newlyBlocked: boolean;
  /** When the source's block ends; null when it is not blocked. */
  blockedUntil: number | null;
}

interface StrikeRecord {
  /** The times of the counted refusals within the window, oldest first. */
  at: number[];
  /** The fingerprints of the tickets that are not counted again. */
  tickets: Set<string>;
}

/** The user interface names these numbers: change `remoteSafety.ts` with them. */
export const DEFAULT_OFFENDER_POLICY: Readonly<OffenderPolicy> = {
  limit: 10,
  windowMs: 10 * 60_000,
  blockMs: 60 * 60_000,
  maxTracked: 10_000,
};

const FORGED: readonly string[] = ['malformed', 'bad_signature'];
const OUTDATED: readonly string[] = ['expired', 'wrong_scope', 'wrong_device', 'wrong_address'];

/**
 * Returns how a refusal counts. A ticket that the backend has issued counts only once, because a player may send an
 * expired ticket many times and must not get its household blocked.
 */
export function countingFor(reason: string): 'every' | 'once_per_ticket' | 'never' {
  if (FORGED.includes(reason)) return 'every';
  return OUTDATED.includes(reason) ? 'once_per_ticket' : 'never';
}

/** Returns a short hash, so that no ticket needs to be stored. */
export function ticketFingerprint(raw: string): string {
  return createHash('sha256').update(raw).digest('hex').slice(0, 16);
}

export class OffenderTracker {
  private readonly policy: OffenderPolicy;
  private readonly strikes = new Map<string, StrikeRecord>();
  /** When the block of each source ends. */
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

  /** Counts a refused ticket, unless the source is exempt. */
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

  /** Adds one to the attempts of today. Call it for every request of a blocked source. */
  noteBlockedAttempt(now: number): void {
    const today = localDay(now);
    if (today !== this.day) this.attempts = 0;
    this.day = today;
    this.attempts += 1;
  }

  /** Returns the number of attempts since local midnight. */
  attemptsToday(now: number): number {
    return localDay(now) === this.day ? this.attempts : 0;
  }

  blockedCount(now: number): number {
    return [...this.blocked.values()].filter((until) => until > now).length;
  }

  /** Returns the source's record without the refusals before the window. Creates the record if necessary. */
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
