/** Reads the playlists that ffmpeg writes, and adapts them for players. */
import { existsSync, readFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { driveAnswers, isDriveSilent } from '../../core/volumes.js';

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

/**
 * Returns false while the drive of a stream's folder does not answer. Players and timers that read the folder as long as
 * the stream runs must await this before each read, which would otherwise block the whole agent.
 */
export function streamFolderAnswers(hlsDir: string): Promise<boolean> {
  // For a network drive, only opening a file is certain to ask the server.
  const openFile = async () => (await open(join(hlsDir, MASTER_PLAYLIST_NAME))).close();
  return driveAnswers(hlsDir, dirname(hlsDir), openFile);
}

/** Returns true when `streamFolderAnswers` is waiting for the folder's drive. */
export function isStreamFolderSilent(hlsDir: string): boolean {
  return isDriveSilent(dirname(hlsDir));
}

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

export function isLivePlaylistReady(file: string): boolean {
  const text = readText(file);
  return text !== null && isPlayable(text);
}

/** Returns true when a player can start with this media playlist. */
export function isPlayable(text: string): boolean {
  return /#EXT-X-ENDLIST/i.test(text) || segmentCount(text) >= LIVE_READY_SEGMENTS;
}

/**
 * Returns the playlist that a player can start with, or null. The master playlist exists before any segment,
 * so it does not prove that the stream is ready.
 */
export function resolveReadyPlaylist(hlsDir: string, rungCount: number | null): string | null {
  const variants = mediaPlaylists(hlsDir, rungCount);
  if (!variants.every(isLivePlaylistReady)) return null;
  const master = join(hlsDir, MASTER_PLAYLIST_NAME);
  if (existsSync(master)) return master; // only the master playlist can declare captions
  return rungCount === null ? (variants[0] ?? null) : null;
}

/** Returns the number of segments of the rendition with the fewest. */
export function countPlayableSegments(hlsDir: string, rungCount: number | null): number {
  const counts = mediaPlaylists(hlsDir, rungCount).map((file) => segmentCount(readText(file) ?? ''));
  return Math.min(...counts);
}

/** The content of a media playlist. It lists the segments from `first` up to `next` - 1. */
export interface SegmentList {
  text: string;
  first: number;
  next: number;
}

export function readSegmentList(file: string): SegmentList | null {
  const text = readText(file);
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

function readText(file: string): string | null {
  if (isStreamFolderSilent(dirname(file))) return null;
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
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
