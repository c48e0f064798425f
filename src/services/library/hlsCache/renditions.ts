/** Names the HLS renditions on disk, and knows which of them are being made and which are being watched. */
import { existsSync } from 'node:fs';
import { utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { getMediaCacheDir } from '../../core/paths.js';
import { getActiveRecordings } from '../../recording/recorder.js';
import { isSafeMediaId } from '../../util/mediaId.js';

/** Recordings, and files of the household's library. Each kind has a folder of its own. */
export const CACHE_KINDS = ['rec', 'lib'] as const;
export type CacheKind = (typeof CACHE_KINDS)[number];

/** One conversion of a source: for one kind of player, from one moment of the source on. */
export interface Rendition {
  kind: CacheKind;
  cacheId: string;
  dir: string;
}

/** A conversion that runs. */
export interface GenerationJob {
  /** Rejects when the conversion fails or is stopped. */
  done: Promise<void>;
  stop(): void;
}

export const CACHE_FORMAT_VERSION = '3';
export const VERSION_FILE = 'format-version';
export const PLAYLIST_FILENAME = 'playlist.m3u8';
export const PROFILE_FILENAME = 'profile.json';
/** Written last. A playlist's end mark does not tell a whole rendition: ffmpeg also writes it when it is stopped. */
export const COMPLETE_MARKER = '.complete';
const IN_USE_MS = 10 * 60_000;

const jobs = new Map<string, GenerationJob>();
/** When a playlist or segment of a rendition was last served in this run. */
const lastServedMs = new Map<string, number>();

export function cacheRoot(): string {
  return join(getMediaCacheDir(), 'hls');
}

/** The letters of the codecs that a player decodes beside H.264 and AAC: each once, in alphabetical order. */
export function normalizeCaps(value: unknown): string {
  if (typeof value !== 'string') return '';
  return [...new Set(value.toLowerCase().match(/[aehm]/g))].sort().join('');
}

export function cacheIdFor(id: string, caps = '', offsetSec = 0): string {
  const seconds = Math.floor(offsetSec);
  return `${id}${caps && `.d-${caps}`}${seconds > 0 ? `.t-${seconds}` : ''}`;
}

/** Throws for an id that must not name a folder. */
export function renditionOf(kind: CacheKind, cacheId: string): Rendition {
  if (!isSafeMediaId(cacheId))
    throw new Error(`[hlsCache] refused unsafe cache id ${JSON.stringify(cacheId)}`);
  return { kind, cacheId, dir: join(cacheRoot(), kind, cacheId) };
}

/** The path of a segment that is about to be served, or null when there is no such rendition. */
export function getSegmentPath(cacheId: string, name: string, kind: CacheKind = 'rec'): string | null {
  if (!/^seg_\d+\.ts$/.test(name) || !isSafeMediaId(cacheId)) return null;
  const rendition = renditionOf(kind, cacheId);
  if (!existsSync(rendition.dir)) return null;
  lastServedMs.set(keyOf(rendition), Date.now());
  return join(rendition.dir, name);
}

export function notePlaylistServed(rendition: Rendition): void {
  const now = Date.now();
  lastServedMs.set(keyOf(rendition), now);
  // Most drives don't note every reading, and the sweep goes by the time of the last one.
  utimes(join(rendition.dir, PROFILE_FILENAME), now / 1000, now / 1000).catch(() => {});
}

export function jobOf(rendition: Rendition): GenerationJob | undefined {
  return jobs.get(keyOf(rendition));
}

export function trackJob(rendition: Rendition, job: GenerationJob): void {
  const key = keyOf(rendition);
  const forget = () => jobs.delete(key);
  jobs.set(key, job);
  job.done.then(forget, forget);
}

/** True for ten minutes after a playlist or segment was served: a player that is paused or reads ahead is quiet. */
export function isInUse(rendition: Rendition): boolean {
  const key = keyOf(rendition);
  const isRecent = Date.now() - (lastServedMs.get(key) ?? 0) < IN_USE_MS;
  if (!isRecent) lastServedMs.delete(key);
  return isRecent;
}

export function isBeingRecorded(id: string): boolean {
  return getActiveRecordings().some(({ recordingId }) => recordingId === id);
}

function keyOf({ kind, cacheId }: Rendition): string {
  return `${kind}:${cacheId}`;
}
