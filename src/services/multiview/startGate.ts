/**
 * Waits until a new composite has opened all its inputs, and then brings the video and audio of every tile in step. The
 * composite opens one input after the other, so each of them begins at another time.
 */
import type { Slot } from './slot.js';

/** An input that never opens must not delay the others forever. */
const GATE_TIMEOUT_MS = 5000;

export class StartGate {
  readonly #slots: readonly Slot[];
  readonly #seen = new Set<string>();
  #timer: NodeJS.Timeout | undefined;

  constructor(slots: readonly Slot[]) {
    this.#slots = slots;
  }

  /** Called before a composite starts. */
  arm(): void {
    this.#seen.clear();
    for (const slot of this.#slots) slot.gateOpen = false;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#open('timeout'), GATE_TIMEOUT_MS).unref();
  }

  /** The composite has opened this input. */
  note(endpoint: string): void {
    this.#seen.add(endpoint);
    if (this.#seen.size === this.#expected) this.#open('all endpoints attached');
  }

  close(): void {
    clearTimeout(this.#timer);
  }

  /** Every tile has one input for video and one for audio. */
  get #expected(): number {
    return this.#slots.length * 2;
  }

  #open(reason: string): void {
    clearTimeout(this.#timer);
    if (this.#slots.every(({ gateOpen }) => gateOpen)) return;
    const added = this.#slots.map((slot) => {
      slot.gateOpen = true;
      const { video, audio } = slot.keepInStep();
      return `s${slot.index} v+${video.toFixed(3)}s a+${audio.toFixed(3)}s`;
    });
    const opened = `${this.#seen.size}/${this.#expected} endpoints`;
    console.log(`[compositor] start alignment (${reason}, ${opened}): ${added.join(' ')}`);
  }
}
