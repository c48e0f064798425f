/** Converts a source into a rendition. Players can start while ffmpeg is still writing segments and the playlist. */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { errorText } from '../../../util/records.js';
import { within } from '../../../util/within.js';
import { exists, mkdir, readdir, stat, writeFile } from '../../core/drives.js';
import { discardFolder, discardInBackground } from '../../core/folderDeletion.js';
import { readCacheFile } from '../../core/journal.js';
import { createOnDrive } from '../../core/recordingsDir.js';
import {
  buildAudioArgs,
  canJoinAac,
  FILL_LOST_SOUND,
  LOUDNORM_FILTER,
  stereoDecodingArgs,
  surroundAudioEnabled,
  withAacLayout,
} from '../../media/audioArgs.js';
import { freeCacheBytes, makeRoomFor } from '../cacheSpace.js';
import { convertVideo, DriveFullError, encodeVideoArgs, SourceEndedError } from '../conversion.js';
import type { MediaStream } from '../mediaProbe.js';
import {
  canSoundHaveGaps,
  copyableVideoOf,
  probeMedia,
  soundStartOf,
  soundTracksOf,
  startsAtAllKeyframes,
  videoOf,
} from '../mediaProbe.js';
import type { GenerationJob, Rendition } from './renditions.js';
import {
  CACHE_FORMAT_VERSION,
  COMPLETE_MARKER,
  cacheRoot,
  discardRendition,
  isAbandoned,
  PLAYLIST_FILENAME,
  PROFILE_FILENAME,
  shouldWait,
  VERSION_FILE,
} from './renditions.js';

export interface GenerationSource {
  path: string;
  /** As `fileVersion` returned it. */
  version: string;
  caps: string;
  offsetSec: number;
}

/** The facts of a source that decide how it is converted. */
export interface SourceProbe {
  durationSec: number | null;
  video: MediaStream | undefined;
  /** The codec of the video, or null if the video must be converted for every player. */
  copyableVideo: string | null;
  audioCodecs: string[];
  /** False if the audio must be converted for every player. */
  isAudioCopyable: boolean;
  /** The number of channels of the first audio stream, or null if it is unknown. */
  audioChannels: number | null;
  /** True if the sound starts so late that the first segment could be without any. */
  isAudioLate: boolean;
  /** True if the sound ends so early that segments would be without any. Browsers stop there, so silence is added. */
  isAudioShort: boolean;
  /** ffmpeg's arguments that select the audio streams. */
  audioMap: string[];
}

/** True for streams that are copied unchanged, false for those that are converted. */
export interface CopyDecision {
  video: boolean;
  audio: boolean;
}

const ENDLIST_MARKER = '#EXT-X-ENDLIST';
const SEGMENT_SEC = 6;
/** Browsers stop at a segment with sound when the first one had none. Then silence is put before the sound. */
const LATE_SOUND_SEC = SEGMENT_SEC / 2;
const READY_SEGMENT_COUNT = 2;
const READY_POLL_MS = 250;
const READY_TIMEOUT_MS = 60_000;
const ABANDONED_CHECK_MS = 1000;
/**
 * How long a conversion is still served after a `SourceEndedError`. Within this time, the players that are watching it load the
 * end of its playlist. A new conversion would stop their picture until it has come as far.
 */
const LAST_PLAYLIST_MS = 30_000;
const TS_PACKET_BYTES = 188;
/**
 * Fits the picture into 1920 × 1080, or 1080 × 1920 if it is upright, without enlarging it. Few computers convert a larger one
 * as fast as it plays, and the stream's H.264 level does not allow it.
 */
const FIT_INTO_HD = [
  "scale=w='min(iw,if(gt(ih,iw),1080,1920))':h='min(ih,if(gt(ih,iw),1920,1080))'",
  'force_original_aspect_ratio=decrease:force_divisible_by=2',
].join(':');

/** In bits per second. Films in full HD hardly ever need more when they are converted. */
const AMPLE_BITRATE = 20_000_000;
/** In bits per second. Nobody could watch a film with less, so it is then converted only as far as there is space. */
const LEAST_BITRATE = 300_000;
/** The picture's share of the bitrate. The rest is for the sound. */
const VIDEO_SHARE = 0.7;

