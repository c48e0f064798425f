/** Names the HLS renditions on disk, and tracks which are being converted and which are being watched. */
import { join } from 'node:path';
import { isSafeMediaId } from '../../../util/mediaId.js';
import { settledWithin } from '../../../util/settledWithin.js';
import { exists, utimes } from '../../core/drives.js';
import { discardFolder } from '../../core/folderDeletion.js';
import { getMediaCacheDir } from '../../core/paths.js';
import { getActiveRecordings } from '../../recording/recorder.js';

/** Recordings and library videos. Each kind has its own folder. */
export const CACHE_KINDS = ['rec', 'lib'] as const;
export type CacheKind = (typeof CACHE_KINDS)[number];

interface RenditionName {
  kind: CacheKind;
  cacheId: string;
}

/** A source converted for players with certain codecs, from a certain second on. */
export interface Rendition extends RenditionName {
  dir: string;
}

/** A running conversion. */
export interface GenerationJob {
  /** Resolves when an older conversion is no longer in the rendition's folder. */
  prepared: Promise<void>;
  /** Rejects when the conversion fails or is stopped. */
  done: Promise<void>;
  stopper: AbortController;
}

export interface RequestTimes {
  firstMs: number;
  lastMs: number;
}

export const CACHE_FORMAT_VERSION = '8';
export const VERSION_FILE = 'format-version';
export const PLAYLIST_FILENAME = 'playlist.m3u8';
export const PROFILE_FILENAME = 'profile.json';
/** Written last. The playlist's end tag does not prove a complete rendition, because a stopped ffmpeg writes it, too. */
export const COMPLETE_MARKER = '.complete';
const IN_USE_MS = 10 * 60_000;
/** How many of the conversions that nobody watches may run at the same time. */
const MAX_UNWATCHED = 3;
/** A viewer who has stayed for this time may only have paused. */
const WATCHED_AFTER_MS = 60_000;
/** Long enough for a dinner or a nap. */
const MAX_PAUSE_MS = 3 * 3_600_000;
/** Players request something at least this often. Paused ones may not. */
const PLAYER_SILENCE_MS = 90_000;

const jobs = new Map<string, GenerationJob>();
/** The times of the first and the last request for a playlist or segment of a rendition in this run. */
const requests = new Map<string, RequestTimes>();
/** An ffmpeg that reads from an unreachable network drive may not end even when it is killed. */
const STOP_LIMIT_MS = 5000;

export function cacheRoot(): string {
  return join(getMediaCacheDir(), 'hls');
}

/** Returns the valid letters in a player's list of codecs, each once and in alphabetical order. */
export function normalizeCaps(value: unknown): string {
  if (typeof value !== 'string') return '';
  return [...new Set(value.toLowerCase().match(/[aehm]/g))].sort().join('');
}

export function cacheIdFor(id: string, caps = '', offsetSec = 0): string {
  const seconds = Math.floor(offsetSec);
  return `${id}${caps && `.d-${caps}`}${seconds > 0 ? `.t-${seconds}` : ''}`;
}

/** Throws when the id is not safe as the name of a folder. */
export function renditionOf(kind: CacheKind, cacheId: string): Rendition {
  if (!isSafeMediaId(cacheId))
    throw new Error(`[hlsCache] refused unsafe cache id ${JSON.stringify(cacheId)}`);
  return { kind, cacheId, dir: join(cacheRoot(), kind, cacheId) };
}

/** Returns the path of a segment and marks its rendition as used. Returns null when there is no such rendition. */
export async function getSegmentPath(
  cacheId: string,
  name: string,
  kind: CacheKind = 'rec',
): Promise<string | null> {
  if (!/^seg_\d+\.ts$/.test(name) || !isSafeMediaId(cacheId)) return null;
  const rendition = renditionOf(kind, cacheId);
  noteRequest(rendition); // before anything else, because it may be about to be deleted
  if (await exists(rendition.dir)) return join(rendition.dir, name);
  if (!jobOf(rendition)) requests.delete(keyOf(rendition));
  return null;
}

