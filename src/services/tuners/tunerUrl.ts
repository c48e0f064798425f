/** Builds and reads the addresses at which a tuner device streams its channels. */

export const STREAM_PORT = 5004;
const AUTO_URL = /^(http:\/\/[^/]+:5004)\/auto\/((?:v|ch)[^/?#]*)$/;
const TUNER_URL = /:5004\/tuner(\d+)\//;

/** Returns the address of a channel on the tuner with this number; without a number the device chooses one. */
export function tunerStreamUrl(deviceIp: string, channel: string, tuner: number | null = null): string {
  return `http://${deviceIp}:${STREAM_PORT}/${tuner === null ? 'auto' : `tuner${tuner}`}/v${encodeURIComponent(channel)}`;
}

/** Returns the address of everything that is sent on a frequency, on a tuner of the device's choice. */
export function frequencyStreamUrl(deviceIp: string, frequencyHz: number): string {
  return `http://${deviceIp}:${STREAM_PORT}/auto/ch${frequencyHz}`;
}

/** Returns an `/auto/` address with a tuner named in it; null for every other address. */
export function withTuner(autoUrl: string, index: number): string | null {
  const parts = AUTO_URL.exec(autoUrl);
  if (parts === null || !Number.isInteger(index) || index < 0) return null;
  return `${parts[1]}/tuner${index}/${parts[2]}`;
}

/**
 * Returns ffmpeg's input arguments for a tuner's stream. A station may send its picture and sound with new PIDs in the middle of a
 * programme. Without the option, ffmpeg would wait for the old ones, and a recording or a live picture would stand still.
 */
export function tunerInputArgs(url: string): string[] {
  return ['-merge_pmt_versions', '1', '-i', url];
}

/** Returns the number of the tuner that an address names; null when it names none. */
export function tunerIndexOf(url: string): number | null {
  const index = TUNER_URL.exec(url)?.[1];
  return index === undefined ? null : Number(index);
}
