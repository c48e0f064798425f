/** Answers questions about running streams. Nothing here changes a stream or a tuner. */
import { isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { TunerDemand } from '../../tuners/tunerUse.js';
import { isSpeculative } from '../prewarm.js';
import { rawSessionViewed } from '../rawPassthrough.js';
import { countPlayableSegments, LIVE_READY_SEGMENTS } from './playlists.js';
import type { QualityName } from './quality.js';
import { currentStream, getPendingRetry, getRecentStartFailure } from './startFailures.js';
import type { LiveStreamEntry, StereoReason } from './state.js';
import { activeStreams, demandOf, isBreakWatched, isWarm } from './state.js';
import { isAwaited } from './streamConsumers.js';

export interface LiveStreamHold {
  channel: string;
  createdAt: number;
  lastAccessAt: number;
  /** Null when the device chose the tuner or none is used. */
  tuner: number | null;
}

/** One running stream. Players poll this every 30 s, so it contains only values that change on an event. */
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

/** Returns true when a start has failed and will be retried soon. Waiting viewers keep waiting. */
export function isStartRetryPending(channel: string): boolean {
  return getPendingRetry(channel) !== null;
}

/** Returns true when the channel's stream uses no tuner. While a failed start waits for its retry, its segments remain. */
export function isM3uStreamActive(channel: string): boolean {
  const entry = currentStream(channel);
  return entry?.consumesTuner === false;
}

/** Returns who wants the stream of a web address; undefined when no channel streams from it. */
export function liveDemandFor(webUrl: string): TunerDemand | undefined {
  const entry = [...activeStreams.values()].find((one) => one.webUrl === webUrl);
  return entry && demandOf(entry);
}

/** Returns true when the stream was pre-warmed and no viewer has taken it over yet. */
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

/** Returns all running streams, to find out who uses a tuner. */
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

/** Returns the usual segment length in seconds. The first segments of a stream may be shorter. */
export function streamSegmentSec(channel: string): number | null {
  return activeStreams.get(channel)?.segmentSec ?? null;
}

/** Returns how many seconds viewers can go back in the running stream. */
export function streamWindowMaxSec(channel: string): number | null {
  return activeStreams.get(channel)?.windowSec ?? null;
}

/** Returns the number of renditions of the running stream; null for a single one. */
export function streamRungCount(channel: string): number | null {
  return activeStreams.get(channel)?.rungCount ?? null;
}

/** Returns the channels whose breaks should be detected: those that somebody watches or may return to. */
export function liveBreaksChannels(): string[] {
  const followed = ([channel, entry]: [string, LiveStreamEntry]) =>
    !entry.prewarm || (entry.viaRaw && rawSessionViewed(channel));
  return [...activeStreams].filter(followed).map(([channel]) => channel);
}

export function liveViewerCount(): number {
  return [...activeStreams.values()].filter((entry) => !isSpeculative({ ...entry, warm: isWarm(entry) }))
    .length;
}

/** Returns the progress of a channel's start. */
export async function getStartupStatus(channel: string): Promise<StartupStatus> {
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
    const segments = await countPlayableSegments(hlsDir, rungCount);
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
  if (isAwaited(channel)) return { ...status, phase: 'starting' }; // the drive may be asleep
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