/**
 * Mixes surround sound down to stereo. The loudness is levelled afterwards, because that takes three times as long for surround
 * sound, and most of the time of a conversion.
 */
const MIX_DOWN = 'aformat=channel_layouts=mono|stereo';

const VIDEO_CODECS_OF_CAPS: Record<string, string> = { m: 'mpeg2video', h: 'hevc' };
const AUDIO_CODECS_OF_CAPS: Record<string, string> = { a: 'ac3', e: 'eac3' };

/** Starts to convert the source. Removes an older conversion in the rendition's folder. */
export function startGeneration(rendition: Rendition, source: GenerationSource): GenerationJob {
  const stopper = new AbortController();
  const timer = setInterval(() => {
    if (stopper.signal.aborted || !isAbandoned(rendition)) return;
    console.log(`[hlsCache] discarding ${rendition.kind}:${rendition.cacheId}: its viewer has left`);
    discardRendition(rendition).catch(() => {}); // the next sweep deletes the rest
  }, ABANDONED_CHECK_MS).unref();
  const prepared = prepareFolder(rendition);
  const done = prepared
    .then(() => generate(rendition, source, stopper.signal))
    .catch(async (error: unknown) => {
      if (error instanceof DriveFullError) await discardFolder(rendition.dir);
      if (error instanceof SourceEndedError)
        await delay(LAST_PLAYLIST_MS, undefined, { ref: false, signal: stopper.signal }).catch(() => {});
      throw error;
    })
    .finally(() => clearInterval(timer));
  done.catch((error: unknown) => {
    if (stopper.signal.aborted) return;
    console.warn(`[hlsCache] generate failed ${rendition.kind}:${rendition.cacheId}: ${errorText(error)}`);
  });
  return { prepared, done, stopper };
}

/** Returns true when the whole source was converted, and has not changed since. */
export async function isCacheFresh({ dir }: Rendition, sourceVersion: string): Promise<boolean> {
  const playlist = await readText(join(dir, PLAYLIST_FILENAME));
  const marker = await readText(join(dir, COMPLETE_MARKER));
  return playlist.includes(ENDLIST_MARKER) && marker.endsWith(`\n${sourceVersion}`);
}

/** Resolves when the playlist lists two segments, or all segments of a short source. */
export async function waitForPlaylistReady(
  { dir }: Rendition,
  { prepared, done }: GenerationJob,
): Promise<void> {
  let isOver = false;
  const end = done.finally(() => {
    isOver = true;
  });
  const untilServable = async () => {
    await prepared;
    while (!isOver && !isServable(await readText(join(dir, PLAYLIST_FILENAME)))) await delay(READY_POLL_MS);
  };
  try {
    const ready = Promise.race([untilServable(), end]);
    await within(READY_TIMEOUT_MS, ready, 'timed out waiting for playlist to become servable');
  } finally {
    isOver = true;
  }
}

export function directDecisions(source: SourceProbe, caps: string): CopyDecision {
  const decodable = (codecs: Record<string, string>) => [...caps].map((letter) => codecs[letter]);
  const video = ['h264', ...decodable(VIDEO_CODECS_OF_CAPS)];
  const audio = ['aac', ...decodable(AUDIO_CODECS_OF_CAPS)];
  return {
    video: source.copyableVideo !== null && video.includes(source.copyableVideo),
    audio: source.isAudioCopyable && source.audioCodecs.every((codec) => audio.includes(codec)),
  };
}

/** Creates an empty folder. */
async function prepareFolder({ dir }: Rendition): Promise<void> {
  await discardInBackground(dir);
  await makeCacheRoot();
  await mkdir(dir, { recursive: true });
}

