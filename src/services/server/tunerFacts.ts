/** Collects what a viewer is told when all tuners are busy. */
import { getActiveStreamsInfo, isPrewarmStream } from '../live/streamer.js';
import type { ActiveRecording } from '../recording/recorder.js';
import { getActiveRecordings } from '../recording/recorder.js';

export interface TunerFacts {
  /** The recording that ends first comes first. */
  recordings: { channel: string; title: string; endsAt: string | null }[];
  /** The time at which the first recording ends. */
  nextFreeAt: string | null;
  /** The number of live streams that nobody is watching. */
  warmStreams: number;
}

export interface TunerFactsInput {
  /** The recordings that use a tuner. */
  recordings: Pick<ActiveRecording, 'channelNumber' | 'title' | 'deadlineAt'>[];
  warmStreams?: number;
}

export function currentTunerFacts(): TunerFacts {
  return tunerFacts({
    recordings: getActiveRecordings().filter(({ tunerUse }) => tunerUse !== null),
    warmStreams: getActiveStreamsInfo().filter(({ channel, warm }) => warm || isPrewarmStream(channel))
      .length,
  });
}

export function tunerFacts({ recordings, warmStreams = 0 }: TunerFactsInput): TunerFacts {
  const endOf = (deadlineAt: number) => (Number.isFinite(deadlineAt) ? deadlineAt : Number.MAX_VALUE);
  const rows = recordings
    .toSorted((a, b) => endOf(a.deadlineAt) - endOf(b.deadlineAt))
    .map(({ channelNumber, title, deadlineAt }) => ({
      channel: channelNumber,
      title,
      endsAt: Number.isFinite(deadlineAt) ? new Date(deadlineAt).toISOString() : null,
    }));
  return {
    recordings: rows,
    nextFreeAt: rows[0]?.endsAt ?? null,
    warmStreams: Math.max(0, warmStreams),
  };
}
