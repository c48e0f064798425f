/**
 * Builds the audio arguments of every re-encoded output: AAC at 48 kHz, in stereo or with the source's
 * channels.
 */
import { config } from '../../config.js';
import { runMediaProcess } from './mediaProcess.js';

/** Longer jumps of the sound's time, in seconds, come from a time stamp that a weak signal has damaged. */
const LONGEST_SILENCE_SEC = 600;

/**
 * Adds silence for the time of a lost reception. Without it, browsers stop for ever at a segment that has a picture but no sound.
 * In a download, and after `LOUDNORM_FILTER`, which does not keep gaps, the sound would be ahead of the picture.
 *
 * For a damaged time stamp, `aresample` would add up to 46 minutes. `asetpts` lets that sound follow the sound before it.
 */
export const FILL_LOST_SOUND = `asetpts='if(gt(abs(PTS-PREV_OUTPTS)*TB,${LONGEST_SILENCE_SEC}),PREV_OUTPTS+NB_SAMPLES,PTS)',aresample=async=1`;

/**
 * Levels the loudness (EBU R128) in one pass. The filter changes the sample rate, so the output must set it
 * again: `buildAudioArgs` does.
 */
export const LOUDNORM_FILTER = 'loudnorm=I=-16:TP=-1.5:LRA=11';
export const SURROUND_BITRATE = '384k';

/** The speaker layouts that every AAC frame can name. ffmpeg describes others only in the first frame. */
const AAC_LAYOUTS = ['mono', 'stereo', '3.0', '4.0', '5.0', '5.1'];
/** The size of the longest AAC header without a list of speakers, in bytes. */
const LONGEST_AAC_HEADER = 8;

export interface AudioOptions {
  /** The number of channels in the source; null or missing when it is unknown. */
  channels?: number | null;
  /** For example "128k". */
  stereoBitrate: string;
  surround?: boolean;
}

let stereoDecoding: Promise<string[]> | null = null;

export function surroundAudioEnabled(): boolean {
  return config.surroundAudio;
}

/**
 * Returns the audio filter for an output whose arguments come from `buildAudioArgs`. The 5.1 sound of broadcasts has
 * side speakers instead of back ones, and players that miss the first AAC frame would hear nothing.
 */
export function withAacLayout(filter: string, surround = surroundAudioEnabled()): string {
  return surround ? `${filter},aresample,aformat=channel_layouts=${AAC_LAYOUTS.join('|')}` : filter;
}

/**
 * Returns whether players can start at any frame of AAC sound with this speaker layout. They can with 7.1 as well, for which
 * ffmpeg uses a code that the standard gives to other speakers. They cannot when the header lists the speakers one by one, as
 * ffmpeg 9 does for the 5.1 sound of discs and broadcasts.
 */
export function canJoinAac(layout: string | null, headerBytes: number | null): boolean {
  const hasSpeakerList = (headerBytes ?? 0) > LONGEST_AAC_HEADER;
  return layout !== null && [...AAC_LAYOUTS, '7.1'].includes(layout) && !hasSpeakerList;
}

export function buildAudioArgs(options: AudioOptions): string[] {
  const { channels = null, stereoBitrate, surround = surroundAudioEnabled() } = options;
  if (!surround || (channels !== null && channels <= 2)) {
    return ['-c:a', 'aac', '-b:a', stereoBitrate, '-ar', '48000', '-ac', '2'];
  }
  // Without a channel count the encoder keeps the source's layout. Asking for six channels would turn stereo
  // into fake surround.
  if (channels === null) return ['-c:a', 'aac', '-ar', '48000'];
  return ['-c:a', 'aac', '-b:a', SURROUND_BITRATE, '-ar', '48000'];
}

/**
 * Returns the input arguments that make the decoder of a broadcast's AC-3 sound deliver stereo all the time; none for
 * ffmpeg before 5.1. When the sound changes between surround and stereo, ffmpeg starts its filters anew, and
 * `LOUDNORM_FILTER` would lose the last three seconds.
 */
export function stereoDecodingArgs(): Promise<string[]> {
  stereoDecoding ??= runMediaProcess('ffmpeg', ['-hide_banner', '-h', 'decoder=ac3']).then(({ output }) =>
    output.includes('-downmix') ? ['-downmix', 'stereo'] : [],
  );
  return stereoDecoding;
}