async function generate(
  rendition: Rendition,
  { path, version, caps, offsetSec }: GenerationSource,
  signal: AbortSignal,
): Promise<void> {
  const { kind, cacheId, dir } = rendition;
  const source = await probeSource(path, offsetSec, signal);
  const copy = directDecisions(source, caps);
  // A copy of a large film would fill the drive within a minute, and end. Most films become smaller when they are converted.
  if (copy.video && !(await makeRoomFor(await bytesAfter(offsetSec, path, source)))) copy.video = false;
  await writeFile(join(dir, PROFILE_FILENAME), JSON.stringify(profileOf(source, copy)));

  const name = `${kind}:${cacheId}`;
  const codecs = `video=${source.video?.codec} audio=${source.audioCodecs.join(',')}`;
  const seconds = Math.floor(offsetSec);
  // A copied stream starts at the keyframe before the offset. Without this, a converted one would start seconds later.
  const seekArgs = copy.video === copy.audio ? [] : ['-noaccurate_seek'];
  const isStereoFromAc3 =
    !copy.audio && !surroundAudioEnabled() && source.audioCodecs.some((codec) => /^e?ac3$/.test(codec));
  const inputArgs = [
    ...(isStereoFromAc3 ? await stereoDecodingArgs() : []),
    ...(seconds > 0 ? [...seekArgs, '-ss', String(seconds)] : []),
  ];
  await convertVideo({
    source: path,
    // While ffmpeg reads picture and sound together, it only notices at the end of the film that the sound has ended.
    inputArgs: source.isAudioShort ? [...inputArgs, '-i', path, ...inputArgs] : inputArgs,
    outputArgs: [
      ...[...source.audioMap, ...(await buildCodecArgs(copy, source, offsetSec))],
      ...(copy.video ? [] : await limitSizeArgs(source, offsetSec)),
      ...['-f', 'hls', '-hls_time', String(SEGMENT_SEC), '-hls_segment_type', 'mpegts'],
      ...['-hls_playlist_type', 'event', '-hls_flags', 'independent_segments'],
      ...['-hls_segment_filename', join(dir, 'seg_%05d.ts'), join(dir, PLAYLIST_FILENAME)],
    ],
    signal,
    shouldWait: () => shouldWait(rendition),
    logTag: `[hlsCache] generate start ${name} (${codecs})`,
    onErrorLine: (line) => console.error(`[hlsCache:${name}] ${line}`),
  });
  if (!(await readText(join(dir, PLAYLIST_FILENAME))).includes(ENDLIST_MARKER))
    throw new Error(`ffmpeg produced playlist without ENDLIST for ${name}`);
  if (!(await areSegmentsWhole(dir))) throw new Error('the drive was full for a moment');
  await writeFile(join(dir, COMPLETE_MARKER), `${new Date().toISOString()}\n${version}`);
  console.log(`[hlsCache] generate done ${name} → ${dir}`);
}

/** Returns arguments that limit the bitrate, so that the rest of the film fits on the drive; none if there is ample space. */
async function limitSizeArgs({ durationSec }: SourceProbe, offsetSec: number): Promise<string[]> {
  const seconds = Math.max(1, (durationSec ?? 0) - offsetSec);
  const fittingBitrate = ((await freeCacheBytes()) * 8) / seconds;
  if (fittingBitrate > AMPLE_BITRATE) return [];
  const bitrate = Math.max(LEAST_BITRATE, Math.round(fittingBitrate * VIDEO_SHARE));
  return ['-maxrate', String(bitrate), '-bufsize', String(2 * bitrate)];
}

/** Returns about how many bytes of a film come after the offset. */
async function bytesAfter(offsetSec: number, path: string, { durationSec }: SourceProbe): Promise<number> {
  const { size } = await stat(path);
  return durationSec ? size * Math.max(0, 1 - offsetSec / durationSec) : size;
}

/** Returns false when a segment is empty or cut off. */
async function areSegmentsWhole(dir: string): Promise<boolean> {
  for (const name of await readdir(dir)) {
    if (!name.endsWith('.ts')) continue;
    const { size } = await stat(join(dir, name));
    if (size === 0 || size % TS_PACKET_BYTES !== 0) return false;
  }
  return true;
}

