/** Finds what runs for nobody: encoders, raw sessions, tiles and scans. */
import type { Home } from '../home/home.js';

const SEC = 1000;
/** 30 s for a quick return, after at most 25 s for a start. */
const UNUSED_MS = 60 * SEC;
const LONGEST_SCAN_MS = 400 * SEC;

export class Unused {
  readonly #home: Home;
  readonly #complain: (what: string, detail: string) => void;
  /** Until when somebody has wanted each channel, as far as the agent can know. */
  readonly #wanted = new Map<string, number>();
  readonly #known = new WeakSet<object>();
  /** Since when each tuner has been used for nobody. */
  #since = new Map<string, number>();

  constructor(home: Home, complain: (what: string, detail: string) => void) {
    this.#home = home;
    this.#complain = complain;
  }

  want(channel: string, untilMs = this.#home.clock.now): void {
    this.#wanted.set(channel, Math.max(untilMs, this.#wanted.get(channel) ?? 0));
  }

  /** Called every second. */
  look(): void {
    this.#checkEncoders();
    this.#checkUses();
  }

  /** Everybody has left some time ago. */
  lookAtEnd(): void {
    const { agent, box, encoders, network } = this.#home;
    const scans = agent?.tunerUses('background').length ?? 0;
    if (box.streams > scans) this.#complain('tuner held for ever', `${box.streams} streams`);
    const uses = agent?.tunerUses('live', 'raw', 'recording', 'multiview') ?? [];
    if (uses.length > 0) this.#complain('use for ever', uses.map(({ user }) => user.label).join());
    if (encoders.length > 0) this.#complain('ffmpeg for ever', '');
    if (network.downloads > scans) this.#complain('download for ever', '');
    if (agent?.getSignalScanStatus().state === 'running') this.#complain('scan for ever', '');
  }

  #isUnwanted(channel: string): boolean {
    return this.#home.clock.now - (this.#wanted.get(channel) ?? 0) > UNUSED_MS;
  }

  #checkEncoders(): void {
    const { encoders, agent, isAsleep } = this.#home;
    for (const encoder of encoders) {
      const { channel, connection, isFrozen } = encoder;
      const isNew = !this.#known.has(encoder);
      this.#known.add(encoder);
      const canKnow = agent !== null && !isAsleep && connection !== null && !isFrozen;
      if (isNew || !canKnow) this.want(channel);
      else if (this.#isUnwanted(channel)) {
        this.#complain('unused tuner', channel);
        this.want(channel);
      }
    }
  }

  #checkUses(): void {
    const { agent, clock, isAsleep } = this.#home;
    const since = new Map<string, number>();
    const uses = agent === null || isAsleep ? [] : agent.tunerUses('raw', 'multiview', 'background', 'live');
    for (const { user, state } of uses) {
      const key = `${user.label} ${state}`;
      const isScan = user.purpose === 'background';
      const isWanted = !isScan && !this.#isUnwanted(user.channel);
      const sinceMs = isWanted ? clock.now : (this.#since.get(key) ?? clock.now);
      since.set(key, sinceMs);
      if (clock.now - sinceMs > (isScan ? LONGEST_SCAN_MS : UNUSED_MS))
        this.#complain(`use for nobody: ${user.purpose}`, key);
    }
    this.#since = since;
  }
}
