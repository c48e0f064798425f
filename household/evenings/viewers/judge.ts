/**
 * Watches the viewers' screens, and says what they would complain about: a dark screen, a reason that isn't true, a tuner
 * that is kept for nobody.
 */
import type { Fault } from '../evening.js';
import type { Home, Obstacle } from '../home/home.js';
import { NEW_CHANNEL } from '../home/home.js';
import type { Leaving, Viewer } from './viewer.js';

const SEC = 1000;
/**
 * A start takes 8 s away from home. Before it, a refused player waits 4 s until it asks again, and the agent may need 3 s to
 * find out whether the viewer's old channel is still watched, and 1 s to stop that channel's encoder.
 */
const PATIENCE_MS = 16 * SEC;
/** A player that was refused because of ATSC 3.0 waits 10 s. */
const NEW_PATIENCE_MS = PATIENCE_MS + 7 * SEC;
/** A channel that has failed three times is refused for a minute. */
const RECOVERY_MS = 75 * SEC;
const CRASH_RECOVERY_MS = 10 * SEC;
/** How long a tuner stays taken after a viewer has vanished, a recording has ended, or another program has left it. */
const VANISHED_MS = 35 * SEC;
const AFTER_RECORDING_MS = 10 * SEC;
const AFTER_NEIGHBOUR_MS = 2 * SEC;
/** A player may load the newest picture this long after it was broadcast. */
const BEHIND_MS = 2 * SEC;
/** 30 s for a quick return, after at most 25 s for a start. */
const UNUSED_MS = 60 * SEC;
const PREWARM_MS = 100 * SEC;
/** The agent searches for the box then. That a picture follows is checked on the screen. */
const UNKNOWN_BOX = /No HDHomeRun device/;
const BUSY_REASON = /tuners in use|tuners are busy|capable tuner/i;
const LIMIT_REASON = 'already sending';
/** After so long without a request, a stream no longer counts towards the limit. A computer that wakes up notices it late. */
const SESSION_MS = 90 * SEC;
const AFTER_SLEEP_MS = 20 * SEC;
/** How long a player waits after it was refused because of the limit. */
const LIMIT_RETRY_MS = 16 * SEC;
/** The tuners that receive `NEW_CHANNEL`. */
const NEW_TUNERS = 2;

export class Judge {
  readonly faults: Fault[] = [];
  readonly #home: Home;
  readonly #viewers: readonly Viewer[];
  /** Until when a channel that somebody has left without a word still counts as watched. */
  readonly #vanished = new Map<string, number>();
  /** Until when somebody has wanted each channel, as far as the agent can know. */
  readonly #wanted = new Map<string, number>();
  /** When somebody last saw a new picture of each channel. */
  readonly #shown = new Map<string, number>();
  readonly #known = new WeakSet<object>();
  #recordings = 0;
  #recordingsUntilMs = 0;

  constructor(home: Home, viewers: readonly Viewer[]) {
    this.#home = home;
    this.#viewers = viewers;
    for (const viewer of viewers)
      viewer.onTold = (status, reason) => this.#checkReason(viewer, status, reason);
  }

  noteLeaving({ channel }: Viewer, leaving: Leaving): void {
    if (channel === null) return;
    const { now } = this.#home.clock;
    this.#want(channel, now);
    if (leaving === 'vanish' || leaving === 'late') this.#vanished.set(channel, now + VANISHED_MS);
  }

  notePrewarm(channel: string): void {
    const { now } = this.#home.clock;
    this.#vanished.set(channel, now + VANISHED_MS); // it may prolong a stream that somebody has just left
    this.#want(channel, now + PREWARM_MS);
  }

  noteBreakWatch(channel: string, lastsMs: number): void {
    this.#want(channel, this.#home.clock.now + lastsMs);
  }

  /** Called every second. */
  look(): void {
    const { now } = this.#home.clock;
    for (const viewer of this.#viewers) {
      const { channel } = viewer;
      if (channel === null) continue;
      this.#want(channel, now);
      if (viewer.hasPicture)
        this.#shown.set(channel, Math.max(viewer.brightMs, this.#shown.get(channel) ?? 0));
      this.#excuse(viewer, channel);
      if (!viewer.isPaused) this.#checkScreen(viewer, channel);
    }
    this.#checkUnused();
  }

