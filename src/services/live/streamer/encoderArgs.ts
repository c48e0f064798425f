/** Builds the ffmpeg arguments of live streams: one rendition, or several renditions from one decoder. */
import { buildAudioArgs, FILL_LOST_SOUND, withAacLayout } from '../../media/audioArgs.js';
import type { HwPipeline } from '../../media/hwPipeline.js';
import { REPEAT_PICTURES } from '../../media/mediaProcess.js';
import { tunerInputArgs } from '../../tuners/tunerUrl.js';
import { webInputArgs } from '../../tuners/webInput.js';
import type { ProbeKind } from '../probeCache.js';
import { probeArgs } from '../probeCache.js';
import { MASTER_PLAYLIST_NAME } from './playlists.js';
import type { QualityName, QualityProfile } from './quality.js';
import { QUALITY_PROFILES } from './quality.js';
import type { SegmentCadence } from './segmentCadence.js';
import { hlsTimeArg, keyframeArgs, listSizeFor, uniformCadence } from './segmentCadence.js';

const DEINTERLACE = 'bwdif=0:-1:0';
const STEREO_BITRATE = '128k';
/** ffmpeg gives up an input that has sent nothing for this many microseconds. */
const INPUT_RW_TIMEOUT_US = '10000000';
/** The codec that nearly all antenna channels use. */
const BROADCAST_CODEC = 'mpeg2video';

const OPENING = [
  ...['-nostdin', '-hide_banner', '-loglevel', 'error', '-progress', 'pipe:1'],
  ...['-rw_timeout', INPUT_RW_TIMEOUT_US],
];
const X264_OPTIONS = [
  ...['-preset', 'ultrafast', '-tune', 'zerolatency'],
  // Every segment says how wide its pixels are. Broadcasts change between 4:3 and 16:9, also within a programme.
  ...['-x264-params', 'repeat-headers=1'],
];
/**
 * How long the picture waits for the sound, in microseconds. After a lost reception, ffmpeg has many pictures to repeat before it
 * adds the silence. With its default of 10 s, it would write segments without sound, at which browsers stop for ever.
 */
const LONGEST_WAIT_FOR_SOUND_US = '60000000';
/**
 * A restarted encoder continues the playlist in its folder, and stopping never marks a playlist as finished.
 */
const HLS_OUTPUT = [
  ...['-max_interleave_delta', LONGEST_WAIT_FOR_SOUND_US],
  ...['-hls_flags', 'delete_segments+append_list+omit_endlist+temp_file'],
  ...['-master_pl_name', MASTER_PLAYLIST_NAME],
];

interface EncodeInput {
  streamUrl: string;
  /** True for playlist and provider channels. */
  webSource: boolean;
  hw: HwPipeline | null;
  audioFilter: string;
  surround: boolean;
  startNumber: number;
}

export interface SingleInput extends EncodeInput {
  quality: QualityName;
  /** False when the stream can only have a picture. By default, ffmpeg looks for the sound. */
  hasSound?: boolean;
  probe: ProbeKind;
  cadence: SegmentCadence;
  windowSec: number;
  playlist: string;
}

export function buildSingleArgs(input: SingleInput): string[] {
  const { hw, cadence } = input;
  const profile = QUALITY_PROFILES[input.quality];
  const encoder = hw
    ? ['-c:v', hw.encoder, ...hw.keyframeOptions, '-b:v', profile.bitrate]
    : ['-c:v', 'libx264', ...X264_OPTIONS, '-crf', String(profile.crf)];
  return [
    ...OPENING,
    ...probeArgs(input.probe),
    ...(hw?.decodeArgs(BROADCAST_CODEC) ?? []),
    ...inputArgs(input),
    ...encoder,
    ...['-maxrate', profile.maxrate, '-bufsize', profile.bufsize],
    ...(hw ? ['-profile:v', 'baseline', '-level', '3.1'] : ['-profile:v', 'high', '-level', '4.1']),
    ...['-vf', joinFilters(repeatPictures(input), hwVfFor(input.quality, hw))],
    ...(hw ? [] : ['-pix_fmt', 'yuv420p']),
    ...(input.hasSound === false ? ['-an'] : ['-af', audioFilter(input), ...audioOutput(input)]),
    '-sn', // by default, ffmpeg would also convert a channel's teletext for HLS, and fail
    ...keyframeArgs(cadence),
    ...['-f', 'hls', '-hls_time', hlsTimeArg(cadence)],
    ...['-hls_list_size', String(listSizeFor(input.windowSec, cadence))],
    ...['-start_number', String(input.startNumber)],
    ...HLS_OUTPUT,
    input.playlist,
  ];
}

