/**
 * Finds out who uses a busy tuner. The device reports that a tuner is busy; only its user is determined here.
 */
import { getLocalAddresses } from '../core/localAddresses.js';
import { getRawStreamsInfo } from '../live/rawPassthrough.js';
import type { LiveStreamHold } from '../live/streamer.js';
import { getLiveStreamHolds } from '../live/streamer.js';
import type { ActiveRecording } from '../recording/recorder.js';
import { getActiveRecordings } from '../recording/recorder.js';
import type { TunerFacts } from '../tuners/deviceClient.js';
import { tunerIndexOfStatusItem } from '../tuners/deviceClient.js';
import { heldTuners, tunerUses } from '../tuners/tunerUse.js';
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
  composites: { channel: string; slot: number }[];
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
    composites: tunerUses('multiview').map(({ user }) => ({ channel: user.channel, slot: user.tile ?? 0 })),
    localAddresses: getLocalAddresses(),
  };
}

/**
 * Returns who uses a tuner; null when it is idle. Another device at home may watch the same channel that is
 * recorded here. If a different tuner sends the channel to this computer, this one belongs to the other
 * device.
 */
export function holdOfTuner(
  tuner: TunerFacts,
  deviceIp: string,
  allTuners: readonly TunerFacts[],
  sources: TunerHoldSources,
): TunerHold | null {
  if (tuner.idle) return null;
  const { channel, targetIp } = tuner;
  const comesHere = (to: string | null) => to !== null && isThisComputer(to, sources.localAddresses);
  const isOursElsewhere = () =>
    allTuners.some((other) => other.channel === channel && comesHere(other.targetIp));
  if (targetIp !== null && !comesHere(targetIp) && isOursElsewhere()) return { kind: 'external', targetIp };
  // A recording and a viewer of the same channel use separate tuners. Most of them know the tuner's number.
  const held = heldTuners(deviceIp);
  const index = tunerIndexOfStatusItem(tuner, tuner.index);
  const mayBeHere = (named: number | null) =>
    held.has(index) ? named === index : named === null || !held.has(named);
  return classifyTunerHold({
    ...{ channel, targetIp, ...sources },
    recordings: sources.recordings.filter((recording) => mayBeHere(recording.tunerUse?.tuner ?? null)),
    liveStreams: sources.liveStreams.filter((stream) => mayBeHere(stream.tuner)),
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

function isThisComputer(address: string, localAddresses: readonly string[]): boolean {
  const plain = (text: string) => text.trim().toLowerCase();
  return ['127.0.0.1', '::1', 'localhost', ...localAddresses.map(plain)].includes(plain(address));
}
