/**
 * Watches the viewers' screens, and says what they would complain about: a dark screen, a reason that isn't true, a tuner
 * that is kept for nobody.
 */
import type { Fault } from '../evening.js';
import type { Home, Obstacle } from '../home/home.js';
import { NEW_CHANNEL } from '../home/home.js';
import { Demand } from './demand.js';
import { Unused } from './unused.js';
import type { Leaving, Viewer } from './viewer.js';
import type { Wall } from './wall.js';
import { UNKNOWN_BOX, WallJudge } from './wallJudge.js';

const SEC = 1000;
/**
 * A start takes 8 s away from home. Before it, a refused player waits 4 s until it asks again, and the agent may need 3 s to
 * find out whether the viewer's old channel is still watched, and 1 s to stop that channel's encoder.
 */
const PATIENCE_MS = 16 * SEC;
/** A player that was refused because of ATSC 3.0 waits 10 s. */
const NEW_PATIENCE_MS = PATIENCE_MS + 7 * SEC;
/**
 * How much longer somebody may wait for a slow drive: up to 8 s for a start that is lost when the drive falls silent, and 50 s
 * until the player is refused. After 20 s, the agent writes to another drive.
 */
const DRIVE_MS = 58 * SEC;
/** A channel that has failed three times is refused for a minute. */
const RECOVERY_MS = 75 * SEC;
const CRASH_RECOVERY_MS = 10 * SEC;
/** So long after the last picture, a viewer counts like one who has never had one. Until then, a crash is no excuse. */
const LOST_MS = PATIENCE_MS + CRASH_RECOVERY_MS + 2 * SEC;
/** A player may load the newest picture this long after it was broadcast, when the drive is far away. */
const BEHIND_MS = 8 * SEC;
const PREWARM_MS = 100 * SEC;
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
  readonly #wall: Wall;
  readonly #demand: Demand;
  readonly #unused: Unused;
  readonly #wallJudge: WallJudge;
  /** How many recordings there were at the last look, and when the last one took a tuner, maybe from a viewer. */
  #recordings = 0;
  #recordingMs = 0;
  /** When somebody last saw a new picture of each channel. */
  readonly #shown = new Map<string, number>();

  constructor(home: Home, viewers: readonly Viewer[], wall: Wall) {
    const complain = (what: string, detail: string) => this.#complain(what, detail);
    this.#home = home;
    this.#viewers = viewers;
    this.#wall = wall;
    this.#demand = new Demand(home, viewers, wall);
    this.#unused = new Unused(home, complain);
    this.#wallJudge = new WallJudge(home, wall, this.#demand, complain);
    for (const viewer of viewers)
      viewer.onTold = (status, reason) => this.#checkReason(viewer, status, reason);
  }

  noteLeaving({ channel }: Viewer, leaving: Leaving): void {
    if (channel === null) return;
    this.#unused.want(channel);
    if (leaving === 'vanish' || leaving === 'late') this.#demand.noteVanished(channel);
  }

  notePrewarm(channel: string): void {
    this.#unused.want(channel, this.#home.clock.now + PREWARM_MS);
  }

  noteBreakWatch(channel: string, lastsMs: number): void {
    this.#unused.want(channel, this.#home.clock.now + lastsMs);
  }

  /** Called every second. */
  look(): void {
    for (const viewer of this.#viewers) {
      const { channel } = viewer;
      if (channel === null) continue;
      this.#unused.want(channel);
      if (viewer.hasPicture)
        this.#shown.set(channel, Math.max(viewer.brightMs, this.#shown.get(channel) ?? 0));
      this.#excuse(viewer, channel);
      if (!viewer.isPaused) this.#checkScreen(viewer, channel);
    }
    for (const channel of this.#wall.channels) this.#unused.want(channel);
    this.#wallJudge.look();
    this.#unused.look();
  }

  /** All trouble is over by then, and there is a tuner for everybody who watches. */
  lookAtFinale(): void {
    for (const { name, channel, hasPicture } of this.#viewers)
      if (channel !== null && !hasPicture) this.#complain('dark finale', `${name} on ${channel}`);
  }

  /** Everybody has left some time ago. */
  lookAtEnd(): void {
    this.#unused.lookAtEnd();
  }

  #checkScreen(viewer: Viewer, channel: string): void {
    const { clock, obstacles } = this.#home;
    const { now } = clock;
    const isRecent = ({ fromMs }: Obstacle) => fromMs > viewer.brightMs - BEHIND_MS;
    const crashes = obstacles.filter((one) => one.what === 'crash' && isRecent(one)).length;
    // Only a recording may take the picture from somebody who has one, and another program that comes in the moment in which
    // the tuner is free, because the channel's encoder is being replaced. After a second crash, anybody may have been faster.
    const mayLose = this.#demand.recordings() > 0 || this.#demand.neighbours().some(isRecent) || crashes > 1;
    if (viewer.blockedMs === now && (!viewer.hasPicture || mayLose))
      viewer.excusedMs = Math.max(now, viewer.excusedMs);
    const patienceMs = channel === NEW_CHANNEL ? NEW_PATIENCE_MS : PATIENCE_MS;
    const sinceMs = Math.max(viewer.brightMs, viewer.excusedMs, this.#recordingMs);
    const waitedMs = Math.min(DRIVE_MS, Math.max(0, this.#driveMs() - sinceMs));
    if (now - sinceMs - waitedMs > patienceMs) {
      this.#complain(
        viewer.hasPicture ? 'lost picture' : 'no picture',
        `${viewer.name} on ${channel}`,
        viewer,
      );
      viewer.excusedMs = now + 60 * SEC;
    }
    if (now - viewer.brightMs > LOST_MS) viewer.hasPicture = false;
  }

  #checkReason(viewer: Viewer, status: number, reason: string): void {
    const { channel, name } = viewer;
    const { agent, box, clock, disk, tuners } = this.#home;
    if (channel === null) return;
    this.#excuse(viewer, channel);
    const detail = `${name} on ${channel}: ${status} ${reason}`;
    if (reason.includes(LIMIT_REASON)) this.#checkLimit(viewer, detail);
    else if (BUSY_REASON.test(reason)) {
      // A recording that is about to connect has its tuner already, and may keep the others from viewers for a moment.
      const isRecording = this.#demand.recordings() > 0;
      const isFree = box.free() > 0 && !isRecording && agent !== null && agent.tunersInUse() < tuners;
      if (/in use/.test(reason) && channel === NEW_CHANNEL && isFree && status === 502)
        this.#complain('free, but in use', detail);
      // A slow drive also delays the answer.
      const trueMs = Math.max(viewer.blockedMs, viewer.excusedMs, disk.heldUpMs, this.#recordingMs);
      if (clock.now - trueMs > 5 * SEC && !this.#isDriveStuck()) this.#complain('false busy', detail, viewer);
      if (!viewer.isRaw && this.#isWithoutReception(viewer, channel))
        this.#complain('busy without reception', detail, viewer);
    } else if (
      viewer.excusedMs < clock.now &&
      !UNKNOWN_BOX.test(reason) &&
      !(status > 0 && this.#isDriveStuck())
    )
      this.#complain('false reason', detail, viewer);
  }

  /** Returns true when there has been a free tuner for some time, and only the channel itself is at fault. */
  #isWithoutReception({ blockedMs }: Viewer, channel: string): boolean {
    const { box, clock, obstacles } = this.#home;
    const isOnlyTrouble = obstacles.every(
      ({ what, toMs }) => what === 'refuse' || toMs + RECOVERY_MS < clock.now,
    );
    return box.refused.has(channel) && isOnlyTrouble && clock.now - blockedMs > PATIENCE_MS;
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
    for (const [channel, untilMs] of this.#demand.vanished)
      if (untilMs + SESSION_MS > now) channels.add(channel);
    if (channels.size < 2 && !isAwakeAgain) this.#complain('false limit', detail, viewer);
    viewer.excusedMs = now + LIMIT_RETRY_MS;
  }

  /** Notes whether a trouble explains a dark screen, and whether others need all tuners. */
  #excuse(viewer: Viewer, channel: string): void {
    const { clock, obstacles, box, tuners } = this.#home;
    const { now } = clock;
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
    const needed = this.#demand.streams(viewer);
    const neighbours = this.#demand.neighbours().length;
    const recordings = this.#demand.recordings();
    if (recordings > this.#recordings) this.#recordingMs = now;
    this.#recordings = recordings;
    const tiles = this.#demand.tiles();
    const isTaken = (one: string | null) =>
      one !== null &&
      (one === '' || recordings > 0 || needed.has(one) || needed.has(`raw ${one}`) || tiles.includes(one));
    // A tile or a recording has its tuner already before it connects.
    const promised = recordings + tiles.filter((one) => one === NEW_CHANNEL).length;
    const hasNoNewTuner =
      channel === NEW_CHANNEL && (promised >= NEW_TUNERS || box.channels.slice(0, NEW_TUNERS).every(isTaken));
    if (needed.size + neighbours + recordings + tiles.length >= tuners || hasNoNewTuner)
      viewer.blockedMs = now;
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
        (['boxOff', 'mute'].includes(one.what) &&
          one.fromMs < fromMs &&
          fromMs < one.toMs + RECOVERY_MS &&
          this.#isUnknownBox(one)),
    );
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
