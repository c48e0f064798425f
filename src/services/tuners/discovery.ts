/** Owns what the searches for tuners leave behind, and keeps searching while a tuner is missing or the backend knows nothing of it. */
import { getCachedDevices, getPrimaryDevice, setCachedDevices } from './deviceCache.js';
import type { DiscoveryResult, DiscoveryStatus } from './discovery/run.js';
import { discoverInner, findMovedDevice } from './discovery/run.js';
import { writeLastKnownDevices } from './lastKnownDevices.js';

export type { DiscoveryResult, DiscoveryStatus } from './discovery/run.js';

export interface DiscoveryState {
  /** When the last search ended; 0 before the first. */
  at: number;
  status: DiscoveryStatus;
  reason: string | null;
  /** Since when every search has looked and found nothing. */
  noTunerSinceMs: number | null;
  /** Since when no search could look. */
  blockedSinceMs: number | null;
}

const RETRY_DELAYS_MS = [15_000, 30_000, 60_000, 120_000, 300_000];
const RETRY_STEADY_MS = 900_000;
const LOST_DEVICE_LOOK_MS = 300_000;

/** What each outcome says about the devices known so far. */
const CACHE_RULE: Record<DiscoveryStatus, 'replace' | 'empty' | 'keep'> = {
  ok: 'replace',
  unreported: 'replace',
  none: 'empty',
  off: 'empty',
  blocked: 'keep',
  pending: 'keep',
};

let state: DiscoveryState = {
  at: 0,
  status: 'pending',
  reason: 'Discovery has not run yet',
  noTunerSinceMs: null,
  blockedSinceMs: null,
};
let lookedForLostAt = Number.NEGATIVE_INFINITY;
let retryTimer: NodeJS.Timeout | undefined;
let retryAttempt = 0;
/** Rises with every cancel, so that a search already under way does not schedule the next one. */
let retryGeneration = 0;

export function getDiscoveryState(): DiscoveryState {
  return state;
}

export async function runDiscovery(options: { thorough?: boolean } = {}): Promise<DiscoveryResult> {
  const result = await discoverInner(options);
  const { status, reason, devices } = result;
  const now = Date.now();
  state = {
    at: now,
    status,
    reason,
    noTunerSinceMs: nextNoTunerSince(state.noTunerSinceMs, status, now),
    blockedSinceMs: nextBlockedSince(state.blockedSinceMs, status, now),
  };
  const rule = CACHE_RULE[status];
  if (rule !== 'keep') setCachedDevices(devices);
  if (rule === 'replace') writeLastKnownDevices(devices);
  return result;
}

/** The search that the user asks for; it also looks for devices that are new at home. */
export async function rediscoverNow(): Promise<DiscoveryResult> {
  stopDiscoveryRetry();
  const result = await runDiscovery({ thorough: true });
  startDiscoveryRetry(result.status);
  return result;
}

/**
 * For a primary device that does not answer. Without this every recording would fail from the evening on which the
 * router gave it another address until somebody looked for tuners again. Finding none changes nothing.
 */
export async function followPrimaryDevice(): Promise<void> {
  const lost = getPrimaryDevice();
  if (lost === null || Date.now() - lookedForLostAt < LOST_DEVICE_LOOK_MS) return;
  lookedForLostAt = Date.now();
  const found = await findMovedDevice(lost);
  if (found === null || getPrimaryDevice() !== lost) return;
  const devices = getCachedDevices().map((device) => (device === lost ? found : device));
  setCachedDevices(devices);
  writeLastKnownDevices(devices);
  console.log(`[hdhomerun] ${found.DeviceID} has moved from ${lost.ip} to ${found.ip}`);
}

/** Searches again, ever less often, until nothing is outstanding. */
export function startDiscoveryRetry(status: DiscoveryStatus): void {
  stopDiscoveryRetry();
  if (!shouldKeepRetrying(status)) return;
  retryAttempt = 0;
  scheduleRetry();
  const missing =
    status === 'unreported' ? 'lineup not delivered yet — re-posting' : 'no tuner yet — re-checking';
  console.log(`[hdhomerun] ${missing} automatically, no restart needed`);
}

export function stopDiscoveryRetry(): void {
  clearTimeout(retryTimer);
  retryGeneration += 1;
}

function scheduleRetry(): void {
  const generation = retryGeneration;
  retryTimer = setTimeout(() => void retry(generation), nextRetryDelayMs(retryAttempt));
  retryTimer.unref();
  retryAttempt += 1;
}

async function retry(generation: number): Promise<void> {
  let status: DiscoveryStatus = 'blocked';
  try {
    ({ status } = await runDiscovery());
  } catch (error) {
    console.warn('[hdhomerun] retry: discovery threw', error);
  }
  if (generation !== retryGeneration) return;
  if (shouldKeepRetrying(status)) return scheduleRetry();
  if (status === 'ok')
    console.log(
      `[hdhomerun] retry: device found and lineup delivered on attempt ${retryAttempt} — retries stopped`,
    );
  retryAttempt = 0;
}

export function nextRetryDelayMs(attempt: number): number {
  return RETRY_DELAYS_MS[attempt] ?? RETRY_STEADY_MS;
}

export function shouldKeepRetrying(status: DiscoveryStatus): boolean {
  return status === 'none' || status === 'blocked' || status === 'unreported';
}

/** A search that could not look neither confirms nor ends a time without tuners. */
export function nextNoTunerSince(prev: number | null, status: DiscoveryStatus, now: number): number | null {
  if (status === 'none') return prev ?? now;
  return status === 'blocked' || status === 'pending' ? prev : null;
}

export function nextBlockedSince(prev: number | null, status: DiscoveryStatus, now: number): number | null {
  if (status === 'blocked') return prev ?? now;
  return status === 'pending' ? prev : null;
}
