/** Reads the container, duration and streams of a media file with ffprobe. */
import { asRecord, numberOrNull, textOrNull } from '../../util/records.js';
import { driveAnswers } from '../core/driveState.js';
import { runMediaProcess } from '../media/mediaProcess.js';

export interface MediaStream {
  /** Such as "video", "audio" or "subtitle". */
  type: string | null;
  codec: string | null;
  width: number | null;
  height: number | null;
  /** How the picture is stored, such as "yuv420p". */
  pixelFormat: string | null;
  /** How stored values are converted to brightness: "bt709" for most videos, "smpte2084" for HDR10. */
  transfer: string | null;
  /** True for the tracks that players choose by themselves, such as the one in the film's main language. */
  isDefault: boolean;
  /** True when players must turn the picture, as in most videos of phones. */
  isRotated: boolean;
  /** The number of audio channels. */
  channels: number | null;
  /** The places of the speakers, such as "5.1"; null when ffprobe cannot name them. */
  channelLayout: string | null;
  /** The size of the description that decoders read before the first frame, in bytes. */
  headerBytes: number | null;
  /** The end of the track in seconds, according to the file's header. */
  endSec: number | null;
}

export interface SoundTrack extends MediaStream {
  codec: string;
  /** The position among all sound tracks of the file. */
  index: number;
}

export interface MediaFacts {
  /** ffprobe's names for the container, such as "mov,mp4,m4a,3gp,3g2,mj2". */
  container: string | null;
  durationSec: number | null;
  /** In the order of the file, except that a cover picture, which ffprobe lists as video, comes last. */
  streams: MediaStream[];
}

/** Without a limit, ffprobe would wait forever for a network drive that does not respond. */
const TIME_LIMIT_MS = 30_000;
const MAX_ERROR_CHARS = 300;
/** ffprobe reads the whole file when a track is empty. */
const SOUND_START_LIMIT_MS = 5000;
/** Long enough for several keyframes of a disc or TV channel. */
const KEYFRAME_SEARCH_SEC = 10;
/** On a network share that is fast enough to play the film, the search takes less time. */
const KEYFRAME_SEARCH_LIMIT_MS = KEYFRAME_SEARCH_SEC * 1000;
/** ffmpeg's name for the spatial sound of phones. Its older versions have no name for it. */
const SPATIAL_SOUND = 'apple_apac';
/** Until the first sound, a conversion keeps the video in memory, and a viewer waits for the first picture. */
const LATEST_SOUND_SEC = 150;

/** Rejects when ffprobe cannot read the file within 30 s, or when the signal is aborted. */
export async function probeMedia(path: string, signal?: AbortSignal): Promise<MediaFacts> {
  // Otherwise the probes of a server's films would each wait for the time limit while the server is switched off.
  if (!(await driveAnswers(path))) throw new Error('drive does not answer');
  signal?.throwIfAborted();
  const args = [
    '-v',
    'error',
    '-hide_banner',
    '-print_format',
    'json',
    '-show_format',
    '-show_streams',
    path,
  ];
  const { code, output, errors } = await runMediaProcess('ffprobe', args, {
    timeLimitMs: TIME_LIMIT_MS,
    signal,
  });
  if (code !== 0) throw new Error(`ffprobe exit code=${code}: ${errors.trim().slice(0, MAX_ERROR_CHARS)}`);
  return parseFacts(JSON.parse(output.toString('utf8')));
}

/** Returns the codec of the first stream of a type, such as "video". */
export function codecOf({ streams }: MediaFacts, type: string): string | null {
  return streams.find((stream) => stream.type === type)?.codec ?? null;
}

export function videoOf({ streams }: MediaFacts): MediaStream | undefined {
  return streams.find(({ type }) => type === 'video');
}

/** Returns the codec of the video if players that know this codec can play a copy of it, else null. */
export function copyableVideoOf(facts: MediaFacts): string | null {
  const video = videoOf(facts);
  // The pictures of an AVI file have no times, so that a copy would show them in the wrong order.
  if (video === undefined || facts.container === 'avi') return null;
  // Browsers and most devices decode H.264 only with 8 bits for each colour.
  const isUnusual = video.codec === 'h264' && !/^yuvj?420p$/.test(video.pixelFormat ?? 'yuv420p');
  return isUnusual ? null : video.codec;
}

/**
 * Returns false for H.264 video in which pictures after a keyframe refer to others before it, as on many Blu-ray discs and TV
 * channels. Browsers stop when they start there, which they do after each seek. Only an IDR picture rules such references out.
 */
