/**
 * Measures the signal of every channel of the lineup on request, one channel after the other, on an idle tuner.
 * The scan ends and releases its tuner as soon as a viewer or a recording needs one.
 */
import { errorText } from '../../util/records.js';
import { getUpcomingSchedules } from '../recording/scheduler.js';
import { holdBackgroundTuner } from '../tuners/backgroundTuners.js';
import { isAtsc3Only } from '../tuners/deviceCache.js';
import type { LineupChannel, TunerDevice } from '../tuners/deviceClient.js';
import { getCachedLineup, getPrimaryDevice } from '../tuners/deviceClient.js';
import { tunerIsAtsc3Capable } from '../tuners/tunerChoice.js';
import type { TunerUse } from '../tuners/tunerUse.js';
import { heldTuners, isTunerChangingHands, tunerUses } from '../tuners/tunerUse.js';
import { measure } from './signalScan/measure.js';
import type { ScanRow } from './signalScan/scanBook.js';
import { ScanBook } from './signalScan/scanBook.js';
import type { ScanTunerChoice } from './signalScan/scanTuner.js';
import { chooseScanTuner } from './signalScan/scanTuner.js';
import { readDeviceTuners } from './tunerStream.js';

export interface SignalScanStatus {
  state: 'idle' | 'running' | 'done' | 'cancelled' | 'error';
  tuner: { device: string; index: number } | null;
  total: number;
  done: number;
  current: { channel: string; frequencyHz: number | null } | null;
  startedAt: string | null;
  finishedAt: string | null;
  /** Why the scan was cancelled or failed; null otherwise. */
  reason: string | null;
  results: ScanRow[];
}

export type ScanStartAnswer =
  | { ok: true; status: SignalScanStatus }
  | { ok: false; error: 'scan_running' | 'no_free_tuner' | 'no_channels'; reason: string };

interface ScanRun {
  readonly book: ScanBook;
  readonly device: TunerDevice;
  readonly index: number;
  readonly atsc3: boolean;
  readonly startedAt: number;
  finishedAt: number | null;
  state: Exclude<SignalScanStatus['state'], 'idle'>;
  reason: string | null;
  current: SignalScanStatus['current'];
  /** Aborts the current measurement. */
  readonly abort: AbortController;
  release(): void;
}

const SCAN_CAP_MS = 180_000;
const WATCHDOG_MS = 500;
const RECORDING_GUARD_MS = 120_000;
const RESULTS_TTL_MS = 600_000;
const SCHEDULES_AHEAD = 10;

const IDLE: SignalScanStatus = {
  state: 'idle',
  tuner: null,
  total: 0,
  done: 0,
  current: null,
  startedAt: null,
  finishedAt: null,
  reason: null,
  results: [],
};

/** The known frequencies by channel number, kept for later scans, which then need to tune fewer channels. */
const frequencies = new Map<string, number>();
let run: ScanRun | null = null;
let isStarting = false;

/** Starts a scan. Resolves when the scan has a tuner or was refused one; the scan itself continues. */
export async function startSignalScan(): Promise<ScanStartAnswer> {
  if (isStarting || run?.state === 'running')
    return { ok: false, error: 'scan_running', reason: 'a scan is already running' };
  isStarting = true;
  try {
    const device = getPrimaryDevice();
    if (device === null) return { ok: false, error: 'no_free_tuner', reason: 'no tuner found' };
    const lineup = getCachedLineup();
    if (lineup.length === 0) return { ok: false, error: 'no_channels', reason: 'no channels to scan' };
    const facts = await readDeviceTuners(device.DeviceID);
    if (facts === null) return { ok: false, error: 'no_free_tuner', reason: 'tuner status unreadable' };
    // No await from here until `openRun` holds the tuner, so that nothing else can claim it in between.
    const choice = findTuner(device, lineup, facts);
    if (choice.kind === 'none') return { ok: false, error: 'no_free_tuner', reason: choice.reason };
    run = openRun(device, lineup, choice);
  } finally {
    isStarting = false;
  }
  console.log(
    `[signalScan] started on ${run.device.DeviceID} tuner${run.index} — ${run.book.total} channel(s)`,
  );
  void runScan(run);
  return { ok: true, status: getSignalScanStatus() };
}

/** Ends a running scan at once. Returns false when none runs. */
export function cancelSignalScan(reason = 'cancelled'): boolean {
  return run !== null && stop(run, 'cancelled', reason);
}

/** Returns the current or the last scan. The results of a finished scan are kept for ten minutes. */
export function getSignalScanStatus(): SignalScanStatus {
  if (run?.finishedAt && Date.now() - run.finishedAt > RESULTS_TTL_MS) run = null;
  if (run === null) return IDLE;
  const { book, device, index, state, current, startedAt, finishedAt, reason } = run;
  return {
    state,
    tuner: { device: device.DeviceID, index },
    total: book.total,
    done: book.done,
    current: state === 'running' ? current : null,
    startedAt: new Date(startedAt).toISOString(),
    finishedAt: finishedAt === null ? null : new Date(finishedAt).toISOString(),
    reason,
    results: book.rows(),
  };
}

