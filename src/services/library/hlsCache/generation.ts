/** Converts a source into a rendition. Players can start while ffmpeg is still writing segments and the playlist. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { buildAudioArgs, LOUDNORM_FILTER, withAacLayout } from '../../media/audioArgs.js';
import { orNull } from '../../util/orNull.js';
import { errorText } from '../../util/records.js';
import { within } from '../../util/within.js';
import { isCacheDriveFull } from '../cacheSpace.js';
import { convertVideo, encodeVideoArgs } from '../conversion.js';
import { codecOf, probeMedia } from '../mediaProbe.js';
import { discardFolder } from './discardFolder.js';
import type { GenerationJob, Rendition } from './renditions.js';
import {
  CACHE_FORMAT_VERSION,
  COMPLETE_MARKER,
  cacheRoot,
  discardRendition,
  isAbandoned,
  PLAYLIST_FILENAME,
  PROFILE_FILENAME,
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
  videoCodec: string | null;
  audioCodecs: string[];
  /** The number of channels of the first audio stream, or 0. */
  audioChannels: number;
}

/** True for streams that are copied unchanged, false for those that are converted. */
export interface CopyDecision {
  video: boolean;
  audio: boolean;
}

const ENDLIST_MARKER = '#EXT-X-ENDLIST';
const SEGMENT_SEC = 6;
const READY_SEGMENT_COUNT = 2;
const READY_POLL_MS = 250;
const READY_TIMEOUT_MS = 60_000;
const CHECK_INTERVAL_MS = 1000;
const TS_PACKET_BYTES = 188;

const VIDEO_CODECS_OF_CAPS: Record<string, string> = { m: 'mpeg2video', h: 'hevc' };
const AUDIO_CODECS_OF_CAPS: Record<string, string> = { a: 'ac3', e: 'eac3' };

/** Starts to convert the source. An older conversion in the rendition's folder is removed at once. */
export function startGeneration(rendition: Rendition, source: GenerationSource): GenerationJob {
  const stopper = new AbortController();
  const done = stopEarly(rendition, stopper.signal, (signal) => generate(rendition, source, signal));
  done.catch((error: unknown) => {
    if (stopper.signal.aborted) return;
    console.warn(`[hlsCache] generate failed ${rendition.kind}:${rendition.cacheId}: ${errorText(error)}`);
  });
  return { done, stopper };
}

/** Returns true when the whole source was converted, and has not changed since. */
export function isWhole({ dir }: Rendition, sourceVersion: string): boolean {
  const playlist = readText(join(dir, PLAYLIST_FILENAME));
  return (
    playlist.includes(ENDLIST_MARKER) && readText(join(dir, COMPLETE_MARKER)).endsWith(`\n${sourceVersion}`)
  );
}

/** Resolves when the playlist lists two segments, or all segments of a short source. */
export async function waitForPlaylistReady({ dir }: Rendition, { done }: GenerationJob): Promise<void> {
  let isOver = false;
  const end = done.finally(() => {
    isOver = true;
  });
  const untilServable = async () => {
    while (!isOver && !isServable(readText(join(dir, PLAYLIST_FILENAME)))) await delay(READY_POLL_MS);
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
    video: source.videoCodec !== null && video.includes(source.videoCodec),
    audio: source.audioCodecs.length > 0 && source.audioCodecs.every((codec) => audio.includes(codec)),
  };
}

/**
 * Runs a conversion. Stops it and deletes its output when its viewer has left and others need the processor, or when the
 * drive is full: ffmpeg would continue, write empty segments and report success.
 */
