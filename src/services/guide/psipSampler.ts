/**
 * Once a night, reads every station's own schedule from its broadcast and posts it to the backend, which compares it
 * with its guide. Uses one idle tuner, and releases it as soon as a viewer or a recording needs one.
 */
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { failedStatus } from '../../session/http.js';
import type { ClockTimer } from '../../util/clockTimer.js';
import { setClockTimer } from '../../util/clockTimer.js';
import { errorText } from '../../util/records.js';
import { yieldBackgroundTuners } from '../tuners/backgroundTuners.js';
import { isAtsc3Only } from '../tuners/deviceCache.js';
import type { TunerDevice } from '../tuners/deviceClient.js';
import { getCachedLineup, getPrimaryDevice } from '../tuners/deviceClient.js';
import type { PsipCaptureOutcome } from './psipSampler/capture.js';
import { captureFrequency, discoverFrequency } from './psipSampler/capture.js';
import { refusalNow } from './psipSampler/gate.js';
import type { PsipState } from './psipSampler/memory.js';
import { psipState } from './psipSampler/memory.js';
import type { PsipUpload } from './psipSampler/payloads.js';
import { buildPayloads } from './psipSampler/payloads.js';
import { initialRunAt, nextQuietRunAt, retryAfterRefusalAt } from './psipSampler/times.js';

export interface PsipRunResult {
  /** `refused` when the run ended before it tuned anything. */
  outcome: 'refused' | 'complete' | 'aborted';
  reason: string | null;
  frequencies: FrequencyReport[];
  /** The numbers of the channels sent only as ATSC 3.0, which has no PSIP schedule. */
  skippedAtsc3: string[];
}

interface FrequencyReport {
  frequencyHz: number;
  status: PsipCaptureOutcome['status'];
  channels: number;
  events: number;
}

export interface PsipSamplerState {
  running: boolean;
  inFlight: boolean;
  last: PsipRunResult | null;
}

interface Run {
  device: TunerDevice;
  state: PsipState;
  startedAt: number;
  /** The numbers of the channels to sample, in the order of the lineup. */
  wanted: string[];
  tried: Set<string>;
  captured: Set<number>;
  reports: FrequencyReport[];
}

const UNMAPPED_RETRY_MS = 7 * 24 * 3_600_000;

let timer: ClockTimer | null = null;
let running = false;
let inFlight = false;
/** Increased by every stop, so that a run that is still ending then does not schedule the next one. */
let generation = 0;
let lastResult: PsipRunResult | null = null;

export function startPsipSampler(): void {
  if (running) return;
  if (!config.psipSamplerEnabled) {
    console.log('[psipSampler] disabled by TREVIK_PSIP_SAMPLER=0');
    return;
  }
  running = true;
  const now = Date.now();
  const firstRunAt = initialRunAt(now, psipState.load().lastCompleteAt);
  scheduleAt(firstRunAt);
  console.log(`[psipSampler] started; first run in ${Math.round((firstRunAt - now) / 60_000)} min`);
}

/** Stops the schedule, and at once ends every background use of a tuner, including signal scans. */
export function stopPsipSampler(): void {
  if (!running) return;
  running = false;
  timer?.cancel();
  generation += 1;
  yieldBackgroundTuners('PSIP sampler stopped');
}

export function getPsipSamplerState(): PsipSamplerState {
  return { running, inFlight, last: lastResult };
}

function scheduleAt(at: number): void {
  const scheduledIn = generation;
  timer?.cancel();
  const planAnew = () => scheduleAt(initialRunAt(Date.now(), psipState.load().lastCompleteAt));
  timer = setClockTimer(at, () => void tick(scheduledIn), planAnew);
}

async function tick(startedIn: number): Promise<void> {
  if (inFlight) {
    scheduleAt(retryAfterRefusalAt(Date.now())); // a run from before the last stop is still ending
    return;
  }
  inFlight = true;
  const result = await runSampleOnce().catch((error: unknown) => {
    console.error('[psipSampler] run threw', error);
    return null;
  });
  inFlight = false;
  if (generation !== startedIn) return;
  lastResult = result;
  if (result?.outcome === 'refused') {
    console.log(`[psipSampler] not now: ${result.reason}`);
    scheduleAt(retryAfterRefusalAt(Date.now()));
    return;
  }
  if (result !== null) {
    const { outcome, reason, frequencies, skippedAtsc3 } = result;
    const why = reason === null ? '' : ` (${reason})`;
    console.log(
      `[psipSampler] run ${outcome}${why}: ${frequencies.length} frequencies; skipped_atsc3 ${skippedAtsc3.length}`,
    );
  }
  scheduleAt(nextQuietRunAt(Date.now()));
}

