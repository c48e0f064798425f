/** Measures the signal of one channel: tunes it and reads the device's status until the values are steady. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { LineupChannel } from '../../tuners/deviceClient.js';
import { HANDOVER_WAITS_MS, isWithoutSignal } from '../../tuners/tunerChoice.js';
import { tunerStreamUrl } from '../../tuners/tunerUrl.js';
import type { StreamEnd } from '../tunerStream.js';
import { describeRefusal, openTunerStream, readDeviceTuners } from '../tunerStream.js';
import type { Sample, ScanReading } from './reading.js';
import { failedReading, isSteady, summarize } from './reading.js';
import type { ScanBook } from './scanBook.js';

export interface Measurement {
  deviceId: string;
  ip: string;
  tuner: number;
  channel: LineupChannel;
  book: ScanBook;
  /** True when the tuner was in use until a moment ago, so that the device may still refuse it. */
  isHandover: boolean;
  /** Ends the measurement early. Its outcome then rests on the values read so far. */
  signal: AbortSignal;
  onFrequency(frequencyHz: number): void;
}

export type MeasureOutcome =
  | { kind: 'reading'; frequencyHz: number | null; reading: ScanReading }
  /** The device refused the tuner, so something else is using it. */
  | { kind: 'taken'; reason: string };

const PER_FREQUENCY_CAP_MS = 3000;
const LOCK_WAIT_MS = 2500;
const POLL_MS = 250;

export async function measure(measurement: Measurement): Promise<MeasureOutcome> {
  let outcome = await tune(measurement);
  // A device frees a tuner only some time after its last stream has closed, and refuses requests for it until then.
  for (const waitMs of measurement.isHandover ? HANDOVER_WAITS_MS : []) {
    if (outcome.kind !== 'taken') break;
    await sleep(waitMs, null, { ref: false });
    if (measurement.signal.aborted) break;
    outcome = await tune(measurement);
  }
  return outcome;
}

async function tune(measurement: Measurement): Promise<MeasureOutcome> {
  const { deviceId, ip, tuner, channel, book, signal, onFrequency } = measurement;
  const openedAt = Date.now();
  const stream = openTunerStream(tunerStreamUrl(ip, channel.GuideNumber, tuner), () => {});
  signal.addEventListener('abort', stream.close);
  const cap = setTimeout(stream.close, PER_FREQUENCY_CAP_MS);
  const samples: Sample[] = [];
  let frequencyHz = book.frequencyOf(channel);
  const result = (error: string): MeasureOutcome => ({
    kind: 'reading',
    frequencyHz,
    reading: summarize(samples, error),
  });
  try {
    for (;;) {
      const end = await Promise.race([stream.ended, sleep(POLL_MS, null, { ref: false })]);
      if (end?.kind === 'refused') return refusal(end, frequencyHz);
      if (end !== null) return result(END_CODES[end.kind]);
      const device = await Promise.race([stream.ended.then(() => null), readDeviceTuners(deviceId)]);
      const status = device?.tuners.find(({ index }) => index === tuner);
      // The device's status is delayed: at first it still shows the previous channel.
      if (status?.channel === channel.GuideNumber) {
        if (status.frequencyHz) {
          frequencyHz = status.frequencyHz;
          book.learnFrequency(channel, frequencyHz);
          onFrequency(frequencyHz);
          const known = book.readingFor(frequencyHz);
          if (known !== null) return { kind: 'reading', frequencyHz, reading: known };
        }
        samples.push(status);
        if (isSteady(samples)) return result('no_lock');
      }
      if (Date.now() - openedAt >= LOCK_WAIT_MS) return result('no_lock');
    }
  } finally {
    clearTimeout(cap);
    signal.removeEventListener('abort', stream.close);
    stream.close();
  }
}

const END_CODES = { failed: 'stream_error', ended: 'stream_ended', closed: 'no_lock' } as const;

function refusal(end: StreamEnd & { kind: 'refused' }, frequencyHz: number | null): MeasureOutcome {
  const noSignal = isWithoutSignal(end.deviceError);
  if (end.status >= 500 && !noSignal)
    return { kind: 'taken', reason: `the tuner was refused (${describeRefusal(end)})` };
  return {
    kind: 'reading',
    frequencyHz,
    reading: failedReading(noSignal ? 'no_signal' : `http_${end.status}`),
  };
}
