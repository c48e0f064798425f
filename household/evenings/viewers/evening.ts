/** Evenings on which a household watches live TV: draws them at random, and plays them. */
import type { Event, Fault, Scene, ViewerEvening } from '../evening.js';
import { BEGIN_MS, createDice, MIN } from '../evening.js';
import { happen } from '../happen.js';
import { Home, NEW_CHANNEL, CHANNELS as OLD_CHANNELS } from '../home/home.js';
import { Judge } from './judge.js';
import { Viewer } from './viewer.js';
import { Wall } from './wall.js';

const CHANNELS = [...OLD_CHANNELS, NEW_CHANNEL];
const NAMES = ['A', 'B', 'C', 'D', 'E', 'F', 'G', 'H'];
/** All others are at home. */
const PATHS: Record<string, Viewer['path']> = { D: 'p2p', E: 'relay', F: 'relay', G: 'direct', H: 'direct' };
const SEC = 1000;
/** Everything is well again after this minute. */
const HEALED_AT = 14;
/** Then everybody who can have a tuner chooses a channel, and later all leave. */
const FINALE_AT = 16;
const LEAVE_AT = 17;
const END_AT = 19;

export function drawViewers(seed: number): ViewerEvening {
  const { random, between, pick } = createDice(seed);
  /** In some households, people get in each other's way all the time. */
  const isCrowded = random() < 0.4;
  const people = pick([
    NAMES,
    NAMES.slice(0, between(1, 4)),
    NAMES.slice(between(2, 6)),
    ['A', 'B', 'C', 'E'],
  ]);
  const channels = isCrowded ? OLD_CHANNELS.slice(0, 3) : CHANNELS;
  const moments = [1];
  /** Most events follow soon after another one, because many faults need that. */
  const soon = () => {
    const near = pick(moments) + pick([0.01, 0.05, 0.1, 0.5, 1, 2]) * random();
    const at = Math.min(random() < 0.7 ? near : 0.5 + random() * (HEALED_AT - 1), HEALED_AT - 1);
    moments.push(at);
    return at;
  };
  const wallOf = () =>
    Array.from({ length: between(1, 3) }, () => pick(random() < 0.2 ? CHANNELS : OLD_CHANNELS));
  const scenes = Array.from({ length: between(2, 24) }, (): Scene => {
    const [at, who, channel] = [soon(), pick(people), pick(channels)];
    const leaving = pick(['stop', 'stop', 'exit', 'vanish', 'late'] as const);
    const quality = pick(['auto', 'auto', 'best', '720p', '480p', 'raw', 'raw', 'raw'] as const);
    const choose = { at, who, does: 'choose', channel, quality, leaving } as const;
    return pick<Scene>([
      ...[choose, choose, choose, choose],
      { at, who, does: 'leave', leaving },
      { at, who, does: 'pause', for: pick([0.1, 0.3, 0.6, 1, 2]) },
      { at, who, does: 'prewarm', channel, for: pick([0.01, 0.05, 0.2]), focus: pick([0, 0.3, 1, 3]) },
      { at, who, does: 'followBreaks', channel, for: pick([0.2, 1, 2]) },
      { at, who, does: 'prewarm', channel, for: 0.1, raw: true },
      {
        at,
        who,
        does: 'wall',
        channels: wallOf(),
        for: Math.min(pick([0.1, 0.5, 1, 3]), HEALED_AT - at),
        leaving: pick(['stop', 'vanish']),
      },
      { at, who, does: 'wallAssign', channel, slot: between(0, 1) },
      { at, who, does: 'wallLayout', channels: wallOf() },
    ]);
  });
  const troubles = Array.from({ length: seed % 3 === 0 ? 0 : between(0, 4) }, (_, index): Event => {
    const [at, channel] = [soon(), pick(channels)];
    const lasts = Math.min(pick([0.05, 0.2, 0.5, 1, 3]) * (0.5 + random()), HEALED_AT - at);
    const times = { from: at, to: at + Math.max(0.5, lasts), padding: 0 };
    const record = { at, does: 'recordNow', title: `Show ${index + 1}`, channel, ...times } as const;
    return pick<Event>([
      ...[record, record],
      { at, does: pick(['neighbour', 'neighbour', 'mute', 'mute', 'boxOff']), for: lasts },
      { at, does: pick(['neighbour', 'mute', 'kill', 'quit', 'sleep']), for: lasts },
      { at, does: pick(['noSignal', 'refuse']), channel, for: lasts },
      { at, does: pick(['pullDrive', 'fillDrive']), for: lasts },
      { at, does: pick(['crashFfmpeg', 'limitAway']) },
      { at, does: pick(['scan', 'sample']) },
      { at, does: 'silentDrive', for: pick([0.05, 0.1, 0.2]) },
    ]);
  });
  const lasts = between(5, 12) / 60;
  const drive = pick<Event | null>([
    null,
    { at: 0, does: 'sleepyDrive', after: 0, for: lasts },
    { at: 0, does: 'sleepyDrive', after: 5 / 60, for: lasts },
    { at: 0, does: 'farDrive', dice: seed },
    { at: soon(), does: 'silentDrive', for: pick([lasts, lasts, 1, 3]) },
  ]);
  if (drive !== null) troubles.push(drive);
  return {
    kind: 'viewers',
    tuners: between(2, isCrowded ? 3 : 4),
    dice: seed,
    events: [...scenes, ...troubles],
  };
}

