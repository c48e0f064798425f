/** Knows who needs the tuners of a home, as far as the agent can know. */
import type { Home, Obstacle } from '../home/home.js';
import type { Viewer } from './viewer.js';
import type { Wall } from './wall.js';

/** How long a tuner stays taken after its user has vanished, after a recording or a tile, and after another program. */
const VANISHED_MS = 35_000;
const AFTER_USE_MS = 10_000;
const AFTER_NEIGHBOUR_MS = 2000;

export class Demand {
  /** Until when a channel that somebody has left without a word still counts as watched. */
  readonly vanished = new Map<string, number>();
  readonly #home: Home;
  readonly #viewers: readonly Viewer[];
  readonly #wall: Wall;
  readonly #recordings = new LateList();
  readonly #tiles = new LateList();

  constructor(home: Home, viewers: readonly Viewer[], wall: Wall) {
    this.#home = home;
    this.#viewers = viewers;
    this.#wall = wall;
  }

  noteVanished(channel: string): void {
    this.vanished.set(channel, this.#home.clock.now + VANISHED_MS);
  }

  /** Returns the streams that need a tuner, without that of the viewer. Raw sessions are called "raw 5.1". */
  streams(except?: Viewer): Set<string> {
    const { agent, clock } = this.#home;
    const needed = new Set(
      [...this.vanished].flatMap(([one, untilMs]) => (untilMs > clock.now ? [one] : [])),
    );
    for (const viewer of this.#viewers) if (viewer.channel !== null) needed.add(nameOf(viewer));
    if (except) needed.delete(nameOf(except));
    // An encoded stream that reads the channel's raw session has no tuner of its own.
    const live = agent?.tunerUses('live').map(({ user }) => user.channel) ?? [];
    for (const one of [...needed]) if (needed.has(`raw ${one}`) && !live.includes(one)) needed.delete(one);
    return needed;
  }

  recordings(): number {
    const { agent, captures, clock } = this.#home;
    const channels = agent?.tunerUses('recording').map(({ user }) => user.channel) ?? [];
    const running = captures.map(() => '');
    return this.#recordings.update(running.length > channels.length ? running : channels, clock.now).length;
  }

  /** Returns the channels of the tiles. One that has failed goes on counting as a user of its tuner. */
  tiles(): readonly string[] {
    const { agent, clock } = this.#home;
    const isThere = this.#wall.channels.length > 0 || this.#wall.hasVanished;
    const slots = (isThere && agent?.getCompositeStatus().slots) || [];
    return this.#tiles.update(
      slots.flatMap(({ channel }) => channel ?? []),
      clock.now,
    );
  }

  /** Returns the other programs that use a tuner, or have until a moment ago. */
  neighbours(): Obstacle[] {
    const { clock, obstacles } = this.#home;
    return obstacles.filter(
      ({ what, toMs }) => what === 'neighbour' && toMs + AFTER_NEIGHBOUR_MS > clock.now,
    );
  }
}

/** A list that becomes shorter only after a while, because tuners stay in use for so long. */
class LateList {
  #items: readonly string[] = [];
  #untilMs = 0;

  update(items: readonly string[], now: number): readonly string[] {
    if (items.length >= this.#items.length || now > this.#untilMs) {
      this.#items = items;
      this.#untilMs = now + AFTER_USE_MS;
    } else this.#items = [...items, ...this.#items.slice(items.length)];
    return this.#items;
  }
}

function nameOf({ isRaw, channel }: Viewer): string {
  return isRaw ? `raw ${channel}` : (channel ?? '');
}
