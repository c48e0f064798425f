/** Opens tuner streams that can be closed at once, and reads the state of a device's tuners, both for background work. */
import { get } from 'node:http';
import { errorText, textOrNull } from '../../util/records.js';
import type { TunerFacts } from '../tuners/deviceClient.js';
import { fetchDeviceStatusFacts, tunerIndexOfStatusItem } from '../tuners/deviceClient.js';

export type StreamEnd =
  | { kind: 'refused'; status: number; deviceError: string | null }
  | { kind: 'failed'; message: string }
  /** The device ended the stream. */
  | { kind: 'ended' }
  /** `close` ended the stream. */
  | { kind: 'closed' };

export interface TunerStream {
  /** Resolves when the stream has ended. Never rejects. */
  ended: Promise<StreamEnd>;
  /** Closes the connection at once, so that the device frees the tuner. */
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

/** Returns a text such as "HTTP 503 804 Tuner In Use". */
export function describeRefusal({ status, deviceError }: StreamEnd & { kind: 'refused' }): string {
  return `HTTP ${status}${deviceError === null ? '' : ` ${deviceError}`}`;
}

/** Returns the current state of the device's tuners; null when the device does not report it. */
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
