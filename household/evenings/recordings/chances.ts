/** Looks every few seconds which programmes the agent could be recording, as far as the home allows it. */
import { MIN } from '../evening.js';
import type { Programme } from '../home/backend.js';
import type { Home, Obstacle } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';
import { INTERRUPTION_PAUSE_MS, isGivenUp, RECOVERY_MS, savedFiles } from './results.js';

export const LOOK_MS = 10_000;
/** With less space, the agent begins no recording. */
const NEEDED_BYTES = 5.4e9;
/**
 * After a programme, only so long a rest of its padding is worth another file, in case the broadcast runs late. Shorter padding
 * gives its tuner to a programme that has begun.
 */
const LEAST_PADDING_MS = 10 * MIN;
/** A recording can go on without them. */
const HARMLESS = ['backend', 'neighbour', 'cancel'];
/** A channel from the web can also be recorded without the tuner box. */
const HARMLESS_FOR_WEB = [...HARMLESS, 'mute', 'boxOff', 'anotherRecorder'];

interface Chances {
  /** When something last kept the agent from recording the programme. */
  hinderedMs: number;
  /** The times, `LOOK_MS` apart, at which it should be recorded. */
  moments: number[];
}

/** Returns the chances to record each programme. They grow while the evening goes on. */
export function watchChances(home: Home): ReadonlyMap<Programme, Chances> {
  const all = new Map<Programme, Chances>();
  const look = () => {
    const { now } = home.clock;
    for (const programme of home.backend.programmes) {
      const chances = all.get(programme) ?? { hinderedMs: now, moments: [] };
      all.set(programme, chances);
      // The guide may have moved the programme past the end of what was recorded.
      const isSaved = savedFiles(home, programme).some(
        (file) => file.toMs > programme.startMs && !isGivenUp(home, programme, file),
      );
      if (isHindered(home, programme)) chances.hinderedMs = now;
      // With new times, its recording may be due at once, before a provider's channel is prepared.
      const readyMs = Math.max(chances.hinderedMs, programme.sentMs ?? 0) + RECOVERY_MS;
      if (isDue(programme, now, isSaved) && now >= readyMs) chances.moments.push(now);
    }
    home.clock.after(LOOK_MS, look);
  };
  home.clock.after(LOOK_MS, look);
  return all;
}

function isDue(programme: Programme, now: number, isSaved: boolean): boolean {
  const { cancelledMs, unwantedMs, told } = programme;
  if (cancelledMs !== null || unwantedMs !== null || told === null) return false;
  // Until the agent hears of a change, it can only know the old times.
  return [programme, told].every(({ startMs, endMs, paddingMs }) => {
    const isLongPadding = isSaved && endMs + paddingMs - now >= LEAST_PADDING_MS;
    return now >= startMs - paddingMs && (now < endMs || isLongPadding);
  });
}

function isHindered(home: Home, programme: Programme): boolean {
  const { clock, disk, box, obstacles } = home;
  const { channel, told, account, looksCancelled } = programme;
  if (told === null || account !== home.signedInAs || disk.freeBytes() < NEEDED_BYTES) return true;
  const isWeb = WEB_CHANNELS.includes(channel);
  const harmless = isWeb ? HARMLESS_FOR_WEB : HARMLESS;
  const isInTheWay = (one: Obstacle) =>
    one.fromMs <= clock.now &&
    one.toMs > clock.now - LOOK_MS &&
    (one.channel ?? channel) === channel &&
    (!harmless.includes(one.what) || (looksCancelled && one.what === 'backend'));
  if (obstacles.some(isInTheWay)) return true;
  // The agent prepares a provider's channel in advance, but not if the programme looks cancelled.
  if (isWeb && looksCancelled && clock.now < told.startMs - told.paddingMs + LOOK_MS) return true;
  if (isWeb || isRecorded(home, programme)) return false;
  if (clock.now >= Math.min(programme.endMs, told.endMs) && areTunersNeeded(home)) return true;
  if (box.free() > 0) return false;
  const hasTuner = home.hasTunerForRecording() || hasTunerInPadding(home, programme);
  return !hasTuner || isViewerSpared(home, programme);
}

/** Returns true when a viewer has recently given way in vain, perhaps to this programme. */
function isViewerSpared(home: Home, programme: Programme): boolean {
  const begun = savedFiles(home, programme);
  return home.interruptions.some(
    ({ atMs }) =>
      atMs > Math.max(home.clock.now - INTERRUPTION_PAUSE_MS, programme.earliestMs) &&
      !begun.some(({ fromMs }) => fromMs > atMs - 5000 && fromMs < atMs + 30_000),
  );
}

/** Returns true when the programme has begun, and another one keeps its tuner only for short end padding. */
function hasTunerInPadding(home: Home, { startMs }: Programme): boolean {
  const { now } = home.clock;
  const isInPadding = (one: Programme) =>
    one.latestEndMs <= now && // if the guide shortens a programme, its recording keeps the later end
    (one.told?.paddingMs ?? LEAST_PADDING_MS) < LEAST_PADDING_MS &&
    !WEB_CHANNELS.includes(one.channel) &&
    savedFiles(home, one).some(({ isRunning }) => isRunning);
  return startMs <= now && home.backend.programmes.some(isInPadding);
}

/** Returns true when no tuner is left for padding. A programme whose channel the box refuses also needs one. */
function areTunersNeeded(home: Home): boolean {
  const needing = home.backend.programmes.filter(
    (one) =>
      !WEB_CHANNELS.includes(one.channel) && (isDue(one, home.clock.now, false) || isRecorded(home, one)),
  );
  return needing.length >= home.tuners;
}

function isRecorded(home: Home, programme: Programme): boolean {
  return savedFiles(home, programme).some(({ isRunning }) => isRunning);
}
