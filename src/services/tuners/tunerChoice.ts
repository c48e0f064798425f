/** Decides which tuner of the device a stream or recording asks for, and frees one when other programs use them. */
import { within } from '../../util/within.js';
import type { TunerClaimant, TunerUse } from './tunerUse.js';
import { freeTuner, heldTuners, isTunerChangingHands } from './tunerUse.js';

export type TuneChoice =
  | { kind: 'tuner'; index: number; reason: string }
  /** Leave the choice to the device. */
  | { kind: 'auto'; reason: string }
  /** Every usable tuner is busy. */
  | { kind: 'none'; reason: string };

export interface TunerLayout {
  tunerCount: number;
  atsc3Capable: number[];
}

/** The numbers of the tuners that a device reports as busy; null when the device could not be read. */
export type Occupancy = ReadonlySet<number> | null;

export interface ChooseTunerInput {
  tunerCount: number;
  atsc3Capable: readonly number[];
  deviceBusy: Occupancy;
  agentHeld: ReadonlySet<number>;
  needsAtsc3: boolean;
  prefer?: 'highest';
}

/** What a tuner must receive, and the address of its device. */
export interface TunerNeed {
  ip: string;
  needsAtsc3: boolean;
}

export interface PlanTuneOptions extends TunerNeed {
  deviceBusy: Occupancy;
  prefer?: 'highest';
}

export const OCCUPANCY_READ_TIMEOUT_MS = 1000;

/**
 * A device frees the tuner of a refused request after about 300 ms, and its status page is about a second late. So the page is
 * only believed when this time has passed after a refusal.
 */
export const STATUS_LAG_MS = 1500;

/**
 * The waits before a refused request is repeated. A device frees a tuner about 300 ms after the last
 * connection has closed.
 */
export const HANDOVER_WAITS_MS = [400, 800] as const;

/**
 * Matches ffmpeg's error lines when the device refuses because all tuners are busy. ffmpeg really prints
 * "5XX".
 */
export const TUNER_BUSY_STDERR = /server returned 5xx|503 service unavailable|resource locked/i;

/**
 * Returns true when the device had a free tuner but found no signal on the frequency. `deviceError` is the header
 * `X-HDHomeRun-Error` of its answer.
 */
export function isWithoutSignal(deviceError: string | null): boolean {
  return /^807\b/.test(deviceError ?? '');
}

const recentOccupancy = new Map<string, { busy: ReadonlySet<number>; at: number }>();
const receivedChannels = new Map<string, readonly (string | null)[]>();
let layoutOf: (ip: string) => TunerLayout | null = () => null;
let readOccupancy: (ip: string) => Promise<Occupancy> = async () => null;

export function setTunerLayoutProvider(provider: (ip: string) => TunerLayout | null): void {
  layoutOf = provider;
}

export function setTunerOccupancyReader(reader: (ip: string) => Promise<Occupancy>): void {
  readOccupancy = reader;
}

/**
 * Chooses the first free tuner, and a tuner with ATSC 3.0 only when the channel needs it or no other is free.
 * When the facts are incomplete, the device chooses.
 */
export function chooseTuner(input: ChooseTunerInput): TuneChoice {
  const { tunerCount, atsc3Capable, deviceBusy, agentHeld, needsAtsc3, prefer } = input;
  if (!Number.isInteger(tunerCount) || tunerCount < 1) return auto('tuner count unknown');
  if (deviceBusy === null) return auto('device tuner status unreadable');
  const order = Array.from({ length: tunerCount }, (_, index) => index);
  if (prefer === 'highest') order.reverse();
  const free = order.filter((index) => !deviceBusy.has(index) && !agentHeld.has(index));
  const capable = order.filter((index) => atsc3Capable.includes(index));
  const freeCapable = free.find((index) => capable.includes(index));

  if (needsAtsc3) {
    if (capable.length === 0) return auto('no known ATSC 3.0-capable tuner');
    if (freeCapable === undefined) return none('no ATSC 3.0-capable tuner is free');
    return tuner(freeCapable, 'ATSC 3.0 channel → first free 3.0-capable tuner');
  }
  const freeOrdinary = free.find((index) => !capable.includes(index));
  if (freeOrdinary !== undefined) {
    const kept = capable.length > 0;
    return tuner(
      freeOrdinary,
      kept ? 'first free non-3.0 tuner (3.0 tuners kept for 3.0)' : 'first free tuner',
    );
  }
  if (freeCapable !== undefined) {
    return tuner(freeCapable, 'every non-3.0 tuner busy → a 3.0-capable tuner');
  }
  return none('the device reports every tuner busy');
}

