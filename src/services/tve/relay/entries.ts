/** The state of each network in the relay. */
import type { SessionCookies } from '../../../shell/types.js';
import type { HarvestFailure, HarvestResult } from '../harvestResult.js';
import type { HlsRendition, HlsVariant } from '../hlsPlaylist.js';
import type { Numbering } from './numbering.js';
import type { Programs } from './samePids.js';
import type { Timelines } from './timeline.js';

export type MediaKind = 'video' | 'audio';

/**
 * "good": The entry has the current playlist. "drm": The stream is encrypted, so the network was refused. "unusable":
 * Nothing could be read, which may pass. "expired": The stream needs a new address, and `why` describes the response.
 */
export type MediaReading = { state: 'good' | 'drm' | 'unusable' } | { state: 'expired'; why: string };

export interface RelayEntry {
  readonly id: string;
  /** The address of a playlist channel. Null for a TV network. */
  address: string | null;
  /** Sent with every request to the network. */
  headers: Record<string, string>;
  /** The cookies of the stream. Undefined before there is one. */
  cookies: SessionCookies | undefined;
  /** The renditions that the relay serves. `video` is null while the network has no harvest. */
  renditions: { video: HlsVariant | null; audio: HlsRendition | null };
  /** All variants of the network's master playlist. */
  variants: HlsVariant[];
  /** How far the segments have fallen behind what ffmpeg needs, because they load slowly. */
  delayMs: number;
  /** The number of the last segment that was counted for `delayMs`. */
  lastMeasured: number;
  /** The last good media playlists, rewritten. */
  lastPlaylists: { video: string | null; audio: string | null };
  /** The last good media playlists before the newest harvest. ffmpeg may still load the segments that they name. */
  olderPlaylists: { video: string | null; audio: string | null };
  /** The keys and initialisation sections that the playlists have named. `data` is null until the file is needed. */
  sharedFiles: Map<string, { token: string; data: Promise<Buffer> | null }>;
  /** Only for networks that send picture and sound separately. */
  timelines: Timelines;
  programs: Programs;
  /** The requests for media playlists in progress. */
  readings: { video: Promise<MediaReading> | null; audio: Promise<MediaReading> | null };
  /** True when the last request for the media playlist got no response. */
  isUnreachable: { video: boolean; audio: boolean };
  /** How the segments in the playlists are numbered. */
  numbering: { video: Numbering | null; audio: Numbering | null };
  /**
   * When the media playlists last had a new segment, or were found. The times are in milliseconds since the epoch, 0 for
   * never.
   */
  lastGoodAt: { video: number; audio: number };
  lastHarvestStart: number;
  lastUse: number;
  lastPlaylistRequest: number;
  frozenUntil: number;
  /** Why the last harvest failed, or why its stream can no longer be used; null otherwise. */
  lastFailure: HarvestFailure | null;
  lastResult: HarvestResult | null;
  /** The harvest in progress, or null. */
  inflight: Promise<HarvestResult> | null;
}

const PLAYING_MS = 60_000;

const entries = new Map<string, RelayEntry>();

/** Returns the network's entry, which is created if necessary. */
export function entryOf(id: string): RelayEntry {
  const entry = entries.get(id) ?? {
    id,
    address: null,
    headers: {},
    cookies: undefined,
    renditions: { video: null, audio: null },
    variants: [],
    delayMs: 0,
    lastMeasured: -1,
    lastPlaylists: { video: null, audio: null },
    olderPlaylists: { video: null, audio: null },
    sharedFiles: new Map(),
    timelines: { video: null, audio: null },
    programs: { video: null, audio: null },
    readings: { video: null, audio: null },
    isUnreachable: { video: false, audio: false },
    numbering: { video: null, audio: null },
    lastGoodAt: { video: 0, audio: 0 },
    lastHarvestStart: 0,
    lastUse: 0,
    lastPlaylistRequest: 0,
    frozenUntil: 0,
    lastFailure: null,
    lastResult: null,
    inflight: null,
  };
  entries.set(id, entry);
  return entry;
}

export function allEntries(): RelayEntry[] {
  return [...entries.values()];
}

export function dropEntry(entry: RelayEntry): void {
  clearHarvest(entry); // a running request may still use the entry
  entries.delete(entry.id);
}

/** Forgets the network's stream, so that its old tokens are no longer used. */
export function clearHarvest(entry: RelayEntry): void {
  entry.renditions = { video: null, audio: null };
  entry.variants = [];
  entry.cookies = undefined;
  entry.sharedFiles.clear();
  entry.lastPlaylists = { video: null, audio: null };
  entry.olderPlaylists = { video: null, audio: null };
}

/** Returns true while ffmpeg reads the network's stream. */
export function isPlaying({ lastPlaylistRequest }: RelayEntry, now: number): boolean {
  return now - lastPlaylistRequest < PLAYING_MS;
}

export function hasGoodHarvest(entry: RelayEntry): boolean {
  return entry.renditions.video !== null && entry.lastFailure === null;
}
