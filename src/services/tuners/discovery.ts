/**
 * Runs the searches for tuners, keeps their results, and repeats them while a tuner is missing or not yet
 * registered with the backend.
 */
import { getCachedDevices, getPrimaryDevice, setCachedDevices } from './deviceCache.js';
import type { TunerDevice } from './devicePages.js';
import type { DiscoveryResult, DiscoveryStatus } from './discovery/run.js';
import { discoverInner, findMissingDevice, findMovedDevice } from './discovery/run.js';
import { readMissingDevices, writeLastKnownDevices } from './lastKnownDevices.js';

export type { DiscoveryResult, DiscoveryStatus } from './discovery/run.js';

export interface DiscoveryState {
  /** The time at which the last search ended; 0 before the first. */
  at: number;
  status: DiscoveryStatus;
  reason: string | null;
  /** The time since which every search has found nothing. */
  noTunerSinceMs: number | null;
  /** The time since which no search could reach the network. */
  blockedSinceMs: number | null;
}

const RETRY_DELAYS_MS = [15_000, 30_000, 60_000, 120_000, 300_000];
const RETRY_STEADY_MS = 900_000;
const LOST_DEVICE_LOOK_MS = 300_000;
/** Only some of these looks include a scan of the network, because it contacts every address. */
const LOOKS_PER_SCAN = 3;

let state: DiscoveryState = {
  at: 0,
  status: 'pending',
  reason: 'Discovery has not run yet',
  noTunerSinceMs: null,
  blockedSinceMs: null,
};
let lookedForLostAt = Number.NEGATIVE_INFINITY;
/** How often the primary device has been looked for since it was lost. */
let looksForLost = 0;
/** Null while a search is in progress, and when none is due. */
let retryTimer: NodeJS.Timeout | null = null;
let retryAttempt = 0;
/** Incremented by every cancel, so that a search in progress does not schedule another one. */
let retryGeneration = 0;

export function getDiscoveryState(): DiscoveryState {
  return state;
}

/** `onDevices` is called as soon as devices were found and can be used; the backend may not know of them yet. */
export async function runDiscovery(
  options: { thorough?: boolean; onDevices?: () => void } = {},
): Promise<DiscoveryResult> {
  const result = await discoverInner({
    thorough: options.thorough,
    onDevices: (devices) => {
      rememberDevices(devices);
      options.onDevices?.();
    },
  });
  const { status, reason } = result;
  const now = Date.now();
  state = {
    at: now,
    status,
    reason,
    noTunerSinceMs: nextNoTunerSince(state.noTunerSinceMs, status, now),
    blockedSinceMs: nextBlockedSince(state.blockedSinceMs, status, now),
  };
  if (status === 'none' || status === 'off') setCachedDevices([]);
  return result;
}

/** Searches on the user's request, also for devices that are new at home. */
export async function rediscoverNow(): Promise<DiscoveryResult> {
  stopDiscoveryRetry();
  const result = await runDiscovery({ thorough: true });
  startDiscoveryRetry(result.status);
  return result;
}

/**
 * Looks for a primary device that no longer answers, because the router may have given it another address.
 * Without this every recording would fail until somebody starts a search. If nothing is found, nothing
 * changes.
 */
export async function followPrimaryDevice(): Promise<void> {
  const lost = getPrimaryDevice();
  const sinceLastLookMs = Date.now() - lookedForLostAt;
  if (lost === null || sinceLastLookMs < LOST_DEVICE_LOOK_MS) return;
  if (sinceLastLookMs > 2 * LOST_DEVICE_LOOK_MS) looksForLost = 0; // the device has answered since then
  lookedForLostAt = Date.now();
  const found = await findMovedDevice(lost, looksForLost % LOOKS_PER_SCAN === 0);
  looksForLost = found === null ? looksForLost + 1 : 0;
  if (found === null || getPrimaryDevice() !== lost) return;
  const devices = getCachedDevices().map((device) => (device === lost ? found : device));
  rememberDevices(devices);
  console.log(`[hdhomerun] ${found.DeviceID} has moved from ${lost.ip} to ${found.ip}`);
}

/** Repeats the search at growing intervals until the tuners are found and registered. */
export function startDiscoveryRetry(status: DiscoveryStatus): void {
  stopDiscoveryRetry();
  if (!shouldKeepRetrying(status) && !isDeviceMissing(status)) return;
  retryAttempt = 0;
  scheduleRetry();
  let what = 'no tuner yet — re-checking';
  if (status === 'unreported') what = 'lineup not delivered yet — re-posting';
  else if (status === 'ok') what = 'a known tuner does not answer — re-checking';
  console.log(`[hdhomerun] ${what} automatically, no restart needed`);
}

export function stopDiscoveryRetry(): void {
  clearRetryTimer();
  retryGeneration += 1;
}

/** Called when a recording needs a tuner and none is known. Searches now if the next search is due later. */
export function retryDiscoveryNow(): void {
  if (retryTimer === null) return;
  clearRetryTimer();
  void retry();
}

function rememberDevices(devices: readonly TunerDevice[]): void {
  setCachedDevices(devices);
  writeLastKnownDevices(devices);
}

function scheduleRetry(): void {
  retryTimer = setTimeout(retryDiscoveryNow, nextRetryDelayMs(retryAttempt)).unref();
  retryAttempt += 1;
}

function clearRetryTimer(): void {
  if (retryTimer !== null) clearTimeout(retryTimer);
  retryTimer = null;
}

async function retry(): Promise<void> {
  const generation = retryGeneration;
  let status: DiscoveryStatus = 'blocked';
  try {
    if (isDeviceMissing(state.status)) {
      // The backend knows the others already: until the missing one is back there is nothing to tell.
      const found = await findMissingDevice();
      if (generation !== retryGeneration) return;
      if (found === null) return scheduleRetry();
      writeLastKnownDevices([...getCachedDevices(), found]);
    }
    ({ status } = await runDiscovery());
  } catch (error) {
    console.warn('[hdhomerun] retry: discovery threw', error);
  }
  if (generation !== retryGeneration) return;
  if (shouldKeepRetrying(status) || isDeviceMissing(status)) return scheduleRetry();
  if (status === 'ok')
    console.log(
      `[hdhomerun] retry: device found and lineup delivered on attempt ${retryAttempt} — retries stopped`,
    );
  retryAttempt = 0;
}

/** True when some of the household's tuners were found, and others not. */
function isDeviceMissing(status: DiscoveryStatus): boolean {
  return status === 'ok' && readMissingDevices().length > 0;
}

export function nextRetryDelayMs(attempt: number): number {
  return RETRY_DELAYS_MS[attempt] ?? RETRY_STEADY_MS;
}

export function shouldKeepRetrying(status: DiscoveryStatus): boolean {
  return status === 'none' || status === 'blocked' || status === 'unreported';
}

/** Returns since when there has been no tuner. A search that could not reach the network changes nothing. */
export function nextNoTunerSince(prev: number | null, status: DiscoveryStatus, now: number): number | null {
  if (status === 'none') return prev ?? now;
  return status === 'blocked' || status === 'pending' ? prev : null;
}

export function nextBlockedSince(prev: number | null, status: DiscoveryStatus, now: number): number | null {
  if (status === 'blocked') return prev ?? now;
  return status === 'pending' ? prev : null;
}
