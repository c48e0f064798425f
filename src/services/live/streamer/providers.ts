/**
 * What the streamer asks of services that stand below it. Each of them installs its answer when it loads;
 * until then the answer is a neutral one.
 */

export interface RawWarmReclaimer {
  oldest(): { channel: string; since: number } | null;
  /** Ends the session if nobody reads it; false when somebody came back. */
  reclaim(channel: string): boolean;
}

/** A raw session can feed the channel's encoder, which then needs no tuner of its own. */
export interface RawFeed {
  has(channel: string): boolean;
  /** Somebody other than the encoder reads the session. */
  viewed(channel: string): boolean;
  url(channel: string): string;
  drop(channel: string): void;
}

export const providers = {
  recordingTunerCount: () => 0,
  compositeTunerCount: () => 0,
  rawTunerCount: () => 0,
  rawWarm: { oldest: () => null, reclaim: () => false } as RawWarmReclaimer,
  rawFeed: { has: () => false, viewed: () => false, url: () => '', drop: () => {} } as RawFeed,
};

export function setRecordingTunerCountProvider(count: () => number): void {
  providers.recordingTunerCount = count;
}

export function setCompositeTunerCountProvider(count: () => number): void {
  providers.compositeTunerCount = count;
}

export function setRawTunerCountProvider(count: () => number): void {
  providers.rawTunerCount = count;
}

export function setRawWarmReclaimer(reclaimer: RawWarmReclaimer): void {
  providers.rawWarm = reclaimer;
}

export function setRawFeed(feed: RawFeed): void {
  providers.rawFeed = feed;
}
