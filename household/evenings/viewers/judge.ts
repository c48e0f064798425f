/**
 * Watches the viewers' screens, and says what they would complain about: a dark screen, a reason that isn't true, a tuner
 * that is kept for nobody.
 */
import type { Fault } from '../evening.js';
import type { Home, Obstacle } from '../home/home.js';
import { NEW_CHANNEL } from '../home/home.js';
import type { Leaving, Viewer } from './viewer.js';
import type { Wall } from './wall.js';

const SEC = 1000;
/**
 * A start takes 8 s away from home. Before it, a refused player waits 4 s until it asks again, and the agent may need 3 s to
 * find out whether the viewer's old channel is still watched, and 1 s to stop that channel's encoder.
 */
const PATIENCE_MS = 16 * SEC;
/** A player that was refused because of ATSC 3.0 waits 10 s. */
const NEW_PATIENCE_MS = PATIENCE_MS + 7 * SEC;
/** How much longer somebody may wait for a slow drive. After 20 s, the agent writes to another one. */
const DRIVE_MS = 50 * SEC;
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
const BUSY_REASON = /tuners in use|tuners are busy|capable tuner|could not start this channel/i;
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

  readonly #wall: Wall;
  /** When the wall had too few tuners. */
  #wallBlockedMs = 0;

  constructor(home: Home, viewers: readonly Viewer[], wall: Wall) {
    this.#home = home;
    this.#viewers = viewers;
    this.#wall = wall;
    wall.onTold = (status, reason) => this.#checkWallReason(status, reason);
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
    for (const channel of this.#wall.channels) this.#want(channel, now);
    this.#checkWall();
    this.#checkUnused();
    this.#checkUses();
  }

  /** All trouble is over by then, and there is a tuner for everybody who watches. */
  lookAtFinale(): void {
    for (const { name, channel, hasPicture } of this.#viewers)
      if (channel !== null && !hasPicture) this.#complain('dark finale', `${name} on ${channel}`);
  }

  /** Everybody has left some time ago. */
  lookAtEnd(): void {
    const { agent, box, tuners, encoders } = this.#home;
    const scans = agent?.tunerUses('background').length ?? 0;
    if (box.free() + scans < tuners) this.#complain('tuner held for ever', `${box.free()} free`);
    const uses = agent?.tunerUses('live', 'raw', 'recording', 'multiview') ?? [];
    if (uses.length > 0) this.#complain('use for ever', uses.map(({ user }) => user.label).join());
    if (encoders.length > 0) this.#complain('ffmpeg for ever', '');
    if (this.#home.network.downloads > scans) this.#complain('download for ever', '');
    if (agent?.getSignalScanStatus().state === 'running') this.#complain('scan for ever', '');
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
    const sinceMs = Math.max(viewer.brightMs, viewer.excusedMs);
    const waitedMs = Math.min(DRIVE_MS, Math.max(0, this.#driveMs() - sinceMs));
    if (now - sinceMs - waitedMs > patienceMs) {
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
    const { agent, box, clock, disk, tuners } = this.#home;
    if (channel === null) return;
    this.#excuse(viewer, channel);
    const detail = `${name} on ${channel}: ${status} ${reason}`;
    if (reason.includes(LIMIT_REASON)) this.#checkLimit(viewer, detail);
    else if (BUSY_REASON.test(reason)) {
      // A recording that is about to connect has its tuner already.
      const isFree = box.free() > 0 && agent !== null && agent.tunersInUse() < tuners;
      if (/in use/.test(reason) && channel === NEW_CHANNEL && isFree && status === 502)
        this.#complain('free, but in use', detail);
      // A slow drive also delays the answer.
      const trueMs = Math.max(viewer.blockedMs, viewer.excusedMs, disk.heldUpMs);
      if (clock.now - trueMs > 5 * SEC && !this.#isDriveStuck()) this.#complain('false busy', detail, viewer);
    } else if (
      viewer.excusedMs < clock.now &&
      !UNKNOWN_BOX.test(reason) &&
      !(status > 0 && this.#isDriveStuck())
    )
      this.#complain('false reason', detail, viewer);
  }

  /** Returns the last time at which the drive let somebody wait. */
  #driveMs(): number {
    const { clock, disk } = this.#home;
    return Math.max(disk.heldUpMs, ...this.#silences().map(({ toMs }) => Math.min(clock.now, toMs)));
  }

  /** While the drive answers nothing for long, encoders stand still, and their streams truly fail. */
  #isDriveStuck(): boolean {
    const { now } = this.#home.clock;
    return this.#silences().some(({ fromMs, toMs }) => now > fromMs + 10 * SEC && now < toMs + 5 * SEC);
  }

  #silences(): Obstacle[] {
    return this.#home.obstacles.filter(({ what }) => what === 'silentDrive');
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
        !['neighbour', 'cancel', 'silentDrive'].includes(one.what) &&
        (one.what !== 'mute' || this.#isUnknownBox(one)) &&
        one.fromMs <= now &&
        now < one.toMs + recoveryMs(one) &&
        (one.channel ?? channel) === channel,
    );
    if (isInTheWay) viewer.excusedMs = Math.max(now, viewer.excusedMs);
    const needed = new Set([...this.#vanished].flatMap(([one, untilMs]) => (untilMs > now ? [one] : [])));
    for (const other of this.#viewers)
      if (other !== viewer && other.channel !== null) needed.add(nameOf(other));
    needed.delete(viewer.isRaw ? `raw ${channel}` : channel);
    this.#leaveOutFed(needed);
    const isTaken = (one: string | null) =>
      one !== null &&
      (one === '' ||
        needed.has(one) ||
        needed.has(`raw ${one}`) ||
        this.#recordings > 0 ||
        this.#tiles().includes(one));
    const hasNoNewTuner = channel === NEW_CHANNEL && box.channels.slice(0, NEW_TUNERS).every(isTaken);
    if (
      needed.size + this.#neighbours().length + this.#recordings + this.#tiles().length >= tuners ||
      hasNoNewTuner
    )
      viewer.blockedMs = now;
  }

  /** The channels of the tiles. Also one that has failed counts as a user of its tuner. They count for a while longer. */
  #tiles(): string[] {
    const { agent, clock } = this.#home;
    const isThere = this.#wall.channels.length > 0 || this.#wall.hasVanished;
    const slots = (isThere && agent?.getCompositeStatus().slots) || [];
    const tiles = slots.flatMap(({ channel }) => channel ?? []);
    if (tiles.length >= this.#lastTiles.length || clock.now > this.#tilesUntilMs) {
      this.#lastTiles = tiles;
      this.#tilesUntilMs = clock.now + AFTER_RECORDING_MS;
    }
    return this.#lastTiles;
  }

  #lastTiles: string[] = [];
  #tilesUntilMs = 0;

  /** An encoded stream that reads the channel's raw session has no tuner of its own. */
  #leaveOutFed(needed: Set<string>): void {
    const live = this.#home.agent?.tunerUses('live').map(({ user }) => user.channel) ?? [];
    for (const one of [...needed]) if (needed.has(`raw ${one}`) && !live.includes(one)) needed.delete(one);
  }

  #othersNeed(): number {
    const { clock } = this.#home;
    this.#countRecordings();
    const needed = new Set(
      [...this.#vanished].flatMap(([one, untilMs]) => (untilMs > clock.now ? [one] : [])),
    );
    for (const other of this.#viewers) if (other.channel !== null) needed.add(nameOf(other));
    this.#leaveOutFed(needed);
    return needed.size + this.#neighbours().length + this.#recordings;
  }

  #isTrouble(channels: readonly string[]): boolean {
    const { clock, obstacles } = this.#home;
    return obstacles.some(
      (one) =>
        one.what !== 'cancel' &&
        clock.now < one.toMs + RECOVERY_MS &&
        (one.channel === undefined || channels.includes(one.channel)),
    );
  }

  #checkWallReason(status: number, reason: string): void {
    const { clock } = this.#home;
    const { channels } = this.#wall;
    const detail = `wall ${channels}: ${status} ${reason}`;
    if (this.#isTrouble(channels)) return;
    const news = channels.filter((one) => one === NEW_CHANNEL).length;
    if (/only \d are free/.test(reason)) {
      const [, needs, free] = /needs (\d) tuners but only (\d)/.exec(reason) ?? [];
      const really = this.#home.tuners - this.#othersNeed();
      if (channels.length <= really) this.#complain('false busy for the wall', detail);
      else if (Number(free) < really)
        this.#complain('false count for the wall', `${detail}, really ${really}`);
      if (Number(needs) <= Number(free)) this.#complain('silly count', detail);
    } else if (news === 0) this.#complain('false reason for the wall', detail);
    this.#wallBlockedMs = clock.now;
  }

  /** A tile must have a picture some time after the start. */
  #checkWall(): void {
    const { agent, clock, tuners, isAsleep } = this.#home;
    const held = agent === null || isAsleep ? 0 : agent.tunerUses('multiview').length;
    const expected = this.#wall.isOn ? this.#wall.channels.length : 0;
    if (held <= expected || (this.#wall.channels.length > 0 && !this.#wall.isOn))
      this.#tilesFitMs = clock.now;
    else if (clock.now - this.#tilesFitMs > (this.#wall.hasVanished ? 35 : 6) * SEC) {
      this.#complain('tiles for nobody', `${held} instead of ${expected}`);
      this.#tilesFitMs = clock.now;
    }
    const { channels, isOn, darkMs } = this.#wall;
    // A tile that has failed stays black until somebody gives it a channel.
    if (darkMs !== this.#wallDarkMs) this.#wallSpoilt = false;
    this.#wallDarkMs = darkMs;
    this.#wallSpoilt ||= this.#othersNeed() + channels.length > tuners || this.#isTrouble(channels);
    if (this.#wallSpoilt) this.#wallBlockedMs = clock.now;
    if (agent === null || !isOn || channels.length === 0) return;
    if (clock.now - Math.max(darkMs, this.#wallBlockedMs) < 30 * SEC) return;
    const status = agent.getCompositeStatus();
    for (const { channel, health, reason } of status.slots)
      if (channel !== NEW_CHANNEL && health !== 'ok')
        this.#complain('black tile', `${channel} ${health} ${reason}`);
  }

  /** Raw sessions and tiles for nobody. */
  #checkUses(): void {
    const { agent, clock, isAsleep } = this.#home;
    const now = new Map<string, number>();
    if (agent !== null && !isAsleep)
      for (const { user, state } of agent.tunerUses('raw', 'multiview', 'background', 'live')) {
        const key = `${user.label} ${state === 'askedFor'}`;
        const sinceMs = this.#usedSince.get(key) ?? clock.now;
        now.set(key, sinceMs);
        const isWanted =
          user.purpose !== 'background' && clock.now - (this.#wanted.get(user.channel) ?? 0) < UNUSED_MS;
        if (isWanted) now.set(key, clock.now);
        else if (clock.now - sinceMs > (user.purpose === 'background' ? 400 : 60) * SEC)
          this.#complain(`use for nobody: ${user.purpose}`, `${key}`);
      }
    this.#usedSince = now;
  }

  #usedSince = new Map<string, number>();
  #wallDarkMs = 0;
  #tilesFitMs = 0;
  #wallSpoilt = false;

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
      const { channel, connection, isFrozen } = encoder;
      const isNew = !this.#known.has(encoder);
      this.#known.add(encoder);
      const canKnow = agent !== null && !isAsleep && connection !== null && !isFrozen;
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

/** A raw session and an encoded stream of one channel may each have a tuner. */
const nameOf = ({ isRaw, channel }: Viewer) => (isRaw ? `raw ${channel}` : (channel ?? ''));