async function probeSource(path: string, offsetSec: number, signal: AbortSignal): Promise<SourceProbe> {
  const facts = await probeMedia(path, signal);
  const audio = await soundTracksOf(path, facts, signal);
  const [first] = audio;
  const soundStartSec = first ? await soundStartOf(path, first, signal) : null;
  const isAudioLate = soundStartSec !== null && soundStartSec - offsetSec > LATE_SOUND_SEC;
  const video = videoOf(facts);
  const isAudioShort =
    !canSoundHaveGaps(facts) && (video?.endSec ?? 0) - (first?.endSec ?? Infinity) > SEGMENT_SEC;
  const isRotated = facts.streams.some((stream) => stream.isRotated); // HLS segments cannot tell players to turn it
  const copyableVideo = isRotated ? null : copyableVideoOf(facts);
  const canSeek = copyableVideo !== 'h264' || (await startsAtAllKeyframes(path, signal));
  return {
    durationSec: facts.durationSec,
    video,
    copyableVideo: canSeek ? copyableVideo : null,
    audioCodecs: audio.map(({ codec }) => codec),
    isAudioCopyable:
      first !== undefined &&
      !isAudioLate &&
      !isAudioShort &&
      audio.every(
        ({ codec, channelLayout, headerBytes }) =>
          codec !== 'aac' || (!canSoundHaveGaps(facts) && canJoinAac(channelLayout, headerBytes)),
      ),
    audioChannels: first?.channels || null,
    isAudioLate,
    isAudioShort,
    audioMap: audio.flatMap(({ index }) => ['-map', `${isAudioShort ? 1 : 0}:a:${index}`]),
  };
}

/** Returns what players show about a rendition. */
function profileOf({ video, audioCodecs }: SourceProbe, copy: CopyDecision) {
  const how = (isCopied: boolean) => (isCopied ? 'copy' : 'transcode');
  return {
    video: how(copy.video),
    audio: how(copy.audio),
    source: { video: video?.codec ?? null, audio: audioCodecs },
  };
}

async function buildCodecArgs(copy: CopyDecision, source: SourceProbe, offsetSec: number): Promise<string[]> {
  const { audioChannels, isAudioLate, isAudioShort } = source;
  const video = copy.video
    ? ['-c:v', 'copy', ...skipDamageArgs(source.video?.codec)]
    : [
        ...(await encodeVideoArgs(source.video, FIT_INTO_HD, 21)),
        // Players can start at every segment, and see there when a recording changes between 4:3 and 16:9.
        ...['-x264-params', 'repeat-headers=1', '-force_key_frames', `expr:gte(t,n_forced*${SEGMENT_SEC})`],
      ];
  const filters = [
    `${FILL_LOST_SOUND}${isAudioLate ? ':first_pts=0' : ''}`,
    ...(surroundAudioEnabled() ? [] : [MIX_DOWN]),
    withAacLayout(LOUDNORM_FILTER),
    ...(isAudioShort ? [`apad=whole_dur=${Number(source.video?.endSec) - offsetSec}`] : []),
  ];
  const audio = copy.audio
    ? ['-c:a', 'copy']
    : ['-af', filters.join(), ...buildAudioArgs({ channels: audioChannels, stereoBitrate: '160k' })];
  return [...video, ...audio];
}

/** Returns arguments with which a copy leaves out damaged pictures. Without them, ffmpeg ends at the first one. */
function skipDamageArgs(videoCodec: string | null | undefined): string[] {
  return videoCodec === 'h264' || videoCodec === 'hevc' ? ['-bsf:v', `${videoCodec}_mp4toannexb`] : [];
}

/** Creates the folder with its version. Without one, the next start would delete the cache as outdated. */
async function makeCacheRoot(): Promise<void> {
  const versionFile = join(cacheRoot(), VERSION_FILE);
  if (await exists(versionFile)) return;
  await createOnDrive(cacheRoot());
  await writeFile(versionFile, CACHE_FORMAT_VERSION);
}

function isServable(playlist: string): boolean {
  const segments = playlist.split('#EXTINF:').length - 1;
  return segments >= READY_SEGMENT_COUNT || playlist.includes(ENDLIST_MARKER);
}

/** Returns an empty text when there is no such file. */
async function readText(path: string): Promise<string> {
  return (await readCacheFile(path)) ?? '';
}
