/** Checks the running tiles: keeps them in step, replaces feeders that deliver nothing, and logs every change. */
import type { CompositeSession } from './session.js';
import type { Slot } from './slot.js';
import type { SlotHealth } from './slotHealth.js';
import { getCompositeStatus } from './status.js';

const FEEDER_STALL_RESTART_AFTER_MS = 20_000;
/** Tiles start at slightly different times. A surplus up to this one does no harm. */
const MAX_SURPLUS_SEC = 0.5;

export class HealthTick {
  readonly #session: CompositeSession;
  readonly #stalledSince = new WeakMap<Slot, number>();
  readonly #loggedHealth = new WeakMap<Slot, SlotHealth['state']>();
  #loggedStruggling = false;
  #loggedError: string | null = null;

  constructor(session: CompositeSession) {
    this.#session = session;
  }

  run(now = Date.now()): void {
    const { slots, speed } = this.#session;
    for (const slot of slots) {
      this.#checkSlot(slot, now);
      slot.adaptVideoHold(now);
      slot.keepInStep();
    }
    levelTiles(slots);
    const total = (count: (slot: Slot) => number) => slots.reduce((sum, slot) => sum + count(slot), 0);
    speed.recordFrames(
      now,
      total(({ video }) => video.sentQuanta),
      total(({ video }) => video.droppedQuanta),
    );
    this.#logSession(now);
  }

  #checkSlot(slot: Slot, now: number): void {
    const { state, reason } = slot.health(now);
    if (state !== this.#loggedHealth.get(slot)) {
      this.#loggedHealth.set(slot, state);
      if (state === 'ok') console.log(`${slot.tag} healthy — producing`);
      if (state === 'stalled' || state === 'failed')
        console.error(`${slot.tag} UNHEALTHY (${state}) — ${reason}`);
    }
    const since = this.#stalledSince.get(slot);
    if (state !== 'stalled') {
      this.#stalledSince.delete(slot);
    } else if (since === undefined) {
      this.#stalledSince.set(slot, now);
    } else if (now - since > FEEDER_STALL_RESTART_AFTER_MS) {
      this.#stalledSince.delete(slot);
      slot.restartForStall(reason ?? 'stalled');
    }
  }

  #logSession(now: number): void {
    const { error, performance } = getCompositeStatus(now);
    const { struggling } = performance;
    if (struggling !== this.#loggedStruggling) {
      this.#loggedStruggling = struggling;
      const speed = performance.speed === null ? 'unknown' : `${performance.speed}x`;
      const drops =
        performance.dropRate === null ? 'unknown' : `${(performance.dropRate * 100).toFixed(1)} %`;
      if (struggling)
        console.warn(
          `[compositor] this computer is not keeping up: encoding at ${speed}, ${drops} of tile frames dropped over the last 20 s`,
        );
      else console.log(`[compositor] keeping up again (${speed}, ${drops} dropped)`);
    }
    if (error !== this.#loggedError) {
      this.#loggedError = error;
      if (error === null) console.log('[compositor] session healthy');
      else console.error(`[compositor] session UNHEALTHY — ${error}`);
    }
  }
}

/**
 * Takes back what a tile was given beyond the others. The composite reads all tiles at the same speed, so such a surplus
 * would never become smaller, and the tile would drop frames forever.
 */
function levelTiles(slots: readonly Slot[]): void {
  const read = slots.filter(({ gateOpen, video }) => gateOpen && video.hasConsumer());
  const least = Math.min(...read.map(({ video }) => video.givenSec()));
  for (const { video, audio } of read) {
    const surplus = video.givenSec() - least;
    if (surplus <= MAX_SURPLUS_SEC) continue;
    video.leaveOut(surplus);
    audio.leaveOut(surplus);
  }
}
