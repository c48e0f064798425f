/** Tunes a device for the sampler. When a viewer or a recording needs the tuner, the capture ends as "aborted". */
import { setTimeout as sleep } from 'node:timers/promises';
import { holdBackgroundTuner } from '../../tuners/backgroundTuners.js';
import type { TunerDevice } from '../../tuners/deviceClient.js';
import { describeTune, isWithoutSignal, planTune, recentTunerOccupancy } from '../../tuners/tunerChoice.js';
import { frequencyStreamUrl, tunerStreamUrl, withTuner } from '../../tuners/tunerUrl.js';
import type { PsipResult } from '../psipParser.js';
import { PsipCollector } from '../psipParser.js';
import type { StreamEnd } from '../tunerStream.js';
import { describeRefusal, openTunerStream, readDeviceTuners } from '../tunerStream.js';
import { agentSideRefusal, DEVICE_POLL_MS } from './gate.js';

/**
 * Status "ok" covers each end without a failure, and the reason tells them apart: null when
 * `onData` ended the tune, "budget" at the time limit, "stream ended" when the stream stopped by
 * itself.
 */
interface TuneOutcome {
  status: 'ok' | 'no_signal' | 'error' | 'aborted';
  reason: string | null;
  seconds: number;
}

export interface PsipCaptureOutcome extends TuneOutcome {
  /** Null unless the status is "ok". */
  result: PsipResult | null;
}

/**
 * The frequency is non-null only when the status is "ok".
 */
export interface FrequencyDiscovery extends Pick<TuneOutcome, 'status' | 'reason'> {
  frequencyHz: number | null;
}

interface Tune {
  /** The stream's address without a tuner number. */
  url: string;
  label: string;
  limitMs: number;
  /** Receives the stream's data. Returns true to end the tune. */
  onData(chunk: Buffer): boolean;
}

const MAX_CAPTURE_MS = 100_000;
/** A capture is complete when no new table has arrived for this long. */
const QUIET_CAPTURE_MS = 15_000;
const DISCOVERY_TUNE_MS = 3000;
const WATCHDOG_MS = 500;
const DEVICE_READING_MAX_AGE_MS = 10_000;

/** Collects the PSIP schedules of the stations on one frequency. */
export async function captureFrequency(
  { ip }: TunerDevice,
  frequencyHz: number,
): Promise<PsipCaptureOutcome> {
  const collector = new PsipCollector();
  const outcome = await tune(ip, {
    url: frequencyStreamUrl(ip, frequencyHz),
    label: `psip ${frequencyHz}`,
    limitMs: MAX_CAPTURE_MS,
    onData(chunk) {
      collector.push(chunk);
      // Without a single event the quiet rule never applies, so such a capture can run to its 100
      // s limit. The rule is checked only when data arrives; a stream that falls silent also waits
      // for the limit.
      return collector.eventCount > 0 && Date.now() - collector.lastNewSectionAt > QUIET_CAPTURE_MS;
    },
  });
  // A capture cut off by its limit is "ok" too, so the tables collected until then are kept.
  if (outcome.status !== 'ok') return { ...outcome, result: null };
  const result = collector.result();
  if (result.channels.length > 0) return { ...outcome, reason: null, result };
  return { ...outcome, status: 'error', reason: 'no PSIP channel table in the multiplex', result: null };
}

