/** Decides whether a live start may have a tuner, and which: streams that nobody watches make room first. */
import { getAtsc3TunerCount } from '../../tuners/atsc3.js';
import { yieldBackgroundTuners } from '../../tuners/backgroundTuners.js';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { getChannelCapability, isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { Occupancy } from '../../tuners/tunerChoice.js';
import { planTune, tunerIsAtsc3Capable } from '../../tuners/tunerChoice.js';
import { webSourceProblem } from '../../util/webSource.js';
import {
  getAtsc3InUseCount,
  getMaxConcurrentStreams,
  noteTunerFreed,
  tunersAwaited,
  tunersInUse,
} from './accounting.js';
import { reclaimOldestWarmStream } from './release.js';
import { getRecentStartFailure } from './startFailures.js';
import type { LiveStreamEntry } from './state.js';

export class TunersBusyError extends Error {
  override readonly name = 'TunersBusyError';

  constructor() {
    super('All tuners in use');
  }
}

export class Atsc3TunersBusyError extends Error {
  override readonly name = 'Atsc3TunersBusyError';

  constructor() {
    super('No ATSC 3.0-capable tuner is free');
  }
}

export class DrmChannelError extends Error {
  override readonly name = 'DrmChannelError';

  constructor(channel: string) {
    super(`Channel ${channel} is encrypted by the broadcaster and can't be streamed`);
  }
}

/** The channel cannot be started now; 0 when waiting will not help. */
export class ChannelUnavailableError extends Error {
  override readonly name = 'ChannelUnavailableError';
  readonly retryAfterMs: number;

  constructor(reason: string, retryAfterMs: number) {
    super(reason);
    this.retryAfterMs = retryAfterMs;
  }
}

export interface TunerRequest {
  channel: string;
  deviceIp: string;
  /** The device's busy tuners, read just before; null when unknown. */
  deviceBusy: Occupancy;
  /** The device shall choose: a tuner that was named refused. */
  forceAuto: boolean;
}

export interface TunerGrant {
  /** Null where the device chooses. */
  tuner: number | null;
  reason: string;
}

/** Refuses a channel that is resting, encrypted or without an address that can be opened. */
export function assertStartable(channel: string, source: StreamSource): void {
  const failure = getRecentStartFailure(channel);
  const restMs = (failure?.cooldownUntil ?? 0) - Date.now();
  if (failure && restMs > 0) throw new ChannelUnavailableError(failure.reason, restMs);
  if (getChannelCapability(channel)?.drm || source.drm) throw new DrmChannelError(channel);
  const problem = source.consumesTuner ? null : webSourceProblem(channel, source.url);
  if (problem) throw new ChannelUnavailableError(problem.message, 0);
}

/**
 * Admits a stream that needs a tuner and chooses it, or throws. The caller takes the hold and registers the
 * stream before anything is awaited: only so can two starts never count the same tuner as free.
 */
export function admitTuner(request: TunerRequest): TunerGrant {
  const { channel } = request;
  const freed = makeRoom(channel, `live tune of ${channel}`);
  if (freed === null) throw new TunersBusyError();
  if (!isAtsc3Channel(channel)) return chooseTuner(request, freed);
  const freedAtsc3 = makeAtsc3Room(channel);
  if (freedAtsc3 === null) throw new Atsc3TunersBusyError();
  return chooseTuner(request, freedAtsc3);
}

/** Whether a raw session of the channel may have a tuner. */
export function admitRawTuner(channel: string): boolean {
  return makeRoom(channel, `raw tune of ${channel}`) !== null;
}

function makeRoom(channel: string, why: string): number | null {
  if (yieldBackgroundTuners(why) > 0) noteTunerFreed();
  const isFull = () => tunersInUse() + tunersAwaited(channel) >= getMaxConcurrentStreams();
  // Last of all the channel's own stream: its viewer may have left it to decode the channel by himself.
  return surrenderWhile(isFull, () => reclaimOldestWarmStream(channel) ?? reclaimOldestWarmStream());
}

function makeAtsc3Room(channel: string): number | null {
  const isFull = () => getAtsc3InUseCount() >= getAtsc3TunerCount();
  return surrenderWhile(isFull, () => reclaimOldestWarmStream(channel, isAtsc3Channel));
}

/** Answers how many tuners were surrendered, or null when it is full still. */
function surrenderWhile(isFull: () => boolean, surrender: () => string | null): number | null {
  let surrendered = 0;
  while (isFull()) {
    if (surrender() === null) return null;
    surrendered += 1;
  }
  return surrendered;
}

/** The reading of busy tuners is older than a surrender just now: one that was freed still counts as busy in it. */
function chooseTuner(request: TunerRequest, freed: number): TunerGrant {
  const { channel, deviceIp, deviceBusy, forceAuto } = request;
  if (forceAuto) return { tuner: null, reason: 'the named tuner refused' };
  const needsAtsc3 = isAtsc3Channel(channel);
  const choice = planTune({ ip: deviceIp, needsAtsc3, deviceBusy });
  if (choice.kind === 'tuner') return { tuner: choice.index, reason: choice.reason };
  if (choice.kind === 'auto' || freed > 0) return { tuner: null, reason: choice.reason };
  const suits = (_: string, { tuner }: LiveStreamEntry) =>
    tuner === null || tunerIsAtsc3Capable(deviceIp, tuner);
  const reclaimed = reclaimOldestWarmStream(channel, needsAtsc3 ? suits : undefined);
  const how = reclaimed === null ? '' : ` — reclaimed warm ${reclaimed}`;
  return { tuner: null, reason: `${choice.reason}${how}` };
}
