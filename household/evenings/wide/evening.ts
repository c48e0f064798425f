/** Draws and plays evenings that differ much more: short and long programmes, long padding, and whole weeks. */
import type { Event, Fault, WideEvening } from '../evening.js';
import { BEGIN_MS, createDice, MIN } from '../evening.js';
import { happen } from '../happen.js';
import { CHANNELS, Home } from '../home/home.js';
import { WEB_CHANNELS } from '../home/webChannels.js';
import { Judge } from './judge.js';

type Trouble = Event extends infer One ? (One extends Event ? Omit<One, 'at'> : never) : never;

const DAY = 24 * 60;
const RECORDED = [...CHANNELS, ...CHANNELS, ...CHANNELS, ...WEB_CHANNELS];
/** Everything is well for so long before the end. */
const QUIET = 25;
const TVE_PREPARES_MS = 45_000;

export function drawWide(seed: number): WideEvening {
  return seed % 40 === 0 ? drawDays(seed) : drawEvening(seed);
}

function drawEvening(seed: number): WideEvening {
  const { random, between, pick } = createDice(seed);
  const events: Event[] = [];
  const titles: string[] = [];
  const moments: number[] = [];
  const longest = pick([30, 60, 60, 120, 300]);
  const paddings = pick([[0], [0, 1, 2], [2, 5, 10], [0, 15, 30, 60]]);
  let before: { to: number; channel: string } | null = null;
  for (let count = between(1, pick([1, 2, 3, 5, 8])); count > 0; count -= 1) {
    const title = `Show ${'ABCDEFGH'[titles.length]}`;
    const isNext = before !== null && random() < 0.35;
    const from: number = isNext && before ? before.to : between(2, 90);
    const to =
      from + pick([2, 3, 5, 10, 15, 30, 30, 45, 60, 60, 90, 120, 180, 300].filter((m) => m <= longest));
    const channel: string = isNext && before && random() < 0.6 ? before.channel : pick(RECORDED);
    const padding = pick(paddings);
    const isNow = random() < 0.1;
    events.push({
      at: isNow
        ? from + random() * Math.min(5, to - from - 1)
        : pick([0, 0, 0, Math.max(0, from - padding - 1), from + 1, (from + to) / 2]),
      does: isNow ? 'recordNow' : 'schedule',
      ...{ title, channel, from, to, padding },
    });
    titles.push(title);
    moments.push(from - padding, from, to, to + padding, from + random() * (to - from));
    before = { to, channel };
  }
  const healedAt = Math.max(...moments) + 5;
  const listing = random();
  if (listing < 0.4) events.push({ at: 0, does: 'leaveOut', what: 'running', for: 1e5 });
  for (let count = pick([0, 1, 1, 1, 2, 2, 3, 4]); count > 0; count -= 1) {
    const isNearMoment = random() < 0.6;
    const at = isNearMoment
      ? Math.max(0.1, pick(moments) + (random() - 0.5) * pick([0.1, 1, 5]))
      : 1 + random() * (healedAt - 5);
    const lasts = Math.max(
      0.05,
      Math.min(pick([0.05, 0.5, 1, 2, 5, 10, 30, 90]) * (0.5 + random()), healedAt - at),
    );
    events.push({ at, ...drawTrouble({ random, between, pick }, titles, lasts) });
  }
  const theirs = events.filter(({ does }) => does === 'schedule');
  if (events.some(({ does }) => does === 'guest') && theirs.length > 1)
    Object.assign(pick(theirs), { account: 'guest' });
  return { kind: 'wide', tuners: between(1, 4), dice: seed, events };
}

function drawTrouble({ pick }: ReturnType<typeof createDice>, titles: string[], lasts: number): Trouble {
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
    { does: pick(['signOut', 'anotherRecorder', 'guest']), for: lasts },
    { does: 'anotherRecorder', for: lasts, ...pick([{}, { crashes: true as const }]) },
    { does: 'watch', channel, for: lasts },
    { does: 'watch', channel, for: lasts },
    { does: pick(['cancel', 'stop', 'stopAtHome', 'again']), title },
    { does: 'extend', title, by: pick([-10, 5, 10, 15, 60]) },
    { does: 'move', title, by: pick([-180, -30, -10, -5, 5, 10, 15, 30, 60, 180]) },
    { does: 'move', title, by: pick([-180, -30, -10, -5, 5, 10, 15, 30, 60, 180]) },
    { does: 'pad', title, to: pick([0, 2, 5, 30]) },
    { does: 'backend', health: pick(['slow', 'lossy']), for: lasts },
  ]);
}

/** A programme a day, and a computer that is restarted or sleeps every night. */
function drawDays(seed: number): WideEvening {
  const { random, between, pick } = createDice(seed);
  const events: Event[] = [];
  const days = between(2, 7);
  const [from, lasts, padding, channel] = [
    between(20, 200),
    pick([30, 60, 120]),
    pick([0, 2, 10]),
    pick(RECORDED),
  ];
  const isWeekKnown = random() < 0.5;
  const night = pick<'quit' | 'kill' | 'powerCut' | 'sleep' | null>([
    'quit',
    'kill',
    'powerCut',
    'sleep',
    null,
  ]);
  for (let day = 0; day < days; day += 1) {
    const at = day * DAY;
    const title = `Show ${'ABCDEFGH'[day]}`;
    events.push({
      at: isWeekKnown ? 0 : Math.max(0, at - 600),
      does: 'schedule',
      ...{ title, channel, from: at + from, to: at + from + lasts, padding },
    });
    if (night !== null) events.push({ at: at + 400 + random() * 60, does: night, for: pick([2, 60, 500]) });
    if (random() < 0.3)
      events.push({
        at: at + from + random() * lasts,
        ...drawTrouble({ random, between, pick }, [title], pick([1, 10, 100])),
      });
  }
  return { kind: 'wide', tuners: between(1, 3), dice: seed, events };
}

export async function playWide(
  { tuners, dice, events }: WideEvening,
  print: ((line: string) => void) | null = null,
): Promise<Fault[]> {
  const home = new Home(BEGIN_MS, tuners, dice, print);
  home.tvePreparesMs = TVE_PREPARES_MS;
  const judge = new Judge(home);
  home.startAgent();
  for (const event of events) home.clock.after(event.at * MIN, () => happen(home, event));
  const lastEvent = Math.max(
    ...events.map((event) => event.at + ('for' in event && event.for < 1e4 ? event.for : 0)),
  );
  await home.clock.runUntil(BEGIN_MS + (lastEvent + 2) * MIN);
  for (;;) {
    const { lastEndMs } = judge;
    const endMs = Math.max(BEGIN_MS + (lastEvent + QUIET) * MIN, lastEndMs + QUIET * MIN);
    if (home.clock.now >= endMs) break;
    await home.clock.runUntil(endMs);
  }
  for (const { id, programme, status, by } of home.backend.rows)
    home.tell(`${id} ${programme.title}: ${status} by ${by}`);
  return judge.findFaults();
}
