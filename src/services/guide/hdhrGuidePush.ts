/**
 * Gives the backend the household's own guide: about once a day it fetches the tuner maker's guide for the primary
 * tuner device and posts it in pieces.
 */
import { join } from 'node:path';
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { getAccount } from '../../session/auth.js';
import { createHttpClient, failedStatus } from '../../session/http.js';
import { shell } from '../../shell/index.js';
import type { ClockTimer } from '../../util/clockTimer.js';
import { setClockTimer } from '../../util/clockTimer.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, errorText, numberOrNull, textOrNull } from '../../util/records.js';
import { redact, registerSecret } from '../../util/redact.js';
import { createStateFile } from '../../util/stateFile.js';
import { onLineupRead, summaryOf } from '../tuners/deviceCache.js';
import type { TunerDevice } from '../tuners/deviceClient.js';
import { getCachedLineup, getPrimaryDevice, refreshPrimaryDeviceAuth } from '../tuners/deviceClient.js';
import { lacksChannels } from '../tuners/discovery.js';
import type { GuideChannel } from './xmltvGuide.js';
import { parseXmltv } from './xmltvGuide.js';

/** What the status windows show about the guide push. Times are in ms since 1970. */
export interface GuidePushState {
  running: boolean;
  lastAttemptAt: number | null;
  lastSuccessAt: number | null;
  /** How many channels the last successful push of this run had. */
  lastChannels: number | null;
  /** Why the last attempt pushed nothing; null after a success. */
  lastSkipReason: string | null;
  nextRunAt: number | null;
  intervalMs: number;
}

export type GuidePushOutcome =
  | { pushed: false; reason: string }
  | {
      pushed: true;
      account: string | null;
      lineup: string;
      channels: number;
      programmes: number;
      results: JsonRecord[];
    };

/** What the state file holds about the last successful push. */
interface GuidePushMark {
  lastSuccessAt: number | null;
  /** The account that received the guide. */
  account?: string;
  /** The summary of the lineup for which the guide was fetched. Earlier agents did not store it. */
  lineup?: string;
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
/** About a hundred times the size of a usual guide. A larger one could exhaust the memory. */
const MAX_GUIDE_BYTES = 32 * 1024 * 1024;

const NO_DEVICE = 'no device discovered yet';
const NO_CHANNELS = 'the device lists no channels yet';
const OTHER_ACCOUNT = 'another account signed in during the push';

const mark = createStateFile<GuidePushMark>({
  path: () => join(shell().lifecycle.userDataDir, 'hdhr-guide-state.json'),
  parse(content) {
    const { lastSuccessAt, account, lineup } = asRecord(content);
    return {
      lastSuccessAt: typeof lastSuccessAt === 'number' ? lastSuccessAt : null,
      account: textOrNull(account) ?? undefined,
      lineup: textOrNull(lineup) ?? undefined,
    };
  },
  onWriteError: (error) => console.warn('[hdhrGuidePush] could not persist last success', error),
});
const guideClient = createHttpClient({
  timeout: FETCH_TIMEOUT_MS,
  responseType: 'text',
  maxContentLength: MAX_GUIDE_BYTES,
});

let timer: ClockTimer | null = null;
let inFlight = false;
/** Increased by every stop, so that an attempt that is still running then does not schedule the next one. */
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

onLineupRead(pushForNewLineup);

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
  const minutes = Math.round(planAnew() / 60_000);
  console.log(`[hdhrGuidePush] started (XMLTV every 20–28 h; first fetch in ${minutes} min)`);
  pushForNewLineup();
  // The account may have changed while no push was running, or the last run may have ended before it could fetch.
  void pushForOtherAccount(
    (account, served) => account !== null && served !== undefined && account !== served,
  );
}

/** Stops the schedule. A push in progress still completes its requests, but its result is ignored. */
export function stopHdhrGuidePush(): void {
  if (!state.running) return;
  state.running = false;
  state.nextRunAt = null;
  timer?.cancel();
  generation += 1;
  console.log('[hdhrGuidePush] stopped');
}

/** Schedules a push in one minute if the signed-in account is not the one that received the last guide. */
export async function guidePushSignedIn(): Promise<void> {
  await pushForOtherAccount((account, served) => account === null || account !== served);
}

/** `isOther` gets the signed-in account and the one that received the last guide. */
async function pushForOtherAccount(
  isOther: (account: string | null, served: string | undefined) => boolean,
): Promise<void> {
  if (!state.running) return;
  const startedIn = generation;
  const account = await getAccount();
  // A push in progress checks for a changed account itself.
  if (generation !== startedIn || inFlight || !isOther(account, mark.load().account)) return;
  consecutiveFailures = 0;
  state.lastSuccessAt = null;
  schedule(INITIAL_DELAY_MS);
  console.log('[hdhrGuidePush] signed in as a different account — fetching its guide in 1 min');
}

/**
 * Schedules a push in one minute if the tuner device lists other channels than at the last push, as after a scan or with a new
 * device. Until then, nobody can plan recordings on the new channels.
 */