export interface LadderInput extends EncodeInput {
  rungs: readonly QualityName[];
  listSize: number;
  /** Contains `%v` in place of the rendition's number. */
  outputPattern: string;
  segmentSec: number;
}

export function buildLadderArgs(input: LadderInput): string[] {
  const { rungs, hw, segmentSec } = input;
  return [
    ...OPENING,
    ...(hw?.decodeArgs(BROADCAST_CODEC) ?? []),
    ...inputArgs(input),
    ...['-filter_complex', buildLadderFilter(rungs, hw, audioFilter(input), repeatPictures(input))],
    ...rungs.flatMap((_, i) => ['-map', `[v${i}]`, '-map', `[a${i}]`]),
    ...rungs.flatMap((quality, i) => rungEncoder(QUALITY_PROFILES[quality], i, hw)),
    ...(hw ? [] : [...X264_OPTIONS, '-pix_fmt', 'yuv420p']),
    ...audioOutput(input),
    // By default the encoder places a keyframe, and so the end of a segment, only every 8 s.
    ...keyframeArgs(uniformCadence(segmentSec)),
    ...['-f', 'hls', '-hls_time', String(segmentSec), '-hls_list_size', String(input.listSize)],
    ...['-start_number', String(input.startNumber)],
    ...HLS_OUTPUT,
    ...['-var_stream_map', rungs.map((_, i) => `v:${i},a:${i}`).join(' ')],
    input.outputPattern,
  ];
}

/**
 * Builds a filter that decodes and deinterlaces once and then splits. Every output of a split must be used,
 * hence the `null` filters.
 */
export function buildLadderFilter(
  rungs: readonly QualityName[],
  hw: HwPipeline | null,
  audioFilter: string,
  firstFilter: string | null = null,
): string {
  const labels = (name: string) => rungs.map((_, i) => `[${name}${i}]`).join('');
  const scaled = rungs.map((quality, i) => {
    const { scale, maxDims } = QUALITY_PROFILES[quality];
    const filter = hw ? hwScale(hw, maxDims) : scale;
    return `[s${i}]${filter ?? 'null'}[v${i}]`;
  });
  return [
    `[0:v]${joinFilters(firstFilter, hw?.deinterlace ?? DEINTERLACE)},split=${rungs.length}${labels('s')}`,
    ...scaled,
    `[0:a]${audioFilter},asplit=${rungs.length}${labels('a')}`,
  ].join(';');
}

export function vfFor(quality: QualityName): string {
  return joinFilters(DEINTERLACE, QUALITY_PROFILES[quality].scale);
}

export function hwVfFor(quality: QualityName, hw: HwPipeline | null): string {
  if (hw === null) return vfFor(quality);
  return joinFilters(hw.deinterlace, hwScale(hw, QUALITY_PROFILES[quality].maxDims));
}

/**
 * Returns a filter that scales the picture down to a maximum size, but never up. The size of a live source is
 * only known inside the filter.
 */
export function hwScale(hw: HwPipeline, maxDims: QualityProfile['maxDims']): string | null {
  if (maxDims === null) return null;
  const factor = `min(1,min(${maxDims.width}/iw,${maxDims.height}/ih))`;
  return hw.scale(`'2*trunc(iw*${factor}/2)'`, `'2*trunc(ih*${factor}/2)'`);
}

function joinFilters(...filters: (string | null)[]): string {
  return filters.filter((filter) => filter !== null).join(',');
}

function rungEncoder(profile: QualityProfile, i: number, hw: HwPipeline | null): string[] {
  return [
    ...[`-c:v:${i}`, hw?.encoder ?? 'libx264', `-b:v:${i}`, profile.bitrate],
    ...[`-maxrate:v:${i}`, profile.maxrate, `-bufsize:v:${i}`, profile.bufsize],
    ...[`-profile:v:${i}`, hw ? 'baseline' : 'high', `-level:v:${i}`, hw ? '3.1' : '4.1'],
  ];
}

function inputArgs({ streamUrl, webSource }: EncodeInput): string[] {
  return webSource ? webInputArgs(streamUrl) : tunerInputArgs(streamUrl);
}

/** Returns null for web sources, whose imprecise time stamps would cost them pictures. */
function repeatPictures({ webSource, hw }: EncodeInput): string | null {
  return webSource || hw ? null : REPEAT_PICTURES;
}

function audioFilter(input: EncodeInput): string {
  return `${FILL_LOST_SOUND},${withAacLayout(input.audioFilter, input.surround)}`;
}

function audioOutput({ surround }: EncodeInput): string[] {
  return buildAudioArgs({ channels: null, stereoBitrate: STEREO_BITRATE, surround });
}
