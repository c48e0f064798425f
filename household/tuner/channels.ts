/** The channels of the simulated tuners. */
import type { Programme } from './programmes.js';

export interface BoxChannel {
  number: string;
  name: string;
  programme: Programme;
  /** The signal that contains the channel. Channels of one station share it. */
  frequencyHz: number;
  /** True for an encrypted channel. It is in the lineup, but cannot be streamed. */
  drm?: boolean;
  /** Undefined means good reception. */
  reception?: 'weak' | 'none';
}

export const CHANNELS: readonly BoxChannel[] = [
  { number: '2.1', name: 'HOME-HD', programme: 'hd', frequencyHz: 473_000_000 },
  { number: '2.2', name: 'HOME-SD', programme: 'sd', frequencyHz: 473_000_000 },
  { number: '5.1', name: 'LAKE', programme: 'h264', frequencyHz: 509_000_000 },
  { number: '7.1', name: 'HILL', programme: 'sd', frequencyHz: 533_000_000 },
  { number: '9.1', name: 'VAULT', programme: 'sd', frequencyHz: 569_000_000, drm: true },
  { number: '105.1', name: 'LAKE-NEXT', programme: 'hevc', frequencyHz: 581_000_000 },
];

/** Four channels whose pictures and sounds can be told apart and compared. Tests give them to their own boxes. */
export const FLASHING_CHANNELS: readonly BoxChannel[] = (['red', 'green', 'blue', 'grey'] as const).map(
  (programme, index) => ({
    number: `2${index + 1}.1`,
    name: programme.toUpperCase(),
    programme,
    frequencyHz: 605_000_000 + index * 6_000_000,
  }),
);

const HD_CODECS: Partial<Record<Programme, string>> = { hd: 'MPEG2', h264: 'H264', hevc: 'HEVC' };

/** Returns a channel's row in the lineup. Flags that do not apply are left out, as by the real device. */
export function lineupRow(channel: BoxChannel, ip: string): Record<string, string | number> {
  return {
    GuideNumber: channel.number,
    GuideName: channel.name,
    VideoCodec: HD_CODECS[channel.programme] ?? 'MPEG2',
    AudioCodec: 'AC3',
    ...(channel.programme in HD_CODECS ? { HD: 1 } : {}),
    ...(channel.programme === 'hevc' ? { ATSC3: 1 } : {}),
    ...(channel.drm ? { DRM: 1 } : {}),
    SignalStrength: 92,
    SignalQuality: 88,
    URL: `http://${ip}:5004/auto/v${channel.number}`,
  };
}