type DeviceTuners = NonNullable<Awaited<ReturnType<typeof readDeviceTuners>>>;

function findTuner(
  { ip }: TunerDevice,
  lineup: readonly LineupChannel[],
  { tunerCount, tuners }: DeviceTuners,
): ScanTunerChoice {
  const deviceBusy = new Set(tuners.filter(({ idle }) => !idle).map(({ index }) => index));
  const agentHeld = heldTuners(ip);
  // Where the device chose the tuner, only the channel tells whose it is.
  const isShownFor = (use: TunerUse) =>
    tuners.some(({ index, idle, channel }) => {
      if (idle) return false;
      if (use.tuner !== null) return use.heldOn(ip).includes(index);
      return channel === use.user.channel && !agentHeld.has(index);
    });
  const claims = tunerUses('live', 'raw', 'recording', 'multiview');
  return chooseScanTuner({
    tunerCount,
    atsc3Capable: Array.from({ length: tunerCount }, (_, index) => index).filter((index) =>
      tunerIsAtsc3Capable(ip, index),
    ),
    deviceBusy,
    agentHeld,
    unseenClaims: claims.filter((use) => !isShownFor(use)).length,
    dueSoon: recordingsDue(),
    wantAtsc3: lineup.some(isAtsc3Only),
  });
}

function openRun(
  device: TunerDevice,
  lineup: readonly LineupChannel[],
  { index, atsc3 }: ScanTunerChoice & { kind: 'tuner' },
): ScanRun {
  const opened: ScanRun = {
    book: new ScanBook(lineup, frequencies),
    device,
    index,
    atsc3,
    startedAt: Date.now(),
    finishedAt: null,
    state: 'running',
    reason: null,
    current: null,
    abort: new AbortController(),
    release: holdBackgroundTuner(
      {
        label: `signal scan tuner${index}`,
        yieldTuner: (reason) => void stop(opened, 'cancelled', `yielded: ${reason}`),
      },
      { deviceIp: device.ip, tuner: index },
    ),
  };
  return opened;
}

async function runScan(scan: ScanRun): Promise<void> {
  const watchdog = setInterval(() => watch(scan), WATCHDOG_MS).unref();
  try {
    await measureAll(scan);
  } catch (error) {
    console.warn('[signalScan] failed', error);
    stop(scan, 'error', errorText(error));
  } finally {
    clearInterval(watchdog);
  }
  if (!stop(scan, 'done', null)) return;
  const seconds = Math.round((Date.now() - scan.startedAt) / 1000);
  console.log(`[signalScan] done — ${scan.book.done}/${scan.book.total} in ${seconds} s`);
}

/** Measures channel after channel until every channel has a result or the scan is stopped. */
async function measureAll(scan: ScanRun): Promise<void> {
  const { book, device, index, abort } = scan;
  let isHandover = isTunerChangingHands();
  while (scan.state === 'running') {
    if (isOverdue(scan)) {
      book.failRemaining('scan_time_limit');
      return;
    }
    const channel = book.next();
    if (channel === null) return;
    if (isAtsc3Only(channel) && !scan.atsc3) {
      book.fail(channel, 'needs_atsc3_tuner');
      continue;
    }
    const current = { channel: channel.GuideNumber, frequencyHz: book.frequencyOf(channel) };
    scan.current = current;
    const outcome = await measure({
      deviceId: device.DeviceID,
      ip: device.ip,
      tuner: index,
      channel,
      book,
      isHandover,
      signal: abort.signal,
      onFrequency(frequencyHz) {
        current.frequencyHz = frequencyHz;
      },
    });
    isHandover = true;
    if (scan.state !== 'running') return;
    if (outcome.kind === 'taken') {
      // An overdue scan no longer waits for the device to free the tuner, so a refusal says nothing then.
      if (!isOverdue(scan)) stop(scan, 'cancelled', outcome.reason);
    } else book.record(channel, outcome.frequencyHz, outcome.reading);
  }
}

function watch(scan: ScanRun): void {
  if (isOverdue(scan)) scan.abort.abort();
  else if (recordingsDue() > 0) stop(scan, 'cancelled', 'a recording is about to start');
}

/** Ends a scan: closes its stream and releases its tuner at once. Returns false if the scan had already ended. */
function stop(scan: ScanRun, state: 'done' | 'cancelled' | 'error', reason: string | null): boolean {
  if (scan.state !== 'running') return false;
  scan.state = state;
  scan.reason = reason;
  scan.finishedAt = Date.now();
  scan.abort.abort();
  scan.release();
  return true;
}

function isOverdue({ startedAt }: ScanRun): boolean {
  return Date.now() - startedAt > SCAN_CAP_MS;
}

function recordingsDue(): number {
  const soon = Date.now() + RECORDING_GUARD_MS;
  return getUpcomingSchedules(SCHEDULES_AHEAD).filter(({ effStartMs }) => effStartMs < soon).length;
}
