/** Gathers what this agent does with tuners, the same way for everybody who asks who holds one. */
import { getLocalAddresses } from '../core/localAddresses.js';
import { getRawStreamsInfo } from '../live/rawPassthrough.js';
import { getLiveStreamHolds } from '../live/streamer.js';
import { getActiveRecordings } from '../recording/recorder.js';
import { getRemoteSessionsInfo } from '../viewers/remoteSessions.js';
import type { CompositeHold, TunerHoldSources } from './tunerHolds.js';

let compositeHolds: () => CompositeHold[] = () => [];

/** The multiview names its tiles that hold a tuner. */
export function setCompositeHoldsProvider(provider: () => CompositeHold[]): void {
  compositeHolds = provider;
}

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
    recordings: getActiveRecordings().filter(({ consumesTuner }) => consumesTuner),
    liveStreams: [...getLiveStreamHolds(), ...raw].map((stream) => ({
      ...stream,
      bytesSent: bytesSent(stream.channel),
    })),
    composites: compositeHolds(),
    localAddresses: getLocalAddresses(),
  };
}
