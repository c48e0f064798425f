/** The one record of what streams: start, admission, supervision and release all read and write it. */
import type { ChildProcess } from 'node:child_process';
import type { TunerDemand, TunerUse } from '../../tuners/tunerUse.js';
import type { ProbeKind } from '../probeCache.js';
import type { QualityName } from './quality.js';

/** Why a stream has stereo sound although its viewer may have hoped for more. */
export type StereoReason = 'not_asked' | 'setting_off' | 'browser_joined';

export interface LiveStreamEntry {
  process: ChildProcess;
  hlsDir: string;
  /** The rungs of an adaptive stream; null for a single rendition. */
  rungCount: number | null;
  quality: QualityName;
  /** The steady length of its segments. */
  segmentSec: number;
  /** How far back its viewers can go. */
  windowSec: number;
  probe: ProbeKind;
  surround: boolean;
  /** Null when the sound is surround. */
  stereoWhy: StereoReason | null;

  createdAt: number;
  /** The last request that proved a viewer. */
  lastAccess: number;
  /** Released and held for a return since then; null while watched. */
  warmSince: number | null;
  /** Counted from `warmSince`. */
  warmHoldMs: number;
  warmPollLogged: boolean;
  /** Started ahead of a viewer's choice, and taken up by nobody yet. */
  prewarm: boolean;
  prewarmSince: number | null;
  /** Until then the channel stays tuned for the analysis of its breaks, watched or not. */
  breakWatchUntil: number | null;

  /** Runs until the first segment is there. */
  startupWatchdog: NodeJS.Timeout | null;
  lastProgressAt: number | null;
  lastProgressValue: number;
  /** Somebody asked for the end, so the encoder's exit is no failure. */
  intentionalStop: boolean;

  /** False for playlist and provider sources. */
  consumesTuner: boolean;
  /** Reads the channel's raw session in place of a tuner. */
  viaRaw: boolean;
  /** The stream's own tuner; null where it reads the web or the channel's raw session. */
  tunerUse: TunerUse | null;
  /** To be called when the encoder has ended. */
  releaseTuner(): void;
}

/** By channel number, in the order of their starts. */
export const activeStreams = new Map<string, LiveStreamEntry>();

export function isWarm(entry: LiveStreamEntry): boolean {
  return entry.warmSince !== null;
}

export function isBreakWatched(entry: LiveStreamEntry, now = Date.now()): boolean {
  return entry.breakWatchUntil !== null && entry.breakWatchUntil > now;
}

export function demandOf(entry: LiveStreamEntry): TunerDemand {
  const idleSince = entry.warmSince ?? (entry.prewarm ? entry.lastAccess : null);
  if (idleSince === null) return { by: 'viewer', since: entry.lastAccess };
  return { by: isBreakWatched(entry) ? 'breakWatch' : 'nobody', since: idleSince };
}

/** The encoders that were told to stop and still write into a folder, as one promise for each folder. */
const closing = new Map<string, Promise<void>>();

export function trackClosingEncoder(hlsDir: string, closed: Promise<void>): void {
  const all = Promise.all([closing.get(hlsDir), closed]).then(() => {
    if (closing.get(hlsDir) === all) closing.delete(hlsDir);
  });
  closing.set(hlsDir, all);
}

/** Null when nothing else writes into the folder. */
export function whenEncodersClosed(hlsDir: string): Promise<void> | null {
  return closing.get(hlsDir) ?? null;
}
