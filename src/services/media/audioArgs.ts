/** The audio side of every re-encoded output: AAC at 48 kHz, stereo or in the source's own layout. */
import { config } from '../../config.js';

/**
 * One-pass EBU R128 loudness, only where audio is encoded anew in any case. The filter resamples inside,
 * so its output must name the rate: `buildAudioArgs` does.
 */
export const LOUDNORM_FILTER = 'loudnorm=I=-16:TP=-1.5:LRA=11';
export const SURROUND_BITRATE = '384k';

export interface AudioOptions {
  /** The source's channels, where a probe has already counted them. */
  channels?: number | null;
  /** Such as "128k". */
  stereoBitrate: string;
  surround?: boolean;
}

export function surroundAudioEnabled(): boolean {
  return config.surroundAudio;
}

export function buildAudioArgs(options: AudioOptions): string[] {
  const { channels = null, stereoBitrate, surround = surroundAudioEnabled() } = options;
  if (!surround || (channels !== null && channels <= 2)) {
    return ['-c:a', 'aac', '-b:a', stereoBitrate, '-ar', '48000', '-ac', '2'];
  }
  // Naming six channels would blow a stereo source up; without a count the encoder follows the source.
  if (channels === null) return ['-c:a', 'aac', '-ar', '48000'];
  return ['-c:a', 'aac', '-b:a', SURROUND_BITRATE, '-ar', '48000'];
}