/** Plays an evening, and returns what the viewers would complain about. With `print`, everything is told. */
export async function playViewers(
  { tuners, dice, events }: ViewerEvening,
  print: ((line: string) => void) | null = null,
): Promise<Fault[]> {
  const home = new Home(BEGIN_MS, tuners, dice, print);
  const { clock } = home;
  const viewers = NAMES.map((name) => new Viewer(home, name, PATHS[name] ?? 'lan'));
  const wall = new Wall(home);
  const judge = new Judge(home, viewers, wall);
  home.startAgent();
  const everySecond = () => {
    clock.after(SEC, everySecond);
    for (const viewer of viewers) viewer.tick();
    wall.tick();
    judge.look();
  };
  clock.after(SEC, everySecond);
  for (const event of events)
    clock.after(event.at * MIN, () => {
      if (!('who' in event)) return happen(home, event);
      home.tell(`*** ${JSON.stringify(event)}`);
      const viewer = viewers.find(({ name }) => name === event.who);
      if (viewer !== undefined) act({ home, judge, wall, viewer }, event);
    });
  clock.after(FINALE_AT * MIN, () => {
    home.tell('*** all trouble is over, and everybody chooses a channel');
    wall.leave('stop');
    for (const viewer of viewers) viewer.leave('stop');
    for (const [index, viewer] of viewers.slice(0, tuners).entries())
      viewer.choose(CHANNELS[index] ?? '', 'auto', 'stop');
  });
  clock.after(LEAVE_AT * MIN, () => {
    judge.lookAtFinale();
    for (const viewer of viewers) viewer.leave('stop');
  });
  await clock.runUntil(BEGIN_MS + END_AT * MIN);
  judge.lookAtEnd();
  return judge.faults;
}

function act(
  { home, judge, wall, viewer }: { home: Home; judge: Judge; wall: Wall; viewer: Viewer },
  scene: Scene,
): void {
  switch (scene.does) {
    case 'wall':
      wall.start(scene.channels);
      wall.leaveAfter(scene.for * MIN, scene.leaving);
      break;
    case 'wallAssign':
      wall.assign(scene.slot, scene.channel);
      break;
    case 'wallLayout':
      wall.layout(scene.channels);
      break;
    case 'choose':
      judge.noteLeaving(viewer, scene.leaving);
      viewer.choose(scene.channel, scene.quality, scene.leaving);
      break;
    case 'leave':
      judge.noteLeaving(viewer, scene.leaving);
      viewer.leave(scene.leaving);
      break;
    case 'pause':
      viewer.pause(scene.for * MIN);
      break;
    case 'prewarm':
      // While the channel has the focus, the player repeats the request.
      for (let after = 0; after <= (scene.focus ?? 0) * MIN; after += 8 * SEC)
        home.clock.after(after, () => {
          judge.notePrewarm(scene.channel);
          viewer.prewarm(scene.channel, scene.for * MIN, scene.raw);
        });
      break;
    case 'followBreaks': {
      const note = () => judge.noteBreakWatch(scene.channel, scene.for * MIN);
      note();
      // If the computer falls asleep before the answer, the agent begins to count the time when it wakes.
      viewer.followBreaks(scene.channel, scene.for * 60, (status, body) => {
        home.tell(`${scene.who} got ${status} for the breaks of ${scene.channel} ${body}`);
        note();
      });
    }
  }
}
