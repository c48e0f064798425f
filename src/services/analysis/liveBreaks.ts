/** Follows the commercial breaks of every running live stream. */
import { config } from '../../config.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { getStreamOutputDir, liveBreaksChannels } from '../live/streamer.js';
import { ChannelAnalyser } from './liveBreaks/channelAnalyser.js';
import type { LiveBreaksBody } from './liveBreaksBody.js';
import { readCachedLogoMask } from './logoCache.js';
import type { LogoMask } from './stationLogo.js';

const SUPERVISE_MS = 2000;
/** A stream that is started again, for example in another quality, keeps its analyser. */
const MISSING_GRACE_MS = 8000;

interface Followed {
  analyser: ChannelAnalyser;
  folder: string;
  /** The time since which the stream is gone; null while it runs. */
  missingSince: number | null;
}

const analysers = new Map<string, Followed>();
/** The last logo that was seen on each live channel. */
const liveMasks = new Map<string, LogoMask>();
const supervision = createRepeatedTask(superviseLiveBreaks, {
  everyMs: SUPERVISE_MS,
  failure: '[liveBreaks] supervision failed',
});

export function startLiveBreaks(): void {
  if (config.liveBreaksEnabled) supervision.start();
}

export function stopLiveBreaks(): void {
  supervision.stop();
  for (const { analyser } of analysers.values()) analyser.stop();
  analysers.clear();
}

/** Returns null when the channel has no stream, or when its stream is too new. */
export function getLiveBreaks(channel: string): LiveBreaksBody | null {
  const followed = analysers.get(channel);
  return followed?.missingSince === null ? followed.analyser.body() : null;
}

function superviseLiveBreaks(): void {
  const now = Date.now();
  const running = liveBreaksChannels();
  for (const channel of running) {
    const folder = getStreamOutputDir(channel);
    const followed = analysers.get(channel);
    if (followed?.folder === folder) {
      followed.missingSince = null;
    } else {
      followed?.analyser.stop(); // the stream has moved to another drive
      follow(channel, folder);
    }
  }
  for (const [channel, followed] of analysers) {
    if (running.includes(channel)) continue;
    followed.missingSince ??= now;
    if (now - followed.missingSince < MISSING_GRACE_MS) continue;
    followed.analyser.stop();
    analysers.delete(channel);
  }
}

function follow(channel: string, folder: string): void {
  const analyser = new ChannelAnalyser(folder, {
    channel,
    cachedMask: liveMasks.get(channel) ?? readCachedLogoMask(channel),
    onMaskAdopted: (mask) => liveMasks.set(channel, mask),
  });
  analysers.set(channel, { analyser, folder, missingSince: null });
  analyser.start();
}
