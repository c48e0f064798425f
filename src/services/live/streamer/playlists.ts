/** Reads the playlists that ffmpeg writes, and adapts them for players. */
import { join } from 'node:path';
import { exists, readFile } from '../../core/drives.js';

export const MASTER_PLAYLIST_NAME = 'master.m3u8';
export const SINGLE_VARIANT_PLAYLIST_NAME = 'stream.m3u8';
/** Players give up on a live playlist with fewer segments. */
export const LIVE_READY_SEGMENTS = 3;

const REMOTE_WINDOW_SEGMENTS = 600;
const REMOTE_START_OFFSET_SEC = 6;
const CAPTION_GROUP = '"cc"';
const CAPTION_TAG =
  `#EXT-X-MEDIA:TYPE=CLOSED-CAPTIONS,GROUP-ID=${CAPTION_GROUP},` +
  'NAME="English",LANGUAGE="en",INSTREAM-ID="CC1",AUTOSELECT=YES,DEFAULT=NO';

export function variantPlaylistName(rung: number): string {
  return `stream_${rung}.m3u8`;
}

/**
 * Returns the media playlists of a stream, highest quality first. `rungCount` is null for a single rendition.
 */
export function mediaPlaylists(hlsDir: string, rungCount: number | null): string[] {
  const names =
    rungCount === null
      ? [SINGLE_VARIANT_PLAYLIST_NAME]
      : Array.from({ length: rungCount }, (_, rung) => variantPlaylistName(rung));
  return names.map((name) => join(hlsDir, name));
}

/** Returns true when a player can start with this media playlist. */
export function isLivePlaylistReady(text: string): boolean {
  return /#EXT-X-ENDLIST/i.test(text) || segmentCount(text) >= LIVE_READY_SEGMENTS;
}

/**
 * Returns the playlist that a player can start with, or null. The master playlist exists before any segment,
 * so it does not prove that the stream is ready.
 */
export async function resolveReadyPlaylist(hlsDir: string, rungCount: number | null): Promise<string | null> {
  const variants = mediaPlaylists(hlsDir, rungCount);
  const texts = await Promise.all(variants.map(readText));
  if (!texts.every((text) => text !== null && isLivePlaylistReady(text))) return null;
  const master = join(hlsDir, MASTER_PLAYLIST_NAME);
  if (await exists(master).catch(() => false)) return master; // only the master playlist can declare captions
  return rungCount === null ? (variants[0] ?? null) : null;
}

/** Returns the number of segments of the rendition with the fewest. */
export async function countPlayableSegments(hlsDir: string, rungCount: number | null): Promise<number> {
  const texts = await Promise.all(mediaPlaylists(hlsDir, rungCount).map(readText));
  return Math.min(...texts.map((text) => segmentCount(text ?? '')));
}

/** The content of a media playlist. It lists the segments from `first` up to `next` - 1. */
export interface SegmentList {
  text: string;
  first: number;
  next: number;
}

export async function readSegmentList(file: string): Promise<SegmentList | null> {
  const text = await readText(file);
  if (text === null) return null;
  const first = Number(/^#EXT-X-MEDIA-SEQUENCE:(\d+)/m.exec(text)?.[1] ?? 0);
  return { text, first, next: first + segmentCount(text) };
}

/**
 * Shortens a long playlist to its newest segments for viewers away from home, so that they start close to
 * live.
 */
export function remoteLiveWindow(text: string, maxSegments = REMOTE_WINDOW_SEGMENTS): string {
  const lines = text.split('\n');
  const bodyAt = lines.findIndex(opensEntry);
  const head = bodyAt === -1 ? lines : lines.slice(0, bodyAt);
  const { entries, tail } = gatherEntries(bodyAt === -1 ? [] : lines.slice(bodyAt));
  const hasStart = head.some((line) => line.startsWith('#EXT-X-START'));
  if (entries.length <= maxSegments && hasStart) return text;

  const dropped = entries.slice(0, Math.max(0, entries.length - maxSegments));
  const discontinuities = dropped.flat().filter((line) => line === '#EXT-X-DISCONTINUITY').length;
  const newHead = head
    .filter((line) => line !== '')
    .map((line) => advance(line, '#EXT-X-MEDIA-SEQUENCE:', dropped.length))
    .map((line) => advance(line, '#EXT-X-DISCONTINUITY-SEQUENCE:', discontinuities));
  if (dropped.length > 0 && !newHead.some((line) => line.startsWith('#EXT-X-DISCONTINUITY-SEQUENCE:'))) {
    newHead.push(`#EXT-X-DISCONTINUITY-SEQUENCE:${discontinuities}`);
  }
  if (!hasStart) newHead.push(`#EXT-X-START:TIME-OFFSET=-${REMOTE_START_OFFSET_SEC.toFixed(1)}`);
  return `${[...newHead, ...entries.slice(dropped.length).flat(), ...tail].join('\n')}\n`;
}

/**
 * Declares the broadcast's captions in a master playlist, because the encoders keep them but do not declare
 * them. This is done when the playlist is served, since ffmpeg rewrites the file. Media playlists are
 * returned unchanged.
 */
export function declareCaptions(text: string): string {
  const lines = text.split('\n');
  const isVariant = (line: string) => line.startsWith('#EXT-X-STREAM-INF:');
  const firstVariant = lines.findIndex(isVariant);
  if (firstVariant === -1 || text.includes('TYPE=CLOSED-CAPTIONS')) return text;
  const declared = lines.map((line) => (isVariant(line) ? withCaptionGroup(line) : line));
  return declared.toSpliced(firstVariant, 0, CAPTION_TAG).join('\n');
}

function withCaptionGroup(variant: string): string {
  const attribute = /([:,]CLOSED-CAPTIONS=)(?:"[^"]*"|[^,]*)/;
  if (attribute.test(variant)) return variant.replace(attribute, `$1${CAPTION_GROUP}`);
  return `${variant},CLOSED-CAPTIONS=${CAPTION_GROUP}`;
}

/** Returns null when the file is missing, and also when its drive does not answer. */
function readText(file: string): Promise<string | null> {
  return readFile(file, 'utf8').catch(() => null);
}

function segmentCount(text: string): number {
  return text.match(/#EXTINF/gi)?.length ?? 0;
}

function opensEntry(line: string): boolean {
  if (line === '') return false;
  return !line.startsWith('#') || /^#EXTINF|^#EXT-X-DISCONTINUITY$|^#EXT-X-PROGRAM-DATE-TIME/.test(line);
}

/**
 * Splits a playlist into entries, each with a segment's tags and address. `tail` is what follows the last
 * address.
 */
function gatherEntries(body: string[]): { entries: string[][]; tail: string[] } {
  const entries: string[][] = [];
  let open: string[] = [];
  for (const line of body) {
    if (line === '') continue;
    open.push(line);
    if (line.startsWith('#')) continue;
    entries.push(open);
    open = [];
  }
  return { entries, tail: open };
}

function advance(line: string, tag: string, by: number): string {
  return line.startsWith(tag) ? `${tag}${Number(line.slice(tag.length)) + by}` : line;
}
