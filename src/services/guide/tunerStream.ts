/** What background work asks of a tuner device: a stream whose connection can be closed at once, and the state of its tuners. */
import { get } from 'node:http';
import type { TunerFacts } from '../tuners/deviceClient.js';
import { fetchDeviceStatusFacts, tunerIndexOfStatusItem } from '../tuners/deviceClient.js';
import { errorText, textOrNull } from '../util/records.js';

export type StreamEnd =
  | { kind: 'refused'; status: number; deviceError: string | null }
  | { kind: 'failed'; message: string }
  /** By the device. */
  | { kind: 'ended' }
  /** By `close`. */
  | { kind: 'closed' };

export interface TunerStream {
  /** Settles with the first end, and never rejects. */
  ended: Promise<StreamEnd>;
  /** Closes the connection within this call, so that the device lets go of the tuner. */
  close(): void;
}

export function openTunerStream(url: string, onData: (chunk: Buffer) => void): TunerStream {
  let close = () => {};
  const ended = new Promise<StreamEnd>((resolve) => {
    const request = get(url, { agent: false }, (response) => {
      const { statusCode: status = 0, headers } = response;
      if (status !== 200) {
        end({ kind: 'refused', status, deviceError: textOrNull(headers['x-hdhomerun-error']) });
        return;
      }
      response.on('data', onData);
      response.on('end', () => end({ kind: 'ended' }));
      response.on('error', fail);
    });
    const end = (how: StreamEnd) => {
      resolve(how);
      request.destroy();
    };
    const fail = (error: Error) => end({ kind: 'failed', message: errorText(error) });
    request.on('error', fail);
    close = () => end({ kind: 'closed' });
  });
  return { ended, close };
}

/** True when the device had a tuner to give, but receives nothing on this frequency. */
export function isWithoutSignal(deviceError: string | null): boolean {
  return /^807\b/.test(deviceError ?? '');
}

/** "HTTP 503 804 Tuner In Use" */
export function describeRefusal({ status, deviceError }: StreamEnd & { kind: 'refused' }): string {
  return `HTTP ${status}${deviceError === null ? '' : ` ${deviceError}`}`;
}

/** Returns the device's tuners as they are now; null when the device doesn't say. */
export async function readDeviceTuners(
  hdhomerunId: string,
): Promise<{ tunerCount: number; tuners: TunerFacts[] } | null> {
  const [device] = await fetchDeviceStatusFacts({ hdhomerunId });
  if (device === undefined || device.tuners.length === 0) return null;
  const tuners = device.tuners.map((tuner) => ({
    ...tuner,
    index: tunerIndexOfStatusItem(tuner, tuner.index),
  }));
  return { tunerCount: device.tunerCount || tuners.length, tuners };
}
