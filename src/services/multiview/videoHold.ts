/**
 * Decides how many frames of a tile may wait for the composite. Every waiting frame delays the picture against its sound,
 * so more are allowed only while frames are being dropped.
 */
import type { Relay } from './tileRelay.js';

export const VIDEO_HOLD_MIN_FRAMES = 3;
const MAX_FRAMES = 15;
const CALM_MS = 30_000;

export class VideoHold {
  readonly #relay: Relay;
  #lastDropped = 0;
  #lastDropAt = Number.NEGATIVE_INFINITY;

  constructor(relay: Relay) {
    this.#relay = relay;
  }

  /** Called regularly. Returns a description of the change for the log; null when nothing has changed. */
  adapt(now: number): string | null {
    const { droppedQuanta, backlogLimit } = this.#relay;
    const dropped = droppedQuanta - this.#lastDropped;
    this.#lastDropped = droppedQuanta;
    if (dropped > 0) this.#lastDropAt = now;
    const next = nextVideoHold(backlogLimit, dropped, now - this.#lastDropAt);
    if (next === backlogLimit) return null;
    this.#relay.backlogLimit = next;
    if (dropped === 0) this.#lastDropAt = now; // each step down takes another calm period
    const why = dropped > 0 ? `${dropped} dropped in the last tick` : 'calm';
    return `video hold ${backlogLimit} → ${next} frames (${why})`;
  }
}

export function nextVideoHold(current: number, dropped: number, msSinceLastDrop: number): number {
  if (dropped > 0) return Math.min(MAX_FRAMES, current * 2);
  return msSinceLastDrop >= CALM_MS ? Math.max(VIDEO_HOLD_MIN_FRAMES, current - 3) : current;
}