export function notePlaylistRequest(rendition: Rendition): void {
  const now = noteRequest(rendition);
  // The sweep uses access times, but many drives do not update them when a file is read.
  utimes(join(rendition.dir, PROFILE_FILENAME), now / 1000, now / 1000).catch(() => {});
}

/** Sends the unchanged file of a recording or library item, which counts as being watched until then. */
export async function sendToViewer(kind: CacheKind, id: string, send: () => Promise<void>): Promise<void> {
  const note = () => noteRequest({ kind, cacheId: id });
  const timer = setInterval(note, PLAYER_SILENCE_MS / 2).unref();
  note();
  try {
    await send();
  } finally {
    clearInterval(timer);
    note();
  }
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

/** Returns true for ten minutes after each request, because a paused player requests nothing. */
export function isInUse(rendition: Rendition): boolean {
  return Date.now() - requestTimes(rendition).lastMs < IN_USE_MS;
}

/** Returns true for three hours after the last request of a viewer who has stayed for more than a minute. */
export function mayBePaused(rendition: Rendition): boolean {
  const { firstMs, lastMs } = requestTimes(rendition);
  return lastMs - firstMs > WATCHED_AFTER_MS && Date.now() - lastMs < MAX_PAUSE_MS;
}

/** Returns true for a running conversion that no player requests, while another one is being watched. */
export function shouldWait(rendition: Rendition): boolean {
  const isRequested = (key: string) => Date.now() - (requests.get(key)?.lastMs ?? 0) < PLAYER_SILENCE_MS;
  return !isRequested(keyOf(rendition)) && [...jobs.keys()].some(isRequested);
}

/**
 * Returns true for a running conversion whose viewer has left within a minute, while several videos that were opened later
 * are being converted. Otherwise someone who looks into many films would slow down all other viewers for an hour.
 */
export function isAbandoned(rendition: Rendition): boolean {
  const { firstMs, lastMs } = requestTimes(rendition);
  if (lastMs - firstMs > WATCHED_AFTER_MS || Date.now() - lastMs < PLAYER_SILENCE_MS) return false;
  const openedLater = [...jobs.keys()].filter((key) => (requests.get(key)?.firstMs ?? 0) > lastMs);
  return openedLater.length >= MAX_UNWATCHED;
}

/** Returns true while players request this recording or library item, as its file or as any rendition. */
export function isBeingWatched(id: string): boolean {
  const isOfVideo = (key: string) =>
    CACHE_KINDS.some((kind) => key === `${kind}:${id}` || key.startsWith(`${kind}:${id}.`));
  return [...requests].some(([key, { lastMs }]) => isOfVideo(key) && Date.now() - lastMs < PLAYER_SILENCE_MS);
}

/** Returns zeros if there was no request in this run. */
export function requestTimes(rendition: RenditionName): RequestTimes {
  return requests.get(keyOf(rendition)) ?? { firstMs: 0, lastMs: 0 };
}

/** Stops the conversion if it is running, and deletes the rendition. */
export async function discardRendition(rendition: Rendition): Promise<void> {
  const job = jobOf(rendition);
  job?.stopper.abort();
  if (job) await settledWithin(job.done, STOP_LIMIT_MS);
  requests.delete(keyOf(rendition));
  await discardFolder(rendition.dir);
}

export function isActiveRecording(id: string): boolean {
  return getActiveRecordings().some(({ recordingId }) => recordingId === id);
}

function noteRequest(rendition: RenditionName): number {
  const now = Date.now();
  const firstMs = requestTimes(rendition).firstMs || now;
  requests.set(keyOf(rendition), { firstMs, lastMs: now });
  return now;
}

function keyOf({ kind, cacheId }: RenditionName): string {
  return `${kind}:${cacheId}`;
}
