/**
 * Runs the searches for tuners, keeps their results, and repeats them while a tuner is missing or not yet
 * registered with the backend.
 */
import {
  getCachedDevices,
  getCachedLineup,
  getPrimaryDevice,
  setCachedDevices,
  summaryOf,
} from './deviceCache.js';
import { acceptsStreams, getPrimarySilentSince } from './deviceClient.js';
import type { TunerDevice } from './devicePages.js';
import { readLineup } from './devicePages.js';
import type { DiscoveryOptions, DiscoveryResult, DiscoveryStatus } from './discovery/run.js';
import { discoverInner, findAnswering, findMissingDevice } from './discovery/run.js';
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
/** How often the device is asked for its channels while it has none, and while they are changing. */
const CHANNELS_ASKED_MS = 60_000;
/** How often a lost primary device is looked for by broadcast. */
const LOOK_MS = 30_000;
/** How often the maker's cloud is also asked for it. */
const CLOUD_LOOK_MS = 300_000;
/** Only some of the looks with the cloud include a scan of the network, because it contacts every address. */
const CLOUD_LOOKS_PER_SCAN = 3;
/** A device that only restarts answers again within this time. After it, another device takes its place. */
const RESTART_MS = 120_000;

let state: DiscoveryState = {
  at: 0,
  status: 'pending',
  reason: 'Discovery has not run yet',
  noTunerSinceMs: null,
  blockedSinceMs: null,
};
let lookedAt = Number.NEGATIVE_INFINITY;
let lookedWithCloudAt = Number.NEGATIVE_INFINITY;
/** The number of looks with the cloud since the primary device was lost. */
let cloudLooks = 0;
/** The channels that the device listed last, while they are not yet those that the backend knows; null otherwise. */
let changingChannels: string | null = null;
/** Null while a search is in progress, and when none is due. */
let retryTimer: NodeJS.Timeout | null = null;
let retryAttempt = 0;
/** Incremented by every cancel, so that a search in progress does not schedule another one. */
let retryGeneration = 0;

export function getDiscoveryState(): DiscoveryState {
  return state;
}

/** Returns true when the primary device lists no channels. It is new, or the user is scanning them. */
export function lacksChannels(): boolean {
  return state.status === 'ok' && getCachedLineup().length === 0;
}

