/**
 * Finds out who uses a busy tuner. The device reports that a tuner is busy; only its user is determined here.
 */
import { getLocalAddresses, isThisComputer } from '../core/localAddresses.js';
import { getRawStreamsInfo } from '../live/rawPassthrough.js';
import type { LiveStreamHold } from '../live/streamer.js';
import { getLiveStreamHolds } from '../live/streamer.js';
import type { ActiveRecording } from '../recording/recorder.js';
import { getActiveRecordings } from '../recording/recorder.js';
import type { TunerFacts } from '../tuners/deviceClient.js';
import { tunerMatcher } from '../tuners/deviceClient.js';
import { tunerUses } from '../tuners/tunerUse.js';
import { getRemoteSessionsInfo } from '../viewers/remoteSessions.js';

export type TunerHold =
  | { kind: 'recording'; recordingId: string; title: string; heldSinceTs: string }
  | { kind: 'live'; heldSinceTs: string; lastAccessAt: string; bytesSent: number }
  /** A tile of the multiview, counted from 1. */
  | { kind: 'composite'; slot: number }
  /** Another device at home, which this agent cannot stop. */
  | { kind: 'external'; targetIp: string }
  /** The tuner streams to this computer for an unknown reason, or to nobody. */
  | { kind: 'unknown'; targetIp: string | null };

/** All uses of tuners by this agent. */
export interface TunerHoldSources {
  recordings: Pick<ActiveRecording, 'recordingId' | 'title' | 'channelNumber' | 'startedAt' | 'tunerUse'>[];
  /** `bytesSent` counts only viewers away from home. */
  liveStreams: (LiveStreamHold & { bytesSent: number })[];
  composites: { channel: string; slot: number; tuner: number | null }[];
  localAddresses: string[];
}

type BusyTuner = Pick<TunerFacts, 'channel' | 'targetIp'>;

/** Collects all uses of tuners by this agent. */
export function currentTunerHoldSources(): TunerHoldSources {
  const away = getRemoteSessionsInfo().filter(({ kind }) => kind === 'live');
  const bytesSent = (channel: string) =>
    away.filter(({ target }) => target === channel).reduce((sum, { bytes }) => sum + bytes, 0);
  const now = Date.now();
  const raw = getRawStreamsInfo().map(({ channel, startedAt, tuner }) => ({
    channel,
    tuner,
    createdAt: startedAt,
    lastAccessAt: now, // a raw session ends soon after its last reader has left
  }));
  return {
    recordings: getActiveRecordings().filter(({ tunerUse }) => tunerUse !== null),
    liveStreams: [...getLiveStreamHolds(), ...raw].map((stream) => ({
      ...stream,
      bytesSent: bytesSent(stream.channel),
    })),
    composites: tunerUses('multiview').map(({ user, tuner }) => ({
      channel: user.channel,
      slot: user.tile ?? 0,
      tuner,
    })),
    localAddresses: getLocalAddresses(),
  };
}

/** Returns who uses a tuner; null when it is idle. `allTuners` are those of all devices. */
export function holdOfTuner(
  tuner: TunerFacts,
  deviceIp: string,
  allTuners: readonly TunerFacts[],
  sources: TunerHoldSources,
): TunerHold | null {
  if (tuner.idle) return null;
  const matches = tunerMatcher(tuner, deviceIp, allTuners, sources.localAddresses);
  return classifyTunerHold({
    channel: tuner.channel,
    targetIp: tuner.targetIp,
    recordings: sources.recordings.filter(({ tunerUse }) => matches(tunerUse?.tuner ?? null)),
    liveStreams: sources.liveStreams.filter((stream) => matches(stream.tuner)),
    composites: sources.composites.filter((tile) => matches(tile.tuner)),
    localAddresses: sources.localAddresses,
  });
}

/**
 * Determines the user by channel. A recording is checked before a viewer of the same channel, because it has
 * a title.
 */
export function classifyTunerHold(input: BusyTuner & TunerHoldSources): TunerHold {
  const { channel, targetIp, localAddresses } = input;
  const recording = input.recordings.find(({ channelNumber }) => channelNumber === channel);
  if (recording) {
    const { recordingId, title, startedAt } = recording;
    return { kind: 'recording', recordingId, title, heldSinceTs: startedAt.toISOString() };
  }
  const live = input.liveStreams.find((stream) => stream.channel === channel);
  if (live) {
    return {
      kind: 'live',
      heldSinceTs: new Date(live.createdAt).toISOString(),
      lastAccessAt: new Date(live.lastAccessAt).toISOString(),
      bytesSent: live.bytesSent,
    };
  }
  const tile = input.composites.find((composite) => composite.channel === channel);
  if (tile) return { kind: 'composite', slot: tile.slot };
  if (targetIp !== null && !isThisComputer(targetIp, localAddresses)) return { kind: 'external', targetIp };
  return { kind: 'unknown', targetIp };
}