  /** All trouble is over by then, and there is a tuner for everybody who watches. */
  lookAtFinale(): void {
    for (const { name, channel, hasPicture } of this.#viewers)
      if (channel !== null && !hasPicture) this.#complain('dark finale', `${name} on ${channel}`);
  }

  /** Everybody has left some time ago. */
  lookAtEnd(): void {
    const { agent, box, tuners, encoders } = this.#home;
    if (box.free() < tuners) this.#complain('tuner held for ever', `${box.free()} free`);
    const uses = agent?.tunerUses('live', 'raw', 'recording', 'multiview', 'background') ?? [];
    if (uses.length > 0) this.#complain('use for ever', uses.map(({ user }) => user.label).join());
    if (encoders.length > 0) this.#complain('ffmpeg for ever', '');
  }

  #checkScreen(viewer: Viewer, channel: string): void {
    const { now } = this.#home.clock;
    // Only a recording may take the picture from somebody who has one, and another program that comes in the moment in which
    // the tuner is free, because the channel's encoder is being replaced.
    const mayLose =
      this.#recordings > 0 || this.#neighbours().some(({ fromMs }) => fromMs > viewer.brightMs - BEHIND_MS);
    if (viewer.blockedMs === now && (!viewer.hasPicture || mayLose))
      viewer.excusedMs = Math.max(now, viewer.excusedMs);
    const patienceMs = channel === NEW_CHANNEL ? NEW_PATIENCE_MS : PATIENCE_MS;
    if (now - Math.max(viewer.brightMs, viewer.excusedMs) > patienceMs) {
      this.#complain(
        viewer.hasPicture ? 'lost picture' : 'no picture',
        `${viewer.name} on ${channel}`,
        viewer,
      );
      viewer.excusedMs = now + 60 * SEC;
    }
    if (now - viewer.brightMs > PATIENCE_MS) viewer.hasPicture = false;
  }

  #checkReason(viewer: Viewer, status: number, reason: string): void {
    const { channel, name } = viewer;
    const { agent, box, clock, tuners } = this.#home;
    if (channel === null) return;
    this.#excuse(viewer, channel);
    const detail = `${name} on ${channel}: ${status} ${reason}`;
    if (reason.includes(LIMIT_REASON)) this.#checkLimit(viewer, detail);
    else if (BUSY_REASON.test(reason)) {
      // A recording that is about to connect has its tuner already.
      const isFree = box.free() > 0 && agent !== null && agent.tunersInUse() < tuners;
      if (/in use/.test(reason) && channel === NEW_CHANNEL && isFree && status === 502)
        this.#complain('free, but in use', detail);
      if (clock.now - Math.max(viewer.blockedMs, viewer.excusedMs) > 5 * SEC)
        this.#complain('false busy', detail, viewer);
    } else if (viewer.excusedMs < clock.now && !UNKNOWN_BOX.test(reason))
      this.#complain('false reason', detail, viewer);
  }

  /** Two others must be watching away from home, or must have left without a word. */
  #checkLimit(viewer: Viewer, detail: string): void {
    const { clock, obstacles } = this.#home;
    const { now } = clock;
    const isAwakeAgain = obstacles.some(({ what, toMs }) => what === 'asleep' && now < toMs + AFTER_SLEEP_MS);
    const others = this.#viewers.filter((one) => one !== viewer && one.path !== 'lan');
    const channels = new Set(others.flatMap(({ channel }) => channel ?? []));
    for (const [channel, untilMs] of this.#vanished) if (untilMs + SESSION_MS > now) channels.add(channel);
    if (channels.size < 2 && !isAwakeAgain) this.#complain('false limit', detail, viewer);
    viewer.excusedMs = now + LIMIT_RETRY_MS;
  }

  /** Notes whether a trouble explains a dark screen, and whether others need all tuners. */
  #excuse(viewer: Viewer, channel: string): void {
    const { clock, obstacles, box, tuners } = this.#home;
    const { now } = clock;
    this.#countRecordings();
    const recoveryMs = (one: Obstacle) =>
      one.what === 'crash' && !this.#isFurtherFailure(one, channel) ? CRASH_RECOVERY_MS : RECOVERY_MS;
    const isInTheWay = obstacles.some(
      (one) =>
        !['neighbour', 'cancel'].includes(one.what) &&
        (one.what !== 'mute' || this.#isUnknownBox(one)) &&
        one.fromMs <= now &&
        now < one.toMs + recoveryMs(one) &&
        (one.channel ?? channel) === channel,
    );
    if (isInTheWay) viewer.excusedMs = Math.max(now, viewer.excusedMs);
    const needed = new Set([...this.#vanished].flatMap(([one, untilMs]) => (untilMs > now ? [one] : [])));
    for (const other of this.#viewers)
      if (other !== viewer && other.channel !== null) needed.add(other.channel);
    needed.delete(channel);
    const isTaken = (one: string | null) =>
      one !== null && (one === '' || needed.has(one) || this.#recordings > 0);
    const hasNoNewTuner = channel === NEW_CHANNEL && box.channels.slice(0, NEW_TUNERS).every(isTaken);
    if (needed.size + this.#neighbours().length + this.#recordings >= tuners || hasNoNewTuner)
      viewer.blockedMs = now;
  }

  /** Other programs that use a tuner, or have until a moment ago. */
  #neighbours(): Obstacle[] {
    const { clock, obstacles } = this.#home;
    return obstacles.filter(
      ({ what, toMs }) => what === 'neighbour' && toMs + AFTER_NEIGHBOUR_MS > clock.now,
    );
  }

  /**
   * A channel that has failed three times is refused for another minute if its next start fails too. So a crash costs more
   * while nobody has seen the channel since its last trouble.
   */
  #isFurtherFailure({ fromMs }: Obstacle, channel: string): boolean {
    const shownMs = this.#shown.get(channel) ?? 0;
    return this.#home.obstacles.some(
      (one) =>
        ['noSignal', 'refuse', 'boxOff', 'pullDrive', 'fillDrive'].includes(one.what) &&
        (one.channel ?? channel) === channel &&
        shownMs <= one.toMs &&
        one.toMs <= fromMs &&
        fromMs < one.toMs + RECOVERY_MS,
    );
  }

  /** If the agent starts while the box is off or answers no questions, it does not know the box until the box answers. */
  #isUnknownBox({ fromMs, toMs }: Obstacle): boolean {
    return this.#home.obstacles.some(
      (one) =>
        (one.what === 'agent off' && one.toMs > fromMs && one.fromMs < toMs) ||
        (one.what === 'boxOff' &&
          one.toMs <= fromMs &&
          fromMs < one.toMs + RECOVERY_MS &&
          this.#isUnknownBox(one)),
    );
  }

  /** The tuner of a recording stays in use for a while, so the number falls late. */
  #countRecordings(): void {
    const { clock, captures, agent } = this.#home;
    const count = Math.max(captures.length, agent?.tunerUses('recording').length ?? 0);
    if (count < this.#recordings && clock.now <= this.#recordingsUntilMs) return;
    this.#recordings = count;
    this.#recordingsUntilMs = clock.now + AFTER_RECORDING_MS;
  }

  #checkUnused(): void {
    const { clock, encoders, agent, isAsleep } = this.#home;
    for (const encoder of encoders) {
      const { channel, connection } = encoder;
      const isNew = !this.#known.has(encoder);
      this.#known.add(encoder);
      const canKnow = agent !== null && !isAsleep && connection !== null;
      if (isNew || !canKnow) this.#want(channel, clock.now);
      else if (clock.now - (this.#wanted.get(channel) ?? 0) > UNUSED_MS) {
        this.#complain('unused tuner', channel);
        this.#want(channel, clock.now);
      }
    }
  }

  #want(channel: string, untilMs: number): void {
    this.#wanted.set(channel, Math.max(untilMs, this.#wanted.get(channel) ?? 0));
  }

  /** Faults over the relay have names of their own, because the agent can't tell the viewers there apart. */
  #complain(kind: string, detail: string, viewer?: Viewer): void {
    const what = viewer?.path === 'relay' ? `${kind} over the relay` : kind;
    if (this.faults.some((fault) => fault.what === what)) return;
    const time = new Date(this.#home.clock.now).toISOString().slice(11, 19);
    this.#home.tell(`FAULT ${what}: ${detail}`);
    this.faults.push({ what, detail: `${time} ${detail}` });
  }
}
