/**
 * Gives the backend the household's own guide: about once a day it fetches the tuner maker's guide for the primary
 * tuner device and posts it in pieces.
 */
import { join } from 'node:path';
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { getToken, jwtSub } from '../../session/auth.js';
import { createHttpClient, failedStatus } from '../../session/http.js';
import { shell } from '../../shell/index.js';
import type { TunerDevice } from '../tuners/deviceClient.js';
import { getPrimaryDevice, refreshPrimaryDeviceAuth } from '../tuners/deviceClient.js';
import type { ClockTimer } from '../util/clockTimer.js';
import { setClockTimer } from '../util/clockTimer.js';
import type { JsonRecord } from '../util/records.js';
import { asRecord, errorText, numberOrNull, textOrNull } from '../util/records.js';
import { redact, registerSecret } from '../util/redact.js';
import { createStateFile } from '../util/stateFile.js';
import type { GuideChannel } from './xmltvGuide.js';
import { parseXmltv } from './xmltvGuide.js';

/** For the status windows. Times are in ms since 1970. */
export interface GuidePushState {
  running: boolean;
  lastAttemptAt: number | null;
  lastSuccessAt: number | null;
  /** The channels of the last success in this run. */
  lastChannels: number | null;
  /** Why the last attempt pushed nothing; null after a success. */
  lastSkipReason: string | null;
  nextRunAt: number | null;
  intervalMs: number;
}

export type GuidePushOutcome =
  | { pushed: false; reason: string }
  | { pushed: true; account: string | null; channels: number; programmes: number; results: JsonRecord[] };

/** The last success, as it is kept between runs. */
interface GuidePushMark {
  lastSuccessAt: number | null;
  /** The account whose guide it was. */
  account?: string;
}

const HOUR_MS = 3_600_000;
const MIN_INTERVAL_MS = 20 * HOUR_MS;
const MAX_INTERVAL_MS = 28 * HOUR_MS;
const NOMINAL_INTERVAL_MS = 24 * HOUR_MS;
const RETRY_BASE_MS = HOUR_MS;
const RETRY_MAX_MS = 6 * HOUR_MS;
const INITIAL_DELAY_MS = 60_000;
const DISCOVERY_RETRY_MS = 30_000;
const DISCOVERY_RETRY_MAX_MS = 60_000;
const FETCH_TIMEOUT_MS = 60_000;
/** A whole guide is too large for one request. */
const CHANNELS_PER_POST = 20;

const NO_DEVICE = 'no device discovered yet';
const OTHER_ACCOUNT = 'another account signed in during the push';

const mark = createStateFile<GuidePushMark>({
  path: () => join(shell().lifecycle.userDataDir, 'hdhr-guide-state.json'),
  parse(content) {
    const { lastSuccessAt, account } = asRecord(content);
    return {
      lastSuccessAt: typeof lastSuccessAt === 'number' ? lastSuccessAt : null,
      account: textOrNull(account) ?? undefined,
    };
  },
  onWriteError: (error) => console.warn('[hdhrGuidePush] could not persist last success', error),
});
const guideClient = createHttpClient({ timeout: FETCH_TIMEOUT_MS, responseType: 'text' });

let timer: ClockTimer | null = null;
let inFlight = false;
/** Raised by every stop: an attempt that a stop overtook must not schedule another one. */
let generation = 0;
let consecutiveFailures = 0;
let discoveryRetryMs = DISCOVERY_RETRY_MS;
const state: GuidePushState = {
  running: false,
  lastAttemptAt: null,
  lastSuccessAt: null,
  lastChannels: null,
  lastSkipReason: null,
  nextRunAt: null,
  intervalMs: NOMINAL_INTERVAL_MS,
};

