/** What streams at this moment, for those who only look. Nothing here starts a stream or touches a tuner. */
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import { rawSessionViewed } from '../rawPassthrough.js';
import { countPlayableSegments, LIVE_READY_SEGMENTS } from './playlists.js';
import { isSpeculative } from './prewarm.js';
import type { QualityName } from './quality.js';
import { getPendingRetry, getRecentStartFailure } from './startFailures.js';
import type { LiveStreamEntry, StereoReason } from './state.js';
import { activeStreams, isBreakWatched, isWarm } from './state.js';

export interface LiveStreamHold {
  channel: string;
  createdAt: number;
  lastAccessAt: number;
  /** Null where the device chose the tuner or none is used. */
  tuner: number | null;
}

/** Players poll it every 30 s, so it holds nothing that changes by itself. */
export interface ActiveStreamInfo {
  channel: string;
  quality: QualityName;
  atsc3: boolean;
  warm: boolean;
  tuner: number | null;
  breakWatch: boolean;
  audio: 'surround' | 'stereo';
}

export interface StartupStatus {
  channel: string;
  phase: 'idle' | 'failed' | 'starting' | 'receiving' | 'buffering' | 'ready';
  elapsedMs: number | null;
  sinceProgressMs: number | null;
  segments: number;
  segmentsRequired: number;
  failure: { reason: string; retryable: boolean } | null;
  quality: QualityName | null;
}

export function isStreamActive(channel: string): boolean {
  return activeStreams.has(channel);
}

/** The start failed and will be repeated in a moment: who waits for the playlist goes on waiting. */
export function isStartRetryPending(channel: string): boolean {
  return getPendingRetry(channel) !== null;
}

/** A stream that uses no tuner. */
export function isM3uStreamActive(channel: string): boolean {
  return activeStreams.get(channel)?.consumesTuner === false;
}

/** Started ahead of a viewer's choice, and taken up by nobody yet. */
export function isPrewarmStream(channel: string): boolean {
  return activeStreams.get(channel)?.prewarm === true;
}

export function getActiveStreamsInfo(): ActiveStreamInfo[] {
  return [...activeStreams].map(([channel, entry]) => ({
    channel,
    quality: entry.quality,
    atsc3: isAtsc3Channel(channel),
    warm: isWarm(entry),
    tuner: entry.tunerUse?.tuner ?? null,
    breakWatch: isBreakWatched(entry),
    audio: entry.surround ? 'surround' : 'stereo',
  }));
}

/** Every stream, for the question of who uses a tuner. */
export function getLiveStreamHolds(): LiveStreamHold[] {
  return [...activeStreams].map(([channel, { createdAt, lastAccess, tunerUse }]) => ({
    channel,
    createdAt,
    lastAccessAt: lastAccess,
    tuner: tunerUse?.tuner ?? null,
  }));
}

export function getStreamAudioInfo(
  channel: string,
): { layout: 'surround' | 'stereo'; why: StereoReason | null } | null {
  const entry = activeStreams.get(channel);
  return entry ? { layout: entry.surround ? 'surround' : 'stereo', why: entry.stereoWhy } : null;
}

/** The steady length in seconds; short opening segments may still stand in the playlist. */
export function streamSegmentSec(channel: string): number | null {
  return activeStreams.get(channel)?.segmentSec ?? null;
}

/** How many seconds back the running stream lets its viewers go. */
export function streamWindowMaxSec(channel: string): number | null {
  return activeStreams.get(channel)?.windowSec ?? null;
}

/** The rungs of the running stream that a player must be able to begin on; null for a single rendition. */
export function streamRungCount(channel: string): number | null {
  return activeStreams.get(channel)?.rungCount ?? null;
}

/** The channels whose breaks are worth following: those that somebody watches, or may come back to. */
export function liveBreaksChannels(): string[] {
  const followed = ([channel, entry]: [string, LiveStreamEntry]) =>
    !entry.prewarm || (entry.viaRaw && rawSessionViewed(channel));
  return [...activeStreams].filter(followed).map(([channel]) => channel);
}

export function liveViewerCount(): number {
  return [...activeStreams.values()].filter((entry) => !isSpeculative({ ...entry, warm: isWarm(entry) }))
    .length;
}

/** How far a channel's start has come. */
export function getStartupStatus(channel: string): StartupStatus {
  const now = Date.now();
  const status: StartupStatus = {
    channel,
    phase: 'idle',
    elapsedMs: null,
    sinceProgressMs: null,
    segments: 0,
    segmentsRequired: LIVE_READY_SEGMENTS,
    failure: null,
    quality: null,
  };
  const entry = activeStreams.get(channel);
  if (entry) {
    const { hlsDir, rungCount, createdAt, lastProgressAt, quality } = entry;
    const segments = countPlayableSegments(hlsDir, rungCount);
    return {
      ...status,
      phase: phaseOf(segments, lastProgressAt !== null),
      elapsedMs: now - createdAt,
      sinceProgressMs: lastProgressAt === null ? null : now - lastProgressAt,
      segments,
      quality,
    };
  }
  const retry = getPendingRetry(channel);
  if (retry)
    return { ...status, phase: 'starting', elapsedMs: now - retry.since, quality: retry.entry.quality };
  const failure = getRecentStartFailure(channel);
  if (!failure) return status;
  const { reason, cooldownUntil } = failure;
  return { ...status, phase: 'failed', failure: { reason, retryable: cooldownUntil <= now } };
}

function phaseOf(segments: number, hasProgress: boolean): StartupStatus['phase'] {
  if (segments >= LIVE_READY_SEGMENTS) return 'ready';
  if (segments > 0) return 'buffering';
  return hasProgress ? 'receiving' : 'starting';
}
