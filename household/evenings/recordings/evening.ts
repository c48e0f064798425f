/** Evenings on which a household records: draws them at random, and plays them. */
import type { Event, Fault, RecordingEvening } from '../evening.js';
import { BEGIN_MS, createDice, MIN } from '../evening.js';
import { happen } from '../happen.js';
import { CHANNELS, Home } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';
import { findFaults } from './faults.js';

type Trouble = Event extends infer One ? (One extends Event ? Omit<One, 'at'> : never) : never;

/** Most programmes come from the antenna. */
const RECORDED = [...CHANNELS, ...CHANNELS, ...WEB_CHANNELS];
/** Everything is well again after this minute. */
const HEALED_AT = 70;
/** The agent then has time to report what is left. */
const END_AT = 95;
const REPORT_MS = 10 * MIN;

export function drawRecordings(seed: number): RecordingEvening {
  const { random, between, pick } = createDice(seed);
  const events: Event[] = [];
  const titles: string[] = [];
  /** The minutes in which a programme begins or ends. */
  const moments: number[] = [];
  for (const title of ['Show A', 'Show B', 'Show C', 'Show D'].slice(0, between(1, 4))) {
    const from = 5 * between(1, 7);
    const to = from + 5 * between(2, 6);
    const padding = pick([0, 0, 1, 2]);
    const isNow = random() < 0.15;
    events.push({
      at: isNow ? from + random() * 5 : pick([0, 0, from - 4, from + 3]),
      does: isNow ? 'recordNow' : 'schedule',
      ...{ title, channel: pick(RECORDED), from, to, padding },
    });
    titles.push(title);
    moments.push(from - padding, from, to, to + padding, (from + to) / 2);
  }
  for (let count = between(1, 2 + (seed % 8)); count > 0; count -= 1) {
    const isNearMoment = random() < 0.6; // when most can go wrong
    const at = isNearMoment
      ? Math.max(0.1, pick(moments) + (random() - 0.5) * pick([0.1, 1, 5]))
      : 1 + random() * (HEALED_AT - 5);
    const lasts = Math.min(pick([0.05, 0.5, 1, 2, 5, 10, 30]) * (0.5 + random()), HEALED_AT - at);
    const [title, channel, webChannel] = [pick(titles), pick(CHANNELS), pick(WEB_CHANNELS)];
    const trouble = pick<Trouble>([
      { does: 'backend', health: pick(['down', 'silent', 'error']), for: lasts },
      { does: 'backend', health: pick(['deaf', 'slow', 'page', 'lossy', 'readOnly']), for: lasts },
      { does: pick(['boxOff', 'neighbour', 'mute']), for: lasts },
      { does: pick(['noSignal', 'refuse']), channel, for: lasts },
      { does: 'webOff', channel: webChannel, for: lasts },
      { does: 'restartStream', channel: webChannel },
      { does: pick(['pullDrive', 'fillDrive', 'lowSpace', 'silentDrive']), for: lasts },
      { does: pick(['kill', 'quit', 'powerCut', 'sleep']), for: lasts },
      { does: 'crashFfmpeg' },
      { does: pick(['scan', 'scan', 'sample']) },
      { does: pick(['scan', 'scan', 'sample']) },
      { does: 'wrongClock', by: pick([-30, -5, -1, 1, 5, 30]), for: lasts },
      { does: pick(['signOut', 'anotherRecorder']), for: lasts },
      { does: 'watch', channel, for: lasts },
      { does: pick(['cancel', 'stop', 'stopAtHome', 'again']), title },
      { does: 'extend', title, by: pick([5, 10, 15]) },
      { does: 'move', title, by: pick([5, 10, 15, 180]) }, // three hours later, it is recorded as a film of its own
    ]);
    events.push({ at, ...trouble });
  }
  const drive = pick<Event | null>([
    null,
    { at: 0, does: 'sleepyDrive', after: pick([0, 5 / 60]), for: between(5, 12) / 60 },
    { at: 0, does: 'farDrive', dice: seed },
  ]);
  if (drive !== null) events.push(drive);
  return { kind: 'recordings', tuners: between(1, 3), dice: seed, events };
}

/** Plays an evening, and returns what the household would complain about. With `print`, everything is told. */
export async function playRecordings(
  { tuners, dice, events }: RecordingEvening,
  print: ((line: string) => void) | null = null,
): Promise<Fault[]> {
  const home = new Home(BEGIN_MS, tuners, dice, print);
  home.startAgent();
  for (const event of events) home.clock.after(event.at * MIN, () => happen(home, event));
  await home.clock.runUntil(BEGIN_MS + END_AT * MIN);
  // The guide may have moved a programme past that.
  const lastEndMs = Math.max(0, ...home.backend.programmes.map(({ endMs }) => endMs));
  await home.clock.runUntil(Math.max(home.clock.now, lastEndMs + REPORT_MS));
  for (const { id, programme, status } of home.backend.rows) home.tell(`${id} ${programme.title}: ${status}`);
  return findFaults(home);
}