export function startHdhrGuidePush(): void {
  if (state.running) return;
  if (config.guideHost === '') {
    console.log('[hdhrGuidePush] disabled: TREVIK_GUIDE_HOST names no guide host');
    return;
  }
  state.running = true;
  consecutiveFailures = 0;
  discoveryRetryMs = DISCOVERY_RETRY_MS;
  state.lastSuccessAt = mark.load().lastSuccessAt;
  const delayMs = initialDelayMs(Date.now(), state.lastSuccessAt);
  schedule(delayMs);
  const minutes = Math.round(delayMs / 60_000);
  console.log(`[hdhrGuidePush] started (XMLTV every 20–28 h; first fetch in ${minutes} min)`);
}

/** The requests of an attempt under way are finished, but their outcome no longer counts. */
export function stopHdhrGuidePush(): void {
  if (!state.running) return;
  state.running = false;
  state.nextRunAt = null;
  timer?.cancel();
  generation += 1;
  console.log('[hdhrGuidePush] stopped');
}

/** Fetches the guide soon when another account has signed in than the one that got it last. */
export async function guidePushSignedIn(): Promise<void> {
  if (!state.running) return;
  const startedIn = generation;
  const account = await currentAccount();
  // An attempt under way notices the change by itself.
  if (generation !== startedIn || inFlight) return;
  if (account !== null && account === mark.load().account) return;
  consecutiveFailures = 0;
  state.lastSuccessAt = null;
  schedule(INITIAL_DELAY_MS);
  console.log('[hdhrGuidePush] signed in as a different account — fetching its guide in 1 min');
}

export function getGuidePushState(): GuidePushState {
  return { ...state };
}

/** Spreads the households over eight hours, so that they don't all fetch at the same time. */
export function nextSuccessDelayMs(random = Math.random): number {
  return MIN_INTERVAL_MS + Math.floor(random() * (MAX_INTERVAL_MS - MIN_INTERVAL_MS));
}

export function retryDelayMs(failures: number): number {
  return Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** (failures - 1));
}

export function initialDelayMs(now: number, lastSuccessAt: number | null, random = Math.random): number {
  if (lastSuccessAt === null || now - lastSuccessAt >= MIN_INTERVAL_MS) return INITIAL_DELAY_MS;
  const ageMs = Math.max(0, now - lastSuccessAt); // the clock may have been set back since
  return Math.max(INITIAL_DELAY_MS, nextSuccessDelayMs(random) - ageMs);
}

function schedule(delayMs: number): void {
  const scheduledIn = generation;
  timer?.cancel();
  state.nextRunAt = Date.now() + delayMs;
  timer = setClockTimer(state.nextRunAt, () => void tick(scheduledIn));
}

async function tick(startedIn: number): Promise<void> {
  if (inFlight) {
    schedule(INITIAL_DELAY_MS); // an attempt from before the last stop is still under way, and schedules nothing
    return;
  }
  inFlight = true;
  state.lastAttemptAt = Date.now();
  const outcome = await runGuidePushOnce().catch((error: unknown): GuidePushOutcome => {
    console.warn('[hdhrGuidePush] tick threw', error);
    return { pushed: false, reason: 'tick threw' };
  });
  inFlight = false;
  if (generation !== startedIn) return;
  if (outcome.pushed) noteSuccess(outcome);
  else noteFailure(outcome.reason);
}

function noteSuccess({ account, channels, programmes, results }: GuidePushOutcome & { pushed: true }): void {
  consecutiveFailures = 0;
  discoveryRetryMs = DISCOVERY_RETRY_MS;
  state.lastSuccessAt = Date.now();
  state.lastChannels = channels;
  state.lastSkipReason = null;
  mark.save({ lastSuccessAt: state.lastSuccessAt, account: account ?? undefined });
  const sum = (count: string) =>
    results.reduce((total, result) => total + (numberOrNull(result[count]) ?? 0), 0);
  console.log(
    `[hdhrGuidePush] pushed ${channels} channels / ${programmes} programmes in ${results.length} post(s) — written=${sum('programs_written')} removed=${sum('programs_removed')}`,
  );
  schedule(nextSuccessDelayMs());
}

