/** Evenings on which a household records: draws them at random, and plays them. */
import type { Event, Fault, RecordingEvening } from '../evening.js';
import { BEGIN_MS, createDice, MIN } from '../evening.js';
import { happen } from '../happen.js';
import { CHANNELS, Home } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';
import { watchChances } from './chances.js';
import { findFaults } from './judge.js';

type Trouble = Event extends infer One ? (One extends Event ? Omit<One, 'at'> : never) : never;
type Dice = ReturnType<typeof createDice>;

const DAY = 24 * 60;
/** Most programmes come from the antenna. */
const RECORDED = [...CHANNELS, ...CHANNELS, ...WEB_CHANNELS];
const TITLES = ['Show A', 'Show B', 'Show C', 'Show D', 'Show E', 'Show F', 'Show G', 'Show H'];
/** All trouble is over so long before the end, so that the agent can report what is left. */
const QUIET_MS = 25 * MIN;

export function drawRecordings(seed: number): RecordingEvening {
  const dice = createDice(seed);
  const { between, pick } = dice;
  const events = seed % 200 === 0 ? drawWeek(dice) : drawEvening(dice);
  const habits = pick<Trouble | null>([
    ...([
      null,
      null,
      null,
      { does: 'leaveOut', what: 'running' },
      { does: 'leaveOut', what: 'begun' },
    ] as const),
    { does: 'sleepyDrive', after: pick([0, 5 / 60]), for: between(5, 12) / 60 },
    { does: 'farDrive', dice: seed },
  ]);
  if (habits !== null) events.push({ at: 0, ...habits });
  return { kind: 'recordings', tuners: between(1, 4), dice: seed, events };
}

function drawEvening(dice: Dice): Event[] {
  const { random, between, pick } = dice;
  const events: Event[] = [];
  /** The minutes in which a programme begins or ends. */
  const moments: number[] = [];
  const lengths = pick([
    [10, 15, 20, 25, 30],
    [10, 15, 20, 25, 30],
    [2, 3, 5, 10, 30, 60],
    [30, 60, 90, 120],
    [60, 120, 300],
  ]);
  const paddings = pick([[0], [0, 1, 2], [2, 5, 10], [0, 15, 30, 60]]);
  const titles = TITLES.slice(0, between(1, pick([2, 4, 8])));
  let before = { to: 0, channel: '' };
  for (const title of titles) {
    const isNext = before.to > 0 && random() < 0.3; // one programme after the other
    const from = isNext ? before.to : between(2, 60);
    const to = from + pick(lengths);
    const channel = isNext && random() < 0.6 ? before.channel : pick(RECORDED);
    const padding = pick(paddings);
    const isNow = random() < 0.15;
    const at = isNow
      ? from + random() * Math.min(5, to - from - 1)
      : pick([0, 0, 0, from - padding - 1, from + 3]);
    const does = isNow ? 'recordNow' : 'schedule';
    events.push({ at: Math.max(0, at), does, title, channel, from, to, padding });
    moments.push(from - padding, from, to, to + padding, (from + to) / 2);
    before = { to, channel };
  }
  const healedAt = Math.max(...moments) + 5;
  for (let count = between(0, pick([1, 2, 4, 8])); count > 0; count -= 1) {
    const isNearMoment = random() < 0.6; // when most can go wrong
    const near = pick(moments) + (random() - 0.5) * pick([0.1, 1, 5]);
    const at = isNearMoment ? Math.max(0.1, near) : 1 + random() * (healedAt - 5);
    const lasts = Math.min(pick([0.05, 0.5, 1, 2, 5, 10, 30, 90]) * (0.5 + random()), healedAt - at);
    events.push({ at, ...drawTrouble(dice, titles, Math.max(0.05, lasts)) });
  }
  return events;
}

