/**
 * Decides whether a new live stream gets a tuner, and which one. Streams that nobody watches are stopped
 * first.
 */
import { webSourceProblem } from '../../../util/webSource.js';
import { getAtsc3TunerCount } from '../../tuners/atsc3.js';
import { yieldBackgroundTuners } from '../../tuners/backgroundTuners.js';
import type { StreamSource } from '../../tuners/channelSourceMap.js';
import { getChannelCapability, isAtsc3Channel } from '../../tuners/deviceClient.js';
import type { Occupancy, TuneChoice, TunerNeed } from '../../tuners/tunerChoice.js';
import { freeTunerFor, makeIdleTunerGiveWay, planTune } from '../../tuners/tunerChoice.js';
import type { TunerClaimant } from '../../tuners/tunerUse.js';
import { freeTuner, getMaxConcurrentStreams, mayTakeFromOthers, tunersInUse } from '../../tuners/tunerUse.js';
import { getAtsc3InUseCount } from './accounting.js';
import { currentStream, getRecentStartFailure } from './startFailures.js';

/** The old encoder has ended, the device has freed its tuner and accepted the new encoder within this time. */
const TAKE_OVER_MS = 3000;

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

/** Returns true when a start was refused only because others use the tuners. */
export function isTunerShortage(error: unknown): boolean {
  return error instanceof TunersBusyError || error instanceof Atsc3TunersBusyError;
}

/** Returns the error for a channel that has no picture only because others use the tuners. */
export function shortageOf(channel: string): Error {
  return isAtsc3Channel(channel) ? new Atsc3TunersBusyError() : new TunersBusyError();
}

export class DrmChannelError extends Error {
  override readonly name = 'DrmChannelError';

  constructor(channel: string) {
    super(`Channel ${channel} is encrypted by the broadcaster and can't be streamed`);
  }
}

/** The channel cannot be started now. `retryAfterMs` is 0 when waiting does not help. */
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
  /** The device's busy tuners, read immediately before; null when unknown. */
  deviceBusy: Occupancy;
  /** True when the device must choose the tuner, because it refused the one that was named. */
  forceAuto: boolean;
  /** The tuner of the encoder that this one replaces; null when there is none, or when the device chose it. */
  ownTuner: number | null;
}

export interface TunerGrant {
  /** Null when the device chooses. */
  tuner: number | null;
  reason: string;
}

/** Throws when the channel is in its cooldown, encrypted, or has no usable address. */
export function assertStartable(channel: string, source: StreamSource): void {
  const failure = getRecentStartFailure(channel);
  const restMs = (failure?.cooldownUntil ?? 0) - Date.now();
  if (failure && restMs > 0) throw new ChannelUnavailableError(failure.reason, restMs);
  if (getChannelCapability(channel)?.drm || source.drm) throw new DrmChannelError(channel);
  const problem = source.consumesTuner ? null : webSourceProblem(channel, source.url);
  if (problem) throw new ChannelUnavailableError(problem.message, 0);
}

/**
 * Chooses a tuner for a stream, or throws when none is free. The caller must create the `TunerUse` before it
 * awaits anything, so that two starts never count the same tuner as free.
 */
export function admitTuner(request: TunerRequest): TunerGrant {
  const { channel, deviceIp } = request;
  const claimant = { purpose: 'live', channel } as const;
  const need = { ip: deviceIp, needsAtsc3: isAtsc3Channel(channel) };
  if (!makeRoom(claimant, () => freeTunerFor(need, claimant) ?? freeTuner(claimant)))
    throw new TunersBusyError();
  if (need.needsAtsc3 && !makeAtsc3Room(claimant)) throw new Atsc3TunersBusyError();
  return chooseTuner(request, claimant, need);
}

/** Returns true while a running channel has a new encoder that may not have received the tuner of the old one yet. */
export function isTakingOver(channel: string): boolean {
  const entry = currentStream(channel);
  if (!entry || entry.replacedAt === null || entry.tunerUse === null) return false;
  return (
    entry.lastProgressAt === null && (entry.isRestarting || Date.now() - entry.replacedAt < TAKE_OVER_MS)
  );
}

/** Returns true when a raw session of the channel may use a tuner. */
export function admitRawTuner(channel: string): boolean {
  return makeRoom({ purpose: 'raw', channel });
}

function makeRoom(claimant: TunerClaimant, free = () => freeTuner(claimant)): boolean {
  yieldBackgroundTuners(`${claimant.purpose} tune of ${claimant.channel}`);
  return freeWhile(() => tunersInUse(claimant) >= getMaxConcurrentStreams(), free);
}

function makeAtsc3Room(claimant: TunerClaimant): boolean {
  return freeWhile(
    () => getAtsc3InUseCount(claimant) >= getAtsc3TunerCount(),
    () => freeTuner(claimant, ({ user }) => isAtsc3Channel(user.channel)),
  );
}

/** Returns false when all are still taken. */
function freeWhile(isFull: () => boolean, free: () => string | null): boolean {
  while (isFull()) if (free() === null) return false;
  return true;
}

function chooseTuner(request: TunerRequest, claimant: TunerClaimant, need: TunerNeed): TunerGrant {
  const { channel, deviceBusy, forceAuto, ownTuner } = request;
  if (ownTuner !== null && !forceAuto)
    return { tuner: ownTuner, reason: 'the tuner that the channel has had' };
  const choice: TuneChoice = forceAuto
    ? { kind: 'auto', reason: 'the named tuner refused' }
    : planTune({ ...need, deviceBusy });
  if (choice.kind === 'tuner') return { tuner: choice.index, reason: choice.reason };
  if (mayTakeFromOthers(claimant)) throw shortageOf(channel);
  if (choice.kind === 'none') makeIdleTunerGiveWay(need, claimant);
  return { tuner: null, reason: choice.reason };
}
