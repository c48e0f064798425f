/** A player that shows several channels in one picture. */
import type { Home } from '../home/home.js';
import { sendRequest } from './request.js';
import type { Leaving } from './viewer.js';

const LAYOUTS = ['', '1up', '2sym', '3up', '4sym'];
const RETRY_MS = 10_000;
const POLL_MS = 5000;

export class Wall {
  channels: string[] = [];
  /** When it was last refused or not there. */
  darkMs = 0;
  isOn = false;
  hasVanished = false;
  onTold = (_status: number, _reason: string) => {};
  readonly #home: Home;
  #askAtMs = Number.POSITIVE_INFINITY;
  #pollAtMs = 0;

  constructor(home: Home) {
    this.#home = home;
  }

  start(channels: string[]): void {
    this.hasVanished = false;
    this.channels = [...channels];
    this.isOn = false;
    this.darkMs = this.#home.clock.now;
    this.#ask();
  }

  assign(slot: number, channel: string): void {
    if (!this.isOn || slot >= this.channels.length) return;
    const { channels } = this;
    this.darkMs = this.#home.clock.now;
    this.#send(`/composite/assign?slot=${slot}&channel=${channel}`, (status, body) => {
      this.#home.tell(`WALL assign got ${status} ${status === 200 ? '' : body}`);
      if (status === 200 && this.channels === channels) {
        this.channels.splice(slot, 1, channel);
        this.darkMs = this.#home.clock.now;
      }
    });
  }

  /** Adds or removes tiles. */
  layout(channels: string[]): void {
    if (!this.isOn) return;
    const before = this.channels;
    this.darkMs = this.#home.clock.now;
    this.#send(
      `/composite/layout?layout=${LAYOUTS[channels.length]}&channels=${channels.join()}`,
      (status, body) => {
        this.#home.tell(`WALL layout got ${status} ${status === 200 ? '' : body}`);
        if (status !== 200 || this.channels !== before) return;
        this.channels.splice(0, 9, ...channels);
        this.darkMs = this.#home.clock.now;
      },
    );
  }

  /** Leaves after this time, unless the player shows a new wall by then. */
  leaveAfter(ms: number, leaving: Leaving): void {
    const { channels } = this;
    this.#home.clock.after(ms, () => this.channels === channels && this.leave(leaving));
  }

  leave(leaving: Leaving): void {
    // A computer that sleeps does not hear that the player stops.
    if (this.channels.length > 0) this.hasVanished = leaving === 'vanish' || !this.#send('/composite/stop');
    this.channels = [];
    this.isOn = false;
    this.#askAtMs = Number.POSITIVE_INFINITY;
  }

  tick(): void {
    const { clock, agent, isAsleep } = this.#home;
    if (this.channels.length === 0) return;
    if (agent === null || isAsleep) {
      this.isOn = false;
      this.#askAtMs = clock.now + RETRY_MS;
    } else if (clock.now >= this.#askAtMs) this.#ask();
    else if (this.isOn && clock.now >= this.#pollAtMs) this.#poll();
  }

  #ask(): void {
    const { clock } = this.#home;
    const { channels } = this;
    this.#askAtMs = Number.POSITIVE_INFINITY;
    const isSent = this.#send(
      `/composite/start?layout=${LAYOUTS[channels.length]}&channels=${channels.join()}`,
      (status, body) => {
        if (this.channels !== channels) return;
        this.#home.tell(`WALL start got ${status} ${status === 200 ? '' : body}`);
        this.isOn = status === 200;
        this.#pollAtMs = clock.now + POLL_MS;
        if (this.isOn) return;
        this.#askAtMs = clock.now + RETRY_MS;
        this.onTold(status, JSON.parse(body).error);
      },
    );
    if (!isSent) this.#askAtMs = clock.now + RETRY_MS;
  }

  #poll(): void {
    const { clock } = this.#home;
    this.#pollAtMs = clock.now + POLL_MS;
    this.#send('/composite/status', (status, body) => {
      if (!this.isOn || (status === 200 && JSON.parse(body).active)) return;
      this.isOn = false;
      this.darkMs = clock.now;
      this.#askAtMs = clock.now + RETRY_MS;
    });
  }

  #send(url: string, onEnd: (status: number, body: string) => void = () => {}): boolean {
    const { agent, isAsleep } = this.#home;
    if (agent === null || isAsleep) return false;
    sendRequest(agent, { path: 'lan', number: 99 }, url, onEnd);
    return true;
  }
}
