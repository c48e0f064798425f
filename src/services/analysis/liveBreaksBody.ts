/** Tells players where the commercial breaks of a live stream are. */
import type { StreamWindow } from './liveTimeline.js';
import { roundToTenth } from './markers.js';

/** "learning": the logo is not known yet. "unknown": the newest pictures have not been analysed. */
export type LiveBreaksState = 'learning' | 'show' | 'break' | 'unknown';

/** Times are in seconds before the newest picture. */
export interface LiveBreaksBody {
  v: 1;
  channel: string;
  state: LiveBreaksState;
  /** Whether the logo is known. */
  logo: boolean;
  /** Oldest first. `endAgoSec` is null while the break is on. */
  breaks: { startAgoSec: number; endAgoSec: number | null }[];
  /** How far back the stream can be watched. */
  windowSec: number;
}

/** On the live clock. */
export interface LiveBreak {
  start: number;
  /** Null while the break is on. */
  end: number | null;
}

interface LiveBreaksFacts extends Pick<LiveBreaksBody, 'channel' | 'state' | 'logo'> {
  breaks: readonly LiveBreak[];
  window: StreamWindow;
}

/** Leaves out what viewers cannot go back to. */
export function breaksBody({ channel, state, logo, breaks, window }: LiveBreaksFacts): LiveBreaksBody {
  const { start: oldest, edge } = window;
  const windowSec = Math.max(0, edge - oldest);
  const listed = breaks.flatMap(({ start, end }) => {
    const endAgo = end === null ? null : Math.max(0, edge - end);
    const startAgo = Math.min(windowSec, Math.max(0, edge - start));
    if (endAgo !== null && (endAgo >= windowSec || startAgo <= endAgo)) return [];
    return [
      { startAgoSec: roundToTenth(startAgo), endAgoSec: endAgo === null ? null : roundToTenth(endAgo) },
    ];
  });
  return { v: 1, channel, state, logo, breaks: listed, windowSec: roundToTenth(windowSec) };
}