/**
 * Chooses a tuner from what is known at this moment. The caller claims it with `TunerUse.hold` before
 * awaiting anything, so that two requests never get the same tuner.
 */
export function planTune({ ip, needsAtsc3, deviceBusy, prefer }: PlanTuneOptions): TuneChoice {
  const layout = layoutOf(ip);
  if (layout === null) return auto('tuner layout unknown');
  return chooseTuner({ ...layout, deviceBusy, agentHeld: heldTuners(ip), needsAtsc3, prefer });
}

/**
 * Call this when the device has no free tuner for a request that our own count has admitted: other programs at home use some
 * of its tuners. Unless a tuner is being given back anyway, a user that nobody watches gives way. Returns true when a tuner
 * becomes free soon.
 */
export function makeIdleTunerGiveWay(need: TunerNeed, claimant?: TunerClaimant): boolean {
  return isTunerChangingHands() || freeTunerFor(need, claimant) !== null;
}

/**
 * Makes a user give way whose tuner can receive what is needed, and returns its channel, or null. Users of whom nobody knows
 * which tuner they have give way last.
 */
export function freeTunerFor({ ip, needsAtsc3 }: TunerNeed, claimant?: TunerClaimant): string | null {
  const capable = layoutOf(ip)?.atsc3Capable ?? [];
  if (!needsAtsc3 || capable.length === 0) return freeTuner(claimant);
  // Where the device chose the tuner, its status page shows which one receives the user's channel.
  const received = getReceivedChannels(ip);
  const tunerOf = ({ tuner, user }: TunerUse) => tuner ?? received.indexOf(user.channel);
  return (
    freeTuner(claimant, (use) => capable.includes(tunerOf(use))) ??
    freeTuner(claimant, (use) => tunerOf(use) === -1)
  );
}

/** Returns the device's busy tuners; null when the device does not answer in time. */
export async function readTunerOccupancy(
  ip: string,
  timeoutMs = OCCUPANCY_READ_TIMEOUT_MS,
): Promise<Occupancy> {
  try {
    return await within(timeoutMs, readOccupancy(ip), 'late');
  } catch {
    return null;
  }
}

export function noteTunerOccupancy(ip: string, busy: ReadonlySet<number>, at = Date.now()): void {
  recentOccupancy.set(ip, { busy, at });
}

/** Returns what the device's tuners received at the last reading, in the order of their numbers. */
export function getReceivedChannels(ip: string): readonly (string | null)[] {
  return receivedChannels.get(ip) ?? [];
}

export function noteReceivedChannels(ip: string, channels: readonly (string | null)[]): void {
  receivedChannels.set(ip, channels);
}

/** Returns the last reading if it is recent enough, for callers that cannot wait for a new one. */
export function recentTunerOccupancy(ip: string, maxAgeMs: number, now = Date.now()): Occupancy {
  const reading = recentOccupancy.get(ip);
  return reading !== undefined && now - reading.at <= maxAgeMs ? reading.busy : null;
}

export function tunerIsAtsc3Capable(ip: string, index: number): boolean {
  return layoutOf(ip)?.atsc3Capable.includes(index) ?? false;
}

/** For logs. */
export function describeTune(index: number | null): string {
  return index === null ? "device's choice (/auto)" : `tuner${index}`;
}

const tuner = (index: number, reason: string): TuneChoice => ({ kind: 'tuner', index, reason });
const auto = (reason: string): TuneChoice => ({ kind: 'auto', reason });
const none = (reason: string): TuneChoice => ({ kind: 'none', reason });