export async function runDiscovery(options: DiscoveryOptions = {}): Promise<DiscoveryResult> {
  const result = await discoverInner({
    ...options,
    onDevices: (devices) => {
      rememberDevices(devices);
      options.onDevices?.(devices);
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
 * Looks for a primary device that no longer answers. The router may have given it another address, or it may be broken, and
 * another device then takes its place until it is back. Without this every recording would fail until somebody starts a
 * search. If nothing is found, nothing changes. Never rejects.
 */
export async function followPrimaryDevice(): Promise<void> {
  const lost = getPrimaryDevice();
  if (lost === null || Date.now() - lookedAt < LOOK_MS) return;
  lookedAt = Date.now();
  const found = await findAnswering(chooseMethods(lookedAt));
  const ips = found.filter(({ DeviceID }) => DeviceID === lost.DeviceID).map(({ ip }) => ip);
  if (ips.includes(lost.ip)) return; // it answers again
  if (ips.length === 0 && !(await isReplacedBy(found, lost))) return;
  if (getPrimaryDevice() !== lost) return;
  const what = ips.length > 0 ? `has moved to ${ips[0]}` : 'is gone — another device takes its place';
  console.log(`[hdhomerun] ${lost.DeviceID} at ${lost.ip} ${what}`);
  const { status } = await runDiscovery({ answeringIps: found.map(({ ip }) => ip) });
  startDiscoveryRetry(status);
}

/**
 * Called with each heartbeat. If the user has scanned the channels since the last search, the backend gets the new list as soon
 * as the scan is over. Never rejects.
 */
export async function followChannels(): Promise<void> {
  if (state.status !== 'ok' || isOutstanding(state.status)) return; // the retries look at the channels, too
  await hasNewChannels();
  if (changingChannels !== null && retryTimer === null) startDiscoveryRetry(state.status);
}

/** Repeats the search at growing intervals until the tuners are found and registered. */
export function startDiscoveryRetry(status: DiscoveryStatus): void {
  stopDiscoveryRetry();
  if (!isOutstanding(status)) return;
  retryAttempt = 0;
  scheduleRetry();
  let what = 'no tuner yet — re-checking';
  if (status === 'unreported') what = 'lineup not delivered yet — re-posting';
  else if (lacksChannels()) what = 'the tuner lists no channels yet — re-checking';
  else if (changingChannels !== null) what = "the tuner's channels have changed — re-checking";
  else if (status === 'ok') what = 'a known tuner does not answer — re-checking';
  console.log(`[hdhomerun] ${what} automatically, no restart needed`);
}

export function stopDiscoveryRetry(): void {
  clearRetryTimer();
  retryGeneration += 1;
}

/**
 * Called when a recording or a viewer needs a tuner and none is known. If the next search is due later, searches now, and then
 * again at growing intervals.
 */
export function retryDiscoveryNow(): void {
  if (retryTimer === null) return;
  retryAttempt = 0;
  startRetry();
}

function rememberDevices(devices: readonly TunerDevice[]): void {
  setCachedDevices(devices);
  writeLastKnownDevices(devices);
}

function scheduleRetry(): void {
  const longestMs = lacksChannels() ? CHANNELS_ASKED_MS : RETRY_STEADY_MS;
  const delayMs =
    changingChannels === null ? Math.min(nextRetryDelayMs(retryAttempt), longestMs) : CHANNELS_ASKED_MS;
  retryTimer = setTimeout(startRetry, delayMs).unref();
  retryAttempt += 1;
}

function startRetry(): void {
  clearRetryTimer();
  void retry();
}

function clearRetryTimer(): void {
  if (retryTimer !== null) clearTimeout(retryTimer);
  retryTimer = null;
}

async function retry(): Promise<void> {
  const generation = retryGeneration;
  let status: DiscoveryStatus = 'blocked';
  try {
    if (state.status === 'ok') {
      // The backend knows the rest already: until a missing device is back or there are new channels, there is nothing to tell.
      const found = await findMissingDevice({ asksCloud: !lacksChannels() });
      const hasNews = (await hasNewChannels()) || found !== null;
      if (generation !== retryGeneration) return;
      if (!hasNews) return isOutstanding(state.status) ? scheduleRetry() : undefined;
      if (found !== null) writeLastKnownDevices([...getCachedDevices(), found]);
    }
    ({ status } = await runDiscovery());
  } catch (error) {
    console.warn('[hdhomerun] retry: discovery threw', error);
  }
  if (generation !== retryGeneration) return;
  if (isOutstanding(status)) return scheduleRetry();
  if (status === 'ok')
    console.log(
      `[hdhomerun] retry: device found and lineup delivered on attempt ${retryAttempt} — retries stopped`,
    );
  retryAttempt = 0;
}

function isOutstanding(status: DiscoveryStatus): boolean {
  if (status !== 'ok') return shouldKeepRetrying(status);
  return lacksChannels() || changingChannels !== null || readMissingDevices().length > 0;
}

/**
 * Asks the primary device for its current channels. Returns true when the backend should get them. During a scan the device lists
 * more and more channels, so a list that the backend has is only replaced by one that no longer changes.
 */
async function hasNewChannels(): Promise<boolean> {
  const device = getPrimaryDevice();
  const lineup = device === null ? [] : await readLineup(device.ip).catch(() => []);
  if (lineup.length === 0) return false;
  const listed = summaryOf(lineup);
  const listedBefore = changingChannels;
  changingChannels = listed === summaryOf(getCachedLineup()) ? null : listed;
  return changingChannels !== null && (lacksChannels() || listed === listedBefore);
}

/** Returns by which methods a lost device is looked for, in addition to the broadcast. */
function chooseMethods(now: number): { asksCloud: boolean; scans: boolean } {
  const sinceCloudLookMs = now - lookedWithCloudAt;
  if (sinceCloudLookMs < CLOUD_LOOK_MS) return { asksCloud: false, scans: false };
  if (sinceCloudLookMs > 2 * CLOUD_LOOK_MS) cloudLooks = 0; // the device has answered since then
  lookedWithCloudAt = now;
  cloudLooks += 1;
  return { asksCloud: true, scans: cloudLooks % CLOUD_LOOKS_PER_SCAN === 1 };
}

/** Returns true when one of the devices has to take the place of the lost one. */
async function isReplacedBy(devices: readonly TunerDevice[], lost: TunerDevice): Promise<boolean> {
  if (devices.some(({ ip }) => ip === lost.ip)) return true; // the new device was given the address of the old one
  const silentSince = getPrimarySilentSince();
  const isSilent = silentSince !== null && Date.now() - silentSince >= RESTART_MS;
  return isSilent && devices.length > 0 && !(await acceptsStreams(lost));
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
