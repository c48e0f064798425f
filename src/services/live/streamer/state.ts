/** Holds the running streams. All modules in this folder read and change them here. */
import type { ChildProcess } from 'node:child_process';
import type { TunerDemand, TunerUse } from '../../tuners/tunerUse.js';
import type { ProbeKind } from '../probeCache.js';
import type { QualityName } from './quality.js';

/** The reason why a stream has stereo sound. */
export type StereoReason = 'not_asked' | 'setting_off' | 'browser_joined';

export interface LiveStreamEntry {
  process: ChildProcess;
  hlsDir: string;
  /** The number of renditions; null for a single one. */
  rungCount: number | null;
  quality: QualityName;
  /** The number of the first segment that this encoder writes. */
  firstSegment: number;
  /** True when the folder has segments. They can be from the encoder that this one has replaced. */
  hasSegments: boolean;
  /** The usual length of its segments. */
  segmentSec: number;
  /** How many seconds viewers can go back. */
  windowSec: number;
  probe: ProbeKind;
  surround: boolean;
  /** Null when the stream has surround sound. */
  stereoWhy: StereoReason | null;

  createdAt: number;
  /** When it replaced another encoder of the channel, for example to change the quality; otherwise null. */
  replacedAt: number | null;
  /** True while its restart waits for the drive. */
  isRestarting: boolean;
  /** When its first segment appeared, if it replaced another encoder. */
  resumedAt: number | null;
  /** The time of the last request that proved a viewer. */
  lastAccess: number;
  /** The time since which nobody has watched the stream; null while somebody does. */
  warmSince: number | null;
  /** How long the stream is kept after `warmSince`. */
  warmHoldMs: number;
  warmPollLogged: boolean;
  /** True while the stream is pre-warmed and no viewer has taken it over. */
  prewarm: boolean;
  prewarmSince: number | null;
  /** Until this time the channel stays tuned for break detection, even if nobody watches. */
  breakWatchUntil: number | null;

  /**
   * How often this start was retried because its tuner was not free yet; null when that could not be the reason. A device
   * frees a tuner shortly after the last connection has closed, so a refusal during that time says nothing about the channel.
   */
  handoverRetries: number | null;
  /**
   * True when the device had a free tuner a moment after it refused the last attempt. If it refuses the next one too, the
   * channel has no reception.
   */
  wasRefusedBesideFreeTuner: boolean;
  /** Checks the start until the first segment exists; null afterwards. */
  startupWatchdog: NodeJS.Timeout | null;
  lastProgressAt: number | null;
  lastProgressValue: number;
  /** True when the stream was stopped on request, so that the encoder's exit is no failure. */
  intentionalStop: boolean;

  /** False for playlist and provider sources. */
  consumesTuner: boolean;
  /** The address of a playlist or provider channel; null for an antenna channel. */
  webUrl: string | null;
  /** True when the encoder reads the channel's raw session instead of a tuner. */
  viaRaw: boolean;
  /** The stream's own tuner; null when it reads a web address or the channel's raw session. */
  tunerUse: TunerUse | null;
  /** Call this when the encoder has ended. */
  releaseTuner: ReturnType<TunerUse['hold']>;
  /**
   * Starts the same stream again, on request without naming a tuner. Does nothing when `isWanted` returns false, after the
   * folder has been prepared. Rejects with the same errors as a normal start.
   */
  restart(isWanted: () => boolean, change?: { forceAuto: true }): Promise<void>;
}

/** The running streams by channel number, oldest first. */
export const activeStreams = new Map<string, LiveStreamEntry>();

export function isWarm(entry: LiveStreamEntry): boolean {
  return entry.warmSince !== null;
}

/** Returns true for a stream that has replaced an earlier one and receives nothing yet. */
export function isInterrupted({ replacedAt, lastProgressAt }: LiveStreamEntry): boolean {
  return replacedAt !== null && lastProgressAt === null;
}

export function isBreakWatched(entry: LiveStreamEntry, now = Date.now()): boolean {
  return entry.breakWatchUntil !== null && entry.breakWatchUntil > now;
}

export function demandOf(entry: LiveStreamEntry): TunerDemand {
  const idleSince = entry.warmSince ?? (entry.prewarm ? entry.lastAccess : null);
  if (idleSince === null) return { by: 'viewer', since: entry.lastAccess };
  return { by: isBreakWatched(entry) ? 'breakWatch' : 'nobody', since: idleSince };
}

/** For each folder, a promise that resolves when the stopped encoders no longer write into it. */
const closing = new Map<string, Promise<void>>();

export function trackClosingEncoder(hlsDir: string, closed: Promise<void>): void {
  const all = Promise.all([closing.get(hlsDir), closed]).then(() => {
    if (closing.get(hlsDir) === all) closing.delete(hlsDir);
  });
  closing.set(hlsDir, all);
}

/** Returns the promise for a folder; null when no stopped encoder writes into it. */
export function whenEncodersClosed(hlsDir: string): Promise<void> | null {
  return closing.get(hlsDir) ?? null;
}
