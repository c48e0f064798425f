/**
 * Measures whether this computer keeps up with the composite. ffmpeg's own speed is an average since its start, which
 * hides a slowdown that begins late, so only the last 20 s count here.
 */

export const STRUGGLING_NOTE =
  "Multiview is choppy: your recorder's computer is busy or too slow to keep up. Closing other apps on it, or watching fewer channels, can help.";

export interface SpeedReading {
  /** The encoding speed as a multiple of real time; null while it is not known. */
  speed: number | null;
  /** The share of the tiles' frames that were dropped; null while it is not known. */
  dropRate: number | null;
  struggling: boolean;
}

const WINDOW_MS = 20_000;
/** A start and a change of layout both hold the output up for a while. */
const WARMUP_MS = 15_000;
// The limits for recovering are stricter than those for falling behind, so that the note does not flicker.
const STRUGGLE_BELOW = 0.95;
const RECOVER_AT = 0.98;
const DROPS_STRUGGLE_ABOVE = 0.02;
const DROPS_RECOVER_AT = 0.01;

interface Sample {
  at: number;
  /** Counters that only grow: the output's time in µs, or the frames sent and dropped. */
  counts: readonly number[];
}

export class SpeedMeter {
  #struggling = false;
  #epochStart: number;
  #progress: Sample[] = [];
  #frames: Sample[] = [];

  constructor(now: number) {
    this.#epochStart = now;
  }

  /** A new composite starts, whose time begins at 0 again. */
  reset(now: number): void {
    this.#epochStart = now;
    this.#progress = [];
    this.#frames = [];
  }

  /** Notes the time in the output that the encoder has reached. */
  record(now: number, outTimeUs: number): void {
    this.#progress = withSample(this.#progress, now, [outTimeUs]);
  }

  /** Notes how many frames all tiles have sent and dropped so far. */
  recordFrames(now: number, sent: number, dropped: number): void {
    this.#frames = withSample(this.#frames, now, [sent, dropped]);
  }

  read(now: number): SpeedReading {
    const isWarm = now - this.#epochStart >= WARMUP_MS + WINDOW_MS;
    const speed = isWarm ? this.#speed(now) : null;
    const dropRate = isWarm ? this.#dropRate(now) : null;
    const isBehind = (speed ?? 1) < STRUGGLE_BELOW || (dropRate ?? 0) > DROPS_STRUGGLE_ABOVE;
    const isMeasured = speed !== null || dropRate !== null;
    const hasRecovered = isMeasured && (speed ?? 1) >= RECOVER_AT && (dropRate ?? 0) <= DROPS_RECOVER_AT;
    this.#struggling = this.#struggling ? !hasRecovered : isBehind;
    return { speed, dropRate, struggling: this.#struggling };
  }

  #speed(now: number): number | null {
    const newest = this.#progress.at(-1);
    // No progress in the whole window: the encoder stands still.
    if (newest === undefined || now - newest.at > WINDOW_MS) return 0;
    const gain = gainInWindow(this.#progress, now);
    return gain && (gain.counts[0] ?? 0) / 1000 / gain.ms;
  }

  #dropRate(now: number): number | null {
    const [sent = 0, dropped = 0] = gainInWindow(this.#frames, now)?.counts ?? [];
    return sent + dropped > 0 ? dropped / (sent + dropped) : null;
  }
}

/** Returns a function that takes ffmpeg's progress report in pieces and passes every output time on, in µs. */
export function progressParser(onOutTime: (outTimeUs: number) => void): (chunk: Buffer | string) => void {
  let unfinished = '';
  return (chunk) => {
    const lines = (unfinished + chunk).split('\n');
    unfinished = lines.pop() ?? '';
    for (const line of lines) {
      const time = /^out_time_us=(\d+)$/.exec(line.trim())?.[1];
      if (time !== undefined) onOutTime(Number(time));
    }
  };
}

function withSample(samples: readonly Sample[], at: number, counts: readonly number[]): Sample[] {
  const last = samples.at(-1);
  // A counter that goes back belongs to a new process or a new tile.
  const isNewCount = last?.counts.some((count, index) => count > (counts[index] ?? 0));
  const kept = isNewCount ? [] : samples.filter((sample) => at - sample.at <= 2 * WINDOW_MS);
  return [...kept, { at, counts }];
}

/** Returns by how much the counters grew within the window; null when the samples cover less than half of it. */
function gainInWindow(samples: readonly Sample[], now: number): { ms: number; counts: number[] } | null {
  const oldest = samples.find(({ at }) => at >= now - WINDOW_MS);
  const newest = samples.at(-1);
  if (!oldest || !newest || newest.at - oldest.at < WINDOW_MS / 2) return null;
  const counts = newest.counts.map((count, index) => count - (oldest.counts[index] ?? 0));
  return { ms: newest.at - oldest.at, counts };
}
