/** What an evening is: a home, and what happens there. It is drawn at random, or read from a file. */
import { createRandom } from '../random.js';
import type { Health } from './home/backend.js';
import type { Leaving, Quality } from './viewers/viewer.js';

/** All times are minutes after the beginning of the evening, all durations are minutes. */
export type Event = { at: number } & (
  | {
      does: 'schedule' | 'recordNow';
      title: string;
      channel: string;
      from: number;
      to: number;
      padding: number;
      /** The account that wants it, if not the usual one. */
      account?: string;
    }
  /** `again`: somebody starts the recording of a programme again that was stopped. */
  | { does: 'cancel' | 'stop' | 'stopAtHome' | 'again'; title: string }
  /** The guide moves a programme, or only its end. */
  | { does: 'move' | 'extend'; title: string; by: number }
  | { does: 'backend'; health: Exclude<Health, 'up'>; for: number }
  | { does: 'boxOff' | 'pullDrive' | 'fillDrive' | 'kill' | 'quit' | 'powerCut' | 'sleep'; for: number }
  /** The drive for recordings has room for some minutes more. */
  | { does: 'lowSpace'; for: number }
  /** The drive for recordings answers nothing. A sleeping one needs some seconds. */
  | { does: 'silentDrive'; for: number }
  /**
   * From now on, the drive for recordings sleeps when it has nothing to do. The first change wakes it, which takes so long. The
   * system may keep changes in its memory for some seconds before that.
   */
  | { does: 'sleepyDrive'; after: number; for: number }
  /** From now on, each operation of the drive for recordings takes some ms, and a few take seconds, as over a network. */
  | { does: 'farDrive'; dice: number }
  /** The computer's clock is wrong by so many minutes. */
  | { does: 'wrongClock'; by: number; for: number }
  /** The user signs out, and signs in again later. */
  | { does: 'signOut'; for: number }
  /** Another agent of the household may use the tuner box, and this one may not. `crashes`: it ends without a report. */
  | { does: 'anotherRecorder'; for: number; crashes?: true }
  /** A channel from the web sends nothing. */
  | { does: 'webOff'; channel: string; for: number }
  /** A provider starts its stream anew, with the first numbers again. */
  | { does: 'restartStream'; channel: string }
  /** The box gets no signal on a channel, or refuses it. */
  | { does: 'noSignal' | 'refuse'; channel: string; for: number }
  /** Somebody watches a channel, and asks for it again when the picture stops. */
  | { does: 'watch'; channel: string; for: number }
  /** Another program uses a tuner. */
  | { does: 'neighbour'; for: number }
  /** The box streams, but answers no questions. */
  | { does: 'mute'; for: number }
  | { does: 'crashFfmpeg' }
  /** From now on, only two streams may leave the home at a time. */
  | { does: 'limitAway' }
  /** From now on, the backend's list leaves out the programmes that are being recorded, or all that have begun. */
  | { does: 'leaveOut'; what: 'running' | 'begun' }
  /** The household chooses another padding. */
  | { does: 'pad'; title: string; to: number }
  /** Another account signs in for some time. */
  | { does: 'guest'; for: number }
  /** Somebody looks at the signal of all channels, or it is time for the stations' own schedules. */
  | { does: 'scan' | 'sample' }
);

/** What a viewer does. */
export type Scene = { at: number; who: string } & (
  | { does: 'choose'; channel: string; quality: Quality; leaving: Leaving }
  | { does: 'leave'; leaving: Leaving }
  | { does: 'pause'; for: number }
  /** The player asks for a channel that its viewer may choose next. */
  | { does: 'prewarm'; channel: string; for: number; raw?: boolean; focus?: number }
  /** Several channels in one picture, for so long. */
  | { does: 'wall'; channels: string[]; for: number; leaving: Leaving }
  | { does: 'wallAssign'; channel: string; slot: number }
  | { does: 'wallLayout'; channels: string[] }
  /** The player asks the agent to look for commercials on a channel. */
  | { does: 'followBreaks'; channel: string; for: number }
);

interface EveningOf<Kind, Happening> {
  kind: Kind;
  tuners: number;
  /** Draws the small delays. */
  dice: number;
  events: Happening[];
}

export type RecordingEvening = EveningOf<'recordings', Event>;
export type ViewerEvening = EveningOf<'viewers', Event | Scene>;
export type Evening = RecordingEvening | ViewerEvening;

export interface Fault {
  /** The same words for every fault of this kind. */
  what: string;
  detail: string;
}

export const MIN = 60_000;
export const BEGIN_MS = Date.UTC(2031, 0, 6, 19);

/** Returns the functions with which an evening is drawn. The same seed gives the same evening. */
export function createDice(seed: number) {
  const random = createRandom(Math.imul(seed, 2_654_435_761));
  const between = (low: number, high: number) => low + Math.floor(random() * (high - low + 1));
  const pick = <T>(items: readonly T[]) => items[between(0, items.length - 1)] as T;
  return { random, between, pick };
}
