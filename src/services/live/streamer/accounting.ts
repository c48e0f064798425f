/** Counts the household's tuners: how many there are, and how many of them this agent uses. */
import { getActiveRecordingChannels, isAtsc3Channel } from '../../tuners/deviceClient.js';
import { setTunerCountListener } from '../../tuners/discovery.js';
import { providers } from './providers.js';
import { channelsWithArmedRetry, getArmedRetry } from './startFailures.js';
import { activeStreams, holdsTuner, isWarm } from './state.js';

const DEFAULT_MAX_CONCURRENT_STREAMS = 2;
/** A watch that nobody looks at may start only where this many tuners are free: one stays for a viewer. */
const FREE_FOR_BREAK_WATCH = 2;

/** A device lets a tuner go some 300 ms after its connection closed, and an encoder takes a moment to close it. */
const HANDOVER_MS = 2000;

let maxConcurrentStreams = DEFAULT_MAX_CONCURRENT_STREAMS;
let tunerFreedAt = Number.NEGATIVE_INFINITY;

setTunerCountListener(setTunerCount);

/** The tuners of the primary device; a count that makes no sense changes nothing. */
export function setTunerCount(count: number | undefined): void {
  if (count === undefined || !Number.isInteger(count) || count < 1) {
    console.warn(`[streamer] Invalid tuner count ${count} — keeping cap of ${maxConcurrentStreams}`);
    return;
  }
  if (count !== maxConcurrentStreams) {
    console.log(`[streamer] Tuner count discovered: ${count} (was ${maxConcurrentStreams})`);
  }
  maxConcurrentStreams = count;
}

export function getMaxConcurrentStreams(): number {
  return maxConcurrentStreams;
}

/** The cap less the tuners of live streams alone; recordings can make the real number smaller. */
export function getAvailableTunerCount(): number {
  return maxConcurrentStreams - tunerStreamCount();
}

export function getRecordingTunerCount(): number {
  return providers.recordingTunerCount();
}

/** Those of the multiview's tiles. */
export function getCompositeTunerCount(): number {
  return providers.compositeTunerCount();
}

/** Every tuner that this agent uses, whatever for. */
export function tunersInUse(): number {
  return (
    tunerStreamCount() +
    providers.recordingTunerCount() +
    providers.compositeTunerCount() +
    providers.rawTunerCount()
  );
}

/**
 * Tuners that starts will ask for again in a moment, since the device let go of them too late. For other viewers they
 * are taken; a recording need not heed them.
 */
export function tunersAwaited(exceptChannel: string): number {
  const awaited = (channel: string) => {
    const entry = getArmedRetry(channel)?.entry;
    return entry !== undefined && holdsTuner(entry) && !entry.prewarm && !isWarm(entry);
  };
  return channelsWithArmedRetry().filter((channel) => channel !== exceptChannel && awaited(channel)).length;
}

/** A stream and a recording of one channel hold two tuners, and both count. */
export function getAtsc3InUseCount(): number {
  return [...activeStreams.keys(), ...getActiveRecordingChannels()].filter(isAtsc3Channel).length;
}

export function canStartBreakWatchStream(): boolean {
  return maxConcurrentStreams - tunersInUse() >= FREE_FOR_BREAK_WATCH;
}

export function tunerStreamCount(): number {
  return [...activeStreams.values()].filter(holdsTuner).length;
}

/** Called by whatever lets go of a tuner: when it is told to stop, and again when its process has gone. */
export function noteTunerFreed(): void {
  tunerFreedAt = Date.now();
}

/** The device may still refuse a tuner that counts as free here. */
export function isTunerChangingHands(): boolean {
  return Date.now() - tunerFreedAt < HANDOVER_MS;
}
