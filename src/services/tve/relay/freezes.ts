/**
 * Keeps a network whose harvest failed from being harvested again for a while, so that its pages are not loaded over and
 * over on the household's provider account.
 */
import { asRecord } from '../../../util/records.js';
import type { HarvestFailure, HarvestFailureReason } from '../harvestResult.js';
import { readStateFile, writeStateFile } from '../tveFiles.js';
import type { RelayEntry } from './entries.js';
import { clearHarvest } from './entries.js';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

const FREEZE_MS: Record<HarvestFailureReason, number> = {
  bot_defense: 24 * HOUR_MS,
  rate_limited: 15 * MINUTE_MS,
  drm: 6 * HOUR_MS,
  not_entitled: 30 * MINUTE_MS,
  needs_sign_in: 2 * MINUTE_MS,
  no_stream: 2 * MINUTE_MS,
  dash_only: 6 * HOUR_MS,
  load_failed: MINUTE_MS,
};

/** The details of the freezes that stay after a restart and after a new sign-in. */
const FROZEN_DETAIL = {
  bot_defense: 'The network showed a bot challenge. KORVA leaves it alone for a day.',
  rate_limited: 'The network asked us to slow down.',
};

type PersistedReason = keyof typeof FROZEN_DETAIL;

interface StoredFreeze {
  reason: PersistedReason;
  /** Milliseconds since the epoch. */
  until: number;
}

export function freeze(entry: RelayEntry, failure: HarvestFailure, now: number): void {
  const { reason } = failure;
  entry.lastFailure = failure;
  entry.frozenUntil = now + FREEZE_MS[reason];
  if (isPersisted(reason) || reason === 'drm') clearHarvest(entry);
  if (isPersisted(reason)) persistFreeze(entry.id, { reason, until: entry.frozenUntil }, now);
}

/** Returns the failure because of which the network is frozen at the moment, or null. */
export function runningFreeze({ lastFailure, frozenUntil }: RelayEntry, now: number): HarvestFailure | null {
  return lastFailure !== null && isRunning(lastFailure.reason, frozenUntil, now) ? lastFailure : null;
}

/** Returns false if more time is left than the freeze was long: the clock has been set back since then. */
function isRunning(reason: HarvestFailureReason, until: number, now: number): boolean {
  return until > now && until - now <= FREEZE_MS[reason];
}

/** Applies a freeze that an earlier run of the relay has stored. */
export function adoptPersistedFreeze(entry: RelayEntry, now: number): void {
  const stored = storedFreezes().get(entry.id);
  if (stored === undefined || !isRunning(stored.reason, stored.until, now)) return;
  if (stored.until <= entry.frozenUntil) return;
  const { reason, until } = stored;
  entry.frozenUntil = until;
  entry.lastFailure = { ok: false, reason, detail: FROZEN_DETAIL[reason] };
  clearHarvest(entry);
}

/** Returns true for the reasons whose freeze also stays after a new sign-in. */
export function isPersisted(reason: HarvestFailureReason): reason is PersistedReason {
  return reason in FROZEN_DETAIL;
}

function persistFreeze(id: string, freeze: StoredFreeze, now: number): void {
  const running = [...storedFreezes()].filter(([, { reason, until }]) => isRunning(reason, until, now));
  writeStateFile('freezes.json', { networks: { ...Object.fromEntries(running), [id]: freeze } });
}

/** Reads the stored freezes. The file is small, so it is read every time. */
function storedFreezes(): Map<string, StoredFreeze> {
  const freezes = new Map<string, StoredFreeze>();
  for (const [id, value] of Object.entries(asRecord(readStateFile('freezes.json').networks))) {
    const { reason, until } = asRecord(value);
    const isLasting = reason === 'bot_defense' || reason === 'rate_limited';
    if (isLasting && typeof until === 'number') freezes.set(id, { reason, until });
  }
  return freezes;
}