export async function startsAtAllKeyframes(path: string, signal?: AbortSignal): Promise<boolean> {
  const input = ['-v', 'error', '-nostdin', '-t', String(KEYFRAME_SEARCH_SEC), '-i', path];
  // The first copy has all pictures, the second one only the IDR pictures.
  const copies = ['-map', '0:V:0', '-map', '0:V:0', '-c', 'copy', '-bsf:v:1', 'filter_units=pass_types=5'];
  const args = [...input, ...copies, '-f', 'framecrc', 'pipe:1'];
  const limits = { timeLimitMs: KEYFRAME_SEARCH_LIMIT_MS, signal };
  const { code, output } = await runMediaProcess('ffmpeg', args, limits);
  const lines = output.toString().split('\n');
  // In this list of pictures, only keyframes have no flags.
  const keyframesOf = (copy: number) =>
    lines.filter((line) => line.startsWith(`${copy},`) && !line.includes('F=')).length;
  return code !== 0 || keyframesOf(0) === keyframesOf(1);
}

/**
 * Returns true for recordings, whose sound has gaps where the reception was lost. Browsers stop at a long gap in a copy of AAC
 * sound, and in a copied download they play the rest of the sound ahead of the picture.
 */
export function canSoundHaveGaps({ container }: MediaFacts): boolean {
  return container === 'mpegts';
}

/**
 * Returns the sound tracks that ffmpeg can convert; it fails when another one is selected. Broadcasts can announce tracks
 * that they do not send, and phones add spatial sound that ffmpeg cannot decode. The default track comes first,
 * because browsers play only the first one.
 */
export async function soundTracksOf(
  path: string,
  { streams }: MediaFacts,
  signal?: AbortSignal,
): Promise<SoundTrack[]> {
  const tracks = streams
    .filter(({ type }) => type === 'audio')
    .flatMap(({ codec, ...track }, index) =>
      codec === null || codec === SPATIAL_SOUND ? [] : [{ ...track, codec, index }],
    )
    .sort((a, b) => Number(b.isDefault) - Number(a.isDefault));
  const heard = tracks.filter(({ channels }) => channels !== 0);
  if (heard.length > 0) return heard;
  // ffprobe only listens to the first seconds of a recording. The sound can start later, when its reception was bad.
  const starts = await Promise.all(tracks.map((track) => soundStartOf(path, track, signal)));
  return tracks.filter((_, index) => (starts[index] ?? Infinity) < LATEST_SOUND_SEC);
}

/**
 * Returns at which second of a video a sound track starts, or null if no sound that ffmpeg can decode was found. The streams in
 * `MediaFacts` do not tell: in Matroska files, ffprobe gives 0 for sound that starts late.
 */
export async function soundStartOf(
  path: string,
  { index }: SoundTrack,
  signal?: AbortSignal,
): Promise<number | null> {
  // Ten packets are read, because the first ones can be damaged.
  const firstPackets = ['-select_streams', `a:${index}`, '-read_intervals', '%+#10'];
  const entries = 'frame=best_effort_timestamp_time:format=start_time';
  const times = ['-show_entries', entries, '-of', 'default=nk=1:nw=1'];
  const { output } = await runMediaProcess('ffprobe', ['-v', 'error', ...firstPackets, ...times, path], {
    timeLimitMs: SOUND_START_LIMIT_MS,
    signal,
  });
  const [soundSec, ...others] = output.toString().trim().split(/\s+/).map(Number);
  return numberOrNull(Number(soundSec) - Number(others.at(-1)));
}

function parseFacts(value: unknown): MediaFacts {
  const { format, streams } = asRecord(value);
  const { format_name, duration } = asRecord(format);
  const isCover = (stream: unknown) => hasFlag(stream, 'attached_pic');
  const listed = Array.isArray(streams) ? streams : [];
  const ordered = listed.toSorted((a, b) => Number(isCover(a)) - Number(isCover(b)));
  return {
    container: textOrNull(format_name),
    durationSec: numberOrNull(duration),
    streams: ordered.map((stream) => {
      const {
        codec_type,
        codec_name,
        width,
        height,
        pix_fmt,
        color_transfer,
        side_data_list,
        channels,
        channel_layout,
        extradata_size,
        duration,
        tags,
      } = asRecord(stream);
      const sideData = Array.isArray(side_data_list) ? side_data_list : [];
      return {
        type: textOrNull(codec_type),
        codec: textOrNull(codec_name),
        width: numberOrNull(width),
        height: numberOrNull(height),
        pixelFormat: textOrNull(pix_fmt),
        transfer: textOrNull(color_transfer),
        isDefault: hasFlag(stream, 'default'),
        isRotated: sideData.some((data) => Boolean(numberOrNull(asRecord(data).rotation))),
        channels: numberOrNull(channels),
        channelLayout: textOrNull(channel_layout),
        headerBytes: numberOrNull(extradata_size),
        endSec: numberOrNull(duration) ?? parseTime(asRecord(tags).DURATION), // Matroska has only the tag
      };
    }),
  };
}

/** Parses a time such as "01:30:00.040000000". */
function parseTime(value: unknown): number | null {
  const parts = textOrNull(value)?.split(':') ?? [];
  return parts.length === 3 ? numberOrNull(parts.reduce((sum, part) => 60 * sum + Number(part), 0)) : null;
}

function hasFlag(stream: unknown, flag: string): boolean {
  return asRecord(asRecord(stream).disposition)[flag] === 1;
}
