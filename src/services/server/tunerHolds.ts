/** Says who holds a busy tuner. That it is busy is the device's own word; only the holder's name comes from here. */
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
  /** It streams to this computer for nothing that the agent knows of, or to nobody. */
  | { kind: 'unknown'; targetIp: string | null };

/** What this agent does with tuners. */
export interface TunerHoldSources {
  recordings: Pick<ActiveRecording, 'recordingId' | 'title' | 'channelNumber' | 'startedAt' | 'tunerUse'>[];
  /** The bytes are those that went away from home. */
  liveStreams: (LiveStreamHold & { bytesSent: number })[];
  composites: { channel: string; slot: number }[];
  localAddresses: string[];
}

type BusyTuner = Pick<TunerFacts, 'channel' | 'targetIp'>;

/** Gathers what this agent does with tuners, the same way for everybody who asks who holds one. */
export function currentTunerHoldSources(): TunerHoldSources {
  const away = getRemoteSessionsInfo().filter(({ kind }) => kind === 'live');
  const bytesSent = (channel: string) =>
    away.filter(({ target }) => target === channel).reduce((sum, { bytes }) => sum + bytes, 0);
  const now = Date.now();
  const raw = getRawStreamsInfo().map(({ channel, startedAt, tuner }) => ({
    channel,
    tuner,
    createdAt: startedAt,
    lastAccessAt: now, // it ends within seconds of its last reader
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
 * Who holds one tuner of a status reading; null while it is idle. A neighbour may watch the very channel that is
 * recorded here: as long as another tuner brings that channel to this computer, his is not ours to stop.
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
  // A recording and a viewer of one channel have a tuner each, and most name theirs.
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

/** A recording goes first: only it has a title, and a viewer may be on its channel too. */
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
