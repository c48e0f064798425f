/** Knows how many tuners there are, who uses which and for what, and who gives one up for somebody else. */
import { STOP_FORCE_MS, STOP_GRACEFUL_MS } from '../media/platform.js';

export type TunerPurpose = 'live' | 'raw' | 'recording' | 'multiview' | 'background';

/** A user of a tuner: a live stream, a raw session, a recording, a tile of the multiview or a scan. */
export interface TunerUser {
  purpose: TunerPurpose;
  /** The channel number. */
  channel: string;
  /** For logs, such as "live 7.1". */
  label: string;
  /** The tile of the multiview, counted from 1. */
  tile?: number;
  /**
   * Returns whether somebody watches at this moment. Users without it never give way to a viewer or a
   * recording.
   */
  demand?(): TunerDemand | undefined;
  /** Returns true while a new process may not have received the tuner of the old one yet, which the device frees in between. */
  isTakingOver?(): boolean;
  /** Stops using the tuner before it returns. */
  giveUp?(reason: string): void;
}

export interface TunerDemand {
  /**
   * `breakWatch`: nobody watches the channel, but its breaks are being detected. `endPadding`: a recording whose programme is
   * over. It only gives way to a programme that has begun.
   */
  by: 'nobody' | 'breakWatch' | 'endPadding' | 'viewer';
  /** In ms. Among users with the same demand, the one with the earliest time gives way first. */
  since: number;
}

/**
 * `askedFor`: reserved, or waiting until the device has a free tuner.
 * `inUse`: a process or a connection receives the channel.
 * `leaving`: told to stop. The device may still report the tuner as busy, but it counts as free.
 */
export type TunerUseState = 'askedFor' | 'inUse' | 'leaving';

/** The user for whom tuners are counted or freed. */
export interface TunerClaimant extends Pick<TunerUser, 'purpose' | 'channel'> {
  /** True for the recording of a programme that has begun. */
  isOnAir?: boolean;
}

interface HeldTuner {
  deviceIp: string;
  /** Null when the device chose the tuner. */
  index: number | null;
}

const DEFAULT_TUNER_COUNT = 2;
/** A device frees a tuner some 300 ms after its connection has closed. */
const HANDOVER_MS = 2000;
/** The longest time that stopping a process takes. One that is still there hangs, for example on a silent drive. */
const LONGEST_STOP_MS = STOP_GRACEFUL_MS + STOP_FORCE_MS;
/** If there is no idle tuner, a recording also stops watched ones, in this order. */
const WATCHED_IN_ORDER: readonly TunerPurpose[] = ['live', 'raw', 'multiview'];

const uses = new Set<TunerUse>();
let tunerCount = DEFAULT_TUNER_COUNT;
let lastFreedAt = Number.NEGATIVE_INFINITY;
const freedListeners: (() => void)[] = [];

/** One user's tuner, from the request until its last process has ended. */
export class TunerUse {
  readonly user: TunerUser;
  /** The number of the last tuner; null when the device chose it. */
  tuner: number | null = null;
  readonly #held = new Set<HeldTuner>();
  /** When the user left; null while it wants the tuner. */
  #leftAt: number | null = null;
  /** True when the device had no tuner for the user's last request. */
  #wasRefused = false;

  /**
   * The user counts from now on. Nothing may be awaited between checking that a tuner is free and creating
   * this object.
   */
  constructor(user: TunerUser) {
    this.user = user;
    uses.add(this);
  }