export async function runSampleOnce(): Promise<PsipRunResult> {
  const refused = (reason: string): PsipRunResult => ({
    outcome: 'refused',
    reason,
    frequencies: [],
    skippedAtsc3: [],
  });
  const device = getPrimaryDevice();
  if (device === null) return refused('no device discovered yet');
  const lineup = getCachedLineup();
  if (lineup.length === 0) return refused('no lineup yet');
  const refusal = await refusalNow(device.DeviceID);
  if (refusal !== null) return refused(refusal);

  const state = psipState.load();
  const run: Run = {
    device,
    state,
    startedAt: Date.now(),
    wanted: lineup.filter((row) => !isAtsc3Only(row) && !row.DRM).map(({ GuideNumber }) => GuideNumber),
    tried: new Set(),
    captured: new Set(),
    reports: [],
  };
  state.lastRunAt = run.startedAt;
  const reason = await sampleAll(run);
  if (reason === null) state.lastCompleteAt = Date.now();
  psipState.save(state);
  return {
    outcome: reason === null ? 'complete' : 'aborted',
    reason,
    frequencies: run.reports,
    skippedAtsc3: lineup.filter(isAtsc3Only).map(({ GuideNumber }) => GuideNumber),
  };
}

/** Samples all frequencies. Returns null when every channel was tried, else the reason why the run ended early. */
async function sampleAll(run: Run): Promise<string | null> {
  for (;;) {
    const frequencyHz = nextFrequency(run);
    const channel = nextUnmappedChannel(run);
    if (frequencyHz === undefined && channel === undefined) return null;
    const refusal = await refusalNow(run.device.DeviceID);
    if (refusal !== null) return refusal;
    const reason =
      frequencyHz === undefined ? await mapChannel(run, channel ?? '') : await sample(run, frequencyHz);
    if (reason !== null) return reason;
  }
}

/** Returns the frequency whose last sample is the oldest, among those not yet captured in this run. */
function nextFrequency({ state, wanted, captured }: Run): number | undefined {
  const known = new Set(wanted.map((channel) => state.channels.get(channel)?.frequencyHz));
  const lastSampledAt = (frequencyHz: number) => state.frequencies.get(frequencyHz)?.lastSampledAt ?? 0;
  return [...known]
    .filter((frequencyHz) => typeof frequencyHz === 'number')
    .filter((frequencyHz) => !captured.has(frequencyHz))
    .sort((a, b) => lastSampledAt(a) - lastSampledAt(b))[0];
}

function nextUnmappedChannel({ state, wanted, tried, startedAt }: Run): string | undefined {
  return wanted.find((channel) => {
    const entry = state.channels.get(channel);
    const isDue = !entry || (entry.frequencyHz === null && startedAt - entry.at >= UNMAPPED_RETRY_MS);
    return isDue && !tried.has(channel);
  });
}

async function mapChannel({ device, state, tried }: Run, channel: string): Promise<string | null> {
  tried.add(channel);
  const { frequencyHz, status, reason } = await discoverFrequency(device, channel);
  if (status === 'aborted') return reason ?? status;
  if (status !== 'error') state.channels.set(channel, { frequencyHz, at: Date.now() });
  psipState.save(state);
  return null;
}

async function sample(
  { device, state, captured, reports }: Run,
  frequencyHz: number,
): Promise<string | null> {
  captured.add(frequencyHz);
  const capturedAt = Date.now();
  const outcome = await captureFrequency(device, frequencyHz);
  const { status, reason, result } = outcome;
  const seconds = `${outcome.seconds.toFixed(1)}s`;
  if (status === 'aborted') {
    console.log(`[psipSampler] ${frequencyHz} aborted after ${seconds} — ${reason}`);
    return reason ?? status;
  }
  for (const { channel } of result?.channels ?? [])
    state.channels.set(channel, { frequencyHz, at: capturedAt });
  state.frequencies.set(frequencyHz, { lastSampledAt: capturedAt, status });
  psipState.save(state);

  const payloads = buildPayloads(capturedAt, frequencyHz, outcome);
  const failure = await upload(payloads);
  const channels = result?.channels.length ?? 0;
  const events = payloads.reduce((total, payload) => total + payload.events.length, 0);
  reports.push({ frequencyHz, status, channels, events });
  const why = reason === null ? '' : ` (${reason})`;
  const failed = failure === null ? '' : ` — ${failure.text}`;
  console.log(
    `[psipSampler] ${frequencyHz}: ${status}${why} — ${channels} ch / ${events} events in ${seconds}${failed}`,
  );
  return failure?.isDeclined ? 'backend declined PSIP uploads for this account (403)' : null;
}

/** Posts the payloads in order and stops at the first failure. Returns null when the backend accepted all of them. */
async function upload(payloads: PsipUpload[]): Promise<{ text: string; isDeclined: boolean } | null> {
  try {
    for (const payload of payloads) await getApiClient().post('/api/epg/agent-psip', payload);
    return null;
  } catch (error) {
    const status = failedStatus(error);
    return { text: `backend push failed: ${status ?? errorText(error)}`, isDeclined: status === 403 };
  }
}
