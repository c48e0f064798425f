/** Watches the player that shows several channels: a reason that isn't true, a black tile, tiles that nobody watches. */
import type { Home } from '../home/home.js';
import { NEW_CHANNEL } from '../home/home.js';
import type { Demand } from './demand.js';
import type { Wall } from './wall.js';

/** The agent searches for the box then. That a picture follows is checked on the screen. */
export const UNKNOWN_BOX = /No HDHomeRun device/;
const SEC = 1000;
/** After any trouble, a tile may have given up, and then it stays black. */
const RECOVERY_MS = 75 * SEC;
const START_MS = 30 * SEC;
/** How long tiles may go on after a player has stopped them, and after one that has vanished. */
const STOPPED_MS = 6 * SEC;
const VANISHED_MS = 35 * SEC;

export class WallJudge {
  readonly #home: Home;
  readonly #wall: Wall;
  readonly #demand: Demand;
  readonly #complain: (what: string, detail: string) => void;
  /** When the wall last had too few tuners. */
  #blockedMs = 0;
  /** When the number of tiles was last what the player wants. */
  #fittingMs = 0;
  /** The last change of the wall, and whether something has disturbed its tiles since then. */
  #changedMs = 0;
  #isDisturbed = false;

  constructor(home: Home, wall: Wall, demand: Demand, complain: (what: string, detail: string) => void) {
    this.#home = home;
    this.#wall = wall;
    this.#demand = demand;
    this.#complain = complain;
    wall.onTold = (status, reason) => this.#checkReason(status, reason);
  }

  /** Called every second. */
  look(): void {
    this.#checkCount();
    this.#checkTiles();
  }

  #checkReason(status: number, reason: string): void {
    const { clock, tuners } = this.#home;
    const { channels } = this.#wall;
    const detail = `wall ${channels}: ${status} ${reason}`;
    if (this.#isTrouble() || UNKNOWN_BOX.test(reason)) return;
    const [, needed, free] = /needs (\d) tuners but only (\d) are free/.exec(reason) ?? [];
    const isFree = tuners - this.#othersNeed();
    if (free === undefined) {
      if (!channels.includes(NEW_CHANNEL)) this.#complain('false reason for the wall', detail);
    } else if (channels.length <= isFree) this.#complain('false busy for the wall', detail);
    else if (Number(free) < isFree) this.#complain('false count for the wall', `${detail}, really ${isFree}`);
    else if (Number(needed) <= Number(free)) this.#complain('silly count', detail);
    this.#blockedMs = clock.now;
  }

  #checkCount(): void {
    const { agent, clock, isAsleep } = this.#home;
    const { channels, isOn, hasVanished, darkMs } = this.#wall;
    const held = agent === null || isAsleep ? 0 : agent.tunerUses('multiview').length;
    const expected = isOn ? channels.length : 0;
    const isStarting = channels.length > 0 && !isOn;
    if (held <= expected || isStarting) this.#fittingMs = clock.now;
    else if (clock.now - Math.max(this.#fittingMs, darkMs) > (hasVanished ? VANISHED_MS : STOPPED_MS)) {
      this.#complain('tiles for nobody', `${held} instead of ${expected}`);
      this.#fittingMs = clock.now;
    }
  }

  /** A tile must have a picture some time after the start. */
  #checkTiles(): void {
    const { agent, clock, tuners } = this.#home;
    const { channels, isOn, darkMs } = this.#wall;
    // A tile that has failed stays black until somebody gives it a channel.
    if (darkMs !== this.#changedMs) this.#isDisturbed = false;
    this.#changedMs = darkMs;
    this.#isDisturbed ||= this.#othersNeed() + channels.length > tuners || this.#isTrouble();
    if (this.#isDisturbed) this.#blockedMs = clock.now;
    if (agent === null || !isOn || clock.now - Math.max(darkMs, this.#blockedMs) < START_MS) return;
    for (const { channel, health, reason } of agent.getCompositeStatus().slots)
      if (channel !== NEW_CHANNEL && health !== 'ok')
        this.#complain('black tile', `${channel} ${health} ${reason}`);
  }

  #othersNeed(): number {
    return this.#demand.streams().size + this.#demand.neighbours().length + this.#demand.recordings();
  }

  #isTrouble(): boolean {
    const { clock, obstacles } = this.#home;
    return obstacles.some(
      ({ what, toMs, channel }) =>
        !['cancel', 'neighbour'].includes(what) &&
        clock.now < toMs + RECOVERY_MS &&
        (channel === undefined || this.#wall.channels.includes(channel)),
    );
  }
}