  get state(): TunerUseState {
    if (this.#leftAt !== null) return 'leaving';
    return this.#held.size > 0 ? 'inUse' : 'askedFor';
  }

  /** True while the user is giving its tuner back. False again when the process that holds the tuner cannot be stopped. */
  get isHandingOver(): boolean {
    return this.#leftAt !== null && Date.now() - this.#leftAt < LONGEST_STOP_MS;
  }

  /**
   * Call this when the process or connection that uses the tuner is started, before anything is awaited. Call
   * the returned function when it has ended, not when it is told to stop. Calling it twice is harmless. `wasRefused`: the
   * device had no tuner for it, so none becomes free.
   */
  hold(deviceIp: string, index: number | null): (end?: { wasRefused: boolean }) => void {
    const held = { deviceIp, index };
    this.#held.add(held);
    this.tuner = index;
    return (end) => {
      if (!this.#held.delete(held)) return;
      this.#wasRefused = end?.wasRefused === true;
      if (!this.#wasRefused) lastFreedAt = Date.now();
      this.#forgetWhenOver();
    };
  }

  /**
   * The user no longer needs the tuner, and has told whatever holds it to stop. `wasRefused`: the device had none
   * for this user, so none becomes free.
   */
  leave({ wasRefused = false } = {}): void {
    this.#leftAt ??= Date.now();
    this.#wasRefused ||= wasRefused;
    this.#forgetWhenOver();
  }

  /** Returns the numbers of the device's tuners that this user holds. */
  heldOn(deviceIp: string): number[] {
    return [...this.#held].flatMap((held) =>
      held.deviceIp === deviceIp && held.index !== null ? [held.index] : [],
    );
  }

  #forgetWhenOver(): void {
    const isOver = this.#leftAt !== null && this.#held.size === 0 && uses.delete(this);
    if (!isOver || this.#wasRefused) return;
    // Not at once, because whoever has made this user give way takes the tuner first.
    for (const listener of freedListeners) queueMicrotask(listener);
  }
}

/** The listener is called whenever this agent has given a tuner back. */
export function onTunerFreed(listener: () => void): void {
  freedListeners.push(listener);
}

/** Returns the uses for these purposes in the order in which they began, without those that are leaving. */
export function tunerUses(...purposes: TunerPurpose[]): TunerUse[] {
  return [...uses].filter(({ state, user }) => state !== 'leaving' && purposes.includes(user.purpose));
}

/** Returns the numbers of the device's tuners that this agent holds, for whatever purpose and in whatever state. */
export function heldTuners(deviceIp: string): Set<number> {
  return new Set([...uses].flatMap((use) => use.heldOn(deviceIp)));
}

/** Sets how many tuners there are to share: those of the primary device. A count that makes no sense changes nothing. */
export function setTunerCount(count: number | undefined): void {
  if (count === undefined || !Number.isInteger(count) || count < 1) {
    console.warn(`[streamer] Invalid tuner count ${count} — keeping cap of ${tunerCount}`);
    return;
  }
  if (count !== tunerCount) console.log(`[streamer] Tuner count discovered: ${count} (was ${tunerCount})`);
  tunerCount = count;
}

export function getMaxConcurrentStreams(): number {
  return tunerCount;
}

/**
 * Returns how many tuners count as taken for the claimant. Background work never counts, because it gives way to everybody. A
 * live start that is still waiting for its tuner does not count for a recording, which goes first, nor for another start of the
 * same channel, which replaces it. Each tile of the multiview has a tuner of its own, so nobody replaces it. `suits` limits the
 * count to some of the uses.
 */
export function tunersInUse(claimant?: TunerClaimant, suits?: (use: TunerUse) => boolean): number {
  return takenFrom(claimant, suits).length;
}

/** Returns true when some user would give way to a recording. Background work always does. */
export function canFreeTunerForRecording(): boolean {
  const isScanning = tunerUses('background').length > 0;
  return isScanning || whoGivesWay({ purpose: 'recording', channel: '', isOnAir: true }) !== undefined;
}

/**
 * Makes one user give its tuner up: one that nobody watches, or for a recording even a watched one. Returns
 * the channel that gave way, or null. `suits` limits the choice.
 */
export function freeTuner(claimant?: TunerClaimant, suits?: (use: TunerUse) => boolean): string | null {
  const use = whoGivesWay(claimant, suits);
  if (use === undefined) return null;
  use.user.giveUp?.('a real request needs the tuner');
  use.leave(); // even if the user has not stopped: callers repeat this until enough tuners are free
  return use.user.channel;
}

/** Returns true while the device may still refuse a tuner that counts as free here. */
export function isTunerChangingHands(): boolean {
  return [...uses].some(({ isHandingOver }) => isHandingOver) || Date.now() - lastFreedAt < HANDOVER_MS;
}

/**
 * Returns true while somebody else is about to receive a tuner that the device has just freed or will free. If the claimant
 * let the device choose now, it could get that one.
 */
export function mayTakeFromOthers({ purpose, channel }: TunerClaimant): boolean {
  const others = tunerUses('live').map(({ user }) => user);
  return others.some((user) => !(purpose === 'live' && channel === user.channel) && user.isTakingOver?.());
}

function takenFrom(claimant?: TunerClaimant, suits = (_: TunerUse) => true): TunerUse[] {
  const mayOvertake = ({ state, user }: TunerUse) =>
    state === 'askedFor' &&
    user.purpose !== 'recording' &&
    (claimant?.purpose === 'recording' ||
      (claimant?.channel === user.channel && user.purpose !== 'multiview'));
  return tunerUses('live', 'raw', 'recording', 'multiview').filter((use) => suits(use) && !mayOvertake(use));
}

function whoGivesWay(claimant?: TunerClaimant, suits?: (use: TunerUse) => boolean): TunerUse | undefined {
  const isForRecording = claimant?.purpose === 'recording';
  const candidates = takenFrom(claimant, suits).flatMap((use) => {
    const { user } = use;
    const demand = user.demand?.();
    if (!demand || (demand.by === 'viewer' && !isForRecording)) return [];
    if (demand.by === 'endPadding' && !claimant?.isOnAir) return [];
    // A viewer who changes from the encoded stream to decoding the channel directly leaves an idle stream of
    // this very channel behind. That one gives way last.
    const isOwn = !isForRecording && claimant?.channel === user.channel;
    const order = {
      nobody: 0,
      breakWatch: 1,
      endPadding: 2,
      viewer: 3 + WATCHED_IN_ORDER.indexOf(user.purpose),
    }[demand.by];
    return [{ use, since: demand.since, order: isOwn ? Number.MAX_VALUE : order }];
  });
  return candidates.sort((a, b) => a.order - b.order || a.since - b.since)[0]?.use;
}