function noteFailure(reason: string): void {
  state.lastSkipReason = reason;
  console.warn(`[hdhrGuidePush] skipped: ${reason}`);
  if (reason === NO_DEVICE) {
    schedule(discoveryRetryMs);
    discoveryRetryMs = Math.min(DISCOVERY_RETRY_MAX_MS, discoveryRetryMs * 2);
  } else if (reason === OTHER_ACCOUNT) {
    state.lastSuccessAt = null;
    schedule(INITIAL_DELAY_MS);
  } else {
    consecutiveFailures += 1;
    schedule(retryDelayMs(consecutiveFailures));
  }
}

async function runGuidePushOnce(): Promise<GuidePushOutcome> {
  const skip = (reason: string): GuidePushOutcome => ({ pushed: false, reason });
  const device = getPrimaryDevice();
  if (device === null) return skip(NO_DEVICE);
  if (!device.DeviceAuth) return skip('device has no DeviceAuth');
  let guide: GuideChannel[];
  try {
    guide = await parseXmltv(await fetchWithRotation(device));
  } catch (error) {
    return skip(await reportFailure(`guide fetch failed: ${errorText(error)}`));
  }
  if (guide.length === 0) return skip(await reportFailure('guide fetch returned no listings'));

  const account = await currentAccount();
  const results: JsonRecord[] = [];
  let failure: string | null = null;
  try {
    for (let at = 0; at < guide.length; at += CHANNELS_PER_POST) {
      const piece = { guide: guide.slice(at, at + CHANNELS_PER_POST), feed: 'xmltv' };
      results.push(asRecord((await getApiClient().post('/api/epg/agent-guide', piece)).data));
    }
  } catch (error) {
    failure = `backend push failed: ${errorText(error)}`;
  }
  // If the account has changed since the first post, neither account has the whole guide.
  const accountNow = await currentAccount();
  if (accountNow !== null && accountNow !== account) return skip(OTHER_ACCOUNT);
  if (failure !== null) return skip(failure);
  const programmes = guide.reduce((total, { Guide }) => total + Guide.length, 0);
  return { pushed: true, account, channels: guide.length, programmes, results };
}

/** The backend tells the user. Returns the reason as it was sent. */
async function reportFailure(reason: string): Promise<string> {
  const error = redact(reason);
  await getApiClient()
    .post('/api/epg/agent-guide', { guide: [], feed: 'xmltv', error })
    .catch(() => {});
  return error;
}

/** The device draws a new `DeviceAuth` from time to time, also between the reading of it and the request. */
async function fetchWithRotation(device: TunerDevice): Promise<string> {
  const used = (await refreshPrimaryDeviceAuth()) ?? device.DeviceAuth ?? '';
  try {
    return await fetchXmltv(used);
  } catch (error) {
    if (!isStaleAuthStatus(failedStatus(error))) throw error;
    const fresh = await refreshPrimaryDeviceAuth();
    if (fresh === null || fresh === used)
      throw new Error(`${errorText(error)} (DeviceAuth is current — not a rotation)`);
    console.warn('[hdhrGuidePush] DeviceAuth had rotated — refreshed from the device, retrying');
    return fetchXmltv(fresh).catch((secondError: unknown) => {
      throw new Error(`${errorText(secondError)} after DeviceAuth refresh`);
    });
  }
}

async function fetchXmltv(deviceAuth: string): Promise<string> {
  registerSecret(deviceAuth);
  const { data } = await guideClient.get<unknown>(`https://${config.guideHost}/api/xmltv`, {
    params: { DeviceAuth: deviceAuth },
    headers: { 'Accept-Encoding': 'gzip' },
  });
  return textOrNull(data) ?? '';
}

function isStaleAuthStatus(status: number | null): boolean {
  return status === 401 || status === 403;
}

async function currentAccount(): Promise<string | null> {
  return jwtSub(await getToken());
}
