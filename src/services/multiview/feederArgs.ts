/** Builds the command line of a feeder, the ffmpeg that turns a tile's channel into raw video and audio. */
import { isPlaylistUrl } from '../../util/webSource.js';
import { FILL_LOST_SOUND } from '../media/audioArgs.js';
import { tunerInputArgs, tunerStreamUrl } from '../tuners/tunerUrl.js';
import { webInputArgs } from '../tuners/webInput.js';
import { ACH, AR, FPS_RATIONAL, TILE_H, TILE_W } from './tileFormat.js';

export type FeederInput =
  | { channel: string; deviceIp: string; tuner: number | null; noAudio: boolean }
  /** A playlist or the relay of the TV provider's channels. */
  | { url: string; noAudio: boolean };

const QUIET = ['-nostdin', '-hide_banner', '-loglevel', 'fatal'];
/** The file descriptor for audio. Video is written to standard output. */
const AUDIO_PIPE = 'pipe:3';
/**
 * Begins with the second newest segment of a playlist. FFmpeg itself begins with the third newest. Many playlists only have three, and
 * because of `-re`, each following segment would have left the playlist when it is needed: the tile would stand still again and again.
 */
const PLAYLIST_START = ['-live_start_index', '-2'];
/** When the first audio of a filter is later than this, ffmpeg has started the filter anew. */
const LATEST_AUDIO_START_SEC = 1;

export function buildFeederArgs(input: FeederInput): string[] {
  const sound = input.noAudio ? [] : audioOutput();
  if (!('url' in input)) {
    const probe = '-analyzeduration 500000 -probesize 2000000 -rw_timeout 10000000'.split(' ');
    const url = tunerStreamUrl(input.deviceIp, input.channel, input.tuner);
    // Deinterlaced before scaling, which would mix the two fields of a frame.
    const filter = `bwdif=0:-1:0,scale=${TILE_W}:${TILE_H}`;
    return [...QUIET, ...probe, ...tunerInputArgs(url), ...videoOutput(filter), ...sound];
  }
  // `-re`: ffmpeg would read the playlist's segments at once, and the composite can only take real time.
  const probe = '-re -analyzeduration 2000000 -probesize 5000000 -rw_timeout 15000000'.split(' ');
  const start = isPlaylistUrl(input.url) ? PLAYLIST_START : [];
  const decoder = process.platform === 'darwin' ? ['-hwaccel', 'videotoolbox'] : [];
  const fit = `scale=${TILE_W}:${TILE_H}:force_original_aspect_ratio=decrease:force_divisible_by=2`;
  const letterbox = `pad=${TILE_W}:${TILE_H}:(ow-iw)/2:(oh-ih)/2:color=black`;
  return [
    ...[...QUIET, ...decoder, ...probe, ...start, ...webInputArgs(input.url)],
    ...videoOutput(`bwdif=0:-1:1,${fit},${letterbox}`),
    ...sound,
  ];
}

function videoOutput(filter: string): string[] {
  const frames = ['-vf', `${filter},setsar=1,fps=${FPS_RATIONAL}`, '-pix_fmt', 'yuv420p'];
  return ['-map', '0:v:0', ...frames, '-f', 'rawvideo', 'pipe:1'];
}

/**
 * Raw audio has no time stamps. Without `async`, every loss of reception would move it ahead of the picture, and without
 * `first_pts` also audio that begins later than the picture.
 *
 * ffmpeg starts its filters anew when a broadcast changes between stereo and surround sound. `asetpts` then lets the time
 * begin at 0 again. Otherwise `first_pts` would add silence for all the time that has passed.
 */
function audioOutput(): string[] {
  const time = `asetpts=if(gt(STARTT\\,${LATEST_AUDIO_START_SEC})\\,PTS-STARTPTS\\,PTS)`;
  const filter = `${time},${FILL_LOST_SOUND}:first_pts=0`;
  return ['-map', '0:a:0', '-af', filter, '-ac', String(ACH), '-ar', String(AR), '-f', 's16le', AUDIO_PIPE];
}
