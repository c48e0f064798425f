/** The tuner box of a simulated home. */
import type { Clock } from './clock.js';

export interface Connection {
  index: number;
  fromMs: number;
  /** Infinity until it is closed. */
  toMs: number;
  close(): void;
}

interface Tuner {
  user: object | null;
  channel: string;
  /** The last changes, newest first: the status page is a second late. */
  changes: { atMs: number; isBusy: boolean }[];
}

const FREED_AFTER_MS = 300;
const STATUS_LAG_MS = 1000;

export class Box {
  isOn = true;
  /** True while it streams, but does not answer questions. */
  isMute = false;
  /** The channels without reception. */
  readonly silent = new Set<string>();
  /** The channels that the box refuses although a tuner is free, as it does when it finds no signal. */
  readonly refused = new Set<string>();
  readonly #tuners: Tuner[];
  readonly #clock: Clock;
  readonly #cuts = new Map<object, () => void>();

  constructor(clock: Clock, count: number) {
    this.#clock = clock;
    this.#tuners = Array.from({ length: count }, () => ({ user: null, channel: '', changes: [] }));
  }

  /** `onCut` is called when the box ends the connection. */
  open(url: string, onCut: () => void): Connection | 'busy' | 'off' {
    if (!this.isOn) return 'off';
    const named = /\/tuner(\d+)\//.exec(url)?.[1];
    const channel = /\/v([\d.]+)$/.exec(url)?.[1] ?? '';
    const isAble = (at: number) => !channel.startsWith('10') || at < 2;
    const index = named
      ? Number(named)
      : this.#tuners.findIndex(({ user }, at) => user === null && isAble(at));
    const tuner = this.#tuners[index];
    if (tuner === undefined || tuner.user !== null || !isAble(index)) return 'busy';
    tuner.channel = channel;
    const user = {};
    this.#cuts.set(user, onCut);
    this.#set(tuner, user);
    const connection: Connection = {
      index,
      fromMs: this.#clock.now,
      toMs: Number.POSITIVE_INFINITY,
      close: () => {
        if (!this.#cuts.delete(user)) return;
        connection.toMs = this.#clock.now;
        this.#clock.after(FREED_AFTER_MS, () => tuner.user === user && this.#set(tuner, null));
      },
    };
    return connection;
  }

  powerOff(): void {
    this.isOn = false;
    for (const cut of [...this.#cuts.values()]) cut();
    for (const tuner of this.#tuners) this.#set(tuner, null);
  }

  /** What each tuner receives; null when it is free. */
  get channels(): (string | null)[] {
    return this.#tuners.map(({ user, channel }) => user && channel);
  }

  /** The number of streams that are being received. The box frees a tuner a moment after its stream has ended. */
  get streams(): number {
    return this.#cuts.size;
  }

  free(): number {
    return this.#tuners.filter(({ user }) => user === null).length;
  }

  /** The page `status.json`. */
  status(): object[] {
    const shownMs = this.#clock.now - STATUS_LAG_MS;
    return this.#tuners.map(({ changes, channel }, index) => {
      const isBusy = changes.find(({ atMs }) => atMs <= shownMs)?.isBusy;
      return {
        Resource: `tuner${index}`,
        ...(isBusy && {
          VctNumber: channel || '1.1',
          TargetIP: '10.0.0.9',
          Frequency: 500e6 + 6e6 * (Number.parseInt(channel, 10) || 1),
        }),
      };
    });
  }

  #set(tuner: Tuner, user: object | null): void {
    tuner.user = user;
    tuner.changes = [{ atMs: this.#clock.now, isBusy: user !== null }, ...tuner.changes.slice(0, 9)];
  }
}