/** Finds a channel's frequency by tuning the channel and reading the frequency from the device's status. */
export async function discoverFrequency(
  { ip, DeviceID }: TunerDevice,
  channel: string,
): Promise<FrequencyDiscovery> {
  let frequencyHz: number | null = null;
  let isTuned = true;
  const lookForFrequency = async () => {
    while (isTuned && frequencyHz === null) {
      await sleep(DEVICE_POLL_MS, null, { ref: false });
      // Matches by channel, because the device may have picked the tuner itself. An unreadable
      // status gives undefined here, and the loop tries again.
      const tuner = (await readDeviceTuners(DeviceID))?.tuners.find((one) => one.channel === channel);
      // A reported frequency of 0 counts as not found yet, so polling goes on.
      frequencyHz = tuner?.frequencyHz || null;
    }
  };
  // Runs alongside the tune, since the device shows the channel only while it is tuned. The two
  // share `frequencyHz` and `isTuned`.
  const looking = lookForFrequency();
  const { status, reason } = await tune(ip, {
    url: tunerStreamUrl(ip, channel),
    label: `psip map ${channel}`,
    limitMs: DISCOVERY_TUNE_MS,
    onData: () => frequencyHz !== null,
  });
  // Ends the polling loop. A round already under way still finishes, so the frequency can arrive
  // after the stream has closed; hence the wait before it is read.
  isTuned = false;
  await looking;
  // An aborted or failed tune discards even a frequency that was found, whereas "no_signal" does
  // not.
  if (status === 'aborted' || status === 'error') return { frequencyHz: null, status, reason };
  if (frequencyHz !== null) return { frequencyHz, status: 'ok', reason: null };
  return { frequencyHz, status: 'no_signal', reason: reason ?? 'no frequency' };
}

async function tune(ip: string, { url, label, limitMs, onData }: Tune): Promise<TuneOutcome> {
  const startedAt = Date.now();
  const deviceBusy = recentTunerOccupancy(ip, DEVICE_READING_MAX_AGE_MS);
  const choice = planTune({ ip, needsAtsc3: false, deviceBusy, prefer: 'highest' });
  // With null the address stays without a tuner number, and the device chooses.
  const tuner = choice.kind === 'tuner' ? choice.index : null;
  const tunerUrl = tuner === null ? null : withTuner(url, tuner);
  if (tuner !== null) console.log(`[psipSampler] ${label} on ${describeTune(tuner)}`);

  // No await between opening the stream and `holdBackgroundTuner`: the tuner must be reclaimable from the start.
  let verdict: Omit<TuneOutcome, 'seconds'> | null = null;
  // `finish` and `release` are declared further down, so this callback must not run before both
  // exist. Chunks that arrive after a verdict are ignored.
  const stream = openTunerStream(tunerUrl ?? url, (chunk) => {
    if (verdict === null && onData(chunk)) finish('ok', null);
  });
  const finish = (status: TuneOutcome['status'], reason: string | null) => {
    // The first verdict wins: if the limit expires after an abort, the outcome stays "aborted".
    verdict ??= { status, reason };
    release();
    stream.close();
  };
  const release = holdBackgroundTuner(
    { label, yieldTuner: (reason) => finish('aborted', reason) },
    { deviceIp: ip, tuner },
  );
  const watchdog = setInterval(() => {
    const refusal = agentSideRefusal();
    if (refusal !== null) finish('aborted', refusal);
  }, WATCHDOG_MS);
  const limit = setTimeout(() => finish('ok', 'budget'), limitMs);

  // Settles when the stream ends by itself as well as after `finish` has closed it.
  const end = await stream.ended;
  clearInterval(watchdog);
  clearTimeout(limit);
  // Needed when the stream ended by itself, as `finish` has not run then. Otherwise this is a
  // repeated call, which `release` must tolerate.
  release();
  // A verdict takes precedence over the way the stream ended, which after `finish` merely reflects
  // the closing.
  return { ...(verdict ?? verdictOn(end)), seconds: (Date.now() - startedAt) / 1000 };
}

function verdictOn(end: StreamEnd): Omit<TuneOutcome, 'seconds'> {
  if (end.kind === 'failed') return { status: 'error', reason: end.message };
  if (end.kind !== 'refused') return { status: 'ok', reason: 'stream ended' };
  return {
    status: isWithoutSignal(end.deviceError) ? 'no_signal' : 'error',
    reason: describeRefusal(end),
  };
}