function pushForNewLineup(): void {
  const { lineup } = mark.load();
  const listed = getCachedLineup();
  const isNew = lineup !== undefined && listed.length > 0 && lineup !== summaryOf(listed);
  if (!state.running || inFlight || !isNew) return;
  schedule(INITIAL_DELAY_MS);
  console.log('[hdhrGuidePush] the tuner lists other channels — fetching their guide in 1 min');
}

export function getGuidePushState(): GuidePushState {
  return { ...state };
}

/** Returns a random delay of 20 to 28 hours, so that the households don't all fetch at the same time. */
export function nextSuccessDelayMs(random = Math.random): number {
  return MIN_INTERVAL_MS + Math.floor(random() * (MAX_INTERVAL_MS - MIN_INTERVAL_MS));
}

export function retryDelayMs(failures: number): number {
  return Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** (failures - 1));
}

export function initialDelayMs(now: number, lastSuccessAt: number | null, random = Math.random): number {
  if (lastSuccessAt === null || now - lastSuccessAt >= MIN_INTERVAL_MS) return INITIAL_DELAY_MS;
  const ageMs = Math.max(0, now - lastSuccessAt); // negative if the clock was set back
  return Math.max(INITIAL_DELAY_MS, nextSuccessDelayMs(random) - ageMs);
}

function schedule(delayMs: number): void {
  const scheduledIn = generation;
  timer?.cancel();
  state.nextRunAt = Date.now() + delayMs;
  timer = setClockTimer(
    state.nextRunAt,
    () => void tick(scheduledIn),
    () => void planAnew(),
  );
}

/** Plans the next push after a start, and after the clock was set back. Returns the delay. */
function planAnew(): number {
  const now = Date.now();
  // A success in the future was noted while the clock was ahead. Every start would wait for a day again.
  if (state.lastSuccessAt !== null && state.lastSuccessAt > now) {
    state.lastSuccessAt = now;
    mark.save({ ...mark.load(), lastSuccessAt: now });
  }
  const delayMs = initialDelayMs(now, state.lastSuccessAt);
  schedule(delayMs);
  return delayMs;
}

async function tick(startedIn: number): Promise<void> {
  if (inFlight) {
    schedule(INITIAL_DELAY_MS); // a push from before the last stop is still running and will not schedule the next one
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

function noteSuccess(outcome: GuidePushOutcome & { pushed: true }): void {
  const { account, lineup, channels, programmes, results } = outcome;
  consecutiveFailures = 0;
  discoveryRetryMs = DISCOVERY_RETRY_MS;
  state.lastSuccessAt = Date.now();
  state.lastChannels = channels;
  state.lastSkipReason = null;
  mark.save({ lastSuccessAt: state.lastSuccessAt, account: account ?? undefined, lineup });
  const sum = (count: string) =>
    results.reduce((total, result) => total + (numberOrNull(result[count]) ?? 0), 0);
  console.log(
    `[hdhrGuidePush] pushed ${channels} channels / ${programmes} programmes in ${results.length} post(s) — written=${sum('programs_written')} removed=${sum('programs_removed')}`,
  );
  schedule(nextSuccessDelayMs());
  pushForNewLineup(); // the channels may have changed during the push
}

function noteFailure(reason: string): void {
  state.lastSkipReason = reason;
  console.warn(`[hdhrGuidePush] skipped: ${reason}`);
  if (reason === NO_DEVICE || reason === NO_CHANNELS) {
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
  if (lacksChannels()) return skip(NO_CHANNELS);
  if (!device.DeviceAuth) return skip('device has no DeviceAuth');
  const lineup = summaryOf(getCachedLineup());
  let guide: GuideChannel[];
  try {
    const xml = await fetchWithRotation(device);
    guide = await parseXmltv(xml);
    // The backend would delete the programmes that are missing.
    if (guide.length > 0 && !xml.includes('</tv>')) throw new Error('the guide is incomplete');
  } catch (error) {
    return skip(await reportFailure(`guide fetch failed: ${errorText(error)}`));
  }
  if (guide.length === 0) return skip(await reportFailure('guide fetch returned no listings'));

  const account = await getAccount();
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
  const accountNow = await getAccount();
  if (accountNow !== null && accountNow !== account) return skip(OTHER_ACCOUNT);
  if (failure !== null) return skip(failure);
  const programmes = guide.reduce((total, { Guide }) => total + Guide.length, 0);
  return { pushed: true, account, lineup, channels: guide.length, programmes, results };
}

/** Reports a failure to the backend, which shows it to the user. Returns the redacted reason that was sent. */
async function reportFailure(reason: string): Promise<string> {
  const error = redact(reason);
  await getApiClient()
    .post('/api/epg/agent-guide', { guide: [], feed: 'xmltv', error })
    .catch(() => {});
  return error;
}

/**
 * Fetches the guide, and retries once with a new `DeviceAuth` if the guide host rejects the first. The device replaces
 * its `DeviceAuth` from time to time, possibly between our reading it and the request.
 */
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