/** A programme a day, and a computer that is restarted or sleeps every night. */
function drawWeek(dice: Dice): Event[] {
  const { random, between, pick } = dice;
  const [first, lasts, padding, channel] = [
    between(20, 200),
    pick([30, 60, 120]),
    pick([0, 2, 10]),
    pick(RECORDED),
  ];
  const night = pick(['quit', 'kill', 'powerCut', 'sleep', null] as const);
  const isKnownEarly = random() < 0.5;
  return TITLES.slice(0, between(2, 7)).flatMap((title, day) => {
    const from = day * DAY + first;
    const events: Event[] = [
      {
        at: isKnownEarly ? 0 : Math.max(0, day * DAY - 600),
        does: 'schedule',
        title,
        channel,
        from,
        to: from + lasts,
        padding,
      },
    ];
    if (night !== null)
      events.push({ at: day * DAY + 400 + random() * 60, does: night, for: pick([2, 60, 500]) });
    if (random() < 0.3)
      events.push({ at: from + random() * lasts, ...drawTrouble(dice, [title], pick([1, 10, 100])) });
    return events;
  });
}

function drawTrouble({ pick }: Dice, titles: string[], lasts: number): Trouble {
  const [title, channel, webChannel] = [pick(titles), pick(CHANNELS), pick(WEB_CHANNELS)];
  return pick<Trouble>([
    { does: 'backend', health: pick(['down', 'silent', 'error']), for: lasts },
    { does: 'backend', health: pick(['deaf', 'slow', 'page', 'lossy', 'readOnly']), for: lasts },
    { does: pick(['boxOff', 'neighbour', 'mute']), for: lasts },
    { does: pick(['noSignal', 'refuse']), channel, for: lasts },
    { does: 'webOff', channel: webChannel, for: lasts },
    { does: 'restartStream', channel: webChannel },
    { does: pick(['pullDrive', 'fillDrive', 'lowSpace', 'silentDrive']), for: lasts },
    { does: pick(['kill', 'quit', 'powerCut', 'sleep']), for: lasts },
    { does: pick(['kill', 'quit', 'powerCut', 'sleep']), for: lasts },
    { does: 'crashFfmpeg' },
    { does: pick(['scan', 'scan', 'sample']) },
    { does: 'wrongClock', by: pick([-30, -5, -1, 1, 5, 30]), for: lasts },
    { does: pick(['signOut', 'signOut', 'guest']), for: lasts },
    { does: 'anotherRecorder', for: lasts, ...pick([{}, { crashes: true as const }]) },
    { does: 'watch', channel, for: lasts },
    { does: pick(['cancel', 'stop', 'stopAtHome', 'again']), title },
    { does: 'extend', title, by: pick([-10, 5, 10, 15, 60]) },
    { does: 'move', title, by: pick([-30, -5, 5, 10, 15, 30, 180]) }, // three hours later, it is recorded as a film of its own
    { does: 'pad', title, to: pick([0, 2, 5, 30]) },
  ]);
}

/** Plays an evening, and returns what the household would complain about. With `print`, everything is told. */
export async function playRecordings(
  { tuners, dice, events }: RecordingEvening,
  print: ((line: string) => void) | null = null,
): Promise<Fault[]> {
  const home = new Home(BEGIN_MS, tuners, dice, print);
  const { clock, backend } = home;
  const chances = watchChances(home);
  home.startAgent();
  for (const event of events) clock.after(event.at * MIN, () => happen(home, event));
  const lastEvent = Math.max(...events.map((event) => event.at + ('for' in event ? event.for : 0)));
  const endMs = () =>
    Math.max(BEGIN_MS + lastEvent * MIN, ...backend.programmes.map(({ latestMs }) => latestMs)) + QUIET_MS;
  while (clock.now < endMs()) await clock.runUntil(endMs()); // the guide may have moved a programme past that
  for (const { id, programme, status, by } of backend.rows)
    home.tell(`${id} ${programme.title}: ${status} by ${by}`);
  return findFaults(home, chances);
}
