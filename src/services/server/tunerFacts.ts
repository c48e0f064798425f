/** What a viewer can be told when every tuner is busy. */
import { getActiveStreamsInfo, isPrewarmStream } from '../live/streamer.js';
import type { ActiveRecording } from '../recording/recorder.js';
import { getActiveRecordings } from '../recording/recorder.js';

export interface TunerFacts {
  /** The first to end comes first. */
  recordings: { channel: string; title: string; endsAt: string | null }[];
  /** When the first of them ends. */
  nextFreeAt: string | null;
  /** Live streams that nobody watches any more, or yet. */
  warmStreams: number;
}

export interface TunerFactsInput {
  /** Those that hold a tuner. */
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