async function stopEarly(
  rendition: Rendition,
  signal: AbortSignal,
  convert: (signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const full = new AbortController();
  const timer = setInterval(async () => {
    if (!signal.aborted && isAbandoned(rendition)) {
      console.log(`[hlsCache] discarding ${rendition.kind}:${rendition.cacheId}: its viewer has left`);
      discardRendition(rendition).catch(() => {}); // the next sweep deletes the rest
    }
    if (await isCacheDriveFull()) full.abort(new Error('the drive is full'));
  }, CHECK_INTERVAL_MS).unref();
  try {
    await convert(AbortSignal.any([signal, full.signal]));
  } catch (error) {
    if (full.signal.aborted) await discardFolder(rendition.dir);
    throw error;
  } finally {
    clearInterval(timer);
  }
}

async function generate(
  { kind, cacheId, dir }: Rendition,
  { path, version, caps, offsetSec }: GenerationSource,
  signal: AbortSignal,
): Promise<void> {
  discardFolder(dir).catch(() => {}); // the next sweep deletes the rest
  makeCacheRoot();
  mkdirSync(dir, { recursive: true });
  const source = await probeSource(path, signal);
  const copy = directDecisions(source, caps);
  writeFileSync(join(dir, PROFILE_FILENAME), JSON.stringify(profileOf(source, copy)));

  const name = `${kind}:${cacheId}`;
  const codecs = `video=${source.videoCodec} audio=${source.audioCodecs.join(',')}`;
  const seconds = Math.floor(offsetSec);
  await convertVideo({
    source: path,
    inputArgs: seconds > 0 ? ['-ss', String(seconds)] : [],
    outputArgs: [
      ...['-map', '0:a?', ...buildCodecArgs(copy, source.audioChannels)],
      ...['-f', 'hls', '-hls_time', String(SEGMENT_SEC), '-hls_segment_type', 'mpegts'],
      ...['-hls_playlist_type', 'event', '-hls_flags', 'independent_segments'],
      ...['-hls_segment_filename', join(dir, 'seg_%05d.ts'), join(dir, PLAYLIST_FILENAME)],
    ],
    signal,
    logTag: `[hlsCache] generate start ${name} (${codecs})`,
    onErrorLine: (line) => console.error(`[hlsCache:${name}] ${line}`),
  });
  if (!readText(join(dir, PLAYLIST_FILENAME)).includes(ENDLIST_MARKER))
    throw new Error(`ffmpeg produced playlist without ENDLIST for ${name}`);
  if (!(await areSegmentsWhole(dir))) throw new Error('the drive was full for a moment');
  writeFileSync(join(dir, COMPLETE_MARKER), `${new Date().toISOString()}\n${version}`);
  console.log(`[hlsCache] generate done ${name} → ${dir}`);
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

async function probeSource(path: string, signal: AbortSignal): Promise<SourceProbe> {
  const facts = await probeMedia(path, signal);
  const audio = facts.streams.filter(({ type }) => type === 'audio');
  return {
    videoCodec: codecOf(facts, 'video'),
    audioCodecs: audio.map(({ codec }) => codec ?? 'unknown'),
    audioChannels: audio[0]?.channels ?? 0,
  };
}

/** Returns what players show about a rendition. */
function profileOf({ videoCodec, audioCodecs }: SourceProbe, copy: CopyDecision) {
  const how = (isCopied: boolean) => (isCopied ? 'copy' : 'transcode');
  return {
    video: how(copy.video),
    audio: how(copy.audio),
    source: { video: videoCodec, audio: audioCodecs },
  };
}

function buildCodecArgs(copy: CopyDecision, audioChannels: number): string[] {
  const video = copy.video
    ? ['-c:v', 'copy']
    : [
        ...encodeVideoArgs('scale=trunc(iw/2)*2:trunc(ih/2)*2', 21),
        ...['-bsf:v', 'dump_extra', '-force_key_frames', `expr:gte(t,n_forced*${SEGMENT_SEC})`],
      ];
  const audio = copy.audio
    ? ['-c:a', 'copy']
    : [
        ...['-af', withAacLayout(LOUDNORM_FILTER)],
        ...buildAudioArgs({ channels: audioChannels, stereoBitrate: '160k' }),
      ];
  return [...video, ...audio];
}

/** Creates the folder with its version. Without one, the next start would delete the cache as outdated. */
function makeCacheRoot(): void {
  const versionFile = join(cacheRoot(), VERSION_FILE);
  if (existsSync(versionFile)) return;
  mkdirSync(cacheRoot(), { recursive: true });
  writeFileSync(versionFile, CACHE_FORMAT_VERSION);
}

function isServable(playlist: string): boolean {
  const segments = playlist.split('#EXTINF:').length - 1;
  return segments >= READY_SEGMENT_COUNT || playlist.includes(ENDLIST_MARKER);
}

function readText(path: string): string {
  return orNull(() => readFileSync(path, 'utf8')) ?? '';
}
